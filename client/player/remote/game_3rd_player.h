// One player of the match as the others see it; the local player has one too.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/data/tables/movement_constants.h"
#include "client/player/hit_box.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/player/weapons/weapon_info.h"

class GameMode;
class GvPlayerViewer;
class QivGVModelObject;
class QivModelObject;
enum class GVAnimType : int;
enum class KeyType : int;
enum class eAnimationSoundEvent : int;
namespace QivData::CharacterInfoTable {
enum class VoiceType : int;
}

enum class CharPoseState : int { Pose_Stand, Pose_Sit, Pose_Dash, Pose_Walk };
enum class PlayerVoiceType : int { LocateEnemy, Reload, KillEnemy, EnemySniper, EnemyMachineGun, C4Deplite };
enum class eVoiceType : int {
    Rogerthat,
    Negative,
    Thanks,
    Sorry,
    SectorClear,
    Goodjob,
    GoGoGo,
    ComeToMe,
    CoverMe,
    RegroupTeam,
    ASite,
    BSite,
    TeamHold,
    FallBack,
    DontShoot,
    Max
};
enum class ChracFxVelocityState : int {
    CHARAC_Y_VELOCITY_UP,
    CHARAC_Y_VELOCITY_DOWN,
    CHARAC_Y_VELOCITY_ZERO
};

struct ReplicationData {
    int _kill = 0, _death = 0, _assist = 0, _hp = 0, _ap = 0, _score = 0;
};

class Game3rdPlayer : public engine::Object {
public:
    static constexpr int OBSERVER_TEAM = 2;
    using WeaponList = std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>;

    explicit Game3rdPlayer(GameMode& gameMode);
    ~Game3rdPlayer() override;

    // ---- in and out of the match ----

    virtual void Init(const std::string& uKey, int Index, int Team, int characterID,
                      const std::string& UserName, const WeaponList* equipWeaponInfos);
    virtual void CreateGvViewer();
    virtual void CreateModel(bool checkCreatingList);
    void ExitWorld();

    // ---- what the server says it does ----

    void Teleport(const glm::vec3& pos, const glm::quat& rot,
                  CharPoseState pose);  // there, and not on the way
    virtual void OnRespawn(const glm::vec3& pos, const glm::quat& rot);
    virtual void OnDie(const glm::vec3& attackPos, int attackWeaponIndex, int HitNode);
    virtual void SetGoalPos(const glm::vec3& vPos, const glm::vec3& vVel);
    void SetLookRot(const glm::quat& rot, bool forceClampLowerBody);
    void OnHit(const glm::vec3& attackPos, int hitNodeIndex);
    void OnMsgFire(int weaponIndex, const std::vector<glm::vec3>& shotDir);
    void OnKnifeAttack(int charIndex, int weaponIndex, int attackType);
    void OnThrowGrenade(int nIndex, int weaponIndex, const glm::vec3& vPos, const glm::vec3& vVel);
    void PlayGrenadeWarning() const;  // calls out that there is one
    void OnFireLauncher(int nIndex, int weaponIndex, const glm::vec3& vPos, const glm::vec3& vDir);
    void OnReload();
    void OnGvAnimSync(int nAnimIndex);
    void SetPoseState(CharPoseState state);
    void SetCurZoomStep(std::int16_t zoomStep);
    void ChangeWeapon(int weaponItemID);
    void RemoveWeapon();
    virtual void PlayVoice(PlayerVoiceType voiceType);
    void WaitSetIsDiscoveredEnemy();

    // ---- how it looks ----

    virtual void SetTeam(int team);  // 0 shows the enemy markers, -1 none
    virtual void SetHitBoxActiveCollider(bool isActive);
    void SetGVModelRender(bool shown);
    void SetGVWeaponRender(bool shown);
    void SetAnimatorEnable(bool on);
    void SetAnimLayerWeight(int layer, float value);
    void Set_Gv_EnableLookIK(bool on);
    void SetModelTag(const std::string& tag);
    void IgnoreCollision(const engine::Ref<engine::Collider>& collider);
    virtual void Update(float deltaTime);

    glm::vec3 GetPos() const;
    glm::vec3 GetEyePos() const;
    engine::Ref<engine::SceneObject> GetTrans() const;
    glm::quat Gv_Rotation() const;  // of the lower body
    glm::quat Gv_LookRot() const;
    engine::Ref<HitBox> GetGvHitBox(eHitBoxType type) const;
    virtual int GetEnemyHitBoxLayer() const;  // a mask
    float GetBuffedValue(ItemFuncType type) const;
    engine::Ref<engine::SceneObject> Gv_InfoPos() const;  // name and health stand there
    glm::vec3 Gv_LookAtOffset() const;
    bool IsSuperMode() const;  // protected for the first seconds after a respawn

