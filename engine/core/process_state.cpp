#include "engine/core/process_state.h"

#include <vector>

namespace engine {

namespace {

struct State {
    bool (*reset)();
    bool isLasting;
};

std::vector<State>& States() {
    static std::vector<State> all;
    return all;
}

// What goes may still ask for what went before it: that is made anew, and goes in the next round.
void Reset(bool lastingToo) {
    bool any = true;
    for (int round = 0; any && round < 8; ++round) {
        any = false;
        for (const State& state : std::vector(States()))
            if (lastingToo || !state.isLasting) any |= state.reset();
    }
}

}  // namespace

bool ProcessState::Remember(Reset reset, bool isLasting) {
    States().push_back({reset, isLasting});
    return true;
}

void ProcessState::ResetAll() { engine::Reset(true); }
void ProcessState::ResetGame() { engine::Reset(false); }

}  // namespace engine
