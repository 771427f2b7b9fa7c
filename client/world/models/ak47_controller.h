// Turns what the player's arms are to do into states of their animator.
#pragma once

#include "client/player/pv_anim.h"
#include "client/world/models/qiv_model_object.h"

// Stands at the states of the player's arms: the kind of the one that they entered, or were told to, last.
struct PvSMB {
    static PV_ANIM_STATE& _curAnimState();
    static void OnStateEntered(engine::Animator& animator, int kind);
};

class AK47Controller {
public:
    void SetModelObj(const engine::Ref<QivModelObject>& model) { _modelObj = model; }

    // A kind without a state is remembered and plays nothing.
    void SetPVAnimState(PV_ANIM_STATE kind, float speed);
    void SetPVAnimState(PV_ANIM_STATE kind, int layer, double startTime);
    void PlayAnimState(const char* name, int layer = 0, double startTime = 0);

    void SetMoveState(bool on) { Set("Move", on); }
    void SetJumpState(bool on) { Set("Jump", on); }
    void SetFireState(bool on) { Set("Fire", on); }
    void SetZoomState();

    PV_ANIM_STATE GetCurAnimState() const;  // of the state that the arms are in

private:
    void Set(const char* parameter, bool on);
    static const char* NameOf(PV_ANIM_STATE kind);

    engine::Ref<QivModelObject> _modelObj;
    PV_ANIM_STATE _animState = PV_ANIM_STATE::Idle, _preAnimState = PV_ANIM_STATE::Idle;
};
