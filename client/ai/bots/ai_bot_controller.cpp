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

// What hides a person hides him from bots, too.
glm::vec3 EyesOf(const Game3rdPlayer& player) {
    const bool ducks = player.PoseState == CharPoseState::Pose_Sit;
    return player.GetPos() +
           (ducks ? GameCameraManager::PV_SIT_POSITION : GameCameraManager::PV_STAND_POSITION);
}

Ref<StrategicPoint> StartOf(int team) {
    const auto& world = Define::QivClient()->QivSceneManager().qivWorld;
    return world ? world->GetStartMoveTarget(team) : nullptr;
}

}  // namespace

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
    curTargetPoint = StartOf(gamePlayer->team);
    _lastContactTime = World::current->clock.gameTime;
    _nextState = eAIBotState::Idle;
}

// The dead stay dead until they are back, whatever they still had in mind.
void AIBotController::ChangeState(eAIBotState state) {
    if (_nextState != eAIBotState::Dead) _nextState = state;
}

// The figure follows its agent as others follow what the server tells of them.
void AIBotController::OnUpdate() {
    if (IsRoundOver(botGameMode->phase) && !gamePlayer->IsDead)
        ChangeState(eAIBotState::Dead);  // nobody fights on
    const bool getsOffFirst = _nextState == eAIBotState::Attack && IsClimbing();
    if (_nextState != _curState && !getsOffFirst) {
        LeaveState();
        _curState = _nextState;
        EnterState();
    }
    if (_curState == eAIBotState::Move && !IsClimbing() && (_navAgent->RemainingDistance() <= 3 || IsStuck()))
        FindNextMoveTarget();
    if (_curState == eAIBotState::Attack && attackTarget) LookAt(attackTarget->GetEyePos());
    if (!_navAgent->IsEnabled()) return;
    _navAgent->speed = levelTable.RunMoveSpeed;
    gamePlayer->SetGoalPos(IsClimbing() ? LadderPosition() : _navAgent->NextPosition(), _navAgent->velocity);
}

// ---- ladders ----

bool AIBotController::IsClimbing() const { return _navAgent->crossesLinks && _navAgent->OnLink(); }

AIBotController::Ladder AIBotController::LadderAhead() const {
    const auto link = _navAgent->NextLink();
    if (!link || !link->end) return {_navAgent->NextPosition(), _navAgent->NextPosition()};
    const glm::vec3 &one = link->Owner().Global().position, &other = link->end->Global().position;
    return one.y < other.y ? Ladder{one, other} : Ladder{other, one};
}

// His agent goes straight from one end to the other; he goes up along the rungs and then over the edge.
glm::vec3 AIBotController::LadderPosition() {
    constexpr float kArm = 0.2f;  // of the way
    const auto [foot, top] = LadderAhead();
    const float height = top.y - foot.y;
    if (height < 0.1f) return _navAgent->NextPosition();
    const float part = Clamp01((_navAgent->NextPosition().y - foot.y) / height);
    const glm::vec3 rungs = Lerp(foot, {top.x, foot.y, top.z}, kArm), edge(rungs.x, top.y, rungs.z);
    const float over = glm::distance(edge, top), whole = height + over, way = part * whole;
    _navAgent->speed = QivData::MovementConstants::kClimbSpeed * glm::distance(foot, top) / whole;
    return way < height ? Lerp(rungs, edge, way / height) : Lerp(edge, top, (way - height) / over);
}

// Before he gets on and while he climbs he looks around for those who are near. Else he faces the rungs.
void AIBotController::LookAroundOnLadder() {
    constexpr float kNear = 30;
    for (const Player& enemy : gamePlayer->enemyPlayerList) {
        const glm::vec3 eye = EyesOf(*gamePlayer), way = enemy ? EyesOf(*enemy) - eye : glm::vec3(0);
        if (!enemy || enemy->IsDead || glm::length(way) > kNear ||
            CastRay(eye, way, glm::length(way), World::current->layers.Mask({"WorldModel"})))
            continue;
        LookAt(enemy->GetEyePos());
        CanAttackTaget(enemy);  // from the next look on, when he has turned
        return;
    }
    const auto [foot, top] = LadderAhead();
    if (foot != top) gamePlayer->SetLookRot(RotationFacing({top.x - foot.x, 0, top.z - foot.z}), false);
}

