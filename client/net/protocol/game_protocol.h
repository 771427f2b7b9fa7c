// Entering and leaving a match.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

struct LoadEndUser {
    std::string UKey;
    bool IsLoadEnd = false;
    HAS_FIELDS(LoadEndUser)
};

struct REQ_LOGIN : REQ_BASE {
    std::int16_t roomID = 0;
    std::string nickName;
    std::uint8_t team = 0;
    std::int16_t MT = 0, mapIndex = 0;
    int characterID = 0;
    std::uint8_t CurRoomUserCount = 0;
    HAS_FIELDS(REQ_LOGIN)
};

struct ANS_LOGIN : ANS_BASE {
    bool loginResult = false;
    std::int16_t mapIndex = 0, team = 0, modeType = 0;
    std::vector<LoadEndUser> loadEndUser;
    HAS_FIELDS(ANS_LOGIN)
};

struct UPDATE_LOADING_END : UPDATE_BASE {
    std::int64_t UT = 0;
    HAS_FIELDS(UPDATE_LOADING_END)
};

struct SYNC_LOADING_END : SYNC_BASE {
    int CurRoomUserCount = 0;
    std::vector<LoadEndUser> loadEndUser;
    HAS_FIELDS(SYNC_LOADING_END)
};

struct UPDATE_ENTER_WORLD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_ENTER_WORLD)
};

struct SYNC_ENTER_WORLD {
    std::vector<std::string> RUI;
    HAS_FIELDS(SYNC_ENTER_WORLD)
};

struct SYNC_ENTER_MY_INFO {
    std::int16_t charIndex = 0;
    std::uint8_t team = 0;
    std::string nickName;
    HAS_FIELDS(SYNC_ENTER_MY_INFO)
};

struct SYNC_PLAYER_IN {
    std::string UKey;
    std::int16_t charIndex = 0;
    int charID = 0;
    std::uint8_t team = 0;
    std::string nickName;
    std::uint8_t RF = 0;
    int respawnTime = 0;
    std::vector<EquipWeaponInfo> equipWeaponInfos;
    HAS_FIELDS(SYNC_PLAYER_IN)
};

struct SYNC_PLAYER_OUT {
    std::int16_t charIndex = 0;
    HAS_FIELDS(SYNC_PLAYER_OUT)
};

struct UPDATE_EXIT_WORLD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_EXIT_WORLD)
};

struct SYNC_EXIT_WORLD {
    int RN = 0;
    HAS_FIELDS(SYNC_EXIT_WORLD)
};

struct SYNC_FORCED_EXIT_WORLD {
    HAS_FIELDS(SYNC_FORCED_EXIT_WORLD)
};

struct SYNC_FORCED_EXIT_WAITING_ROOM {
    int RN = 0, RLT = 0;
    HAS_FIELDS(SYNC_FORCED_EXIT_WAITING_ROOM)
};

struct SYNC_DUPLICATE_GAME : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_GAME)
};

struct UPDATE_SERVER_BROADCAST : UPDATE_BASE {
    std::string TS;
    HAS_FIELDS(UPDATE_SERVER_BROADCAST)
};

struct SYNC_SERVER_BROADCAST : SYNC_BASE {
    std::string UKey, TS;
    HAS_FIELDS(SYNC_SERVER_BROADCAST)
};

// ---- developers' commands ----

struct UPDATE_TEST_AI : UPDATE_BASE {
    std::string M;
    HAS_FIELDS(UPDATE_TEST_AI)
};

struct SYNC_TEST_AI : SYNC_BASE {
    std::string M;
    HAS_FIELDS(SYNC_TEST_AI)
};

struct UPDATE_CHANGE_DEVMODE_WEAPON : UPDATE_BASE {
    int weaponIdx = 0;
    HAS_FIELDS(UPDATE_CHANGE_DEVMODE_WEAPON)
};

struct REQ_Cheat_GameEnd {
    HAS_FIELDS(REQ_Cheat_GameEnd)
};

struct UPDATE_CHEAT_MATCHLESS : UPDATE_BASE {
    std::int16_t UID = 0;
    int shotCount = 0;
    bool isMatchless = false;
    HAS_FIELDS(UPDATE_CHEAT_MATCHLESS)
};

struct UPDATE_CHEAT_UNLIMIT : UPDATE_BASE {
    int weaponIndex = 0;
    bool isUnLimitAmmo = false;
    HAS_FIELDS(UPDATE_CHEAT_UNLIMIT)
};

struct UPDATE_CHEAT_AIGAME_MAP_SELECT : UPDATE_BASE {
    std::int16_t MapVariationIndex = -1;
    HAS_FIELDS(UPDATE_CHEAT_AIGAME_MAP_SELECT)
};

}  // namespace QivServerCommon::GameProtocol
