// Tracks a press of a button until it is released. Firing, throwing and planting the bomb use it, so that a
// single press doesn't start something twice.
#pragma once

class ButtonPress {
public:
    // To be called in every frame while the button is down.
    void Press() {
        if (_state == State::Released) _state = State::Pending;
    }
    void Release() { _state = State::Released; }

    // This press has started an action. Actions that need a press each time, like a pistol's shot, can only
    // start again when the button has been released and pressed anew.
    void Consume() {
        if (_state == State::Pending) _state = State::Consumed;
    }
    // The button is ignored until it has been released, also if the player changes his weapon.
    void Cancel() {
        if (_state != State::Released) _state = State::Cancelled;
    }

    bool IsPending() const { return _state == State::Pending; }  // pressed, but hasn't started anything yet
    bool IsActive() const { return _state == State::Pending || _state == State::Consumed; }  // not cancelled

private:
    enum class State { Released, Pending, Consumed, Cancelled };

    State _state = State::Released;
};
