// What a match leaves behind: the list that everybody sees, what it pays, records, and missions.
#include "client/net/protocol/round_protocol.h"
#include "host/bonus.h"
#include "host/match/match.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {
// Used in two ways: from this length on a forsaken match counts as a whole victory, and below it
// the winner's share shrinks in proportion, so 60 seconds leave half of it.
constexpr double kWholeVictory = 120;  // seconds, where the others have left
constexpr const char *kNotWritten = "#110738", *kCountsForNothing = "#110742";
}  // namespace

// Only the first call does anything, so nobody is paid twice when two causes end the same match.
// Pay has to come before TellEnd, which shows what was granted, and before CountDeeds, which reads
// numbers that Record puts into the fighter's log.
void Match::End(int winner) {
    if (phase_ == Phase::Over) return;
    phase_ = Phase::Over;
    After(0, onOver_);  // whatever goes wrong until then
    const Bonus bonus(realm_.Local());
    SYNC_GAME_END end;
    end.winTeam = winner;
    end.teamAScore = score_[0];
    end.teamBScore = score_[1];
    end.ES = bonus.events;
    std::map<const Player*, Reward> rewards;
    // Observers get no row, so the rows follow the order of fighters_ without them. TellEnd counts
    // through them in the same way.
    for (const auto& fighter : fighters_) {
        if (fighter->team == kObservers) continue;
        const Outcome outcome = OutcomeFor(*fighter, winner);
        UserGameResult& result = end.ugrl.emplace_back(ResultOf(*fighter, outcome, bonus));
        rewards[fighter->player] = Pay(*fighter, outcome, result);
    }
    TellEnd(end, rewards);
    if (round_ > 0 && !IsVictoryWhole())
        for (const auto& fighter : fighters_) realm_.news.Tell(*fighter->player, kCountsForNothing);
    for (const auto& fighter : fighters_)
        if (fighter->team != kObservers) CountDeeds(*fighter, OutcomeFor(*fighter, winner));
    // These have no connection to a player object of their own any more, so they are found by
    // account.
    for (const auto& [account, fighter] : away_)
        PayAbsent(account, *fighter, OutcomeFor(*fighter, winner), bonus);
}

// Who has lost his line, or closed his game, gets his share and a place in the records all the same. No
// result shows it to him, so what he can spend or use comes by mail.
void Match::PayAbsent(std::int64_t account, Fighter& fighter, Outcome outcome, const Bonus& bonus) {
    // If he is still online, the object in use is changed; otherwise his account is loaded for
    // this one purpose. An account that can't be found is passed over.
    PlayerPtr player = realm_.players.WithId(account);
    if (!player)
        if (auto known = realm_.accounts.OfId(account)) player = std::make_shared<Player>(std::move(*known));
    if (!player) return;
    // ResultOf, Record and CountDeeds all reach the account through this pointer. It is borrowed
    // from the local player, who may be gone after this call, so it is cleared again below.
    fighter.player = player.get();
    UserGameResult result = ResultOf(fighter, outcome, bonus);
    // Taken before the experience is added, or Total could never see a new level.
    const int level = realm_.facts.LevelOf(player->Experience());
    Write(*player, [&] {
        std::vector<Gift> share = PrizesOf(fighter, outcome);
        // Gold goes out as one more gift and isn't added to the account here, while experience
        // can't be mailed and is counted directly.
        if (result.GG > 0) share.push_back({kGoldItem, result.GG});
        for (const Gift& gift : share)
            realm_.Mail(*player, {.sender = "#110721", .title = "#110740", .text = "#110741", .gift = gift});
        player->account.counts[0] += result.GE;
        Record(*player, fighter, outcome);
    });
    CountDeeds(fighter, outcome);
    fighter.player = nullptr;
    SYNC_GAME_END end;  // his rank follows at once
    result.ukey = player->account.key;
    Total(result, *player, level);
    end.ugrl = {result};
    player->Tell(Hub::Lobby, end);  // on the game's line it would end what he plays now
}

// Who leaves the others has lost, and gets nothing.
void Match::GiveUp(Player& player, Fighter& fighter) {
    // Before the first round there is nothing to lose, and after the end the result has already
    // been recorded.
    if (round_ == 0 || phase_ == Phase::Over || fighter.team == kObservers) return;
    Write(player, [&] { Record(player, fighter, Outcome::Lost); });
}

