// Finds the objects of a map by their number during a match.
#pragma once

#include <map>

#include "engine/scene/component.h"

class QivWorldObject;

class WorldObjectMgr : public engine::Component {
public:
    void EnterWorld();
    void ExitWorld();
    void AddWorldObj(int id, const engine::Ref<QivWorldObject>& obj);  // ignored if the id is in use
    engine::Ref<QivWorldObject> GetWorldObj(int id) const;             // null for unknown ids

private:
    std::map<int, engine::Ref<QivWorldObject>> _worldObjDictionary;
};
