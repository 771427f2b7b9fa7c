// Controls the animator of the player's first-person arms.
#pragma once

#include "client/player/pv_anim.h"
#include "client/world/models/qiv_model_object.h"

// Called when the animator of the first-person arms enters a state. Remembers the state that was entered or
// requested last.
struct PvSMB {
    static PV_ANIM_STATE& _curAnimState();
    static void OnStateEntered(engine::Animator& animator, int state);  // `state` is a PV_ANIM_STATE
};

class AK47Controller {
public:
    void SetModelObj(const engine::Ref<QivModelObject>& model) { _modelObj = model; }

    // Not every value of PV_ANIM_STATE has an animation. A state without one is remembered, but plays
    // nothing.
    void SetPVAnimState(PV_ANIM_STATE state, float speed);
    void SetPVAnimState(PV_ANIM_STATE state, int layer, double startTime);
    void PlayAnimState(const char* name, int layer = 0, double startTime = 0);

    void SetMoveState(bool on) { SetParameter("Move", on); }
    void SetJumpState(bool on) { SetParameter("Jump", on); }
    void SetFireState(bool on) { SetParameter("Fire", on); }
    void SetZoomState();

    PV_ANIM_STATE GetCurAnimState() const;

private:
    void SetParameter(const char* name, bool value);
    static const char* AnimatorStateName(PV_ANIM_STATE armsState);

    engine::Ref<QivModelObject> _modelObj;
    PV_ANIM_STATE _animState = PV_ANIM_STATE::Idle, _preAnimState = PV_ANIM_STATE::Idle;
};
