/*
 * Decides which of several touching fingers holds something, from a list of claims in order of
 * arrival. Each event edits the claims or marks a silent holder as left, then Choose() works out
 * the holder afresh. Come(), Stay(), Seize() and Leave() act for the finger of Cause::Now().
 */
#include "engine/ui/grip.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "engine/input/controls.h"
#include "engine/render/screen.h"
#include "engine/scene/world.h"
#include "engine/ui/cause.h"
#include "engine/ui/ui.h"

namespace engine {

namespace {

void Lose(Ui::Finger& finger) {
    finger.left = true;
    Controls::Now().TakeTouch({finger.id, Touch::Phase::Lost, finger.last});
}

// A palm brushes the screen beside a thumb that rests, but no two fingertips lie on one place.
bool IsOutlasted(const Ui::Finger& finger) {
    constexpr double kSilent = 0.5, kBrush = 0.2;  // seconds
    constexpr float kTip = 10;                     // units, if the screen doesn't know
    const Cause& next = Cause::Now();
    const float tip = std::max(2 * finger.reach, kTip * Screen::Now().PixelsPerUnit());
    // A holder last heard at 10.0 s is outlasted by a touch since 10.6 s: at once within `tip` of
    // it, elsewhere after another 0.2 s.
    return next.since - finger.heard >= kSilent &&
           (World::now->clock.real - next.since >= kBrush || glm::distance(next.from, finger.last) <= tip);
}

}  // namespace

void Grip::Come() {
    claims_.push_back({Cause::Now().touch, !holder_});
    Stay();
}

void Grip::Stay() {
    const auto claim = std::ranges::find(claims_, Cause::Now().touch, &Claim::finger);
    const auto holder = holder_ ? Ui::now->Find(*holder_) : nullptr;
    if (claim != claims_.end() && !claim->counts && holder && IsOutlasted(*holder)) {
        // Without this, Choose() would keep an earlier holder and clear `counts` again.
        Lose(*holder);
        claim->counts = true;
    }
    Choose();
}

void Grip::Seize() {
    const auto isHeld = [&](const Claim& claim) { return claim.seized && claim.finger == holder_; };
    if (std::ranges::any_of(claims_, isHeld)) return;
    // Claims that haven't seized stop counting, so they don't get the grip back when this finger
    // leaves.
    for (Claim& claim : claims_) {
        if (claim.finger == Cause::Now().touch) claim.counts = claim.seized = true;
        claim.counts = claim.counts && claim.seized;
    }
    Choose();
}

// A finger that came while another held the grip doesn't inherit it here, because its claim
// doesn't count.
void Grip::Leave() {
    std::erase_if(claims_, [](const Claim& claim) { return claim.finger == Cause::Now().touch; });
    Choose();
}

void Grip::Forget(double silent) {
    const auto holder = holder_ ? Ui::now->Find(*holder_) : nullptr;
    if (holder && World::now->clock.real - holder->heard >= silent) Lose(*holder);
    Choose();
}

void Grip::Choose() {
    holder_.reset();
    for (Claim& claim : claims_) {
        const auto finger = Ui::now->Find(claim.finger);
        // Claims after the holder stop counting. Earlier ones whose fingers have left still count,
        // so they win again once `left` is cleared.
        claim.counts = claim.counts && !holder_;
        if (claim.counts && finger && !finger->left) holder_ = claim.finger;
    }
}

}  // namespace engine
