#include "client/ai/zombieraid/ai_zombie_base.h"

#include "client/ai/bots/strategic_point.h"
#include "client/ai/zombieraid/abr_players.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/bezier.h"
#include "client/ai/zombieraid/zombie_kinds.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/world/map/trigger_volume.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/animation/animator.h"
#include "engine/core/random.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(AIZombieBase, AIEnemyController, AttackRange, offtype, Stun_resistance, CanJump, isHaveRun,
       MoveAnimSpeed)
FIELDS(AIZombieAnimkey, void, MyBase)
METHODS(AIZombieAnimkey, AttackOn, AttackOff, SpecialAttackOn, PlaySound)
REGISTER_COMPONENT(AIZombieAnimkey)

namespace {

constexpr glm::vec3 kUp{0, 1, 0};

double Now() { return World::current->clock.realTime; }

GameMode* Mode() {
    const auto client = Define::QivClient();
    return client ? client->GetGameMode() : nullptr;
}

GamePlayer* LocalPlayer() {
    const auto client = Define::QivClient();
    return client ? client->GetGamePlayer() : nullptr;
}

}  // namespace

// ---- beginning and end ----

void AIZombieBase::InitZombieInfo(const ZombieInfomation& info) {
    _MyInfo = info;
    if (!_Agent) _Agent = Owner().Get<NavAgent>();
    if (IsOnGround()) _Agent->ResetPath();
}

void AIZombieBase::OnInit() {
    isDead = isOnOffmesh = false;
    _lastHitTime = 0;
    TargetIdx = -1;
    PlayHit = FindingTargetActive = true;
    HitCoroutine = {};
    DamageSaver.clear();
    CurrentState = State::Normal;
    SendServerMessage = GameRoom::IsMaster();

    const auto* player = LocalPlayer();
    hitManager.Init(&Owner(), Index(), player && player->team != 0 ? 0 : 1, -1);
    AddState();

    _Agent->speed = _MyInfo.MoveSpeed;
    _Agent->turnSpeed = 200;
    _Agent->acceleration = kInstantAcceleration;
    _Agent->crossesLinks = false;
    _Agent->radius = 1;
    _Agent->updatesRotation = true;
    _Agent->stopped = false;
    _Agent->areas = CanJump ? kAllAreas : static_cast<NavAreas>(kAllAreas & ~kJump);
    if (AttackRange) AttackRange->_Detector = {this, &AIZombieBase::AddDamageToPlayer};
    for (const auto& events : Owner().FindAllInDescendants<AIZombieAnimkey>()) events->MyBase = this;
    if (_Box) _Box->SetEnabled(true);
    PlaySound(ZSoundType::Spawn);
    RunCoroutine(JumpSolver());
}

void AIZombieBase::OnChangeRoomMaster() {
    ChangeRoomMasterInfo();
    ResetState();
}

void AIZombieBase::SetState(const std::string& stateName, bool isForeced) {
    if (!isDead || stateName == "Die") SetNext(stateName, isForeced);
}

Coroutine AIZombieBase::Die() {
    constexpr float kLiesThere = 3;
    hitManager.SetActiveCollider(false);
    if (AttackRange) AttackRange->ResetCheck();
    if (_Box) _Box->SetEnabled(false);
    if (const auto manager = AIManager::Instance()) --manager->remainEnemy;
    isDead = true;
    _Agent->stopped = true;
    _Agent->SetEnabled(false);
    if (isOnOffmesh) SnapToFloor();  // it falls out of its jump
    PlaySound(ZSoundType::Die);
    CanMove = false;
    SetAnimation(Random::Instance().NextInt(0, 2) == 0 ? "Death" : "Death00", 1);
    co_await Seconds(kLiesThere);
    OnDie();
    co_await NextFrame();
}

void AIZombieBase::OnDie() {
    Current_State_Name = StartIndex;
    StopUpdate();
    if (const auto manager = AIManager::Instance()) manager->RemoveZombie(Index(), ZombieType);
}

CoroutineHandle AIZombieBase::StartState(const std::string& state) {
    if (state == "Move") return RunCoroutine(Move());
    if (state == "Move_test") return RunCoroutine(Move_test());
    if (state == "Idle") return RunCoroutine(Idle());
    if (state == "Attack") return RunCoroutine(Attack());
    if (state == "Die") return RunCoroutine(Die());
    if (state == "OffMeshControll") return RunCoroutine(OffMeshControll());
    return {};
}

// ---- players ----

