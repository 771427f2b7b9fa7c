// The first-person view of the local player, or of the player whom he watches: arms, weapon, muzzle flash and
// zoom.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <string>

#include "engine/core/coroutine.h"
#include "engine/core/signal.h"

namespace engine {
class SceneObject;
}
class AK47Controller;
class PlayerWeapon;
class QivModelObject;
class QivPVModelObject;
struct AttackRayResult;
struct WEAPONINFO;
enum class KeyType : int;
enum class eAnimationSoundEvent : int;
enum PV_ANIM_IDX : int;
enum class PV_ANIM_STATE : int;

class PvPlayerViewer : public engine::Object {
public:
    using OnKey = engine::Handler<QivModelObject&, KeyType>;

    PvPlayerViewer();
    ~PvPlayerViewer() override;

    void Initialize();
    void OnExitWorld();

    void ChangePVModel(int characterID);
    void SetWeaponModel(int itemID);
    void SetZoom(const WEAPONINFO& weapon, int toZoomStep, int prevZoomStep, bool isImmediate);
    void SetSuperMode(float seconds);  // the arms glow while the player can't be hurt
    void ResetCameraFov(const WEAPONINFO& weapon);
    // Turns the weapon by these angles (pitch and yaw, in radians) from the direction in which the camera
    // looks.
    void TurnWeapon(const glm::vec2& angles);
    void SetSitDown(bool isSit, bool isImmediate);

    void PlayPVAnimation(PV_ANIM_IDX animationIndex, float animationSpeed);
    void SetAnimatorSpeed(float speed);
    bool IsAnimationBlending() const;  // the arms have only just begun their current animation
    void ResetWeaponAnimationState();
    void StartReload(float buffedSpeed);
    void FinishReload();
    void SetOnAnimationKeyEvent(OnKey callBack);
    AK47Controller& getAnimStateController() const;

    void PlayFireEffect(const WEAPONINFO& weaponInfo, bool isLeftWeapon);
    void PlayTracerEffect(const WEAPONINFO& weapon, const AttackRayResult& rayResult,
                          const glm::vec3& shootDir, bool isDualLeft);
    glm::vec3 PlayLauncherEffect(const PlayerWeapon& weapon, const glm::vec3& targetPos, int characterIdx);
    void PlayHealEffect();

    int currentCharacterID = -1;
    int currentWeapon = -1;  // item id of the weapon that is shown
    glm::vec3 cameraPos{0};  // position of the eyes relative to the player's feet

private:
    struct State;

    void SetCharacter(int characterID);
    void ListenToAnimationEvents(QivPVModelObject& arms);
    void RemoveArms();
    void OnModelKey(QivModelObject& model, KeyType key);
    void OnAnimationSoundEvent(QivModelObject& model, eAnimationSoundEvent eventKey);
    void PlayArmsState(PV_ANIM_STATE state, float animationSpeed);
    float StateSpeed(PV_ANIM_STATE state, float animationSpeed) const;
    void ApplyPoseNow();
    void PlayWeaponAnimation(const std::string& animName);
    engine::Ref<engine::SceneObject> GetWeaponSocket(const WEAPONINFO& weapon, const std::string& socketName,
                                                     bool isDualWeaponSocket) const;
    void ShowLoadedRocket(bool isShown);
    void MoveFiredWeapon(bool isLeftWeapon);
    static void SpawnMuzzleFlash(const WEAPONINFO& weapon, const engine::Ref<engine::SceneObject>& muzzle);
    void ConfirmHit(bool isHeadShot);
    glm::vec3 MuzzlePosition(const WEAPONINFO& weapon, bool isDualLeft) const;
    float ReloadSpeed() const;

    void ShowArms(bool isShown);
    void ShowNormalView(const WEAPONINFO& weapon);
    void ShowFirstZoom(const WEAPONINFO& weapon, int prevZoomStep, bool isImmediate);
    void MoveArmsToEye(const WEAPONINFO& weapon, bool isImmediate);
    void ReplaceArmsByScope();
    static void HideCrossHair();
    void SetZoomCameraFov(const WEAPONINFO& weapon, int toZoomStep, bool isImmediate);
    void SetPVModelCameraFov(const WEAPONINFO& weapon, bool isImmediate);
    void PlaceArms(const glm::vec3& position, const glm::quat& rotation);
    void StartMovingArms(const glm::vec3& position, const glm::quat& rotation);
    engine::Coroutine ZoomWorldCamera(float target, float speed);
    engine::Coroutine ZoomPVCamera(float startFov, float endFov);
    engine::Coroutine MoveArms(glm::vec3 targetPosition, glm::quat targetRotation);
    engine::Coroutine MoveCameraHeight(bool isSit);

    std::unique_ptr<State> _state;
    long _lastHitFrame = 0;  // number of the frame in which the player last heard that he has hit somebody
};
