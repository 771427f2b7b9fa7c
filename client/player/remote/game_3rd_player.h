// A player of the match as the other players see him. There is a record for everybody, also for the local
// player.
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

namespace engine {
class Animator;
}
class GameMode;
class GvPlayerViewer;
class LadderTrigger;
class QivGVModelObject;
class QivModelObject;
enum class GVAnimType : int;
enum class KeyType : int;
enum class eAnimationSoundEvent : int;
namespace QivData::CharacterInfoTable {
enum class VoiceType : int;
}

enum class CharPoseState : int { Pose_Stand, Pose_Sit, Pose_Dash, Pose_Walk };
// What a player calls out by himself.
enum class PlayerVoiceType : int { LocateEnemy, Reload, KillEnemy, EnemySniper, EnemyMachineGun, C4Deplite };
// Radio messages that a player can choose.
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
// Whether a player moves up or down, for example on stairs. While he does, only the events in his animation
// clips play footsteps. On level ground, footsteps are also played at regular intervals.
enum class ChracFxVelocityState : int {
    CHARAC_Y_VELOCITY_UP,
    CHARAC_Y_VELOCITY_DOWN,
    CHARAC_Y_VELOCITY_ZERO
};

// Numbers that the server counts for each player.
struct ReplicationData {
    int _kill = 0, _death = 0, _assist = 0;
    int _hp = 0, _ap = 0;  // health, armour
    int _score = 0;
};

class Game3rdPlayer : public engine::Object {
public:
    static constexpr int OBSERVER_TEAM = 2;
    using WeaponList = std::vector<QivServerCommon::BaseProtocol::EquipWeaponInfo>;

    explicit Game3rdPlayer(GameMode& gameMode);
    ~Game3rdPlayer() override;

    // ---- joining and leaving the match ----

    virtual void Init(const std::string& userKey, int index, int teamNumber, int characterItemID,
                      const std::string& userName, const WeaponList* equipWeaponInfos);
    virtual void CreateGvViewer();
    virtual void CreateModel(bool isMatchWaiting);
    void ExitWorld();

    // ---- messages from the server ----

    void Teleport(const glm::vec3& pos, const glm::quat& rotation, CharPoseState pose);
    virtual void OnRespawn(const glm::vec3& pos, const glm::quat& rotation);
    virtual void OnDie(const glm::vec3& attackPos, int attackWeaponIndex, int bodyPart);
    // The server says that the player is at this position now. His character model moves there smoothly.
    virtual void SetGoalPos(const glm::vec3& position, const glm::vec3& velocity);
    void SetLookRot(const glm::quat& rotation, bool forceClampLowerBody);
    void OnHit(const glm::vec3& attackPos, int bodyPart);
    void OnMsgFire(int weaponItemID, const std::vector<glm::vec3>& pelletDirections);
    void OnKnifeAttack(int attackerIndex, int weaponItemID, int attackType);
    void OnThrowGrenade(int throwerIndex, int weaponItemID, const glm::vec3& position,
                        const glm::vec3& velocity);
    void PlayGrenadeWarning() const;  // the player's voice warns of a grenade
    void OnFireLauncher(int shooterIndex, int weaponItemID, const glm::vec3& start, const glm::vec3& target);
    void OnReload();
    void OnGvAnimSync(int startedAnimation);  // a GamePlayer::GVSyncIndex
    void SetPoseState(CharPoseState state);
    void SetCurZoomStep(std::int16_t zoomStep);
    void ChangeWeapon(int weaponItemID);
    void RemoveWeapon();
    virtual void PlayVoice(PlayerVoiceType voiceType);
    void WaitSetIsDiscoveredEnemy();  // shows the player on the enemies' map for some seconds

    // ---- the character model that shows the player to the others ----

