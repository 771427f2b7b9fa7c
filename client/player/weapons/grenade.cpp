#include "client/player/weapons/grenade.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/blast.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/breakables.h"
#include "client/world/models/qiv_gv_grenade_object.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_model_object.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

REGISTER_COMPONENT(Grenade)

namespace {

constexpr glm::vec3 kDown{0, -1, 0};
constexpr const char* kGrenadeExplosionSound = "sound_exp_drum";

GameMode& Mode() { return *Define::QivClient()->GetGameMode(); }

// Waits in real time, because a fuse burns on when the game runs in slow motion.
Coroutine WaitRealSeconds(double seconds) {
    const double end = World::current->clock.realTime + seconds;
    while (World::current->clock.realTime < end) co_await NextFrame();
}

}  // namespace

void Grenade::Throw(int throwerIndex, int weaponItemID, const glm::vec3& pos, const glm::vec3& force) {
    constexpr float kFuseSeconds = 3;
    if (WeaponButeManager::GetWeaponInfo(weaponItemID))
        engine::Create("grenade")->Add<Grenade>()->Create(throwerIndex, weaponItemID, pos, force,
                                                          kFuseSeconds);
}

// Gives the grenade a model from the pool, throws it and starts its effect. `fuseSeconds` is the time until
// an explosive grenade goes off.
void Grenade::Create(int throwerIndex, int itemID, const glm::vec3& pos, const glm::vec3& force,
                     float fuseSeconds) {
    m_nThrowIndex = throwerIndex;
    weaponItemID = itemID;
    _WeaponInfo = WeaponButeManager::GetWeaponInfo(itemID);
    _ModelObj = Define::QivGVModelFactory().GetWeaponObject(*_WeaponInfo);
    if (!_ModelObj) return Destroy(&Owner());
    ThrowModel(pos, force);
    StartEffect(fuseSeconds);
}

// Lets the model fly from the thrower's hand, without colliding with the thrower.
void Grenade::ThrowModel(const glm::vec3& start, const glm::vec3& force) {
    PrepareModel(_ModelObj->Owner());
    _flight->Throw(start, force);
    Define::SoundMgr().PlaySound("throw_grenade", start);
    Mode().IgnoreOwnsHitBoxes(m_nThrowIndex, _flight->GetCollider());
}

// Lets the model fly freely. Models come from the pool of weapons, so this one may have been in a character's
// hand before.
void Grenade::PrepareModel(SceneObject& model) {
    model.SetParent({});
    model.SetActive(true);
    model.layer = World::current->layers.IndexOf("Default");
    _flight = model.Get<QivGVGrenadeObject>();
    if (!_flight) _flight = model.Add<QivGVGrenadeObject>();
}

// Starts what this kind of grenade does: it explodes when its fuse has burnt down, or releases smoke or
// blinds players after landing.
void Grenade::StartEffect(float fuseSeconds) {
    const auto grenadeType = _WeaponInfo->grenadeType;
    if (grenadeType == GRENADE_TYPE_EXPLOSION) RunCoroutine(Boom(fuseSeconds));
    if (grenadeType == GRENADE_TYPE_SMOKE) RunCoroutine(SmokeThrow());
    if (grenadeType == GRENADE_TYPE_FLASH_BANG) RunCoroutine(FlashBang());
}

glm::vec3 Grenade::GetPosition() const { return _ModelObj->Owner().WorldPose().position; }

void Grenade::End() { Destroy(&Owner()); }

void Grenade::OnDestroyed() {
    if (!_ModelObj) return;
    if (_flight) _flight->SetActiveThrow(false);
    if (_WeaponInfo) Define::QivGVModelFactory().RemoveWeapon(_WeaponInfo->_GVWeaponModel, _ModelObj);
}

// ---- explosion ----

// Explodes when the fuse has burnt down.
Coroutine Grenade::Boom(float fuseSeconds) {
    RunCoroutine(WarnLocalPlayer());
    co_await WaitRealSeconds(fuseSeconds);
    const glm::vec3 position = GetPosition();
    Define::EffectManager().Spawn(eEventName::GrenadeExplosion, position, {1, 0, 0, 0}, 1);
    Define::SoundMgr().PlaySound(kGrenadeExplosionSound, position);
    const auto player = Mode().GetGamePlayer();
    const bool isThrowerLocal = player && player->IsPlayer(m_nThrowIndex);
    if (isThrowerLocal) CheckBoom(position);  // finds out who was hit
    ShakeCamera(position);
    End();
}