AIZombieBase::Player AIZombieBase::FindPlayer(int index) {
    const GameMode* const mode = index == -1 ? nullptr : Mode();
    return mode ? mode->Get3rdPlayer(index) : nullptr;
}

AIZombieBase::Player AIZombieBase::Target() const {
    const Player player = FindPlayer(TargetIdx);
    return player && !player->IsDead ? player : nullptr;
}

glm::vec3 AIZombieBase::FloorOf(const Game3rdPlayer& player) {
    const auto* const raider = dynamic_cast<const ABRGame3rdPlayer*>(&player);
    return raider ? raider->Abs_Floor : player.GetPos();
}

bool AIZombieBase::CanBeHurt(const Game3rdPlayer& player) {
    return !player.IsDead && player.replicationData._hp >= 0 && !player.IsSuperMode();
}

AIZombieBase::Player AIZombieBase::OwnerOf(const SceneObject& hitBox) {
    const auto box = hitBox.Get<HitBox>();
    return box ? FindPlayer(box->ParentCharacterIndex) : nullptr;
}

bool AIZombieBase::IsLocalPlayer(const Game3rdPlayer& player) {
    const auto* const local = LocalPlayer();
    return local && local->GetMy3rdPlayer() == &player;
}

float AIZombieBase::DistanceTo(const Game3rdPlayer& player) const {
    return glm::distance(Owner().Global().position, player.GetPos());
}

// ---- the mind ----

void AIZombieBase::GoIdle() {
    if (Current_State_Name != "Idle") SetState("Idle", true);
}

void AIZombieBase::OnNormal() {
    if (!Target()) return GoIdle();
    OnChangeTarget();
    CurrentState = State::Alert;
}

void AIZombieBase::OnAlert() {
    const Player player = Target();
    if (!player) {
        GoIdle();
        CurrentState = State::Normal;
        return;
    }
    SetTarget(FloorOf(*player));
    if (_Agent->HasPath()) _Agent->acceleration = kInstantAcceleration;
    _Agent->SetEnabled(true);
    if (DistanceTo(*player) < _MyInfo.AttackRange && !isOnOffmesh) CurrentState = State::Rage;
}

void AIZombieBase::OnRage() {
    const Player player = Target();
    if (!player) {
        GoIdle();
        CurrentState = State::Normal;
        return;
    }
    SetTarget(FloorOf(*player));
    _Agent->SetEnabled(true);
    if (IsStuck()) {
        GoToNearestPoint();
        CurrentState = State::Normal;
        return;
    }
    if (DistanceTo(*player) >= _MyInfo.AttackRange || !CalcTarget(player->GetEyePos()))
        return SetState("Move", false);
    if (_Agent->HasPath()) _Agent->acceleration = kBrakingAcceleration;
    SetState("Attack", Current_State_Name == "Move");
    LookTarget();
}

void AIZombieBase::OnUpdate() {
    if (_Agent && !_Agent->updatesRotation && !isOnOffmesh) LookTarget();
}

// As near to its goal as it gets, which is not near enough.
bool AIZombieBase::IsStuck() const {
    return glm::distance(Owner().Global().position, _Agent->Destination()) < 1 &&
           _Agent->PathTo(TargetPos).status != NavPath::Complete;
}

void AIZombieBase::GoToNearestPoint() {
    if (const auto manager = AIManager::Instance())
        SetTarget(manager->GetMostShortPosition(Owner().Global().position));
}

glm::vec3 AIZombieBase::GetShootPos() const { return Owner().Global().position + 3.0f * kUp; }

bool AIZombieBase::CalcTarget(const glm::vec3& Pos) const {
    const glm::vec3 from = GetShootPos(), way = Pos - 1.5f * kUp - from;
    return !CastBox(from, glm::vec3(0.5f), Owner().Global().rotation, way, glm::length(way),
                    World::current->layers.Mask({"WorldModel"}));
}

void AIZombieBase::LookTarget() { LookTarget(_Agent->Destination()); }

void AIZombieBase::LookTarget(const glm::vec3& Pos) {
    const glm::vec3 way = Pos - Owner().Global().position;
    if (glm::length(glm::vec2(way.x, way.z)) > 0.01f) Owner().SetRotation(RotationFacing({way.x, 0, way.z}));
}

// ---- walking ----

void AIZombieBase::StopMoving() {
    _Agent->stopped = true;
    CanMove = false;
}

void AIZombieBase::ResumeMoving() {
    _Agent->stopped = false;
    CanMove = true;
}

