#include "client/ai/bots/ai_bot_controller.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/movement_constants.h"
#include "client/match/attack_ray_result.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode_ai_td.h"
#include "client/match/qiv_scene_manager.h"
#include "client/net/protocol/action_protocol.h"
#include "client/player/game_player.h"
#include "client/world/map/qiv_world.h"
#include "engine/core/maths.h"
#include "engine/core/random.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr glm::vec3 kForward{0, 0, 1};

// A bot has arrived when it is at most this many metres away from its destination.
constexpr float kArrivalDistance = 3;

// The state of dead bots, and of all bots after the end of a round.
constexpr auto kDeadOrRoundOver = eAIBotState::Dead;

double GameTime() { return World::current->clock.gameTime; }

// Returns where the eyes of a standing or crouching player are. Bots test their line of sight between eyes,
// so that a player who crouches behind cover is hidden from them.
glm::vec3 EyePosition(const Game3rdPlayer& player) {
    const bool isCrouching = player.PoseState == CharPoseState::Pose_Sit;
    return player.GetPos() +
           (isCrouching ? GameCameraManager::PV_SIT_POSITION : GameCameraManager::PV_STAND_POSITION);
}

// Returns whether a wall of the map stands between two points.
bool IsWallBetween(const glm::vec3& from, const glm::vec3& to) {
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    const glm::vec3 direction = to - from;
    return bool(CastRay(from, direction, glm::length(direction), walls));
}

// Returns one of the waypoints where the bots of a team start, or null if the map has none.
Ref<StrategicPoint> StartWaypoint(int team) {
    const auto& world = Define::QivClient()->QivSceneManager().qivWorld;
    return world ? world->GetStartMoveTarget(team) : nullptr;
}

// Returns the distance from a point to the line segment between `start` and `end`. Heights are ignored.
float HorizontalDistanceToLine(const glm::vec3& point, const glm::vec3& start, const glm::vec3& end) {
    const glm::vec2 origin(start.x, start.z);
    const glm::vec2 line = glm::vec2(end.x, end.z) - origin;
    const glm::vec2 toPoint = glm::vec2(point.x, point.z) - origin;
    const float fraction = glm::dot(toPoint, line) / std::max(glm::dot(line, line), 0.01f);
    return glm::distance(toPoint, line * std::clamp(fraction, 0.0f, 1.0f));
}

// Returns whether a path passes close to a position.
bool PassesNear(const NavPath& path, const glm::vec3& position) {
    constexpr float kNearDistance = 7;  // metres
    for (std::size_t i = 1; i < path.corners.size(); ++i)
        if (HorizontalDistanceToLine(position, path.corners[i - 1], path.corners[i]) < kNearDistance)
            return true;
    return false;
}

// Returns the direction in which one bullet or pellet flies. Shotguns scatter their pellets.
glm::vec3 BulletDirection(const WEAPONINFO& weapon, const glm::vec3& aim) {
    if (weapon.nWeaponClass != WEAPON_CLASS_SHOTGUN) return aim;
    constexpr float kSpread = 0.5f;  // largest change of each coordinate of the direction
    const auto scatter = [](float value) {
        return Random::Instance().NextFloat(value - kSpread, value + kSpread);
    };
    return {scatter(aim.x), scatter(aim.y), scatter(aim.z)};
}

}  // namespace

// Prepares the bot for a match. The navigation agent finds the way, but doesn't turn the bot, because a bot
// looks at its enemies while it walks. The agent stays off until the bot has to move.
void AIBotController::Initialize(AIBotGame3rdPlayer& player, GameMode_AI_TD& mode) {
    gamePlayer = &player;
    botGameMode = &mode;
    levelTable.SetLevel(static_cast<int>(mode.BotLevel(player.team)));
    _navAgent = Owner().Add<NavAgent>();
    _navAgent->speed = levelTable.RunMoveSpeed;
    _navAgent->updatesRotation = false;
    _navAgent->avoidsAgents = true;
    _navAgent->radius = 1;
    _navAgent->SetEnabled(false);
}

void AIBotController::OnRespawn(const glm::vec3& pos) {
    _navAgent->SetEnabled(false);
    Owner().SetPosition(pos);
    curTargetPoint = StartWaypoint(gamePlayer->team);
    _lastContactTime = GameTime();
    _nextState = eAIBotState::Idle;
}

