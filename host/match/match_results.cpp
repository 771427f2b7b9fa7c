#include "host/match/match_results.h"

#include "host/room.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {
// If the opponents leave later than this, the victory is rewarded and recorded in full. In seconds.
constexpr double kFullVictoryTime = 120;
}  // namespace

bool MatchResults::IsRecorded() const {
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
UserGameResult MatchResults::ListEntryFor(const Player& player, const Fighter& fighter,
                                          const Earnings& earnings) const {
    UserGameResult listEntry;
    const auto clan = realm_.clans.ClanOfMember(player.account.id);
    listEntry.nn = player.account.name;                     // nickname
    if (clan) listEntry.CN = clan->CN;                      // clan name
    listEntry.T = static_cast<std::uint8_t>(fighter.team);  // team
    listEntry.K = fighter.kills;                            // kills
    listEntry.D = fighter.deaths;                           // deaths
    listEntry.A = fighter.assists;                          // assists
    listEntry.S = fighter.Score();                          // score
    listEntry.IV = player.isVip;                            // wears a premium item
    listEntry.GE = earnings.experience;                     // earned experience
    listEntry.GG = earnings.gold;                           // earned gold
    return listEntry;
}

// Prizes are for players who have taken part in at least half of the match.
std::vector<Gift> MatchResults::PrizesFor(const Fighter& fighter, Outcome outcome) const {
    const bool hasWon = outcome == Outcome::Won && PlayTime(fighter) >= match_.duration / 2;
    return match_.prizesFor(fighter, hasWon);
}

// Gives the player his prizes, and adds them to the list of results. The caller saves the account.
void MatchResults::GivePrizes(Player& player, const std::vector<Gift>& prizes, PlayerResult& result) const {
    for (const Gift& prize : prizes) {
        const auto granted = realm_.GrantGift(player, prize);
        const Gift& gift = granted.gift;
        // The list of results shows the kind and count of an item, and refers to none in the inventory.
        constexpr std::int64_t kNoUid = 0, kNoDate = 0;
        result.prizes.push_back(Item{kNoUid, gift.item, gift.count, gift.hours}.ToMessage(kNoDate));
        if (granted.item) result.changedItems.push_back(granted.item->ToMessage(realm_.UnixTime()));
    }
}

// Adds experience, gold and prizes to the player's account, and the player to the list of results. If the
// account can't be saved, the player gets nothing, and a notice says why.
void MatchResults::Reward(Fighter& fighter, Outcome outcome) {
    constexpr const char* kSaveErrorText = "#110738";  // number of a text in the player's language
    Player& player = *fighter.player;
    const int previousLevel = realm_.tables.LevelForExperience(player.Experience());
    const Earnings earnings = EarningsFor(fighter, outcome);
    PlayerResult& result = playerResults_.emplace_back(&player, ListEntryFor(player, fighter, earnings));
    const bool isSaved = TryChangeAccount(player, [&] {
        GivePrizes(player, PrizesFor(fighter, outcome), result);
        player.account.Counter(eFixedItem::Exp) += earnings.experience;
        player.account.Counter(kGoldCounter) += earnings.gold;
        AddToRecord(player, fighter, outcome);
    });
    if (!isSaved) {
        result.prizes = result.changedItems = {};
        result.listEntry.GE = result.listEntry.GG = 0;  // earned experience and gold
        realm_.announcements.SendNotice(player, kSaveErrorText);
    }
    SetTotalExperienceAndGold(result.listEntry, player, previousLevel);
}

// Returns the player if he is online. Otherwise creates one for his account, so that it can be changed.
// Returns null if there is no such account any more.
PlayerPtr MatchResults::FindOrLoadPlayer(std::int64_t accountId) const {
    if (PlayerPtr player = realm_.players.FindById(accountId)) return player;
    auto account = realm_.accounts.FindById(accountId);
    return account ? std::make_shared<Player>(std::move(*account)) : nullptr;
}

// A player who has lost his connection, or closed his game, gets his reward and his place in the records,
// too. He doesn't see the list of results, so that gold and prizes reach him by mail.
void MatchResults::RewardDisconnected(std::int64_t accountId, Fighter& fighter, Outcome outcome) const {
    constexpr const char *kMailTitle = "#110740", *kMailText = "#110741";  // numbers of texts
    if (PlayTime(fighter) == 0) return;  // the player was never in the match
    const PlayerPtr player = FindOrLoadPlayer(accountId);
    if (!player) return;

    const Earnings earnings = EarningsFor(fighter, outcome);
    UserGameResult listEntry = ListEntryFor(*player, fighter, earnings);
    const int previousLevel = realm_.tables.LevelForExperience(player->Experience());
    // If the account can't be saved, it keeps its old experience, which the lobby then shows.
    TryChangeAccount(*player, [&] {
        std::vector<Gift> gifts = PrizesFor(fighter, outcome);
        if (earnings.gold > 0) gifts.push_back({kGoldItemId, earnings.gold});
        for (const Gift& gift : gifts)
            realm_.SendMail(*player, {.title = kMailTitle, .text = kMailText, .gift = gift});
        player->account.Counter(eFixedItem::Exp) += earnings.experience;
        AddToRecord(*player, fighter, outcome);
    });
    CountForMissions(*player, fighter, outcome);  // the progress of missions is saved separately
    ShowRewardInLobby(*player, listEntry, previousLevel);
}

// Shows the player's new level at once if he is in the lobby now. The game hub can't be used for that,
// because the message would end the match that he may be playing now.
void MatchResults::ShowRewardInLobby(Player& player, UserGameResult& listEntry, int previousLevel) const {
    listEntry.ukey = player.account.key;
    SetTotalExperienceAndGold(listEntry, player, previousLevel);
    SYNC_GAME_END end;
    end.ugrl = {listEntry};  // list of results
    player.Send(Hub::Lobby, end);
}

void MatchResults::RecordDefeat(Player& player, Fighter& fighter) const {
    if (match_.hasStarted) TryChangeAccount(player, [&] { AddToRecord(player, fighter, Outcome::Lost); });
}

bool MatchResults::TryChangeAccount(Player& player, const std::function<void()>& change) const {
    return realm_.TryChangeAccount(player, "can't save the result of a match", change);
}

// ---- the list of results ----

// Fills in the account's new totals of experience and gold, and whether the player has reached a new level.
// If the account couldn't be saved, these are the old totals.
void MatchResults::SetTotalExperienceAndGold(UserGameResult& listEntry, const Player& player,
                                             int previousLevel) const {
    listEntry.TE = player.Experience();                   // total experience
    listEntry.TG = player.account.Counter(kGoldCounter);  // total gold
    const bool hasNewLevel = realm_.tables.LevelForExperience(player.Experience()) > previousLevel;
    listEntry.ISLVUP = hasNewLevel;
}

// Creates the message that ends the match for a player: it contains the results of all players, but only his
// own prizes.
SYNC_GAME_END MatchResults::MessageFor(const Player& viewer) const {
    SYNC_GAME_END end;
    end.ES = bonus_.events;  // current events, which give a bonus
    for (const PlayerResult& result : playerResults_) {
        UserGameResult& listEntry = end.ugrl.emplace_back(result.listEntry);  // results of all players
        listEntry.ukey = result.player->KeyShownTo(viewer);
        if (result.player != &viewer) continue;
        end.nrl = result.prizes;        // prizes that the player has won
        end.cil = result.changedItems;  // the prizes as they are in the inventory now
    }
    return end;
}

// ---- records and missions ----

// Adds the match to the statistics in the player's account. If the match isn't recorded, its kills and deaths
// don't count either, so that all statistics are about the same matches. Raids aren't recorded, because there
// are no statistics for their victories.
void MatchResults::AddToRecord(Player& player, const Fighter& fighter, Outcome outcome) const {
    const bool hasStatistics = !match_.victoryStatistics.empty();  // raids have none
    if (!IsRecorded() || !hasStatistics) return;
    std::vector<int> statistics = fighter.stats;
    statistics[kKills] = fighter.kills;
    statistics[kDeaths] = fighter.deaths;
    statistics[kAssists] = fighter.assists;
    statistics[kMinutesPlayed] = MinutesPlayed(fighter);
    AddVictoryOrDefeat(player.account.id, outcome, statistics);

    // The sums of all recorded matches.
    std::vector<int>& totalStatistics = player.account.baseLog;
    std::vector<int>& totalAttackStats = player.account.weaponLog;
    std::ranges::transform(totalStatistics, statistics, totalStatistics.begin(), std::plus());
    std::ranges::transform(totalAttackStats, fighter.attackStats, totalAttackStats.begin(), std::plus());
}

// Adds the victory or defeat to the statistics of this match. A player who had left, and has joined the same
// match again, has a defeat in his record already. That defeat is taken back, because only the outcome at the
// end counts.
void MatchResults::AddVictoryOrDefeat(std::int64_t accountId, Outcome outcome,
                                      std::vector<int>& statistics) const {
    const bool hasRecordedDefeat = match_.accountsWithSavedResult->contains(accountId);
    match_.accountsWithSavedResult->insert(accountId);
    for (const int victoryStatistic : match_.victoryStatistics) {
        const int defeatStatistic = victoryStatistic + 1;  // see StatisticIndex
        if (outcome == Outcome::Won) ++statistics[victoryStatistic];
        if (outcome == Outcome::Lost) ++statistics[defeatStatistic];
        if (hasRecordedDefeat) --statistics[defeatStatistic];
    }
}

// Reports everything that missions can ask for: kills of several kinds, the time played, and the outcome.
void MatchResults::CountForMissions(Player& player, const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    if (!match_.hasStarted || !IsRecorded()) return;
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

// Returns the events for missions that ask to play or win matches. They can ask for one game mode, or for any
// mode against other players.
std::vector<MissionEvent> MatchResults::MissionEventsByMode(const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    const bool hasWon = outcome == Outcome::Won;
    const bool isRaid = match_.mode == ModeIndex_AIRaid;
    std::vector<MissionEvent> events;
    constexpr int kAnyModeAgainstPlayers = static_cast<int>(eAllGame);
    std::vector<int> modes{match_.mode};
    if (!isRaid) modes.push_back(kAnyModeAgainstPlayers);
    for (const int mode : modes) {
        events.push_back({eMatchGame, mode});
        if (outcome != Outcome::Draw) events.push_back({hasWon ? eMatchWin : eLoseCount, mode});
        if (hasWon && fighter.deaths == 0) events.push_back({eNoDeathWin, mode});
    }
    if (isRaid && hasWon) events.push_back({eAIRaidProceed, eNormalGame});  // for missions to win a raid
    return events;
}

}  // namespace host
