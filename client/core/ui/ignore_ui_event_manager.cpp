#include "client/core/ui/ignore_ui_event_manager.h"

#include <map>

#include "engine/core/process_state.h"
#include "engine/ui/ui.h"

struct IgnoreUiEventManager::State {
    std::map<int, std::string> held;
    int last = 0;

    static State& Instance() { return engine::ProcessState::Of<State>(); }
    void Apply() const {
        if (engine::Ui::current) engine::Ui::current->blocked = !held.empty();
    }
};

IgnoreUiEventManager::InputBlock IgnoreUiEventManager::BlockInput(std::string tag) {
    State& state = State::Instance();
    state.held.emplace(++state.last, std::move(tag));
    state.Apply();
    return InputBlock(state.last);
}

void IgnoreUiEventManager::InputBlock::Release() {
    const int number = std::exchange(_number, 0);
    if (number == 0) return;
    State::Instance().held.erase(number);
    State::Instance().Apply();
}

void IgnoreUiEventManager::Clear() {
    State::Instance().held.clear();
    State::Instance().Apply();
}
