// The buddy hub.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::BuddyProtocol {

using namespace BaseProtocol;

// What one player is to another. Nobody is two of these at a time.
enum class eBuddyState : std::uint8_t {
    None,
    Friend,
    Temp,       // they played together lately
    Recommend,  // somebody the server thinks of
    Request,    // has asked to become a friend
    BlockList
};

enum class eUserState : std::uint8_t { LogOut, Lobby, Waiting /*in a room*/, Playing };

struct REQ_LOGIN : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_LOGIN)
};

struct ANS_LOGIN : ANS_BASE {
    HAS_FIELDS(ANS_LOGIN)
};

struct QivBuddyInfo {
    std::string UKey, NN;
    eBuddyState BS = eBuddyState::None;
    eUserState US = eUserState::LogOut;
    int E = 0;  // level
    std::string LS;
    HAS_FIELDS(QivBuddyInfo)
};

struct REQ_BUDDY_LIST : REQ_BASE {
    HAS_FIELDS(REQ_BUDDY_LIST)
};

struct ANS_BUDDY_LIST : ANS_BASE {
    std::vector<QivBuddyInfo> bi;
    HAS_FIELDS(ANS_BUDDY_LIST)
};

struct REQ_REQUEST_BUDDY : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_REQUEST_BUDDY)
};

struct ANS_REQUEST_BUDDY : ANS_BASE {
    HAS_FIELDS(ANS_REQUEST_BUDDY)
};

struct REQ_PROCESS_BUDDY_REQUEST : REQ_BASE {
    std::string NN;
    std::uint8_t R = 0;
    HAS_FIELDS(REQ_PROCESS_BUDDY_REQUEST)
};

struct ANS_PROCESS_BUDDY_REQUEST : ANS_BASE {
    HAS_FIELDS(ANS_PROCESS_BUDDY_REQUEST)
};

struct REQ_REGISTER_BLOCKLIST : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_REGISTER_BLOCKLIST)
};

struct ANS_REGISTER_BLOCKLIST : ANS_BASE {
    HAS_FIELDS(ANS_REGISTER_BLOCKLIST)
};

struct REQ_FIND_BUDDY : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_FIND_BUDDY)
};

struct ANS_FIND_BUDDY : ANS_BASE {
    QivBuddyInfo bi;
    HAS_FIELDS(ANS_FIND_BUDDY)
};

struct UPDATE_INVITE_GAME : UPDATE_BASE {
    std::string inn;
    HAS_FIELDS(UPDATE_INVITE_GAME)
};

struct SYNC_INVITE_GAME : SYNC_BASE {
    std::string inn;
    int eMI = 0, MI = 0;
    HAS_FIELDS(SYNC_INVITE_GAME)
};

struct REQ_DELETE_BUDDY : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_DELETE_BUDDY)
};

struct ANS_DELETE_BUDDY : ANS_BASE {
    HAS_FIELDS(ANS_DELETE_BUDDY)
};

struct SYNC_CHANGE_USER_STATE : SYNC_BASE {
    std::string NN;
    eUserState US = eUserState::LogOut;
    HAS_FIELDS(SYNC_CHANGE_USER_STATE)
};

struct REQ_INVITE_ALL_RECOMMEND_BUDDY : REQ_BASE {
    HAS_FIELDS(REQ_INVITE_ALL_RECOMMEND_BUDDY)
};

struct ANS_INVITE_ALL_RECOMMEND_BUDDY : ANS_BASE {
    std::vector<std::string> isn;
    HAS_FIELDS(ANS_INVITE_ALL_RECOMMEND_BUDDY)
};

struct REQ_BUDDY_PROFILE_INFO : REQ_BASE {
    std::string NN;
    HAS_FIELDS(REQ_BUDDY_PROFILE_INFO)
};

struct ANS_BUDDY_PROFILE_INFO : ANS_BASE {
    USER_PROFILE userlog;
    HAS_FIELDS(ANS_BUDDY_PROFILE_INFO)
};

struct SYNC_DELETE_ALL_TEMP_BUDDY {
    HAS_FIELDS(SYNC_DELETE_ALL_TEMP_BUDDY)
};

struct SYNC_NEW_REQUEST_BUDDY {
    QivBuddyInfo bi;
    HAS_FIELDS(SYNC_NEW_REQUEST_BUDDY)
};

struct REQ_REFRESH_RECOMMEND_FRIEND : REQ_BASE {
    HAS_FIELDS(REQ_REFRESH_RECOMMEND_FRIEND)
};

struct ANS_REFRESH_RECOMMEND_FRIEND : ANS_BASE {
    std::vector<QivBuddyInfo> bi;
    HAS_FIELDS(ANS_REFRESH_RECOMMEND_FRIEND)
};

}  // namespace QivServerCommon::BuddyProtocol
