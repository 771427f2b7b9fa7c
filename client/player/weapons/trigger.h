// A finger on something that the hands do: fire, a throw, the bomb. Guns, blades, grenades and the bomb share
// it, so that what a finger begins ends with it.
#pragma once

class Trigger {
public:
    void Pull() {  // in every frame with the finger on it
        if (state_ == State::Released) state_ = State::Pressed;
    }
    void Release() { state_ = State::Released; }

    // Something has come of it: what doesn't go on by itself needs another pull.
    void Use() {
        if (state_ == State::Pressed) state_ = State::Held;
    }
    // Nothing more comes of this pull, whatever the hands take up.
    void Cancel() {
        if (state_ != State::Released) state_ = State::Cancelled;
    }

    bool Begins() const { return state_ == State::Pressed; }  // it has set off nothing yet
    bool Works() const { return state_ == State::Pressed || state_ == State::Held; }

private:
    enum class State { Released, Pressed, Held, Cancelled };

    State state_ = State::Released;
};
