// The local player of a match.
#pragma once

#include <cstdint>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "client/player/weapons/weapon_types.h"
#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
struct FIREBULLETINFO;
}
class Game3rdPlayer;
class GameWeaponSlotMgr;
class PlayerWeapon;
struct WEAPONINFO;
enum PV_ANIM_IDX : int;

class GamePlayer : public engine::Component {
public:
    // What the others are told of its animation.
    enum GVSyncIndex : int {
        GVSync_GrenadeBegin,
        GVSync_JumpBegin,
        GVSync_KnifeCombo1,
        GVSync_KnifeCombo2,
        GVSync_KnifeBitShot,
        GVSync_Reload,
        GVSync_Fire,
        GVSync_GrenadeThrow,
        GVSync_WeaponChange,
        GVSync_Move_True,
        GVSync_Move_False,
        GVSync_SitDown,
        GVSync_Stand,
        GVSync_C4_Defuse_Cancel,
        GVSync_C4_SetUp_Cancel,
        GVSync_JumpEnd,
        GVSync_JumpFall,
        GVSync_DashStart,
        GVSync_DashEnd,
        GVSync_ZoomIn,
        GVSync_ZoomOut,
        GVSync_ZoomFire,
        GVSync_ChargeBegin,
        GVSync_ChargeCancel,
        GVSync_Custom_A
    };
    using Weapon = engine::Ref<PlayerWeapon>;

    // ---- the match calls these ----

    virtual void Initialize();
    virtual void EnterMyInfo(std::int16_t index, std::uint8_t team, const std::string& nickName);
    virtual void OnRespawn(const glm::vec3& pos, const glm::quat& rot);
    virtual void RespawnWait();
    virtual void OnDamage(int weaponID);
    void OnDie();
    void OnExitWorld();
    void OnMessageReloadFinish();
    void SetMy3rdPlayer(const engine::Ref<Game3rdPlayer>& record);
    engine::Ref<Game3rdPlayer> GetMy3rdPlayer() const;
    void SetIsRoundReady(bool isRoundReady);

    void FirstUpdate();  // before the input is read
    void OnUpdate(float deltaTime);
    void OnFixedUpdate();
    void OnLateUpdate();

    // ---- state ----

    std::int16_t GetPlayerIndex() const;
    virtual bool GetDeadState() const;
    virtual void SetDeadState(bool dead);
    virtual bool GetIsPVAnimationEnable() const;
    engine::Ref<GameWeaponSlotMgr> weaponSlotMgr() const;  // its third-person record's

    int team = 0;  // 2 watches
    bool isRoundReady = false;
    bool isStartEnGagement = false;  // the server knows that it has joined the fight
    int multikillCount = 0;
    glm::quat cameraLookRotation{1, 0, 0, 0};

    void SetMultikillCount(int count);
    void ResetMultiKillTime();
    void StartMultiKillTimer(float seconds);

    // ---- weapons ----

    void SetCurWeapon(const Weapon& weapon);
    virtual void ChangeWeapon(const Weapon& weapon);
    Weapon ChangeWeaponSlot(eEquipSlot slot);
    virtual void SendChangeWeaponSlot(eEquipSlot slot);
    virtual bool DropItem(eEquipSlot targetSlot);
    void UpdateDropWeaponSlot(eEquipSlot dropSlot);
    void ClearDropWeaponList();
    bool PlayPVAnimation(PV_ANIM_IDX aniIdx, const WEAPONINFO* weaponInfo, bool isLeftFire, float speed);

    virtual void SendReload();
    virtual void SendSyncGVAnimType(GVSyncIndex type);
    virtual void SendFire(int weaponIndex,
                          const std::vector<QivServerCommon::GameProtocol::FIREBULLETINFO>& bulletList);
    virtual void SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel);
    virtual void SendFireRoket(int weaponItemID, const glm::vec3& pos, const glm::vec3& dir);
    virtual int GetEnemyHitBoxLayer() const;  // a mask

    // ---- after death ----

    bool ChangeToNextPlayer();  // answers whether there is one to watch

    HAS_FIELDS(GamePlayer)
};
