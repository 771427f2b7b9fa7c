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

constexpr float kMaxWorkDistance = 15;  // from a player to the bomb that he plants or defuses

}  // namespace

// ---- rounds ----

// Returns the spawn points of the fighter's side. The bomb sites are near those of the defenders, so that the
// teams swap spawn points when they swap sides. A map can have separate spawn points for bomb matches.
int BombMatch::SpawnPointKindFor(const Fighter& fighter) const {
    const int bombMatchKind = IsAttacker(fighter) ? kBombAttackerSpawn : kBombDefenderSpawn;
    if (!realm_.tables.SpawnPoints(MapId(), bombMatchKind).empty()) return bombMatchKind;
    return IsAttacker(fighter) ? kTeamASpawn : kTeamBSpawn;
}

// Forgets the bomb of the last round, and gives a new one to a random attacker, who has to plant it.
void BombMatch::PrepareRound() {
    isPlanted_ = isDiscovered_ = false;
    bombPosition_.reset();
    workStartedAt_.clear();
    carrier_ = kNobody;
    std::vector<int> attackers;
    for (const auto& fighter : fighters_)
        if (IsAttacker(*fighter)) attackers.push_back(fighter->index);
    if (!attackers.empty()) carrier_ = attackers[random_.NextInt(0, static_cast<int>(attackers.size()))];
}

// The defenders win when the time is up, unless the bomb is planted. It explodes later, and decides the
// round.
void BombMatch::OnTimeUp() {
    if (!isPlanted_) EndRound(DefendingTeam(), kWonByElimination);
}

// Clients show a separate countdown for the bomb, once it is planted.
void BombMatch::BroadcastTimeLeft() {
    RoundMatch::BroadcastTimeLeft();
    if (!isPlanted_) return;
    SYNC_GAME_REPLICATION_INFO bombTimer;
    bombTimer.type = eBombRemainTime;
    bombTimer.value1 = TimeLeft();  // seconds until it explodes
    Broadcast(bombTimer, nullptr, Connection::Delivery::Unreliable);
}

// Ends the round if a team has lost it. Once the bomb is planted, the death of all attackers doesn't end the
// round, because the defenders have to defuse it.
void BombMatch::CheckForWinner() {
    if (!isPlanted_ || CountAlive(DefendingTeam()) == 0) RoundMatch::CheckForWinner();
}

// Lets the teams swap sides in the middle of the match, if the room's rules say so.
void BombMatch::SwapSidesAtHalfTime() {
    const bool isSwapEnabled = room_.info.RO.TC;                  // the rule to swap sides
    const int roundsBeforeSwap = std::max(RoundsToWin() - 1, 1);  // without those that nobody has won
    if (isSwapEnabled && score_[0] + score_[1] == roundsBeforeSwap) attackingTeam_ = DefendingTeam();
}

void BombMatch::GiveBombTo(const Fighter& fighter) {
    carrier_ = fighter.index;
    SYNC_GET_DROP_C4 push;
    push.CI = static_cast<std::int16_t>(carrier_);  // the player with the bomb
    Broadcast(push);
}

// Tells the player where the bomb is. If the round was prepared without attackers, nobody has got it, and the
// first attacker who joins gets it.
void BombMatch::OnLateJoin(const Fighter& joiner) {
    const auto hasBomb = [this] { return carrier_ != kNobody || bombPosition_; };
    if (phase_ == Phase::Ready && !hasBomb() && IsAttacker(joiner)) GiveBombTo(joiner);

    const bool isRoundRunning = phase_ == Phase::Ready || phase_ == Phase::Playing;
    if (!isRoundRunning || !hasBomb()) return;
    const glm::vec3 position = bombPosition_.value_or(glm::vec3(0));
    SYNC_BLASTING_MODE_STATE_INFO state;
    state.BS = isPlanted_ ? site_ : 0;                 // bomb site
    state.RBT = isPlanted_ ? TimeLeft() : 0;           // seconds until it explodes
    state.HBCI = static_cast<std::int16_t>(carrier_);  // the player with the bomb
    state.PX = position.x;                             // where the bomb is
    state.PY = position.y;                             // where the bomb is
    state.PZ = position.z;                             // where the bomb is
    state.FO = isDiscovered_;                          // the defenders have found it
    joiner.player->Send(Hub::Game, state, Connection::Delivery::BeforeAnswer);
}