// Requests a state for the next frame. A dead bot stays dead until OnRespawn(): requests of code that still
// runs after its death are ignored.
void AIBotController::ChangeState(eAIBotState state) {
    if (_nextState != eAIBotState::Dead) _nextState = state;
}

// Runs the bot's AI for one frame. At the end of a round, bots that are still alive stop and stand still.
void AIBotController::OnUpdate() {
    if (IsRoundOver(botGameMode->phase) && !gamePlayer->IsDead) ChangeState(kDeadOrRoundOver);
    SwitchState();
    UpdateState();
    MovePlayer();
}

// ---- states ----

// Enters the requested state. A bot on a ladder finishes the climb before it starts to fight.
void AIBotController::SwitchState() {
    const bool mustLeaveLadder = _nextState == eAIBotState::Attack && IsClimbing();
    if (_nextState == _curState || mustLeaveLadder) return;
    LeaveState();
    _curState = _nextState;
    EnterState();
}

void AIBotController::LeaveState() {
    _stateCoroutine.Stop();
    _strafeCoroutine.Stop();
}

// Starts the coroutines of the new state, and lets the navigation agent move only if the state needs it.
void AIBotController::EnterState() {
    const bool canMove = _curState == eAIBotState::Move || _curState == eAIBotState::Attack;
    _navAgent->SetEnabled(canMove);
    _navAgent->crossesLinks = _curState != eAIBotState::Attack;  // Bots don't use ladders while they fight.
    switch (_curState) {
        case eAIBotState::Idle:
            return StartResting();
        case eAIBotState::Move:
            return StartWalking();
        case eAIBotState::Attack:
            return StartFighting();
        case kDeadOrRoundOver:
            return StandStill();
    }
}

void AIBotController::StartResting() {
    if (!curTargetPoint) curTargetPoint = StartWaypoint(gamePlayer->team);
    _stateCoroutine = RunCoroutine(Rest());
}

// Lets the bot walk to its next waypoint.
void AIBotController::StartWalking() {
    if (!curTargetPoint) return ChangeState(eAIBotState::Idle);
    _navAgent->SetDestination(curTargetPoint->Pos());
    _stuckTimerStart = GameTime();
    _stateCoroutine = RunCoroutine(LookAround());
}

void AIBotController::StartFighting() {
    // A bot that hasn't fought for a while goes to the nearest enemy. That time starts again now.
    _lastContactTime = GameTime();
    _stateCoroutine = RunCoroutine(Fight());
    _strafeCoroutine = RunCoroutine(Strafe());
}

// Stops the bot where it is. If it has died, its teammates avoid this position for a while.
void AIBotController::StandStill() {
    constexpr glm::vec3 kNoVelocity{0, 0, 0};
    if (gamePlayer->IsDead) {
        _deathTime = GameTime();
        _deathPosition = gamePlayer->GetPos();
    }
    gamePlayer->SetGoalPos(gamePlayer->GetPos(), kNoVelocity);
}

// Gives a walking bot a new destination when it has arrived or is stuck, and turns a fighting bot to its
// target.
void AIBotController::UpdateState() {
    if (_curState == eAIBotState::Move && !IsClimbing()) UpdateWalk();
    if (_curState == eAIBotState::Attack && attackTarget) LookAt(attackTarget->GetEyePos());
}

// Waits for a moment before the bot starts to walk. The first wait in a match is longer.
Coroutine AIBotController::Rest() {
    constexpr float kFirstRestTime = 5;
    const float restTime = isFirstRespawn ? kFirstRestTime : Random::Instance().NextFloat(1, 4);
    isFirstRespawn = false;
    co_await Seconds(restTime);
    ChangeState(eAIBotState::Move);
}

// ---- movement ----

// Moves the bot to the position of its navigation agent. SetGoalPos() moves and animates the bot's body like
// that of a remote player in an online match.
void AIBotController::MovePlayer() {
    if (!_navAgent->IsEnabled()) return;
    _navAgent->speed = levelTable.RunMoveSpeed;
    if (IsClimbing()) return ClimbLadder();
    gamePlayer->SetGoalPos(_navAgent->NextPosition(), _navAgent->velocity);
}

