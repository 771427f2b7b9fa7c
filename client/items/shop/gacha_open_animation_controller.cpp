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

// Sometimes it looks better than it is.
void GachaOpenAnimationController::DoOpenAnimation(int boxID, bool isRareIncluded,
                                                   Handler<> onAnimationDone) {
    constexpr float kTease = 0.05f;
    _onAnimationDone = std::move(onAnimationDone);
    const auto looksRare = [&] { return isRareIncluded || Random::Instance().NextFloat(0, 1) <= kTease; };
    const bool isGolden = std::ranges::count(_goldenBoxes, boxID) > 0;
    const auto& box = isGolden || looksRare() ? _rareBoxAnimator : _normalBoxAnimator;
    const auto& effect = looksRare() ? _rareBoxOpenEffect : _normalBoxOpenEffect;
    _opening.Stop();
    _opening = RunCoroutine(OpenBox(box, effect));
}

Coroutine GachaOpenAnimationController::OpenBox(Animator selectedBox, Ref<SceneObject> selectedOpenEffect) {
    co_await Seconds(0.5);
    selectedBox->Owner().SetActive(true);
    selectedOpenEffect->SetActive(true);
    Define::SoundMgr().PlaySound("ui_open", {}, false);
    co_await Seconds(0);
    co_await Seconds(selectedBox->controller ? selectedBox->controller->SecondsOfAllClips() : 0);
    std::exchange(_onAnimationDone, {})();
}

void GachaOpenAnimationController::Skip() {
    _opening.Stop();
    std::exchange(_onAnimationDone, {})();
}

void GachaOpenAnimationController::Close() {
    _opening.Stop();
    _onAnimationDone = {};
    for (const auto& box : {_normalBoxAnimator, _rareBoxAnimator}) {
        box->Rebind();
        box->Owner().SetActive(false);
    }
    for (const auto& effect : {_normalBoxOpenEffect, _rareBoxOpenEffect}) effect->SetActive(false);
    Owner().SetActive(false);
}
