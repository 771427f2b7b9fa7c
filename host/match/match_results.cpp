#include "host/match/match_results.h"

#include "host/room.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {
// Seconds since the start of the match. If the opponents leave after that time, the victory is rewarded and
// recorded in full.
constexpr double kFullVictoryTime = 120;

void AddElementwise(std::vector<int>& totals, const std::vector<int>& values) {
    std::ranges::transform(totals, values, totals.begin(), std::plus());
}

// Describes a prize for the list of results, which only shows the item and how many of it the player has won.
// So the message needs neither the uid nor the date of an item in the inventory.
QivServerCommon::LobbyProtocol::InventoryItem PrizeMessage(const Gift& prize) {
    constexpr std::int64_t kNoUid = 0, kNoDate = 0;
    return Item{kNoUid, prize.item, prize.count, prize.hours}.ToMessage(kNoDate);
}

// Counts a victory or defeat in one pair of statistics. `victoryIndex` is the index of the victories.
void CountOutcome(std::vector<int>& statistics, int victoryIndex, Outcome outcome) {
    const int defeatIndex = victoryIndex + 1;  // see StatisticIndex
    if (outcome == Outcome::Won) ++statistics[victoryIndex];
    if (outcome == Outcome::Lost) ++statistics[defeatIndex];
}

// Takes back a defeat that CountOutcome() has counted.
void RemoveDefeat(std::vector<int>& statistics, int victoryIndex) {
    const int defeatIndex = victoryIndex + 1;
    --statistics[defeatIndex];
}
}  // namespace

bool MatchResults::CountsForStatistics() const {
    return !match_.hasNoOpponents || match_.duration >= kFullVictoryTime;
}

double MatchResults::PlayTime(const Fighter& fighter) const {
    return fighter.PlayTime(server_.timers.Now(), match_.duration);
}
int MatchResults::MinutesPlayed(const Fighter& fighter) const {
    return static_cast<int>(PlayTime(fighter) / 60);
}

// ---- rewards ----

// Returns the fraction of a victory's reward that the player gets for the outcome of the match. If all
// opponents have left early, a victory is worth less, and nothing to a player without a score.
double MatchResults::RewardFraction(const Fighter& fighter, Outcome outcome) const {
    if (outcome != Outcome::Won) return match_.loserRewardFraction;
    if (!match_.hasNoOpponents) return 1;
    return fighter.Score() == 0 ? 0 : std::min(match_.duration / kFullVictoryTime, 1.0);
}

// Returns the experience that a match pays, before any bonus. Losers earn something, too, for their time and
// their score. A player who has joined late gets only a part of the reward for the outcome.
int MatchResults::ExperienceFor(const Fighter& fighter, Outcome outcome) const {
    const int score = fighter.Score();
    const bool isIdle = !match_.hasAnybodyScored && score == 0;
    if (!match_.hasStarted || isIdle) return 0;

    const double playTime = PlayTime(fighter);
    const double rewardFraction =
        RewardFraction(fighter, outcome) * playTime / std::max(match_.duration, 1.0);
    return MatchExperience(playTime, rewardFraction, score / match_.scorePerExperiencePoint);
}

MatchResults::Earnings MatchResults::EarningsFor(const Fighter& fighter, Outcome outcome) const {
    const int experience = ExperienceFor(fighter, outcome);
    return {.experience = bonus_.Apply(Bonus::kExperience, experience),
            .gold = bonus_.Apply(Bonus::kGold, experience * Bonus::kGoldPerExperience)};
}

// Returns the player's line in the list of results. Called after his account was changed, because the line
// contains his new totals and whether he has reached a new level.
UserGameResult MatchResults::ResultRowFor(const Player& player, const Fighter& fighter,
                                          const Earnings& earnings, int previousLevel) const {
    UserGameResult resultRow;
    const auto clan = server_.clans.ClanOfMember(player.account.id);
    const bool hasNewLevel = server_.tables.LevelForExperience(player.Experience()) > previousLevel;
    resultRow.SetPlayer(/*key=*/"", player.account.name, fighter.team);  // the key depends on the viewer
    if (clan) resultRow.SetClanName(clan->name);
    resultRow.SetStatistics(fighter.kills, fighter.deaths, fighter.assists, fighter.Score());
    resultRow.SetWearsPremiumItem(player.isVip);
    resultRow.SetEarned(earnings.experience, earnings.gold, hasNewLevel);
    resultRow.SetTotals(player.Experience(), player.account.Balance(kGold));
    return resultRow;
}

// Returns the prizes that the player gets. His victory only counts if he has taken part in at least half of
// the match.
std::vector<Gift> MatchResults::PrizesFor(const Fighter& fighter, Outcome outcome) const {
    const bool hasWon = outcome == Outcome::Won && PlayTime(fighter) >= match_.duration / 2;
    return match_.prizesFor(fighter, hasWon);
}

