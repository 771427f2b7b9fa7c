// What a row of a list is about. Lists are filled anew while somebody reaches for them: a touch means what
// its finger was put on, also if another thing came there a moment before it did.
//
//     Aimed<Friend, &Friend::name> friend_;                 // the same name, the same friend
//     void Row::Show(const Friend* next) { friend_.Set(next); }
//     void Row::OnRefuse() { if (const auto meant = friend_.Meant()) Refuse(meant->name); }
#pragma once

#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "engine/scene/world.h"
#include "engine/ui/cause.h"

namespace engine {

template <class T, auto kKey>
class Aimed {
public:
    // From now on the row shows this, or nothing. What a touch brings, like a list's next page, is meant at
    // once.
    void Set(const T* thing) {
        if (!thing || Cause::Now().sender) shown_.clear();
        if (!thing) return;
        const double now = World::now->clock.real;
        if (!shown_.empty() && shown_.back().thing.*kKey == thing->*kKey) {
            shown_.back().thing = *thing;
            return;
        }
        while (shown_.size() > 1 && now - shown_[1].since > kRest) shown_.erase(shown_.begin());
        constexpr double kAlways = -std::numeric_limits<double>::infinity();
        shown_.push_back({*thing, shown_.empty() ? kAlways : now});
    }

    const T* Shown() const { return shown_.empty() ? nullptr : &shown_.back().thing; }

    // For the handler of a touch. None if nobody can tell: the finger has rested there while another thing
    // came, or it goes on to tap where what it meant has been dealt with.
    std::optional<T> Meant() {
        const double aimed = Cause::Now().aimed;
        for (std::size_t i = shown_.size(); i-- > 0;) {
            if (shown_[i].since > aimed) continue;
            const bool isDealtWith = std::exchange(shown_[i].isTouched, true);
            const bool isGone = i + 1 < shown_.size();
            const bool isLate = isGone && World::now->clock.real - shown_[i + 1].since > kRest;
            if (isGone && (isDealtWith || isLate)) break;
            return shown_[i].thing;
        }
        return {};
    }

private:
    static constexpr double kRest = 0.5;  // seconds: no tap takes so long

    struct Entry {
        T thing;
        double since;  // real time
        bool isTouched = false;
    };
    std::vector<Entry> shown_;  // now, and shortly before
};

}  // namespace engine
