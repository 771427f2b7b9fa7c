/*
 * Turns an animation type into the name and layer of an animator state by looking it up in a fixed
 * table, then plays that state on the character's model. PlayAnim keeps no state of its own: the
 * speed goes to the model's animator, and the rest comes from the table.
 */
#include "client/world/models/gv_model_anim_controller.h"

#include <algorithm>

#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_gv_model_object.h"

using namespace engine;

namespace {

constexpr int kWholeBody = 0, kUpperBody = 1;  // layers of the animator

struct AnimatorState {
    GVAnimType type;
    const char* name;
    int layer;
};

using enum GVAnimType;

// Types can share a state: Fire and ZoomFire both play "Upper.zoom_fire", and Zoom plays the same
// state as Idle. The search takes the first row with a type, so a second row for it would have no
// effect.
constexpr AnimatorState kAnimatorStates[] = {
    {Default, "Stand Move BlendTree", kWholeBody},
    {Select, "Upper.swap", kUpperBody},
    {Idle, "Upper.idle", kUpperBody},
    {Fire, "Upper.zoom_fire", kUpperBody},
    {ZoomFire, "Upper.zoom_fire", kUpperBody},
    {Zoom, "Upper.idle", kUpperBody},
    {Reload, "Upper.reload", kUpperBody},
    {Dash, "front_dash", kWholeBody},
    {AttackA, "Upper.fire", kUpperBody},
    {AttackB, "Upper.fire00", kUpperBody},
    {AttackC, "Upper.charge", kUpperBody},
    {Charge, "Upper.idletocharge", kUpperBody},
    {JumpStart, "jump", kWholeBody},
    {LeftTurn, "left_turn", kWholeBody},
    {RightTurn, "right_turn", kWholeBody},
    {LadderUp, "up_ladder", kWholeBody},
    {LadderDown, "down_Ladder", kWholeBody},
    {DieFrontBody, "GV_Death.Death_Stand_Body_Front", kWholeBody},
    {DieFrontHead, "GV_Death.Death_stand_Head_Front", kWholeBody},
    {DieFrontCrouch, "GV_Death.Death_Crouch_Head_Front", kWholeBody},
    {DieFrontUnder, "GV_Death.Death_Stand_Under_Front", kWholeBody},
    {DieBackBody, "GV_Death.Death_Stand_Body_Back", kWholeBody},
    {DamageBack, "Upper.GV_Hit.Hit_Body_Back", kUpperBody},
    {DamageFront, "Upper.GV_Hit.Hit_Body_Front", kUpperBody},
    {DamageLeft, "Upper.GV_Hit.Hit_Body_Left", kUpperBody},
    {DamageRight, "Upper.GV_Hit.Hit_Body_Right", kUpperBody},
    {Custom_A, "Upper.Custom_A", kUpperBody},
};

}  // namespace

void GVModelAnimController::PlayAnim(QivGVModelObject& model, GVAnimType type, float speed) {
    // The speed is set on the animator as a whole and remains after this call, so a caller who
    // wants no change passes the current speed, as ReplaceWeapon() does.
    if (model.GetAnimator()) model.GetAnimator()->speed = speed;
    const auto* state = std::ranges::find(kAnimatorStates, type, &AnimatorState::type);
    // Reload, for example, plays "Upper.reload" on layer 1, while JumpFall has no row and ends the
    // search without a state.
    if (state != std::end(kAnimatorStates)) model.PlayAnimState(state->name, state->layer);
}