// An account that can't be written, on a full disk, holds up nobody else.
bool Match::Write(Player& player, const std::function<void()>& work) const {
    try {
        // The callers' lambdas hold references to their locals, so the work must be done before
        // this returns. False tells Pay to take back what it was about to show.
        realm_.Change(player, work);
        return true;
    } catch (const std::exception& error) {
        realm_.log("a match isn't in somebody's account: " + std::string(error.what()));
        return false;
    }
}

// Zero before the first round, so whoever divides by it needs a lower limit.
double Match::Lasted() const { return round_ > 0 ? Now() - began_ : 0; }

double Match::Played(const Fighter& fighter) const {
    const bool isHere = fighter.player && Find(*fighter.player) == &fighter;
    // Adds the present stay to the earlier ones, but no more of it than the match has lasted:
    // someone here for 300 seconds in a match of 200 gets 200.
    return fighter.played + (isHere ? std::min(Now() - fighter.since, Lasted()) : 0);
}

// Who only stands there with his friends earns nothing; whoever meets somebody better does.
bool Match::HasFought(const Fighter& fighter) const {
    // His own score is asked for separately because an absent fighter comes from away_, and the
    // search goes through fighters_ only.
    return fighter.Score() > 0 || !isFirstKill_ ||
           std::ranges::any_of(fighters_, [](const auto& one) { return one->Score() > 0; });
}

Match::Outcome Match::OutcomeFor(const Fighter& fighter, int winner) const {
    if (winner == kNobody) return Outcome::Even;
    return HasWon(fighter, winner) ? Outcome::Won : Outcome::Lost;
}

bool Match::IsVictoryWhole() const { return !isForsaken_ || Lasted() >= kWholeVictory; }

UserGameResult Match::ResultOf(const Fighter& fighter, Outcome outcome, const Bonus& bonus) const {
    const Account& account = fighter.player->account;
    UserGameResult result;
    result.nn = account.name;
    if (const auto clan = realm_.clans.Joined(account.id)) result.CN = clan->CN;
    result.T = static_cast<std::uint8_t>(fighter.team);
    result.K = fighter.kills;
    result.D = fighter.deaths;
    result.A = fighter.assists;
    result.S = fighter.Score();
    result.IV = fighter.player->isVip;
    // Name, team and score are filled in by now, so he still appears in the list, only without a
    // gain.
    if (round_ == 0 || !HasFought(fighter)) return result;
    const double played = Played(fighter);
    // In a forsaken match a winner without any score gets nothing for the victory; with some
    // score, 90 seconds are worth 0.75 of it.
    const double victory = !isForsaken_           ? 1
                           : fighter.Score() == 0 ? 0
                                                  : std::min(Lasted() / kWholeVictory, 1.0);
    // A victory also counts by the part he played: 300 of 600 seconds in a full match give 0.5.
    // The limit of one second keeps a match that has just begun from dividing by zero.
    const int gain =
        GainOfMatch(played, outcome == Outcome::Won ? victory * played / std::max(Lasted(), 1.0) : 0,
                    fighter.Score() / ScoreForGain());
    result.GE = bonus.With(Bonus::kExperience, gain);
    result.GG = bonus.With(Bonus::kGold, gain * Bonus::kGoldForExperience);
    return result;
}

// They are for the match, not for its end.
std::vector<Gift> Match::PrizesOf(const Fighter& fighter, Outcome outcome) const {
    // The winner's prize needs half the match: in one of 600 seconds, at least 300.
    return RewardOf(fighter, outcome == Outcome::Won && Played(fighter) >= Lasted() / 2);
}

Match::Reward Match::Pay(Fighter& fighter, Outcome outcome, UserGameResult& result) {
    Player& player = *fighter.player;
    auto& counts = player.account.counts;
    const int level = realm_.facts.LevelOf(player.Experience());
    Reward reward;
    const bool isWritten = Write(player, [&] {
        for (const Gift& gift : PrizesOf(fighter, outcome)) {
            // Every prize is listed as won, but only those that Grant answers with an item are
            // listed as received.
            reward.won.push_back(Item{0, gift.item, gift.count, gift.hours}.Shown(0));
            if (const auto granted = realm_.Grant(player, gift); granted.item)
                reward.received.push_back(granted.item->Shown(realm_.Now()));
        }
        counts[0] += result.GE;
        counts[1] += result.GG;
        Record(player, fighter, outcome);
    });
    // The work may have stopped halfway with some prizes already listed, so the list and the gains
    // are emptied, and he isn't shown what his account doesn't hold.
    if (!isWritten) {
        reward = {};
        result.GE = result.GG = 0;
        realm_.news.Tell(player, kNotWritten);
    }
    Total(result, player, level);
    return reward;
}

