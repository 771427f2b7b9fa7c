#include "client/core/object_pool.h"

#include <algorithm>
#include <map>

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "engine/assets/template.h"
#include "engine/core/process_state.h"

using namespace engine;

struct ObjectPoolMgr::State {
    std::map<std::string, ObjectPool> Pool;
    static auto& Pools() { return ProcessState::Of<State>().Pool; }
};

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

ObjectPoolMgr::ObjectRef ObjectPoolMgr::Activate(ObjectPool::Item& item, const ObjectRef& parent) {
    item.co.Stop();
    item.active = true;
    item.gameObject->SetParent(parent, false);
    item.gameObject->SetActive(true);
    return item.gameObject;
}

ObjectPoolMgr::ObjectRef ObjectPoolMgr::NewItem(const std::string& name, const ObjectRef& parent) {
    auto& items = State::Pools()[name].ItemList;
    std::erase_if(items, [](const auto& item) { return !item.gameObject; });  // gone with their scene
    auto free = std::ranges::find(items, false, &ObjectPool::Item::active);
    if (free == items.end()) {
        const std::size_t before = items.size();
        Create(name, 1, parent);
        if (items.size() == before) return nullptr;
        free = items.end() - 1;
    }
    return Activate(*free, parent);
}

ObjectPoolMgr::ObjectRef ObjectPoolMgr::NewItemRotation(const std::string& name, bool isParticle,
                                                        const ObjectRef& parent) {
    ObjectPool& pool = State::Pools()[name];
    const auto isFree = [](const auto& item) { return !item.active || !item.gameObject; };
    if (pool.ItemList.empty() || std::ranges::any_of(pool.ItemList, isFree)) return NewItem(name, parent);
    ObjectPool::Item& next = pool.ItemList[pool.CurrentAddIndex % pool.ItemList.size()];
    pool.CurrentAddIndex = (pool.CurrentAddIndex + 1) % pool.ItemList.size();
    if (isParticle) next.gameObject->SetActive(false);
    return Activate(next, parent);
}

ObjectPool::Item* ObjectPoolMgr::Find(const ObjectRef& object) {
    for (auto& [name, pool] : State::Pools()) {
        const auto item = std::ranges::find(pool.ItemList, object, &ObjectPool::Item::gameObject);
        if (object && item != pool.ItemList.end()) return &*item;
    }
    return nullptr;
}

void ObjectPoolMgr::Free(ObjectPool::Item& item) {
    item.co.Stop();
    item.active = false;
    if (item.gameObject) item.gameObject->SetActive(false);
}

void ObjectPoolMgr::Destroy(const ObjectRef& object, float seconds) {
    ObjectPool::Item* item = Find(object);
    const auto client = Define::QivClient();
    if (!item) return;
    if (seconds <= 0 || !client) return Free(*item);
    item->co.Stop();
    item->co = client->CallLater(seconds, {client.Get(), [object] { Destroy(object); }});
}

void ObjectPoolMgr::Release(const ObjectRef& object) {
    ObjectPool::Item* item = Find(object);
    if (!item) return;
    Free(*item);
    object->SetParent(item->OriginParent, false);
}

void ObjectPoolMgr::ClearItemPool(const std::string& name) {
    for (auto& item : State::Pools()[name].ItemList) Free(item);
}

void ObjectPoolMgr::Dispose() {
    for (auto& [name, pool] : std::exchange(State::Pools(), {}))
        for (auto& item : pool.ItemList) {
            item.co.Stop();
            if (item.gameObject) engine::Destroy(item.gameObject);
        }
}
