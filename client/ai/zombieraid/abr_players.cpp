#include "client/ai/zombieraid/abr_players.h"

#include "client/ai/zombieraid/abr_supply.h"
#include "client/ai/zombieraid/ai_manager.h"
#include "client/ai/zombieraid/ai_zombie_base.h"
#include "client/core/define.h"
#include "client/match/attack_ray_result.h"
#include "client/match/game_interwork.h"
#include "client/match/match_events.h"
#include "client/net/protocol/action_protocol.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(ABRGamePlayer, GamePlayer)
REGISTER_COMPONENT(ABRGamePlayer)

// ---- hit boxes ----

void ABRGamePlayer::EnterMyInfo(std::int16_t index, std::uint8_t newTeam, const std::string& nickName) {
    GamePlayer::EnterMyInfo(index, newTeam, nickName);
    EnterMyinfoDone = true;
    Wm.Stop();
    Wm = RunCoroutine(WaitForModel());
}

// Creates the local player's hit boxes as soon as his model has been created.
Coroutine ABRGamePlayer::WaitForModel() {
    while (!_my3rdPlayer || !_my3rdPlayer->GetGvHitBox(eHitBoxType::Body)) co_await Seconds(0.1);
    hitboxM.Init(_my3rdPlayer->GetTrans(), m_nPlayerIndex, team, _my3rdPlayer->characterID);
    hitboxM.SetActiveCollider(!_bDead);
}

// The local player doesn't see his own model, but zombies still have to be able to hit it.
void ABRGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rotation) {
    GamePlayer::OnRespawn(pos, rotation);
    hitboxM.SetActiveCollider(true);
}

// Dead players can't be hit, and stop using a supply.
void ABRGamePlayer::SetDeadState(bool dead) {
    GamePlayer::SetDeadState(dead);
    hitboxM.SetActiveCollider(!dead);
    if (dead) StopUsingSupply();
}

// ---- shots ----

// Remembers the zombie that a pellet has hit, for SendFire(). `bullet.hitCharIndex` is only for players, so
// it is set to NOBODY.
void ABRGamePlayer::OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                                   QivServerCommon::GameProtocol::FIREBULLETINFO& bullet) {
    bullet.hitCharIndex = AttackRayResult::NOBODY;
    const bool isZombieHit = HitZombie(hit, from);
    if (isZombieHit) _hitZombies.push_back(hit.hitCharIndex);
}

namespace {

// Returns the living zombie that a ray has hit, or null if it has hit something else.
Ref<AIZombieBase> FindHitZombie(const AttackRayResult& hit) {
    const auto& layers = World::current->layers;
    const bool isHitBox =
        hit.hitLayer == layers.IndexOf("HitBox_BL") || hit.hitLayer == layers.IndexOf("HitBox_GR");
    const auto manager = isHitBox ? AIManager::Instance() : nullptr;
    const auto zombie = manager ? manager->GetZombieByUID(hit.hitCharIndex) : nullptr;
    return zombie && !zombie->IsDead() ? zombie : nullptr;
}

}  // namespace

// Returns whether a ray has hit a living zombie. If so, the hit is shown.
bool ABRGamePlayer::HitZombie(const AttackRayResult& hit, const glm::vec3& from) {
    const auto zombie = FindHitZombie(hit);
    if (zombie) ShowHit(*zombie, hit.point, from);
    return bool(zombie);
}

// Shows that the local player has hit a zombie: with a sound, blood, the HUD's hit marker, and the zombie's
// reaction.
void ABRGamePlayer::ShowHit(AIZombieBase& zombie, const glm::vec3& hitPosition,
                            const glm::vec3& shooterPosition) {
    constexpr float kBloodDuration = 3;  // seconds
    Define::SoundMgr().PlaySound("sound_hit_e", nullptr, false);
    Define::EffectManager().Spawn(eEventName::Zombie_BloodImpact, hitPosition,
                                  RotationFacing(hitPosition - shooterPosition), kBloodDuration);
    MatchEvents::Instance().hitConfirmed(/*isKill=*/false);  // Only the server knows whether the zombie dies.
    zombie.ReactToHit(m_nPlayerIndex);
}

