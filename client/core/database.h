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
        std::size_t slot = slots_.size();
        if (free_.empty()) {
            slots_.emplace_back();
        } else {
            slot = free_.back();
            free_.pop_back();
        }
        places_.emplace(key, slot);
        slots_[slot].emplace(key, std::move(value));
        return slots_[slot]->second;
    }

    V* Find(const K& key) {  // none if there is no such record
        const auto place = places_.find(key);
        return place == places_.end() ? nullptr : &slots_[place->second]->second;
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
        for (const auto& slot : slots_)
            if (slot && slot->second == value) return slot->first;
        return std::nullopt;
    }
    bool ContainsKey(const K& key) const { return places_.contains(key); }
    std::size_t Count() const { return places_.size(); }

    void Remove(const K& key) {
        const auto place = places_.find(key);
        if (place == places_.end()) return;
        slots_[place->second].reset();
        free_.push_back(place->second);
        places_.erase(place);
    }
    void Clear() {
        slots_.clear();
        free_.clear();
        places_.clear();
    }

    std::vector<K> ToArrayKey() const {
        std::vector<K> keys;
        for (const auto& slot : slots_)
            if (slot) keys.push_back(slot->first);
        return keys;
    }
    std::vector<V> ToArrayValue() const {
        std::vector<V> values;
        for (const auto& slot : slots_)
            if (slot) values.push_back(slot->second);
        return values;
    }

private:
    std::vector<std::optional<std::pair<K, V>>> slots_;
    std::vector<std::size_t> free_;  // the one freed last is taken first
    std::unordered_map<K, std::size_t> places_;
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
