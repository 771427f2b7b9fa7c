#include "client/player/remote/gv_player_viewer.h"

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "client/login/options/game_option.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/physics/collider.h"

using namespace engine;

void GvPlayerViewer::OnCreated() {
    if (auto* const loader = Define::QivDataLoader()) loader->StartLoadCoroutine(10);
}

// ---- the figure ----

bool GvPlayerViewer::CreateModel(int characterID, int team, int index, const OnKey& modelKeyFunc,
                                 const OnSound& animSoundEvt) {
    const auto take = [=, this] {
        return AcquireModel(characterID, team, index, modelKeyFunc, animSoundEvt);
    };
    if (take()) return true;
    Define::QivGVModelFactory().DownloadCharacterAsset(characterID, {this, take});
    return false;
}

bool GvPlayerViewer::AcquireModel(int characterID, int team, int index, const OnKey& modelKeyFunc,
                                  const OnSound& animSoundEvt) {
    gv_CharacterModel = Define::QivGVModelFactory().GetCharacterGVModel(characterID);
    if (!gv_CharacterModel) return false;
    gv_CharacterModel->_OnModelKeyFunc = modelKeyFunc;
    gv_CharacterModel->_onAnimationSoundEvent = animSoundEvt;
    gv_CharacterModel->Owner().SetPosition(Owner().Global().position);
    gv_HitboxMgr.Init(&gv_CharacterModel->Owner(), index, team, characterID);
    gv_AssistColMgr.Init(index, gv_HitboxMgr);
    for (const auto& request : std::exchange(gv_DownloadCallback, {})) request();
    gv_HitboxMgr.SetActiveCollider(_canBeHit);
    SetLookRot(_lookRotation, true);
    SetPose(_pose);
    return true;
}

void GvPlayerViewer::RunWhenLoaded(std::function<void()> request) {
    if (gv_CharacterModel)
        request();
    else
        gv_DownloadCallback.push_back(std::move(request));
}

void GvPlayerViewer::RemoveGvModel() {
    gv_DownloadCallback.clear();
    gv_AssistColMgr.ClearAssistCollider();
    gv_HitboxMgr = {};
    const auto model = std::exchange(gv_CharacterModel, nullptr);
    if (!model) return;
    model->_OnModelKeyFunc = {};
    model->_onAnimationSoundEvent = {};
    Define::QivGVModelFactory().Remove3rdPlayer(model);
}

void GvPlayerViewer::SetGV_ModelRender(bool render) {
    RunWhenLoaded([this, render] {
        gv_CharacterModel->SetShadowCastingMode(render ? Renderer::Shadows::On : Renderer::Shadows::Off);
        render ? gv_CharacterModel->Show() : gv_CharacterModel->Hide();
    });
}

void GvPlayerViewer::SetTeamOutfit(int team) {
    RunWhenLoaded([this, team] { gv_CharacterModel->SetTeamOutfit(team); });
}

void GvPlayerViewer::WearCostumes(const std::vector<int>& itemIDs) {
    RunWhenLoaded([this, itemIDs] { gv_CharacterModel->WearCostumes(itemIDs); });
}

void GvPlayerViewer::SetAnimatorEnable(bool isEnable) {
    RunWhenLoaded([this, isEnable] {
        if (const auto& animator = gv_CharacterModel->GetAnimator()) animator->SetEnabled(isEnable);
    });
}

// ---- the weapon in its hands ----

Ref<QivModelObject> GvPlayerViewer::gv_WeaponModel() const {
    return gv_CharacterModel ? gv_CharacterModel->weaponObj : nullptr;
}
Ref<QivModelObject> GvPlayerViewer::gv_DualWeaponModel() const {
    return gv_CharacterModel ? gv_CharacterModel->_DualWeaponObj : nullptr;
}

void GvPlayerViewer::ChangeWeapon(int weaponID) {
    _weaponID = weaponID;
    RunWhenLoaded([this] {
        if (!AttachWeapon())
            Define::QivGVModelFactory().DownloadWeaponAssets(_weaponID,
                                                             {this, &GvPlayerViewer::AttachWeapon});
    });
}