// Shakes the local player's camera if the explosion is near him.
void Grenade::ShakeCamera(const glm::vec3& position) const {
    constexpr float kSquaredReach = 1000;
    const auto player = Mode().GetGamePlayer();
    const auto localPlayer = player ? player->GetMy3rdPlayer() : nullptr;
    if (!localPlayer) return;
    const glm::vec3 offset = localPlayer->GetPos() - position;
    if (glm::dot(offset, offset) >= kSquaredReach) return;
    GameCameraManager::Instance().ShakeGameCamera(
        {0.1f, -0.1f, 0.05f, 0, -0.05f, -0.1f, 0.05f, 0, -0.05f, 0.1f},
        {-0.1f, 0.05f, 0, -0.05f, 0.1f, -0.05f, 0.1f, -0.1f, 0.05f, 0}, 0.05f);
}

// The local player's character calls out a warning as soon as an enemy's grenade could hit him. There is none
// for the grenades of his own team, because the thrower announces those.
Coroutine Grenade::WarnLocalPlayer() {
    constexpr double kCheckInterval = 0.2;  // seconds
    for (;;) {
        co_await Seconds(kCheckInterval);
        const auto player = Mode().GetGamePlayer();
        const auto localPlayer = player ? player->GetMy3rdPlayer() : nullptr;
        const auto thrower = Mode().Get3rdPlayer(m_nThrowIndex);
        if (!localPlayer || !thrower || thrower == localPlayer || Mode().IsSameTeam(*localPlayer, *thrower))
            co_return;
        if (IsInDanger(*localPlayer)) co_return localPlayer->PlayGrenadeWarning();
    }
}

// Whether a living player is in the grenade's range, and no cover protects him.
bool Grenade::IsInDanger(const Game3rdPlayer& player) const {
    const glm::vec3 position = GetPosition();
    const bool isInRange = glm::distance(position, player.GetEyePos()) <= _WeaponInfo->fRange;
    return !player.IsDead && isInRange && CanHitGrenade(position, player);
}

// Finds out what the explosion has hit. Only the thrower's client calls this, so that the server hears of
// each hit once.
void Grenade::CheckBoom(const glm::vec3& position) {
    QivBreakableObject::ApplyExplosion(*_WeaponInfo, position);
    if (Mode().HasMonsters())
        HitMonsters(position);  // instead of players
    else
        HitPlayers(position);
}

namespace {

// Shows the player that he has hit somebody. The server tells later who was killed.
void ShowHitMarker() {
    constexpr bool kIsKill = false;
    MatchEvents::Instance().hitConfirmed(kIsKill);
}

}  // namespace

void Grenade::HitMonsters(const glm::vec3& position) {
    const auto hitMonsters = Mode().CheckAIBomb(m_nThrowIndex, *_WeaponInfo, position);
    if (!hitMonsters.empty()) ShowHitMarker();
}

// Whether the explosion hurts this player: he is near enough, and no cover is in between.
bool Grenade::IsHitByBlast(const Game3rdPlayer& player, const glm::vec3& position) const {
    const float distance = glm::distance(position, player.GetEyePos());
    const bool isInRange = distance <= _WeaponInfo->fRange && DealsBlastDamage(*_WeaponInfo, distance);
    return isInRange && CanHitGrenade(position, player);
}

// Tells the server which players the explosion has hit. The server decides about the damage.
void Grenade::HitPlayers(const glm::vec3& position) {
    const auto players = Mode().Get3rdPlayerDictionary();
    for (const auto& [index, player] : players) {
        const bool isAlive = player && !player->IsDead && player->isParticipate;  // has spawned in this round
        if (!isAlive) continue;
        if (!IsHitByBlast(*player, position)) continue;
        ShowHitMarker();
        Mode().SendHitGrenade(m_nThrowIndex, position, weaponItemID, index);
    }
}

