#include "client/ai/monsters/npc.h"

#include <algorithm>
#include <cmath>

#include "client/ai/monsters/display_attribute.h"
#include "client/ai/monsters/zombie_states.h"
#include "client/ai/raid/manager.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/qiv_log.h"
#include "client/data/tables/data_util.h"
#include "client/data/tables/game_data.h"
#include "client/net/protocol/raid_protocol.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/animation/animator.h"
#include "engine/core/random.h"
#include "engine/navigation/nav_agent.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"
#include "engine/ui/tweens.h"

using namespace engine;
using QivServerCommon::GameProtocol::MonsterAction;

namespace PVE {

namespace {

constexpr glm::vec3 kUnusedModelPosition{0, -1000, 0};

// The height of a jump: 0 at its start (progress 0) and end (progress 1), and 1 in the middle.
float JumpCurve(float progress) { return 4 * progress * (1 - progress); }

template <class T>
Owned<NPC> CreateMonster() {
    return Owned<NPC>(new T);
}

bool IsLocalPlayer(int playerIndex) {
    const auto client = Define::QivClient();
    const auto* gamePlayer = client ? client->GetGamePlayer() : nullptr;
    const auto localPlayer = gamePlayer ? gamePlayer->GetMy3rdPlayer() : nullptr;
    return localPlayer && localPlayer->playerIndex == playerIndex;
}

}  // namespace

// Creates a monster of the class that a row of the zombie table names.
Owned<NPC> NPC::Make(std::string_view scriptName) {
    static constexpr std::pair<std::string_view, Owned<NPC> (*)()> kClasses[] = {
        {"NormalZombieSyncObject", &CreateMonster<NormalZombieSyncObject>},
        {"ScoutZombieSyncObject", &CreateMonster<ScoutZombieSyncObject>},
        {"AssaultZombieSyncObject", &CreateMonster<AssaultZombieSyncObject>},
        {"TitanBossAi", &CreateMonster<TitanBossAi>},
    };
    for (const auto& [className, create] : kClasses)
        if (className == scriptName) return create();
    return nullptr;
}

NPC::NPC() = default;
NPC::~NPC() {
    if (!_modelObj) return;
    UnLinkModelToAgent();
    Define::QivGVModelFactory().RemoveZombie(&_modelObj->Owner(), _monsterData->BundleName);
}

void NPC::Init() {
    const auto* table = QivData::GameData::getZombieInfoTable();
    const auto* row = table ? table->GetItem(_id) : nullptr;
    if (!row) return;
    _monsterData = row;
    if (_maxHp <= 0) _maxHp = row->HP;
    _hp = _maxHp;
}

void NPC::Update(const PlayerList& playerList, float dt) {
    if (_curState && _navMeshAgent) _curState->Update(playerList);
    MoveModelToAgent(dt);
}

// ---- the navigation agent and the model ----

glm::vec3 NPC::GetPos() const { return _navMeshAgent ? _navMeshAgent->NextPosition() : _pos; }

// Puts the monster into the stage at its start position, with a navigation agent that is lent to it.
void NPC::LinkModelToAgent(const Ref<NavAgent>& agent) {
    _navMeshAgent = agent;
    SetUpAgent();
    PlaceAgent();
    EndLeapAndHop();  // The monster may have been removed during a leap.
    Define::SoundMgr().PlaySound(_monsterData->SpawnSound, _pos);
    if (_modelObj) ShowModel();
}

// Gives the agent the monster's speed and size.
void NPC::SetUpAgent() {
    NavAgent& agent = *_navMeshAgent;
    agent.acceleration = static_cast<float>(_monsterData->Acceleration);
    agent.speed = static_cast<float>(_monsterData->MoveSpeed);
    agent.stoppingDistance = StoppingDistance();
    agent.isStopped = false;
    // Wide monsters walk around corners at a larger distance, so that their bodies don't stick in the wall.
    agent.cornerClearance = std::max(BodyRadius() - agent.radius, 0.0f);
}

// Moves the agent to the monster's start position, and turns it on.
void NPC::PlaceAgent() {
    SceneObject& agentObject = _navMeshAgent->Owner();
    agentObject.SetWorldPose({_pos, FromEuler(_rot)});
    agentObject.SetActive(true);
    _navMeshAgent->SetEnabled(true);
    _navMeshAgent->Warp(_pos);
}

void NPC::EndLeapAndHop() {
    _modelOffset = {0, 0, 0};
    _leapLength = _attackHopHeight = _modelHeight = 0;
    _isInAir = false;
}

// Attaches the model to the agent, and lets it rise out of the ground.
void NPC::ShowModel() {
    SceneObject& model = _modelObj->Owner();
    model.SetParent(&_navMeshAgent->Owner(), false);
    model.SetLocalPose({});
    model.SetActive(true);
    _modelObj->PlayAirAnimation("");
    _modelObj->SetOpacity(1);
    SetEyesGlowing(true);
    PlaySpawnRise();
}

void NPC::SetEyesGlowing(bool areGlowing) {
    const auto eyes = _modelObj ? _modelObj->Owner().FindDescendant("eyes") : nullptr;
    if (eyes) eyes->SetActive(areGlowing);
}

// Moves the model up from below the ground.
void NPC::PlaySpawnRise() {
    constexpr float kUnscaledModelHeight = 1.9f;
    SceneObject& model = _modelObj->Owner();
    const auto existingTween = model.Get<PositionTween>();
    const auto tween = existingTween ? existingTween : model.Add<PositionTween>();
    tween->from = {0, -kUnscaledModelHeight * ModelScale(), 0};
    tween->duration = 0.8f;
    tween->Restart();
}

// Takes the monster out of the stage, and moves its model to a hidden position. The model also becomes
// inactive, because otherwise the hit boxes of all unused models would collide at that position.
void NPC::UnLinkModelToAgent() {
    _navMeshAgent = nullptr;
    if (!_modelObj) return;
    SceneObject& model = _modelObj->Owner();
    model.SetParent(nullptr);
    model.SetLocalPose({kUnusedModelPosition});
    model.SetActive(false);
}

// Moves the agent immediately, but leaves the model where it is. MoveModelToAgent() lets it catch up.
void NPC::WarpAgent(const glm::vec3& position) {
    const SceneObject& agentObject = _navMeshAgent->Owner();
    const glm::vec3 modelPosition = agentObject.WorldPose().position + _modelOffset;
    _navMeshAgent->Warp(position);
    _modelOffset = modelPosition - agentObject.WorldPose().position;
}

// Starts a leap to a position on another level. The navigation agent is there immediately, and the visible
// model follows it through the air in MoveModelToAgent().
void NPC::Leap(const glm::vec3& position) {
    const glm::vec3 direction = position - GetPos();
    _navMeshAgent->Owner().SetRotation(RotationFacing({direction.x, 0, direction.z}));
    Define::SoundMgr().PlaySound(_monsterData->JumpSound, GetPos());
    WarpAgent(position);
    _leapLength = glm::length(_modelOffset);
    // The leap is high enough to pass over the edge of the upper level.
    _leapHeight = 3 + 0.4f * std::abs(_modelOffset.y);
}

void NPC::MoveBy(const glm::vec3& offset) {
    const glm::vec3 position = _navMeshAgent->NextPosition();
    _navMeshAgent->Owner().SetPosition(MoveAlongGround(position, position + offset));
}

// Lets the visible model follow its agent, which WarpAgent() and Leap() put at its new position immediately.
// Leaps to another level, and hops during an attack, also lift the model.
void NPC::MoveModelToAgent(float deltaTime) {
    const bool isAtAgent = glm::length(_modelOffset) == 0 && _attackHopHeight == 0 && _modelHeight == 0;
    if (!_modelObj || !_navMeshAgent || isAtAgent) return;
    const float heightAboveGround = FollowAgent(deltaTime);
    LiftModel(heightAboveGround, deltaTime);
    UpdateAirAnimation();
    const glm::vec3 agentPosition = _navMeshAgent->Owner().WorldPose().position;
    _modelObj->Owner().SetPosition(agentPosition + _modelOffset + glm::vec3(0, _modelHeight, 0));
}

// Moves the model one step closer to its agent, and returns the current height of the leap or hop. A monster
// that dies during a leap still lands. Otherwise, a dead monster's model doesn't follow its agent.
float NPC::FollowAgent(float deltaTime) {
    const bool isBehind = glm::length(_modelOffset) > 0;
    if (isBehind && IsLeaping()) return ContinueLeap(deltaTime);
    if (isBehind && !_isDead) ReduceModelOffset(deltaTime);
    return _attackHopHeight * JumpCurve(_modelObj->AnimationProgress());
}

// Moves a leaping model closer to its agent, and returns its new height on the curve of the leap.
float NPC::ContinueLeap(float deltaTime) {
    const float remainingDistance = ReduceModelOffset(deltaTime);
    const float height = _leapHeight * JumpCurve(std::min(remainingDistance / _leapLength, 1.0f));
    if (remainingDistance == 0) _leapLength = 0;  // The leap has ended.
    return height;
}

// Lifts the model to a height above the ground. If the model is higher than that, it comes down with
// kFallSpeed instead of jumping to the new height.
void NPC::LiftModel(float targetHeight, float deltaTime) {
    constexpr float kFallSpeed = 30;  // metres per second
    const float fallingHeight = _modelHeight - kFallSpeed * deltaTime;
    _modelHeight = std::max({targetHeight, fallingHeight, 0.0f});
}

// Moves the model one step closer to its agent, and returns the distance that remains. A model that doesn't
// leap catches up slower than the monster walks, so that it never seems to walk backwards or to slide.
float NPC::ReduceModelOffset(float deltaTime) {
    constexpr float kCatchUpFactor = 0.8f;  // relative to the walking speed
    constexpr float kLeapSpeed = 12;
    const float distance = glm::length(_modelOffset);
    const float walkSpeed = static_cast<float>(_monsterData->MoveSpeed);
    const float speed = IsLeaping() ? kLeapSpeed : kCatchUpFactor * walkSpeed;
    const float remainingFraction = std::max(1 - speed * deltaTime / distance, 0.0f);
    _modelOffset *= remainingFraction;
    return distance * remainingFraction;
}

// Plays the animation of a leap or hop, and the sound when the monster lands.
void NPC::UpdateAirAnimation() {
    constexpr float kMinHopHeight = 0.4f;  // If the model is lifted less, the monster only stretches.
    const bool isInAir = IsLeaping() || _modelHeight > kMinHopHeight;
    std::string clip;
    if (isInAir && !_isDead) clip = IsLeaping() ? "Leap" : "Hop";
    _modelObj->PlayAirAnimation(clip);
    const bool hasLanded = _isInAir && !isInAir;
    _isInAir = isInAir;
    if (hasLanded) Define::SoundMgr().PlaySound("monster_lands", GetPos());
}

void NPC::SetEnalbeNaveMeshAgent(bool isEnable) {
    if (_navMeshAgent) _navMeshAgent->SetEnabled(isEnable);
}

float NPC::ModelScale() const {
    const auto animator = _modelObj ? _modelObj->_Animator : nullptr;
    return animator ? animator->Owner().LocalPose().scale.x : 1;
}

float NPC::BodyRadius() const {
    constexpr float kUnscaledBodyRadius = 0.55f;
    return kUnscaledBodyRadius * ModelScale();
}

// Returns how far the monster stays away from players: far enough for them to see the whole monster, but
// near enough to strike them.
float NPC::DistanceToKeep() const {
    constexpr float kFractionOfStrikeRange = 0.94f;
    return kFractionOfStrikeRange * _monsterData->StrikeRange();
}

// Monsters stop one agent's width before their destination.
float NPC::StoppingDistance() const { return 2 * _navMeshAgent->radius; }

// ---- all monsters ----

// Creates the monster's state objects. All kinds of monsters die in the same way.
template <class Idle, class Search, class Move, class Attack>
void NormalZombieSyncObject::CreateStates() {
    _stateList = {{eAiState::idle, std::make_shared<Idle>()},
                  {eAiState::search, std::make_shared<Search>()},
                  {eAiState::move, std::make_shared<Move>()},
                  {eAiState::attack, std::make_shared<Attack>()},
                  {eAiState::dead, std::make_shared<DeadZomebieState>()}};
}

// Sets the names of the animation clips, in the order of eAni and eBossAni.
NormalZombieSyncObject::NormalZombieSyncObject()
    : _zombieAniname{"Idle",
                     "Idle",
                     "Walk1",
                     "Attack",
                     "Hit",
                     "Death",
                     "RotatingAttack_Start",
                     "RotatingAttack",
                     "RotatingAttack_Stop"} {}

void NormalZombieSyncObject::Init() {
    NPC::Init();
    CreateStates<IdleZombieState, SearchZomebieState, MoveZomebieState, AttackZomebieState>();
    if (_monsterData && !_monsterData->WalkAni.empty()) _zombieAniname[kWalk] = _monsterData->WalkAni;
    ModelResourceLoad();
}

// Takes a model from the model factory, and keeps it inactive until the monster enters its stage.
void NormalZombieSyncObject::ModelResourceLoad() {
    if (!_monsterData) return QivLog::LogError("data is null");
    const auto model = Define::QivGVModelFactory().CreateAndGetZombie(_monsterData->BundleName);
    if (!model) return QivLog::LogError("model is null");
    model->SetActive(true);
    _modelObj = model->FindInDescendants<DisplayAttribute>();
    if (!_modelObj) return;
    _modelObj->Init();
    _modelObj->InitHitBox(_uid);
    _modelObj->SetAniEvent(_OnModelEvent);  // called by events in animation clips
    _modelObj->Owner().SetActive(false);
}

// Leaves the current state and enters another one. `decision` is the host's decision that causes the change,
// or null if the monster changes its state by itself.
void NormalZombieSyncObject::ChangeState(eAiState aiState, const HostDecision& decision) {
    const auto next = std::ranges::find(_stateList, aiState, &ZombieStateInfo::stateFlag);
    if (next == _stateList.end()) return;
    if (_curState) _curState->Exit();
    _curState = next->state;
    _curState->Enter(*this, decision);
}

// Executes the host's decision that the monster moves, attacks or dies. All clients receive it.
void NormalZombieSyncObject::SyncFrameState(eSyncFrameEvent event, const HostDecision& decision) {
    if (_isDead) return;
    if (event == eSyncFrameEvent::move) {
        const bool isHandled = _curState->HandleMove(static_cast<const SyncMove&>(*decision));
        if (!isHandled) ChangeState(eAiState::move, decision);
    }
    if (event == eSyncFrameEvent::attack) ChangeState(eAiState::attack, decision);
    if (event == eSyncFrameEvent::dead) ChangeState(eAiState::dead, decision);
}

// Executes the host's decision to attack. The host is the player whose client decides for all what the
// monsters do.
void NormalZombieSyncObject::SetState(const HostDecision& decision) {
    const auto* action = dynamic_cast<const SyncState*>(decision.get());
    if (!action) return;
    const bool isAttack =
        action->_state == MonsterAction::kStrike || action->_state == MonsterAction::kStrikeWhileMoving;
    if (isAttack) QueueAttack();
}

// Queues an attack on the monster's target. It is due immediately, so that the attack starts on each client
// as soon as the host's decision arrives there.
void NormalZombieSyncObject::QueueAttack() {
    auto& manager = Manager::Instance();
    manager.QueueDecision(std::make_shared<SyncAttack>(_uid, manager.Now(), targetIndex));
}

void NormalZombieSyncObject::Play(int animation, float speed) {
    if (_modelObj) _modelObj->PlayAnimation(_zombieAniname[animation], speed);
}

bool NormalZombieSyncObject::IsPlaying(int animation) const {
    return _modelObj && _modelObj->IsPlayAnimationClip(_zombieAniname[animation]);
}

void NormalZombieSyncObject::MoveStart() {
    _navMeshAgent->isStopped = false;
    Play(kWalk);
}

void NormalZombieSyncObject::Attack() {
    Define::SoundMgr().PlaySound(_monsterData->AttackSound, GetPos());
    Play(kAttack);
}

// Lets the monster fall. Its eyes stop glowing, so that players notice that it is dead and stop shooting.
void NormalZombieSyncObject::Dead() {
    Define::SoundMgr().PlaySound(_monsterData->DieSound, GetPos());
    Play(kDeath);
    SetEyesGlowing(false);
    if (_modelObj) _modelObj->Release();
    _isDead = true;
}

// Removes the monster from the stage. Its object exists until the end of the raid.
void NormalZombieSyncObject::Destroy() {
    Manager& raid = Manager::Instance();
    const int monsterId = _uid;
    raid.DeactivateMonster(monsterId);
}

// ---- being hit ----

// Shows that a player has hit the monster, remembers the attacker, and ends the attacker's spawn protection.
// The caller updates the monster's health.
void NormalZombieSyncObject::Hit(int attackerIndex, int /*damage*/,
                                 const std::vector<std::uint8_t>& hitBoxes) {
    PlayHitSound();
    Player* const attackingPlayer = Manager::Instance().GetPlayer(attackerIndex);
    if (!attackingPlayer) return;
    attacker = attackerIndex;
    attackingPlayer->EndSpawnProtection();

    // The local player saw the blood when he fired.
    const bool isBloodAlreadyShown = IsLocalPlayer(attackerIndex);
    if (isBloodAlreadyShown) return;
    const glm::vec3 shotFrom = attackingPlayer->GetPos();
    for (const std::uint8_t hitBox : hitBoxes) SpawnBloodEffect(shotFrom, static_cast<eHitBoxType>(hitBox));
}

// Plays a random one of the sounds that the monster makes when it is hit.
void NormalZombieSyncObject::PlayHitSound() {
    const auto sounds = DataUtil::StringToList(_monsterData->HitSound);
    if (sounds.empty()) return;
    const int soundIndex = Random::Instance().NextInt(0, static_cast<int>(sounds.size()));
    Define::SoundMgr().PlaySound(sounds[soundIndex], GetPos());
}

// Shows blood where a shot from the position `shotFrom` has hit the monster.
void NormalZombieSyncObject::SpawnBloodEffect(const glm::vec3& shotFrom, eHitBoxType hitBox) {
    if (!_modelObj) return;
    const auto hitBoxComponent = _modelObj->GetHitBox(hitBox);
    const SceneObject& hitObject = hitBoxComponent ? hitBoxComponent->Owner() : _modelObj->Owner();
    const glm::vec3 hitPos = hitObject.WorldPose().position;
    SpawnBlood(hitPos, hitPos - shotFrom, hitBox == eHitBoxType::Body);
}

void NormalZombieSyncObject::SpawnBloodEffect(const glm::vec3& shotFrom, const glm::vec3& hitPos) {
    SpawnBlood(hitPos, hitPos - shotFrom, /*isBody=*/false);
}

// Shows blood that sprays from a hit, and a decal on the wall behind the monster, or on the ground if no
// wall is near. If the body was hit, the decal on the ground lies on the attacker's side of the monster.
void NormalZombieSyncObject::SpawnBlood(const glm::vec3& hitPos, const glm::vec3& dir, bool isBody) {
    constexpr float kEffectTime = 3;
    constexpr float kMaxDecalDistance = 4.5f;
    Define::EffectManager().Spawn(eEventName::Zombie_BloodImpact, hitPos, RotationFacing(dir), kEffectTime);
    if (SpawnBloodDecal(hitPos, dir, kMaxDecalDistance)) return;
    const float side = isBody ? -1.0f : 1.0f;
    const glm::vec3 sideways = Normalised(dir) * side * Random::Instance().NextFloat(0.1f, 0.7f);
    SpawnBloodDecal(hitPos, glm::vec3(0, -1, 0) + sideways, kMaxDecalDistance);
}

// Puts a blood decal of random kind, rotation and size on the first wall or floor in a direction. Returns
// false if there is none within the distance.
bool NormalZombieSyncObject::SpawnBloodDecal(const glm::vec3& hitPos, const glm::vec3& direction,
                                             float maxDistance) {
    constexpr float kDecalLifetime = 8;      // seconds
    constexpr float kSurfaceOffset = 0.01f;  // keeps the decal visible in front of the surface
    const LayerMask wallsAndFloors = World::current->layers.Mask({"WorldModel"});
    const engine::Hit surface = CastRay(hitPos, direction, maxDistance, wallsAndFloors);
    if (!surface) return false;
    Random& random = Random::Instance();
    const bool isFirstKind = random.NextInt(0, 2) == 1;
    const auto decal = isFirstKind ? eEventName::Zombie_BloodMark1 : eEventName::Zombie_BloodMark2;
    const glm::vec3 position = surface.point + surface.normal * kSurfaceOffset;
    const glm::quat rotation =
        RotationFacing(surface.normal) * AxisAngle({0, 0, 1}, random.NextFloat(0, 360));
    const glm::vec3 scale(random.NextFloat(1, 2.5f));
    Define::EffectManager().Spawn(decal, position, rotation, kDecalLifetime, scale);
    return true;
}

// ---- scouts ----

void ScoutZombieSyncObject::Init() {
    NormalZombieSyncObject::Init();
    CreateStates<IdleScoutZombieState, RamdomMoveState, MoveScoutZomebieState, AttackZomebieState>();
}

void ScoutZombieSyncObject::Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes) {
    NormalZombieSyncObject::Hit(attackerIndex, damage, hitBoxes);
    targetIndex = attackerIndex;
}

