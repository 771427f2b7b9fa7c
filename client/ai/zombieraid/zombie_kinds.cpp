#include "client/ai/zombieraid/zombie_kinds.h"

#include <algorithm>
#include <cmath>

#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/zombie_missiles.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/lobby/rooms/game_room.h"
#include "client/match/game_interwork.h"
#include "client/match/game_mode.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/trigger_volume.h"
#include "engine/animation/animator.h"
#include "engine/core/process_state.h"
#include "engine/navigation/nav_agent.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(ABRNormalZombie, AIZombieBase)
FIELDS(ABRHulkZombie, AIZombieBase)
FIELDS(ABRGhostZombie, AIZombieBase)
FIELDS(ABRHostZombie, AIZombieBase, Projectile)
FIELDS(ABREliteZombie, AIZombieBase, SpecialAttackRange, ShieldEffect, Missile, SpecialAttackTime,
       SpecialAttackDamage, SpinSpeed)
FIELDS(ABRRedZacoZombie, AIZombieBase)
FIELDS(ABRSamZacoZombie, AIZombieBase)
REGISTER_COMPONENT(ABRNormalZombie)
REGISTER_COMPONENT(ABRHulkZombie)
REGISTER_COMPONENT(ABRGhostZombie)
REGISTER_COMPONENT(ABRHostZombie)
REGISTER_COMPONENT(ABREliteZombie)
REGISTER_COMPONENT(ABRRedZacoZombie)
REGISTER_COMPONENT(ABRSamZacoZombie)

namespace {

constexpr glm::vec3 kUp{0, 1, 0};

// Everybody alive, the nearest first.
std::vector<AIZombieBase::Player> PlayersFrom(const glm::vec3& place) {
    const auto client = Define::QivClient();
    const auto* const mode = client ? client->GetGameMode() : nullptr;
    std::vector<AIZombieBase::Player> players;
    if (!mode) return players;
    for (const auto& [index, player] : mode->Get3rdPlayerDictionary())
        if (player && !player->IsDead) players.push_back(player);
    std::ranges::sort(players, {},
                      [&](const auto& player) { return glm::distance(player->GetPos(), place); });
    return players;
}

}  // namespace

// ---- the common kind ----

void ABRNormalZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = CanJump = true;
}

Coroutine ABRNormalZombie::Attack() { co_await Strike("Attack", _MyInfo.AttackNum); }

// ---- the one that charges ----

CoroutineHandle ABRHulkZombie::StartState(const std::string& state) {
    return state == "SpecialAttack" ? RunCoroutine(SpecialAttack()) : AIZombieBase::StartState(state);
}

void ABRHulkZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = Stun_resistance = true;
}

Coroutine ABRHulkZombie::Move() {
    _Agent->speed = _MyInfo.MoveSpeed;
    co_await AIZombieBase::Move();
}

Coroutine ABRHulkZombie::Attack() { co_await Strike("Attack00", 2); }

void ABRHulkZombie::OnChangeTarget() {
    if (Current_State_Name == "SpecialAttack") return;
    PlayHit = FindingTargetActive = false;
    SetState("SpecialAttack", true);
}

Coroutine ABRHulkZombie::SpecialAttack() {
    _Agent->SetEnabled(true);
    _Agent->speed = 2 * _MyInfo.MoveSpeed;
    ResumeMoving();
    while (const Player player = Target()) {
        const bool isThere = Chase(*player);
        if (!isOnOffmesh) SetAnimation(isThere ? "Attack" : "Run", 1);
        if (!isThere) {
            co_await Seconds(0.2);
            continue;
        }
        _Agent->acceleration = kBrakingAcceleration;
        _Agent->stopped = true;
        PlaySound(ZSoundType::Attack);
        co_await Seconds(2);
        break;
    }
    _Agent->speed = _MyInfo.MoveSpeed;
    FindingTargetActive = true;
    co_await NextFrame();
}

// ---- the one that strikes back ----

CoroutineHandle ABRGhostZombie::StartState(const std::string& state) {
    return state == "SpecialAttack" ? RunCoroutine(SpecialAttack()) : AIZombieBase::StartState(state);
}

void ABRGhostZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = Stun_resistance = true;
    MultiAttIdx = -1;
}

