/*
 * Hands out copies of one source object and takes them back by moving them far away instead of
 * deleting them. Filling the pool sets the source, from which NewItem makes another copy when no
 * entry is free. Whoever takes an object must place it, since it still lies at the far position.
 */
#include "client/core/qiv_object_pool.h"

#include <algorithm>

using namespace engine;

void QivObjectPool::ReturnToPool(stPoolObject& item) {
    const glm::vec3 kOutsideMap(1000, 1000, 1000);
    item._isActive = false;
    if (item._gameobject) item._gameobject->SetPosition(kOutsideMap);
}

void QivObjectPool::Create(const ObjectRef& asset, int count, const ObjectRef& parent) {
    Dispose();
    // Must follow Dispose, which clears the source.
    source = asset;
    for (int i = 0; i < count; ++i) Create(asset, parent);
}

QivObjectPool::ObjectRef QivObjectPool::Create(const ObjectRef& asset, const ObjectRef& parent) {
    if (!asset) return nullptr;
    const auto copy = Copy(asset, parent);
    copy->SetActive(true);
    ReturnToPool(ObjectList.emplace_back(stPoolObject{false, false, copy}));
    return copy;
}

// Takes a free object out of the pool. If there is none, the pool grows by one.
const QivObjectPool::stPoolObject* QivObjectPool::NewItem(const ObjectRef& parent) {
    const auto isFree = [](const auto& item) { return !item._isActive && item._gameobject; };
    auto item = std::ranges::find_if(ObjectList, isFree);
    const bool isNew = item == ObjectList.end();
    if (isNew) {
        if (!Create(source, parent)) return nullptr;
        // Growth can move the list's storage, so the old iterator is invalid here. Pointers
        // returned earlier can go stale the same way.
        item = ObjectList.end() - 1;
    }
    item->_isActive = true;
    item->_isNew = isNew;
    return &*item;
}

void QivObjectPool::RemoveItem(const ObjectRef& object) {
    const auto item = std::ranges::find(ObjectList, object, &stPoolObject::_gameobject);
    // A null object could match an entry whose reference is null, hence the first check.
    if (object && item != ObjectList.end()) ReturnToPool(*item);
}

void QivObjectPool::ClearItem() {
    for (auto& item : ObjectList)
        if (item._isActive) ReturnToPool(item);
}

void QivObjectPool::ClearDestoryItem() {
    // Deletes from the back, even objects in use. The source stays, so the pool can grow again.
    while (ObjectList.size() > 1) {
        if (ObjectList.back()._gameobject) Destroy(ObjectList.back()._gameobject);
        ObjectList.pop_back();
    }
}

bool QivObjectPool::IsAvailableStates() const {
    return std::ranges::any_of(ObjectList, [](auto& item) { return !item._isActive; });
}

void QivObjectPool::Dispose() {
    for (const auto& item : ObjectList)
        if (item._gameobject) Destroy(item._gameobject);
    ObjectList.clear();
    source = nullptr;
}