// ---- states ----

void AIBotController::LeaveState() {
    _stateCoroutine.Stop();
    _dodging.Stop();
}

void AIBotController::EnterState() {
    const bool walks = _curState == eAIBotState::Move || _curState == eAIBotState::Attack;
    if (_navAgent->IsEnabled() != walks) _navAgent->SetEnabled(walks);
    _navAgent->crossesLinks = _curState != eAIBotState::Attack;  // who fights stays on his ground
    switch (_curState) {
        case eAIBotState::Idle:
            if (!curTargetPoint) curTargetPoint = StartOf(gamePlayer->team);
            _stateCoroutine = RunCoroutine(Rest());
            break;
        case eAIBotState::Move:
            if (!curTargetPoint) return ChangeState(eAIBotState::Idle);
            _navAgent->SetDestination(curTargetPoint->Pos());
            _stuckSince = World::current->clock.gameTime;
            _stateCoroutine = RunCoroutine(LookAround());
            break;
        case eAIBotState::Attack:
            _lastContactTime = World::current->clock.gameTime;
            _stateCoroutine = RunCoroutine(Fight());
            _dodging = RunCoroutine(Dodge());
            break;
        case eAIBotState::Dead:
            if (gamePlayer->IsDead)
                _deathTime = World::current->clock.gameTime, _deathPosition = gamePlayer->GetPos();
            gamePlayer->SetGoalPos(gamePlayer->GetPos(), {0, 0, 0});
            break;
    }
}

Coroutine AIBotController::Rest() {
    co_await Seconds(std::exchange(isFirstRespawn, false) ? 5 : Random::Instance().NextFloat(1, 4));
    ChangeState(eAIBotState::Move);
}

// Two who meet in a narrow place don't push each other for long.
bool AIBotController::IsStuck() {
    constexpr float kStep = 1;
    constexpr double kPatience = 1.5;
    const glm::vec3 place = _navAgent->NextPosition();
    const double now = World::current->clock.gameTime;
    if (glm::distance(place, _stuckPosition) > kStep) _stuckPosition = place, _stuckSince = now;
    if (now - _stuckSince < kPatience) return false;
    _stuckSince = now;
    return true;
}

// Where he or a mate has just fallen, somebody waits for the next one.
bool AIBotController::IsDangerous(const NavPath& way) const {
    constexpr float kNear = 7;
    constexpr double kJust = 20;
    const auto level = [](const glm::vec3& place) { return glm::vec2(place.x, place.z); };
    for (const auto& [index, player] : botGameMode->Get3rdPlayerDictionary()) {
        const auto* mate = dynamic_cast<AIBotGame3rdPlayer*>(player.Get());
        const auto mind = mate && mate->team == gamePlayer->team ? mate->AIController : nullptr;
        if (!mind || World::current->clock.gameTime - mind->_deathTime > kJust) continue;
        for (std::size_t i = 1; i < way.corners.size(); ++i) {
            const glm::vec2 from = level(way.corners[i - 1]), along = level(way.corners[i]) - from;
            const glm::vec2 fallen = level(mind->_deathPosition) - from;
            const float part = glm::dot(fallen, along) / std::max(glm::dot(along, along), 0.01f);
            if (glm::distance(fallen, along * std::clamp(part, 0.0f, 1.0f)) < kNear) return true;
        }
    }
    return false;
}

