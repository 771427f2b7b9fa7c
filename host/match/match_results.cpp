#include "host/match/match_results.h"

#include "host/room.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {
// Seconds since the start of the match. If the opponents leave after that time, the victory is rewarded and
// recorded in full.
constexpr double kFullVictoryTime = 120;
}  // namespace

bool MatchResults::CountsForStatistics() const {
    return !match_.hasNoOpponents || match_.duration >= kFullVictoryTime;
}

double MatchResults::PlayTime(const Fighter& fighter) const {
    return fighter.PlayTime(realm_.timers.Now(), match_.duration);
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

// Returns the player's line in the list of results.
UserGameResult MatchResults::ResultRowFor(const Player& player, const Fighter& fighter,
                                          const Earnings& earnings) const {
    UserGameResult resultRow;
    const auto clan = realm_.clans.ClanOfMember(player.account.id);
    resultRow.nn = player.account.name;                     // nickname
    if (clan) resultRow.CN = clan->CN;                      // clan name
    resultRow.T = static_cast<std::uint8_t>(fighter.team);  // team
    resultRow.K = fighter.kills;                            // kills
    resultRow.D = fighter.deaths;                           // deaths
    resultRow.A = fighter.assists;                          // assists
    resultRow.S = fighter.Score();                          // score
    resultRow.IV = player.isVip;                            // wears a premium item
    resultRow.GE = earnings.experience;                     // earned experience
    resultRow.GG = earnings.gold;                           // earned gold
    return resultRow;
}

// Returns the prizes that the player gets. His victory only counts if he has taken part in at least half of
// the match.
std::vector<Gift> MatchResults::PrizesFor(const Fighter& fighter, Outcome outcome) const {
    const bool hasWon = outcome == Outcome::Won && PlayTime(fighter) >= match_.duration / 2;
    return match_.prizesFor(fighter, hasWon);
}

// Gives the player his prizes, and adds them to the list of results. The caller saves the account.
void MatchResults::GivePrizes(Player& player, const std::vector<Gift>& prizes, PlayerResult& result) const {
    for (const Gift& prize : prizes) {
        const auto granted = realm_.GrantGift(player, prize);
        const Gift& gift = granted.gift;
        // The list of results only shows which item was won, and how many. So the message needs neither the
        // uid nor the date of an item in the inventory.
        constexpr std::int64_t kNoUid = 0, kNoDate = 0;
        result.prizes.push_back(Item{kNoUid, gift.item, gift.count, gift.hours}.ToMessage(kNoDate));
        if (granted.item) result.changedItems.push_back(granted.item->ToMessage(realm_.UnixTime()));
    }
}

// Adds experience, gold and prizes to the player's account, and the player to the list of results. If the
// account can't be saved, the player gets nothing, and a notice says why.
void MatchResults::Reward(Fighter& fighter, Outcome outcome) {
    constexpr const char* kSaveErrorTextId = "#110738";
    Player& player = *fighter.player;
    const int previousLevel = realm_.tables.LevelForExperience(player.Experience());
    const Earnings earnings = EarningsFor(fighter, outcome);
    PlayerResult& result = playerResults_.emplace_back(&player, ResultRowFor(player, fighter, earnings));
    const bool isSaved = TryChangeAccount(player, [&] {
        GivePrizes(player, PrizesFor(fighter, outcome), result);
        player.account.Counter(eFixedItem::Exp) += earnings.experience;
        player.account.Counter(kGoldCounter) += earnings.gold;
        AddToStatistics(player, fighter, outcome);
    });
    if (!isSaved) {
        // TryChangeAccount() has taken back the changes of the account, but not those of the list.
        result.prizes = result.changedItems = {};
        result.resultRow.GE = result.resultRow.GG = 0;  // earned experience and gold
        realm_.announcements.SendNotice(player, kSaveErrorTextId);
    }
    CompleteResultRow(result.resultRow, player, previousLevel);  // with his new totals and level
}

// Returns the player if he is online. Otherwise creates one for his account, so that it can be changed.
// Returns null if there is no such account any more.
PlayerPtr MatchResults::FindOrLoadPlayer(std::int64_t accountId) const {
    if (PlayerPtr player = realm_.players.FindById(accountId)) return player;
    auto account = realm_.accounts.FindById(accountId);
    return account ? std::make_shared<Player>(std::move(*account)) : nullptr;
}

// Sends prizes and gold by mail. The caller saves the account.
void MatchResults::MailRewards(Player& player, std::vector<Gift> prizes, int gold) const {
    constexpr const char *kMailTitle = "#110740", *kMailText = "#110741";  // numbers of texts
    if (gold > 0) prizes.push_back({kGoldItemId, gold});
    for (const Gift& gift : prizes)
        realm_.SendMail(player, {.title = kMailTitle, .text = kMailText, .gift = gift});
}

// Rewards a player who has lost his connection, or closed his game, and adds the match to his statistics. He
// doesn't see the list of results, and gets gold and prizes by mail instead. If he is in the lobby now, his
// client gets a list with only his own row, to show his new level.
void MatchResults::RewardDisconnected(std::int64_t accountId, Fighter& fighter, Outcome outcome) const {
    if (PlayTime(fighter) == 0) return;  // the player was never in the match
    const PlayerPtr player = FindOrLoadPlayer(accountId);
    if (!player) return;

    const Earnings earnings = EarningsFor(fighter, outcome);
    UserGameResult resultRow = ResultRowFor(*player, fighter, earnings);  // for ShowRewardInLobby()
    const int previousLevel = realm_.tables.LevelForExperience(player->Experience());
    // If the account can't be saved, the whole reward is lost, and the lobby shows the old totals.
    TryChangeAccount(*player, [&] {
        MailRewards(*player, PrizesFor(fighter, outcome), earnings.gold);
        player->account.Counter(eFixedItem::Exp) += earnings.experience;
        AddToStatistics(*player, fighter, outcome);
    });
    CountForMissions(*player, fighter, outcome);  // the progress of missions is saved separately
    ShowRewardInLobby(*player, resultRow, previousLevel);
}

// Shows the player's new level at once if he is in the lobby now. The message is sent over his connection to
// the lobby. Over the connection to the game hub, it would end the match that he may have joined meanwhile.
void MatchResults::ShowRewardInLobby(Player& player, UserGameResult& resultRow, int previousLevel) const {
    resultRow.ukey = player.account.key;
    CompleteResultRow(resultRow, player, previousLevel);
    SYNC_GAME_END end;
    end.ugrl = {resultRow};  // list of results
    player.Send(Hub::Lobby, end);
}

void MatchResults::RecordDefeat(Player& player, Fighter& fighter) const {
    if (match_.hasStarted) TryChangeAccount(player, [&] { AddToStatistics(player, fighter, Outcome::Lost); });
}

bool MatchResults::TryChangeAccount(Player& player, const std::function<void()>& change) const {
    return realm_.TryChangeAccount(player, "can't save the result of a match", change);
}

// ---- the list of results ----

// Fills in the account's new totals of experience and gold, and whether the player has reached a new level.
// If the account couldn't be saved, these are the old totals.
void MatchResults::CompleteResultRow(UserGameResult& resultRow, const Player& player,
                                     int previousLevel) const {
    resultRow.TE = player.Experience();                   // total experience
    resultRow.TG = player.account.Counter(kGoldCounter);  // total gold
    const bool hasNewLevel = realm_.tables.LevelForExperience(player.Experience()) > previousLevel;
    resultRow.ISLVUP = hasNewLevel;
}

// Creates the message that ends the match for a player: it contains the results of all players, but only his
// own prizes.
SYNC_GAME_END MatchResults::MessageFor(const Player& viewer) const {
    SYNC_GAME_END end;
    end.ES = bonus_.events;  // current events, which give a bonus
    for (const PlayerResult& result : playerResults_) {
        UserGameResult& resultRow = end.ugrl.emplace_back(result.resultRow);  // results of all players
        resultRow.ukey = result.player->KeyShownTo(viewer);
        if (result.player != &viewer) continue;
        end.nrl = result.prizes;        // prizes that the player has won
        end.cil = result.changedItems;  // the prizes as they are in the inventory now
    }
    return end;
}

// ---- records and missions ----

// Adds the match to the statistics in the player's account: its kills, deaths and the like, and the victory
// or defeat. Either all of them count or none, so that all statistics are about the same matches.
void MatchResults::AddToStatistics(Player& player, const Fighter& fighter, Outcome outcome) const {
    if (!CountsForStatistics()) return;
    const bool isRaid = match_.victoryStatistics.empty();  // accounts have no statistics about raids
    if (isRaid) return;
    std::vector<int> matchStats = fighter.stats;
    matchStats[kKills] = fighter.kills;
    matchStats[kDeaths] = fighter.deaths;
    matchStats[kAssists] = fighter.assists;
    matchStats[kMinutesPlayed] = MinutesPlayed(fighter);
    AddVictoryOrDefeat(player.account.id, outcome, matchStats);  // replaces an earlier defeat

    std::vector<int>& totalStats = player.account.baseLog;  // the sums of all matches that count
    std::vector<int>& totalAttackStats = player.account.weaponLog;
    std::ranges::transform(totalStats, matchStats, totalStats.begin(), std::plus());
    std::ranges::transform(totalAttackStats, fighter.attackStats, totalAttackStats.begin(), std::plus());
}

// Adds the victory or defeat to `matchStats`, the numbers that this match adds to the player's statistics. A
// player who had left, and has joined the same match again, has a defeat there already. That defeat is taken
// back, because only the outcome at the end counts.
void MatchResults::AddVictoryOrDefeat(std::int64_t accountId, Outcome outcome,
                                      std::vector<int>& matchStats) const {
    const bool hasEarlierDefeat = match_.accountsWithRecordedOutcome->contains(accountId);
    match_.accountsWithRecordedOutcome->insert(accountId);
    for (const int victoryIndex : match_.victoryStatistics) {
        const int defeatIndex = victoryIndex + 1;  // see StatisticIndex
        if (outcome == Outcome::Won) ++matchStats[victoryIndex];
        if (outcome == Outcome::Lost) ++matchStats[defeatIndex];
        if (hasEarlierDefeat) --matchStats[defeatIndex];
    }
}

// Reports everything that missions can ask for: kills of several kinds, the time played, and the outcome.
void MatchResults::CountForMissions(Player& player, const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    // A match doesn't count if it never began, or if all opponents left early.
    if (!match_.hasStarted || !CountsForStatistics()) return;
    const std::vector<int>& stats = fighter.stats;
    // Missions ask for killed players. In a raid, the kills are monsters. The kills by weapon and the like
    // don't contain monsters anyway.
    const int killedPlayers = match_.mode == ModeIndex_AIRaid ? 0 : fighter.kills;
    const auto killsWith = [&](eEquipSlot slot) { return fighter.killsBySlot[static_cast<int>(slot)]; };
    std::vector<MissionEvent> events{{eKillCount, eTotalKill, killedPlayers},
                                     {eKillCount, eHeadShot, stats[kHeadShots]},
                                     {eKillCount, eFirstKill, stats[kFirstKills]},
                                     {eKillCount, eDoubleKill, stats[kDoubleKills]},
                                     {eKillCount, eTrippleKill, stats[kTripleKills]},
                                     {ePlayTime, eTotalPlayTime, MinutesPlayed(fighter)},
                                     {eKillCount, eSubWeaponKill, killsWith(eEquipSlot::WEAPONSLOT_PISTOL)},
                                     {eKillCount, eKnifeKill, killsWith(eEquipSlot::WEAPONSLOT_MELEE)},
                                     {eKillCount, eThrowKill, killsWith(eEquipSlot::WEAPONSLOT_THROWN)}};
    std::ranges::copy(MissionEventsByMode(fighter, outcome), std::back_inserter(events));
    realm_.missions.AddProgress(player, events);
}

// Returns what this match counts for in missions that ask to play or win matches. Such a mission asks for one
// game mode, or for any mode in which players fight each other.
std::vector<MissionEvent> MatchResults::MissionEventsByMode(const Fighter& fighter, Outcome outcome) const {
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
    const bool isRaid = match_.mode == ModeIndex_AIRaid;  // players fight monsters, not each other
    if (!isRaid) addEventsForMode(static_cast<int>(eAllGame));
    if (isRaid && hasWon) events.push_back({eAIRaidProceed, eNormalGame});
    return events;
}

}  // namespace host