// It walks on when it has lost its prey.
Coroutine ABRGhostZombie::Move() {
    NextAnimTime = -1;
    if (!isOnOffmesh && CanMove) {
        Walk("Run", MoveAnimSpeed);
        co_await Seconds(0.2);
    }
    co_await NextFrame();
}

Coroutine ABRGhostZombie::Attack() {
    StopMoving();
    SetAnimation("Attack00", 1);
    PlaySound(ZSoundType::Attack);
    co_await Seconds(_MyInfo.AttackNum);
    ResumeMoving();
    co_await NextFrame();
}

void ABRGhostZombie::OnHit(int weaponType, int PlayerUID, eHitBoxType hitNode, int Damage, int RemainHP) {
    if (Current_State_Name != "Attack")
        return AIZombieBase::OnHit(weaponType, PlayerUID, hitNode, Damage, RemainHP);
    if (TargetIdx == -1) return;
    FindingTargetActive = false;
    MultiAttIdx = PlayerUID;
    SetState("SpecialAttack", false);
}

Coroutine ABRGhostZombie::SpecialAttack() {
    if (MultiAttIdx != -1) {
        StopMoving();
        LookTarget();
        SetAnimation("Attack", 1);
        PlaySound(ZSoundType::Attack);
        co_await Seconds(0.5);
        ResumeMoving();
        co_await Seconds(0.5);
    }
    FindingTargetActive = true;
    co_await NextFrame();
}

void ABRGhostZombie::LookTarget() {
    const Player player = FindPlayer(MultiAttIdx);
    if (player || MultiAttIdx == -1) AIZombieBase::LookTarget(player ? player->GetPos() : TargetPos);
}

void ABRGhostZombie::OnNormal() {
    _Agent->speed = _MyInfo.MoveSpeed;
    AIZombieBase::OnNormal();
}

void ABRGhostZombie::OnRage() {
    _Agent->speed = 2 * _MyInfo.MoveSpeed;
    AIZombieBase::OnRage();
}

// ---- the one that throws ----

void ABRHostZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = true;
}

Coroutine ABRHostZombie::Attack() {
    StopMoving();
    if (!Target()) co_return;
    SetAnimation("Attack", 1);
    PlaySound(ZSoundType::Attack);
    co_await Seconds(1);
    PlaySound(ZSoundType::Attack);
    Throw();
    co_await Seconds(_MyInfo.AttackNum);
    ResumeMoving();
    co_await NextFrame();
}

// One in full health throws at its target only; each tenth that it lacks, up to three, adds a player near it.
void ABRHostZombie::Throw() {
    constexpr float kFast = 40;
    const Player target = Target();
    if (!Projectile || !target) return;
    const int lost = 10 - static_cast<int>(std::ceil(10.0f * static_cast<float>(_MyInfo.CurHp) /
                                                     static_cast<float>(std::max(_MyInfo.MaxHp, 1))));
    std::vector<Player> targets{target};
    for (const Player& player : PlayersFrom(Owner().Global().position))
        if (player != target && DistanceTo(*player) < _MyInfo.AttackRange) targets.push_back(player);
    targets.resize(std::min(targets.size(), static_cast<std::size_t>(1 + std::clamp(lost, 0, 3))));
    for (const Player& player : targets) {
        const auto thrown = Copy(Projectile);
        thrown->SetActive(true);
        const auto flight = thrown->Get<ABRZombieProjectile>();
        if (!flight) return Destroy(thrown);
        const glm::vec3 from = GetShootPos(), way = player->GetEyePos() - 1.5f * kUp - from;
        // All clients see it fly; the room master's tells the server whom it has hit.
        flight->Init(from, way, kFast, {flight.Get(), [thrown] { Destroy(thrown); }},
                     GameRoom::IsMaster() ? _MyInfo.ZombieID : -1, Index());
    }
}

// ---- the elite ----

CoroutineHandle ABREliteZombie::StartState(const std::string& state) {
    if (SpecialAttackRange && state != "SpecialAttackDo") SpecialAttackRange->ResetCheck();
    if (state == "Die") DropShield();
    if (state == "SpecialAttack") return RunCoroutine(SpecialAttack());
    if (state == "SpecialAttackDo") return RunCoroutine(SpecialAttackDo());
    if (state == "MissileShootReady") return RunCoroutine(MissileShootReady());
    return AIZombieBase::StartState(state);
}

void ABREliteZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = false;
    iShooted = 0;
    DropShield();
    if (SpecialAttackRange)
        SpecialAttackRange->_Detector = {this, &ABREliteZombie::SpecialAttack_AddDamageToPlayer};
}

Coroutine ABREliteZombie::Attack() { co_await Strike("Attack", _MyInfo.AttackNum); }

void ABREliteZombie::SpecialAttack_AddDamageToPlayer(SceneObject& target) {
    const Player player = OwnerOf(target);
    if (player && CanBeHurt(*player))
        Game_Interwork::update_UPDATE_RAID_DAMAGE(Index(), SpecialAttackDamage, player->playerIndex);
}

void ABREliteZombie::OnChangeTarget() {
    if (Current_State_Name == "SpecialAttack") return;
    PlayHit = FindingTargetActive = false;
    SetState("SpecialAttack", true);
}

Coroutine ABREliteZombie::SpecialAttack() {
    _Agent->SetEnabled(true);
    _Agent->speed = _MyInfo.MoveSpeed;
    ResumeMoving();
    while (const Player player = Target()) {
        if (Chase(*player)) {
            _Agent->acceleration = kBrakingAcceleration;
            _Agent->stopped = true;
            SetAnimation("RotatingAttack", SpinSpeed);
            PlaySound(ZSoundType::Attack);
            SetState("SpecialAttackDo", true);
            co_return;
        }
        if (!isOnOffmesh) SetAnimation("Walk", 1);
        co_await Seconds(0.2);
    }
    FindingTargetActive = true;
    NextAnimTime = -1;
}

Coroutine ABREliteZombie::SpecialAttackDo() {
    _Agent->SetEnabled(true);
    _Agent->speed = _MyInfo.MoveSpeed;
    _Agent->stopped = CanMove = FindingTargetActive = false;
    const double end = World::current->clock.gameTime + SpecialAttackTime;
    for (Player player; World::current->clock.gameTime < end && (player = Target()); co_await Seconds(0.01)) {
        const bool isThere = Chase(*player);
        if (isThere) _Agent->acceleration = kBrakingAcceleration;
        _Agent->stopped = isThere;
        if (_Animator && !_Animator->CurrentState().Is("RotatingAttack"))
            SetAnimation("RotatingAttack", SpinSpeed);
    }
    ResumeMoving();
    FindingTargetActive = true;
    NextAnimTime = -1;
    SetState("Move", true);
}

void ABREliteZombie::OnHit(int weaponType, int PlayerUID, eHitBoxType hitNode, int Damage, int remain) {
    if (IsDead()) return;
    Stun_resistance = ShieldHP > 0;
    const int through = Damage - std::max(ShieldHP, 0);  // what the shield doesn't stop
    ShieldHP = std::max(ShieldHP - Damage, 0);
    if (!Stun_resistance || through > 0) {
        AIZombieBase::OnHit(weaponType, PlayerUID, hitNode, through, remain);
        DropShield();
    }
    if (_MyInfo.CurHp > 0 && iShooted < VolleysDue() && Current_State_Name != "MissileShootReady")
        SetState("MissileShootReady", true);
}

// One for each tenth of its health that it has lost.
int ABREliteZombie::VolleysDue() const {
    return 10 - static_cast<int>(std::ceil(10.0f * static_cast<float>(_MyInfo.CurHp) /
                                           static_cast<float>(std::max(_MyInfo.MaxHp, 1))));
}

Coroutine ABREliteZombie::MissileShootReady() {
    constexpr std::size_t kMissiles = 3;
    ++iShooted;
    Setshield();
    FindingTargetActive = false;
    StopMoving();
    std::vector<glm::vec3> targets;
    for (const Player& player : PlayersFrom(Owner().Global().position))
        if (targets.size() < kMissiles) targets.push_back(player->GetPos());
    SetAnimation("ReadyRocket", 1);
    co_await Seconds(3);
    SetAnimation("FireRocket", 1);
    for (const glm::vec3& target : targets) FireMissile(target);
    FindingTargetActive = true;
    NextAnimTime = -1;
    if (iShooted < VolleysDue()) co_return;  // the next one is due
    ResumeMoving();
    SetState("Move", false);
}

