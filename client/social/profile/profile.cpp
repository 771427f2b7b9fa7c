#include "client/social/profile/profile.h"

#include <algorithm>
#include <cmath>

#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"

using engine::Format;

namespace {

// Indices of the counters in USER_PROFILE::userbaselog.
enum MatchCounter : std::size_t {
    kMatchesWon = 1,
    kMatchesLost,
    kKills,
    kDeaths,
    kHeadshots = 6,
    kDoubleKills,
    kTripleKills,
    kKillStreaks,
    kFirstKills,
    kBombsPlanted,
    kBombsDefused,
    kTeamDeathmatchesWon = 15,
    kTeamDeathmatchesLost,
    kBombMatchesWon,
    kBombMatchesLost,
    kEliminationsWon,
    kEliminationsLost,
    kMinutesPlayed = 23
};

// Indices of the counters in USER_PROFILE::userweaponlog. Hits and shots of a weapon class are neighbours.
enum WeaponCounter : std::size_t {
    kRifleHits,
    kRifleShots,
    kSniperHits,
    kSniperShots,
    kMachineGunHits,
    kMachineGunShots,
    kSmgHits,
    kSmgShots,
    kShotgunHits,
    kShotgunShots,
    kPistolHits,
    kPistolShots,
    kMeleeHits,
    kMeleeStrikes,
    kGrenadesThrown
};

constexpr int kTimesText = 159;  // "time|times"
constexpr int kHoursText = 157, kMinutesText = 158;

std::string Text(int id) { return UILabelEx::GetString(id); }

// Returns 0 for a counter that the server hasn't sent, because older servers have fewer of them.
int CounterAt(const std::vector<int>& counters, std::size_t index) {
    return index < counters.size() ? counters[index] : 0;
}

std::string Percentage(int part, int total) {
    return Format("{0:G}", Profile::CalculationRate(static_cast<float>(part), static_cast<float>(total)));
}

// ---- formatters: each turns one or two counters into the value of a line ----

std::string FormatResults(int won, int lost) {
    return Format("{0} / {1} / {2} ({3}%)", Profile::Count(won + lost, Profile::kMatchesText),
                  Profile::Count(won, Profile::kWinsText), Profile::Count(lost, Profile::kLossesText),
                  Percentage(won, won + lost));
}

std::string FormatMatchCount(int won, int lost) { return Profile::Count(won + lost, Profile::kMatchesText); }

std::string FormatAccuracy(int hits, int shots) {
    return Format("{0} / {1} ({2}%)", hits, shots, Percentage(hits, shots));
}

std::string FormatKillsAndDeaths(int kills, int deaths) {
    return Format("{0} / {1} ({2}%)", kills, deaths, Percentage(kills, kills + deaths));
}

std::string FormatHeadshots(int headshots, int kills) {
    return Format("{0} ({1}%)", Profile::Count(headshots, kTimesText), Percentage(headshots, kills));
}

std::string FormatTimes(int times, int /*unused*/) { return Profile::Count(times, kTimesText); }
std::string FormatNumber(int number, int /*unused*/) { return std::to_string(number); }

std::string FormatPlayTime(int minutes, int /*unused*/) {
    return minutes < 60 ? Format("{0} {1}", minutes, Text(kMinutesText))
                        : Format("{0} {1}", minutes / 60, Text(kHoursText));
}

std::string FormatNothing(int, int) { return ""; }  // for a line that is only a heading

// ---- the layout of the record ----

struct RecordLine {
    int titleText;
    std::string (*format)(int, int);
    // Indices of the counters that `format` turns into text, for example kills and deaths.
    std::size_t firstCounter = 0, secondCounter = 0;
    int indentation = 0;
};
struct RecordGroup {
    int titleText;
    std::vector<int> Profile::USER_PROFILE::* counters;  // the member of the profile that has the counters
    std::vector<RecordLine> lines;
};

// The comment beside each line is its title.
const RecordGroup kRecordGroups[] = {
    {122,  // Overall
     &Profile::USER_PROFILE::userbaselog,
     {
         {123, FormatResults, kMatchesWon, kMatchesLost},  // Matches
         {124, FormatKillsAndDeaths, kKills, kDeaths},     // Kills / deaths
         {125, FormatHeadshots, kHeadshots, kKills},       // Headshots
     }},
    {126,  // Feats
     &Profile::USER_PROFILE::userbaselog,
     {
         {127, FormatNumber, kDoubleKills},   // Double kills
         {128, FormatNumber, kTripleKills},   // Triple kills
         {129, FormatNumber, kKillStreaks},   // Kill streaks
         {130, FormatNumber, kFirstKills},    // First kills
         {131, FormatNumber, kBombsDefused},  // Bombs defused
         {132, FormatNumber, kBombsPlanted},  // Bombs planted
     }},
    {133,  // By mode
     &Profile::USER_PROFILE::userbaselog,
     {
         {135, FormatMatchCount, kMatchesWon, kMatchesLost, 1},                 // All modes
         {136, FormatResults, kTeamDeathmatchesWon, kTeamDeathmatchesLost, 1},  // Team Deathmatch
         {101, FormatResults, kBombMatchesWon, kBombMatchesLost, 1},            // Bomb Match
         {108, FormatResults, kEliminationsWon, kEliminationsLost, 1},          // Elimination
     }},
    {141,  // Weapons: hits / shots
     &Profile::USER_PROFILE::userweaponlog,
     {
         {142, FormatNothing},                                         // Main weapons
         {143, FormatAccuracy, kRifleHits, kRifleShots, 1},            // Rifles
         {144, FormatAccuracy, kSniperHits, kSniperShots, 1},          // Sniper rifles
         {145, FormatAccuracy, kMachineGunHits, kMachineGunShots, 1},  // Machine guns
         {146, FormatAccuracy, kSmgHits, kSmgShots, 1},                // SMGs
         {147, FormatAccuracy, kShotgunHits, kShotgunShots, 1},        // Shotguns
         {148, FormatAccuracy, kPistolHits, kPistolShots},             // Pistols
         {149, FormatAccuracy, kMeleeHits, kMeleeStrikes},             // Melee
         {150, FormatTimes, kGrenadesThrown},                          // Grenades
     }},
    {151,  // Time played
     &Profile::USER_PROFILE::userbaselog,
     {
         {151, FormatPlayTime, kMinutesPlayed},  // Time played
     }},
};

// Formats a line of the record, for example "Kills / deaths" with the value "12 / 4 (75%)".
RecordInfo FormatLine(const RecordLine& line, const std::vector<int>& counters) {
    const int first = CounterAt(counters, line.firstCounter);
    const int second = CounterAt(counters, line.secondCounter);
    return {Text(line.titleText), line.format(first, second), line.indentation};
}

}  // namespace

