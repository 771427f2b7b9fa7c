// What client and servers agreed on.
#pragma once

#include <cstdint>
#include <string_view>

namespace QivServerCommon {

namespace Protocol::Define {

struct GameDefine {
    static constexpr int MAX_UKEY_LEN = 50;
    static constexpr int MAX_NICKNAME_LENGTH = 15;
    static constexpr int MAX_ROOMNAME_LENGTH = 15;
    static constexpr int MAX_UNIQUEIDENTIFIER_LENGTH = 36;
    static constexpr int MAX_CLANNAME_LENGTH = 16;
    static constexpr std::string_view AuthHubName = "AuthHub";
    static constexpr std::string_view LobbyHubName = "LobbyHub";
    static constexpr std::string_view GameHubName = "GameHub";
    static constexpr std::string_view BuddyHubName = "BuddyHub";
    static constexpr std::string_view ClanHubName = "ClanHub";
    static constexpr std::string_view RaidHubName = "RaidHub";
    static constexpr std::string_view LobbyChatHubName = "LobbyChatHub";
    static constexpr std::string_view GameChatHubName = "GameChatHub";
    static constexpr std::string_view CommonErrorFuncName_Client = "COMMON_ERROR";
    static constexpr std::string_view CommonErrorFuncName = "FUNC_COMMON_ERROR";
    static constexpr int MAX_BAGPACK_SIZE = 4;
    static constexpr int WaitOtherUserTime = 60000;
    static constexpr int StartCountTime = 5000;
    static constexpr int RoundEndWaitTime = 5000;
    static constexpr int TD_RespawnTime = 2000;
    static constexpr int Raid_RespawnTime = 10000;
    static constexpr int GameEndWaitTime = 10000;
    static constexpr int bombSetUpTimeMSec = 5000;
    static constexpr int bombDefuseTimeMSec = 7000;
    static constexpr int bombTime = 40000;
    static constexpr int bombTickTime = 5;
    static constexpr int C4_ITEM_CODE = 1110000004;
    static constexpr int MAX_RECOMMEND_FRIEND_COUNT = 15;
    static constexpr int MAX_FREIEND_COUNT = 50;
    static constexpr int MAX_BUFF_SKILL_LIST = 7;
    static constexpr int MAX_UPDATE_MISSION_COUNT = 10;
    static constexpr int MAX_DEFAULT_RAID_LIFE = 2;
    static constexpr int MAX_RAID_MODE_USER_COUNT = 6;
    static constexpr int MAX_UNLIMITE_ITEM_REMAIN_SECOND = -1;
    static constexpr int MAX_GAME_ROOM_USER_COUNT = 10;
    static constexpr int MAX_GAME_ROOM_OBSERVER_COUNT = 4;
    static constexpr int MIN_GAME_ROOM_PASSWORD_LENGTH = 1;
    static constexpr int MAX_GAME_ROOM_PASSWORD_LENGTH = 6;
    static constexpr int MAX_ARMOR_CLASS = 100;
    static constexpr int TEAM_A_CHARACTER_INDEX_START_NUM = 0;
    static constexpr int TEAM_B_CHARACTER_INDEX_START_NUM = 8;
    static constexpr int OBSERVER_CHARACTER_INDEX_START_NUM = 16;
    static constexpr std::int16_t NOT_EXIST_BOMB_PLAYER = -1;
    static constexpr std::int16_t ROUND_START_READY_WAITING_TIME_SEC = 5;
    static constexpr std::int16_t DEFAULT_CHARACTER_HEALTH = 100;
    static constexpr float RESAWN_SUPERMODE_TIME_SEC = 3.0f;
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

// Which revision of each protocol this is.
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
