#include "client/player/input/qiv_input_manager.h"

#include <algorithm>

#include "engine/core/process_state.h"

struct QivInputManager::State {
    bool init = false;
    float sensitivity = 0.5f, zoomSensitivity = 0.5f;

    static State& Now() { return engine::ProcessState::Of<State>(); }
};

void QivInputManager::Init() { init() = true; }
bool& QivInputManager::init() { return State::Now().init; }

float QivInputManager::MouseSensitivity() { return State::Now().sensitivity; }
void QivInputManager::SetMouseSensitivity(float sensitivity) {
    State::Now().sensitivity = std::clamp(sensitivity, 0.0f, 1.0f);
}
float& QivInputManager::ZoomMouseSensitivity() { return State::Now().zoomSensitivity; }
