#include "client/lobby/rooms/room_errors.h"

#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/net/protocol/return_type.h"

namespace {

constexpr int kMatchHasBegun = 1208;       // "The match has already begun."
constexpr int kRoomIsGone = 1209;          // "This room no longer exists."
constexpr int kLateJoinDisabled = 101142;  // "Nobody can join this room during a match."
constexpr int kAlreadyInRoom = 300433;     // "You are in this room already."
constexpr int kTryAgain = 300434;          // "That did not work. Please try again."

}  // namespace

// Text id of the reason why the player can't join a room, or `fallback` if there is none for the code.
int JoinErrorTextID(int code, int fallback) {
    switch (code) {
        case eRtn_JoinRoom_ROOM_FULL:
            return text_id::kRoomFull;
        case eRtn_JoinRoom_WrongPassword:
            return text_id::kWrongRoomPassword;
        case eRtn_JoinRoom_EmptyRoom:
            return kRoomIsGone;
        case eRtn_JoinRoom_Already_Started:
            return kMatchHasBegun;
        case eRtn_Room_Disallow_Intrusion:
            return kLateJoinDisabled;
        case eRtn_Room_End_Game_Soon:
            return text_id::kMatchEndsSoon;
        case eRtn_Room_Loading_Game:
            return text_id::kMatchIsLoading;
        default:
            return fallback;
    }
}

namespace {

// Text id for any error of a room request. Codes without a text of their own get a general text.
int RoomErrorTextID(int code) {
    switch (code) {
        case eRtn_JoinRoom_Already_Join_User:
            return kAlreadyInRoom;
        case eRtn_User_is_Not_RoomMaster:  // the player has tried to lock the room
            return text_id::kOnlyOwnerLocksRoom;
        case eRtn_Room_is_Playing:
        case eRtn_Room_Preparing_Start:
            return kMatchHasBegun;
        case eRtn_Unknown_Fail:  // the request got no answer
            return text_id::kConnectionFailed;
        default:
            return JoinErrorTextID(code, /*fallback=*/kTryAgain);
    }
}

}  // namespace

void ShowRoomError(int code) { MessageManager::AddNetWorkError(code, {}, RoomErrorTextID(code)); }
