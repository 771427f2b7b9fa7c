#include "client/core/etc.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/world.h"

namespace {

// Texts by number of the string table, the longest unit first; less than the shortest has one of its own.
struct Words {
    int forGood;
    struct {
        int text;
        std::int64_t seconds;
    } units[3];
    int less;
};

std::string InWords(std::int64_t seconds, bool applyRealtime, const Words& words) {
    if (seconds == -1) return UILabelEx::GetString(words.forGood);
    if (applyRealtime) seconds -= static_cast<std::int64_t>(engine::World::now->clock.real);
    for (const auto& unit : words.units)
        if (unit.text && seconds >= unit.seconds)
            return engine::Format(UILabelEx::GetString(unit.text), seconds / unit.seconds);
    return engine::Format(UILabelEx::GetString(words.less), 1);
}

}  // namespace

std::string Utils::Etc::GetRemainTime(std::int64_t seconds, bool applyRealtime) {
    return InWords(seconds, applyRealtime, {1031, {{1032, 86400}, {1033, 3600}, {1034, 60}}, 100943});
}

std::string Utils::Etc::GetRemainHourTime(std::int64_t seconds, bool applyRealtime) {
    return InWords(seconds, applyRealtime, {403, {{400, 86400}, {401, 3600}, {0, 0}}, 402});
}

void QivCursor::SetVisible(bool visible) {
    if (const auto client = Define::QivClient()) client->ForceActiveEventSystem(visible);
    engine::Controls::Now().locked = !visible;
}