Utils::Database<std::string, Profile::USER_PROFILE>& Profile::sData() {
    struct State : Utils::Database<std::string, USER_PROFILE> {};
    return engine::GlobalObjects::Get<State>();
}

std::string Profile::Count(int count, int textId) {
    const std::string forms = Text(textId);
    const std::size_t separator = forms.find('|');
    const bool hasPlural = separator != forms.npos;
    const bool usesPlural = hasPlural && count != 1;
    return Format("{0} {1}", count, usesPlural ? forms.substr(separator + 1) : forms.substr(0, separator));
}

float Profile::CalculationRate(float a, float total) {
    return a == 0 || total == 0 ? 0 : std::nearbyint(a / total * 1000) / 10;
}

// Splits a player's total experience into the level, the points collected within it, and the points that the
// level takes. `rate` is the progress to the next level in percent.
void Profile::GetValues(int exp, int& level, int& currentExp, int& nextExp, float& rate) {
    const auto* levels = QivData::GameData::getExpInfoTable();
    const auto* row = levels ? levels->FindLevelByExp(exp) : nullptr;
    level = row ? row->Level : 0;
    nextExp = row ? row->Value : 0;
    currentExp = row ? row->ExpWithinLevel(exp) : 0;
    rate = CalculationRate(static_cast<float>(currentExp), static_cast<float>(nextExp));
}

// Formats the counters of a player's record as groups of titled lines, as the profile page shows them.
std::vector<ProfileSubInfo> ProfileSubInfo::FromProfile(const Profile::USER_PROFILE& profile) {
    std::vector<ProfileSubInfo> shownGroups;
    for (const RecordGroup& group : kRecordGroups) {
        const std::vector<int>& counters = profile.*group.counters;  // userbaselog or userweaponlog
        ProfileSubInfo& shownGroup = shownGroups.emplace_back(ProfileSubInfo{Text(group.titleText), {}});
        for (const RecordLine& line : group.lines)
            shownGroup._recordList.push_back(FormatLine(line, counters));
    }
    return shownGroups;
}
