#include "host/match/match_results.h"

#include "host/room.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {
constexpr double kWholeVictory = 120;  // seconds, where the others have left
}

bool MatchResults::Counts() const { return !terms_.isForsaken || terms_.lasted >= kWholeVictory; }

double MatchResults::Played(const Fighter& fighter) const {
    return fighter.Played(realm_.timers.Now(), terms_.lasted);
}
int MatchResults::MinutesOf(const Fighter& fighter) const { return static_cast<int>(Played(fighter) / 60); }

// ---- gains ----

// Whoever meets somebody better earns something, too.
UserGameResult MatchResults::ResultOf(const Player& player, const Fighter& fighter, Outcome outcome) const {
    UserGameResult result;
    result.nn = player.account.name;
    if (const auto clan = realm_.clans.Joined(player.account.id)) result.CN = clan->CN;
    result.T = static_cast<std::uint8_t>(fighter.team);
    result.K = fighter.kills;
    result.D = fighter.deaths;
    result.A = fighter.assists;
    result.S = fighter.Score();
    result.IV = player.isVip;
    if (!terms_.hasBegun || (!terms_.wasFought && fighter.Score() == 0)) return result;
    const double played = Played(fighter);
    const double victory = !terms_.isForsaken     ? 1
                           : fighter.Score() == 0 ? 0
                                                  : std::min(terms_.lasted / kWholeVictory, 1.0);
    const double part = outcome == Outcome::Won ? victory : terms_.losersPart;
    const int gain = GainOfMatch(played, part * played / std::max(terms_.lasted, 1.0),
                                 fighter.Score() / terms_.scoreForGain);
    result.GE = bonus_.With(Bonus::kExperience, gain);
    result.GG = bonus_.With(Bonus::kGold, gain * Bonus::kGoldForExperience);
    return result;
}

// They are for the match, not for its end.
std::vector<Gift> MatchResults::PrizesOf(const Fighter& fighter, Outcome outcome) const {
    return terms_.prizes(fighter, outcome == Outcome::Won && Played(fighter) >= terms_.lasted / 2);
}

void MatchResults::Pay(Fighter& fighter, Outcome outcome) {
    constexpr const char* kNotWritten = "#110738";
    Player& player = *fighter.player;
    const int level = realm_.tables.LevelOf(player.Experience());
    Line& line = lines_.emplace_back(&player, ResultOf(player, fighter, outcome));
    const bool isWritten = Write(player, [&] {
        for (const Gift& gift : PrizesOf(fighter, outcome)) {
            const auto granted = realm_.Grant(player, gift);
            line.won.push_back(
                Item{0, granted.gift.item, granted.gift.count, granted.gift.hours}.ToMessage(0));
            if (granted.item) line.received.push_back(granted.item->ToMessage(realm_.UnixTime()));
        }
        player.account.Counter(eFixedItem::Exp) += line.result.GE;
        player.account.Counter(eFixedItem::Point1) += line.result.GG;
        Record(player, fighter, outcome);
    });
    if (!isWritten) {
        line.won = line.received = {};
        line.result.GE = line.result.GG = 0;
        realm_.announcements.SendNotice(player, kNotWritten);
    }
    Total(line.result, player, level);
}

// Who has lost his line, or closed his game, gets his share and a place in the records all the same. No
// result shows it to him, so what he can spend or use comes by mail.
void MatchResults::PayAbsent(std::int64_t account, Fighter& fighter, Outcome outcome) const {
    PlayerPtr player = realm_.players.WithId(account);
    if (!player)
        if (auto known = realm_.accounts.FindById(account))
            player = std::make_shared<Player>(std::move(*known));
    if (!player || Played(fighter) == 0) return;  // who has never come in hasn't lost either
    UserGameResult result = ResultOf(*player, fighter, outcome);
    const int level = realm_.tables.LevelOf(player->Experience());
    Write(*player, [&] {
        std::vector<Gift> share = PrizesOf(fighter, outcome);
        if (result.GG > 0) share.push_back({kGoldItem, result.GG});
        for (const Gift& gift : share)
            realm_.Mail(*player, {.title = "#110740", .text = "#110741", .gift = gift});
        player->account.Counter(eFixedItem::Exp) += result.GE;
        Record(*player, fighter, outcome);
    });
    CountDeeds(*player, fighter, outcome);
    SYNC_GAME_END end;  // his rank follows at once
    result.ukey = player->account.key;
    Total(result, *player, level);
    end.ugrl = {result};
    player->Send(Hub::Lobby, end);  // on the game's line it would end what he plays now
}

