// What the list of rooms says of one to whoever asks for it (RoomSimpleInfo::GST).
#pragma once

// CanRejoin: the player lost the connection to the match in that room. CanQuickJoin: quick match can lead there.
enum eRoomJoinOption : int { NoJoinOption, CanRejoin, CanQuickJoin };
