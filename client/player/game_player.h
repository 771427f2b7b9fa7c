// The player who sits at this device, in a match. Everything that he does starts here, and is sent to the
// server from here.
//
// game_player.cpp spawns him and runs his frame. The other parts of the class are in game_player_input.cpp
// (buttons and keys), _look.cpp (camera, recoil, aim assist), _shooting.cpp (guns), _weapons.cpp (knife,
// grenades, zoom, changing weapons) and _items.cpp (dropping and picking up). Angles are in radians, unless a
// comment says degrees.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "client/net/protocol/weapon_types.h"
#include "client/player/player_movement.h"
#include "client/player/pv_anim.h"
#include "client/player/weapons/button_press.h"
#include "engine/scene/component.h"

namespace QivServerCommon::GameProtocol {
struct FIREBULLETINFO;
}
namespace engine {
struct Hit;
}
class AssistCollider;
class DisplayAttribute;
class DropItemElement;
class Game3rdPlayer;
class GameMode;
class GamePlayerObject;
class GameWeaponSlotMgr;
class InteractItemElement;
class PlayerWeapon;
class QivModelObject;
struct AttackRayResult;
struct KeyBinding;
struct TouchInput;
struct WEAPONINFO;
enum class KeyType : int;

inline constexpr eEquipSlot kBombSlot = eEquipSlot::MODEITEMSLOT1;

// The side to which a shot's recoil turns the gun.
enum GUN_ROTATION_LEFT_CENTER_RIGHT : int { GUN_ROTATION_LEFT, GUN_ROTATION_CENTER, GUN_ROTATION_RIGHT };
// What the player's hands are doing, see GamePlayer::GetHandAct.
enum WEAPON_HANDACT : int {
    HANDACT_SELECT,
    HANDACT_IDLE,
    HANDACT_READYACT_BEGIN,
    HANDACT_READYACT_PAUSE,
    HANDACT_READYACT_END,
    HANDACT_ATTACK,
    HANDACT_POSTFIRE,
    HANDACT_RELOAD,
    HANDACT_ZOOM_RELOAD,
    HANDACT_SHOTGUN_RELOAD,
    HANDACT_DROPWEAPON,
    HANDACT_DEAD,
    HANDACT_ZOOM,
    HANDACT_IDLE_TO_DASH,
    HANDACT_DASH,
    HANDACT_DASH_TO_IDLE,
    HANDACT_ZOOM_TO_IDLE,
    HANDACT_IDLE_TO_ZOOM,
    HANDACT_ZOOM_FIRE,
    HANDACT_GUNKNIFE_ATTACK,
    HANDACT_IDLE_TO_CHARGE,
    HANDACT_CHARGE_CANCEL,
    HANDACT_CHARGE_READY,
    HANDACT_KNIFE_NORMAL_TO_CRITICAL,
    HANDACT_KNIFE_CRITICAL_READY,
    HANDACT_PREFIRE,
    HANDACT_PREHEATING_FINISHED
};

class GamePlayer : public engine::Component {
public:
    // Animations of the local player that the other clients play, too.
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
    using Bullets = std::vector<QivServerCommon::GameProtocol::FIREBULLETINFO>;

    static constexpr float GUNDIR_MAXPITCH = 1.53938f;  // how far the player can look up and down, in radians

    HAS_FIELDS(GamePlayer)
    GamePlayer();
    ~GamePlayer() override;

    // ---- the match calls these ----

    virtual void Initialize();
    virtual void EnterMyInfo(std::int16_t index, std::uint8_t team, const std::string& nickName);
    virtual void OnRespawn(const glm::vec3& pos, const glm::quat& rotation);
    void SetViewDirection(const glm::quat& rotation);  // turns the view to the yaw, and levels it
    // Plays the sound of a hit, and shakes the camera. Also called when the player who is being watched is
    // hit.
    virtual void OnDamage(int weaponID, const engine::Ref<Game3rdPlayer>& by = {});
    void OnDie();
    void OnMessageReloadFinish();
    void SetMy3rdPlayer(const engine::Ref<Game3rdPlayer>& record);
    engine::Ref<Game3rdPlayer> GetMy3rdPlayer() const { return _my3rdPlayer; }

    void FirstUpdate();  // called in every frame before the input is read
    void OnUpdate(float deltaTime);

    // ---- state ----

