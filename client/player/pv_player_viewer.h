// What the watched player sees of itself: arms, weapon, muzzle flash, zoom.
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

class PvPlayerViewer : public engine::Object {
public:
    using OnKey = engine::Handler<QivModelObject&, KeyType>;

    PvPlayerViewer();
    ~PvPlayerViewer() override;

    void Initialize();
    void OnExitWorld();

    void ChangePVModel(int _characterID);
    void SetWeaponModel(int itemID);
    void SetZoom(const WEAPONINFO& weapon, int toZoomStep, int prevZoomStep, bool isImmediate);
    void SetSuperMode(float seconds);  // arms gleam while nothing can hurt
    void ResetCameraFov(const WEAPONINFO& weapon);
    void SetSightOffset(
        const glm::vec2& angles);  // up and aside, to where shots go past what the eyes look at
    void SetSitDown(bool isSit, bool isImmediate);

    void PlayPVAnimation(PV_ANIM_IDX animationIndex, float animationSpeed);
    void SetAnimatorSpeed(float speed);
    bool IsAnimationBlending() const;  // the arms have only begun to do what they do
    void ResetWeaponAnimationState();
    void StartReload(float buffedSpeed);
    void FinishReload();
    void SetOnAnimationKeyEvent(OnKey callBack);
    AK47Controller& getAnimStateController() const;

    void PlayFireEffect(const WEAPONINFO& weaponInfo, bool isDualLeft);
    void PlayTracerEffect(const WEAPONINFO& weapon, const AttackRayResult& rayResult,
                          const glm::vec3& shootDir, bool isDualLeft);
    glm::vec3 PlayLauncherEffect(const PlayerWeapon& weapon, const glm::vec3& targetPos, int characterIdx);
    void PlayHealEffect();

    int currentCharacterID = -1;
    int currentWeapon = -1;  // the item shown
    glm::vec3 cameraPos{0};  // of the eyes, from the player's feet

private:
    struct Parts;

    void SetCharacter(int _characterID);
    void OnAnimationSoundEvent(QivModelObject& model, eAnimationSoundEvent eventKey);
    void PlayWeaponAnimation(const std::string& animName);
    engine::Ref<engine::SceneObject> GetWeaponSocket(const WEAPONINFO& weapon, const std::string& socketName,
                                                     bool isDualWeaponSocket) const;
    void ShowLoadedRocket(bool shown);
    glm::vec3 MuzzlePosition(const WEAPONINFO& weapon, bool isDualLeft) const;  // as the game camera sees it
    float ReloadSpeed() const;  // of whoever is watched; 0 if nobody is

    void ShowModel(bool shown);
    void SetZoomCameraFov(const WEAPONINFO& weapon, int toZoomStep, bool isImmediate);
    void SetPVModelCameraFov(const WEAPONINFO& weapon, bool isImmediate);
    void PlaceModel(const glm::vec3& position, const glm::quat& rotation, bool isSmoothMove);
    engine::Coroutine ZoomGameCamera(float target, float speed);
    engine::Coroutine ZoomPVCamera(float from, float to);
    engine::Coroutine MoveModel(glm::vec3 position, glm::quat rotation);
    engine::Coroutine MoveCameraHeight(bool isSit);

    std::unique_ptr<Parts> _parts;
    long _lastHitFrame = 0;  // in which frame
};