// Chooses a new destination when the bot has arrived or is stuck.
void AIBotController::UpdateWalk() {
    const bool hasArrived = _navAgent->RemainingDistance() <= kArrivalDistance;
    if (hasArrived) return FindNextMoveTarget();
    RestartStuckTimerIfMoved();
    if (!IsStuck()) return;
    _stuckTimerStart = GameTime();
    FindNextMoveTarget();
}

void AIBotController::RestartStuckTimerIfMoved() {
    constexpr float kMinMovement = 1;  // metres
    const glm::vec3 position = _navAgent->NextPosition();
    if (glm::distance(position, _stuckTimerPosition) > kMinMovement) {
        _stuckTimerPosition = position;
        _stuckTimerStart = GameTime();
    }
}

// Returns whether the bot has hardly moved for a while, for example because two bots block each other in a
// narrow passage.
bool AIBotController::IsStuck() const {
    constexpr double kMaxStuckTime = 1.5;  // seconds
    return GameTime() - _stuckTimerStart >= kMaxStuckTime;
}

// Sends the bot to the nearest enemy if its last fight was long ago, otherwise to a random neighbour of its
// current waypoint. Tries a few times to find a path that doesn't pass a place where a teammate has just
// died.
void AIBotController::FindNextMoveTarget() {
    if (GoToNearestEnemy()) return;
    constexpr int kMaxTries = 4;
    const auto currentPoint = curTargetPoint;
    for (int i = 0; i < kMaxTries; ++i) {
        const auto nextPoint = currentPoint ? currentPoint->GetNextPoint() : nullptr;
        curTargetPoint = nextPoint ? nextPoint : StartWaypoint(gamePlayer->team);
        if (!curTargetPoint) return ChangeState(eAIBotState::Idle);
        const bool isReachable = _navAgent->SetDestination(curTargetPoint->Pos());
        if (isReachable && !PassesRecentDeath(_navAgent->Path())) return;
    }
}

// Sends a bot that hasn't fought for a while to the nearest enemy, so that players can't hide for long.
// Returns false if the bot should walk to its next waypoint instead.
bool AIBotController::GoToNearestEnemy() {
    constexpr double kMaxTimeWithoutContact = 12;
    if (GameTime() - _lastContactTime < kMaxTimeWithoutContact) return false;
    const Player enemy = FindNearestEnemy();
    if (!enemy) return false;
    const glm::vec3 enemyPosition = enemy->GetPos();
    const bool isPathSafe = !PassesRecentDeath(_navAgent->FindPathTo(enemyPosition));
    if (!isPathSafe) return GoToWaypointNear(enemyPosition);
    return _navAgent->SetDestination(enemyPosition) && _navAgent->RemainingDistance() > kArrivalDistance;
}

// Returns the waypoints near an enemy to which the bot's path doesn't pass a position where a teammate has
// just died.
std::vector<Ref<StrategicPoint>> AIBotController::FindSafeWaypointsNear(
    const glm::vec3& enemyPosition) const {
    constexpr float kMaxDistance = 35;
    std::vector<Ref<StrategicPoint>> waypoints;
    for (const auto& waypoint : World::current->FindAll<StrategicPoint>()) {
        const bool isNear = glm::distance(waypoint->Pos(), enemyPosition) < kMaxDistance;
        const bool isAwayFromBot = glm::distance(waypoint->Pos(), gamePlayer->GetPos()) > kArrivalDistance;
        if (isNear && isAwayFromBot && !PassesRecentDeath(_navAgent->FindPathTo(waypoint->Pos())))
            waypoints.push_back(waypoint);
    }
    return waypoints;
}

// Sends the bot to a random waypoint near an enemy, so that the bot doesn't always come from the same side.
// Returns false if FindSafeWaypointsNear() finds none, or the bot can't get there.
bool AIBotController::GoToWaypointNear(const glm::vec3& enemyPosition) {
    const auto waypoints = FindSafeWaypointsNear(enemyPosition);
    if (waypoints.empty()) return false;
    const int index = Random::Instance().NextInt(0, static_cast<int>(waypoints.size()));
    const auto& nextWaypoint = waypoints[static_cast<std::size_t>(index)];
    curTargetPoint = nextWaypoint;
    return _navAgent->SetDestination(nextWaypoint->Pos());
}

