#include "engine/core/date.h"

#include <gtest/gtest.h>

#include "engine/core/global_objects.h"

using namespace engine;

namespace {

constexpr auto kPattern = "yyyy-MM-dd HH:mm:ss";

TEST(Dates, AreParsedAndFormattedUnlessTheyAreInvalid) {
    const auto date = Date::Parse("2024-02-29 23:59:01", kPattern);
    ASSERT_TRUE(date);
    EXPECT_EQ(date->Format("yyyy.MM.dd"), "2024.02.29");
    EXPECT_EQ(date->ticks, 638448479410000000) << "the ticks aren't counted from the year 1";
    EXPECT_EQ(date->StartOfDay().Format(kPattern), "2024-02-29 00:00:00");
    EXPECT_EQ(date->ToLocal().ToUtc(), *date);
    for (const char* invalid : {"2023-02-29 00:00:00", "2024-02-29", "2024-02-29 24:00:00",
                                "2024-2-29 00:00:00", "2024-02-29 00:00:00 ", "0000-01-01 00:00:00", ""})
        EXPECT_FALSE(Date::Parse(invalid, kPattern)) << invalid;
    Date::SetFixedTime(date);
    EXPECT_EQ(Date::UtcNow(), *date);
    GlobalObjects::ResetAll();
    EXPECT_NE(Date::UtcNow(), *date);
}

TEST(Dates, SettingTheTimeZoneToNoonKeepsTheDate) {
    for (const char* now : {"2024-02-29 00:00:00", "2024-02-29 12:00:00", "2024-02-29 23:59:59"}) {
        Date::SetFixedTime(Date::Parse(now, kPattern));
        Date::UseTimeZoneWhereItIsNoon();
        EXPECT_EQ(Date::LocalNow().Format(kPattern), "2024-02-29 12:00:00") << now;
    }
    Date::SetFixedTime({});
    Date::UseTimeZoneWhereItIsNoon();
}

}  // namespace
