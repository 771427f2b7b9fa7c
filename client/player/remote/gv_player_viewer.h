// The third-person view of a player: the character model with its weapon, poses and hit boxes. The model may
// have to be downloaded first. Calls before that are remembered, and take effect as soon as the model is
// loaded.
#pragma once

#include <functional>
#include <vector>

#include "client/player/assist_collider.h"
#include "client/world/models/qiv_gv_model_object.h"

enum class CharPoseState : int;

class GvPlayerViewer : public engine::Component {
public:
    template <class T>
    using Ref = engine::Ref<T>;
    using OnKey = engine::Handler<QivModelObject&, KeyType>;
    using OnSound = engine::Handler<QivModelObject&, eAnimationSoundEvent>;

    Ref<QivGVModelObject> gv_CharacterModel;  // null until it has been loaded

    // ---- the model ----

    // Returns false if the model has to be downloaded first, and creates it after that.
    bool CreateModel(int characterID, int team, int index, const OnKey& onAnimationEvent,
                     const OnSound& onSoundEvent);
    void RemoveGvModel();
    void SetGV_ModelRender(bool render);
    void SetTeamOutfit(int team);  // clothes in the team's colours
    void WearCostumes(const std::vector<int>& itemIDs);
    void SetAnimatorEnable(bool isEnable);

    // ---- the weapon ----

    void ChangeWeapon(int weaponID);
    void RemoveWeapon();
    void SetGV_WeaponRender(bool render);
    Ref<QivModelObject> gv_WeaponModel() const;
    Ref<QivModelObject> gv_DualWeaponModel() const;  // the left one of a pair

    // ---- movement ----

    void SetPos(const glm::vec3& pos);
    void SetLookRot(const glm::quat& rRot, bool forceClampLowerBody);
    void SetMoveVelocity(float right, float forward);  // for the leg animation; 1 is running
    void SetPose(CharPoseState state);

    // ---- collisions ----

    void SetHitBoxActiveCollider(bool isActive, bool isLocalPlayer);
    void IgnoreCollision(const Ref<engine::Collider>& collider) { gv_HitboxMgr.IgnoreCollision(collider); }
    Ref<HitBox> GetHitBox(eHitBoxType type) const { return gv_HitboxMgr.GetHitBox(type); }

    // ---- position and rotation; those of this object while there is no model ----

    engine::SceneObject& Model_Transform() const;
    const glm::vec3& Model_Position() const { return Model_Transform().WorldPose().position; }
    const glm::quat& LowerRotation() const { return Model_Transform().WorldPose().rotation; }
    const glm::quat& UpperRotation() const;
    Ref<engine::SceneObject> Model_InfoPos() const;  // where the HUD shows name and health
    glm::vec3 Model_LookAtOffset() const;
    // Speeds for the leg animation, in world units per second. Above MaxVelocity, the legs move no faster.
    // VelocityRate is the speed that SetMoveVelocity gets as 1.
    float MaxVelocity() const { return gv_CharacterModel ? 4 : 1; }
    float VelocityRate() const { return gv_CharacterModel ? 3 : 1; }

private:
    void OnCreated() override;
    bool AcquireModel(int characterID, int team, int index, const OnKey& onAnimationEvent,
                      const OnSound& onSoundEvent);
    void ApplyWaitingCalls();
    void RunWhenLoaded(std::function<void()> action);
    bool AttachWeapon();
    void ShowWeapon();

    HitBoxManager gv_HitboxMgr;
    AssistColliderManager gv_AssistColMgr;
    std::vector<std::function<void()>> gv_DownloadCallback;  // what to do once the model has been loaded
    int _weaponID = 0;                                       // item id
    bool _isWeaponShown = true, _canBeHit = true;
    float curSpeed = 0;  // speed of the leg animation
    glm::quat _lookRotation{1, 0, 0, 0};
    CharPoseState _pose{};
};
