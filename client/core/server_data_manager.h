// A list of records from a server, in the order in which they arrived. One of their fields is the key. The
// list notifies its listeners of every change, and the UI row that shows a record when that record changes.
//
//     ServerDataManager<QivBuddyInfo, &QivBuddyInfo::Nickname> friends;
//     friends.changed.Add({this, &Page::Refresh});             // called when any record changes
//     friends.Get("Ann")->onUpdateUi = {row, &Row::UpdateUi};  // called when this record changes
//     friends.Update(info);
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "engine/core/signal.h"

template <class V, auto kKey>
class ServerDataManager {
public:
    using K = std::remove_cvref_t<std::invoke_result_t<decltype(kKey), const V&>>;

    // A record with the callback of the UI row that shows it.
    struct Element : V {
        engine::Handler<const V*> onUpdateUi = {};  // gets null when the record is removed
        bool needUpdate = true;                     // no row shows the current values yet

        void UpdateUi() {  // passes the record to its row, if it has one
            if (!onUpdateUi.IsValid()) return;
            needUpdate = false;
            onUpdateUi(this);
        }
        void DisableUi() {  // tells the row that the record is removed
            needUpdate = false;
            const auto row = std::exchange(onUpdateUi, {});
            row(nullptr);
        }
    };

    engine::Signal<> changed;

    const std::vector<Element>& list() const { return _list; }
    const Element* Get(const K& key) const {  // null if there is no such record
        const auto found = std::ranges::find(_list, key, kKey);
        return found == _list.end() ? nullptr : &*found;
    }
    Element* Get(const K& key) { return const_cast<Element*>(std::as_const(*this).Get(key)); }

    void Update(V data) {  // adds the record, or replaces the one with the same key
        if (Element* existing = Get(std::invoke(kKey, data))) {
            static_cast<V&>(*existing) = std::move(data);
            existing->needUpdate = true;
            existing->UpdateUi();
        } else {
            _list.push_back({std::move(data)});
        }
        changed();
    }
    std::optional<V> Remove(const K& key) {  // returns the removed record
        const auto found = std::ranges::find(_list, key, kKey);
        if (found == _list.end()) return {};
        Element removed = std::move(*found);
        _list.erase(found);
        removed.DisableUi();
        changed();
        return std::move(removed);
    }
    void RemoveAll() {
        auto removed = std::exchange(_list, {});  // callbacks see the list empty already
        for (Element& element : removed) element.DisableUi();
        if (!removed.empty()) changed();
    }

    // Detaches all rows from their records, before the rows are assigned to other records.
    void ResetUpdateUiCallback() {
        for (Element& element : _list) {
            element.needUpdate = true;
            element.onUpdateUi = {};
        }
    }

private:
    std::vector<Element> _list;
};
