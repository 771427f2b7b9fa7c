// Objects of a map that only some players see, such as advertisements for the customers of a phone company.
#pragma once

#include "engine/scene/scene_object.h"

class EventObject;

class EventObjectManager {
public:
    enum class eEventType : int {
        none,
        ktUser  // for players who use a SIM card of the phone company KT
    };

    static void AddEventObject(eEventType eventType, EventObject& object);
    static void RemoveEventObject(eEventType eventType, const EventObject& object);

    // Shows or hides the objects of one type, on this map and on all maps that follow.
    static void SetShowEvent(eEventType eventType);
    static void SetHideEvent(eEventType eventType);
    static bool IsActiveEvent(eEventType eventType);

    static void SetEventObjectActive(eEventType eventType, bool active);
    // With `active`, shows the objects of the types that this player sees, and hides all other event objects.
    static void SetEventObjectActive(bool active);
};

class EventObject : public engine::Component {
public:
    EventObjectManager::eEventType _eventType = EventObjectManager::eEventType::none;
    engine::Ref<engine::SceneObject> _root;  // what is shown and hidden; the component's object stays active
    HAS_FIELDS(EventObject)

    void ShowEventObject(bool active);

private:
    void OnCreated() override { EventObjectManager::AddEventObject(_eventType, *this); }
    void OnDestroyed() override { EventObjectManager::RemoveEventObject(_eventType, *this); }
};
