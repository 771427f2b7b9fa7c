// The place where boxes are opened: an ordinary one and a rare one, and what comes out of them like a light.
#pragma once

#include <vector>

#include "engine/animation/animator.h"

class GachaOpenAnimationController : public engine::Component {
public:
    engine::Ref<engine::Animator> _normalBoxAnimator, _rareBoxAnimator;
    engine::Ref<engine::SceneObject> _normalBoxOpenEffect, _rareBoxOpenEffect;
    std::vector<int> _goldenBoxes;  // ids of those that look like the rare one whatever is in them
    HAS_FIELDS(GachaOpenAnimationController)

    void DoOpenAnimation(int boxID, bool isRareIncluded, engine::Handler<> onAnimationDone);
    void Skip();  // to what is in the box
    void Close();

private:
    using Animator = engine::Ref<engine::Animator>;
    engine::Coroutine OpenBox(Animator selectedBox, engine::Ref<engine::SceneObject> selectedOpenEffect);

    engine::Handler<> _onAnimationDone;
    engine::CoroutineHandle _opening;
};
