#include "client/net/protocol/room_info.h"

namespace QivServerCommon::LobbyProtocol {

FIELDS(QivRoomInfo, void, RN, RT, eMI, S, OC, MOC, MC, MMC, MI, PW, HasPW, AO, AI, PV, RO)
FIELDS(RoomSimpleInfo, void, RN, RT, Mode, ST, MC, MMC, OC, MOC, Map, HasPW, SPW, SPWT, GST, AO, AI, PV)
FIELDS(RoomUserInfo, void, TI, UKey, SI, ST, RM, NN, TE, VIP)
FIELDS(UserEquipData, void, UKey, BID, CID)

// Copies what the list of rooms shows about a room. GST stays, because it depends on the player who asks.
void RoomSimpleInfo::Set(const QivRoomInfo& room) {
    RN = room.RN;
    RT = room.RT;
    Mode = room.eMI;
    ST = room.S;
    MC = room.MC;
    MMC = room.MMC;
    OC = room.OC;
    MOC = room.MOC;
    Map = room.MI;
    HasPW = room.HasPW;
    SPW = room.RO.SPW;
    SPWT = room.RO.SPWT;
    AO = room.AO;
    AI = room.AI;
    PV = room.PV;
}

}  // namespace QivServerCommon::LobbyProtocol
