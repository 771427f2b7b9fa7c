#include "client/world/models/gv_model_anim_controller.h"

#include <algorithm>

#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_gv_model_object.h"

using namespace engine;

void GVModelAnimController::PlayAnim(QivGVModelObject& model, GVAnimType kind, float speed) {
    struct Row {
        GVAnimType kind;
        const char* state;
        int layer;  // 0 the whole body, 1 the upper one
    };
    using enum GVAnimType;
    static constexpr Row kRows[] = {
        {Default, "Stand Move BlendTree", 0},
        {Select, "Upper.swap", 1},
        {Idle, "Upper.idle", 1},
        {Fire, "Upper.zoom_fire", 1},
        {ZoomFire, "Upper.zoom_fire", 1},
        {Zoom, "Upper.idle", 1},
        {Reload, "Upper.reload", 1},
        {Dash, "front_dash", 0},
        {AttackA, "Upper.fire", 1},
        {AttackB, "Upper.fire00", 1},
        {AttackC, "Upper.charge", 1},
        {Charge, "Upper.idletocharge", 1},
        {JumpStart, "jump", 0},
        {LeftTurn, "left_turn", 0},
        {RightTurn, "right_turn", 0},
        {LadderUp, "up_ladder", 0},
        {LadderDown, "down_Ladder", 0},
        {DieFrontBody, "GV_Death.Death_Stand_Body_Front", 0},
        {DieFrontHead, "GV_Death.Death_stand_Head_Front", 0},
        {DieFrontCrouch, "GV_Death.Death_Crouch_Head_Front", 0},
        {DieFrontUnder, "GV_Death.Death_Stand_Under_Front", 0},
        {DieBackBody, "GV_Death.Death_Stand_Body_Back", 0},
        {DamageBack, "Upper.GV_Hit.Hit_Body_Back", 1},
        {DamageFront, "Upper.GV_Hit.Hit_Body_Front", 1},
        {DamageLeft, "Upper.GV_Hit.Hit_Body_Left", 1},
        {DamageRight, "Upper.GV_Hit.Hit_Body_Right", 1},
        {Custom_A, "Upper.Custom_A", 1},
    };
    if (model.GetAnimator()) model.GetAnimator()->speed = speed;
    const auto* row = std::ranges::find(kRows, kind, &Row::kind);
    if (row != std::end(kRows)) model.PlayAnimState(row->state, row->layer);
}
