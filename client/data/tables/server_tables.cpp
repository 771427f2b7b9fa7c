#include "client/data/tables/server_tables.h"

namespace QivData {

FIELDS(Coupon, void, Code, EndDate, ItemID, Count, Hour)
FIELDS(NewsLine, void, ID, TextID)
FIELDS(FormerItem, void, ID, Now)

}  // namespace QivData