    std::string ukey = "none";
    std::string strUserName;
    int playerIndex = -1;
    int team = -1;
    int characterID = 0;
    int exp = 0;
    bool IsDead = false;
    bool isParticipate = false;  // has spawned in this round
    bool isDiscoveredEnemy = false;
    bool isZoom = false;
    float respawnTime = 2000;  // milliseconds
    int lastKillerIndex = -1;
    int ShootedPlayer = -1;  // who hit it last
    int killCombo = 0;
    int curWeaponItemID = 1;
    const WEAPONINFO* curWeaponInfo = nullptr;
    int ammoPerMagazine = 0, maxAmmo = 0;  // as the server counted last
    std::int16_t curZoomStep = 0, prevZoomStep = 0;
    CharPoseState PoseState = CharPoseState::Pose_Stand;
    glm::vec3 deathFallDirection{0, 0, 1};  // level, from where he stood
    ReplicationData replicationData;
    std::shared_ptr<ActionManager::Passive> characterPassive;
    std::map<PlayerVoiceType, std::string> Voices;
    std::map<eVoiceType, std::string> RadioVoices;
    engine::Owned<GameWeaponSlotMgr> weaponSlotMgr;

    // How far round `vDir` is to the right of `vForward`, in degrees up to 360. Both lie flat.
    static float GetTargetDeg(const glm::vec3& vForward, const glm::vec3& vDir);

    // Slower feet are not heard: those of who walks, half as fast as one runs.
    static constexpr float MIN_MOVE_VELOCITY = 0.8f * QivData::MovementConstants::kRunSpeed;

protected:
    static constexpr float _MOVESOUNDGAP = 0.25f;  // between two steps, in seconds

    virtual void InitVoice();
    virtual void PlayDieAnim(float targetDeg, int HitNode);
    void InitGvViewer();
    void PlayAnimation(GVAnimType type, float speed);
    void SetPos(const glm::vec3& vPos);

    GameMode& _gameMode;
    engine::Ref<GvPlayerViewer> gv_Viewer;

private:
    bool IsLocalPlayer() const;          // the local player's own record
    bool IsViewedInFirstPerson() const;  // through its own eyes
    std::string VoiceSoundName(QivData::CharacterInfoTable::VoiceType type) const;
    void QivOnModelKey(QivModelObject& model, KeyType type);
    void OnAnimationSoundEvent(QivModelObject& model, eAnimationSoundEvent event);
    float AngleTo(const glm::vec3& place) const;
    void SpawnBloodDecals(const glm::vec3& point, const glm::vec3& way, bool isBody);
    void _ProcessVelocityY(const glm::vec3& vecDir);
    void PlaySound(float deltaTime, bool isMoving);
    bool HasJustSpawned() const;  // to where he starts from
    void UpdateInterpolationTime(float sinceLast);
    void AnimateLegs(float deltaTime, const glm::vec3& velocity);
    void OnFootSound(bool isLeft);
    void FadeNearCamera();
    void ClimbLadders(const glm::vec3& velocity);
    void PlayClimbing(float speed);
    void Drop(float deltaTime);
    bool HasRoomToFall(const glm::vec3& way) const;

    double LastRecvSpawnTime = 0, LastVoicePlayed = 0, _lastHitTime = 0, _lastStepTime = 0;
    double m_nLastTime = 0;                         // of the last goal, on the real-time clock
    std::optional<glm::vec3> _pendingStopPosition;  // by news that came too soon to be believed
    bool _isInterpolating = false, _wasUpdated = false, m_bHasMoved = false, _isLeftFoot = false;
    bool _isClimbing = false;
    GVAnimType _climbAnimation{};  // up or down
    static constexpr float kMinInterpolationTime = 0.1f;
    float _interpolationTime = kMinInterpolationTime;  // seconds to a goal
    std::array<float, 16> _updateIntervals{};          // between the last news while he moved
    std::size_t _updateIntervalCount = 0;
    glm::vec3 _animatedVelocity{0};  // where his legs go, 1 is running
    float _curMoveSoundTime = 0;
    ChracFxVelocityState m_eVelState = ChracFxVelocityState::CHARAC_Y_VELOCITY_ZERO;
    glm::vec3 m_vGoalPos{0}, m_vGoalDelta{0}, m_vCurGoalDelta{0}, m_vCurPos{0}, m_vVel{0};
    glm::vec3 m_vOldPos{0};  // where it stood still last
    glm::quat lookRotation{1, 0, 0, 0};
    engine::CoroutineHandle discoveredCoroutine;
};

// Every other player is an enemy, so nobody wears a team's markers.
class DMGame3rdPlayer : public Game3rdPlayer {
public:
    using Game3rdPlayer::Game3rdPlayer;
    int GetEnemyHitBoxLayer() const override;
    void SetTeam(int team) override;
};
class TMGame3rdPlayer : public Game3rdPlayer {
    using Game3rdPlayer::Game3rdPlayer;
};
class HeadShotTDGame3rdPlayer : public Game3rdPlayer {
    using Game3rdPlayer::Game3rdPlayer;
};
class HeadShotTMGame3rdPlayer : public TMGame3rdPlayer {
    using TMGame3rdPlayer::TMGame3rdPlayer;
};
class BombGame3rdPlayer : public Game3rdPlayer {
    using Game3rdPlayer::Game3rdPlayer;
};