    GameMode& Mode() const;
    std::int16_t GetPlayerIndex() const { return m_nPlayerIndex; }
    bool IsPlayer(int index) const { return m_nPlayerIndex == index; }
    virtual bool GetDeadState() const { return _bDead; }
    virtual void SetDeadState(bool dead);
    bool isRoundReady() const;  // the round hasn't started yet: the player can look around, but not move
    bool CanAct() const { return !_bDead && !isRoundReady(); }
    engine::Ref<GameWeaponSlotMgr> weaponSlotMgr() const;  // null before the player has joined the match
    const engine::Ref<GamePlayerObject>& GetPlayerObject() const { return _PlayerObj; }
    const Weapon& GetCurWeapon() const { return _curWeapon; }
    const WEAPONINFO* CurWeaponInfo() const;
    // The weapon that the player asked for last. He may not hold it yet, because his hands were busy.
    eEquipSlot SelectedSlot() const;
    const WEAPONINFO* SelectedWeaponInfo() const;

    PlayerMovement movement{*this};
    int team = 0;  // 0 or 1; 2 for observers
    // The server has been told that the player has attacked or started to plant the bomb in this match.
    bool isStartEnGagement = false;
    int multikillCount = 0;                    // enemies killed in quick succession
    glm::quat cameraLookRotation{1, 0, 0, 0};  // where the camera looks, with recoil

    void SetMultikillCount(int count) { multikillCount = count > 30 ? 1 : count; }
    void ResetMultiKillTime() { _multikillCountTime = 0; }
    void StartMultiKillTimer(float seconds);

    // ---- camera and aim assist ----

    void UpdateRotation(float yaw, float pitch, float roll);  // turns the view by these angles

    // Aim assist turns the view slowly towards this target.
    void SetTargetTm(const engine::Ref<Game3rdPlayer>& enemy, const AssistCollider& hit);
    void SetTargetTm(const DisplayAttribute& monster, const AssistCollider& hit);
    void SetTargetTm(const glm::vec3& position);
    void ClearAssistAim();
    // Aim assist stops one second after the player last pressed the fire button, or last dragged his finger
    // over the screen while he fired at an enemy. UpdateAssistTime counts the time since that input, and
    // ClearUnInputTime resets it to 0.
    void UpdateAssistTime();
    void ClearUnInputTime();
    bool IsAssistTimeLeft() const { return CanAssistAcivated; }
    int GetZoomStep() const { return m_uCurZoomStep; }

    // ---- weapons and items ----

    virtual void UpdateCheckInput();  // reads the buttons and keys of this frame
    void OnCommandOn_Shoot();
    void OnCommandBtnUpOn_Shoot();
    void CancelFireInput();  // for when the player presses the button of another weapon while he fires
    void OnCommandOn_WeaponSpecial();
    void OnKnifeChargeCheck() { _isChargeReleased = true; }  // the button of the second attack is released
    virtual void OnCommandOn_Action() {}                     // in every frame while the action button is down
    void OnCommandOn_WeaponReaload();
    void OnCommandOn_Suicide();  // kills the player, at his own wish
    void SwitchZoom();           // changes to the scope's next magnification
    void ExitZoom();
    // Turns the camera aside and back during a knife attack. `direction` is in degrees: 0 is down, 90 is
    // right. `distance` is the largest angle, in radians, and `time` the duration, in seconds.
    void KnifeAttactCameraWave(float direction, float distance, float time);
    int GetShotRepeatCount() const { return m_nShotRepeatCount; }
    WEAPON_HANDACT GetHandAct() const;
    // The number of shots in the current burst. The shots of a burst also count for a moment after it,
    // because a gun that fires again soon continues the burst.
    int ShotsInBurst() const;
    float GetAddYaw() const { return m_fAddYaw; }  // how far recoil has turned the gun
    float GetAddPitch() const { return m_fAddPitch; }

    void SetCurWeapon(const Weapon& weapon) { _curWeapon = weapon; }
    virtual void ChangeWeapon(const Weapon& weapon);
    eEquipSlot ChangeWeaponSlot(eEquipSlot slot);  // returns None if that isn't possible now
    void UpdateInputWeaponSlot(int key);           // a number key was pressed
    void RequestWeapon(eEquipSlot slot);  // changes to the weapon as soon as the player's hands are free
    bool ChangePreWeapon();               // takes the previous weapon; returns whether that is possible
    void WheelSlotChange(float scroll);
    virtual void SendChangeWeaponSlot(eEquipSlot slot);
    void EquipWeapon(eEquipSlot slot);  // takes the weapon without telling the server, which knows already
    virtual bool DropItem(eEquipSlot targetSlot);
    void UpdateDropWeaponSlot(eEquipSlot dropSlot);  // the server has confirmed that the weapon was dropped
    void ClearDropWeaponList();  // forgets the items within reach, so that the HUD offers none
    // Ask the server for an item that lies on the ground, or for an item that a box sells in a raid, a match
    // against monsters. Both functions return whether the request was sent.
    bool SendGetDropItem(int itemID, int itemUID);
    bool SendGetInteractItem(int itemID, int itemUID, int cost);
    void PlayPVAnimation(PV_ANIM_IDX animation, float speed = 1);

