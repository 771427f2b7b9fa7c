/*
 * Keeps one shared table of active blocks and, after each change, sets the current Ui's input flag
 * by whether the table is empty.
 */
#include "client/core/ui/ignore_ui_event_manager.h"

#include <map>

#include "engine/core/global_objects.h"
#include "engine/ui/ui.h"

struct IgnoreUiEventManager::State {
    std::map<int, std::string> activeBlocks;  // the tag of each InputBlock that exists, by the block's number
    int lastNumber = 0;

    static State& Instance() { return engine::GlobalObjects::Get<State>(); }
    void Apply() const {
        if (engine::Ui::current) engine::Ui::current->isInputBlocked = !activeBlocks.empty();
    }
};

IgnoreUiEventManager::InputBlock IgnoreUiEventManager::BlockInput(std::string tag) {
    State& state = State::Instance();
    // Incrementing first makes 1 the lowest number, because 0 marks a released block.
    state.activeBlocks.emplace(++state.lastNumber, std::move(tag));
    state.Apply();
    return InputBlock(state.lastNumber);
}

void IgnoreUiEventManager::InputBlock::Release() {
    const int number = std::exchange(_number, 0);
    if (number == 0) return;
    State::Instance().activeBlocks.erase(number);
    State::Instance().Apply();
}

// InputBlocks that still exist keep their numbers. Numbers aren't reused, so releasing them later
// can't end a newer block.
void IgnoreUiEventManager::Clear() {
    State::Instance().activeBlocks.clear();
    State::Instance().Apply();
}
