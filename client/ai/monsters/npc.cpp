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

constexpr glm::vec3 kFarBelow{0, -1000, 0};  // where models wait
constexpr float kTall = 1.9f;                // a figure of size 1

float Arc(float part) { return 4 * part * (1 - part); }  // of a throw's height, by the part of its way

template <class T>
Owned<NPC> MakeOne() {
    return Owned<NPC>(new T);
}

bool IsLocal(int playerIndex) {
    const auto client = Define::QivClient();
    const auto* player = client ? client->GetGamePlayer() : nullptr;
    const auto mine = player ? player->GetMy3rdPlayer() : nullptr;
    return mine && mine->playerIndex == playerIndex;
}

}  // namespace

Owned<NPC> NPC::Make(std::string_view scriptName) {
    static constexpr std::pair<std::string_view, Owned<NPC> (*)()> kKinds[] = {
        {"NormalZombieSyncObject", &MakeOne<NormalZombieSyncObject>},
        {"ScoutZombieSyncObject", &MakeOne<ScoutZombieSyncObject>},
        {"AssaultZombieSyncObject", &MakeOne<AssaultZombieSyncObject>},
        {"TitanBossAi", &MakeOne<TitanBossAi>},
    };
    for (const auto& [name, make] : kKinds)
        if (name == scriptName) return make();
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
    if (const auto* row = table ? table->GetItem(_id) : nullptr) {
        _monsterData = row;
        if (_fullHp <= 0) _fullHp = row->HP;
        _hp = _fullHp;
    }
}

void NPC::Update(const PlayerList& playerList, float dt) {
    if (_curState && _navMeshAgent) _curState->Update(playerList);
    MoveModelToAgent(dt);
}

// ---- on the ground ----

glm::vec3 NPC::GetPos() const { return _navMeshAgent ? _navMeshAgent->NextPosition() : _pos; }

void NPC::LinkModelToAgent(const Ref<NavAgent>& agent) {
    _navMeshAgent = agent;
    agent->acceleration = static_cast<float>(_monsterData->Acceleration);
    agent->speed = static_cast<float>(_monsterData->MoveSpeed);
    agent->stoppingDistance = StoppingDistance();
    agent->stopped = false;
    agent->cornerClearance = std::max(BodyRadius() - agent->radius, 0.0f);
    SceneObject& object = agent->Owner();
    object.SetGlobal({_pos, FromEuler(_rot)});
    object.SetActive(true);
    agent->SetEnabled(true);
    agent->Warp(_pos);
    _modelOffset = {0, 0, 0};
    _leapLength = _attackHopHeight = _up = 0;
    _isInAir = false;
    Define::SoundMgr().PlaySound(_monsterData->SpawnSound, _pos);
    if (!_modelObj) return;
    _modelObj->Owner().SetParent(&object, false);
    _modelObj->Owner().SetLocal({});
    _modelObj->Owner().SetActive(true);
    _modelObj->PlayAirAnimation("");
    _modelObj->SetOpacity(1);
    SetEyesGlowing(true);
    PlaySpawnRise();
}

void NPC::SetEyesGlowing(bool areOpen) {
    if (const auto eyes = _modelObj ? _modelObj->Owner().Find("eyes") : nullptr) eyes->SetActive(areOpen);
}

// Out of the ground.
void NPC::PlaySpawnRise() {
    SceneObject& model = _modelObj->Owner();
    const auto known = model.Get<PositionTween>();
    const auto way = known ? known : model.Add<PositionTween>();
    way->from = {0, -kTall * ModelScale(), 0};
    way->duration = 0.8f;
    way->Restart();
}

void NPC::UnLinkModelToAgent() {
    _navMeshAgent = nullptr;
    if (!_modelObj) return;
    _modelObj->Owner().SetParent(nullptr);
    _modelObj->Owner().SetLocal({kFarBelow});
    _modelObj->Owner().SetActive(false);  // or the hit boxes of all that wait there would meet
}

