#include "engine/ui/ui_event.h"

#include <vector>

namespace engine {

namespace {

// The events whose handlers are running now, the innermost last. The first element is an empty event, which
// is current outside of handlers, so that the list is never empty.
std::vector<UiEvent>& EventStack() {
    static std::vector<UiEvent> events(1);
    return events;
}

}  // namespace

// Returns the event whose handlers are running or, outside of handlers, an empty one. Handlers call this
// because they get no arguments.
const UiEvent& UiEvent::Current() { return EventStack().back(); }  // never empty

UiEvent::CurrentEventScope::CurrentEventScope(const UiEvent& event) { EventStack().push_back(event); }
UiEvent::CurrentEventScope::~CurrentEventScope() { EventStack().pop_back(); }

// Raises an event of a component, such as a slider that has changed. Its handlers get no arguments. They read
// the sender, and the finger that has caused the event, with Current().
void UiEvent::Raise(Event& event, Component& sender) {
    UiEvent context = Current();  // with the finger and its position
    context.sender = &sender;
    const CurrentEventScope scope(context);
    event();
}

}  // namespace engine
