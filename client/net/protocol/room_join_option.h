// How the player who asks for the list of rooms can join a room: the field RoomSimpleInfo::GST.
#pragma once

enum eRoomJoinOption : int {
    NoJoinOption,  // the player can't join in either way below
    CanRejoin,     // the player has lost the connection to the room's match, and can return to it
    CanQuickJoin   // the room is open to players who look for any match
};
