// What only one finger can hold, though others touch it too: the first, for as long as it is there. Not every
// system says each time that a finger has left, nor anything about one that rests. So the next one gets it if
// it stays after a silence, and the first one gets it back as soon as it moves.
//
//     void Stick::OnPress() { capture_.Press(), Steer(); }  // each time, by the finger of UiEvent::Current()
//     void Stick::OnDrag() { capture_.Drag(), Steer(); }
//     void Stick::OnRelease() { capture_.Release(), Steer(); }
#pragma once

#include <optional>
#include <vector>

namespace engine {

class TouchCapture {
public:
    const std::optional<int>& FingerId() const { return holder_; }

    void Press();
    void Drag();
    void TakeOver();  // from whom hasn't done so: it only lies there
    void Release();
    void ReleaseIfSilent(double silent);  // the holder, if it has been so for as many seconds

private:
    struct Claim {
        int finger;
        bool counts;  // it has held it; the others came while somebody did
        bool seized = false;
    };
    void Choose();

    std::vector<Claim> claims_;  // as they came
    std::optional<int> holder_;
};

}  // namespace engine
