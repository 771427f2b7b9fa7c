// Keeps copies of an object that is needed again and again, such as a character or a weapon. Free copies stay
// active, but far outside the map: creating or activating an object would take too long in the middle of a
// match.
#pragma once

#include <vector>

#include "engine/scene/scene_object.h"

class QivObjectPool {
public:
    using ObjectRef = engine::Ref<engine::SceneObject>;
    struct stPoolObject {
        bool _isActive = false;  // in use
        bool _isNew = false;     // the last NewItem had to create the object
        ObjectRef _gameobject;
    };

    ~QivObjectPool() { Dispose(); }

    void Create(const ObjectRef& asset, int count, const ObjectRef& parent);  // replaces the pool's content
    ObjectRef Create(const ObjectRef& asset, const ObjectRef& parent);        // adds one copy
    const stPoolObject* NewItem(const ObjectRef& parent);  // takes a free object; null if none can be created
    void RemoveItem(const ObjectRef& object);              // returns the object to the pool
    void ClearItem();                                      // returns all objects to the pool
    void ClearDestoryItem();                               // deletes all objects but the first; unused
    bool IsAvailableStates() const;                        // whether an object is free
    void Dispose();                                        // deletes all objects

private:
    static void ReturnToPool(stPoolObject& item);

    ObjectRef source;  // what new objects are copied from
    std::vector<stPoolObject> ObjectList;
};
