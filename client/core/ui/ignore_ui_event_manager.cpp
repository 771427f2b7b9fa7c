#include "client/core/ui/ignore_ui_event_manager.h"

#include <map>

#include "engine/core/process_state.h"
#include "engine/ui/ui.h"

struct IgnoreUiEventManager::State {
    std::map<int, std::string> held;
    int last = 0;

    static State& Now() { return engine::ProcessState::Of<State>(); }
    void Apply() const {
        if (engine::Ui::current) engine::Ui::current->blocked = !held.empty();
    }
};

IgnoreUiEventManager::Hold IgnoreUiEventManager::HoldFor(std::string tag) {
    State& state = State::Now();
    state.held.emplace(++state.last, std::move(tag));
    state.Apply();
    return Hold(state.last);
}

void IgnoreUiEventManager::Hold::Release() {
    const int number = std::exchange(_number, 0);
    if (number == 0) return;
    State::Now().held.erase(number);
    State::Now().Apply();
}

void IgnoreUiEventManager::Clear() {
    State::Now().held.clear();
    State::Now().Apply();
}