// ---- assault ----

void AssaultZombieSyncObject::Init() {
    NormalZombieSyncObject::Init();
    CreateStates<IdleScoutZombieState, SearchAssaultZomebieState, MoveAssaultZomebieState,
                 AttackAssaultZomebieState>();
    ResetDamageCount();
}

// Prepares the counting of damage: whenever the total damage of all players passes the next threshold, the
// monster turns to the player who has dealt the most. The thresholds are a fifth of the monster's health
// apart, so that weak monsters also change their target before they die, but at most kMaxDamagePerStep.
void AssaultZombieSyncObject::ResetDamageCount() {
    constexpr int kThresholdCount = 30;
    constexpr int kStepsUntilDeath = 5, kMaxDamagePerStep = 3000;
    const int damagePerStep = std::clamp(_maxHp / kStepsUntilDeath, 1, kMaxDamagePerStep);
    _damageStack.clear();  // the thresholds
    for (int i = 1; i <= kThresholdCount; ++i) _damageStack.push_back(i * damagePerStep);
    _damageMeter = {{0, 0}, {1, 0}, {2, 0}, {3, 0}};  // no damage yet by any of the four players
    _totalDamage = _curStep = 0;
}

// Shows the hit like the base class, and adds up the damage of each player, because the player who has done
// the most may become the next target.
void AssaultZombieSyncObject::Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes) {
    NormalZombieSyncObject::Hit(attackerIndex, damage, hitBoxes);
    const auto damageOfPlayer = _damageMeter.find(attackerIndex);
    if (damageOfPlayer == _damageMeter.end() || !Manager::Instance().GetPlayer(attackerIndex)) return;
    damageOfPlayer->second += damage;
    _totalDamage += damage;
}