// Returns the nearest living enemy, whether the bot sees it or not, or null if all are dead.
AIBotController::Player AIBotController::FindNearestEnemy() const {
    Player nearest;
    float nearestDistance = 0;
    for (const Player& enemy : gamePlayer->enemyPlayerList) {
        if (!enemy || enemy->IsDead || enemy->team == Game3rdPlayer::OBSERVER_TEAM) continue;
        const float distance = glm::distance(enemy->GetPos(), gamePlayer->GetPos());
        if (nearest && distance >= nearestDistance) continue;
        nearest = enemy;
        nearestDistance = distance;
    }
    return nearest;
}

// Returns whether a path passes a position where a bot of this team has just died. The killer probably still
// aims at that position.
bool AIBotController::PassesRecentDeath(const NavPath& path) const {
    constexpr double kDangerTime = 20;  // seconds after a death
    for (const auto& [index, player] : botGameMode->Get3rdPlayerDictionary()) {
        const auto* bot = dynamic_cast<AIBotGame3rdPlayer*>(player.Get());
        const bool isTeammate = bot && bot->team == gamePlayer->team;
        const auto controller = isTeammate ? bot->AIController : nullptr;
        if (!controller || GameTime() - controller->_deathTime > kDangerTime) continue;
        if (PassesNear(path, controller->_deathPosition)) return true;
    }
    return false;
}

// ---- ladders ----

bool AIBotController::IsClimbing() const { return _navAgent->crossesLinks && _navAgent->IsOnLink(); }

// Returns the ladder that the bot climbs or will reach next. If there is no ladder ahead, the foot and the
// top of the result are both the bot's position.
AIBotController::Ladder AIBotController::NextLadder() const {
    const auto link = _navAgent->NextLink();
    if (!link || !link->end) return {_navAgent->NextPosition(), _navAgent->NextPosition()};
    const glm::vec3& start = link->Owner().WorldPose().position;
    const glm::vec3& end = link->end->WorldPose().position;
    return start.y < end.y ? Ladder{start, end} : Ladder{end, start};
}

namespace {

// How a player climbs a ladder: straight up along the rungs, and then from the highest rung over the edge of
// the platform to the ladder's end point (`top`).
struct ClimbPath {
    glm::vec3 lowestRung, highestRung, top;
    float height;            // from the lowest to the highest rung
    float lengthAcrossEdge;  // from the highest rung to the top

    float Length() const { return height + lengthAcrossEdge; }
};

ClimbPath FindClimbPath(const glm::vec3& foot, const glm::vec3& top) {
    // The foot and the top of a ladder are some way apart horizontally. The rungs are at this fraction of
    // that distance, measured from the foot.
    constexpr float kRungsOffset = 0.2f;
    const glm::vec3 lowestRung = Lerp(foot, {top.x, foot.y, top.z}, kRungsOffset);
    const glm::vec3 highestRung(lowestRung.x, top.y, lowestRung.z);
    return {lowestRung, highestRung, top, top.y - foot.y, glm::distance(highestRung, top)};
}

// Returns the point that a player reaches after `climbed` metres on the path, measured from the lowest rung.
glm::vec3 PositionOnPath(const ClimbPath& path, float climbed) {
    if (climbed < path.height) return Lerp(path.lowestRung, path.highestRung, climbed / path.height);
    return Lerp(path.highestRung, path.top, (climbed - path.height) / path.lengthAcrossEdge);
}

// Returns where the bot is on its path when the navigation agent is `agentHeight` metres above the foot of
// the ladder. The agent moves diagonally from the foot to the top, so its height tells which fraction of the
// climb is done. The bot has covered the same fraction of its own, longer path.
glm::vec3 PositionAtAgentHeight(const ClimbPath& path, float agentHeight) {
    const float fraction = Clamp01(agentHeight / path.height);
    return PositionOnPath(path, fraction * path.Length());
}

}  // namespace

