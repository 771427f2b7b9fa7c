#include "host/match/bomb_match.h"

#include <glm/geometric.hpp>

#include "client/net/protocol/game_define.h"
#include "client/net/protocol/round_protocol.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

// Durations in seconds.
constexpr double kBombTimer = GameDefine::bombTime / 1000.0;
constexpr double kDefuseTime = GameDefine::bombDefuseTimeMSec / 1000.0;
constexpr double kPlantTime = GameDefine::bombSetUpTimeMSec / 1000.0;

// The largest distance between a player and the bomb that he plants or defuses, in map units. A player is
// about 4 units tall.
constexpr float kMaxDistanceToBomb = 15;

}  // namespace

// ---- rounds ----

// Returns the kind of spawn points for the fighter's side. The defenders must always start near the bomb
// sites, so that spawn points belong to a side, not to a team. A map can have separate spawn points for bomb
// matches.
int BombMatch::SpawnPointKindFor(const Fighter& fighter) const {
    const int bombMatchKind = IsAttacker(fighter) ? kBombAttackerSpawn : kBombDefenderSpawn;
    if (!server_.tables.SpawnPoints(MapId(), bombMatchKind).empty()) return bombMatchKind;
    return IsAttacker(fighter) ? kTeamASpawn : kTeamBSpawn;
}

// Forgets the bomb of the last round, and gives a new bomb to a random attacker, who has to plant it.
void BombMatch::PlaceBombOrMapWeapons() {
    isPlanted_ = wasSeenByDefender_ = false;
    bombPosition_.reset();
    plantOrDefuseStartedAt_.clear();
    carrierIndex_ = kNobody;
    std::vector<int> attackers;
    for (const auto& fighter : fighters_)
        if (IsAttacker(*fighter)) attackers.push_back(fighter->index);
    if (!attackers.empty()) carrierIndex_ = attackers[random_.NextInt(0, static_cast<int>(attackers.size()))];
}

// The defenders win when the time is up, unless the bomb is planted. Then its explosion or defusing decides
// the round.
void BombMatch::OnTimeUp() {
    if (!isPlanted_) EndRound(DefendingTeam(), RoundEndReason::TimeIsUp);
}

// Tells clients the time left in the round and, once the bomb is planted, the time until its explosion, for
// which they show a separate countdown.
void BombMatch::BroadcastTimeLeft() {
    RoundMatch::BroadcastTimeLeft();
    if (!isPlanted_) return;
    SYNC_GAME_REPLICATION_INFO bombTimer;
    bombTimer.type = eBombRemainTime;
    bombTimer.value1 = SecondsUntilExplosion();
    Broadcast(bombTimer, nullptr, Connection::Delivery::Unreliable);
}

// Ends the round if a team has lost it. Once the bomb is planted, the death of all attackers doesn't end the
// round, because the defenders have to defuse it.
void BombMatch::CheckForWinner() {
    if (!isPlanted_ || CountAlive(DefendingTeam()) == 0) RoundMatch::CheckForWinner();
}

// Lets the teams swap sides in the middle of the match, if the room's rules say so.
void BombMatch::SwapSidesAtHalfTime() {
    const bool isSwapEnabled = room_.info.Rules().ChangesSides();
    // A match has at most 2 * RoundsToWin() - 1 rounds. This is half of them, rounded down, but at least one.
    const int wonRoundsBeforeSwap = std::max(RoundsToWin() - 1, 1);
    const int wonRounds = score_[0] + score_[1];  // rounds that either team has won; draws don't count
    if (isSwapEnabled && wonRounds == wonRoundsBeforeSwap) attackingTeam_ = DefendingTeam();
}

void BombMatch::GiveBombTo(const Fighter& fighter) {
    carrierIndex_ = fighter.index;
    SYNC_GET_DROP_C4 push;
    push.SetCarrierIndex(carrierIndex_);
    Broadcast(push);
}

// Tells a late joiner where the bomb is. If there were no attackers when the round was prepared, the round
// has no bomb yet, and the first attacker who joins gets a bomb.
void BombMatch::OnLateJoin(const Fighter& joiner) {
    if (phase_ == Phase::Ready && !IsBombInRound() && IsAttacker(joiner)) GiveBombTo(joiner);
    const bool isRoundRunning = phase_ == Phase::Ready || phase_ == Phase::Playing;
    if (isRoundRunning && IsBombInRound()) SendBombState(joiner);
}