// Returns the index of the player who has dealt the most damage to the monster, or -1 before the first hit.
int AssaultZombieSyncObject::GetTopDamagePlayer() const {
    int topPlayer = -1;
    int topDamage = 0;
    for (const auto& [playerIndex, damage] : _damageMeter) {
        if (damage <= topDamage) continue;
        topPlayer = playerIndex;
        topDamage = damage;
    }
    return topPlayer;
}

// Finds the highest threshold that the total damage exceeds. Returns whether it has changed since the last
// call.
bool AssaultZombieSyncObject::UpdateStep() {
    const auto& thresholds = _damageStack;
    const auto firstNotExceeded = std::ranges::lower_bound(thresholds, _totalDamage);
    const auto exceededCount = static_cast<int>(firstNotExceeded - thresholds.begin());
    const int step = std::max(exceededCount - 1, 0);
    const bool hasChanged = step != _curStep;
    _curStep = step;
    return hasChanged;
}

// ---- the boss ----

// Prepares the boss. Unlike other monsters, it can start a whirlwind: it spins, and hits all players around
// it. How often it does so depends on its health.
void TitanBossAi::Init() {
    AssaultZombieSyncObject::Init();
    CreateStates<IdleScoutZombieState, TitanSearchState, TitanMoveState, AttackZomebieState>();
    _zombieAniname[kWalk] = "Walk1";
    _damageStack = {60, 40};            // percent of full health, not total damage as in the base class
    _movingAttackRatio = {20, 40, 80};  // chances of a whirlwind in percent; UpdateStep() chooses one
    _bossState = eBossState::normal;
    _OnModelEvent = [this](DisplayAttribute& model, eEffectEvent type) { OnWhirlwindEvent(model, type); };
    if (_modelObj) _modelObj->SetAniEvent(_OnModelEvent);
}

