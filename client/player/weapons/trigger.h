// A finger on something that the hands do: fire, a throw, the bomb. Guns, blades, grenades and the bomb share
// it, so that what a finger begins ends with it.
#pragma once

class Trigger {
public:
    void Pull() {  // in every frame with the finger on it
        if (_state == State::Released) _state = State::Pressed;
    }
    void Release() { _state = State::Released; }

    // Something has come of it: what doesn't go on by itself needs another pull.
    void Use() {
        if (_state == State::Pressed) _state = State::Held;
    }
    // Nothing more comes of this pull, whatever the hands take up.
    void Cancel() {
        if (_state != State::Released) _state = State::Cancelled;
    }

    bool Begins() const { return _state == State::Pressed; }  // it has set off nothing yet
    bool Works() const { return _state == State::Pressed || _state == State::Held; }

private:
    enum class State { Released, Pressed, Held, Cancelled };

    State _state = State::Released;
};
