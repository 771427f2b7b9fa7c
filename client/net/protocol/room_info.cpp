/*
 * Names every data member of the four room records, in the order of their declarations.
 */
#include "client/net/protocol/room_info.h"

namespace QivServerCommon::LobbyProtocol {

// The observer counts OC and MOC precede the player counts MC and MMC here, but follow them in
// RoomSimpleInfo.
FIELDS(QivRoomInfo, void, RN, RT, eMI, S, OC, MOC, MC, MMC, MI, PW, HasPW, AO, AI, PV, RO)
FIELDS(RoomSimpleInfo, void, RN, RT, Mode, ST, MC, MMC, OC, MOC, Map, HasPW, SPW, SPWT, GST, AO, AI, PV)
FIELDS(RoomUserInfo, void, TI, UKey, SI, ST, RM, NN, TE, VIP)
FIELDS(UserEquipData, void, UKey, BID, CID)

}  // namespace QivServerCommon::LobbyProtocol
