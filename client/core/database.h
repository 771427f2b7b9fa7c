// Records by key, in the order they came; the place of a removed one is taken by the next that comes.
#pragma once

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <vector>

namespace Utils {

template <class K, class V>
class Database {
public:
    V& Set(const K& key, V value) {
        if (V* known = Find(key)) return *known = std::move(value);
        std::size_t slot = _slots.size();
        if (_free.empty()) {
            _slots.emplace_back();
        } else {
            slot = _free.back();
            _free.pop_back();
        }
        _places.emplace(key, slot);
        _slots[slot].emplace(key, std::move(value));
        return _slots[slot]->second;
    }

    V* Find(const K& key) {  // none if there is no such record
        const auto place = _places.find(key);
        return place == _places.end() ? nullptr : &_slots[place->second]->second;
    }
    const V* Find(const K& key) const { return const_cast<Database*>(this)->Find(key); }
    V Get(const K& key) const {  // a new V if there is no such record
        const V* found = Find(key);
        return found ? *found : V{};
    }
    V& GetAllocation(const K& key) {  // made if need be
        V* found = Find(key);
        return found ? *found : Set(key, V{});
    }
    std::optional<K> GetKeyFromValue(const V& value) const {
        for (const auto& slot : _slots)
            if (slot && slot->second == value) return slot->first;
        return std::nullopt;
    }
    bool ContainsKey(const K& key) const { return _places.contains(key); }
    std::size_t Count() const { return _places.size(); }

    void Remove(const K& key) {
        const auto place = _places.find(key);
        if (place == _places.end()) return;
        _slots[place->second].reset();
        _free.push_back(place->second);
        _places.erase(place);
    }
    void Clear() {
        _slots.clear();
        _free.clear();
        _places.clear();
    }

    std::vector<K> ToArrayKey() const {
        std::vector<K> keys;
        for (const auto& slot : _slots)
            if (slot) keys.push_back(slot->first);
        return keys;
    }
    std::vector<V> ToArrayValue() const {
        std::vector<V> values;
        for (const auto& slot : _slots)
            if (slot) values.push_back(slot->second);
        return values;
    }

private:
    std::vector<std::optional<std::pair<K, V>>> _slots;
    std::vector<std::size_t> _free;  // the one freed last is taken first
    std::unordered_map<K, std::size_t> _places;
};

// Hands out its items one after the other, and then from the beginning again.
template <class T>
class LoopList {
public:
    explicit LoopList(std::vector<T> items) : list(std::move(items)) {}
    void Remove(const T& item) {
        const auto found = std::ranges::find(list, item);
        if (found != list.end()) list.erase(found);
    }
    std::size_t GetIdx() {
        if (idx >= list.size()) idx = 0;
        return idx++;
    }
    T GetNextItem() { return list.empty() ? T{} : list[GetIdx()]; }

private:
    std::size_t idx = 0;
    std::vector<T> list;
};

}  // namespace Utils