// Whether the explosion at this position reaches the player's head or chest.
bool Grenade::CanHitGrenade(const glm::vec3& position, const Game3rdPlayer& player) {
    const LayerMask obstacles = World::current->layers.Mask({"WorldModel", "Default"});
    const bool isCrouching = player.PoseState == CharPoseState::Pose_Sit;
    return std::ranges::any_of(QivData::DamageRules::HeadAndChestHeights(isCrouching), [&](float height) {
        const glm::vec3 direction = player.GetPos() + glm::vec3(0, height, 0) - position;
        return !BlocksBlast(CastRay(position, direction, glm::length(direction), obstacles));
    });
}

// ---- smoke and flash ----

// Waits until the grenade is close above the ground, and at least kShortestFlight, so that it doesn't go off
// in the thrower's hand.
Coroutine Grenade::WaitUntilLanded() {
    constexpr double kShortestFlight = 1.8;  // seconds
    constexpr float kHeightAboveGround = 0.5f, kLowestPoint = -50;
    const LayerMask ground = World::current->layers.Mask({"WorldModel", "Character_Collider"});
    co_await WaitRealSeconds(kShortestFlight);
    while (!CastRay(GetPosition(), kDown, kHeightAboveGround, ground)) {
        if (GetPosition().y < kLowestPoint) End();  // the grenade has fallen off the map
        co_await NextFrame();
    }
}

// Fills the surroundings with smoke after landing.
Coroutine Grenade::SmokeThrow() {
    constexpr float kDuration = 27;  // seconds
    co_await WaitUntilLanded();
    const glm::vec3 position = GetPosition();
    Define::EffectManager().Spawn(eEventName::Smoke, position, {1, 0, 0, 0}, kDuration);
    Define::SoundMgr().PlaySound("grenade_smokes", position);
    End();
}

namespace {

constexpr float kShortestBlindness = 1;  // seconds

// How long a flash blinds a player who looks at it: the nearer, the longer.
float SecondsBlindedBy(float squaredDistance, float squaredRange) {
    if (squaredDistance > squaredRange) return 0;
    if (squaredDistance > squaredRange * 0.8f) return kShortestBlindness;  // beyond 89 % of the range
    if (squaredDistance > squaredRange * 0.6f) return 3.4f;                // beyond 77 %
    if (squaredDistance > squaredRange * 0.4f) return 5.1f;                // beyond 63 %
    if (squaredDistance > squaredRange * 0.2f) return 6.8f;                // beyond 45 %
    return 8.5f;
}

}  // namespace

// A player who looks away is blinded half as long.
float Grenade::GetBlindSeconds(float squaredDistance, float range, bool looksAtFlash) {
    const float seconds = SecondsBlindedBy(squaredDistance, range * range);
    if (looksAtFlash || seconds == 0) return seconds;
    return std::max(seconds / 2, kShortestBlindness);
}

// Explodes after landing, and blinds the local player unless something covers him.
Coroutine Grenade::FlashBang() {
    constexpr float kExplosionSeconds = 3;
    constexpr glm::quat kNoRotation{1, 0, 0, 0};
    constexpr double kSecondsUntilBlind = 0.02;  // shows the explosion for a moment before the white screen
    co_await WaitUntilLanded();
    const glm::vec3 position = GetPosition();
    const float blindSeconds = LocalPlayerBlindSeconds(position);
    Define::EffectManager().Spawn(eEventName::FlashBangExplosion, position, kNoRotation, kExplosionSeconds);
    Define::SoundMgr().PlaySound(kGrenadeExplosionSound, position);
    co_await Seconds(kSecondsUntilBlind);
    if (blindSeconds > 0) MatchEvents::Instance().playerBlinded(blindSeconds);
    End();
}

// How long a flash at this position blinds the local player. 0 if he is dead, or behind cover.
float Grenade::LocalPlayerBlindSeconds(const glm::vec3& flash) const {
    const auto player = Mode().GetGamePlayer();
    const auto character = player ? player->GetMy3rdPlayer() : nullptr;
    const bool isReached = character && !character->IsDead && CanHitGrenade(flash, *character);
    if (!isReached) return 0;
    const glm::vec3 horizontalOffset = (character->GetPos() - flash) * glm::vec3(1, 0, 1);
    const float squaredDistance = glm::dot(horizontalOffset, horizontalOffset);
    const bool looksAtFlash = _ModelObj->IsVisible();
    return GetBlindSeconds(squaredDistance, _WeaponInfo->fRange, looksAtFlash);
}
