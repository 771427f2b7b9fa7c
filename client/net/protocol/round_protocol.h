// Messages about the scores, rounds and result of a match.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;
using LobbyProtocol::InventoryItem;

// ---- scores ----

// The scores and goals of a match.
struct SYNC_GAME_REPLICATION_INFO_ALL {
    std::int16_t blScore = 0;  // score of team A
    std::int16_t grScore = 0;  // score of team B
    int goalKill = 0;          // kills that win the match
    int goalTime = 0;          // seconds that a round lasts
    int goalRoundWin = 0;      // rounds that win the match
    HAS_FIELDS(SYNC_GAME_REPLICATION_INFO_ALL)
};

// A value of the match has changed.
struct SYNC_GAME_REPLICATION_INFO {
    std::int16_t type = 0;  // what has changed, an eGameReplicationType
    int value1 = 0;         // the new value; if the scores of both teams have changed, the one of team A
    int value2 = 0;         // the new score of team B, if the scores of both teams have changed
    HAS_FIELDS(SYNC_GAME_REPLICATION_INFO)
};

// The field type of SYNC_GAME_REPLICATION_INFO. Times are the seconds left: until the bomb explodes, and
// until a player who has fallen in a raid must have decided about a revival.
enum eGameReplicationType : int {
    eChangeATeamScore,
    eChangeBTeamScore,
    eBombRemainTime,
    eChangeBothTeamScore,
    eRevivalRemainTime
};

// All counts of one player.
struct SYNC_USER_REPLICATION_INFO_ALL {
    std::int16_t charIndex = 0;  // the player's index in the match
    int score = 0;
    std::int16_t kill = 0, death = 0, assist = 0, health = 0;
    bool ParticipateGame = false;  // the player has taken part in the match
    bool DeadState = false;        // the player is dead
    HAS_FIELDS(SYNC_USER_REPLICATION_INFO_ALL)
};

// A count of one player has changed.
struct SYNC_USER_REPLICATION_INFO {
    std::int16_t charIndex = 0;  // the player's index in the match
    std::int16_t type = 0;       // what has changed, an eUserReplicationInfoType
    int value = 0;               // new value
    HAS_FIELDS(SYNC_USER_REPLICATION_INFO)
};

// The field type of SYNC_USER_REPLICATION_INFO.
enum eUserReplicationInfoType : int { Health, Kill, Death, Assist, DeadState, ParticipateGame, Score, LAST };

// This message is unused, and only kept because the protocol has it.
struct ANS_GET_SCORE {
    std::int16_t charIndex = 0;
    int addScore = 0;
    HAS_FIELDS(ANS_GET_SCORE)
};

// ---- rounds ----

// The match pauses, because a player has lost the connection and may return.
struct SYNC_WAIT_OTHER_PLAYER {
    HAS_FIELDS(SYNC_WAIT_OTHER_PLAYER)
};

// The players stand at their start, and can't move yet.
struct SYNC_ROUND_START_READY {
    std::int16_t waitingTime = 0;  // seconds until the round starts
    int goalKill = 0;              // kills that win the match
    int goalTime = 0;              // seconds that the round will last
    int goalRoundWin = 0;          // rounds that win the match
    std::int16_t HBCI = 0;         // index of the player who carries the bomb, -1 for nobody
    HAS_FIELDS(SYNC_ROUND_START_READY)

    int BombCarrierIndex() const { return HBCI; }
    void SetBombCarrierIndex(int index) { HBCI = static_cast<std::int16_t>(index); }
};

// The round starts.
struct SYNC_ROUND_START {
    HAS_FIELDS(SYNC_ROUND_START)
};

// The server corrects the remaining time that the client shows.
struct SYNC_ROUND_TIME {
    int roundTime = 0;  // seconds left
    HAS_FIELDS(SYNC_ROUND_TIME)
};

// The round is over.
struct SYNC_ROUND_END {
    int winTeam = 0;           // team that has won the round, -1 for a draw
    std::uint8_t EndType = 0;  // 1 if the bomb has exploded, otherwise 0
    int teamAScore = 0, teamBScore = 0;
    std::uint8_t ATS = 0;  // team that attacks in the next round
    HAS_FIELDS(SYNC_ROUND_END)

