// What a row of a list is about. Lists are filled anew while somebody reaches for them: a touch means what
// its finger was put on, also if another thing came there a moment before it did.
//
//     RowItem<Friend, &Friend::name> friend_;               // the same name, the same friend
//     void Row::Show(const Friend* next) { friend_.Set(next); }
//     void Row::OnRefuse() { if (const auto touched = friend_.TouchedItem()) Refuse(touched->name); }
#pragma once

#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "engine/scene/world.h"
#include "engine/ui/ui_event.h"

namespace engine {

template <class T, auto kKey>
class RowItem {
public:
    // From now on the row shows this, or nothing. What a touch brings, like a list's next page, is meant at
    // once.
    void Set(const T* thing) {
        if (!thing || UiEvent::Current().sender) shown_.clear();
        if (!thing) return;
        const double now = World::current->clock.realTime;
        if (!shown_.empty() && shown_.back().thing.*kKey == thing->*kKey) {
            shown_.back().thing = *thing;
            return;
        }
        while (shown_.size() > 1 && now - shown_[1].since > kRest) shown_.erase(shown_.begin());
        double since = shown_.empty() ? kLongAgo : now;
        // Whoever deals with one after the other expects the next one there.
        if (!shown_.empty() && now - shown_.back().touched < kRest) since = shown_.back().touched;
        shown_.push_back({*thing, since});
    }

    const T* ShownItem() const { return shown_.empty() ? nullptr : &shown_.back().thing; }

    // For the handler of a touch. None if nobody can tell: the finger has rested there while another thing
    // came, or has tapped twice, and the first time has dealt with it.
    std::optional<T> TouchedItem() {
        const double aimed = UiEvent::Current().aimTime, now = World::current->clock.realTime;
        for (std::size_t i = shown_.size(); i-- > 0;) {
            if (shown_[i].since > aimed) continue;
            const bool isDealtWith = std::exchange(shown_[i].touched, now) != kLongAgo;
            const bool isGone = i + 1 < shown_.size();
            const bool isLate = isGone && now - shown_[i + 1].since > kRest;
            if (isGone && (isDealtWith || isLate)) break;
            return shown_[i].thing;
        }
        return {};
    }

private:
    static constexpr double kRest = 0.5;  // seconds: no tap takes so long
    static constexpr double kLongAgo = -std::numeric_limits<double>::infinity();

    struct Entry {
        T thing;
        double since, touched = kLongAgo;  // real time
    };
    std::vector<Entry> shown_;  // now, and shortly before
};

}  // namespace engine