// Moves the bot on a ladder. The navigation agent crosses the ladder diagonally, from the foot to the top,
// but the visible bot climbs straight up, and then steps over the edge. The bot's path is longer, so this
// function slows the agent down. MovePlayer() resets the agent's speed in every frame.
void AIBotController::ClimbLadder() {
    constexpr float kMinLadderHeight = 0.1f;
    const glm::vec3 agentPosition = _navAgent->NextPosition();
    const auto [foot, top] = NextLadder();
    // Links of the navigation mesh can also connect two places on level ground.
    const bool isLadder = top.y - foot.y >= kMinLadderHeight;
    if (!isLadder) return gamePlayer->SetGoalPos(agentPosition, _navAgent->velocity);

    const ClimbPath path = FindClimbPath(foot, top);
    _navAgent->speed = QivData::MovementConstants::kClimbSpeed * glm::distance(foot, top) / path.Length();
    gamePlayer->SetGoalPos(PositionAtAgentHeight(path, agentPosition.y - foot.y), _navAgent->velocity);
}

// Returns the first living enemy near the bot who isn't behind a wall. Enemies behind the bot's back count,
// too.
AIBotController::Player AIBotController::FindEnemyNearLadder() const {
    constexpr float kMaxDistance = 30;
    const glm::vec3 eye = EyePosition(*gamePlayer);
    for (const Player& enemy : gamePlayer->enemyPlayerList) {
        if (!enemy || enemy->IsDead) continue;
        const glm::vec3 enemyEye = EyePosition(*enemy);
        if (glm::distance(eye, enemyEye) <= kMaxDistance && !IsWallBetween(eye, enemyEye)) return enemy;
    }
    return nullptr;
}

// Turns a bot that climbs a ladder, or waits in front of one, to an enemy nearby. If there is none, the bot
// looks at the rungs.
void AIBotController::LookAroundOnLadder() {
    if (const Player enemy = FindEnemyNearLadder()) {
        LookAt(enemy->GetEyePos());
        // The fight starts when the bot sees the enemy. Until then, the bot may have to turn for several
        // calls of LookAroundOnLadder().
        CanAttackTaget(enemy);
        return;
    }
    const auto [foot, top] = NextLadder();
    if (foot != top) gamePlayer->SetLookRot(RotationFacing({top.x - foot.x, 0, top.z - foot.z}), false);
}

// ---- looking for enemies ----

void AIBotController::LookAt(const glm::vec3& position) {
    gamePlayer->SetLookRot(RotationFacing(position - gamePlayer->GetEyePos()), false);
}

// Turns a walking bot to its destination and looks for enemies, twice per second.
Coroutine AIBotController::LookAround() {
    for (;;) {
        co_await Seconds(0.5);
        if (_navAgent->IsOnLink()) {
            LookAroundOnLadder();
            continue;
        }
        const glm::vec3 toDestination = _navAgent->Destination() - gamePlayer->GetPos();
        gamePlayer->SetLookRot(RotationFacing({toDestination.x, 0, toDestination.z}), false);
        SearchTarget();
    }
}

// Returns whether the bot sees an enemy within its range and field of view. If so, the enemy becomes the
// attack target, and the bot starts to fight in the next frame. Gv_LookRot() is the direction in which the
// bot looks, the centre of its field of view.
bool AIBotController::CanAttackTaget(const Player& enemy) {
    if (!enemy || enemy->IsDead || enemy->team == Game3rdPlayer::OBSERVER_TEAM) return false;
    const glm::vec3 eye = EyePosition(*gamePlayer);
    const glm::vec3 enemyEye = EyePosition(*enemy);
    const glm::vec3 toEnemy = enemyEye - eye;
    if (glm::length(toEnemy) > levelTable.AttackRange) return false;
    if (AngleBetween(gamePlayer->Gv_LookRot() * kForward, toEnemy) > levelTable.ViewAngle) return false;
    if (IsWallBetween(eye, enemyEye)) return false;
    attackTarget = enemy;
    ChangeState(eAIBotState::Attack);
    return true;
}

