/*
 * Lists the fields of the lobby's ownership records, under which they travel as JSON keys.
 */
#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

FIELDS(InventoryItem, void, UID, ID, C, RemainTime, IA, EH)
FIELDS(RandomboxStackInfo, void, BID, SPC)
FIELDS(PurchasedPackageInfo, void, GID, CT)
FIELDS(PackageInfo, void, GID, IC, LD, LSL)

}  // namespace QivServerCommon::LobbyProtocol
