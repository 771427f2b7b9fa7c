#include "client/player/remote/gv_player_viewer.h"

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "client/login/options/game_option.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "engine/physics/collider.h"

using namespace engine;

// Loads up to ten models at a time, because the match waits for those of all players.
void GvPlayerViewer::OnCreated() {
    constexpr int kParallelLoads = 10;
    if (auto* const loader = Define::QivDataLoader()) loader->StartLoadCoroutine(kParallelLoads);
}

// ---- the model ----

// Creates the character model at once, or after downloading it. `index` is the player's number in the match.
// Returns whether the model exists already.
bool GvPlayerViewer::CreateModel(int characterID, int team, int index, const OnKey& onAnimationEvent,
                                 const OnSound& onSoundEvent) {
    const auto acquireModel = [=, this] {
        return AcquireModel(characterID, team, index, onAnimationEvent, onSoundEvent);
    };
    if (acquireModel()) return true;
    Define::QivGVModelFactory().DownloadCharacterAsset(characterID, {this, acquireModel});
    return false;
}

// Gets the character's third-person model from the factory, and applies all calls that had to wait for it.
// `index` is the player's number in the match. Returns false if the model hasn't been downloaded yet.
bool GvPlayerViewer::AcquireModel(int characterID, int team, int index, const OnKey& onAnimationEvent,
                                  const OnSound& onSoundEvent) {
    gv_CharacterModel = Define::QivGVModelFactory().GetCharacterGVModel(characterID);
    if (!gv_CharacterModel) return false;
    gv_CharacterModel->_OnModelKeyFunc = onAnimationEvent;
    gv_CharacterModel->_onAnimationSoundEvent = onSoundEvent;
    gv_CharacterModel->Owner().SetPosition(Owner().WorldPose().position);
    gv_HitboxMgr.Init(&gv_CharacterModel->Owner(), index, team, characterID);
    gv_AssistColMgr.Init(index, gv_HitboxMgr);  // for aim assist
    ApplyWaitingCalls();
    return true;
}

// Gives the new model everything that was set while it was being downloaded.
void GvPlayerViewer::ApplyWaitingCalls() {
    const auto waitingCalls = std::exchange(gv_DownloadCallback, {});
    for (const auto& call : waitingCalls) call();
    gv_HitboxMgr.SetActiveCollider(_canBeHit);
    SetLookRot(_lookRotation, /*forceClampLowerBody=*/true);  // turns the legs at once, too
    SetPose(_pose);
}

// Runs the action at once if the model is loaded, otherwise when it has been.
void GvPlayerViewer::RunWhenLoaded(std::function<void()> action) {
    if (gv_CharacterModel)
        action();
    else
        gv_DownloadCallback.push_back(std::move(action));
}

// Gives the model back to the factory, which reuses it for other characters.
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

// ---- the weapon ----

Ref<QivModelObject> GvPlayerViewer::gv_WeaponModel() const {
    return gv_CharacterModel ? gv_CharacterModel->weaponObj : nullptr;
}

Ref<QivModelObject> GvPlayerViewer::gv_DualWeaponModel() const {
    return gv_CharacterModel ? gv_CharacterModel->_DualWeaponObj : nullptr;
}

// Puts a weapon into the character's hands, after downloading it if necessary.
void GvPlayerViewer::ChangeWeapon(int weaponID) {
    _weaponID = weaponID;
    RunWhenLoaded([this] {
        if (AttachWeapon()) return;
        Define::QivGVModelFactory().DownloadWeaponAssets(_weaponID, {this, &GvPlayerViewer::AttachWeapon});
    });
}

// Attaches the player's current weapon, which may have changed since its download began. Returns false if its
// animations haven't been downloaded.
bool GvPlayerViewer::AttachWeapon() {
    if (!gv_CharacterModel) return false;
    const int result = Define::QivGVModelFactory().ChangeWeapondDummy(gv_CharacterModel, _weaponID);
    if (result < 0) return false;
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

// Shows or hides the weapon, as the last call of SetGV_WeaponRender demands.
void GvPlayerViewer::ShowWeapon() {
    for (const auto& weapon : {gv_WeaponModel(), gv_DualWeaponModel()}) {
        if (!weapon) continue;
        weapon->SetShadowCastingMode(Renderer::Shadows::Off);
        _isWeaponShown ? weapon->Show() : weapon->Hide();
    }
}

// ---- movement ----

void GvPlayerViewer::SetPos(const glm::vec3& pos) {
    Owner().SetPosition(pos);
    if (gv_CharacterModel) gv_CharacterModel->Owner().SetPosition(pos);
}

// Turns the character to where the player looks. The upper body turns first, and the legs follow. With
// `forceClampLowerBody` the whole body turns at once.
void GvPlayerViewer::SetLookRot(const glm::quat& rRot, bool forceClampLowerBody) {
    constexpr float kMinSpeed = 0.1f;
    _lookRotation = rRot;
    const glm::vec3 angles = ToEuler(rRot);
    Owner().SetRotation(FromEuler({0, angles.y, angles.z}));
    if (!gv_CharacterModel) return;
    const bool isMoving = curSpeed > kMinSpeed;
    gv_CharacterModel->SetLookRot(rRot, isMoving);
    if (forceClampLowerBody) gv_CharacterModel->ForceClampLowerBody();
}

void GvPlayerViewer::SetMoveVelocity(float right, float forward) {
    curSpeed = std::abs(right) + std::abs(forward);
    if (!gv_CharacterModel || !gv_CharacterModel->GetAnimator()) return;
    gv_CharacterModel->GetAnimator()->SetFloat("Move_X", right);
    gv_CharacterModel->GetAnimator()->SetFloat("Move_Z", forward);
}

void GvPlayerViewer::SetPose(CharPoseState state) {
    _pose = state;
    if (state == CharPoseState::Pose_Dash || !gv_CharacterModel || !gv_CharacterModel->GetAnimator()) return;
    gv_CharacterModel->GetAnimator()->SetBool("sit", state == CharPoseState::Pose_Sit);
    gv_CharacterModel->GetAnimator()->SetBool("walk", state == CharPoseState::Pose_Walk);
    gv_CharacterModel->SetDashAnim(false);
}

// ---- collisions ----

// Lets shots hit the character, and makes it an obstacle for other players. The local player's own model
// never is an obstacle, because it would block him.
void GvPlayerViewer::SetHitBoxActiveCollider(bool isActive, bool isLocalPlayer) {
    _canBeHit = isActive;
    gv_HitboxMgr.SetActiveCollider(isActive);
    const bool isObstacle = isActive && !isLocalPlayer;
    RunWhenLoaded([this, isObstacle] {
        if (const auto body = gv_CharacterModel->Owner().Get<BoxCollider>()) body->SetEnabled(isObstacle);
    });
}

// ---- position and rotation ----

SceneObject& GvPlayerViewer::Model_Transform() const {
    return gv_CharacterModel ? gv_CharacterModel->Owner() : Owner();
}
const glm::quat& GvPlayerViewer::UpperRotation() const {
    return gv_CharacterModel ? gv_CharacterModel->GetLookRot() : Owner().WorldPose().rotation;
}
Ref<SceneObject> GvPlayerViewer::Model_InfoPos() const {
    return gv_CharacterModel && gv_CharacterModel->InfoPos ? gv_CharacterModel->InfoPos : &Owner();
}
glm::vec3 GvPlayerViewer::Model_LookAtOffset() const {
    return gv_CharacterModel ? gv_CharacterModel->_lookAtOffset : glm::vec3(0, 4.1f, 0);
}
