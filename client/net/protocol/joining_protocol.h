// Joining a match that runs.
#pragma once

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/match_phase.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

struct GameSnapshotInfo {
    int ATS = 0, BTS = 0;  // scores
    std::uint8_t GS = 0;
    bool TS = false;  // team B attacks
    MatchPhase PH = MatchPhase::Playing;
    int LT = 0;                // seconds until the round starts, or ends
    std::vector<DropItem> DI;  // what lies about
    std::vector<int> BO;       // the map's things that are broken, see SYNC_BREAK_OBJECT …
    std::vector<int> UO;       // … and those that don't stand as at first, see SYNC_USE_OBJECT
    HAS_FIELDS(GameSnapshotInfo)
};

struct PlayerLoadingInfo {
    std::string UKey;
    int CID = 0;
    std::vector<int> BID = std::vector<int>(9);
    HAS_FIELDS(PlayerLoadingInfo)
};

struct UserReplicationData {
    int S = 0;            // score
    std::int16_t KC = 0;  // kills
    std::int16_t DC = 0;  // deaths
    std::int16_t AC = 0;  // assists
    std::int16_t HP = 0;  // health
    bool PG = false;      // takes part
    bool DS = false;      // is dead
    HAS_FIELDS(UserReplicationData)
};

// A player as one who joins late needs him.
struct PlayerSnapshotInfo {
    std::string UKey;
    std::string NN;                              // nickname
    std::uint8_t T = 0;                          // team
    int TE = 0;                                  // experience
    int CID = 0;                                 // character
    std::int16_t CI = 0;                         // index in the match
    std::vector<int> BID = std::vector<int>(9);  // items by slot
    UserReplicationData PRI;
    std::vector<EquipWeaponInfo> PWI;
    int CWID = 0;  // weapon in hand
    int CWS = 0;   // its slot
    int RT = 0;
    std::uint8_t RF = 0;
    float3 vPos;             // where he is …
    float4 rot;              // … and looks
    std::int16_t state = 0;  // his pose
    std::uint8_t AP = 0;     // armour
    HAS_FIELDS(PlayerSnapshotInfo)
};

struct REQ_INTRUSION_START : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_START)
};

struct ANS_INTRUSION_START : ANS_BASE {
    std::vector<PlayerLoadingInfo> PLIL;
    HAS_FIELDS(ANS_INTRUSION_START)
};

struct SYNC_INTRUSION_START {
    int RN = 0;
    std::string UKey;
    HAS_FIELDS(SYNC_INTRUSION_START)
};

struct SYNC_INTRUSION_START_PLAYER_INFO {
    PlayerSnapshotInfo PSI;
    HAS_FIELDS(SYNC_INTRUSION_START_PLAYER_INFO)
};

struct REQ_INTRUSION_LOADING_END : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_LOADING_END)
};

// A raid as it is now, for who comes back to it.
struct RaiderSnapshotInfo {
    std::int16_t CI = 0;  // index in the match
    std::int16_t HP = 0;  // 0: he lies there
    std::int16_t KC = 0, DC = 0;
    int S = 0, WID = 0, WS = 0;  // score, weapon in hand, its slot
    float3 vPos;
    std::uint8_t AP = 0;  // armour
    HAS_FIELDS(RaiderSnapshotInfo)
};

struct MonsterSnapshotInfo {
    int UID = 0, HP = 0;
    std::int16_t S = 0;   // the state it is in
    float3 vPos, vToPos;  // where it is, and where it goes
    HAS_FIELDS(MonsterSnapshotInfo)
};

struct RaidSnapshotInfo {
    int SID = 0, ST = 0;                  // the stage, and the seconds since it began
    int HI = 0;                           // whose client thinks for the monsters
    int SK = 0, TK = 0;                   // kills in this stage, and in all
    std::int16_t SMT = 0;                 // so many seconds nothing hurts who is back …
    std::int16_t RDW = 0;                 // … or, if he lies there, he may decide to get up
    bool PB = false;                      // his points are spent on a box
    std::vector<RaiderSnapshotInfo> RL;   // everybody who takes part, also who is away
    std::vector<MonsterSnapshotInfo> ML;  // the stage's, but for the dead
    std::vector<int> BL;                  // its boxes, but for the empty
    std::vector<ANS_GET_DROP_ITEM> WL;    // what he carries who is back, as if he took it up now
    HAS_FIELDS(RaidSnapshotInfo)
};

struct ANS_INTRUSION_LOADING_END : ANS_BASE {
    GameSnapshotInfo GSI;
    std::vector<PlayerSnapshotInfo> PSIL;
    RaidSnapshotInfo RSI;
    std::uint8_t OS = 0;
    HAS_FIELDS(ANS_INTRUSION_LOADING_END)
};

struct SYNC_INTRUSION_PLAYER_LOADING_END {
    std::string UKey;
    HAS_FIELDS(SYNC_INTRUSION_PLAYER_LOADING_END)
};

}  // namespace QivServerCommon::GameProtocol
