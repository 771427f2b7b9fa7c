#include "engine/core/process_state.h"

#include <vector>

namespace engine {

namespace {

struct State {
    bool (*reset)();  // returns false if there was nothing to destroy
    bool isPersistent;
};

std::vector<State>& States() {
    static std::vector<State> all;
    return all;
}

// Destructors may use state that is already destroyed. That creates it again, so another round is needed.
void ResetStates(bool includesPersistent) {
    constexpr int kMaxRounds = 8;
    bool wasAnyReset = true;
    for (int round = 0; wasAnyReset && round < kMaxRounds; ++round) {
        wasAnyReset = false;
        for (const State& state : std::vector(States()))
            if (includesPersistent || !state.isPersistent) wasAnyReset |= state.reset();
    }
}

}  // namespace

bool ProcessState::Register(Reset reset, bool isPersistent) {
    States().push_back({reset, isPersistent});
    return true;
}

void ProcessState::ResetAll() { ResetStates(true); }
void ProcessState::ResetGame() { ResetStates(false); }

}  // namespace engine