void ABRGamePlayer::SendFire(int weaponItemID, const Bullets& bulletList) {
    const std::vector<std::int16_t> hitZombies = std::exchange(_hitZombies, {});
    Game_Interwork::update_UPDATE_RAID_FIRE(m_nPlayerIndex, weaponItemID, hitZombies, bulletList);
}

// ---- supplies ----

void ABRGamePlayer::ChangeWeapon(const Weapon& weapon) {
    GamePlayer::ChangeWeapon(weapon);
    const WEAPONINFO* const info = CurWeaponInfo();
    isUsingSpecialWeapon = info && info->nWeaponClass == WEAPON_CLASS_LAUNCHER;
}

// Starts to use a supply, or stops using it if `endCallback` is empty. `endCallback` is called when the
// player has waited long enough. `seeTarget` is the object in front of the player, but he needn't keep
// looking at it.
void ABRGamePlayer::SetInterectSupply(int type, const Ref<SceneObject>& seeTarget, Handler<> endCallback) {
    SupplyEndCallback = std::move(endCallback);
    SeeTargetObject = seeTarget;
    SupplyType = type;
    const bool isStarting = SupplyEndCallback.IsValid();
    if (isStarting)
        StartSupplyTimer(type);
    else
        MatchEvents::Instance().progressEnded();
}

// Starts the HUD's progress bar, which calls OnSupplyTimerEnd() when the player has waited long enough for a
// supply. A player with a special weapon can't use supplies.
void ABRGamePlayer::StartSupplyTimer(int supplyType) {
    constexpr int kOpeningCrateText = 100443, kTakingAmmunitionText = 100444;
    constexpr int kTakingSpecialWeaponText = 100445;  // speaks of medicine, whatever the weapon is
    constexpr float kCrateSeconds = 10, kSupplySeconds = 2;
    if (isUsingSpecialWeapon) return;
    const auto startProgressBar = [this](int textID, float seconds) {
        MatchEvents::Instance().progressStarted(textID, seconds, {this, &ABRGamePlayer::OnSupplyTimerEnd});
    };
    switch (supplyType) {
        case ABRSupply::Crate:
            return startProgressBar(kOpeningCrateText, kCrateSeconds);
        case ABRSupply::Ammunition:
            return startProgressBar(kTakingAmmunitionText, kSupplySeconds);
        case ABRSupply::SpecialWeapon:
            return startProgressBar(kTakingSpecialWeaponText, kSupplySeconds);
    }
}

void ABRGamePlayer::OnSupplyTimerEnd() {
    const Handler<> endCallback = std::exchange(SupplyEndCallback, {});
    endCallback();
}

// Called when the player has healed himself. `usedUp`: it was his last syringe, so he takes his previous
// weapon again.
void ABRGamePlayer::OnLifeChange(bool usedUp) {
    _fireButton.Release();
    if (usedUp) ChangePreWeapon();
}

// ---- players as zombies see them ----

// Finds the ground below the player, to which zombies walk. While he is in the air, that is the floor he will
// land on.
void ABRGame3rdPlayer::Update(float deltaTime) {
    constexpr float kMaxDepth = 5.5f;  // below his eyes
    Game3rdPlayer::Update(deltaTime);
    if (const auto ground = NearestGround(GetPos(), 1)) {
        Abs_Floor = *ground;  // the ground below the player
        return;
    }
    const LayerMask floors = World::current->layers.Mask({"Character_Collider"});
    if (const Hit floor = CastRay(GetEyePos(), {0, -1, 0}, kMaxDepth, floors)) Abs_Floor = floor.point;
}
