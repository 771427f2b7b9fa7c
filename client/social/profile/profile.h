// A player's level and match record, and how both are shown as text.
#pragma once

#include <string>
#include <vector>

#include "client/core/database.h"
#include "client/net/protocol/base_protocol.h"

struct Profile {
    using USER_PROFILE = QivServerCommon::BaseProtocol::USER_PROFILE;

    // Texts for Count().
    static constexpr int kMatchesText = 153;  // "match|matches"
    static constexpr int kWinsText = 154;     // "won"
    static constexpr int kLossesText = 155;   // "lost"

    static Utils::Database<std::string, USER_PROFILE>& sData();  // the profiles received so far, by user key

    // A number with its noun: "1 match", "2 matches". The text holds singular and plural: "match|matches".
    static std::string Count(int count, int textId);
    static float CalculationRate(float a, float total);  // `a` in percent of `total`, with one decimal
    // Splits a player's total experience into the level, the points collected within it, and the points that
    // the level takes. `rate` is `currentExp` in percent of `nextExp`. All are 0 while the table of levels
    // isn't loaded.
    static void GetValues(int exp, int& level, int& currentExp, int& nextExp, float& rate);
};

// A line of the record: a title and a value.
struct RecordInfo {
    std::string _recordTitle, _recordValue;
    int _interval = 0;  // how many steps the line is indented
};

// A titled group of lines of the record.
struct ProfileSubInfo {
    std::string _titleName;
    std::vector<RecordInfo> _recordList;

    static std::vector<ProfileSubInfo> FromProfile(const Profile::USER_PROFILE& profile);
};