    // Shows or removes the light that marks the character model as an enemy. `team` is relative to the local
    // player: 0 is an enemy, and any other value removes the light.
    virtual void SetTeam(int team);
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
    glm::quat Gv_Rotation() const;  // where the legs point
    glm::quat Gv_LookRot() const;
    engine::Ref<HitBox> GetGvHitBox(eHitBoxType type) const;
    virtual int GetEnemyHitBoxLayer() const;  // a mask of all layers with hit boxes of enemies
    // A value of the current weapon after all buffs of the player, see ActionManager::GetBuffedWeaponValue.
    float GetBuffedValue(ItemFuncType type) const;
    engine::Ref<engine::SceneObject> Gv_InfoPos() const;  // where the HUD shows name and health
    glm::vec3 Gv_LookAtOffset() const;  // from the model's feet to where a camera looks at it
    bool IsSuperMode() const;           // protected for the first seconds after a respawn

    std::string ukey = "none";  // key of the user's account
    std::string strUserName;
    int playerIndex = -1;
    int team = -1;
    int characterID = 0;  // item id
    int exp = 0;          // experience points
    bool IsDead = false;
    bool isParticipate = false;      // has spawned in this round
    bool isDiscoveredEnemy = false;  // enemies see the player on their map
    bool isZoomedIn = false;
    float respawnTime = 2000;  // milliseconds
    int lastKillerIndex = -1;
    int ShootedPlayer = -1;  // index of the player who hit this one last
    int killStreak = 0;
    int curWeaponItemID = 1;
    const WEAPONINFO* curWeaponInfo = nullptr;
    int roundsInMagazine = 0;  // rounds left in the magazine
    int maxAmmo = 0;           // rounds in reserve
    std::int16_t curZoomStep = 0, prevZoomStep = 0;
    CharPoseState PoseState = CharPoseState::Pose_Stand;
    glm::vec3 deathFallDirection{0, 0, 1};  // to which side the player fell when he died
    ReplicationData replicationData;
    std::shared_ptr<ActionManager::Passive> characterPassive;
    // The names of the sounds for what the player calls out by himself, and for his radio messages.
    std::map<PlayerVoiceType, std::string> Voices;
    std::map<eVoiceType, std::string> RadioVoices;
    engine::Owned<GameWeaponSlotMgr> weaponSlotMgr;

    // The angle from `vForward` to `vDir`, clockwise and in degrees from 0 to 360. Both are horizontal.
    static float GetTargetDeg(const glm::vec3& vForward, const glm::vec3& vDir);

    // Slower players make no footsteps. Walking is half as fast as running, and therefore silent.
    static constexpr float MIN_MOVE_VELOCITY = 0.8f * QivData::MovementConstants::kRunSpeed;

protected:
    static constexpr float _MOVESOUNDGAP = 0.25f;  // seconds between two footsteps

    virtual void InitVoice();
    virtual void PlayDieAnim(float targetDeg, int bodyPart);
    void InitGvViewer();
    void PlayAnimation(GVAnimType type, float speed = 1);
    void SetPos(const glm::vec3& position);

