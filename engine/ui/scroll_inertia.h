// Lets a list scroll on after a flick, and slow down.
#pragma once

namespace engine {

class ScrollInertia {
public:
    void AddDrag(float units) { dragDistance_ += units; }  // call this when a finger moves the list
    void Stop() { dragDistance_ = speed_ = 0; }
    float Update();  // returns how many units the list scrolls by itself in this frame
    bool IsTooFastToRead() const;

private:
    void StopIfHidden();
    void MeasureSpeed(float dragDistance, float frameTime);
    float ContinueScrolling(float frameTime);

    float dragDistance_ = 0;  // in units, since the last frame
    float speed_ = 0;         // in units per second
    long lastFrame_ = 0;      // the last frame in which the list was visible
};

}  // namespace engine
