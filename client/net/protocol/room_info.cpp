#include "client/net/protocol/room_info.h"

namespace QivServerCommon::LobbyProtocol {

FIELDS(QivRoomInfo, void, RN, RT, eMI, S, OC, MOC, MC, MMC, MI, PW, HasPW, AO, AI, PV, RO)
FIELDS(RoomSimpleInfo, void, RN, RT, Mode, ST, MC, MMC, OC, MOC, Map, HasPW, SPW, SPWT, GST, AO, AI, PV)
FIELDS(RoomUserInfo, void, TI, UKey, SI, ST, RM, NN, TE, VIP)
FIELDS(UserEquipData, void, UKey, BID, CID)

// Copies what the list of rooms shows about a room. GST, which says how a player can join the room, stays as
// it is, because it depends on the player who asks.
void RoomSimpleInfo::Set(const QivRoomInfo& room) {
    RN = room.RN;         // room number
    RT = room.RT;         // title
    Mode = room.eMI;      // game mode
    ST = room.S;          // state
    MC = room.MC;         // number of players
    MMC = room.MMC;       // number of players that fit
    OC = room.OC;         // number of observers
    MOC = room.MOC;       // number of observers that fit
    Map = room.MI;        // map id
    HasPW = room.HasPW;   // whether the room has a password
    SPW = room.RO.SPW;    // whether only one class of weapons is allowed
    SPWT = room.RO.SPWT;  // the allowed class
    AO = room.AO;         // whether observers may join
    AI = room.AI;         // whether players may join the running match
    PV = room.PV;         // progress of the match
}

}  // namespace QivServerCommon::LobbyProtocol