// Drops the bomb of a player who dies or leaves, and cancels his defusing, because his client reports
// neither.
void BombMatch::OnDeathOrLeave(Fighter& fighter) {
    if (fighter.index == carrier_) {
        UPDATE_DROP_C4_POS report;
        report.Pos = FallingFrom(fighter.position);
        DropBomb(fighter, report);
    }
    if (isPlanted_) CancelDefusing(fighter, {});
}

// ---- planting ----

// Starts the time that the carrier needs to plant the bomb. If he starts again before he knows that he has
// started already, the first time counts.
void BombMatch::StartPlanting(Fighter& planter, const UPDATE_START_SETUP_C4& report) {
    if (phase_ != Phase::Playing || planter.index != carrier_ || !planter.isAlive) return;
    workStartedAt_.try_emplace(planter.index, Now());
    SYNC_START_SETUP_C4 push;
    push.CI = static_cast<std::int16_t>(planter.index);  // player
    push.SI = report.SI;                                 // bomb site
    push.ST = static_cast<float>(kPlantTime);            // seconds that it takes
    Broadcast(push);
}

// Whether the position is at a bomb site. A map whose bomb sites aren't known accepts every position.
bool BombMatch::IsBombSite(const glm::vec3& position) const {
    constexpr glm::vec3 kTolerance{4, 4, 4};
    for (const int site : {MapArea::kBombSiteA, MapArea::kBombSiteB}) {
        const MapArea* area = realm_.tables.FindArea(MapId(), site);
        if (!area || area->Contains(position, kTolerance, kTolerance)) return true;
    }
    return false;
}

void BombMatch::CancelPlanting(Fighter& planter, const UPDATE_CANCEL_SETUP_C4&) {
    if (planter.index == carrier_) workStartedAt_.erase(planter.index);
}

// Plants the bomb, if the attacker has worked for long enough at a bomb site. From then on, the round's time
// is that until the explosion, which the defenders have to prevent.
void BombMatch::FinishPlanting(Fighter& planter, const UPDATE_FINISH_SETUP_C4& report) {
    if (phase_ != Phase::Playing || planter.index != carrier_ || !planter.isAlive || isPlanted_) return;
    const glm::vec3 position = report.Pos;
    if (glm::distance(position, planter.position) > kMaxWorkDistance || !IsBombSite(position)) return;
    const auto retry = [this, report](Fighter& fighter) { FinishPlanting(fighter, report); };
    if (!HasFinishedWork(planter, kPlantTime, retry)) return;

    isPlanted_ = true;
    site_ = std::clamp(report.SI, 1, 2);  // bomb site A or B
    carrier_ = kNobody;
    bombPosition_ = position;
    ++planter.baseLog[kBombsPlanted];
    CountBombAction(planter);
    SYNC_FINISH_SETUP_C4 push;
    push.CI = static_cast<std::int16_t>(planter.index);  // player
    push.SI = site_;                                     // bomb site
    push.bombTime = kBombTimer;
    push.Pos = report.Pos;
    push.Rot = report.Rot;
    Broadcast(push);
    SetRoundTimer(kBombTimer, [this] { Explode(); });
}

// Kills everybody nearby, also the attackers. Their deaths are sent before the teams can swap sides, because
// clients colour names by side.
void BombMatch::Explode() {
    constexpr double kDamage = 250, kRange = 50;
    phase_ = Phase::RoundEnded;  // deaths don't count then, and don't decide the round
    for (const auto& fighter : fighters_) {
        const bool isCrouching = fighter->pose == kCrouchingPose;
        if (!realm_.tables.walls.BlastReaches(MapId(), *bombPosition_, fighter->position, isCrouching))
            continue;
        const float distance = glm::distance(*bombPosition_, fighter->position);
        const double damage = QivData::DamageRules::ExplosionDamage(kDamage, kRange, distance);
        // Each victim counts as the attacker, because the bomb has none.
        DealDamage(*fighter, *fighter, damage, GameDefine::C4_ITEM_CODE, kBodyHitBox);
    }
    isPlanted_ = false;
    EndRound(attackingTeam_, kWonByExplosion);
}

// ---- defusing ----

// Starts the time that a defender needs to defuse the bomb. Each player's start is sent only once, because
// clients count the players who defuse, and one cancellation is for all of them.
void BombMatch::StartDefusing(Fighter& defuser, const UPDATE_START_DEFUSE_C4& report) {
    if (phase_ != Phase::Playing || !isPlanted_ || !defuser.isAlive || IsAttacker(defuser)) return;
    const bool isNewStart = workStartedAt_.try_emplace(defuser.index, Now()).second;
    if (!isNewStart) return;
    SYNC_START_DEFUSE_C4 push;
    push.CI = static_cast<std::int16_t>(defuser.index);  // player
    push.SI = report.SI;                                 // bomb site
    push.defuseTime = kDefuseTime;
    Broadcast(push);
}

