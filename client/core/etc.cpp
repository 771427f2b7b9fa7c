#include "client/core/etc.h"

#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

namespace {

constexpr int kOneDay = 110843;     // "{0} day"
constexpr int kOneHour = 110844;    // "{0} hour"
constexpr int kOneMinute = 110845;  // "{0} minute"

constexpr std::int64_t kSecondsPerMinute = 60, kSecondsPerHour = 3600, kSecondsPerDay = 86400;

struct TimeUnit {
    int pluralText = 0;  // id of a text like "{0} days"; 0: the unit isn't used
    int singularText = 0;
    std::int64_t seconds = 0;
};

// Ids of the texts that say how long something lasts.
struct DurationTexts {
    int permanent;
    TimeUnit units[3];  // the longest first
    int lessThanShortestUnit;
};

constexpr DurationTexts kDaysHoursMinutes = {.permanent = 1031,
                                             .units = {{1032, kOneDay, kSecondsPerDay},
                                                       {1033, kOneHour, kSecondsPerHour},
                                                       {1034, kOneMinute, kSecondsPerMinute}},
                                             .lessThanShortestUnit = 100943};
constexpr DurationTexts kDaysHours = {
    .permanent = text_id::kPermanent,
    .units = {{400, kOneDay, kSecondsPerDay}, {401, kOneHour, kSecondsPerHour}, {}},
    .lessThanShortestUnit = 402};

std::string CountWithUnit(std::int64_t count, const TimeUnit& unit) {
    std::string text = UILabelEx::GetString(unit.pluralText);
    const auto* table = QivData::GameData::getStringInfoTable();
    // If there is no singular text, `text` stays the plural.
    if (count == 1 && table) table->GetItem(unit.singularText, text);
    return engine::Format(text, count);
}

// Describes a duration in the longest unit that fits into it. See Etc::GetRemainTime for `applyRealtime`.
std::string DescribeDuration(std::int64_t seconds, bool applyRealtime, const DurationTexts& texts) {
    if (seconds == -1) return UILabelEx::GetString(texts.permanent);
    if (applyRealtime) seconds -= static_cast<std::int64_t>(engine::World::current->clock.realTime);
    for (const TimeUnit& unit : texts.units) {
        if (unit.pluralText == 0 || seconds < unit.seconds) continue;
        // Rounding down would show "29 days" for an item of 30 days as soon as its time has begun to run.
        const std::int64_t rounding = applyRealtime ? unit.seconds / 2 : 0;
        return CountWithUnit((seconds + rounding) / unit.seconds, unit);
    }
    return engine::Format(UILabelEx::GetString(texts.lessThanShortestUnit), 1);
}

}  // namespace

std::string Utils::Etc::GetRemainTime(std::int64_t seconds, bool applyRealtime) {
    return DescribeDuration(seconds, applyRealtime, kDaysHoursMinutes);
}

std::string Utils::Etc::GetRemainHourTime(std::int64_t seconds, bool applyRealtime) {
    return DescribeDuration(seconds, applyRealtime, kDaysHours);
}
