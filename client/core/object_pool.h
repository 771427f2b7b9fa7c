// Object pools, one for each asset. Objects that aren't in use are hidden. Only tests use this class yet:
// characters and weapons come from `qiv_object_pool.h`.
//
//     const auto spark = ObjectPoolMgr::NewItemRotation("spark", true, wall);
//     ObjectPoolMgr::Destroy(spark, 2);  // returns the spark to its pool in two seconds
#pragma once

#include <string>
#include <vector>

#include "engine/scene/scene_object.h"

struct ObjectPool {
    using ObjectRef = engine::Ref<engine::SceneObject>;
    struct Item {
        bool active = false;  // in use
        ObjectRef gameObject;
        ObjectRef OriginParent;      // the parent that the object was created for
        engine::CoroutineHandle co;  // returns the object to the pool after a delay
    };

    std::vector<Item> ItemList;
    std::size_t CurrentAddIndex = 0;  // the item that NewItemRotation reuses next if all are in use
};

class ObjectPoolMgr {
public:
    using ObjectRef = ObjectPool::ObjectRef;

    // Adds `count` hidden copies of the asset to its pool.
    static void Create(const std::string& name, int count, const ObjectRef& parent);

    // Shows a free object of the pool below `parent`, or a new one if all are in use. Null if there is no
    // such asset.
    static ObjectRef NewItem(const std::string& name, const ObjectRef& parent);
    // Like NewItem, but the pool doesn't grow: if all objects are in use, the one that was taken longest ago
    // is used again. Particle effects restart then.
    static ObjectRef NewItemRotation(const std::string& name, bool isParticle, const ObjectRef& parent);

    // Both return the object to its pool. Release() also moves the object back to its original parent.
    static void Destroy(const ObjectRef& object, float seconds = 0);  // returns the object after `seconds`
    static void Release(const ObjectRef& object);
    static void ClearItemPool(const std::string& name);  // returns all objects to their pool
    static void Dispose();                               // deletes all pools and their objects

private:
    struct State;
    static ObjectRef Activate(ObjectPool::Item& item, const ObjectRef& parent);
    static void ReturnToPool(ObjectPool::Item& item);
    static ObjectPool::Item* Find(const ObjectRef& object);  // null if the object is in no pool
};