void MatchResults::GiveUp(Player& player, Fighter& fighter) const {
    if (terms_.hasBegun) Write(player, [&] { Record(player, fighter, Outcome::Lost); });
}

bool MatchResults::Write(Player& player, const std::function<void()>& work) const {
    return realm_.TryChange(player, "a match isn't in somebody's account", work);
}

// ---- the list ----

// What he has now; he had that level before.
void MatchResults::Total(UserGameResult& result, const Player& player, int level) const {
    result.TE = player.Experience();
    result.TG = player.account.Counter(eFixedItem::Point1);
    result.ISLVUP = realm_.tables.LevelOf(player.Experience()) > level;
}

SYNC_GAME_END MatchResults::ListFor(const Player& viewer) const {
    SYNC_GAME_END list;
    list.ES = bonus_.events;
    for (const Line& line : lines_) {
        list.ugrl.push_back(line.result);
        list.ugrl.back().ukey = line.player->KeyFor(viewer);
        if (line.player == &viewer) list.nrl = line.won, list.cil = line.received;
    }
    return list;
}

// ---- records and missions ----

// All of a match against other players stands there, or nothing: else the numbers contradict each other.
void MatchResults::Record(Player& player, const Fighter& fighter, Outcome outcome) const {
    if (!Counts() || terms_.winsAt.empty()) return;
    auto log = fighter.baseLog;
    log[kKills] = fighter.kills;
    log[kDeaths] = fighter.deaths;
    log[kAssists] = fighter.assists;
    log[kMinutes] = MinutesOf(fighter);
    if (outcome != Outcome::Even)
        for (const int place : terms_.winsAt) ++log[outcome == Outcome::Won ? place : place + 1];
    // Who had given up and has come again has played one match, and its end counts.
    if (!terms_.recorded.insert(player.account.id).second)
        for (const int place : terms_.winsAt) --log[place + 1];
    Account& account = player.account;
    std::ranges::transform(account.baseLog, log, account.baseLog.begin(), std::plus());
    std::ranges::transform(account.weaponLog, fighter.weaponLog, account.weaponLog.begin(), std::plus());
}

void MatchResults::CountDeeds(Player& player, const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    if (!terms_.hasBegun || !Counts()) return;
    const bool hasWon = outcome == Outcome::Won, isRaid = terms_.mode == ModeIndex_AIRaid;
    const auto& log = fighter.baseLog;
    std::vector<MissionEvent> deeds{{eKillCount, eTotalKill, isRaid ? 0 : fighter.kills},
                                    {eKillCount, eHeadShot, log[kHeadShots]},
                                    {eKillCount, eFirstKill, log[kFirstKills]},
                                    {eKillCount, eDoubleKill, log[kDoubleKills]},
                                    {eKillCount, eTrippleKill, log[kTripleKills]},
                                    {ePlayTime, eTotalPlayTime, MinutesOf(fighter)},
                                    {eKillCount, eSubWeaponKill, fighter.killsBySlot[2]},
                                    {eKillCount, eKnifeKill, fighter.killsBySlot[3]},
                                    {eKillCount, eThrowKill, fighter.killsBySlot[4]}};
    std::vector<int> kinds{terms_.mode};
    if (!isRaid) kinds.push_back(static_cast<int>(eAllGame));  // against other players
    for (const int kind : kinds) {
        deeds.push_back({eMatchGame, kind});
        if (outcome != Outcome::Even) deeds.push_back({hasWon ? eMatchWin : eLoseCount, kind});
        if (hasWon && fighter.deaths == 0) deeds.push_back({eNoDeathWin, kind});
    }
    if (isRaid && hasWon) deeds.push_back({eAIRaidProceed, eNormalGame});
    realm_.missions.Count(player, deeds);
}

}  // namespace host
