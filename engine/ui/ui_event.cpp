#include "engine/ui/ui_event.h"

#include <vector>

namespace engine {

namespace {

// The events whose handlers are running now, the innermost last. The first element always stays: an empty
// event, which is current outside of handlers.
std::vector<UiEvent>& EventStack() {
    static std::vector<UiEvent> events(1);
    return events;
}

}  // namespace

// Returns the event whose handlers are running or, outside of handlers, an empty one. Handlers can't get the
// event as an argument, because the layout's file chooses the method and its arguments.
const UiEvent& UiEvent::Current() { return EventStack().back(); }

UiEvent::CurrentEventScope::CurrentEventScope(const UiEvent& event) { EventStack().push_back(event); }
UiEvent::CurrentEventScope::~CurrentEventScope() { EventStack().pop_back(); }

// Calls the handlers of a component's event, such as the change of a slider. Meanwhile, Current() returns the
// sender, and the finger that has caused the event.
void UiEvent::Raise(Event& handlers, Component& sender) {
    UiEvent eventWithSender = Current();
    eventWithSender.sender = &sender;
    const CurrentEventScope scope(eventWithSender);
    handlers();
}

}  // namespace engine
