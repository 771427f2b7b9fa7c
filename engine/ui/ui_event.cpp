#include "engine/ui/ui_event.h"

#include <vector>

namespace engine {

namespace {

// The events that are being handled. The first element is an empty event, which is current outside of
// handlers.
std::vector<UiEvent>& EventStack() {
    static std::vector<UiEvent> events(1);
    return events;
}

}  // namespace

const UiEvent& UiEvent::Current() { return EventStack().back(); }

UiEvent::HandlerScope::HandlerScope(const UiEvent& event) { EventStack().push_back(event); }
UiEvent::HandlerScope::~HandlerScope() { EventStack().pop_back(); }

// Raises an event of a component, such as a slider that has changed. Its handlers also see the finger of the
// event that caused it.
void UiEvent::Raise(Event& event, Component& sender) {
    UiEvent details = Current();
    details.sender = &sender;
    const HandlerScope scope(details);
    event();
}

}  // namespace engine