void BombMatch::CancelDefusing(Fighter& defuser, const UPDATE_CANCEL_DEFUSE_C4&) {
    const bool wasDefusing = workStartedAt_.erase(defuser.index) > 0;
    if (wasDefusing) Broadcast(SYNC_CANCEL_DEFUSE_C4());
}

// Defuses the bomb, if the player has worked on it for long enough. The defenders win the round with that,
// because there is only one bomb.
void BombMatch::FinishDefusing(Fighter& defuser, const UPDATE_FINISH_DEFUSE_C4& report) {
    if (phase_ != Phase::Playing || !isPlanted_ || !defuser.isAlive) return;
    if (glm::distance(*bombPosition_, defuser.position) > kMaxWorkDistance) return;
    const auto retry = [this, report](Fighter& fighter) { FinishDefusing(fighter, report); };
    if (!HasFinishedWork(defuser, kDefuseTime, retry)) return;
    ++defuser.baseLog[kBombsDefused];
    CountBombAction(defuser);
    SYNC_FINISH_DEFUSE_C4 push;
    push.CI = static_cast<std::int16_t>(defuser.index);  // player
    push.SI = report.SI;                                 // bomb site
    Broadcast(push);
    isPlanted_ = false;
    EndRound(DefendingTeam(), kWonByElimination);
}

void BombMatch::CountBombAction(Fighter& fighter) {
    ++fighter.bombActions;
    BroadcastCounter(fighter, Score, fighter.Score());
}

// Whether the fighter has planted or defused the bomb for long enough, without going away. If the network has
// delayed the message about his start, the one about the end comes too early. It is then handled later by
// `retry`, unless he has stopped or restarted by then.
bool BombMatch::HasFinishedWork(const Fighter& fighter, double duration, FighterAction retry) {
    constexpr double kRounding = 0.001;
    const auto work = workStartedAt_.find(fighter.index);
    if (work == workStartedAt_.end()) return false;
    const double startedAt = work->second;
    const double secondsLeft = std::max(startedAt, fighter.stationarySince) + duration - Now();
    if (secondsLeft <= kRounding) {
        workStartedAt_.erase(work);
        return true;
    }
    ScheduleInRound(secondsLeft, fighter, [this, startedAt, retry = std::move(retry)](Fighter& current) {
        const auto currentWork = workStartedAt_.find(current.index);
        const bool isSameWork = currentWork != workStartedAt_.end() && currentWork->second == startedAt;
        if (isSameWork) retry(current);
    });
    return false;
}

// ---- carrying the bomb ----

// Puts the bomb on the ground, where another attacker can pick it up. If the reported position is too far
// from the carrier, the bomb falls down where he is.
void BombMatch::DropBomb(Fighter& carrier, const UPDATE_DROP_C4_POS& report) {
    if (carrier.index != carrier_) return;
    workStartedAt_.erase(carrier.index);
    carrier_ = kNobody;
    const bool isPositionValid = glm::distance(glm::vec3(report.Pos.vP), carrier.position) <= kItemDistance;
    SYNC_DROP_C4_POS push;
    push.CI = static_cast<std::int16_t>(carrier.index);  // player
    push.Pos = isPositionValid ? report.Pos : FallingFrom(carrier.position);
    bombPosition_ = push.Pos.vP;
    Broadcast(push);
}

void BombMatch::PickUpBomb(Fighter& fighter, const UPDATE_GET_DROP_C4&) {
    const bool isOnGround = bombPosition_ && !isPlanted_;
    if (phase_ != Phase::Playing || !isOnGround || !fighter.isAlive || !IsAttacker(fighter)) return;
    if (glm::distance(*bombPosition_, fighter.position) > kItemDistance) return;
    bombPosition_.reset();
    GiveBombTo(fighter);
}

// A defender has seen the planted bomb, so that all defenders are shown where it is.
void BombMatch::DiscoverBomb(Fighter& defender, const UPDATE_FIND_OUT_C4& report) {
    if (!isPlanted_ || IsAttacker(defender)) return;
    isDiscovered_ = true;
    SYNC_FIND_OUT_C4 push;
    push.CI = static_cast<std::int16_t>(defender.index);  // player
    push.SI = report.SI;                                  // bomb site
    push.Pos = report.Pos;
    push.Rot = report.Rot;
    Broadcast(push);
}

}  // namespace host
