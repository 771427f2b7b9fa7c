#include "host/match/match_results.h"

#include "host/room.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {
constexpr double kFullVictoryTime = 120;  // seconds after which a victory counts although the opponents left
}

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

// Returns the experience that a match pays, before any bonus. Losers earn something, too, for their time and
// their score.
int MatchResults::ExperienceFor(const Fighter& fighter, Outcome outcome) const {
    const int score = fighter.Score();
    const bool isIdle = !match_.hasAnybodyScored && score == 0;
    if (!match_.hasStarted || isIdle) return 0;

    // A victory without opponents is worth less if they left early, and nothing to those without a score.
    double victoryFraction = match_.loserRewardFraction;
    if (outcome == Outcome::Won) {
        victoryFraction = 1;
        if (match_.hasNoOpponents)
            victoryFraction = score == 0 ? 0 : std::min(match_.duration / kFullVictoryTime, 1.0);
    }
    const double playTime = PlayTime(fighter);
    const double victoryFractionWhilePlaying = victoryFraction * playTime / std::max(match_.duration, 1.0);
    return MatchExperience(playTime, victoryFractionWhilePlaying, score / match_.scorePerExperience);
}

// The player's line in the list of results. Experience and gold include the bonus of running events.
UserGameResult MatchResults::ResultOf(const Player& player, const Fighter& fighter, Outcome outcome) const {
    UserGameResult result;
    result.nn = player.account.name;                                                           // nickname
    if (const auto clan = realm_.clans.ClanOfMember(player.account.id)) result.CN = clan->CN;  // clan name
    result.T = static_cast<std::uint8_t>(fighter.team);                                        // team
    result.K = fighter.kills;                                                                  // kills
    result.D = fighter.deaths;                                                                 // deaths
    result.A = fighter.assists;                                                                // assists
    result.S = fighter.Score();                                                                // score
    result.IV = player.isVip;  // wears a premium item
    const int experience = ExperienceFor(fighter, outcome);
    result.GE = bonus_.Apply(Bonus::kExperience, experience);                        // earned experience
    result.GG = bonus_.Apply(Bonus::kGold, experience * Bonus::kGoldPerExperience);  // earned gold
    return result;
}

// Prizes are for players who have taken part in at least half of the match.
std::vector<Gift> MatchResults::PrizesFor(const Fighter& fighter, Outcome outcome) const {
    const bool hasWon = outcome == Outcome::Won && PlayTime(fighter) >= match_.duration / 2;
    return match_.prizesFor(fighter, hasWon);
}

// Adds experience, gold and prizes to the player's account. If that can't be saved, he gets nothing and is
// told.
void MatchResults::Reward(Fighter& fighter, Outcome outcome) {
    constexpr const char* kSaveErrorText = "#110738";  // number of a text in the player's language
    Player& player = *fighter.player;
    const int previousLevel = realm_.tables.LevelForExperience(player.Experience());
    Entry& entry = entries_.emplace_back(&player, ResultOf(player, fighter, outcome));
    const bool isSaved = TryChangeAccount(player, [&] {
        for (const Gift& prize : PrizesFor(fighter, outcome)) {
            const auto granted = realm_.GrantGift(player, prize);
            const Gift& gift = granted.gift;
            // The list of results shows only what was given, so that the uid is 0.
            entry.prizes.push_back(Item{0, gift.item, gift.count, gift.hours}.ToMessage(0));
            if (granted.item) entry.changedItems.push_back(granted.item->ToMessage(realm_.UnixTime()));
        }
        player.account.Counter(eFixedItem::Exp) += entry.result.GE;     // earned experience
        player.account.Counter(eFixedItem::Point1) += entry.result.GG;  // earned gold
        AddToRecord(player, fighter, outcome);
    });
    if (!isSaved) {
        entry.prizes = entry.changedItems = {};
        entry.result.GE = entry.result.GG = 0;  // no experience and no gold
        realm_.announcements.SendNotice(player, kSaveErrorText);
    }
    SetTotals(entry.result, player, previousLevel);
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
    if (PlayTime(fighter) == 0) return;  // a player who was never in the match can't have lost it
    const PlayerPtr player = FindOrLoadPlayer(accountId);
    if (!player) return;

    UserGameResult result = ResultOf(*player, fighter, outcome);
    const int previousLevel = realm_.tables.LevelForExperience(player->Experience());
    TryChangeAccount(*player, [&] {
        std::vector<Gift> gifts = PrizesFor(fighter, outcome);
        const int earnedGold = result.GG;
        if (earnedGold > 0) gifts.push_back({kGoldItemId, earnedGold});
        for (const Gift& gift : gifts)
            realm_.SendMail(*player, {.title = kMailTitle, .text = kMailText, .gift = gift});
        player->account.Counter(eFixedItem::Exp) += result.GE;  // earned experience
        AddToRecord(*player, fighter, outcome);
    });
    CountForMissions(*player, fighter, outcome);

    // If he is in the lobby, his new level is shown at once. The game hub can't be used for that, because the
    // message would end the match that he may be playing now.
    result.ukey = player->account.key;
    SetTotals(result, *player, previousLevel);
    SYNC_GAME_END end;
    end.ugrl = {result};  // list of results
    player->Send(Hub::Lobby, end);
}

