/*
 * Lists the fields that messages carry for dropped items and their fall.
 */
#include "client/net/protocol/drop_item.h"

namespace QivServerCommon::GameProtocol {

FIELDS(InGamePos, void, vP, vVel, rot)
FIELDS(DropItem, void, GUID, ID, RM, pos)

}  // namespace QivServerCommon::GameProtocol
