#include "client/world/models/ak47_controller.h"

#include "engine/animation/animation_controller.h"
#include "engine/core/process_state.h"

using namespace engine;

// The name of the animator's state that shows this state of the first-person arms, with any weapon; null if
// the arms have no animation for it.
const char* AK47Controller::AnimatorStateName(PV_ANIM_STATE state) {
    static constexpr struct {
        PV_ANIM_STATE state;
        const char* name;
    } kNames[] = {
        {PV_ANIM_STATE::Idle, "Idle"},
        {PV_ANIM_STATE::Attack_Semi, "Fire"},
        {PV_ANIM_STATE::Attack_Burst, "Fire"},
        {PV_ANIM_STATE::Reload, "Reload"},
        {PV_ANIM_STATE::Jump, "Jump"},
        {PV_ANIM_STATE::JumpEnd, "JumpEnd"},
        {PV_ANIM_STATE::AttackA, "Attack_A"},
        {PV_ANIM_STATE::AttackB, "Attack_B"},
        {PV_ANIM_STATE::GrenadeReadyBegin, "Grenade_Begin"},
        {PV_ANIM_STATE::GrenadeReadyPause, "Grenade_Pause"},
        {PV_ANIM_STATE::GrenadeReadyEnd, "Grenade_End"},
        {PV_ANIM_STATE::Zoom, "Zoom"},
        {PV_ANIM_STATE::BigShot, "Charge"},
        {PV_ANIM_STATE::Dual_leftAttack_Zoom, "ZoomFire"},
        {PV_ANIM_STATE::Dual_rightAttack_Zoom, "ZoomDualFire"},
        {PV_ANIM_STATE::Dual_leftAttack_Semi, "Fire"},
        {PV_ANIM_STATE::Dual_rightAttack_Semi, "DualFire"},
        {PV_ANIM_STATE::Select, "Equip"},
        {PV_ANIM_STATE::Dash, "Dash"},
        {PV_ANIM_STATE::DashToIdle, "DashToIdle"},
        {PV_ANIM_STATE::IdleToDash, "IdleToDash"},
        {PV_ANIM_STATE::ZoomToIdle, "ZoomToIdle"},
        {PV_ANIM_STATE::IdleToZoom, "IdleToZoom"},
        {PV_ANIM_STATE::PutDown, "PutDown"},
        {PV_ANIM_STATE::Zoom_Fire, "ZoomFire"},
        {PV_ANIM_STATE::IdleToCharge, "IdleToCharge"},
        {PV_ANIM_STATE::ChargeReady, "ChargeReady"},
        {PV_ANIM_STATE::ChargeCancel, "ChargeCancel"},
        {PV_ANIM_STATE::ReloadToIdle, "ReloadToIdle"},
        {PV_ANIM_STATE::IdleToReload, "IdleToReload"},
        {PV_ANIM_STATE::Custom_A, "Custom_A"},
    };
    for (const auto& row : kNames)
        if (row.state == state) return row.name;
    return nullptr;
}

void AK47Controller::PlayAnimState(const char* name, int layer, double startTime) {
    if (_modelObj) _modelObj->PlayAnimState(name, layer, startTime);
}

// Plays the animation of a state from its start, at this speed.
void AK47Controller::SetPVAnimState(PV_ANIM_STATE state, float speed) {
    const bool hasAnimation = AnimatorStateName(state) != nullptr;
    if (hasAnimation && _modelObj && _modelObj->GetAnimator()) _modelObj->GetAnimator()->speed = speed;
    SetPVAnimState(state, 0, 0);
}

// Plays the animation of a state. States without an animation are only remembered.
void AK47Controller::SetPVAnimState(PV_ANIM_STATE state, int layer, double startTime) {
    _preAnimState = _animState;
    _animState = state;
    const char* const name = AnimatorStateName(state);
    if (!name || !_modelObj || !_modelObj->GetAnimator()) return;
    PlayAnimState(name, layer, startTime);
    // The animator enters the state only in its next update, but the player's hands have to count as busy
    // now.
    PvSMB::_curAnimState() = state;
}

void AK47Controller::SetParameter(const char* name, bool value) {
    if (_modelObj && _modelObj->GetAnimator()) _modelObj->GetAnimator()->SetBool(name, value);
}

void AK47Controller::SetZoomState() {
    if (_modelObj && _modelObj->GetAnimator()) _modelObj->GetAnimator()->SetTrigger("Zoom");
}

PV_ANIM_STATE AK47Controller::GetCurAnimState() const { return PvSMB::_curAnimState(); }

// ---- behaviour of the animator's states ----

namespace {

struct ArmsState {
    PV_ANIM_STATE current = PV_ANIM_STATE::Idle;
};

}  // namespace

PV_ANIM_STATE& PvSMB::_curAnimState() { return ProcessState::Get<ArmsState>().current; }
void PvSMB::OnStateEntered(Animator&, int state) { _curAnimState() = static_cast<PV_ANIM_STATE>(state); }
REGISTER_STATE_BEHAVIOUR(PvSMB)
