// Smaller things of a map: its weapons, what only events show, and what can be told apart by number.
#include <map>
#include <set>

#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/net/protocol/game_protocol.h"
#include "client/world/map/breakables.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/event_object_manager.h"
#include "client/world/map/weapon_spawns.h"
#include "client/world/map/world_object_mgr.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

// Drops a map's weapons, shows and hides objects together with the events they belong to, and
// finds world objects by number. The current weapon spawns and the event lists live in
// ProcessState, so static functions can reach them without an object at hand. Event objects are
// listed by kind, while a separate set remembers which kinds are being shown.
REGISTER_COMPONENT(WeaponSpawns)
FIELDS(EventObject, void, _eventType, _root)
REGISTER_COMPONENT(EventObject)
REGISTER_COMPONENT(WorldObjectMgr)

namespace {

struct Map {
    Ref<WeaponSpawns> weapons;
};

struct Events {
    using Kind = EventObjectManager::eEventType;
    std::map<Kind, std::vector<Ref<EventObject>>> _eventObjects;
    // Kinds being shown, whether or not they have any objects.
    std::set<Kind> _showEvents;

    static Events& Now() { return ProcessState::Of<Events>(); }
};

}  // namespace

// ---- weapons ----

Ref<WeaponSpawns> WeaponSpawns::instance() { return ProcessState::Of<Map>().weapons; }

void WeaponSpawns::OnCreated() {
    ProcessState::Of<Map>().weapons = this;
    // The order of this walk decides each spawn's place number, and so which weapon appears there.
    Owner().Walk([this](SceneObject& each) {
        if (&each != &Owner()) _spawns.push_back(&each);
        return false;
    });
}

void WeaponSpawns::SpawnWeapons() {
    constexpr int kUntilTheEnd = 10000;
    // Sets the flag and tests its old value in one step, so further calls do nothing until
    // RoundEnd clears it.
    if (std::exchange(_isSpawnWeapons, true)) return;
    const auto* maps = GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(GameRoom::currentRoomInfo().MI) : nullptr;
    const auto* table = GameData::getWeaponSpawnNumTable();
    if (!map || !table) return;
    for (std::size_t i = 0; i < _spawns.size(); ++i) {
        // Places count from 1: _spawns[0] is place 1, which serves both as the drop's GUID and as
        // the key for the table.
        const int place = static_cast<int>(i) + 1;
        QivServerCommon::GameProtocol::DropItem drop;
        drop.GUID = place;
        drop.ID = table->GetInfo(map->WeaponSpawnNum, place);
        drop.RM = kUntilTheEnd;
        drop.pos.vP = _spawns[i]->Global().position;
        drop.pos.vVel = glm::vec3(0, -1, 0);
        drop.pos.rot = _spawns[i]->Global().rotation;
        // A place without a positive ID stays empty, but still uses up its number.
        if (drop.ID > 0) DropItemElement::Create(drop, "", false);
    }
}

void WeaponSpawns::RoundEnd() {
    _isSpawnWeapons = false;
    DropItemElement::ClearManagedElement();
}

// ---- what events show ----

void EventObject::ShowEventObject(bool active) {
    if (_root) _root->SetActive(active);
}

// Only lists the object. Its visibility stays as it is, even if the event is being shown already.
void EventObjectManager::AddEventObject(eEventType eventType, EventObject& object) {
    Events::Now()._eventObjects[eventType].push_back(&object);
}

void EventObjectManager::RemoveEventObject(eEventType eventType, const EventObject& object) {
    // Also drops entries whose object no longer exists.
    std::erase_if(Events::Now()._eventObjects[eventType],
                  [&](const Ref<EventObject>& known) { return !known || known.Get() == &object; });
}

void EventObjectManager::SetShowEvent(eEventType eventType) {
    // insert reports true only for a new kind, so repeated calls don't touch the objects again.
    if (Events::Now()._showEvents.insert(eventType).second) SetEventObjectActive(eventType, true);
}

void EventObjectManager::SetHideEvent(eEventType eventType) {
    if (Events::Now()._showEvents.erase(eventType) > 0) SetEventObjectActive(eventType, false);
}

bool EventObjectManager::IsActiveEvent(eEventType eventType) {
    return Events::Now()._showEvents.contains(eventType);
}

void EventObjectManager::SetEventObjectActive(eEventType eventType, bool active) {
    // Loops over a copy, because switching an object can run code that changes the list.
    for (const auto& object : std::vector(Events::Now()._eventObjects[eventType]))
        if (object) object->ShowEventObject(active);
}

// Passing false hides all listed objects but leaves _showEvents alone, so a later true brings back
// just the kinds that are still in the set.
void EventObjectManager::SetEventObjectActive(bool active) {
    for (const auto& [eventType, objects] : Events::Now()._eventObjects)
        SetEventObjectActive(eventType, active && IsActiveEvent(eventType));
}

// ---- others ----

void WorldObjectMgr::EnterWorld() { _worldObjDictionary.clear(); }
void WorldObjectMgr::ExitWorld() { _worldObjDictionary.clear(); }
void WorldObjectMgr::AddWorldObj(int id, const Ref<QivWorldObject>& obj) {
    // If the id is taken, the first object stays.
    _worldObjDictionary.try_emplace(id, obj);
}
Ref<QivWorldObject> WorldObjectMgr::GetWorldObj(int id) const {
    const auto found = _worldObjDictionary.find(id);
    return found == _worldObjDictionary.end() ? nullptr : found->second;
}
