// Waits for callers; figures and weapons come from `qiv_object_pool.h`.
//
// Copies of downloaded things by name. Free ones are switched off.
//
//     const auto spark = ObjectPoolMgr::NewItemRotation("spark", true, wall);
//     ObjectPoolMgr::Destroy(spark, 2);       // free again in two seconds
#pragma once

#include <string>
#include <vector>

#include "engine/scene/scene_object.h"

struct ObjectPool {
    using ObjectRef = engine::Ref<engine::SceneObject>;
    struct Item {
        bool active = false;  // in use
        ObjectRef gameObject, OriginParent;
        engine::CoroutineHandle co;  // frees it later
    };

    std::vector<Item> ItemList;
    std::size_t CurrentAddIndex = 0;  // whose turn it is when all are in use
};

class ObjectPoolMgr {
public:
    using ObjectRef = ObjectPool::ObjectRef;

    static void Create(const std::string& name, int count, const ObjectRef& parent);  // so many more

    // None if there is no such thing.
    static ObjectRef NewItem(const std::string& name, const ObjectRef& parent);
    // Makes no more of them: when all are in use, the one taken longest ago comes again. A particle begins
    // anew then.
    static ObjectRef NewItemRotation(const std::string& name, bool isParticle, const ObjectRef& parent);

    static void Destroy(const ObjectRef& object, float seconds = 0);  // it is free again
    static void Release(const ObjectRef& object);                     // and goes back to where it was made
    static void ClearItemPool(const std::string& name);               // all are
    static void Dispose();                                            // nothing stays

private:
    struct State;
    static ObjectRef Activate(ObjectPool::Item& item, const ObjectRef& parent);
    static void Free(ObjectPool::Item& item);
    static ObjectPool::Item* Find(const ObjectRef& object);
};