void NPC::WarpAgent(const glm::vec3& place) {
    const SceneObject& object = _navMeshAgent->Owner();
    const glm::vec3 seen = object.Global().position + _modelOffset;
    _navMeshAgent->Warp(place);
    _modelOffset = seen - object.Global().position;
}

void NPC::Leap(const glm::vec3& place) {
    const glm::vec3 way = place - GetPos();
    _navMeshAgent->Owner().SetRotation(RotationFacing({way.x, 0, way.z}));
    Define::SoundMgr().PlaySound(_monsterData->JumpSound, GetPos());
    WarpAgent(place);
    _leapLength = glm::length(_modelOffset);
    _leapHeight = 3 + 0.4f * std::abs(_modelOffset.y);  // over the edge, not through it
}

void NPC::MoveBy(const glm::vec3& way) {
    const glm::vec3 place = _navMeshAgent->NextPosition();
    _navMeshAgent->Owner().SetPosition(MoveAlongGround(place, place + way));
}

// It only hurries or slows down: unless it leaps, nobody sees it fly, or walk backwards. The dead lie where
// they fell.
void NPC::MoveModelToAgent(float dt) {
    constexpr float kHaste = 0.8f;  // of its speed
    constexpr float kFlies = 12, kFalls = 30;
    const float left = glm::length(_modelOffset);
    if (!_modelObj || !_navMeshAgent || (left == 0 && _attackHopHeight == 0 && _up == 0)) return;
    float up = _attackHopHeight * Arc(_modelObj->AnimationProgress());
    if (left > 0 && (IsLeaping() || !_isDead)) {
        const float step = (IsLeaping() ? kFlies : kHaste * static_cast<float>(_monsterData->MoveSpeed)) * dt;
        const float part = std::max(1 - step / left, 0.0f);
        _modelOffset *= part;
        if (IsLeaping()) up = _leapHeight * Arc(std::min(left * part / _leapLength, 1.0f));
        if (part == 0) _leapLength = 0;
    }
    _up = std::max({up, _up - kFalls * dt, 0.0f});
    UpdateAirAnimation();
    _modelObj->Owner().SetPosition(_navMeshAgent->Owner().Global().position + _modelOffset +
                                   glm::vec3(0, _up, 0));
}

void NPC::UpdateAirAnimation() {
    constexpr float kHops = 0.4f;  // less is a stretch
    const bool isInAir = IsLeaping() || _up > kHops;
    _modelObj->PlayAirAnimation(!isInAir || _isDead ? "" : IsLeaping() ? "Leap" : "Hop");
    if (std::exchange(_isInAir, isInAir) && !isInAir) Define::SoundMgr().PlaySound("monster_lands", GetPos());
}

void NPC::SetEnalbeNaveMeshAgent(bool isEnable) {
    if (_navMeshAgent) _navMeshAgent->SetEnabled(isEnable);
}

float NPC::ModelScale() const {
    const auto body = _modelObj ? _modelObj->_Animator : nullptr;
    return body ? body->Owner().Local().scale.x : 1;
}
float NPC::BodyRadius() const {
    constexpr float kShoulder = 0.55f;  // of a figure of size 1
    return kShoulder * ModelScale();
}

float NPC::DistanceToKeep() const { return 0.94f * _monsterData->StrikeRange(); }
float NPC::StoppingDistance() const { return 2 * _navMeshAgent->radius; }

// ---- what all kinds share ----

template <class Search, class Move, class Attack, class Idle>
void NormalZombieSyncObject::SetStates() {
    _stateList = {{eAiState::idle, std::make_shared<Idle>()},
                  {eAiState::search, std::make_shared<Search>()},
                  {eAiState::move, std::make_shared<Move>()},
                  {eAiState::attack, std::make_shared<Attack>()},
                  {eAiState::dead, std::make_shared<DeadZomebieState>()}};
}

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
    SetStates<SearchZomebieState, MoveZomebieState, AttackZomebieState, IdleZombieState>();
    if (_monsterData && !_monsterData->WalkAni.empty()) _zombieAniname[kWalk] = _monsterData->WalkAni;
    ModelResourceLoad();
}

