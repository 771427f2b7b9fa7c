// A player's figure as the others see it: its weapon, its poses, and what of it can be hit. What is asked of
// it before the figure has been fetched is done once it is there.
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

    Ref<QivGVModelObject> gv_CharacterModel;  // none until it is fetched

    // ---- the figure ----

    // False if it has to be fetched first; then it comes later.
    bool CreateModel(int characterID, int team, int index, const OnKey& modelKeyFunc,
                     const OnSound& animSoundEvt);
    void RemoveGvModel();
    void SetGV_ModelRender(bool render);
    void SetTeamOutfit(int team);  // in its colours
    void WearCostumes(const std::vector<int>& itemIDs);
    void SetAnimatorEnable(bool isEnable);

    // ---- the weapon in its hands ----

    void ChangeWeapon(int weaponID);
    void RemoveWeapon();
    void SetGV_WeaponRender(bool render);
    Ref<QivModelObject> gv_WeaponModel() const;
    Ref<QivModelObject> gv_DualWeaponModel() const;

    // ---- what it does ----

    void SetPos(const glm::vec3& pos);
    void SetLookRot(const glm::quat& rRot, bool forceClampLowerBody);
    void SetMoveVelocity(float fx, float fz);  // to its right and ahead, 1 is running
    void SetPose(CharPoseState state);

    // ---- what can be hit ----

    void SetHitBoxActiveCollider(bool isActive, bool isLocalPlayer);
    void IgnoreCollision(const Ref<engine::Collider>& collider) { gv_HitboxMgr.IgnoreCollision(collider); }
    Ref<HitBox> GetHitBox(eHitBoxType type) const { return gv_HitboxMgr.GetHitBox(type); }

    // ---- where it is; without a figure this object answers ----

    engine::SceneObject& Model_Transform() const;
    const glm::vec3& Model_Position() const { return Model_Transform().Global().position; }
    const glm::quat& LowerRotation() const { return Model_Transform().Global().rotation; }
    const glm::quat& UpperRotation() const;
    Ref<engine::SceneObject> Model_InfoPos() const;
    glm::vec3 Model_LookAtOffset() const;
    float MaxVelocity() const { return gv_CharacterModel ? 4 : 1; }
    float VelocityRate() const { return gv_CharacterModel ? 3 : 1; }

private:
    void OnCreated() override;
    bool AcquireModel(int characterID, int team, int index, const OnKey& modelKeyFunc,
                      const OnSound& animSoundEvt);
    void RunWhenLoaded(std::function<void()> request);
    bool AttachWeapon();
    void ShowWeapon();

    HitBoxManager gv_HitboxMgr;
    AssistColliderManager gv_AssistColMgr;
    std::vector<std::function<void()>> gv_DownloadCallback;
    int _weaponID = 0;
    bool _isWeaponShown = true, _canBeHit = true;
    float curSpeed = 0;
    glm::quat _lookRotation{1, 0, 0, 0};
    CharPoseState _pose{};
};