// During a whirlwind, the boss ignores the host's decisions to strike.
void TitanBossAi::SyncFrameState(eSyncFrameEvent event, const HostDecision& decision) {
    if (event == eSyncFrameEvent::attack && IsWhirling()) return;
    AssaultZombieSyncObject::SyncFrameState(event, decision);
}

// Executes the host's decision to strike, or to start or end a whirlwind.
void TitanBossAi::SetState(const HostDecision& decision) {
    const auto* action = dynamic_cast<const SyncState*>(decision.get());
    if (!action) return;
    if (action->_state == MonsterAction::kStrike) return QueueAttack();
    SyncMonsterState(action->_state);
}

// Starts or ends a whirlwind, as the host has decided. The host is the player whose client controls the
// monsters. The boss begins to spin with its next move, in MoveStart().
void TitanBossAi::SyncMonsterState(std::int16_t state) {
    const auto newState = static_cast<eBossState>(state);
    const bool endsWhirlwind = IsWhirling() && newState == eBossState::normal;
    if (endsWhirlwind) {
        RemoveWhirlwindEffect();
        Play(movingEnd);
    }
    _bossState = newState;
}

void TitanBossAi::Dead() {
    AssaultZombieSyncObject::Dead();
    RemoveWhirlwindEffect();
}