// Who has met nobody for a while goes where somebody is: hiding helps for a moment only.
bool AIBotController::GoToNearestEnemy() {
    constexpr double kPatience = 12;
    if (World::current->clock.gameTime - _lastContactTime < kPatience) return false;
    Player nearest;
    for (const Player& enemy : gamePlayer->enemyPlayerList)
        if (enemy && !enemy->IsDead && enemy->team != Game3rdPlayer::OBSERVER_TEAM &&
            (!nearest || glm::distance(enemy->GetPos(), gamePlayer->GetPos()) <
                             glm::distance(nearest->GetPos(), gamePlayer->GetPos())))
            nearest = enemy;
    if (!nearest) return false;
    const glm::vec3 there = nearest->GetPos();
    if (!IsDangerous(_navAgent->PathTo(there)))
        return _navAgent->SetDestination(there) && _navAgent->RemainingDistance() > 3;

    // Round the side: over some other place that is near him.
    constexpr float kBeside = 35;
    std::vector<Ref<StrategicPoint>> ways;
    for (const auto& point : World::current->FindAll<StrategicPoint>())
        if (glm::distance(point->Pos(), there) < kBeside &&
            glm::distance(point->Pos(), gamePlayer->GetPos()) > 3 &&
            !IsDangerous(_navAgent->PathTo(point->Pos())))
            ways.push_back(point);
    if (ways.empty()) return false;
    curTargetPoint =
        ways[static_cast<std::size_t>(Random::Instance().NextInt(0, static_cast<int>(ways.size())))];
    return _navAgent->SetDestination(curTargetPoint->Pos());
}

void AIBotController::FindNextMoveTarget() {
    if (GoToNearestEnemy()) return;
    const auto from = curTargetPoint;
    for (int tries = 4; tries > 0; --tries) {
        const auto next = from ? from->GetNextPoint() : nullptr;
        curTargetPoint = next ? next : StartOf(gamePlayer->team);
        if (!curTargetPoint) return ChangeState(eAIBotState::Idle);
        if (_navAgent->SetDestination(curTargetPoint->Pos()) && !IsDangerous(_navAgent->Path())) return;
    }
}

// ---- eyes ----

void AIBotController::LookAt(const glm::vec3& place) {
    gamePlayer->SetLookRot(RotationFacing(place - gamePlayer->GetEyePos()), false);
}

Coroutine AIBotController::LookAround() {
    for (;;) {
        co_await Seconds(0.5);
        if (_navAgent->OnLink()) {
            LookAroundOnLadder();
            continue;
        }
        const glm::vec3 ahead = _navAgent->Destination() - gamePlayer->GetPos();
        gamePlayer->SetLookRot(RotationFacing({ahead.x, 0, ahead.z}), false);
        SearchTarget();
    }
}

bool AIBotController::CanAttackTaget(const Player& enemy) {
    if (!enemy || enemy->IsDead || enemy->team == Game3rdPlayer::OBSERVER_TEAM) return false;
    const glm::vec3 eye = EyesOf(*gamePlayer), way = EyesOf(*enemy) - eye;
    const float distance = glm::length(way);
    if (distance > levelTable.AttackRange) return false;
    if (AngleBetween(gamePlayer->Gv_LookRot() * glm::vec3(0, 0, 1), way) > levelTable.ViewAngle) return false;
    if (CastRay(eye, way, distance, World::current->layers.Mask({"WorldModel"}))) return false;
    attackTarget = enemy;
    ChangeState(eAIBotState::Attack);
    return true;
}

void AIBotController::SearchTarget() {
    Player nearest;
    float least = 0;
    for (const Player& enemy : gamePlayer->enemyPlayerList) {
        if (!CanAttackTaget(enemy)) continue;
        const float distance = glm::distance(enemy->GetPos(), gamePlayer->GetPos());
        if (nearest && distance >= least) continue;
        nearest = enemy;
        least = distance;
    }
    attackTarget = nearest;
}

// ---- fighting ----