// Chooses the nearest visible enemy as the attack target, or clears the target if the bot sees no enemy. If
// the bot sees one, CanAttackTaget() also starts the fight.
void AIBotController::SearchTarget() {
    Player nearest;
    float nearestDistance = 0;
    for (const Player& enemy : gamePlayer->enemyPlayerList) {
        if (!CanAttackTaget(enemy)) continue;
        const float distance = glm::distance(enemy->GetPos(), gamePlayer->GetPos());
        if (nearest && distance >= nearestDistance) continue;
        nearest = enemy;
        nearestDistance = distance;
    }
    attackTarget = nearest;
}

// ---- fighting ----

// Fires bursts until the bot sees no more enemies, and then lets it walk on.
Coroutine AIBotController::Fight() {
    co_await Seconds(levelTable.RandomReactionTime());
    const float shotInterval = ShotInterval();
    do {
        if (!IsReloading()) co_await FireBurst(shotInterval);
        co_await Seconds(levelTable.RandomPauseBetweenBursts());
        SearchTarget();
    } while (attackTarget);
    if (IsMagazineHalfEmpty()) StartReload();
    ChangeState(eAIBotState::Move);
}

namespace {

// Waits until the frame that is nearest to a game time. Seconds() alone would continue in the first frame
// after that time, on average half a frame too late, so half a frame is subtracted.
Wait UntilNearestFrame(double gameTime) {
    const Clock& clock = World::current->clock;
    return Seconds(gameTime - clock.gameTime - clock.deltaTime / 2);
}

}  // namespace

// Fires a random number of shots, with `shotInterval` seconds between them. Only the first shot can hit,
// because the bot's accuracy is the percentage of bursts that hit.
Coroutine AIBotController::FireBurst(float shotInterval) {
    const int shotCount = levelTable.GetRandShootCount();
    double nextShotTime = GameTime();
    for (int shot = 1; shot <= shotCount; ++shot) {
        nextShotTime += shotInterval;
        co_await UntilNearestFrame(nextShotTime);  // keeps the average interval between shots exact
        const bool canHitTarget = shot == 1;
        FireShot(canHitTarget);
    }
}

// Returns the seconds between two shots of a burst.
float AIBotController::ShotInterval() const {
    constexpr float kDefaultInterval = 0.1f;
    // GetBuffedValue() returns the weapon's interval between shots in milliseconds, or -1 if the character
    // has no passive effects. The interval of bots is one millisecond shorter.
    const float milliseconds = gamePlayer->GetBuffedValue(ItemFuncType::AddFirerate_Percent) - 1;
    return milliseconds > 0 ? milliseconds / 1000 : kDefaultInterval;
}

namespace {

// Returns the bullets of one shot. Shotguns fire several pellets, which all hit the same player. For a shot
// that misses, `victimIndex` is NOBODY.
std::vector<QivServerCommon::GameProtocol::FIREBULLETINFO> CreateBullets(const WEAPONINFO& weapon,
                                                                         const glm::vec3& aim,
                                                                         int victimIndex) {
    QivServerCommon::GameProtocol::FIREBULLETINFO bullet;
    bullet.hitCharIndex = static_cast<std::int16_t>(victimIndex);
    bullet.hitNodeType = static_cast<std::int16_t>(eHitBoxType::Body);
    std::vector bullets(std::max<std::size_t>(weapon.shotsPerAmmo, 1), bullet);
    for (auto& pellet : bullets) pellet.shotDir = BulletDirection(weapon, aim);
    return bullets;
}

}  // namespace

// Fires one shot, which misses if `canHitTarget` is false.
void AIBotController::FireShot(bool canHitTarget) {
    const WEAPONINFO* weapon = gamePlayer->curWeaponInfo;
    if (!weapon) return;
    UseUpRound();
    const bool isHit = canHitTarget && IsTargetHit();
    const int victimIndex = isHit ? attackTarget->playerIndex : AttackRayResult::NOBODY;
    const glm::vec3 aim = gamePlayer->Gv_LookRot() * kForward;
    const auto bullets = CreateBullets(*weapon, aim, victimIndex);
    botGameMode->SendProcFire(gamePlayer->playerIndex, gamePlayer->curWeaponItemID, bullets);
}

// Takes a round out of the magazine. Bots always finish a burst: if the magazine is empty, the bot starts to
// reload, and fires the remaining shots meanwhile.
void AIBotController::UseUpRound() {
    const int loadedRounds = Mag;
    if (loadedRounds == 0) StartReload();
    Mag = std::max(loadedRounds - 1, 0);
}

