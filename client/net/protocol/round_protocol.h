// Scores and rounds of a match, and its end.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;
using LobbyProtocol::InventoryItem;

// ---- scores ----

struct SYNC_GAME_REPLICATION_INFO_ALL {
    std::int16_t blScore = 0, grScore = 0;
    int goalKill = 0, goalTime = 0, goalRoundWin = 0;
    HAS_FIELDS(SYNC_GAME_REPLICATION_INFO_ALL)
};

struct SYNC_GAME_REPLICATION_INFO {
    std::int16_t type = 0;
    int value1 = 0, value2 = 0;
    HAS_FIELDS(SYNC_GAME_REPLICATION_INFO)
};

// Which value it changes: its field type. Times are what is left of them, in seconds: the bomb's, and that in
// which one who has fallen in a raid decides whether he gets up.
enum eGameReplicationType : int {
    eChangeATeamScore,
    eChangeBTeamScore,
    eBombRemainTime,
    eChangeBothTeamScore,
    eRevivalRemainTime
};

struct SYNC_USER_REPLICATION_INFO_ALL {
    std::int16_t charIndex = 0;
    int score = 0;
    std::int16_t kill = 0, death = 0, assist = 0, health = 0;
    bool ParticipateGame = false, DeadState = false;
    HAS_FIELDS(SYNC_USER_REPLICATION_INFO_ALL)
};

struct SYNC_USER_REPLICATION_INFO {
    std::int16_t charIndex = 0, type = 0;
    int value = 0;
    HAS_FIELDS(SYNC_USER_REPLICATION_INFO)
};

// Which value SYNC_USER_REPLICATION_INFO changes: its field type.
enum eUserReplicationInfoType : int { Health, Kill, Death, Assist, DeadState, ParticipateGame, Score, LAST };

struct ANS_GET_SCORE {
    std::int16_t charIndex = 0;
    int addScore = 0;
    HAS_FIELDS(ANS_GET_SCORE)
};

// ---- rounds ----

struct SYNC_WAIT_OTHER_PLAYER {
    HAS_FIELDS(SYNC_WAIT_OTHER_PLAYER)
};

struct SYNC_ROUND_START_READY {
    std::int16_t waitingTime = 0;
    int goalKill = 0, goalTime = 0, goalRoundWin = 0;
    std::int16_t HBCI = 0;
    HAS_FIELDS(SYNC_ROUND_START_READY)
};

struct SYNC_ROUND_START {
    HAS_FIELDS(SYNC_ROUND_START)
};

struct SYNC_ROUND_TIME {
    int roundTime = 0;
    HAS_FIELDS(SYNC_ROUND_TIME)
};

struct SYNC_ROUND_END {
    int winTeam = 0;
    std::uint8_t EndType = 0;
    int teamAScore = 0, teamBScore = 0;
    std::uint8_t ATS = 0;
    HAS_FIELDS(SYNC_ROUND_END)
};

struct SYNC_TM_ROUND_USER_INFO {
    std::int16_t TAUC = 0, TBUC = 0, TAAUC = 0, TBAUC = 0;
    HAS_FIELDS(SYNC_TM_ROUND_USER_INFO)
};

// ---- the end ----

struct UserGameResult {
    std::string ukey;
    std::string nn;  // nickname
    bool IV = false;
    int TE = 0;          // experience in all
    int TG = 0;          // gold in all
    int GE = 0;          // experience of this match
    int GG = 0;          // gold of this match
    std::string CN;      // clan name
    std::uint8_t T = 0;  // team
    int K = 0, D = 0, A = 0, S = 0;
    bool ISLVUP = false;
    HAS_FIELDS(UserGameResult)
};

struct SYNC_GAME_END {
    int winTeam = 0, teamAScore = 0, teamBScore = 0;
    std::vector<EventInfo> ES;
    int buffRoomExpRate = 0, buffRoomGoldRate = 0;
    std::vector<InventoryItem> nrl, cil;
    std::vector<UserGameResult> ugrl;
    HAS_FIELDS(SYNC_GAME_END)
};

struct REQ_TRAINING_GAME_END : REQ_BASE {
    int Kill = 0, Death = 0;
    int PlayTime = 0;  // seconds
    HAS_FIELDS(REQ_TRAINING_GAME_END)
};

struct ANS_TRAINING_GAME_END : ANS_BASE {
    int GainExp = 0, GainGold = 0, TotalExp = 0, TotalGold = 0, Kill = 0, Death = 0;
    std::string ClanName;
    bool ISLVUP = false;
    HAS_FIELDS(ANS_TRAINING_GAME_END)
};

}  // namespace QivServerCommon::GameProtocol
