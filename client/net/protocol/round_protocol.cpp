/*
 * Lists, for each match message declared with HAS_FIELDS in the header, the members that make up
 * its fields, so that the structs themselves hold only data and accessors.
 */
#include "client/net/protocol/round_protocol.h"

namespace QivServerCommon::GameProtocol {

// The second argument is the struct's base, or void if it has none, as REQ_BASE for
// REQ_TRAINING_GAME_END. The members follow in the order of their declaration. A member added to
// the header isn't listed by itself, so it needs a place here too.
FIELDS(SYNC_GAME_REPLICATION_INFO_ALL, void, blScore, grScore, goalKill, goalTime, goalRoundWin)
FIELDS(SYNC_GAME_REPLICATION_INFO, void, type, value1, value2)
FIELDS(SYNC_USER_REPLICATION_INFO_ALL, void, charIndex, score, kill, death, assist, health, ParticipateGame,
       DeadState)
FIELDS(SYNC_USER_REPLICATION_INFO, void, charIndex, type, value)
FIELDS(ANS_GET_SCORE, void, charIndex, addScore)
FIELDS(SYNC_WAIT_OTHER_PLAYER, void)
FIELDS(SYNC_ROUND_START_READY, void, waitingTime, goalKill, goalTime, goalRoundWin, HBCI)
FIELDS(SYNC_ROUND_START, void)
FIELDS(SYNC_ROUND_TIME, void, roundTime)
FIELDS(SYNC_ROUND_END, void, winTeam, EndType, teamAScore, teamBScore, ATS)
FIELDS(SYNC_TM_ROUND_USER_INFO, void, TAUC, TBUC, TAAUC, TBAUC)
FIELDS(UserGameResult, void, ukey, nn, IV, TE, TG, GE, GG, CN, T, K, D, A, S, ISLVUP)
FIELDS(SYNC_GAME_END, void, winTeam, teamAScore, teamBScore, ES, buffRoomExpRate, buffRoomGoldRate, nrl, cil,
       ugrl)
FIELDS(REQ_TRAINING_GAME_END, REQ_BASE, Kill, Death, PlayTime)
FIELDS(ANS_TRAINING_GAME_END, ANS_BASE, GainExp, GainGold, TotalExp, TotalGold, Kill, Death, ClanName, ISLVUP)

}  // namespace QivServerCommon::GameProtocol
