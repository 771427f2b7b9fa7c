#include "client/lobby/rooms/room_errors.h"

#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/net/protocol/return_type.h"

int JoinErrorTextID(int code) {
    switch (code) {
        case eRtn_JoinRoom_ROOM_FULL:
            return text_id::kRoomFull;
        case eRtn_JoinRoom_WrongPassword:
            return text_id::kWrongRoomPassword;
        case eRtn_JoinRoom_EmptyRoom:
            return 1209;
        case eRtn_JoinRoom_Already_Started:
            return 1208;
        case eRtn_Room_Disallow_Intrusion:
            return 101142;
        case eRtn_Room_End_Game_Soon:
            return text_id::kMatchEndsSoon;
        case eRtn_Room_Loading_Game:
            return text_id::kMatchIsLoading;
        default:
            return -1;
    }
}

namespace {

int TextOf(int code) {
    constexpr int kAlreadyHere = 300433, kNotTheOwner = 100912, kHasBegun = 1208, kNoConnection = 100459,
                  kTryAgain = 300434;
    switch (code) {
        case eRtn_JoinRoom_Already_Join_User:
            return kAlreadyHere;
        case eRtn_User_is_Not_RoomMaster:
            return kNotTheOwner;
        case eRtn_Room_is_Playing:
        case eRtn_Room_Preparing_Start:
            return kHasBegun;
        case eRtn_Unknown_Fail:
            return kNoConnection;
        default:
            return JoinErrorTextID(code) == -1 ? kTryAgain : JoinErrorTextID(code);
    }
}

}  // namespace

void ShowRoomError(int code) { MessageManager::AddNetWorkError(code, {}, TextOf(code)); }
