#include "engine/ui/ui_event.h"

#include <vector>

namespace engine {

namespace {

std::vector<UiEvent>& Stack() {
    static std::vector<UiEvent> causes(1);
    return causes;
}

}  // namespace

const UiEvent& UiEvent::Current() { return Stack().back(); }

UiEvent::Scope::Scope(const UiEvent& cause) { Stack().push_back(cause); }
UiEvent::Scope::~Scope() { Stack().pop_back(); }

void UiEvent::Raise(Event& event, Component& sender) {
    UiEvent cause = Current();
    cause.sender = &sender;
    const Scope use(cause);
    event();
}

}  // namespace engine
