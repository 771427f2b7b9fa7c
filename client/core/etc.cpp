#include "client/core/etc.h"

#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

namespace {

// Texts by number of the string table, the longest unit first; less than the shortest has one of its own.
struct Words {
    int forGood;
    struct {
        int text, one;  // for many, and for a single one
        std::int64_t seconds;
    } units[3];
    int less;
};

std::string InWords(std::int64_t seconds, bool applyRealtime, const Words& words) {
    if (seconds == -1) return UILabelEx::GetString(words.forGood);
    if (applyRealtime) seconds -= static_cast<std::int64_t>(engine::World::current->clock.realTime);
    for (const auto& unit : words.units) {
        if (!unit.text || seconds < unit.seconds) continue;
        // Of what was put on for 30 days some is gone at once, and still these are 30 days.
        const std::int64_t count = (seconds + (applyRealtime ? unit.seconds / 2 : 0)) / unit.seconds;
        std::string text = UILabelEx::GetString(unit.text);
        const auto* table = QivData::GameData::getStringInfoTable();
        if (count == 1 && table) table->GetItem(unit.one, text);  // not every table has that one
        return engine::Format(text, count);
    }
    return engine::Format(UILabelEx::GetString(words.less), 1);
}

}  // namespace

std::string Utils::Etc::GetRemainTime(std::int64_t seconds, bool applyRealtime) {
    return InWords(seconds, applyRealtime,
                   {1031, {{1032, 110843, 86400}, {1033, 110844, 3600}, {1034, 110845, 60}}, 100943});
}

std::string Utils::Etc::GetRemainHourTime(std::int64_t seconds, bool applyRealtime) {
    return InWords(seconds, applyRealtime, {403, {{400, 110843, 86400}, {401, 110844, 3600}, {}}, 402});
}
