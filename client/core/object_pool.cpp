#include "client/core/object_pool.h"

#include <algorithm>
#include <map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "engine/assets/template.h"
#include "engine/core/global_objects.h"

using namespace engine;

struct ObjectPoolMgr::State {
    std::map<std::string, ObjectPool> Pool;
    static auto& Pools() { return GlobalObjects::Get<State>().Pool; }
};

// Adds hidden copies of an asset to its pool. Does nothing if there is no such asset.
void ObjectPoolMgr::Create(const std::string& name, int count, const ObjectRef& parent) {
    const auto asset = FindAsset<Template>(name);
    if (!asset) return;
    auto& items = State::Pools()[name].ItemList;
    for (int i = 0; i < count; ++i) {
        const auto copy = asset->Copy(parent);
        copy->SetActive(false);
        items.push_back({false, copy, parent, {}});
    }
}

// Shows a pooled object below a new parent. Cancels the object's delayed return to the pool, if there is one.
ObjectPoolMgr::ObjectRef ObjectPoolMgr::Activate(ObjectPool::Item& item, const ObjectRef& parent) {
    item.co.Stop();  // the delayed return to the pool
    item.active = true;
    item.gameObject->SetParent(parent, false);
    item.gameObject->SetActive(true);
    return item.gameObject;
}

// Uses a free object of the pool. If there is none, the pool grows by one.
ObjectPoolMgr::ObjectRef ObjectPoolMgr::NewItem(const std::string& name, const ObjectRef& parent) {
    auto& items = State::Pools()[name].ItemList;
    std::erase_if(items, [](const auto& item) { return !item.gameObject; });  // deleted with their scene
    auto freeItem = std::ranges::find(items, false, &ObjectPool::Item::active);
    if (freeItem == items.end()) {
        const std::size_t oldCount = items.size();
        Create(name, 1, parent);
        if (items.size() == oldCount) return nullptr;
        freeItem = items.end() - 1;
    }
    return Activate(*freeItem, parent);
}

// Uses a free object of the pool, or the one that was taken longest ago, so that the pool doesn't grow.
ObjectPoolMgr::ObjectRef ObjectPoolMgr::NewItemRotation(const std::string& name, bool isParticle,
                                                        const ObjectRef& parent) {
    ObjectPool& pool = State::Pools()[name];
    auto& items = pool.ItemList;
    auto& oldestIndex = pool.CurrentAddIndex;
    const auto isFree = [](const auto& item) { return !item.active || !item.gameObject; };
    if (items.empty() || std::ranges::any_of(items, isFree)) return NewItem(name, parent);
    ObjectPool::Item& oldest = items[oldestIndex % items.size()];
    oldestIndex = (oldestIndex + 1) % items.size();
    if (isParticle) oldest.gameObject->SetActive(false);  // restarts the effect
    return Activate(oldest, parent);
}

ObjectPool::Item* ObjectPoolMgr::Find(const ObjectRef& object) {
    for (auto& [name, pool] : State::Pools()) {
        const auto item = std::ranges::find(pool.ItemList, object, &ObjectPool::Item::gameObject);
        if (object && item != pool.ItemList.end()) return &*item;
    }
    return nullptr;
}

void ObjectPoolMgr::ReturnToPool(ObjectPool::Item& item) {
    item.co.Stop();
    item.active = false;
    if (item.gameObject) item.gameObject->SetActive(false);
}

// Returns an object to its pool, at once or after a delay. The client object runs the delay, because the
// scene may end before the delay is over.
void ObjectPoolMgr::Destroy(const ObjectRef& object, float seconds) {
    ObjectPool::Item* item = Find(object);
    const auto client = Define::QivClient();
    if (!item) return;
    if (seconds <= 0 || !client) return ReturnToPool(*item);
    item->co.Stop();
    item->co = client->CallLater(seconds, {client.Get(), [object] { Destroy(object); }});
}

void ObjectPoolMgr::Release(const ObjectRef& object) {
    ObjectPool::Item* item = Find(object);
    if (!item) return;
    ReturnToPool(*item);
    object->SetParent(item->OriginParent, false);
}

void ObjectPoolMgr::ClearItemPool(const std::string& name) {
    for (auto& item : State::Pools()[name].ItemList) ReturnToPool(item);
}

void ObjectPoolMgr::Dispose() {
    for (auto& [name, pool] : std::exchange(State::Pools(), {}))
        for (auto& item : pool.ItemList) {
            item.co.Stop();
            if (item.gameObject) engine::Destroy(item.gameObject);
        }
}
