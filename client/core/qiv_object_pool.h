// Copies of one thing that come and go often, such as figures and weapons. Free ones wait far away, switched
// on: nothing has to be made or started when the next is needed.
#pragma once

#include <vector>

#include "engine/scene/scene_object.h"

class QivObjectPool {
public:
    using ObjectRef = engine::Ref<engine::SceneObject>;
    struct stPoolObject {
        bool _isActive = false;  // in use
        bool _isNew = false;     // made by the last NewItem
        ObjectRef _gameobject;
    };

    ~QivObjectPool() { Dispose(); }

    void Create(const ObjectRef& asset, int count, const ObjectRef& parent);  // in place of what it held
    ObjectRef Create(const ObjectRef& asset, const ObjectRef& parent);        // one more
    const stPoolObject* NewItem(const ObjectRef& parent);  // none without something to copy
    void RemoveItem(const ObjectRef& object);              // it is free again
    void ClearItem();                                      // so are all
    void ClearDestoryItem();                               // only the first one stays
    bool IsAvailableStates() const;
    void Dispose();

private:
    static void ReturnToPool(stPoolObject& item);

    ObjectRef source;
    std::vector<stPoolObject> ObjectList;
};