// What he has now; he had that level before.
void Match::Total(UserGameResult& result, const Player& player, int level) const {
    result.TE = player.account.counts[0];
    result.TG = player.account.counts[1];
    result.ISLVUP = realm_.facts.LevelOf(player.Experience()) > level;
}

// Adds this match to the lifetime numbers, so a second call for the same fighter would count
// everything twice.
void Match::Record(Player& player, Fighter& fighter, Outcome outcome) const {
    auto& log = fighter.baseLog;
    if (const auto places = WinsAt(); !places.empty()) {
        // Each place for a win is followed by the one for a loss: a win at place 10 has its loss
        // at 11. A draw, or a forsaken match that was too short, changes neither.
        if (IsVictoryWhole() && outcome != Outcome::Even)
            for (const int place : places) ++log[outcome == Outcome::Won ? place : place + 1];
        log[kKills] = fighter.kills;
        log[kDeaths] = fighter.deaths;
        log[kAssists] = fighter.assists;
    }
    // Whole minutes, rounded down: 119 seconds count as 1.
    log[kMinutes] = static_cast<int>(Played(fighter) / 60);
    Account& account = player.account;
    std::ranges::transform(account.baseLog, log, account.baseLog.begin(), std::plus());
    std::ranges::transform(account.weaponLog, fighter.weaponLog, account.weaponLog.begin(), std::plus());
}

void Match::TellEnd(const SYNC_GAME_END& end, const std::map<const Player*, Reward>& rewards) {
    for (const auto& receiver : fighters_) {
        const Player& viewer = *receiver->player;
        // Each receiver gets his own copy, because the winner, the prizes and the players' keys
        // depend on who looks.
        SYNC_GAME_END seen = end;
        seen.winTeam = WinnerFor(*receiver, end.winTeam);
        if (const auto reward = rewards.find(&viewer); reward != rewards.end()) {
            seen.nrl = reward->second.won;
            seen.cil = reward->second.received;
        }
        std::size_t i = 0;
        // Must skip the same fighters in the same order as End did, or keys land on the wrong
        // rows.
        for (const auto& fighter : fighters_)
            if (fighter->team != kObservers) seen.ugrl[i++].ukey = fighter->player->KeyFor(viewer);
        receiver->player->Tell(Hub::Game, seen);
    }
}

void Match::CountDeeds(const Fighter& fighter, Outcome outcome) const {
    if (round_ > 0) realm_.missions.Count(*fighter.player, DeedsOf(fighter, outcome));
}

// Kills and minutes count even in a forsaken match that was too short; games, wins and losses
// don't.
std::vector<Deed> Match::DeedsOf(const Fighter& fighter, Outcome outcome) const {
    using enum eMissionConditionType;
    using enum eMissionConditionDetailType;
    const auto& log = fighter.baseLog;
    const int mode = room_.info.eMI;
    std::vector<Deed> deeds{{eKillCount, eTotalKill, log[kKills]},
                            {eKillCount, eHeadShot, log[kHeadShots]},
                            {eKillCount, eFirstKill, log[kFirstKills]},
                            {eKillCount, eDoubleKill, log[kDoubleKills]},
                            {eKillCount, eTrippleKill, log[kTripleKills]},
                            {ePlayTime, eTotalPlayTime, log[kMinutes]},
                            {eKillCount, eSubWeaponKill, fighter.killsBySlot[2]},
                            {eKillCount, eKnifeKill, fighter.killsBySlot[3]},
                            {eKillCount, eThrowKill, fighter.killsBySlot[4]}};
    if (!IsVictoryWhole()) return deeds;
    const bool hasWon = outcome == Outcome::Won;
    if (mode == kRaidMode && hasWon) deeds.push_back({eAIRaidProceed, eNormalGame});
    // Against other players each result counts for the mode and once more for all games: a win
    // without a death adds six deeds, a draw two.
    std::vector<int> kinds{mode};
    if (mode != kRaidMode) kinds.push_back(static_cast<int>(eAllGame));  // against other players
    for (const int kind : kinds) {
        deeds.push_back({eMatchGame, kind});
        if (outcome != Outcome::Even) deeds.push_back({hasWon ? eMatchWin : eLoseCount, kind});
        if (hasWon && fighter.deaths == 0) deeds.push_back({eNoDeathWin, kind});
    }
    return deeds;
}

}  // namespace host
