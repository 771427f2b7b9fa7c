// The map's things that can be told apart by number, for as long as a match runs.
#pragma once

#include <map>

#include "engine/scene/component.h"

class QivWorldObject;

class WorldObjectMgr : public engine::Component {
public:
    void EnterWorld();
    void ExitWorld();
    void AddWorldObj(int id, const engine::Ref<QivWorldObject>& obj);  // the first one of a number stays
    engine::Ref<QivWorldObject> GetWorldObj(int id) const;

private:
    std::map<int, engine::Ref<QivWorldObject>> _worldObjDictionary;
};
