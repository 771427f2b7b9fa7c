#include "engine/ui/touch_capture.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/ui.h"
#include "engine/ui/ui_event.h"

namespace engine {

namespace {

void Lose(Ui::Finger& finger) {
    finger.left = true;
    Controls::Instance().QueueTouch({finger.id, Touch::Phase::Cancelled, finger.last});
}

// A palm brushes the screen beside a thumb that rests, but no two fingertips lie on one place.
bool IsOutlasted(const Ui::Finger& finger) {
    constexpr double kSilent = 0.5, kBrush = 0.2;  // seconds
    constexpr float kTip = 10;                     // units, if the screen doesn't know
    const UiEvent& next = UiEvent::Current();
    const float tip = std::max(2 * finger.radius, kTip * Screen::Instance().PixelsPerUnit());
    return next.pressTime - finger.heard >= kSilent &&
           (World::current->clock.realTime - next.pressTime >= kBrush ||
            glm::distance(next.pressPosition, finger.last) <= tip);
}

}  // namespace

void TouchCapture::Press() {
    claims_.push_back({UiEvent::Current().touch, !holder_});
    Drag();
}

void TouchCapture::Drag() {
    const auto claim = std::ranges::find(claims_, UiEvent::Current().touch, &Claim::finger);
    const auto holder = holder_ ? Ui::current->Find(*holder_) : nullptr;
    if (claim != claims_.end() && !claim->counts && holder && IsOutlasted(*holder)) {
        Lose(*holder);
        claim->counts = true;
    }
    Choose();
}

void TouchCapture::TakeOver() {
    const auto isHeld = [&](const Claim& claim) { return claim.seized && claim.finger == holder_; };
    if (std::ranges::any_of(claims_, isHeld)) return;
    for (Claim& claim : claims_) {
        if (claim.finger == UiEvent::Current().touch) claim.counts = claim.seized = true;
        claim.counts = claim.counts && claim.seized;
    }
    Choose();
}

void TouchCapture::Release() {
    std::erase_if(claims_, [](const Claim& claim) { return claim.finger == UiEvent::Current().touch; });
    Choose();
}

void TouchCapture::ReleaseIfSilent(double silent) {
    const auto holder = holder_ ? Ui::current->Find(*holder_) : nullptr;
    if (holder && World::current->clock.realTime - holder->heard >= silent) Lose(*holder);
    Choose();
}

void TouchCapture::Choose() {
    holder_.reset();
    for (Claim& claim : claims_) {
        const auto finger = Ui::current->Find(claim.finger);
        claim.counts = claim.counts && !holder_;
        if (claim.counts && finger && !finger->left) holder_ = claim.finger;
    }
}

}  // namespace engine
