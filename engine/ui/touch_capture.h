// For controls that one finger operates at a time, such as the stick that moves the player. The first finger
// on the control holds the control until that finger is lifted. Not every system reports each lifted finger,
// and none reports anything about a finger that rests. Therefore another finger takes over if the first one
// has been silent for a while, and the first one gets the control back as soon as it moves.
//
// Call these functions in the handlers of the control's touch area. They refer to the finger of the current
// event.
//
//     void Stick::OnPress() { capture_.Press(), Steer(); }
//     void Stick::OnDrag() { capture_.Drag(), Steer(); }
//     void Stick::OnRelease() { capture_.Release(), Steer(); }
#pragma once

#include <optional>
#include <vector>

namespace engine {

class TouchCapture {
public:
    const std::optional<int>& FingerId() const { return holder_; }  // null if no finger holds the control

    void Press();
    void Drag();
    void Release();
    // Takes the control from a finger that only rests on it, unless that finger has taken over the control
    // itself.
    void TakeOver();
    // Releases the control if the finger that holds it has sent no events for `maxSilence` seconds.
    void ReleaseIfSilent(double maxSilence);

private:
    struct Contact {
        int finger;
        bool canHold;  // false if another finger held the control when this one came down
        bool hasTakenOver = false;
    };
    void UpdateHolder();

    std::vector<Contact> contacts_;  // the fingers on the control, in the order in which they came down
    std::optional<int> holder_;
};

}  // namespace engine