// During a whirlwind, the boss keeps a shorter distance from players than usual, so that they can't escape
// with a single step back.
float TitanBossAi::DistanceToKeep() const {
    const float factor = IsWhirling() ? 0.9f : 1;
    return factor * AssaultZombieSyncObject::DistanceToKeep();
}

// If the host has decided on a whirlwind, starts its animation. Otherwise, the boss walks. After the clip
// movingStart, in which the boss winds up, the animator plays movingAttack by itself, in which the boss
// spins.
void TitanBossAi::MoveStart() {
    constexpr float kStartAnimationSpeed = 2;
    if (!IsWhirling()) return AssaultZombieSyncObject::MoveStart();
    if (!IsPlaying(movingAttack)) Play(movingStart, kStartAnimationSpeed);
}

void TitanBossAi::Hit(int attackerIndex, int damage, const std::vector<std::uint8_t>& hitBoxes) {
    AssaultZombieSyncObject::Hit(attackerIndex, damage, hitBoxes);
    UpdateStep();
}

// Sets _curStep, which selects the chance of a whirlwind, to the index of the last threshold that is lower
// than the boss's health. Always returns false, because damage doesn't make the boss change its target.
bool TitanBossAi::UpdateStep() {
    const double healthPercent = RoundHalfToEven(_hp * 100.0 / std::max(_maxHp, 1) * 100) / 100;
    const auto& healthThresholds = _damageStack;  // in percent
    _curStep = 0;
    for (std::size_t step = 0; step < healthThresholds.size(); ++step)
        if (healthThresholds[step] < healthPercent) _curStep = static_cast<int>(step);
    return false;
}