// Decides by chance, with the bot's accuracy, whether a shot hits the attack target. The shot only hits if
// the bot also sees the target.
bool AIBotController::IsTargetHit() {
    const bool isAccurate = attackTarget && levelTable.RandAttackSuccess();
    return isAccurate && CanAttackTaget(attackTarget);
}

namespace {

// Returns whether a bot is close to the line in which a player shoots. `toBot` leads from the player to the
// bot, and `shooterRight` points horizontally to the player's right.
bool IsInLineOfFire(const glm::vec3& toBot, const glm::vec3& shooterRight) {
    constexpr float kMaxDistanceAhead = 16, kMaxDistanceAside = 1.6f;  // metres
    const glm::vec3 horizontalForward(-shooterRight.z, 0, shooterRight.x);
    const float distanceAhead = glm::dot(toBot, horizontalForward);
    const bool isAhead = distanceAhead > 0 && distanceAhead <= kMaxDistanceAhead;
    return isAhead && std::abs(glm::dot(toBot, shooterRight)) <= kMaxDistanceAside;
}

}  // namespace

// Returns the local player if he is alive and in the bot's team, otherwise null.
Ref<GamePlayer> AIBotController::LivingLocalTeammate() const {
    const auto localPlayer = botGameMode->GetGamePlayer();
    if (!localPlayer || localPlayer->GetDeadState() || !localPlayer->GetMy3rdPlayer()) return nullptr;
    return localPlayer->team == gamePlayer->team ? localPlayer : nullptr;
}

// Returns the sideways direction in which the bot has to step to leave the local player's line of fire.
// Returns nothing if the bot isn't in that line, or if the local player isn't its teammate.
std::optional<glm::vec3> AIBotController::DirectionOutOfLineOfFire() const {
    const auto shooter = LivingLocalTeammate();
    if (!shooter) return std::nullopt;
    const glm::vec3 shooterRight = shooter->cameraLookRotation * glm::vec3(1, 0, 0);
    const glm::vec3 toBot = gamePlayer->GetPos() - shooter->GetMy3rdPlayer()->GetPos();
    if (!IsInLineOfFire(toBot, shooterRight)) return std::nullopt;
    const bool isLeftOfLine = glm::dot(toBot, shooterRight) < 0;
    return isLeftOfLine ? -shooterRight : shooterRight;
}

// Returns a random direction for a step: left, right, forwards or backwards, or zero for no step.
glm::vec3 AIBotController::RandomStepDirection() const {
    static constexpr glm::vec3 kDirections[] = {{0, 0, 0}, {-1, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0, 0, -1}};
    const glm::vec3 direction = kDirections[Random::Instance().NextInt(0, std::size(kDirections))];
    const auto& bot = gamePlayer;
    const glm::quat bodyRotation = bot->Gv_Rotation();
    return bodyRotation * direction;
}

void AIBotController::StepTowards(const glm::vec3& direction) {
    constexpr float kStepLength = 3;
    _navAgent->SetDestination(gamePlayer->GetPos() + direction * kStepLength);
}

// Moves a fighting bot: immediately out of the local player's line of fire, and otherwise once per second in
// a random direction, so that the bot is harder to hit.
Coroutine AIBotController::Strafe() {
    constexpr int kChecksPerSecond = 5;
    for (int check = 1;; ++check) {
        co_await Seconds(1.0 / kChecksPerSecond);
        if (const auto outOfLineOfFire = DirectionOutOfLineOfFire())
            StepTowards(*outOfLineOfFire);
        else if (check % kChecksPerSecond == 0)
            StepTowards(RandomStepDirection());
    }
}

void AIBotController::StartReload() {
    if (imReload) return;
    imReload = true;
    RunCoroutine(Reload());
}

Coroutine AIBotController::Reload() {
    constexpr double kReloadTime = 2;
    gamePlayer->OnReload();
    botGameMode->PlayVoiceSound(gamePlayer->playerIndex, PlayerVoiceType::Reload);
    co_await Seconds(kReloadTime);
    Mag = kMagazineSize;
    imReload = false;
}