// The one wanted now, which may be another than the one that has just arrived. False if its clips are
// missing.
bool GvPlayerViewer::AttachWeapon() {
    if (!gv_CharacterModel ||
        Define::QivGVModelFactory().ChangeWeapondDummy(gv_CharacterModel, _weaponID) < 0)
        return false;
    if (const auto& animator = gv_CharacterModel->GetAnimator())
        animator->speed = GameOption::Current().ReloadRateDefault;
    ShowWeapon();
    return true;
}

void GvPlayerViewer::RemoveWeapon() {
    if (gv_WeaponModel()) Define::QivGVModelFactory().RemoveWeapon(gv_CharacterModel);
}

void GvPlayerViewer::SetGV_WeaponRender(bool render) {
    _isWeaponShown = render;
    ShowWeapon();
}

void GvPlayerViewer::ShowWeapon() {
    for (const auto& weapon : {gv_WeaponModel(), gv_DualWeaponModel()}) {
        if (!weapon) continue;
        weapon->SetShadowCastingMode(Renderer::Shadows::Off);
        _isWeaponShown ? weapon->Show() : weapon->Hide();
    }
}

// ---- what it does ----

void GvPlayerViewer::SetPos(const glm::vec3& pos) {
    Owner().SetPosition(pos);
    if (gv_CharacterModel) gv_CharacterModel->Owner().SetPosition(pos);
}

void GvPlayerViewer::SetLookRot(const glm::quat& rRot, bool forceClampLowerBody) {
    _lookRotation = rRot;
    const glm::vec3 angles = ToEuler(rRot);
    Owner().SetRotation(FromEuler({0, angles.y, angles.z}));
    if (!gv_CharacterModel) return;
    gv_CharacterModel->SetLookRot(rRot, curSpeed > 0.1f);
    if (forceClampLowerBody) gv_CharacterModel->ForceClampLowerBody();
}

void GvPlayerViewer::SetMoveVelocity(float fx, float fz) {
    curSpeed = std::abs(fx) + std::abs(fz);
    if (!gv_CharacterModel || !gv_CharacterModel->GetAnimator()) return;
    gv_CharacterModel->GetAnimator()->SetFloat("Move_X", fx);
    gv_CharacterModel->GetAnimator()->SetFloat("Move_Z", fz);
}

void GvPlayerViewer::SetPose(CharPoseState state) {
    _pose = state;
    if (state == CharPoseState::Pose_Dash || !gv_CharacterModel || !gv_CharacterModel->GetAnimator()) return;
    gv_CharacterModel->GetAnimator()->SetBool("sit", state == CharPoseState::Pose_Sit);
    gv_CharacterModel->GetAnimator()->SetBool("walk", state == CharPoseState::Pose_Walk);
    gv_CharacterModel->SetDashAnim(false);
}

// ---- what can be hit ----

// The local player's own figure never stands in his way.
void GvPlayerViewer::SetHitBoxActiveCollider(bool isActive, bool isLocalPlayer) {
    gv_HitboxMgr.SetActiveCollider(_canBeHit = isActive);
    RunWhenLoaded([this, on = isActive && !isLocalPlayer] {
        if (const auto body = gv_CharacterModel->Owner().Get<BoxCollider>()) body->SetEnabled(on);
    });
}

// ---- where it is ----

SceneObject& GvPlayerViewer::Model_Transform() const {
    return gv_CharacterModel ? gv_CharacterModel->Owner() : Owner();
}
const glm::quat& GvPlayerViewer::UpperRotation() const {
    return gv_CharacterModel ? gv_CharacterModel->GetLookRot() : Owner().Global().rotation;
}
Ref<SceneObject> GvPlayerViewer::Model_InfoPos() const {
    return gv_CharacterModel && gv_CharacterModel->InfoPos ? gv_CharacterModel->InfoPos : &Owner();
}
glm::vec3 GvPlayerViewer::Model_LookAtOffset() const {
    return gv_CharacterModel ? gv_CharacterModel->_lookAtOffset : glm::vec3(0, 4.1f, 0);
}