void ABREliteZombie::FireMissile(const glm::vec3& pos) {
    constexpr float kSeconds = 2;
    if (!Missile) return;
    const auto missile = Copy(Missile);
    missile->SetActive(true);
    const auto flight = missile->Get<EliteMissileScript>();
    if (!flight) return Destroy(missile);
    flight->DestroyCallback = {flight.Get(), [missile, zombie = Ref<ABREliteZombie>(this)] {
                                   if (zombie) zombie->DamageLocalPlayerNear(missile->Global().position);
                                   Destroy(missile);
                               }};
    const glm::vec3 start = GetShootPos();
    flight->SetCurvInfo(start, pos + MaxHight * kUp, start + MaxHight * kUp, pos, kSeconds);
}

void ABREliteZombie::Setshield() {
    if (_MyInfo.CurHp <= 0) return;
    if (ShieldEffect) ShieldEffect->SetActive(true);
    ShieldHP += _MyInfo.Shild;
    ShiledTimeCalcer.Stop();
    if (_MyInfo.ShiledTime > 0) ShiledTimeCalcer = RunCoroutine(ShiledCalc());
}

Coroutine ABREliteZombie::ShiledCalc() {
    co_await Seconds(_MyInfo.ShiledTime);
    DropShield();
}

void ABREliteZombie::DropShield() {
    ShieldHP = 0;
    ShiledTimeCalcer.Stop();
    if (ShieldEffect) ShieldEffect->SetActive(false);
}

// ---- the one that explodes ----

void ABRRedZacoZombie::AddState() {
    StartIndex = "Move";
    CanJump = true;
    Owner().SetLocalScale(glm::vec3(1));
    ExplosionPos.reset();
}

void ABRRedZacoZombie::OnRage() {
    constexpr float kThere = 0.2f;
    _Agent->speed = _MyInfo.MoveSpeed;
    if (ExplosionPos) {
        _Agent->speed = 3 * _MyInfo.MoveSpeed;
        SetTarget(*ExplosionPos);
        const bool isThere = glm::distance(Owner().Global().position, *ExplosionPos) < kThere ||
                             (_Agent->HasPath() && _Agent->RemainingDistance() < kThere);
        if (!isThere) return SetState("Move", false);
        if (_Agent->HasPath()) _Agent->acceleration = kBrakingAcceleration;
        SetState("Attack", Current_State_Name == "Move");
        return LookTarget();
    }
    const Player player = FindPlayer(TargetIdx);
    if (player && player->IsDead) {
        CurrentState = State::Normal;
        return;
    }
    if (player) {
        SetTarget(FloorOf(*player));
        if (!IsStuck()) {
            ExplosionPos = FloorOf(*player);
            return SetState("Move", false);
        }
    }
    TargetIdx = -1;
    GoToNearestPoint();
    CurrentState = State::Normal;
}

// It then waits for the server to say that it is dead.
Coroutine ABRRedZacoZombie::Attack() {
    MindUpdator.Stop();
    SetAnimation("Attack_Red", 1);
    PlaySound(ZSoundType::Attack);
    Game_Interwork::update_UPDATE_MONSTER_SUICIDE(Index());
    co_await Seconds(2);
    SetState("Idle", true);
}

Coroutine ABRRedZacoZombie::Die() {
    const glm::vec3 place = Owner().Global().position;
    Define::EffectManager().Spawn(eEventName::C4Explosion, place, {1, 0, 0, 0}, 1);
    PlaySound(ZSoundType::Die);
    DamageLocalPlayerNear(place);
    co_await AIZombieBase::Die();
}

// ---- those that come in threes ----

std::map<int, ABRSamZacoZombie::Group>& ABRSamZacoZombie::Groups() {
    struct All {
        std::map<int, Group> groups;
    };
    return ProcessState::Of<All>().groups;
}

