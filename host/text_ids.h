// Ids of the texts that the servers send to players. A message, or a mail in the database, contains the id
// with its arguments, for example "#110708 3" for "Day 3": GameTables::LocalisedText() translates it. Where a
// text has an argument, the argument replaces {0}.
#pragma once

#include <string>

namespace host::text_id {

inline constexpr const char* kShopSender = "#110701";
inline constexpr const char* kWelcomeGoldTitle = "#110702";
inline constexpr const char* kWelcomeGold = "#110703";
inline constexpr const char* kWelcomeGrenadeTitle = "#110704";
inline constexpr const char* kWelcomeGrenade = "#110705";
inline constexpr const char* kPackageTitle = "#110706";
inline constexpr const char* kPackage = "#110707";
inline constexpr const char* kAttendanceTitle = "#110708";  // {0} is the number of the day
inline constexpr const char* kAttendance = "#110709";
inline constexpr const char* kLevelUpTitle = "#110710";  // {0} is the level
inline constexpr const char* kLevelUp = "#110711";
inline constexpr const char* kChannelName = "#110720";
inline constexpr const char* kDefaultSender = "#110721";
inline constexpr const char* kServersCloseSoon = "#110722";
inline constexpr const char* kPiecesCompleteTitle = "#110723";
inline constexpr const char* kPiecesComplete = "#110724";
inline constexpr const char* kCouponTitle = "#110725";
inline constexpr const char* kCoupon = "#110726";
inline constexpr const char* kItemExpiredTitle = "#110729";  // {0} is the item's name, given as a text id
inline constexpr const char* kItemExpired = "#110730";
inline constexpr const char* kMissionDoneInTime = "#110745";
inline constexpr const char* kAlreadyOwned = "#110746";  // {0} is the item's name, given as a text id

inline std::string IdOf(int number) { return "#" + std::to_string(number); }
inline std::string WithArgument(const std::string& id, const std::string& argument) {
    return id + " " + argument;
}

}  // namespace host::text_id
