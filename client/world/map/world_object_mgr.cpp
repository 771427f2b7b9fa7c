/*
 * Keeps world objects in a map from id to object, which is emptied both on entering and on leaving
 * a world, so ids from an earlier world find nothing afterwards.
 */
#include "client/world/map/world_object_mgr.h"

#include "client/world/map/breakables.h"
#include "engine/scene/class_info.h"

using namespace engine;

REGISTER_COMPONENT(WorldObjectMgr)

void WorldObjectMgr::EnterWorld() { _worldObjDictionary.clear(); }
void WorldObjectMgr::ExitWorld() { _worldObjDictionary.clear(); }
void WorldObjectMgr::AddWorldObj(int id, const Ref<QivWorldObject>& obj) {
    _worldObjDictionary.try_emplace(id, obj);
}
Ref<QivWorldObject> WorldObjectMgr::GetWorldObj(int id) const {
    const auto found = _worldObjDictionary.find(id);
    return found == _worldObjDictionary.end() ? nullptr : found->second;
}
