// Records by key. They are listed in the order in which they were added, except that a new record takes the
// place of a removed one.
#pragma once

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <vector>

namespace Utils {

template <class K, class V>
class Database {
public:
    // Replaces the record with this key, or adds one.
    V& Set(const K& key, V value) {
        if (V* existing = Find(key)) {
            *existing = std::move(value);
            return *existing;
        }
        const std::size_t slot = TakeFreeSlot();
        _slotByKey.emplace(key, slot);
        _slots[slot].emplace(key, std::move(value));
        return _slots[slot]->second;
    }

    V* Find(const K& key) {  // null if there is no such record
        const auto entry = _slotByKey.find(key);
        return entry == _slotByKey.end() ? nullptr : &_slots[entry->second]->second;
    }
    const V* Find(const K& key) const { return const_cast<Database*>(this)->Find(key); }
    V Get(const K& key) const {  // a default V if there is no such record
        const V* found = Find(key);
        return found ? *found : V{};
    }
    V& GetAllocation(const K& key) {  // adds a default V if there is no such record
        V* found = Find(key);
        return found ? *found : Set(key, V{});
    }
    std::optional<K> GetKeyFromValue(const V& value) const {
        for (const auto& slot : _slots)
            if (slot && slot->second == value) return slot->first;
        return std::nullopt;
    }
    bool ContainsKey(const K& key) const { return _slotByKey.contains(key); }
    std::size_t Count() const { return _slotByKey.size(); }

    void Remove(const K& key) {
        const auto entry = _slotByKey.find(key);
        if (entry == _slotByKey.end()) return;
        const std::size_t slot = entry->second;
        _slots[slot].reset();
        _freeSlots.push_back(slot);
        _slotByKey.erase(entry);
    }
    void Clear() {
        _slots.clear();
        _freeSlots.clear();
        _slotByKey.clear();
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
    // Returns the slot of a removed record if there is any, so that the list doesn't grow with every change.
    // Otherwise adds a slot.
    std::size_t TakeFreeSlot() {
        if (_freeSlots.empty()) {
            _slots.emplace_back();
            return _slots.size() - 1;
        }
        const std::size_t slot = _freeSlots.back();
        _freeSlots.pop_back();
        return slot;
    }

    std::vector<std::optional<std::pair<K, V>>> _slots;
    std::vector<std::size_t> _freeSlots;  // the last one is reused first
    std::unordered_map<K, std::size_t> _slotByKey;
};

// A list that returns its items one after the other, and starts again at the first item after the last one.
template <class T>
class LoopList {
public:
    explicit LoopList(std::vector<T> items) : list(std::move(items)) {}
    void Remove(const T& item) {
        const auto found = std::ranges::find(list, item);
        if (found != list.end()) list.erase(found);
    }
    std::size_t GetIdx() {  // index of the next item; moves on by one
        if (idx >= list.size()) idx = 0;
        return idx++;
    }
    T GetNextItem() { return list.empty() ? T{} : list[GetIdx()]; }

private:
    std::size_t idx = 0;  // index of the item that is returned next
    std::vector<T> list;
};

}  // namespace Utils
