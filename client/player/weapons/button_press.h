// Tracks a press of a button until it is released. Firing, throwing and planting the bomb use it, so that a
// single press doesn't start something twice.
#pragma once

class ButtonPress {
public:
    // To be called in every frame while the button is down.
    void Press() {
        if (_state == State::Released) _state = State::Unused;
    }
    void Release() { _state = State::Released; }

    // This press has started an action. Actions that need a press each time, like a pistol's shot, can only
    // start again when the button has been released and pressed anew.
    void ConsumePress() {
        if (_state == State::Unused) _state = State::Used;
    }
    // The button is ignored until it has been released, also if the player changes his weapon.
    void Cancel() {
        if (_state != State::Released) _state = State::Cancelled;
    }

    // The button is down, and this press hasn't started an action yet.
    bool HasUnusedPress() const { return _state == State::Unused; }
    // The button is down, and wasn't cancelled.
    bool IsActive() const { return _state == State::Unused || _state == State::Used; }

private:
    enum class State { Released, Unused, Used, Cancelled };

    State _state = State::Released;
};
