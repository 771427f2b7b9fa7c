// What the list of rooms says of one to whoever asks for it (RoomSimpleInfo::GST).
#pragma once

// KeepsHisPlace: he has lost his line in the match that it plays. TakesHim: a quick match can lead him there.
enum eRoomMark : int { NoMark, KeepsHisPlace, TakesHim };