// Gives the player his prizes, and returns them for the list of results. The caller saves the account.
MatchResults::GrantedPrizes MatchResults::GivePrizes(Player& player, const std::vector<Gift>& prizes) const {
    GrantedPrizes result;
    for (const Gift& prize : prizes) {
        const auto granted = server_.GrantGift(player, prize);
        result.prizes.push_back(PrizeMessage(granted.received));  // can be gold if he owns the item already
        if (granted.item) result.changedItems.push_back(granted.item->ToMessage(server_.UnixTime()));
    }
    return result;
}

// Adds experience, gold and prizes to the player's account, and the player to the list of results. If the
// account can't be saved, the player gets nothing, and a notice says why.
void MatchResults::Reward(Fighter& fighter, Outcome outcome) {
    constexpr const char* kSaveErrorTextId = "#110738";
    Player& player = *fighter.player;
    const int previousLevel = server_.tables.LevelForExperience(player.Experience());
    Earnings earnings = EarningsFor(fighter, outcome);
    GrantedPrizes prizes;
    const bool isSaved = TryChangeAccount(player, [&] {
        prizes = GivePrizes(player, PrizesFor(fighter, outcome));
        player.account.Balance(eFixedItem::Exp) += earnings.experience;
        player.account.Balance(kGold) += earnings.gold;
        AddToStatistics(player, fighter, outcome);
    });
    if (!isSaved) {
        earnings = {};
        prizes = {};
        server_.announcements.SendNotice(player, kSaveErrorTextId);
    }
    playerResults_.push_back({&player, ResultRowFor(player, fighter, earnings, previousLevel), prizes});
}

// Returns the player if he is online. Otherwise creates one for his account, so that it can be changed.
// Returns null if there is no such account any more.
PlayerPtr MatchResults::FindOrLoadPlayer(std::int64_t accountId) const {
    if (PlayerPtr player = server_.players.FindById(accountId)) return player;
    auto account = server_.accounts.FindById(accountId);
    return account ? std::make_shared<Player>(std::move(*account)) : nullptr;
}

// Sends prizes and gold by mail. The caller saves the account.
void MatchResults::MailRewards(Player& player, std::vector<Gift> prizes, int gold) const {
    constexpr const char *kMailTitle = "#110740", *kMailText = "#110741";  // numbers of texts
    if (gold > 0) prizes.push_back({kGoldItemId, gold});
    for (const Gift& gift : prizes)
        server_.SendMail(player, {.title = kMailTitle, .text = kMailText, .gift = gift});
}

// Rewards a player who has lost his connection, or closed his game, and adds the match to his statistics. He
// gets gold and prizes by mail, because he misses the end of the match.
void MatchResults::RewardDisconnected(std::int64_t accountId, Fighter& fighter, Outcome outcome) const {
    const bool hasNotPlayedInMatch = PlayTime(fighter) == 0;
    if (hasNotPlayedInMatch) return;
    const PlayerPtr player = FindOrLoadPlayer(accountId);
    if (!player) return;

    const Earnings earnings = EarningsFor(fighter, outcome);
    const int previousLevel = server_.tables.LevelForExperience(player->Experience());
    // If the account can't be saved, the whole reward is lost, and the lobby shows the old totals.
    TryChangeAccount(*player, [&] {
        MailRewards(*player, PrizesFor(fighter, outcome), earnings.gold);
        player->account.Balance(eFixedItem::Exp) += earnings.experience;
        AddToStatistics(*player, fighter, outcome);
    });
    ReportToMissions(*player, fighter, outcome);  // the progress of missions is saved separately
    // Does nothing unless the player has signed in again.
    ShowRewardInLobby(*player, ResultRowFor(*player, fighter, earnings, previousLevel));
}

// Shows the player's new level at once if he is in the lobby now: his client gets a list of results with only
// his own row. Over the connection to the game hub, this message would end the match that he may have joined
// meanwhile.
void MatchResults::ShowRewardInLobby(Player& player, UserGameResult resultRow) {
    resultRow.SetKey(player.account.secretKey);
    SYNC_GAME_END end;
    end.AddPlayerResult(std::move(resultRow));
    player.Send(Hub::Lobby, end);
}

void MatchResults::RecordDefeat(Player& player, Fighter& fighter) const {
    if (match_.hasStarted) TryChangeAccount(player, [&] { AddToStatistics(player, fighter, Outcome::Lost); });
}

bool MatchResults::TryChangeAccount(Player& player, const std::function<void()>& change) const {
    return server_.TryChangeAccount(player, "can't save the result of a match", change);
}

// ---- the list of results ----

