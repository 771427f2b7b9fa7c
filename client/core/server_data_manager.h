// Records of a server by one of their fields, in the order they came, and whoever shows them.
//
//     ServerDataManager<&QivBuddyInfo::NN> friends;
//     friends.changed.Add({this, &Rows::Refresh});
//     friends.Update(info);
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "engine/core/signal.h"

template <auto kKey>
class ServerDataManager;

template <class V, class K, K V::* kKey>
class ServerDataManager<kKey> {
public:
    engine::Signal<> changed;

    const std::vector<V>& list() const { return _list; }
    const V* Get(const K& key) const {  // none if there is no such record
        const auto found = std::ranges::find(_list, key, kKey);
        return found == _list.end() ? nullptr : &*found;
    }

    void Update(V data) {  // in place of the one with its key, if there is one
        const auto known = std::ranges::find(_list, data.*kKey, kKey);
        if (known == _list.end())
            _list.push_back(std::move(data));
        else
            *known = std::move(data);
        changed();
    }
    void Remove(const K& key) {
        if (std::erase_if(_list, [&](const V& data) { return data.*kKey == key; }) > 0) changed();
    }
    void RemoveAll() {
        if (!std::exchange(_list, {}).empty()) changed();
    }

private:
    std::vector<V> _list;
};
