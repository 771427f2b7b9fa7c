// Things of a map that only some players see, such as what a partner puts up for his subscribers.
#pragma once

#include "engine/scene/scene_object.h"

class EventObject;

class EventObjectManager {
public:
    enum class eEventType : int { none, ktUser };  // with a SIM card of the partner's

    static void AddEventObject(eEventType eventType, EventObject& object);
    static void RemoveEventObject(eEventType eventType, const EventObject& object);

    // A player sees one kind more, or no longer, on this map and all that follow.
    static void SetShowEvent(eEventType eventType);
    static void SetHideEvent(eEventType eventType);
    static bool IsActiveEvent(eEventType eventType);

    static void SetEventObjectActive(eEventType eventType, bool active);
    static void SetEventObjectActive(bool active);  // those that he may see; all others are hidden
};

class EventObject : public engine::Component {
public:
    EventObjectManager::eEventType _eventType = EventObjectManager::eEventType::none;
    engine::Ref<engine::SceneObject> _root;  // what is shown; this component stays awake
    HAS_FIELDS(EventObject)

    void ShowEventObject(bool active);

private:
    void OnCreated() override { EventObjectManager::AddEventObject(_eventType, *this); }
    void OnDestroyed() override { EventObjectManager::RemoveEventObject(_eventType, *this); }
};