// Creates the message that ends the match for a player: it contains the results of all players, but only his
// own prizes.
SYNC_GAME_END MatchResults::MessageFor(const Player& viewer) const {
    SYNC_GAME_END end;
    end.SetEvents(bonus_.events);
    for (const PlayerResult& result : playerResults_) {
        UserGameResult& resultRow = end.AddPlayerResult(result.resultRow);
        resultRow.SetKey(result.player->KeyShownTo(viewer));
        if (result.player != &viewer) continue;
        end.SetRewards(result.granted.prizes);
        end.SetChangedItems(result.granted.changedItems);  // the prizes as they are in the inventory now
    }
    return end;
}

// ---- records and missions ----

// Returns what the fighter has done in this match, in the order of Account::statistics.
std::vector<int> MatchResults::StatisticsOf(const Fighter& fighter) const {
    std::vector<int> matchStats = fighter.stats;
    matchStats[kKills] = fighter.kills;
    matchStats[kDeaths] = fighter.deaths;
    matchStats[kAssists] = fighter.assists;
    matchStats[kMinutesPlayed] = MinutesPlayed(fighter);
    return matchStats;
}

// Adds the match to the statistics in the player's account: its kills, deaths and the like, and the victory
// or defeat. Either all of them count or none, so that all statistics are about the same matches.
void MatchResults::AddToStatistics(Player& player, const Fighter& fighter, Outcome outcome) const {
    if (IsRaid() || !CountsForStatistics()) return;
    std::vector<int> matchStats = StatisticsOf(fighter);
    // A player who had left, and has joined the same match again, already has a defeat for it.
    const bool hasEarlierDefeat = match_.accountsWithRecordedOutcome->contains(player.account.id);
    match_.accountsWithRecordedOutcome->insert(player.account.id);
    for (const int victoryIndex : match_.victoryStatisticIndices) {
        CountOutcome(matchStats, victoryIndex, outcome);
        if (hasEarlierDefeat) RemoveDefeat(matchStats, victoryIndex);  // only the outcome at the end counts
    }
    AddElementwise(player.account.statistics, matchStats);
    AddElementwise(player.account.weaponStatistics, fighter.attackStats);
}

// Returns the events for missions that ask for kills of a certain kind.
std::vector<MissionEvent> MatchResults::KillEvents(const Fighter& fighter) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    const std::vector<int>& stats = fighter.stats;
    const int killedPlayers = IsRaid() ? 0 : fighter.kills;  // in a raid, only monsters are killed
    const auto killsWith = [&](eEquipSlot slot) { return fighter.killsBySlot[static_cast<int>(slot)]; };
    return {{eKillCount, eTotalKill, killedPlayers},
            {eKillCount, eHeadShot, stats[kHeadShots]},
            {eKillCount, eFirstKill, stats[kFirstKills]},
            {eKillCount, eDoubleKill, stats[kDoubleKills]},
            {eKillCount, eTrippleKill, stats[kTripleKills]},
            {eKillCount, eSubWeaponKill, killsWith(eEquipSlot::WEAPONSLOT_PISTOL)},
            {eKillCount, eKnifeKill, killsWith(eEquipSlot::WEAPONSLOT_MELEE)},
            {eKillCount, eThrowKill, killsWith(eEquipSlot::WEAPONSLOT_THROWN)}};
}

// Reports everything in a match that missions can ask for: kills, the time played, and the outcome.
void MatchResults::ReportToMissions(Player& player, const Fighter& fighter, Outcome outcome) const {
    // A match doesn't count if it never began, or if all opponents left early.
    if (!match_.hasStarted || !CountsForStatistics()) return;
    std::vector<MissionEvent> events = KillEvents(fighter);
    events.push_back({eMissionConditionType::ePlayTime, eMissionConditionDetailType::eTotalPlayTime,
                      MinutesPlayed(fighter)});
    std::ranges::copy(OutcomeEvents(fighter, outcome), std::back_inserter(events));
    server_.missions.AddProgress(player, events);
}

// Returns the events for missions that ask to play, win or lose matches in a certain game mode.
std::vector<MissionEvent> MatchResults::OutcomeEvents(const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    const bool hasWon = outcome == Outcome::Won, hasLost = outcome == Outcome::Lost;
    const bool hasWonWithoutDying = hasWon && fighter.deaths == 0;
    std::vector<MissionEvent> events;
    const auto addEventsForMode = [&](int mode) {
        events.push_back({eMatchGame, mode});
        if (hasWon) events.push_back({eMatchWin, mode});
        if (hasLost) events.push_back({eLoseCount, mode});
        if (hasWonWithoutDying) events.push_back({eNoDeathWin, mode});
    };

    addEventsForMode(match_.mode);
    if (IsRaid()) {
        if (hasWon) events.push_back({eAIRaidProceed, eNormalGame});  // missions that ask to win raids
    } else {
        addEventsForMode(static_cast<int>(eAllGame));  // any mode in which players fight each other
    }
    return events;
}

}  // namespace host
