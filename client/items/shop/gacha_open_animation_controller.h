// The 3D scene in which a random box is opened. It has a normal and a rare box, each with its own effect.
#pragma once

#include <vector>

#include "engine/animation/animator.h"

class GachaOpenAnimationController : public engine::Component {
public:
    engine::Ref<engine::Animator> _normalBoxAnimator, _rareBoxAnimator;
    engine::Ref<engine::SceneObject> _normalBoxOpenEffect, _rareBoxOpenEffect;
    std::vector<int> _goldenBoxes;  // ids of the boxes that are always displayed as the rare box
    HAS_FIELDS(GachaOpenAnimationController)

    void DoOpenAnimation(int boxID, bool isRareIncluded, engine::Handler<> onAnimationDone);
    void Skip();  // ends the animation at once
    void Close();

private:
    using Animator = engine::Ref<engine::Animator>;
    engine::Coroutine OpenBox(Animator selectedBox, engine::Ref<engine::SceneObject> selectedOpenEffect);

    engine::Handler<> _onAnimationDone;
    engine::CoroutineHandle _animation;
};