Coroutine AIBotController::Fight() {
    co_await Seconds(levelTable.GetRandReactionRate());
    const float buffed = gamePlayer->GetBuffedValue(ItemFuncType::AddFirerate_Percent) - 1;
    const float interval = buffed > 0 ? buffed / 1000 : 0.1f;
    do {
        const int count = imReload ? 0 : levelTable.GetRandShootCount();
        const Clock& clock = World::current->clock;
        double due = clock.gameTime;
        for (int shot = 1; shot <= count; ++shot) {
            due += interval;  // in the nearest frame, as players shoot
            co_await Seconds(due - clock.gameTime - clock.delta / 2);
            OnFire(shot == 1);
        }
        co_await Seconds(levelTable.GetRandAttackSpeed());
        SearchTarget();
    } while (attackTarget);
    if (Mag < kMagazine / 2) StartReload();
    ChangeState(eAIBotState::Move);
}

// Only the first shot of a burst can hit.
void AIBotController::OnFire(bool checkTarget) {
    const WEAPONINFO* weapon = gamePlayer->curWeaponInfo;
    if (!weapon) return;
    if (Mag == 0) StartReload();
    Mag = std::max(Mag - 1, 0);
    QivServerCommon::GameProtocol::FIREBULLETINFO bullet;
    bullet.hitCharIndex = AttackRayResult::NOBODY;
    bullet.hitNodeType = static_cast<std::int16_t>(eHitBoxType::Body);
    if (checkTarget && attackTarget && levelTable.RandAttackSuccess() && CanAttackTaget(attackTarget))
        bullet.hitCharIndex = static_cast<std::int16_t>(attackTarget->playerIndex);
    const glm::vec3 aim = gamePlayer->Gv_LookRot() * glm::vec3(0, 0, 1);
    const auto spread = [&] {
        const auto near = [](float part) { return Random::Instance().NextFloat(part - 0.5f, part + 0.5f); };
        return weapon->nWeaponClass == WEAPON_CLASS_SHOTGUN ? glm::vec3(near(aim.x), near(aim.y), near(aim.z))
                                                            : aim;
    };
    std::vector bullets(std::max<std::size_t>(weapon->shotsPerAmmo, 1), bullet);
    for (auto& each : bullets) each.shotDir = spread();
    botGameMode->SendProcFire(gamePlayer->playerIndex, gamePlayer->curWeaponItemID, bullets);
}

// Aside, where he stands before the muzzle of the player whose mate he is; else zero.
glm::vec3 AIBotController::DirectionOutOfFire() const {
    constexpr float kFar = 16, kBody = 1.6f;
    const auto me = botGameMode->GetGamePlayer();
    if (!me || me->GetDeadState() || me->team != gamePlayer->team || !me->GetMy3rdPlayer()) return {0, 0, 0};
    const glm::vec3 right = me->cameraLookRotation * glm::vec3(1, 0, 0), ahead(-right.z, 0, right.x);
    const glm::vec3 way = gamePlayer->GetPos() - me->GetMy3rdPlayer()->GetPos();
    const float along = glm::dot(way, ahead), aside = glm::dot(way, right);
    if (along <= 0 || along > kFar || std::abs(aside) > kBody) return {0, 0, 0};
    return aside < 0 ? -right : right;
}

Coroutine AIBotController::Dodge() {
    constexpr float kStep = 3;
    constexpr int kLooks = 5;  // a second
    static constexpr glm::vec3 kWays[] = {{0, 0, 0}, {-1, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0, 0, -1}};
    for (int look = 1;; ++look) {
        co_await Seconds(1.0 / kLooks);
        const glm::vec3 aside = DirectionOutOfFire();
        if (aside != glm::vec3(0))
            _navAgent->SetDestination(gamePlayer->GetPos() + aside * kStep);
        else if (look % kLooks == 0)
            _navAgent->SetDestination(gamePlayer->GetPos() + gamePlayer->Gv_Rotation() *
                                                                 kWays[Random::Instance().NextInt(0, 5)] *
                                                                 kStep);
    }
}

void AIBotController::StartReload() {
    if (!std::exchange(imReload, true)) RunCoroutine(Reload());
}

Coroutine AIBotController::Reload() {
    gamePlayer->OnReload();
    botGameMode->PlayVoiceSound(gamePlayer->playerIndex, PlayerVoiceType::Reload);
    co_await Seconds(2);
    Mag = kMagazine;
    imReload = false;
}
