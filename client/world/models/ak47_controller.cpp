#include "client/world/models/ak47_controller.h"

#include "engine/animation/animation_controller.h"
#include "engine/core/process_state.h"

using namespace engine;

const char* AK47Controller::NameOf(PV_ANIM_STATE kind) {
    static constexpr struct {
        PV_ANIM_STATE kind;
        const char* name;
    } kStates[] = {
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
    for (const auto& state : kStates)
        if (state.kind == kind) return state.name;
    return nullptr;
}

void AK47Controller::PlayAnimState(const char* name, int layer, double startTime) {
    if (_modelObj) _modelObj->PlayAnimState(name, layer, startTime);
}

void AK47Controller::SetPVAnimState(PV_ANIM_STATE kind, float speed) {
    if (NameOf(kind) && _modelObj && _modelObj->GetAnimator()) _modelObj->GetAnimator()->speed = speed;
    SetPVAnimState(kind, 0, 0);
}

void AK47Controller::SetPVAnimState(PV_ANIM_STATE kind, int layer, double startTime) {
    _preAnimState = std::exchange(_animState, kind);
    const char* const name = NameOf(kind);
    if (!name || !_modelObj || !_modelObj->GetAnimator()) return;
    PlayAnimState(name, layer, startTime);
    PvSMB::_curAnimState() = kind;  // the hands are busy from now on, not only once they are seen to be
}

void AK47Controller::Set(const char* parameter, bool on) {
    if (_modelObj && _modelObj->GetAnimator()) _modelObj->GetAnimator()->SetBool(parameter, on);
}

void AK47Controller::SetZoomState() {
    if (_modelObj && _modelObj->GetAnimator()) _modelObj->GetAnimator()->SetTrigger("Zoom");
}

PV_ANIM_STATE AK47Controller::GetCurAnimState() const { return PvSMB::_curAnimState(); }

// ---- the states tell themselves ----

namespace {

struct Entered {
    PV_ANIM_STATE last = PV_ANIM_STATE::Idle;
};

}  // namespace

PV_ANIM_STATE& PvSMB::_curAnimState() { return ProcessState::Of<Entered>().last; }
void PvSMB::OnStateEntered(Animator&, int kind) { _curAnimState() = static_cast<PV_ANIM_STATE>(kind); }
REGISTER_STATE_BEHAVIOUR(PvSMB)
