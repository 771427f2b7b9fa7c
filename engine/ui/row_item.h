// The item that a row of a list shows, such as a friend or a room. The list can change at the very moment
// when the player touches a row. RowItem then returns the item that the player saw and aimed at.
//
//     RowItem<Friend, &Friend::name> friend_;      // items with the same name are the same friend
//     void Row::Show(const Friend* item) { friend_.Set(item); }
//     void Row::OnRefuse() { if (const auto touched = friend_.TouchedItem()) Refuse(touched->name); }
#pragma once

#include <algorithm>
#include <functional>
#include <iterator>
#include <limits>
#include <optional>
#include <vector>

#include "engine/scene/world.h"
#include "engine/ui/ui_event.h"

namespace engine {

template <class T, auto kKey>
class RowItem {
public:
    // Changes the item that the row shows. Null empties the row.
    void Set(const T* item) {
        // A touch shortly after a change still counts for the old item. But if the player's own touch has
        // changed the row, for example by opening the list's next page, the next touch means the new item.
        const bool isChangedByTouch = bool(UiEvent::Current().sender);
        if (!item || isChangedByTouch) history_.clear();
        if (!item) return;
        if (!history_.empty() && std::invoke(kKey, history_.back().item) == std::invoke(kKey, *item)) {
            history_.back().item = *item;
            return;
        }
        const double now = World::current->clock.realTime;
        while (history_.size() > 1 && now - history_[1].shownSince > kMaxTapTime)
            history_.erase(history_.begin());
        history_.push_back({*item, ShownSince(now)});
    }

    const T* ShownItem() const { return history_.empty() ? nullptr : &history_.back().item; }

    // For handlers of touch events: returns the item that the row showed when the player aimed, even if
    // another item has replaced it since. Returns null if the touch has to be ignored. That is the case if
    // the replaced item was already touched before. It is also the case if the item was replaced more than
    // kMaxTapTime ago, because the player has seen the new item before lifting the finger.
    std::optional<T> TouchedItem() {
        const double aimTime = UiEvent::Current().aimTime, now = World::current->clock.realTime;
        const auto entry = std::find_if(history_.rbegin(), history_.rend(),
                                        [&](const Entry& shown) { return shown.shownSince <= aimTime; });
        if (entry == history_.rend()) return {};
        const bool wasTouchedBefore = entry->lastTouchTime != kNever;
        entry->lastTouchTime = now;
        const bool isReplaced = entry != history_.rbegin();
        if (isReplaced) {
            const double replacedAt = std::prev(entry)->shownSince;
            if (wasTouchedBefore || now - replacedAt > kMaxTapTime) return {};
        }
        return entry->item;
    }

private:
    static constexpr double kMaxTapTime = 0.5;  // seconds; every tap is shorter
    static constexpr double kNever = -std::numeric_limits<double>::infinity();

    struct Entry {
        T item;
        double shownSince, lastTouchTime = kNever;  // real time in seconds
    };

    // Returns the time from which touches count for the new item. If the player has just touched the old
    // item, that is the time of this touch: a player who works through a list, for example of friend
    // requests, expects the next item in the row immediately.
    double ShownSince(double now) const {
        if (history_.empty()) return kNever;
        const double lastTouchTime = history_.back().lastTouchTime;
        return now - lastTouchTime < kMaxTapTime ? lastTouchTime : now;
    }

    std::vector<Entry> history_;  // the items that the row has shown recently; the last one is shown now
};

}  // namespace engine
