// Copies of one thing that come and go often, such as figures and weapons. Free ones wait far away, switched
// on: nothing has to be made or started when the next is needed.
#pragma once

#include <vector>

#include "engine/scene/scene_object.h"

class QivObjectPool {
public:
    using Thing = engine::Ref<engine::SceneObject>;
    struct stPoolObject {
        bool _isActive = false;  // in use
        bool _isNew = false;     // made by the last NewItem
        Thing _gameobject;
    };

    ~QivObjectPool() { Dispose(); }

    void Create(const Thing& asset, int count, const Thing& parent);  // in place of what it held
    Thing Create(const Thing& asset, const Thing& parent);            // one more
    const stPoolObject* NewItem(const Thing& parent);                 // none without something to copy
    void RemoveItem(const Thing& object);                             // it is free again
    void ClearItem();                                                 // so are all
    void ClearDestoryItem();                                          // only the first one stays
    bool IsAvailableStates() const;
    void Dispose();

private:
    static void Park(stPoolObject& item);

    Thing source;
    std::vector<stPoolObject> ObjectList;
};
