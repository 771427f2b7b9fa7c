// Constants that client and servers share.
#pragma once

#include <cstdint>
#include <string_view>

namespace QivServerCommon {

namespace Protocol::Define {

// Limits, names and durations of the game. Several are unused, and only kept because the protocol has them.
struct GameDefine {
    // Longest texts, in UTF-16 units.
    static constexpr int MAX_UKEY_LEN = 50;
    static constexpr int MAX_NICKNAME_LENGTH = 15;
    static constexpr int MAX_ROOMNAME_LENGTH = 15;
    static constexpr int MAX_UNIQUEIDENTIFIER_LENGTH = 36;
    static constexpr int MAX_CLANNAME_LENGTH = 16;

    // Names of the hubs, as connections use them.
    static constexpr std::string_view AuthHubName = "AuthHub";
    static constexpr std::string_view LobbyHubName = "LobbyHub";
    static constexpr std::string_view GameHubName = "GameHub";
    static constexpr std::string_view BuddyHubName = "BuddyHub";
    static constexpr std::string_view ClanHubName = "ClanHub";
    static constexpr std::string_view RaidHubName = "RaidHub";
    static constexpr std::string_view LobbyChatHubName = "LobbyChatHub";
    static constexpr std::string_view GameChatHubName = "GameChatHub";

    // Methods that report errors.
    static constexpr std::string_view CommonErrorFuncName_Client = "COMMON_ERROR";
    static constexpr std::string_view CommonErrorFuncName = "FUNC_COMMON_ERROR";

    // Durations of a match, in milliseconds.
    static constexpr int WaitOtherUserTime = 60000;  // for players who are still loading
    static constexpr int StartCountTime = 5000;      // countdown in the waiting room
    static constexpr int RoundEndWaitTime = 5000;    // between two rounds
    static constexpr int TD_RespawnTime = 2000;      // between death and respawn
    static constexpr int Raid_RespawnTime = 10000;   // between death and respawn in a raid
    static constexpr int GameEndWaitTime = 10000;
    static constexpr int bombSetUpTimeMSec = 5000;   // planting the bomb
    static constexpr int bombDefuseTimeMSec = 7000;  // defusing the bomb
    static constexpr int bombTime = 40000;           // until the planted bomb explodes

    static constexpr int bombTickTime = 5;
    static constexpr int C4_ITEM_CODE = 1110000004;  // item id of the bomb

    // Limits.
    static constexpr int MAX_BAGPACK_SIZE = 4;  // bags of a player
    static constexpr int MAX_RECOMMEND_FRIEND_COUNT = 15;
    static constexpr int MAX_FREIEND_COUNT = 50;
    static constexpr int MAX_BUFF_SKILL_LIST = 7;
    static constexpr int MAX_UPDATE_MISSION_COUNT = 10;
    static constexpr int MAX_DEFAULT_RAID_LIFE = 2;
    static constexpr int MAX_RAID_MODE_USER_COUNT = 6;
    static constexpr int MAX_UNLIMITE_ITEM_REMAIN_SECOND = -1;  // means that the item can be used for ever
    static constexpr int MAX_GAME_ROOM_USER_COUNT = 10;
    static constexpr int MAX_GAME_ROOM_OBSERVER_COUNT = 4;
    static constexpr int MIN_GAME_ROOM_PASSWORD_LENGTH = 1;
    static constexpr int MAX_GAME_ROOM_PASSWORD_LENGTH = 6;
    static constexpr int MAX_ARMOR_CLASS = 100;

    // The first index in a match for players of each team, and for observers.
    static constexpr int TEAM_A_CHARACTER_INDEX_START_NUM = 0;
    static constexpr int TEAM_B_CHARACTER_INDEX_START_NUM = 8;
    static constexpr int OBSERVER_CHARACTER_INDEX_START_NUM = 16;
    static constexpr std::int16_t NOT_EXIST_BOMB_PLAYER = -1;  // index for a bomb that no player carries

    static constexpr std::int16_t ROUND_START_READY_WAITING_TIME_SEC = 5;  // before each round
    static constexpr std::int16_t DEFAULT_CHARACTER_HEALTH = 100;
    static constexpr float RESAWN_SUPERMODE_TIME_SEC = 3.0f;  // players are invulnerable after a respawn

    // Players can't join a match that ends soon: when fewer seconds are left, when a team has this fraction
    // of the kills that it needs, or when a team needs only so many more rounds.
    static constexpr int INTRUSION_DEATH_MATCH_GOAL_TIME_LIMIT = 60;
    static constexpr float INTRUSION_DEATH_MATCH_GOAL_KILL_LIMIT = 0.8f;
    static constexpr int INTRUSION_ROUND_MATCH_WIN_ROUND_LIMIT = 1;

    static constexpr int EXCLUSION_QUICK_JOIN_GAME_ROOM_COUNT = 3;
    static constexpr int START_RAID_GAME_MONSTER_UID = 1;
    static constexpr int START_RAID_BOX_UID = 10000;
    static constexpr int AIGAME_ITEM_DROP_RATION = 30;
    static constexpr std::uint8_t REVIVAL_DECIDE_WAIT_SECOND = 60;
};

}  // namespace Protocol::Define

// The revision of each part of the protocol. Nothing reads it.
struct ProtocolRevision {
    static constexpr std::string_view Base = "Base: 18852";
    static constexpr std::string_view Define = "Define: 18160";
    static constexpr std::string_view Enum = "Enum: 19535";
    static constexpr std::string_view Server = "Server: 19361";
    static constexpr std::string_view Chat = "Chat: 17443";
    static constexpr std::string_view Clan = "Clan: 17188";
    static constexpr std::string_view Buddy = "Buddy: 19056";
    static constexpr std::string_view Blasting = "Blasting: 17249";
    static constexpr std::string_view Game = "Game: 17615";
    static constexpr std::string_view Lobby = "Lobby: 19535";
};

}  // namespace QivServerCommon
