#include "client/core/etc.h"

#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

namespace {

constexpr std::int64_t kDay = 86400;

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
    if (applyRealtime) seconds -= static_cast<std::int64_t>(engine::World::now->clock.real);
    // Of what was put on for 30 days a moment is gone at once, and still these are 30 days.
    constexpr std::int64_t kMoment = 60;
    if (applyRealtime && seconds >= kDay - kMoment) seconds += kMoment;
    for (const auto& unit : words.units) {
        if (!unit.text || seconds < unit.seconds) continue;
        const std::int64_t count = seconds / unit.seconds;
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
                   {1031, {{1032, 110843, kDay}, {1033, 110844, 3600}, {1034, 110845, 60}}, 100943});
}

std::string Utils::Etc::GetRemainHourTime(std::int64_t seconds, bool applyRealtime) {
    return InWords(seconds, applyRealtime, {403, {{400, 110843, kDay}, {401, 110844, 3600}, {}}, 402});
}
