// What the watched player sees of itself: arms, weapon, muzzle flash, zoom.
#pragma once

#include <functional>
#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>

#include "engine/core/routine.h"

class AK47Controller;
class PlayerWeapon;
class QivModelObject;
class QivPVModelObject;
struct AttackRayResult;
struct WEAPONINFO;
enum class KeyType : int;
enum PV_ANIM_IDX : int;

class PvPlayerViewer : public engine::Object {
public:
    using OnKey = std::function<void(QivModelObject&, KeyType)>;

    PvPlayerViewer();
    ~PvPlayerViewer() override;

    void Initialize();
    void OnExitWorld();

    void ChangePVModel(int _characterID);
    void SetWeaponModel(int itemID);
    void SetZoom(const WEAPONINFO& weapon, int toZoomStep, int prevZoomStep, bool isImmediate);
    void SetSuperMode(float seconds);  // arms gleam while nothing can hurt
    void ResetCameraFov(const WEAPONINFO& weapon);
    void SetSitDown(bool isSit, bool isImmediate);

    void PlayPVAnimation(PV_ANIM_IDX animationIndex, float animationSpeed);
    void SetAnimatorSpeed(float speed);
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
    std::unique_ptr<Parts> parts_;
};