// Tells a late joiner's client where the bomb is.
void BombMatch::SendBombState(const Fighter& joiner) const {
    const int bombSite = isPlanted_ ? plantedSite_ : 0;
    const int secondsUntilExplosion = isPlanted_ ? SecondsUntilExplosion() : 0;
    // While a player carries the bomb, it has no position of its own. Clients ignore the zeros.
    const glm::vec3 position = bombPosition_.value_or(glm::vec3(0));

    SYNC_BLASTING_MODE_STATE_INFO bombMessage;
    bombMessage.SetBombSite(bombSite);
    bombMessage.SetSecondsUntilExplosion(secondsUntilExplosion);
    bombMessage.SetCarrierIndex(carrierIndex_);  // kNobody if the bomb is on the ground
    bombMessage.SetPosition(position);
    // If a defender has seen the bomb, the joiner's client needn't report that he sees it, too.
    bombMessage.SetDiscovered(wasSeenByDefender_);
    // The client needs the bomb when it handles the answer to its request to join.
    joiner.player->Send(Hub::Game, bombMessage, Connection::Delivery::BeforeAnswer);
}

// Drops the bomb if the player who dies or leaves has it, and cancels his defusing. His client reports
// neither the drop nor the end of defusing.
void BombMatch::OnDeathOrLeave(Fighter& fighter) {
    if (fighter.index == carrierIndex_) {
        UPDATE_DROP_C4_POS report;
        report.Pos = FallPathFrom(fighter.position);
        DropBomb(fighter, report);
    }
    if (isPlanted_) CancelDefusing(fighter, {});
}

// ---- planting ----

// Starts the time that the carrier needs to plant the bomb. If his client sends this message twice, the time
// of the first one counts.
void BombMatch::StartPlanting(Fighter& planter, const UPDATE_START_SETUP_C4& report) {
    if (phase_ != Phase::Playing || planter.index != carrierIndex_ || !planter.isAlive) return;
    plantOrDefuseStartedAt_.try_emplace(planter.index, Now());
    SYNC_START_SETUP_C4 push;
    push.SetPlayerIndex(planter.index);
    push.SetBombSite(report.BombSite());
    push.SetPlantTime(kPlantTime);
    Broadcast(push);
}

// Whether the position is at a bomb site. A map whose bomb sites aren't known accepts every position.
bool BombMatch::IsBombSite(const glm::vec3& position) const {
    constexpr glm::vec3 kTolerance{4, 4, 4};
    for (const int site : {MapArea::kBombSiteA, MapArea::kBombSiteB}) {
        const MapArea* area = server_.tables.FindArea(MapId(), site);
        if (!area || area->Contains(position, kTolerance, kTolerance)) return true;
    }
    return false;
}

void BombMatch::CancelPlanting(Fighter& planter, const UPDATE_CANCEL_SETUP_C4&) {
    if (planter.index == carrierIndex_) plantOrDefuseStartedAt_.erase(planter.index);
}

// Handles the report that an attacker has planted the bomb. The bomb is only planted if he has worked on it
// for long enough at a bomb site.
void BombMatch::FinishPlanting(Fighter& planter, const UPDATE_FINISH_SETUP_C4& report) {
    if (phase_ != Phase::Playing || planter.index != carrierIndex_ || !planter.isAlive || isPlanted_) return;
    const glm::vec3 position = report.Pos;
    if (glm::distance(position, planter.position) > kMaxDistanceToBomb || !IsBombSite(position)) return;
    const std::optional<double> secondsLeft = SecondsLeftToPlantOrDefuse(planter, kPlantTime);
    if (!secondsLeft) return;  // the player hasn't started to plant
    // If the network has delayed the message that he has started, this report seems to come too early. Then
    // it is handled again when the time is over.
    if (*secondsLeft > 0)
        return RunLaterUnlessInterrupted(
            *secondsLeft, planter, [this, report](Fighter& fighter) { FinishPlanting(fighter, report); });
    plantOrDefuseStartedAt_.erase(planter.index);
    PlantBomb(planter, report);
}

