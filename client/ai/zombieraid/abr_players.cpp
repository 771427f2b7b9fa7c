#include "client/ai/zombieraid/abr_players.h"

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

// ---- what zombies can strike ----

void ABRGamePlayer::EnterMyInfo(std::int16_t index, std::uint8_t itsTeam, const std::string& nickName) {
    GamePlayer::EnterMyInfo(index, itsTeam, nickName);
    EnterMyinfoDone = true;
    Wm.Stop();
    Wm = RunCoroutine(WaitForModel());
}

Coroutine ABRGamePlayer::WaitForModel() {
    while (!_my3rdPlayer || !_my3rdPlayer->GetGvHitBox(eHitBoxType::Body)) co_await Seconds(0.1);
    hitboxM.Init(_my3rdPlayer->GetTrans(), m_nPlayerIndex, team, _my3rdPlayer->characterID);
    hitboxM.SetActiveCollider(!_bDead);
}

// His own figure is hidden from him, but not from zombies.
void ABRGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rot) {
    GamePlayer::OnRespawn(pos, rot);
    hitboxM.SetActiveCollider(true);
}

void ABRGamePlayer::SetDeadState(bool dead) {
    GamePlayer::SetDeadState(dead);
    hitboxM.SetActiveCollider(!dead);
    if (dead) SetInterectSupply(0, {}, {});
}

// ---- shots ----

void ABRGamePlayer::OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                                   QivServerCommon::GameProtocol::FIREBULLETINFO& bullet) {
    bullet.hitCharIndex = AttackRayResult::NOBODY;  // it is no player
    if (HitZombie(hit, from)) _hits.push_back(hit.hitCharIndex);
}

// It flinches at once; what it has lost the server says.
bool ABRGamePlayer::HitZombie(const AttackRayResult& hit, const glm::vec3& from) {
    const auto& layers = World::current->layers;
    if (hit.hitLayer != layers.Number("HitBox_BL") && hit.hitLayer != layers.Number("HitBox_GR"))
        return false;
    const auto manager = AIManager::Instance();
    const auto zombie = manager ? manager->GetZombieByUID(hit.hitCharIndex) : nullptr;
    if (!zombie || zombie->IsDead()) return false;
    Define::SoundMgr().PlaySound("sound_hit_e", nullptr, false);
    Define::EffectManager().Spawn(eEventName::Zombie_BloodImpact, hit.point, RotationFacing(hit.point - from),
                                  3);
    MatchEvents::Instance().hitConfirmed(false);
    const WEAPONINFO* const weapon = CurWeaponInfo();
    zombie->OnHit(weapon ? weapon->weaponItemID : -1, m_nPlayerIndex, hit.hitNodeType, 0, -1);
    return true;
}

void ABRGamePlayer::SendFire(int weaponIndex, const Bullets& bulletList) {
    Game_Interwork::update_UPDATE_RAID_FIRE(m_nPlayerIndex, weaponIndex, std::exchange(_hits, {}),
                                            bulletList);
}

// ---- supplies ----

void ABRGamePlayer::ChangeWeapon(const Weapon& weapon) {
    GamePlayer::ChangeWeapon(weapon);
    const WEAPONINFO* const info = CurWeaponInfo();
    isUsingSpecialWeapon = info && info->nWeaponClass == WEAPON_CLASS_LAUNCHER;
}

void ABRGamePlayer::SetInterectSupply(int type, const Ref<SceneObject>& seeTarget, Handler<> endCallback) {
    struct Use {
        int text;
        float seconds;
    };
    constexpr Use kUses[] = {{100443, 10}, {100444, 2}, {100445, 2}};
    SupplyEndCallback = std::move(endCallback);
    SeeTargetObject = seeTarget;
    SupplyType = type;
    if (!SupplyEndCallback.Alive()) return MatchEvents::Instance().progressEnded();
    if (isUsingSpecialWeapon || type < 0 || type >= static_cast<int>(std::size(kUses))) return;
    MatchEvents::Instance().progressStarted(kUses[type].text, kUses[type].seconds,
                                            {this, &ABRGamePlayer::OnSupplyEnd});
}

void ABRGamePlayer::OnSupplyEnd() { std::exchange(SupplyEndCallback, {})(); }

void ABRGamePlayer::OnLifeChange(bool usedUp) {
    _fireButton.Release();
    if (usedUp) ChangePreWeapon();
}

// ---- as zombies see him ----

void ABRGame3rdPlayer::Update(float deltaTime) {
    constexpr float kDown = 5.5f;
    Game3rdPlayer::Update(deltaTime);
    if (const auto ground = NearestGround(GetPos(), 1))
        Abs_Floor = *ground;
    else if (const Hit floor =
                 CastRay(GetEyePos(), {0, -1, 0}, kDown, World::current->layers.Mask({"Character_Collider"})))
        Abs_Floor = floor.point;
}