void AIZombieBase::Walk(const std::string& animation, float speed) {
    _Agent->acceleration = GetAcceleration();
    _Agent->SetEnabled(true);
    _Agent->SetDestination(TargetPos);
    _Agent->stopped = false;
    SetAnimation(animation, speed);
    if (_Animator) NextAnimTime = Now() + _Animator->CurrentState().seconds;
    _Agent->avoidsAgents = !_Agent->NextLink();  // nobody pushes it off where it has to jump
}

Coroutine AIZombieBase::Move() {
    NextAnimTime = -1;
    if (isOnOffmesh || !CanMove || TargetIdx == -1) {
        if (!isOnOffmesh) _Agent->SetEnabled(false);  // a jump takes it along
        co_await NextFrame();
        co_return;
    }
    const bool runs = isHaveRun && CurrentState != State::Normal;
    Walk(runs ? "Run" : "Walk", runs ? 1 : MoveAnimSpeed);
    co_await Seconds(0.2);
    co_await NextFrame();
}

// For trials: from corner to corner of its path, without the agent's own steps.
Coroutine AIZombieBase::Move_test() {
    if (!CanMove) co_return;
    for (std::size_t corner = 1;; co_await Seconds(0.01)) {
        const NavPath path = _Agent->PathTo(TargetPos);
        if (path.status != NavPath::Complete || path.corners.size() <= corner) continue;
        const glm::vec3 place = Owner().Global().position;
        LookTarget(path.corners[corner]);
        const float step = static_cast<float>(World::current->clock.delta) * _Agent->speed;
        Owner().SetPosition(place + Owner().Global().Forward() *
                                        std::min(step, glm::distance(place, path.corners[corner])));
    }
}

Coroutine AIZombieBase::Idle() {
    CanMove = false;
    NextAnimTime = -1;
    for (IdleTime = 0;; co_await Seconds(1)) {
        _Agent->SetEnabled(false);
        if (Now() >= IdleTime) {
            SetAnimation("Idle", 1);
            IdleTime = Now() + (_Animator ? _Animator->CurrentState().seconds : 0);
        }
        if (!Target()) continue;
        CanMove = true;
        CurrentState = State::Alert;
        SetState("Move", true);
        co_return;
    }
}

Coroutine AIZombieBase::Attack() { co_await NextFrame(); }
Coroutine AIZombieBase::OffMeshControll() { co_await NextFrame(); }

Coroutine AIZombieBase::Strike(std::string animation, float seconds) {
    if (!Target()) co_return;
    StopMoving();
    PlaySound(ZSoundType::Attack);
    SetAnimation(animation, 1);
    co_await Seconds(seconds);
    ResumeMoving();
    co_await NextFrame();
}

bool AIZombieBase::Chase(const Game3rdPlayer& player) {
    if (isOnOffmesh) return false;
    _Agent->acceleration = _Agent->speed;
    TargetPos = player.GetPos();
    _Agent->SetDestination(TargetPos);
    return DistanceTo(player) < _MyInfo.AttackRange;
}

// ---- jumping ----

Coroutine AIZombieBase::JumpSolver() {
    for (;; co_await NextFrame()) {
        if (!_Agent->IsRunning() || !_Agent->OnLink()) continue;
        if (!CanJump) {
            if (const auto link = _Agent->NextLink()) link->area = kJump;  // it plans around these
            co_await Seconds(0.5);
        } else if (offtype == OffMeshMethod::NormalSpeed) {
            co_await Jump();
        } else {
            _Agent->CompleteLink(_Agent->LinkEnd());
        }
    }
}

Coroutine AIZombieBase::Jump() {
    constexpr float kHigh = 8, kLow = -5, kFurther = 8;
    constexpr double kInAir = 0.9, kLands = 0.7;
    isOnOffmesh = true;
    const bool seeks = std::exchange(FindingTargetActive, false);
    _Agent->avoidsAgents = _Agent->updatesRotation = false;
    const glm::vec3 start = Owner().Global().position, link = _Agent->LinkEnd();
    LookTarget(link);
    const auto ground = NearestGround(link + Owner().Global().Forward() * kFurther, 2);
    const glm::vec3 end = ground ? *ground : link;
    const std::vector<glm::vec3> points{start, start + kHigh * kUp, {end.x, start.y + kLow, end.z}, end};
    NextAnimTime = Now() + kInAir + kLands;
    SetAnimation("JumpUp", 1);
    co_await Seconds(0.5);

    PlaySound(ZSoundType::Jump);
    bool comesDown = false;
    for (const double until = Now() + kInAir;; co_await NextFrame()) {
        double rest = until - Now();
        Owner().SetPosition(Bezier::GetPosition(points, Clamp01(static_cast<float>(1 - rest / kInAir))));
        rest += rest > kLands ? 0.05 : rest < kLands ? -0.05 : 0;
        if (rest < 0.2 && !std::exchange(comesDown, true)) SetAnimation("JumpDown", 1);
        if (rest <= 0) break;
    }
    _Agent->CompleteLink(end);
    isOnOffmesh = false;
    FindingTargetActive |= seeks;  // or a charge has ended meanwhile
    _Agent->updatesRotation = true;
}