// Marks the bomb as planted, and starts the time until its explosion, which the defenders have to prevent.
// The time limit of the round no longer matters: see OnTimeUp().
void BombMatch::PlantBomb(Fighter& planter, const UPDATE_FINISH_SETUP_C4& report) {
    isPlanted_ = true;
    plantedSite_ = std::clamp(report.BombSite(), 1, 2);  // site A or B, whatever number a client sends
    carrierIndex_ = kNobody;
    bombPosition_ = report.Pos;
    CountBombAction(planter, kBombsPlanted);
    BroadcastPlantedBomb(planter, report);
    AddRoundTimer(kBombTimer, [this] { Explode(); });
}

void BombMatch::BroadcastPlantedBomb(const Fighter& planter, const UPDATE_FINISH_SETUP_C4& report) {
    SYNC_FINISH_SETUP_C4 push;
    push.SetPlayerIndex(planter.index);
    push.SetBombSite(plantedSite_);
    push.bombTime = kBombTimer;
    push.Pos = report.Pos;
    push.Rot = report.Rot;
    Broadcast(push);
}

// Damages everybody near the bomb, also the attackers: the nearer, the more. Then the attackers win the
// round.
void BombMatch::Explode() {
    phase_ = Phase::RoundEnded;  // from now on, deaths no longer decide the round
    for (const auto& fighter : fighters_)
        if (fighter->isAlive) DamageByBomb(*fighter);
    isPlanted_ = false;
    // Comes after the deaths, because it can swap the teams' sides, by which clients colour names.
    EndRound(attackingTeam_, RoundEndReason::Explosion);
}

void BombMatch::DamageByBomb(Fighter& victim) {
    constexpr double kDamage = 250, kBlastRadius = 50;
    const bool isCrouching = victim.pose == kCrouchingPose;
    if (!server_.tables.walls.BlastReaches(MapId(), *bombPosition_, victim.position, isCrouching)) return;
    const float distance = glm::distance(*bombPosition_, victim.position);
    const double damage = QivData::DamageRules::ExplosionDamage(kDamage, kBlastRadius, distance);
    // Each victim counts as his own attacker, so that nobody gets a kill for the bomb.
    DealDamage(victim, victim, damage, GameDefine::C4_ITEM_CODE, kBodyHitBox);
}

// ---- defusing ----

// Starts the time that a defender needs to defuse the bomb. Clients play a sound until they have received as
// many cancellations as starts. So a repeated start of the same player isn't sent again, because he cancels
// only once.
void BombMatch::StartDefusing(Fighter& defuser, const UPDATE_START_DEFUSE_C4& report) {
    if (phase_ != Phase::Playing || !isPlanted_ || !defuser.isAlive || IsAttacker(defuser)) return;
    const bool isNewStart = plantOrDefuseStartedAt_.try_emplace(defuser.index, Now()).second;
    if (!isNewStart) return;
    SYNC_START_DEFUSE_C4 push;
    push.SetPlayerIndex(defuser.index);
    push.SetBombSite(report.BombSite());
    push.defuseTime = kDefuseTime;
    Broadcast(push);
}

void BombMatch::CancelDefusing(Fighter& defuser, const UPDATE_CANCEL_DEFUSE_C4&) {
    const bool wasDefusing = plantOrDefuseStartedAt_.erase(defuser.index) > 0;
    if (wasDefusing) Broadcast(SYNC_CANCEL_DEFUSE_C4());
}

// Handles the report that a defender has defused the bomb. The bomb is only defused if he has worked on it
// for long enough.
void BombMatch::FinishDefusing(Fighter& defuser, const UPDATE_FINISH_DEFUSE_C4& report) {
    if (phase_ != Phase::Playing || !isPlanted_ || !defuser.isAlive || IsAttacker(defuser)) return;
    if (glm::distance(*bombPosition_, defuser.position) > kMaxDistanceToBomb) return;
    const std::optional<double> secondsLeft = SecondsLeftToPlantOrDefuse(defuser, kDefuseTime);
    if (!secondsLeft) return;  // the player hasn't started to defuse
    // If the network has delayed the message that he has started, this report seems to come too early. Then
    // it is handled again when the time is over.
    if (*secondsLeft > 0)
        return RunLaterUnlessInterrupted(
            *secondsLeft, defuser, [this, report](Fighter& fighter) { FinishDefusing(fighter, report); });
    plantOrDefuseStartedAt_.erase(defuser.index);
    DefuseBomb(defuser, report);
}