void MatchResults::RecordDefeat(Player& player, Fighter& fighter) const {
    if (match_.hasStarted) TryChangeAccount(player, [&] { AddToRecord(player, fighter, Outcome::Lost); });
}

bool MatchResults::TryChangeAccount(Player& player, const std::function<void()>& change) const {
    return realm_.TryChangeAccount(player, "can't save the result of a match", change);
}

// ---- the list of results ----

// Adds what the player's account has now, and whether he has reached a new level.
void MatchResults::SetTotals(UserGameResult& result, const Player& player, int previousLevel) const {
    result.TE = player.Experience();                         // total experience
    result.TG = player.account.Counter(eFixedItem::Point1);  // total gold
    // Whether the player has reached a new level.
    result.ISLVUP = realm_.tables.LevelForExperience(player.Experience()) > previousLevel;
}

// Creates the message that ends the match for a player: it contains the results of all players, but only his
// own prizes.
SYNC_GAME_END MatchResults::MessageFor(const Player& viewer) const {
    SYNC_GAME_END end;
    end.ES = bonus_.events;  // current events, which give a bonus
    for (const Entry& entry : entries_) {
        UserGameResult& result = end.ugrl.emplace_back(entry.result);  // results of all players
        result.ukey = entry.player->KeyFor(viewer);
        if (entry.player != &viewer) continue;
        end.nrl = entry.prizes;        // prizes that the player has won
        end.cil = entry.changedItems;  // the prizes as they are in the inventory now
    }
    return end;
}

// ---- records and missions ----

// Adds a match to the player's record. Either all counters are added or none, so that they never contradict
// each other. Raids aren't in the record, because they have no counters for victories.
void MatchResults::AddToRecord(Player& player, const Fighter& fighter, Outcome outcome) const {
    if (!IsRecorded() || match_.victoryCounters.empty()) return;
    std::vector<int> changes = fighter.baseLog;
    changes[kKills] = fighter.kills;
    changes[kDeaths] = fighter.deaths;
    changes[kAssists] = fighter.assists;
    changes[kMinutesPlayed] = MinutesPlayed(fighter);

    // A player who had given up, and has joined the same match again, has a defeat in his record already.
    // Only the outcome at the end counts, so that the defeat is taken back.
    const bool hasDefeat = !match_.recordedAccounts.insert(player.account.id).second;
    for (const int victoryCounter : match_.victoryCounters) {
        const int defeatCounter = victoryCounter + 1;
        if (outcome == Outcome::Won) ++changes[victoryCounter];
        if (outcome == Outcome::Lost) ++changes[defeatCounter];
        if (hasDefeat) --changes[defeatCounter];
    }
    Account& account = player.account;
    std::ranges::transform(account.baseLog, changes, account.baseLog.begin(), std::plus());
    std::ranges::transform(account.weaponLog, fighter.weaponLog, account.weaponLog.begin(), std::plus());
}

// Reports everything that missions can ask for: kills of several kinds, the time played, and the outcome.
void MatchResults::CountForMissions(Player& player, const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    if (!match_.hasStarted || !IsRecorded()) return;
    const bool hasWon = outcome == Outcome::Won;
    const bool isRaid = match_.mode == ModeIndex_AIRaid;
    const std::vector<int>& log = fighter.baseLog;
    const auto killsWith = [&](eEquipSlot slot) { return fighter.killsBySlot[static_cast<int>(slot)]; };
    std::vector<MissionEvent> events{{eKillCount, eTotalKill, isRaid ? 0 : fighter.kills},
                                     {eKillCount, eHeadShot, log[kHeadShots]},
                                     {eKillCount, eFirstKill, log[kFirstKills]},
                                     {eKillCount, eDoubleKill, log[kDoubleKills]},
                                     {eKillCount, eTrippleKill, log[kTripleKills]},
                                     {ePlayTime, eTotalPlayTime, MinutesPlayed(fighter)},
                                     {eKillCount, eSubWeaponKill, killsWith(eEquipSlot::WEAPONSLOT_PISTOL)},
                                     {eKillCount, eKnifeKill, killsWith(eEquipSlot::WEAPONSLOT_MELEE)},
                                     {eKillCount, eThrowKill, killsWith(eEquipSlot::WEAPONSLOT_THROWN)}};

    // Missions can ask for one game mode, or for any mode against other players.
    std::vector<int> modes{match_.mode};
    if (!isRaid) modes.push_back(static_cast<int>(eAllGame));
    for (const int mode : modes) {
        events.push_back({eMatchGame, mode});
        if (outcome != Outcome::Draw) events.push_back({hasWon ? eMatchWin : eLoseCount, mode});
        if (hasWon && fighter.deaths == 0) events.push_back({eNoDeathWin, mode});
    }
    if (isRaid && hasWon) events.push_back({eAIRaidProceed, eNormalGame});
    realm_.missions.AddProgress(player, events);
}

}  // namespace host