    GameMode& _gameMode;
    engine::Ref<GvPlayerViewer> gv_Viewer;

private:
    bool IsLocalPlayer() const;
    bool IsViewedInFirstPerson() const;                    // the camera looks through this player's eyes
    engine::Ref<QivGVModelObject> CharacterModel() const;  // null until the model has been loaded
    engine::Ref<engine::Animator> CharacterAnimator() const;
    std::string VoiceSoundName(QivData::CharacterInfoTable::VoiceType type) const;
    void QivOnModelKey(QivModelObject& model, KeyType type);
    void OnAnimationSoundEvent(QivModelObject& model, eAnimationSoundEvent event);
    void PlayCharacterAnimation(int armsAnimation);
    void SetZoomed(bool isZoomed);
    void ResetMatchState();
    void EquipStartingWeapons(const WeaponList& weapons);
    void InitRadioVoices();
    void WearCostumes();
    void ReportModelReady(bool isLoaded);
    engine::Ref<engine::SceneObject> FindMuzzle(bool isLeftOfPair) const;
    void ShowShot(const WEAPONINFO& weapon, bool isLeftOfPair,
                  const std::vector<glm::vec3>& pelletDirections);
    void ShowPellet(const WEAPONINFO& weapon, const glm::vec3& start, const glm::vec3& direction);
    static void SpawnMuzzleFlash(const engine::Ref<engine::SceneObject>& muzzle);
    float AngleTo(const glm::vec3& position) const;
    void UsePendingStopPosition();
    float OpacityNearCamera() const;
    void MarkAsSpawned();
    void StandOnGround(const glm::vec3& position, const glm::quat& rotation);
    void ShowWeapon(bool isShown);
    void SetUpperBodyFree(bool isFree);
    void FallDead(bool isHeadShot);
    void FallTowards(const glm::vec3& direction, GVAnimType animation);
    void Bleed(eHitBoxType bodyPart, const glm::vec3& attackPos);
    glm::vec3 WoundPosition(eHitBoxType bodyPart) const;
    void PlayDeathCry() const;
    void SpawnBloodDecals(const glm::vec3& wound, const glm::vec3& shotDirection, bool isBody);
    void _ProcessVelocityY(const glm::vec3& vecDir);
    void PlaySound(float deltaTime);
    bool HasJustSpawned() const;
    void UpdateInterpolationTime(float sinceLastUpdate);
    void StartInterpolation(const glm::vec3& position, const glm::vec3& velocity);
    void InterpolatePosition(float deltaTime, bool isUpToDate);
    void MoveTowardsGoal(float deltaTime);
    bool IsPositionUpToDate() const;
    void UpdateHasMoved(const glm::vec3& velocity);
    bool IsFootstepAudible() const;
    void AnimateLegs(float deltaTime, const glm::vec3& velocity);
    void OnFootSound(bool isLeft);
    void FadeNearCamera();
    void ClimbLadders(const glm::vec3& velocity);
    const LadderTrigger* FindClimbedLadder(const glm::vec3& velocity) const;
    void SetClimbing(bool isClimbing);
    void PlayClimbing(float speed);
    void FallAfterDeath(float deltaTime);
    bool HasRoomToFall(const glm::vec3& direction) const;

    double LastRecvSpawnTime = 0;  // when the player was spawned last, in game time
    double LastVoicePlayed = 0, _lastHitTime = 0, _lastStepTime = 0;

    // ---- movement: each update from the server gives a goal, and the model moves there smoothly ----

    double m_nLastTime = 0;  // when the server last sent the player's position, in real time
    // A position from the server at which the player stands still. The message arrived right after his
    // respawn and may have been sent before it, so the position is only used a little later.
    std::optional<glm::vec3> _pendingStopPosition;
    bool _isInterpolating = false;  // the model is still on its way to the position that the server has sent
    bool _wasUpdated = false;       // false until the first frame has put the model in its place
    static constexpr float kMinInterpolationTime = 0.1f;
    float _interpolationTime = kMinInterpolationTime;  // seconds that the model takes to each goal
    std::array<float, 16> _updateIntervals{};          // seconds between the last updates of a moving player
    std::size_t _updateIntervalCount = 0;
    glm::vec3 m_vGoalPos{0}, m_vCurPos{0};
    glm::vec3 m_vGoalDelta{0};     // velocity at which the model reaches the goal after _interpolationTime
    glm::vec3 m_vCurGoalDelta{0};  // m_vGoalDelta, smoothed over several frames
    glm::vec3 m_vVel{0};           // velocity that the server has sent
    glm::quat lookRotation{1, 0, 0, 0};

    // ---- legs and footsteps ----

    glm::vec3 _animatedVelocity{0};  // speed of the leg animation; 1 is running
    bool _isClimbing = false;
    GVAnimType _climbAnimation{};  // up or down
    bool _isLeftFoot = false;
    float _curMoveSoundTime = 0;  // seconds since the last footstep
    bool m_bHasMoved = false;  // the player is more than one world unit away from where he last stood still
    glm::vec3 m_vOldPos{0};    // where the player last stood still
    ChracFxVelocityState m_eVelState = ChracFxVelocityState::CHARAC_Y_VELOCITY_ZERO;

    engine::CoroutineHandle discoveredCoroutine;
};

// A player in death match. Everybody is an enemy of everybody, so nobody wears the marker of a team.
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