// Tells all clients that the bomb is defused, and ends the round, which the defenders have won.
void BombMatch::DefuseBomb(Fighter& defuser, const UPDATE_FINISH_DEFUSE_C4& report) {
    CountBombAction(defuser, kBombsDefused);
    SYNC_FINISH_DEFUSE_C4 push;
    push.SetPlayerIndex(defuser.index);
    push.SetBombSite(report.BombSite());
    Broadcast(push);
    isPlanted_ = false;
    EndRound(DefendingTeam(), RoundEndReason::Defused);
}

// Counts a planted or defused bomb for the account's statistics and for the fighter's score in this match.
void BombMatch::CountBombAction(Fighter& fighter, StatisticIndex statistic) {
    ++fighter.stats[statistic];
    ++fighter.bombActions;
    BroadcastStat(fighter, Score, fighter.Score());
}

// Returns for how many seconds the fighter still has to work on the bomb until he has planted or defused it:
// 0 if he is ready, null if he hasn't started. `duration` is the time that planting or defusing takes.
std::optional<double> BombMatch::SecondsLeftToPlantOrDefuse(const Fighter& fighter, double duration) const {
    constexpr double kRoundingError = 0.001;  // seconds
    const auto found = plantOrDefuseStartedAt_.find(fighter.index);
    if (found == plantOrDefuseStartedAt_.end()) return std::nullopt;
    const double startedAt = found->second;
    // A player who moves away from the bomb has to start anew.
    const double secondsLeft = std::max(startedAt, fighter.stationarySince) + duration - Now();
    return secondsLeft > kRoundingError ? secondsLeft : 0.0;
}

// Runs an action after some seconds, unless the fighter has stopped planting or defusing the bomb, or has
// started anew, by then.
void BombMatch::RunLaterUnlessInterrupted(double delay, const Fighter& fighter, FighterAction action) {
    const double startedAt = plantOrDefuseStartedAt_.at(fighter.index);
    ScheduleInRound(delay, fighter, [this, startedAt, action = std::move(action)](Fighter& current) {
        const auto found = plantOrDefuseStartedAt_.find(current.index);
        const bool isSameStart = found != plantOrDefuseStartedAt_.end() && found->second == startedAt;
        if (isSameStart) action(current);
    });
}

// ---- carrying the bomb ----

// Puts the bomb on the ground, where another attacker can pick it up. If the reported position is too far
// from the carrier, the bomb falls down where he is.
void BombMatch::DropBomb(Fighter& carrier, const UPDATE_DROP_C4_POS& report) {
    if (carrier.index != carrierIndex_) return;
    plantOrDefuseStartedAt_.erase(carrier.index);
    carrierIndex_ = kNobody;
    const bool isPositionValid = glm::distance(report.Pos.Position(), carrier.position) <= kItemReach;
    SYNC_DROP_C4_POS push;
    push.SetPlayerIndex(carrier.index);
    push.Pos = isPositionValid ? report.Pos : FallPathFrom(carrier.position);
    bombPosition_ = push.Pos.Position();
    Broadcast(push);
}

void BombMatch::PickUpBomb(Fighter& fighter, const UPDATE_GET_DROP_C4&) {
    const bool isOnGround = bombPosition_ && !isPlanted_;
    if (phase_ != Phase::Playing || !isOnGround || !fighter.isAlive || !IsAttacker(fighter)) return;
    if (glm::distance(*bombPosition_, fighter.position) > kItemReach) return;
    bombPosition_.reset();
    GiveBombTo(fighter);
}

// Shows all defenders where the planted bomb is, because one of them has seen it.
void BombMatch::DiscoverBomb(Fighter& defender, const UPDATE_FIND_OUT_C4& report) {
    if (!isPlanted_ || IsAttacker(defender)) return;
    wasSeenByDefender_ = true;
    SYNC_FIND_OUT_C4 push;
    push.SetPlayerIndex(defender.index);
    push.SetBombSite(report.BombSite());
    push.Pos = report.Pos;
    push.Rot = report.Rot;
    Broadcast(push);
}

}  // namespace host