void NormalZombieSyncObject::ModelResourceLoad() {
    if (!_monsterData) return QivLog::LogError("data is null");
    const auto model = Define::QivGVModelFactory().CreateAndGetZombie(_monsterData->BundleName);
    if (!model) return QivLog::LogError("model is null");
    model->SetActive(true);
    _modelObj = model->FindInDescendants<DisplayAttribute>();
    if (!_modelObj) return;
    _modelObj->Init();
    _modelObj->InitHitBox(_uid);
    _modelObj->SetAniEvent(_OnModelEvent);
    _modelObj->Owner().SetActive(false);  // until it is met
}

void NormalZombieSyncObject::ChangeState(eAiState aiState, const Sync& sync) {
    const auto next = std::ranges::find(_stateList, aiState, &ZombieStateInfo::stateFlag);
    if (next == _stateList.end()) return;
    if (_curState) _curState->Exit();
    _curState = next->state;
    _curState->Enter(*this, sync);
}

void NormalZombieSyncObject::SyncFrameState(eSyncFrameEvent event, const Sync& sync) {
    if (_isDead) return;
    if (event == eSyncFrameEvent::move && !_curState->HandleMove(static_cast<const SyncMove&>(*sync)))
        ChangeState(eAiState::move, sync);
    if (event == eSyncFrameEvent::attack) ChangeState(eAiState::attack, sync);
    if (event == eSyncFrameEvent::dead) ChangeState(eAiState::dead, sync);
}

void NormalZombieSyncObject::SetState(const Sync& sync) {
    const auto* change = dynamic_cast<const SyncState*>(sync.get());
    if (change &&
        (change->_state == MonsterAction::kStrike || change->_state == MonsterAction::kStrikeInPassing))
        QueueAttack();
}

void NormalZombieSyncObject::QueueAttack() {
    auto& manager = Manager::Instance();
    manager.AddSyncInfo(std::make_shared<SyncAttack>(_uid, manager._gameFrame, targetIndex));
}

void NormalZombieSyncObject::Play(int ani, float speed) {
    if (_modelObj) _modelObj->PlayAnimation(_zombieAniname[ani], speed);
}
bool NormalZombieSyncObject::IsPlaying(int ani) const {
    return _modelObj && _modelObj->IsPlayAnimationClip(_zombieAniname[ani]);
}

void NormalZombieSyncObject::MoveStart() {
    _navMeshAgent->stopped = false;
    Play(kWalk);
}

void NormalZombieSyncObject::Attack() {
    Define::SoundMgr().PlaySound(_monsterData->AttackSound, GetPos());
    Play(kAttack);
}

void NormalZombieSyncObject::Dead() {
    Define::SoundMgr().PlaySound(_monsterData->DieSound, GetPos());
    Play(kDeath);
    SetEyesGlowing(false);  // or one shoots on
    if (_modelObj) _modelObj->Release();
    _isDead = true;
}

void NormalZombieSyncObject::Destroy() { Manager::Instance().DeactiveNPC(_uid); }

// ---- being hit ----

void NormalZombieSyncObject::Hit(int index, int /*damage*/, const std::vector<std::uint8_t>& hitList) {
    const auto sounds = DataUtil::StringToList(_monsterData->HitSound);
    if (!sounds.empty())
        Define::SoundMgr().PlaySound(sounds[Random::Instance().NextInt(0, static_cast<int>(sounds.size()))],
                                     GetPos());
    Player* const player = Manager::Instance().GetPlayer(index);
    if (!player) return;
    attacker = index;
    player->_unseenUntil = 0;
    if (IsLocal(index)) return;  // one's own shots have drawn blood already
    for (const std::uint8_t hit : hitList) SpawnBloodEffect(player->GetPos(), static_cast<eHitBoxType>(hit));
}