void ABRSamZacoZombie::SetLeader(int idx) {
    const auto group = Groups().find(idx);
    if (group == Groups().end()) return;
    const auto isTaken = [&](int side) {
        return std::ranges::any_of(
            group->second, [side](const auto& member) { return member && member->LeftRight == side; });
    };
    if (LeftRight == 0 || isTaken(LeftRight)) LeftRight = isTaken(1) ? 2 : 1;
    group->second.push_back(this);
    IsLeader = false;
    MasterIDX = idx;
}

void ABRSamZacoZombie::StartGroup() {
    IsLeader = true;
    LeftRight = 0;
    MasterIDX = Index();
    Groups()[MasterIDX].clear();
}

// A leader's group goes on under the first member that is alive.
void ABRSamZacoZombie::LeaveGroup() {
    const int group = std::exchange(MasterIDX, -1);
    LeftRight = 0;
    const auto found = Groups().find(group);
    if (found == Groups().end()) return;
    if (!std::exchange(IsLeader, false)) {
        std::erase(found->second, this);
        return;
    }
    const Group members = std::move(found->second);
    Groups().erase(found);
    Ref<ABRSamZacoZombie> next;
    for (const auto& member : members) {
        if (!member || member->IsDead()) continue;
        if (next) {
            member->SetLeader(next->Index());
            continue;
        }
        next = member;
        next->StartGroup();
        next->SendServerMessage = true;
    }
}

void ABRSamZacoZombie::AddState() {
    StartIndex = "Move";
    isHaveRun = CanJump = true;
}

void ABRSamZacoZombie::OnInit() {
    AIZombieBase::OnInit();
    if (Leader()) SendServerMessage = false;
    IsRageMode = false;
}

glm::vec3 ABRSamZacoZombie::GetShootPos() const { return Owner().Global().position + 2.0f * kUp; }

Ref<AIZombieBase> ABRSamZacoZombie::Leader() const {
    const auto manager = IsLeader ? nullptr : AIManager::Instance();
    return manager ? manager->GetZombieByUID(MasterIDX) : nullptr;
}

// A member stays at its leader's side until its prey is near.
void ABRSamZacoZombie::OnAlert() {
    const Player player = Leader() ? Target() : nullptr;
    if (!player) return AIZombieBase::OnAlert();
    if (DistanceTo(*player) < _MyInfo.AttackRange && !isOnOffmesh) CurrentState = State::Rage;
}

void ABRSamZacoZombie::KeepFormation() {
    constexpr float kBeside = 3;
    if (const auto leader = Leader()) {
        const glm::vec3 middle = leader->Owner().Global().position;
        const glm::vec3 side = middle + glm::vec3(0, 0, LeftRight == 1 ? -kBeside : kBeside);
        _Agent->SetEnabled(true);
        const bool leadsThere = IsOnGround() && _Agent->PathTo(side).status == NavPath::Complete;
        SetTarget(leadsThere ? side : middle);
    }
    const auto group = IsLeader ? Groups().find(MasterIDX) : Groups().end();
    if (group == Groups().end()) return;
    for (const auto& member : Group(group->second)) {
        if (!member) continue;
        member->TargetIdx = TargetIdx;
        member->SetState("Move", false);
    }
}

Coroutine ABRSamZacoZombie::Move() {
    if (!isOnOffmesh) KeepFormation();
    co_await AIZombieBase::Move();
}

Coroutine ABRSamZacoZombie::Attack() {
    StopMoving();
    const Player player = Target();
    if (!player) co_return;
    const auto group = Groups().find(MasterIDX);
    const auto members = group == Groups().end() ? Group() : group->second;
    if (IsLeader)
        for (const auto& member : members) {
            if (!member || member->DistanceTo(*player) >= _MyInfo.AttackRange) continue;
            member->TargetIdx = TargetIdx;
            member->SetState("Attack", false);
        }
    SetAnimation("Attack", 1);
    PlaySound(ZSoundType::Attack);
    const float missing = group == Groups().end() ? 0 : 2 - static_cast<float>(members.size());
    co_await Seconds(_MyInfo.AttackNum + missing);
    ResumeMoving();
    co_await NextFrame();
}

Coroutine ABRSamZacoZombie::Die() {
    LeaveGroup();
    co_await AIZombieBase::Die();
}

void ABRSamZacoZombie::OnDie() {
    LeaveGroup();
    AIZombieBase::OnDie();
}
