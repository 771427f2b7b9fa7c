/*
 * Keeps two global records: event objects listed by type, and the set of types switched on for
 * this player. Components enter and leave the lists as they are created and destroyed, while the
 * set changes only through the show and hide calls. Those calls update the set first and then pass
 * the new state to each listed object's `_root`.
 */
#include "client/world/map/event_object_manager.h"

#include <map>
#include <set>

#include "engine/core/global_objects.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(EventObject, void, _eventType, _root)
REGISTER_COMPONENT(EventObject)

namespace {

struct EventState {
    using Type = EventObjectManager::eEventType;
    std::map<Type, std::vector<Ref<EventObject>>> _eventObjects;  // all objects of the loaded map
    std::set<Type> _showEvents;                                   // the types that this player sees

    static EventState& Instance() { return GlobalObjects::Get<EventState>(); }
};

}  // namespace

void EventObject::ShowEventObject(bool active) {
    if (_root) _root->SetActive(active);
}

void EventObjectManager::AddEventObject(eEventType eventType, EventObject& object) {
    EventState::Instance()._eventObjects[eventType].push_back(&object);
}

void EventObjectManager::RemoveEventObject(eEventType eventType, const EventObject& object) {
    // Searches only this type's list, so `_eventType` must still be what it was at registration.
    // Null references are dropped along the way.
    std::erase_if(EventState::Instance()._eventObjects[eventType],
                  [&](const Ref<EventObject>& other) { return !other || other.Get() == &object; });
}

void EventObjectManager::SetShowEvent(eEventType eventType) {
    // False for a type already in the set, so a repeated call doesn't touch objects that
    // SetEventObjectActive has hidden meanwhile.
    const bool isNew = EventState::Instance()._showEvents.insert(eventType).second;
    if (isNew) SetEventObjectActive(eventType, true);
}

void EventObjectManager::SetHideEvent(eEventType eventType) {
    const bool wasShown = EventState::Instance()._showEvents.erase(eventType) > 0;
    if (wasShown) SetEventObjectActive(eventType, false);
}

bool EventObjectManager::IsActiveEvent(eEventType eventType) {
    return EventState::Instance()._showEvents.contains(eventType);
}

void EventObjectManager::SetEventObjectActive(eEventType eventType, bool active) {
    // A copy, because showing an object can add other objects to the list.
    const auto objects = EventState::Instance()._eventObjects[eventType];
    for (const auto& object : objects)
        if (object) object->ShowEventObject(active);
}

void EventObjectManager::SetEventObjectActive(bool active) {
    // `_showEvents` stays unchanged, so after a call with false, a call with true shows the same
    // types again.
    for (const auto& [eventType, objects] : EventState::Instance()._eventObjects)
        SetEventObjectActive(eventType, active && IsActiveEvent(eventType));
}
