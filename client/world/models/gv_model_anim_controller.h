// Plays the animations of other players' characters.
#pragma once

class QivGVModelObject;

enum class GVAnimType : int {
    Default,
    Idle,
    Select,
    Fire,
    ZoomFire,
    Reload,
    Dash,
    JumpStart,
    JumpFall,
    JumpEnd,
    AttackA,
    AttackB,
    AttackC,
    Charge,
    DamageFront,
    DamageBack,
    DamageLeft,
    DamageRight,
    HitFlash,
    DieFront,
    DieBack,
    DieLeft,
    DieRight,
    DieFrontBody,
    DieFrontHead,
    DieFrontUnder,
    DieFrontCrouch,
    DieBackBody,
    DieBackHead,
    DieBackUnder,
    DieBackCrouch,
    DieLeftBody,
    DieLeftHead,
    DieLeftUnder,
    DieLeftCrouch,
    DieRightBody,
    DieRightHead,
    DieRightUnder,
    DieRightCrouch,
    LeftTurn,
    RightTurn,
    Zoom,
    LadderUp,
    LadderDown,
    Custom_A
};

struct GVModelAnimController {
    // Not every type has an animation. A type without one only sets the animator's speed.
    static void PlayAnim(QivGVModelObject& model, GVAnimType type, float speed);
};
