#include "client/items/shop/gacha_open_animation_controller.h"

#include <algorithm>
#include <utility>

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/random.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(GachaOpenAnimationController, void, _normalBoxAnimator, _rareBoxAnimator, _normalBoxOpenEffect,
       _rareBoxOpenEffect, _goldenBoxes)
REGISTER_COMPONENT(GachaOpenAnimationController)

// Decides at random whether a box or its effect looks rare although the box contains no rare item. That
// builds up suspense.
static bool DrawFalseHint() {
    constexpr float kProbability = 0.05f;
    return Random::Instance().NextFloat(0, 1) <= kProbability;
}

// Plays the animation of an opening box. A rare-looking box or effect hints at a rare item. Golden boxes
// always look rare.
void GachaOpenAnimationController::DoOpenAnimation(int boxID, bool isRareIncluded,
                                                   Handler<> onAnimationDone) {
    _onAnimationDone = std::move(onAnimationDone);
    const bool isGolden = std::ranges::count(_goldenBoxes, boxID) > 0;
    const bool doesBoxLookRare = isGolden || isRareIncluded || DrawFalseHint();
    const bool doesEffectLookRare = isRareIncluded || DrawFalseHint();
    const auto& box = doesBoxLookRare ? _rareBoxAnimator : _normalBoxAnimator;
    const auto& effect = doesEffectLookRare ? _rareBoxOpenEffect : _normalBoxOpenEffect;
    _animation.Stop();
    _animation = RunCoroutine(OpenBox(box, effect));
}

// Shows the box and its effect, and calls _onAnimationDone when the box's animation has ended.
Coroutine GachaOpenAnimationController::OpenBox(Animator selectedBox, Ref<SceneObject> selectedOpenEffect) {
    constexpr double kDelayBeforeBox = 0.5;
    co_await Seconds(kDelayBeforeBox);
    selectedBox->Owner().SetActive(true);
    selectedOpenEffect->SetActive(true);
    Define::SoundMgr().PlaySound("ui_open", {}, false);
    co_await NextFrame();
    const double duration = selectedBox->controller ? selectedBox->controller->TotalClipDuration() : 0;
    co_await Seconds(duration);
    std::exchange(_onAnimationDone, {})();
}

void GachaOpenAnimationController::Skip() {
    _animation.Stop();
    std::exchange(_onAnimationDone, {})();
}

// Hides the scene and resets it for the next box. The callback isn't called any more.
void GachaOpenAnimationController::Close() {
    _animation.Stop();
    _onAnimationDone = {};
    for (const auto& box : {_normalBoxAnimator, _rareBoxAnimator}) {
        box->Rebind();
        box->Owner().SetActive(false);
    }
    for (const auto& effect : {_normalBoxOpenEffect, _rareBoxOpenEffect}) effect->SetActive(false);
    Owner().SetActive(false);
}