    int NextAttackingTeam() const { return ATS; }
    void SetNextAttackingTeam(int team) { ATS = static_cast<std::uint8_t>(team); }
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_TM_ROUND_USER_INFO {
    std::int16_t TAUC = 0, TBUC = 0, TAAUC = 0, TBAUC = 0;
    HAS_FIELDS(SYNC_TM_ROUND_USER_INFO)
};

// ---- the result ----

// A player's result of the match.
struct UserGameResult {
    std::string ukey;     // the player's key
    std::string nn;       // nickname
    bool IV = false;      // the player wears a premium item
    int TE = 0;           // total experience, including this match
    int TG = 0;           // total gold, including this match
    int GE = 0;           // experience earned in this match
    int GG = 0;           // gold earned in this match
    std::string CN;       // clan name
    std::uint8_t T = 0;   // team
    int K = 0;            // kills
    int D = 0;            // deaths
    int A = 0;            // assists
    int S = 0;            // score
    bool ISLVUP = false;  // the player has reached a new level
    HAS_FIELDS(UserGameResult)

    const std::string& Key() const { return ukey; }
    const std::string& Nickname() const { return nn; }
    const std::string& ClanName() const { return CN; }
    int Team() const { return T; }
    bool WearsPremiumItem() const { return IV; }
    int Kills() const { return K; }
    int Deaths() const { return D; }
    int Assists() const { return A; }
    int Score() const { return S; }
    int EarnedExperience() const { return GE; }
    int EarnedGold() const { return GG; }
    int TotalExperience() const { return TE; }
    int TotalGold() const { return TG; }
    bool HasNewLevel() const { return ISLVUP; }

    void SetKey(const std::string& key) { ukey = key; }
    void SetClanName(const std::string& name) { CN = name; }
    void SetWearsPremiumItem(bool wearsPremiumItem) { IV = wearsPremiumItem; }
    void SetPlayer(const std::string& key, const std::string& nickname, int team) {
        ukey = key;
        nn = nickname;
        T = static_cast<std::uint8_t>(team);
    }
    void SetStatistics(int kills, int deaths, int assists, int score) {
        K = kills;
        D = deaths;
        A = assists;
        S = score;
    }
    void SetEarned(int experience, int gold, bool hasNewLevel) {
        GE = experience;
        GG = gold;
        ISLVUP = hasNewLevel;
    }
    void SetTotals(int experience, int gold) {
        TE = experience;
        TG = gold;
    }
};

// The match is over. Each player gets this message with his own rewards.
struct SYNC_GAME_END {
    int winTeam = 0;  // team that has won the match, -1 for a draw
    int teamAScore = 0;
    int teamBScore = 0;
    std::vector<EventInfo> ES;  // current events
    int buffRoomExpRate = 0;    // extra experience because of the room; this project's servers leave it 0
    int buffRoomGoldRate = 0;   // extra gold because of the room; this project's servers leave it 0
    std::vector<InventoryItem> nrl;  // rewards that the player has won
    // The rewards that are items in the inventory. Counters, like gold, aren't among them.
    std::vector<InventoryItem> cil;
    std::vector<UserGameResult> ugrl;  // results of all players
    HAS_FIELDS(SYNC_GAME_END)

    std::vector<EventInfo>& Events() { return ES; }
    const std::vector<InventoryItem>& Rewards() const { return nrl; }
    const std::vector<InventoryItem>& ChangedItems() const { return cil; }
    const std::vector<UserGameResult>& PlayerResults() const { return ugrl; }
    void SetEvents(const std::vector<EventInfo>& events) { ES = events; }
    void SetRewards(const std::vector<InventoryItem>& rewards) { nrl = rewards; }
    void SetChangedItems(const std::vector<InventoryItem>& items) { cil = items; }
    UserGameResult& AddPlayerResult(UserGameResult result) { return ugrl.emplace_back(std::move(result)); }
};

// The client asks for the reward of a match against bots, which the client has run alone.
struct REQ_TRAINING_GAME_END : REQ_BASE {
    int Kill = 0, Death = 0;
    int PlayTime = 0;  // seconds
    HAS_FIELDS(REQ_TRAINING_GAME_END)
};

struct ANS_TRAINING_GAME_END : ANS_BASE {
    int GainExp = 0, GainGold = 0, TotalExp = 0, TotalGold = 0, Kill = 0, Death = 0;
    std::string ClanName;
    bool ISLVUP = false;  // the player has reached a new level
    HAS_FIELDS(ANS_TRAINING_GAME_END)

    bool HasNewLevel() const { return ISLVUP; }
    void SetHasNewLevel(bool hasNewLevel) { ISLVUP = hasNewLevel; }
};

}  // namespace QivServerCommon::GameProtocol