void NormalZombieSyncObject::SpawnBloodEffect(const glm::vec3& attackPos, eHitBoxType hitBox) {
    if (!_modelObj) return;
    const auto box = _modelObj->GetHitBox(hitBox);
    const glm::vec3 hitPos = (box ? box->Owner() : _modelObj->Owner()).Global().position;
    SpawnBlood(hitPos, hitPos - attackPos, hitBox == eHitBoxType::Body);
}
void NormalZombieSyncObject::SpawnBloodEffect(const glm::vec3& attackPos, const glm::vec3& hitPos) {
    SpawnBlood(hitPos, hitPos - attackPos, false);
}

// On what stands behind it, else on the ground.
void NormalZombieSyncObject::SpawnBlood(const glm::vec3& hitPos, const glm::vec3& dir, bool isBody) {
    constexpr float kReach = 4.5f;
    Define::EffectManager().Spawn(eEventName::Zombie_BloodImpact, hitPos, RotationFacing(dir), 3);
    if (SpawnBloodDecal(hitPos, dir, kReach)) return;
    const glm::vec3 aside =
        Normalised(dir) * (isBody ? -1.0f : 1.0f) * Random::Instance().NextFloat(0.1f, 0.7f);
    SpawnBloodDecal(hitPos, glm::vec3(0, -1, 0) + aside, kReach);
}

bool NormalZombieSyncObject::SpawnBloodDecal(const glm::vec3& hitPos, const glm::vec3& dir, float dist) {
    const engine::Hit wall = CastRay(hitPos, dir, dist, World::current->layers.Mask({"WorldModel"}));
    if (!wall) return false;
    Random& random = Random::Instance();
    Define::EffectManager().Spawn(
        random.NextInt(0, 2) ? eEventName::Zombie_BloodMark1 : eEventName::Zombie_BloodMark2,
        wall.point + wall.normal * 0.01f,
        RotationFacing(wall.normal) * AxisAngle({0, 0, 1}, random.NextFloat(0, 360)), 8,
        glm::vec3(random.NextFloat(1, 2.5f)));
    return true;
}

// ---- scouts ----

void ScoutZombieSyncObject::Init() {
    NormalZombieSyncObject::Init();
    SetStates<RamdomMoveState, MoveScoutZomebieState, AttackZomebieState, IdleScoutZombieState>();
}

void ScoutZombieSyncObject::Hit(int index, int damage, const std::vector<std::uint8_t>& hitList) {
    NormalZombieSyncObject::Hit(index, damage, hitList);
    targetIndex = index;
}

// ---- assault ----

void AssaultZombieSyncObject::Init() {
    NormalZombieSyncObject::Init();
    SetStates<SearchAssaultZomebieState, MoveAssaultZomebieState, AttackAssaultZomebieState,
              IdleScoutZombieState>();
    _damageMeter = {{0, 0}, {1, 0}, {2, 0}, {3, 0}};
    _damageStack.clear();
    const int step = std::clamp(_fullHp / 5, 1, 3000);  // the weak look around, too, before they fall
    for (int i = 1; i <= 30; ++i) _damageStack.push_back(i * step);
    _totalDamage = _curStep = 0;
}

void AssaultZombieSyncObject::Hit(int index, int damage, const std::vector<std::uint8_t>& hitList) {
    NormalZombieSyncObject::Hit(index, damage, hitList);
    const auto dealt = _damageMeter.find(index);
    if (dealt == _damageMeter.end() || !Manager::Instance().GetPlayer(index)) return;
    dealt->second += damage;
    _totalDamage += damage;
}

int AssaultZombieSyncObject::GetTopDamagePlayer() const {
    int top = -1, most = 0;
    for (const auto& [player, damage] : _damageMeter)
        if (damage > most) top = player, most = damage;
    return top;
}

bool AssaultZombieSyncObject::UpdateStep() {
    const auto passed = std::ranges::lower_bound(_damageStack, _totalDamage) - _damageStack.begin();
    const int step = std::max(static_cast<int>(passed) - 1, 0);
    return std::exchange(_curStep, step) != step;
}

