#include "client/world/models/ak47_controller.h"

#include "engine/animation/animation_controller.h"
#include "engine/core/global_objects.h"

using namespace engine;

// Returns the name of the animator's state that shows what the first-person arms are doing, or null if there
// is no animation for that. The names are the same for all weapons.
const char* AK47Controller::AnimatorStateName(PV_ANIM_STATE armsState) {
    using enum PV_ANIM_STATE;
    static constexpr struct {
        PV_ANIM_STATE armsState;
        const char* animatorState;
    } kNames[] = {
        {Idle, "Idle"},
        {Select, "Equip"},       // takes a weapon
        {PutDown, "PutDown"},    // puts the weapon away
        {Custom_A, "Custom_A"},  // plants the bomb

        // Shots. Each gun of a pair has its own animation.
        {Attack_Semi, "Fire"},
        {Attack_Burst, "Fire"},
        {Dual_leftAttack_Semi, "Fire"},
        {Dual_rightAttack_Semi, "DualFire"},
        {Zoom_Fire, "ZoomFire"},
        {Dual_leftAttack_Zoom, "ZoomFire"},
        {Dual_rightAttack_Zoom, "ZoomDualFire"},

        // Aiming through the scope.
        {IdleToZoom, "IdleToZoom"},
        {Zoom, "Zoom"},
        {ZoomToIdle, "ZoomToIdle"},

        // Reloading.
        {IdleToReload, "IdleToReload"},
        {Reload, "Reload"},
        {ReloadToIdle, "ReloadToIdle"},

        // Melee attacks.
        {AttackA, "Attack_A"},  // the first slash
        {AttackB, "Attack_B"},  // the second slash
        {IdleToCharge, "IdleToCharge"},
        {ChargeReady, "ChargeReady"},
        {ChargeCancel, "ChargeCancel"},
        {BigShot, "Charge"},  // the heavy attack, which some knives have to charge

        // Grenades.
        {GrenadeReadyBegin, "Grenade_Begin"},
        {GrenadeReadyPause, "Grenade_Pause"},
        {GrenadeReadyEnd, "Grenade_End"},

        // Movement.
        {Jump, "Jump"},
        {JumpEnd, "JumpEnd"},
        {IdleToDash, "IdleToDash"},
        {Dash, "Dash"},
        {DashToIdle, "DashToIdle"},
    };
    for (const auto& row : kNames)
        if (row.armsState == armsState) return row.animatorState;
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

PV_ANIM_STATE& PvSMB::_curAnimState() { return GlobalObjects::Get<ArmsState>().current; }
void PvSMB::OnStateEntered(Animator&, int state) { _curAnimState() = static_cast<PV_ANIM_STATE>(state); }
REGISTER_STATE_BEHAVIOUR(PvSMB)