// Decides by chance whether the boss starts a whirlwind. The chance depends on its health.
bool TitanBossAi::IsMovingAttack() const {
    const int percent = Random::Instance().NextInt(0, 100);
    return percent < _movingAttackRatio[_curStep];
}

// Shows or removes the effects of a whirlwind, in which the boss spins and hits all players around it. The
// animation clips call this function with their events.
void TitanBossAi::OnWhirlwindEvent(DisplayAttribute& model, eEffectEvent event) {
    const Ref<SceneObject> boss = &model._Animator->Owner();
    switch (event) {
        case eEffectEvent::Elite_Whirlwind_start:
            ReplaceWhirlwindEffect(event, boss);
            Define::SoundMgr().PlaySound("bossskill_ready", boss, /*is3rdPlayer=*/true);
            return;
        case eEffectEvent::Elite_Whirlwind_play:  // sent again with each rotation
            if (_curEffectEvent != event) ReplaceWhirlwindEffect(event, boss);
            return;
        case eEffectEvent::Elite_Whirlwind_stop:
            return RemoveWhirlwindEffect();
        case eEffectEvent::None:
            return;
    }
}

// Removes the current effect of the whirlwind, and shows the effect of winding up or spinning on the boss.
void TitanBossAi::ReplaceWhirlwindEffect(eEffectEvent event, const Ref<SceneObject>& boss) {
    constexpr float kMaxWindUpTime = 999, kNoTimeLimit = -1;  // seconds
    const bool isWindingUp = event == eEffectEvent::Elite_Whirlwind_start;
    const auto effect = isWindingUp ? eEventName::Elite_Whirlwind_start : eEventName::Elite_Whirlwind_play;
    const float duration = isWindingUp ? kMaxWindUpTime : kNoTimeLimit;
    RemoveWhirlwindEffect();
    _currentEffectKey = Define::EffectManager().Spawn(effect, boss, duration);
    _curEffectEvent = event;
}

// Removes the whirlwind's visible effect.
void TitanBossAi::RemoveWhirlwindEffect() {
    if (_currentEffectKey != -1) Define::EffectManager().Despawn(_currentEffectKey, true);
    _currentEffectKey = -1;
    _curEffectEvent = eEffectEvent::None;
}

}  // namespace PVE
