// Tables that only the servers have. Clients never download them.
#pragma once

#include "client/data/tables/records.h"

namespace QivData {

// A code that players can enter for an item, once per account.
struct Coupon {
    std::string Code;     // 16 capital letters and digits
    std::string EndDate;  // local date and time, see ParseDateTime; empty if the coupon doesn't expire
    int ItemID = 0;
    int Count = 1;
    int Hour = -1;  // hours that the player may keep the item, -1 for ever
    HAS_FIELDS(Coupon)
};

// A hint that scrolls across the screen of everybody in the lobby.
struct NewsLine {
    int ID = 0;
    int TextID = 0;
    HAS_FIELDS(NewsLine)
};

// An item that the game no longer has, and the one that replaces it in players' inventories.
struct FormerItem {
    int ID = 0;   // the former item
    int Now = 0;  // the item that players have instead
    HAS_FIELDS(FormerItem)
};

}  // namespace QivData
