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

// Treats a finger as lifted, although the system hasn't reported it, until it moves again.
void PresumeLifted(Ui::Finger& finger) {
    finger.isPresumedLifted = true;
    Controls::Instance().QueueTouch({finger.id, TouchEvent::Phase::Cancelled, finger.position});
}

// Whether the finger that holds the control was probably lifted without a report. That is assumed if the
// holder had sent no events for a while when the finger of the current event came down. The new finger could
// also be a palm that only brushes the screen. Therefore it must have been down for a moment, or be so close
// to the holder that both can't be on the screen at once.
bool WasProbablyLifted(const Ui::Finger& holder) {
    constexpr double kMinSilence = 0.5, kMaxBrushTime = 0.2;  // seconds
    constexpr float kFingertipSize = 10;  // UI units, if the screen doesn't report a radius
    const UiEvent& event = UiEvent::Current();
    if (event.pressTime - holder.lastEventTime < kMinSilence) return false;
    const bool isMoreThanBrush = World::current->clock.realTime - event.pressTime >= kMaxBrushTime;
    const float fingertip = std::max(2 * holder.radius, kFingertipSize * Screen::Instance().PixelsPerUnit());
    const bool isAtSamePosition = glm::distance(event.pressPosition, holder.position) <= fingertip;
    return isMoreThanBrush || isAtSamePosition;
}

}  // namespace

void TouchCapture::Press() {
    contacts_.push_back({UiEvent::Current().fingerId, !holder_});
    Drag();
}

// Notes that the current finger has moved. A control such as the stick that moves the player obeys one finger
// at a time, its holder. A finger that waits for the control gets it if the holder was probably lifted.
void TouchCapture::Drag() {
    const auto contact = std::ranges::find(contacts_, UiEvent::Current().fingerId, &Contact::finger);
    const auto holder = holder_ ? Ui::current->FindFinger(*holder_) : nullptr;
    const bool isWaiting = contact != contacts_.end() && !contact->canHold;
    if (isWaiting && holder && WasProbablyLifted(*holder)) {
        PresumeLifted(*holder);
        contact->canHold = true;
    }
    UpdateHolder();
}

// Gives the control to the current finger, unless the finger that holds it has taken it over in the same way.
// For example, a thumb that pulls the stick takes it from a finger that only rests there.
void TouchCapture::TakeOver() {
    for (const Contact& contact : contacts_)
        if (contact.hasTakenOver && contact.finger == holder_) return;
    for (Contact& contact : contacts_) {
        if (contact.finger == UiEvent::Current().fingerId) contact.canHold = contact.hasTakenOver = true;
        if (!contact.hasTakenOver) contact.canHold = false;
    }
    UpdateHolder();
}

void TouchCapture::Release() {
    std::erase_if(contacts_,
                  [](const Contact& contact) { return contact.finger == UiEvent::Current().fingerId; });
    UpdateHolder();
}

// Releases the control if no event of the finger that holds it has come for `maxSilence` seconds. That finger
// was probably lifted without a report.
void TouchCapture::ReleaseIfSilent(double maxSilence) {
    const auto holder = holder_ ? Ui::current->FindFinger(*holder_) : nullptr;
    if (holder && World::current->clock.realTime - holder->lastEventTime >= maxSilence)
        PresumeLifted(*holder);
    UpdateHolder();
}

// Gives the control to the first finger in `contacts_` that may hold it. The fingers behind that one may not
// hold the control any more, even after it is lifted, unless Drag() or TakeOver() allows it again. A finger
// that was presumed lifted keeps its place in `contacts_`, so that it gets the control back when it moves.
void TouchCapture::UpdateHolder() {
    holder_.reset();
    for (Contact& contact : contacts_) {
        if (holder_) contact.canHold = false;
        const auto finger = Ui::current->FindFinger(contact.finger);
        if (contact.canHold && finger && !finger->isPresumedLifted) holder_ = contact.finger;
    }
}

}  // namespace engine
