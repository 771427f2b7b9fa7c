#include "engine/core/global_objects.h"

#include <vector>

namespace engine {

namespace {

struct State {
    bool (*reset)();    // destroys the state's object; returns false if there was none
    bool isPersistent;  // stays when the game restarts
};

std::vector<State>& States() {
    static std::vector<State> all;
    return all;
}

// Destroys each state once. Returns false if there was none to destroy.
bool ResetStatesOnce(bool includesPersistent) {
    bool hasDestroyedAny = false;
    for (const State& state : std::vector(States())) {  // a copy, because destructors may register states
        const bool shouldReset = includesPersistent || !state.isPersistent;
        if (shouldReset && state.reset()) hasDestroyedAny = true;
    }
    return hasDestroyedAny;
}

// Destroys all states, or only those that aren't persistent. A destructor may use a state that is already
// destroyed, which creates it again. So this is repeated until nothing is left to destroy.
void ResetStates(bool includesPersistent) {
    constexpr int kMaxAttempts = 8;  // in case that two states create each other again and again
    for (int attempt = 0; attempt < kMaxAttempts; ++attempt)
        if (!ResetStatesOnce(includesPersistent)) return;
}

}  // namespace

bool GlobalObjects::Register(Reset reset, bool isPersistent) {
    States().push_back({reset, isPersistent});
    return true;
}

void GlobalObjects::ResetAll() { ResetStates(/*includesPersistent=*/true); }
void GlobalObjects::ResetGame() { ResetStates(/*includesPersistent=*/false); }

}  // namespace engine
