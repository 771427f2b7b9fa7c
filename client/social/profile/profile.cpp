#include "client/social/profile/profile.h"

#include <algorithm>
#include <cmath>

#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"

using engine::Format;

namespace {

std::string Text(int id) { return UILabelEx::GetString(id); }
constexpr auto Count = &Profile::Count;

// A server may send fewer counters than there are now.
int CountAt(const std::vector<int>& counters, std::size_t index) {
    return index < counters.size() ? counters[index] : 0;
}

std::string Rate(int part, int total) {
    return Format("{0:G}", Profile::CalculationRate(static_cast<float>(part), static_cast<float>(total)));
}

// How two counters read.
std::string Result(int won, int lost) {
    return Format("{0} / {1} / {2} ({3}%)", Count(won + lost, 153), Count(won, 154), Count(lost, 155),
                  Rate(won, won + lost));
}
std::string Matches(int won, int lost) { return Count(won + lost, 153); }
std::string OutOf(int hits, int all) { return Format("{0} / {1} ({2}%)", hits, all, Rate(hits, all)); }
std::string Against(int kills, int deaths) {
    return Format("{0} / {1} ({2}%)", kills, deaths, Rate(kills, kills + deaths));
}
std::string Among(int times, int all) { return Format("{0} ({1}%)", Count(times, 159), Rate(times, all)); }
std::string Times(int times, int) { return Count(times, 159); }
std::string Number(int count, int) { return std::to_string(count); }
std::string Duration(int minutes, int) {
    return minutes < 60 ? Format("{0} {1}", minutes, Text(158)) : Format("{0} {1}", minutes / 60, Text(157));
}
std::string Nothing(int, int) { return ""; }

struct Row {
    int title;
    std::string (*value)(int, int);
    std::size_t first = 0, second = 0;  // of the counters
    int interval = 0;
};
struct Group {
    int title;
    std::vector<int> Profile::USER_PROFILE::*counters;
    std::vector<Row> rows;
};

const Group kSheet[] = {
    {122,
     &Profile::USER_PROFILE::userbaselog,
     {{123, Result, 1, 2}, {124, Against, 3, 4}, {125, Among, 6, 3}}},
    {126,
     &Profile::USER_PROFILE::userbaselog,
     {{127, Number, 7},
      {128, Number, 8},
      {129, Number, 9},
      {130, Number, 10},
      {131, Number, 12},
      {132, Number, 11}}},
    {133,
     &Profile::USER_PROFILE::userbaselog,
     {{135, Matches, 1, 2, 1}, {136, Result, 15, 16, 1}, {101, Result, 17, 18, 1}, {108, Result, 19, 20, 1}}},
    {141,
     &Profile::USER_PROFILE::userweaponlog,
     {{142, Nothing},
      {143, OutOf, 0, 1, 1},
      {144, OutOf, 2, 3, 1},
      {145, OutOf, 4, 5, 1},
      {146, OutOf, 6, 7, 1},
      {147, OutOf, 8, 9, 1},
      {148, OutOf, 10, 11},
      {149, OutOf, 12, 13},
      {150, Times, 14}}},
    {151, &Profile::USER_PROFILE::userbaselog, {{151, Duration, 23}}},
};

}  // namespace

Utils::Database<std::string, Profile::USER_PROFILE>& Profile::sData() {
    struct State : Utils::Database<std::string, USER_PROFILE> {};
    return engine::ProcessState::Of<State>();
}

std::string Profile::Count(int things, int text) {
    const std::string names = Text(text);
    const std::size_t bar = names.find('|');
    const bool isOne = things == 1 || bar == names.npos;
    return Format("{0} {1}", things, isOne ? names.substr(0, bar) : names.substr(bar + 1));
}

float Profile::CalculationRate(float a, float total) {
    return a == 0 || total == 0 ? 0 : std::nearbyint(a / total * 1000) / 10;
}

void Profile::GetValues(int exp, int& level, int& currentExp, int& nextExp, float& rate) {
    const auto* table = QivData::GameData::getExpInfoTable();
    const auto* row = table ? table->LevelOf(exp) : nullptr;
    level = row ? row->Level : 0;
    nextExp = row ? row->Value : 0;
    currentExp = row ? row->ExpWithinLevel(exp) : 0;
    rate = CalculationRate(static_cast<float>(currentExp), static_cast<float>(nextExp));
}

std::vector<ProfileSubInfo> ProfileSubInfo::FromProfile(const Profile::USER_PROFILE& profile) {
    std::vector<ProfileSubInfo> groups;
    for (const Group& group : kSheet) {
        const auto& counters = profile.*group.counters;
        auto& info = groups.emplace_back(ProfileSubInfo{Text(group.title), {}});
        for (const Row& row : group.rows) {
            const int first = CountAt(counters, row.first), second = CountAt(counters, row.second);
            info._recordList.push_back({Text(row.title), row.value(first, second), row.interval});
        }
    }
    return groups;
}
