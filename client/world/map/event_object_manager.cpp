#include "client/world/map/event_object_manager.h"

#include <map>
#include <set>

#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(EventObject, void, _eventType, _root)
REGISTER_COMPONENT(EventObject)

namespace {

struct Events {
    using Kind = EventObjectManager::eEventType;
    std::map<Kind, std::vector<Ref<EventObject>>> _eventObjects;
    std::set<Kind> _showEvents;

    static Events& Now() { return ProcessState::Of<Events>(); }
};

}  // namespace

void EventObject::ShowEventObject(bool active) {
    if (_root) _root->SetActive(active);
}

void EventObjectManager::AddEventObject(eEventType eventType, EventObject& object) {
    Events::Now()._eventObjects[eventType].push_back(&object);
}

void EventObjectManager::RemoveEventObject(eEventType eventType, const EventObject& object) {
    std::erase_if(Events::Now()._eventObjects[eventType],
                  [&](const Ref<EventObject>& known) { return !known || known.Get() == &object; });
}

void EventObjectManager::SetShowEvent(eEventType eventType) {
    if (Events::Now()._showEvents.insert(eventType).second) SetEventObjectActive(eventType, true);
}

void EventObjectManager::SetHideEvent(eEventType eventType) {
    if (Events::Now()._showEvents.erase(eventType) > 0) SetEventObjectActive(eventType, false);
}

bool EventObjectManager::IsActiveEvent(eEventType eventType) {
    return Events::Now()._showEvents.contains(eventType);
}

void EventObjectManager::SetEventObjectActive(eEventType eventType, bool active) {
    for (const auto& object : std::vector(Events::Now()._eventObjects[eventType]))
        if (object) object->ShowEventObject(active);
}

void EventObjectManager::SetEventObjectActive(bool active) {
    for (const auto& [eventType, objects] : Events::Now()._eventObjects)
        SetEventObjectActive(eventType, active && IsActiveEvent(eventType));
}