// ---- the boss ----

void TitanBossAi::Init() {
    AssaultZombieSyncObject::Init();
    SetStates<TitanSearchState, TitanMoveState, AttackZomebieState, IdleScoutZombieState>();
    _zombieAniname[kWalk] = "Walk1";
    _damageStack = {60, 40};
    _movingAttackRatio = {20, 40, 80};
    _bossState = eBossState::normal;
    _OnModelEvent = [this](DisplayAttribute& model, eEffectEvent type) { PlayEffectEvnet(model, type); };
    if (_modelObj) _modelObj->SetAniEvent(_OnModelEvent);
}

void TitanBossAi::SyncFrameState(eSyncFrameEvent event, const Sync& sync) {
    if (event == eSyncFrameEvent::attack && _bossState == eBossState::moveingAttack) return;
    AssaultZombieSyncObject::SyncFrameState(event, sync);
}

void TitanBossAi::SetState(const Sync& sync) {
    const auto* change = dynamic_cast<const SyncState*>(sync.get());
    if (!change) return;
    if (change->_state == MonsterAction::kStrike) return QueueAttack();
    SyncMonsterState(change->_state);
}

void TitanBossAi::SyncMonsterState(std::int16_t state) {
    const auto next = static_cast<eBossState>(state);
    if (_bossState == eBossState::moveingAttack && next == eBossState::normal) {
        EndWhirlwind();
        Play(movingEnd);
    }
    _bossState = next;
}

void TitanBossAi::Dead() {
    AssaultZombieSyncObject::Dead();
    EndWhirlwind();
}

// It whirls a little nearer, or one step back saved him from all of it.
float TitanBossAi::DistanceToKeep() const {
    return (_bossState == eBossState::moveingAttack ? 0.9f : 1) * AssaultZombieSyncObject::DistanceToKeep();
}

void TitanBossAi::MoveStart() {
    if (_bossState != eBossState::moveingAttack) return AssaultZombieSyncObject::MoveStart();
    if (!IsPlaying(movingAttack)) Play(movingStart, 2);  // which leads on to it
}

void TitanBossAi::Hit(int index, int damage, const std::vector<std::uint8_t>& hitList) {
    AssaultZombieSyncObject::Hit(index, damage, hitList);
    UpdateStep();
}

bool TitanBossAi::UpdateStep() {
    const double percent = RoundHalfToEven(_hp * 100.0 / std::max(_fullHp, 1) * 100) / 100;
    _curStep = 0;
    for (std::size_t step = 0; step < _damageStack.size(); ++step)
        if (_damageStack[step] < percent) _curStep = static_cast<int>(step);
    return false;
}

bool TitanBossAi::IsMovingAttack() const {
    return Random::Instance().NextInt(0, 100) < _movingAttackRatio[_curStep];
}

// The clips say when the wind rises, blows and ends.
void TitanBossAi::PlayEffectEvnet(DisplayAttribute& model, eEffectEvent type) {
    const Ref<SceneObject> body = &model._Animator->Owner();
    const auto blow = [&](eEventName effect, float seconds) {
        EndWhirlwind();
        _currentEffectKey = Define::EffectManager().Spawn(effect, body, seconds);
        _curEffectEvent = type;
    };
    if (type == eEffectEvent::Elite_Whirlwind_start) {
        blow(eEventName::Elite_Whirlwind_start, 999);
        Define::SoundMgr().PlaySound("bossskill_ready", body, true);
    } else if (type == eEffectEvent::Elite_Whirlwind_play) {
        if (_curEffectEvent != type) blow(eEventName::Elite_Whirlwind_play, -1);
    } else if (type == eEffectEvent::Elite_Whirlwind_stop) {
        EndWhirlwind();
    }
}

void TitanBossAi::EndWhirlwind() {
    if (_currentEffectKey != -1) Define::EffectManager().Despawn(_currentEffectKey, true);
    _currentEffectKey = -1;
    _curEffectEvent = eEffectEvent::None;
}

}  // namespace PVE
