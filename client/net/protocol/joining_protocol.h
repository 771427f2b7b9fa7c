// Messages for joining a running match, or returning to it after a lost connection.
#pragma once

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/match_phase.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// The state of a match when a player joins it late.
struct GameSnapshotInfo {
    int ATS = 0;                          // score of team A
    int BTS = 0;                          // score of team B
    std::uint8_t GS = 0;                  // unused
    bool TS = false;                      // true if team B attacks
    MatchPhase PH = MatchPhase::Playing;  // phase of the match
    int LT = 0;                           // seconds until the round starts, or ends
    std::vector<DropItem> DI;             // items that lie on the ground
    std::vector<int> BO;                  // numbers of the map's broken objects, see SYNC_BREAK_OBJECT
    std::vector<int> UO;                  // numbers of the map's objects that were moved, see SYNC_USE_OBJECT
    HAS_FIELDS(GameSnapshotInfo)
};

// A player of a running match. A client that joins the match has to load this player's equipment first.
struct PlayerLoadingInfo {
    std::string UKey;                            // the player's key
    int CID = 0;                                 // item id of the character
    std::vector<int> BID = std::vector<int>(9);  // item ids of the equipment, by eEquipSlot
    HAS_FIELDS(PlayerLoadingInfo)
};

// A player's counts in the match.
struct UserReplicationData {
    int S = 0;            // score
    std::int16_t KC = 0;  // kills
    std::int16_t DC = 0;  // deaths
    std::int16_t AC = 0;  // assists
    std::int16_t HP = 0;  // health
    bool PG = false;      // the player has taken part in the match
    bool DS = false;      // the player is dead
    HAS_FIELDS(UserReplicationData)
};

// What a client that joins late has to know about a player of the match.
struct PlayerSnapshotInfo {
    std::string UKey;                            // the player's key
    std::string NN;                              // nickname
    std::uint8_t T = 0;                          // team
    int TE = 0;                                  // total experience
    int CID = 0;                                 // item id of the character
    std::int16_t CI = 0;                         // index in the match
    std::vector<int> BID = std::vector<int>(9);  // item ids of the equipment, by eEquipSlot
    UserReplicationData PRI;                     // score, health and other counts
    std::vector<EquipWeaponInfo> PWI;            // weapons that the player carries
    int CWID = 0;                                // item id of the weapon in hand
    int CWS = 0;                                 // slot of the weapon in hand, an eEquipSlot
    int RT = 0;                                  // milliseconds between death and respawn
    std::uint8_t RF = 0;                         // unused
    float3 vPos;                                 // position
    float4 rot;                                  // view direction
    std::int16_t state = 0;                      // pose, a CharPoseState
    std::uint8_t AP = 0;                         // armour
    HAS_FIELDS(PlayerSnapshotInfo)
};

// The client asks to join the running match of the player's room.
struct REQ_INTRUSION_START : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_START)
};

struct ANS_INTRUSION_START : ANS_BASE {
    std::vector<PlayerLoadingInfo> PLIL;  // the match's players
    HAS_FIELDS(ANS_INTRUSION_START)
};

// A player of the room is joining the running match.
struct SYNC_INTRUSION_START {
    int RN = 0;        // room number
    std::string UKey;  // the player's key
    HAS_FIELDS(SYNC_INTRUSION_START)
};

// The server introduces the player who has joined the running match.
struct SYNC_INTRUSION_START_PLAYER_INFO {
    PlayerSnapshotInfo PSI;  // the player
    HAS_FIELDS(SYNC_INTRUSION_START_PLAYER_INFO)
};

// The client has loaded the running match, and wants to take part.
struct REQ_INTRUSION_LOADING_END : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_LOADING_END)
};

// The state of one player of a raid. It is sent to a player who returns to the raid.
struct RaiderSnapshotInfo {
    std::int16_t CI = 0;  // index in the match
    std::int16_t HP = 0;  // health; 0 if the player has fallen
    std::int16_t KC = 0;  // kills
    std::int16_t DC = 0;  // deaths
    int S = 0;            // score
    int WID = 0;          // item id of the weapon in hand
    int WS = 0;           // slot of the weapon in hand, an eEquipSlot
    float3 vPos;          // position
    std::uint8_t AP = 0;  // armour
    HAS_FIELDS(RaiderSnapshotInfo)
};

// A living monster of the stage.
struct MonsterSnapshotInfo {
    int UID = 0;         // number of the monster
    int HP = 0;          // health
    std::int16_t S = 0;  // what the monster does, a MonsterAction
    float3 vPos;         // position
    float3 vToPos;       // where the monster is going
    HAS_FIELDS(MonsterSnapshotInfo)
};

// The state of a raid when a player returns to it.
struct RaidSnapshotInfo {
    int SID = 0;           // stage id
    int ST = 0;            // seconds since the stage began
    int HI = 0;            // index of the player whose client controls the monsters
    int SK = 0;            // monsters killed in this stage
    int TK = 0;            // monsters killed in all stages
    std::int16_t SMT = 0;  // seconds for which the returning player is invulnerable
    // Seconds in which the player can decide about a revival; 0 if the player hasn't fallen.
    std::int16_t RDW = 0;
    bool PB = false;                      // the player has paid points to open a box in the first stage
    std::vector<RaiderSnapshotInfo> RL;   // all players, also those whose connection is lost
    std::vector<MonsterSnapshotInfo> ML;  // living monsters of the stage
    std::vector<int> BL;                  // numbers of the stage's boxes that aren't empty
    // The returning player's weapons, in the form in which the server confirms that a player picks up a
    // weapon.
    std::vector<ANS_GET_DROP_ITEM> WL;
    HAS_FIELDS(RaidSnapshotInfo)
};

struct ANS_INTRUSION_LOADING_END : ANS_BASE {
    GameSnapshotInfo GSI;                  // state of the match
    std::vector<PlayerSnapshotInfo> PSIL;  // players of the match; empty in a raid
    RaidSnapshotInfo RSI;                  // state of the raid, if it is one
    std::uint8_t OS = 0;                   // unused
    HAS_FIELDS(ANS_INTRUSION_LOADING_END)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_INTRUSION_PLAYER_LOADING_END {
    std::string UKey;
    HAS_FIELDS(SYNC_INTRUSION_PLAYER_LOADING_END)
};

}  // namespace QivServerCommon::GameProtocol
