// What only the servers know of the game: clients never get these tables.
#pragma once

#include "client/data/tables/records.h"

namespace QivData {

// A word that brings something, once to everybody who types it.
struct Coupon {
    std::string Code, EndDate;  // 16 letters and digits; its last moment, if it has one
    int ItemID = 0, Count = 1, Hour = -1;
    HAS_FIELDS(Coupon)
};

// A line that runs over the screen.
struct NewsLine {
    int ID = 0, TextID = 0;
    HAS_FIELDS(NewsLine)
};

// An item that is no longer made, and what its owners have instead.
struct FormerItem {
    int ID = 0, Now = 0;
    HAS_FIELDS(FormerItem)
};

}  // namespace QivData