    void SendReload();
    virtual void SendReloadFinish();
    void SendSyncGVAnimType(GVSyncIndex type);
    virtual void SendFire(int weaponIndex, const Bullets& bulletList);
    virtual void SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel);
    virtual void SendFireRoket(int weaponItemID, const glm::vec3& from, const glm::vec3& to);
    virtual int GetEnemyHitBoxLayer() const;  // a mask of all layers with hit boxes of enemies

    // ---- watching others after death; both functions return whether there was a player to watch ----

    bool ChangeToNextPlayer();
    bool ChangeToNextPlayer(int playerIndex);  // watches the player with this index

protected:
    void InitVars();
    void ResetForNewLife();
    void ResetShooting();
    void ResetWeaponKeys();
    void MoveToSpawnPoint(const glm::vec3& position, const glm::quat& rotation);
    void PlaceBody(const glm::vec3& position);
    void HideOwnCharacter();
    void ShowInvulnerability();
    void SubscribeToBody(GamePlayerObject& body);
    void ShowFirstPersonView();
    void ConnectArmsEvents();
    void HideLoadingScreen();
    engine::Coroutine StartMultiKillTime(float time);
    bool IsWatchingOthers() const;
    void ControlPlayer(float deltaTime);

    // ---- camera, recoil and aim assist; pairs of angles are pitch and yaw ----

    void UpdatePlayerCameraRoatation(float frameTime);
    void TurnByMouse();
    float RadiansPerMouseStep() const;
    bool IsFrameTooLong(float frameTime);
    void TurnByTouch(const glm::vec2& drag);
    void UpdatePlayerCameraAssistRoatation(float frameTime);
    void ApplyAimAssist(const glm::vec2& toTarget, float frameTime);
    void TurnView(float yaw, float pitch, float roll);
    void PointCamera();
    void UpdateAddAngles();
    void MoveRecoilYaw(const WEAPONINFO& weapon, float duration);
    void MoveRecoilPitch(const WEAPONINFO& weapon, float duration);
    float RecoilFractionAtZoom(const WEAPONINFO& weapon) const;
    void PointSightAtShots();
    std::size_t CameraRecoilRow() const;
    static std::size_t MovementColumn();
    bool IsRecoilReduced() const;
    float ShotRecoilFraction() const;
    glm::vec2 CameraRecoil() const;
    glm::vec2 ClampToRecoil(const glm::vec2& rotation) const;

    // ---- input and weapons ----

    void PressFireButton();
    void ReleaseFireButton();
    void UseSecondaryAction();
    bool IsReloading() const;
    void ReloadWeapon();
    void SelectWeaponByKey(int key);
    void UpdateCheckInputPC(bool isAllowed);
    void HandleKey(const KeyBinding& binding, bool isDown);
    void UpdateCheckInputMobile(bool isAllowed);
    void HandleTouch(TouchInput& touchInput);
    void OnTouchButton(int key);
    void ReleasePendingCharge();
    bool CanEquip(eEquipSlot slot) const;
    void RunQueuedInput();
    struct QueuedInput;
    void ChangeToQueuedWeapon(const QueuedInput& input);
    bool IsChangingWeapon() const;
    bool CanQueueShot() const;
    void OnAttackKeyDown(bool isSecondaryAttack);
    void TryAttack(const WEAPONINFO& weapon, bool isSecondaryAttack);
    void StartAttack(const WEAPONINFO& weapon, bool isSecondaryAttack);
    void ReadyGrenade();
    bool HoldsGrenadeReady() const;
    void OnFireWithoutAmmo();
    void InterruptReload(const WEAPONINFO& weapon);
    void OnAttackKeyDownShot();
    void TryFireGun(const WEAPONINFO& weapon);
    void DropEarlyPress(const WEAPONINFO& weapon);
    bool IsShotDue() const;
    void ScheduleNextShot(const WEAPONINFO& weapon);
    void FireShot(const WEAPONINFO& weapon, bool isFirstShotOfPress);
    void SpinUpBarrels();
    bool AreBarrelsReady() const;
    double ShotInterval(const WEAPONINFO& weapon) const;
    void OnCancelAttackKeyDown(bool throwGrenade);
    void StopShooting();
    void ProcessClientShooting();
    void ProcessShooting();
    void FireBullets(const WEAPONINFO& weapon, bool isLeftHand);
    QivServerCommon::GameProtocol::FIREBULLETINFO FirePellet(const WEAPONINFO& weapon, const glm::vec3& eye,
                                                             const glm::vec3& direction, bool isLeftHand);
    // Called for each pellet of a shot. In a raid, this remembers which monster the pellet has hit, because
    // FIREBULLETINFO can only name players. The monsters are sent in a separate message.
    virtual void OnPelletTraced(const AttackRayResult&, const glm::vec3& /*from*/,
                                QivServerCommon::GameProtocol::FIREBULLETINFO&) {}
    void ShootLauncher();
    void ThrowGrenade();
    void PlayThrowCallout() const;
    void OnShotAck();
    int CountShotInBurst();
    void OnWeaponShotReact();
    void AddRecoil(const WEAPONINFO& weapon);
    float RecoilStrength(const WEAPONINFO& weapon) const;
    float ChooseRecoilSide(float yaw);
    float ChooseAnyRecoilSide(float yaw);
    GUN_ROTATION_LEFT_CENTER_RIGHT DrawRecoilSide();
    void UpdateRecoilRandomness(int partOfBurst);
    void PlayStateFire();
    void PlayFireAnimation(bool isZoomed);
    void SetFireState(bool on);
    glm::vec3 CalculateWeaponPath(const WEAPONINFO& weapon, const glm::quat& gunRotation) const;
    glm::vec2 RandomShotOffset(const WEAPONINFO& weapon, float spread, float maxSpread) const;
    virtual void ActionByModeItem() {}
    void OnAttackKeyDownKnife(bool isSecondaryAttack);
    void StartKnifeAttack(bool isSecondaryAttack);
    void PlayKnifeAttack(PV_ANIM_IDX animation, GVSyncIndex animationForOthers);
    void ReleaseChargedAttack();
    void ProcessClientShootingKnife();
    engine::Coroutine SwingKnife();
    bool TryHitWithKnife(const WEAPONINFO& weapon);
    float KnifeRange(const WEAPONINFO& weapon) const;
    engine::Hit FindEnemyInFrontOfBlade(const glm::vec3& eye, const glm::vec3& aim, float range) const;
    void HitEnemyWithKnife(int characterIndex, eHitBoxType bodyPart);
    void HitSurfaceWithKnife(const engine::Hit& surface, const glm::vec3& aim);
    void SendBreakableHit(int attackType);
    engine::Coroutine StartKnifeAttactCameraWave(float direction, float amplitude, float time);
    engine::Coroutine SwingCamera(glm::vec2 farthestPitchAndYaw, float time);
    int KnifeAttackType() const;
    glm::quat AimRotation(float recoilFraction = 1) const;
    void OnZoomKeyDown();
    bool IsWorkingBolt(const WEAPONINFO& weapon) const;
    void ZoomTo(const WEAPONINFO& weapon, int step);
    void PlayZoomAnimation(int nextStep);
    int NextZoomStep() const;
    void SetZoom(const WEAPONINFO& weapon, int step, bool isImmediate);
    void EndZoom(const WEAPONINFO& weapon);
    void CancelZoom(const WEAPONINFO& weapon);
    void ZoomFireStepAction(const WEAPONINFO& weapon);
    void QivOnModelKey(QivModelObject& model, KeyType event);
    void OnAnimationEvent(KeyType event);
    float ReloadSpeed() const;
    void LoadMagazineOrShell();
    void EndReload(const WEAPONINFO& weapon);
    void CheckGrenadeAmmo();
    void ReloadOrReplaceLauncher();
    void PlayShotSoundAndReloadIfEmpty();
    void PlayPVGunFireSound();
    void FindChangeEnableWeapon(int direction);

    // ---- dropping and picking up ----

    void UpdateDisplayDropItem();
    engine::Ref<DropItemElement> FindUsefulItem() const;
    void PickUpOrOffer(DropItemElement& item);
    bool HasWeaponWithAmmo(int itemID) const;
    std::optional<eEquipSlot> FindSlotFor(int weaponItemID) const;
    void OnInteractDropItem(DropItemElement& item);
    void OnExitDropItem(DropItemElement& item);
    void OnInteractInteractItem(InteractItemElement& item);
    void OnExitInteractItme(InteractItemElement& item);
    void OnSlotEvent(eEquipSlot slot);
    void DropAndSwitchWeapon(const PlayerWeapon& weapon, eEquipSlot slot, eEquipSlot nextSlot,
                             const glm::vec3& position);
    bool CanRequestItem() const;
    bool RequestDroppedItem(int itemID, int droppedItemUID);
    bool DropOldAndRequestWeapon(int droppedItemUID, eEquipSlot slot);
    bool BuyWeapon(int itemID, int itemUID, int cost);
    bool RequestPickup(int itemUID, eEquipSlot slot, bool shouldEquip, int cost = 0);

    std::int16_t m_nPlayerIndex = 0;
    bool _bDead = true;
    bool _isFirstRespawn = true;               // the player hasn't spawned in this match yet
    engine::Ref<GamePlayerObject> _PlayerObj;  // the capsule that moves through the map
    engine::Ref<Game3rdPlayer> _my3rdPlayer;   // the same player as the others see him
    Weapon _curWeapon;
    double _multikillCountTime = 0;  // seconds since the last kill
    engine::CoroutineHandle _multikillTimer, _knifeSwing, _knifeAttackCoroutine;

    // ---- camera, recoil and aim assist ----

    std::deque<float> _frameTimes;                               // durations of the last frames, in seconds
    float m_fMousePitch = 0, m_fMouseYaw = 0, m_fMouseRoll = 0;  // the view without recoil
    bool _hasSightOffset = false;  // recoil has turned the weapon's sight away from the centre of the screen
    // Aiming steadies a gun, except for sniper rifles: only a fraction of the recoil is left.
    static constexpr float GunRate = 0.2f;                 // fraction that moves the camera
    static constexpr float GunRate2 = 0.5f;                // fraction that moves the shots
    float m_fAddPitch = 0, m_fAddYaw = 0, m_fAddRoll = 0;  // current recoil of the gun
    // The angles towards which recoil turns the gun. 0 while the gun returns to its normal direction.
    float m_fAddGoalPitch = 0, m_fAddGoalYaw = 0, m_fAddGoalRoll = 0;
    glm::vec2 _AddRotCamera{0};        // swing of the camera during a knife attack, see KnifeAttactCameraWave
    glm::vec2 _recoilCompensation{0};  // the part of the current recoil that aim assist has undone
    double m_dwUpdateAnglesYawTime = 0;  // when the recoil was last updated, in seconds
    // Where aim assist's target is, relative to the centre of the screen, in units of the HUD's layout, which
    // don't depend on the screen's resolution.
    glm::vec2 moveAssistPos{0};
    bool IsAsissted = false;         // aim assist has a target
    bool CanAssistAcivated = false;  // false once unInputTime has passed a second
    float unInputTime = 0;           // seconds since ClearUnInputTime was last called

    // ---- weapons and items ----

    ButtonPress _fireButton;
    bool isFire = false;              // the arms play their firing animation
    bool _isChargeReleased = false;   // the button of the knife's second attack was released in this frame
    double m_dwPreviousShotTime = 0;  // when the last shot was fired, in milliseconds of real time
    double _barrelsReadyTime = 0;     // when spinning barrels can fire, in milliseconds; 0: they don't spin
    int m_nShotRepeatCount = 0;       // shots in the current burst; 0 while the button is up
    int m_nOneShotRepeatCount = 0;    // shots in the previous burst
    GUN_ROTATION_LEFT_CENTER_RIGHT m_byGunRotLeftCenterRight = GUN_ROTATION_LEFT;  // side of the last recoil
    // Recoil turns the gun to a random side. The weapon's chances for each side are in the table
    // WEAPONINFO::uSideReactDirect.
    bool m_bLeftOrRight = true;     // false: left and right are swapped during this burst
    int m_nPreSideDirectState = 0;  // the row of uSideReactDirect that applied to the previous shot
    int m_iProbability = 0;         // the random number that chooses the side, 0 to 99
    int m_uCurZoomStep = 0;         // 0: the normal view
    PV_ANIM_IDX _curAnimIndex = PV_ANIM_IDX_NONE;
    static constexpr int kMainWeaponKey = '1';        // both main weapons share this key
    std::map<int, eEquipSlot> weaponSlotTargetByKey;  // the slot that each number key selects

    // What the player has asked for while his hands were busy. Forgotten when he gets another weapon.
    struct QueuedInput {
        enum class Action { None, Shoot, Zoom };
        eEquipSlot weaponSlot = eEquipSlot::None;  // None: the player keeps his weapon
        Action action = Action::None;              // what to do with the weapon once it has been raised
    };
    QueuedInput _queuedInput;
    std::set<int> _keysDown;                                      // see KeyBindings
    std::vector<engine::Ref<DropItemElement>> _dropItemElements;  // items on the ground within reach
    engine::Ref<DropItemElement> _offeredItem;                    // the item that the HUD offers to pick up
};
