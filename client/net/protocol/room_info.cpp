#include "client/net/protocol/room_info.h"

namespace QivServerCommon::LobbyProtocol {

FIELDS(QivRoomInfo, void, RN, RT, eMI, S, OC, MOC, MC, MMC, MI, PW, HasPW, AO, AI, PV, RO)
FIELDS(RoomSimpleInfo, void, RN, RT, Mode, ST, MC, MMC, OC, MOC, Map, HasPW, SPW, SPWT, GST, AO, AI, PV)
FIELDS(RoomUserInfo, void, TI, UKey, SI, ST, RM, NN, TE, VIP)
FIELDS(UserEquipData, void, UKey, BID, CID)

// Copies what the list of rooms shows about a room. GST, which says how a player can join the room, stays as
// it is, because it depends on the player who asks.
void RoomSimpleInfo::Set(const QivRoomInfo& room) {
    // In the order of QivRoomInfo's members.
    const auto& [roomNumber, title, gameMode, roomState, observerCount, maxObservers, playerCount, maxPlayers,
                 mapId, password, hasPassword, allowsObservers, allowsJoiningLate, matchProgress, rules] =
        room;
    RN = roomNumber;
    RT = title;
    Mode = gameMode;
    ST = roomState;
    MC = playerCount;
    MMC = maxPlayers;
    OC = observerCount;
    MOC = maxObservers;
    Map = mapId;
    HasPW = hasPassword;
    SPW = rules.SPW;    // restricts weapons
    SPWT = rules.SPWT;  // allowed class
    AO = allowsObservers;
    AI = allowsJoiningLate;
    PV = matchProgress;
}

}  // namespace QivServerCommon::LobbyProtocol
