// Messages of the game hub about entering and leaving a match.
#pragma once

#include "client/net/protocol/base_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// Whether a player has loaded the match. Unused by this client and the local servers.
struct LoadEndUser {
    std::string UKey;
    bool IsLoadEnd = false;
    HAS_FIELDS(LoadEndUser)
};

// The client enters the match of the player's room.
struct REQ_LOGIN : REQ_BASE {
    std::int16_t roomID = 0;  // room number
    std::string nickName;
    std::uint8_t team = 0;
    std::int16_t MT = 0;                // game mode, an eModeIndex
    std::int16_t mapIndex = 0;          // map id
    int characterID = 0;                // item id of the character
    std::uint8_t CurRoomUserCount = 0;  // unused
    HAS_FIELDS(REQ_LOGIN)

    void SetMode(std::int16_t mode) { MT = mode; }
};

struct ANS_LOGIN : ANS_BASE {
    bool loginResult = false;              // true if the player may enter
    std::int16_t mapIndex = 0;             // map id
    std::int16_t team = 0;                 // the player's team
    std::int16_t modeType = 0;             // game mode, an eModeIndex
    std::vector<LoadEndUser> loadEndUser;  // unused
    HAS_FIELDS(ANS_LOGIN)
};

// The client has loaded the match.
struct UPDATE_LOADING_END : UPDATE_BASE {
    std::int64_t UT = 0;  // unused, always 0
    HAS_FIELDS(UPDATE_LOADING_END)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_LOADING_END : SYNC_BASE {
    int CurRoomUserCount = 0;
    std::vector<LoadEndUser> loadEndUser;
    HAS_FIELDS(SYNC_LOADING_END)
};

// The client can receive the match's messages now.
struct UPDATE_ENTER_WORLD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_ENTER_WORLD)
};

// All players of the match. The server answers UPDATE_ENTER_WORLD with this message first.
struct SYNC_ENTER_WORLD {
    std::vector<std::string> RUI;  // the players' keys
    HAS_FIELDS(SYNC_ENTER_WORLD)

    const std::vector<std::string>& PlayerKeys() const { return RUI; }
    void AddPlayerKey(const std::string& key) { RUI.push_back(key); }
};

// The server tells the client which player of the match it is.
struct SYNC_ENTER_MY_INFO {
    std::int16_t charIndex = 0;  // the player's index in the match
    std::uint8_t team = 0;
    std::string nickName;
    HAS_FIELDS(SYNC_ENTER_MY_INFO)
};

// The server introduces a player of the match.
struct SYNC_PLAYER_IN {
    std::string UKey;            // the player's key
    std::int16_t charIndex = 0;  // the player's index in the match
    int charID = 0;              // item id of the character
    std::uint8_t team = 0;
    std::string nickName;
    // In the zombie raid, how often the player can revive; this project's servers leave it 0.
    std::uint8_t RF = 0;
    int respawnTime = 0;  // milliseconds between death and respawn
    std::vector<EquipWeaponInfo> equipWeaponInfos;
    HAS_FIELDS(SYNC_PLAYER_IN)

    int RevivalCoins() const { return RF; }
};

// A player has left the match.
struct SYNC_PLAYER_OUT {
    std::int16_t charIndex = 0;  // the player's index in the match
    HAS_FIELDS(SYNC_PLAYER_OUT)
};

// The player leaves the match.
struct UPDATE_EXIT_WORLD : UPDATE_BASE {
    HAS_FIELDS(UPDATE_EXIT_WORLD)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_EXIT_WORLD {
    int RN = 0;
    HAS_FIELDS(SYNC_EXIT_WORLD)
};

// The player isn't in the match, because the match has begun before the client had loaded, or because there
// is no match.
struct SYNC_FORCED_EXIT_WORLD {
    HAS_FIELDS(SYNC_FORCED_EXIT_WORLD)
};

// The player had to leave the room.
struct SYNC_FORCED_EXIT_WAITING_ROOM {
    int RN = 0;   // room number
    int RLT = 0;  // eRoomLeaveType
    HAS_FIELDS(SYNC_FORCED_EXIT_WAITING_ROOM)

    int RoomNumber() const { return RN; }
    int Reason() const { return RLT; }

    void SetRoomNumber(int number) { RN = number; }
    void SetReason(int reason) { RLT = reason; }
};

// The same account was used to log in elsewhere, so this client is logged out.
struct SYNC_DUPLICATE_GAME : SYNC_BASE {
    HAS_FIELDS(SYNC_DUPLICATE_GAME)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_SERVER_BROADCAST : UPDATE_BASE {
    std::string TS;
    HAS_FIELDS(UPDATE_SERVER_BROADCAST)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_SERVER_BROADCAST : SYNC_BASE {
    std::string UKey, TS;
    HAS_FIELDS(SYNC_SERVER_BROADCAST)
};

// ---- developers' commands ----

// In the zombie raid, asks the server to spawn a monster.
struct UPDATE_TEST_AI : UPDATE_BASE {
    std::string M;  // the command, see AIManager
    HAS_FIELDS(UPDATE_TEST_AI)

    void SetCommand(const std::string& command) { M = command; }
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_TEST_AI : SYNC_BASE {
    std::string M;
    HAS_FIELDS(SYNC_TEST_AI)
};

// A cheat for developers: the player takes a weapon in hand that he needn't own.
struct UPDATE_CHANGE_DEVMODE_WEAPON : UPDATE_BASE {
    int weaponIdx = 0;  // item id of the weapon
    HAS_FIELDS(UPDATE_CHANGE_DEVMODE_WEAPON)
};

// This message is unused, and only kept because the protocol has it.
struct REQ_Cheat_GameEnd {
    HAS_FIELDS(REQ_Cheat_GameEnd)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CHEAT_MATCHLESS : UPDATE_BASE {
    std::int16_t UID = 0;
    int shotCount = 0;
    bool isMatchless = false;
    HAS_FIELDS(UPDATE_CHEAT_MATCHLESS)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CHEAT_UNLIMIT : UPDATE_BASE {
    int weaponIndex = 0;
    bool isUnLimitAmmo = false;
    HAS_FIELDS(UPDATE_CHEAT_UNLIMIT)
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CHEAT_AIGAME_MAP_SELECT : UPDATE_BASE {
    std::int16_t MapVariationIndex = -1;
    HAS_FIELDS(UPDATE_CHEAT_AIGAME_MAP_SELECT)
};

}  // namespace QivServerCommon::GameProtocol