// ---- being hurt, and hurting ----

void AIZombieBase::OnHit(int /*weaponType*/, int PlayerUID, eHitBoxType /*hitNode*/, int Damage,
                         int RemainHP) {
    if (isDead) return;
    _MyInfo.CurHp = RemainHP != -1 ? RemainHP : _MyInfo.CurHp - Damage;
    if (_MyInfo.CurHp <= 0) return;  // the server says when it dies
    float& saved = DamageSaver[PlayerUID];
    if (_MyInfo.RageDamageLimit > saved + static_cast<float>(Damage))
        saved += static_cast<float>(Damage);
    else
        DamageSaver.clear();
    if (!PlayHit || Now() - _lastHitTime < 1) return;
    _lastHitTime = Now();
    if (!HitCoroutine.IsRunning()) HitCoroutine = RunCoroutine(Hit());
}

Coroutine AIZombieBase::Hit() {
    PlaySound(ZSoundType::Hit);
    SetAnimation("Hit", 1);
    const auto clips = _Animator ? _Animator->ClipsPlaying() : ClipList();
    const double seconds = clips.size() < 2 ? 1 : clips[0]->seconds * _Animator->CurrentState().time;
    if (!Stun_resistance && IsOnGround()) {
        _Agent->acceleration = kBrakingAcceleration;
        StopMoving();
    }
    co_await Seconds(seconds);
    CanMove = true;
    co_await NextFrame();
}

// Each client speaks for its own player.
void AIZombieBase::AddDamageToPlayer(SceneObject& target) {
    const Player player = OwnerOf(target);
    if (player && IsLocalPlayer(*player) && CanBeHurt(*player))
        Game_Interwork::update_UPDATE_RAID_DAMAGE(Index(), _MyInfo.DamagePerAmmo, player->playerIndex);
}

void AIZombieBase::DamageLocalPlayerNear(const glm::vec3& place) {
    const auto* const local = LocalPlayer();
    const Player player = local ? local->GetMy3rdPlayer() : nullptr;
    if (player && CanBeHurt(*player) && glm::distance(player->GetPos(), place) <= _MyInfo.SplashRange)
        Game_Interwork::update_UPDATE_RAID_DAMAGE(Index(), _MyInfo.DamagePerAmmo, player->playerIndex);
}

void AIZombieBase::PlaySound(ZSoundType type) {
    const auto& names = _MyInfo.SoundDict[type];
    if (names.empty()) return;
    const auto one = static_cast<std::size_t>(Random::Instance().NextInt(0, static_cast<int>(names.size())));
    Define::SoundMgr().PlaySound(names[one], &Owner(), false);
}

// ---- what its clips say ----

namespace {

void StartToCheck(CollisionDetector& detector) {
    detector.CheckLayer = true;
    detector.SetDetectLayer({World::current->layers.Number("HitBox_GR")});
    detector.SetStartCheck(true);
}

}  // namespace

void AIZombieAnimkey::AttackOn() {
    if (MyBase && MyBase->AttackRange) StartToCheck(*MyBase->AttackRange);
}

void AIZombieAnimkey::AttackOff() {
    if (MyBase && MyBase->AttackRange) MyBase->AttackRange->ResetCheck();
}

void AIZombieAnimkey::SpecialAttackOn() {
    const auto* const elite = dynamic_cast<ABREliteZombie*>(MyBase.Get());
    if (!elite || !elite->SpecialAttackRange) return;
    elite->SpecialAttackRange->Owner().SetActive(false);  // who stands in it already is met again
    StartToCheck(*elite->SpecialAttackRange);
}

void AIZombieAnimkey::PlaySound(const std::string& fileName) {
    if (MyBase) Define::SoundMgr().PlaySound(fileName, MyBase->Owner().Global().position);
}
