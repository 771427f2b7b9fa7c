// A player's level and record.
#pragma once

#include <string>
#include <vector>

#include "client/core/database.h"
#include "client/net/protocol/base_protocol.h"

struct Profile {
    using USER_PROFILE = QivServerCommon::BaseProtocol::USER_PROFILE;

    static Utils::Database<std::string, USER_PROFILE>& sData();  // by key, as far as they were asked for

    // "1 match", "2 matches": the text names one and many, "match|matches".
    static std::string Count(int things, int text);
    static float CalculationRate(float a, float total);  // in percent, with one decimal
    // `currentExp` of the `nextExp` that the level takes; all 0 before the table is there.
    static void GetValues(int exp, int& level, int& currentExp, int& nextExp, float& rate);
};

// A part of the record, as texts.
struct RecordInfo {
    std::string _recordTitle, _recordValue;
    int _interval = 0;  // how far in it stands
};
struct ProfileSubInfo {
    std::string _titleName;
    std::vector<RecordInfo> _recordList;

    static std::vector<ProfileSubInfo> FromProfile(const Profile::USER_PROFILE& profile);
};
