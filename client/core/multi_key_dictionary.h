// Records by two keys: `scores[room][player]`. Not used yet.
#pragma once

#include <map>

template <class K1, class K2, class V>
class MultiKeyDictionary : public std::map<K1, std::map<K2, V>> {
public:
    bool ContainsKey(const K1& key1, const K2& key2) const {
        const auto inner = this->find(key1);
        return inner != this->end() && inner->second.contains(key2);
    }
};
