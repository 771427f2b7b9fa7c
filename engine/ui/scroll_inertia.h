// How a list that a finger has moved goes on when the finger leaves.
#pragma once

namespace engine {

class ScrollInertia {
public:
    void AddDrag(float units) { dragged_ += units; }  // a finger moves it
    void Stop() { dragged_ = speed_ = 0; }
    float Next();         // how far it goes by itself in this frame
    bool IsFast() const;  // so fast that nobody chooses what lies in it

private:
    float dragged_ = 0, speed_ = 0;  // in this frame, and units a second
    long frame_ = 0;                 // the last one in which the list was shown
};

}  // namespace engine
