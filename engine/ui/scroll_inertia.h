// Lets a list scroll on after a flick, and slow down.
#pragma once

namespace engine {

class ScrollInertia {
public:
    void AddDrag(float units) { dragDistance_ += units; }  // call this when a finger moves the list
    void Stop() { dragDistance_ = speed_ = 0; }
    float Update();  // returns how far the list scrolls by itself in this frame, in UI units
    bool IsTooFastToRead() const;

private:
    void StopIfHidden();
    void MeasureSpeed(float dragDistance, float frameTime);
    float ContinueScrolling(float frameTime);

    float dragDistance_ = 0;  // how far a finger has dragged the list since the last frame, in UI units
    float speed_ = 0;         // in UI units per second
    long lastFrame_ = 0;      // the last frame in which the list was visible
};

}  // namespace engine
