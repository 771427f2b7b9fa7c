// What only one finger can hold, though others touch it too: the first, for as long as it is there. Not every
// system says each time that a finger has left, nor anything about one that rests. So the next one gets it if
// it stays after a silence, and the first one gets it back as soon as it moves.
//
//     void Stick::OnPress() { grip_.Come(), Steer(); }  // each time, the finger is the present cause's
//     void Stick::OnDrag() { grip_.Stay(), Steer(); }
//     void Stick::OnRelease() { grip_.Leave(), Steer(); }
#pragma once

#include <optional>
#include <vector>

namespace engine {

class Grip {
public:
    const std::optional<int>& Holder() const { return holder_; }

    void Come();
    void Stay();
    void Seize();  // from whom hasn't done so: it only lies there
    void Leave();
    void Forget(double silent);  // the holder, if it has been so for as many seconds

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
