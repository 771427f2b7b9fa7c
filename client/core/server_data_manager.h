// Records of a server by one of their fields, in the order they came, and whoever shows them.
//
//     ServerDataManager<&QivBuddyInfo::NN> friends;
//     friends.changed.Add({this, &Page::Refresh});                 // hears of all of them
//     friends.Get("Ann")->onUpdateUi = {row, &Row::UpdateUi};      // hears of this one only
//     friends.Update(info);
#pragma once

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "engine/core/signal.h"

template <auto kKey>
class ServerDataManager;

template <class V, class K, K V::* kKey>
class ServerDataManager<kKey> {
public:
    // A record, and the row that shows it.
    struct Element : V {
        engine::Handler<const V*> onUpdateUi = {};  // gets none when the record has gone
        bool needUpdate = true;                     // no row has shown it as it is now

        void UpdateUi() {
            if (!onUpdateUi.Alive()) return;
            needUpdate = false;
            onUpdateUi(this);
        }
        void DisableUi() {
            needUpdate = false;
            std::exchange(onUpdateUi, {})(nullptr);
        }
    };

    engine::Signal<> changed;

    const std::vector<Element>& list() const { return _list; }
    const Element* Get(const K& key) const {  // none if there is no such record
        const auto found = std::ranges::find(_list, key, kKey);
        return found == _list.end() ? nullptr : &*found;
    }
    Element* Get(const K& key) { return const_cast<Element*>(std::as_const(*this).Get(key)); }

    void Update(V data) {  // in place of the one with its key, if there is one
        if (Element* known = Get(data.*kKey)) {
            static_cast<V&>(*known) = std::move(data);
            known->needUpdate = true;
            known->UpdateUi();
        } else {
            _list.push_back({std::move(data)});
        }
        changed();
    }
    std::optional<V> Remove(const K& key) {  // answers it
        const auto found = std::ranges::find(_list, key, kKey);
        if (found == _list.end()) return {};
        Element gone = std::move(*found);
        _list.erase(found);
        gone.DisableUi();
        changed();
        return std::move(gone);
    }
    void RemoveAll() {
        auto gone = std::exchange(_list, {});
        for (Element& element : gone) element.DisableUi();
        if (!gone.empty()) changed();
    }

    // The rows will show others: each record waits for its next one.
    void ResetUpdateUiCallback() {
        for (Element& element : _list) {
            element.needUpdate = true;
            element.onUpdateUi = {};
        }
    }

private:
    std::vector<Element> _list;
};
