// Messages for joining a running match, or returning to it after a lost connection.
#pragma once

#include <utility>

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

    int TeamAScore() const { return ATS; }
    int TeamBScore() const { return BTS; }
    bool IsTeamBAttacking() const { return TS; }
    MatchPhase Phase() const { return PH; }
    int SecondsLeft() const { return LT; }
    const std::vector<DropItem>& ItemsOnGround() const { return DI; }
    const std::vector<int>& BrokenObjects() const { return BO; }
    const std::vector<int>& UsedObjects() const { return UO; }

    void SetScores(int teamA, int teamB) {
        ATS = teamA;
        BTS = teamB;
    }
    void SetTeamBAttacking(bool isAttacking) { TS = isAttacking; }
    void SetPhase(MatchPhase phase) { PH = phase; }
    void SetSecondsLeft(int seconds) { LT = seconds; }
    void AddItemOnGround(const DropItem& item) { DI.push_back(item); }
    std::vector<int>& BrokenObjects() { return BO; }
    std::vector<int>& UsedObjects() { return UO; }
};

// A player of a running match. A client that joins the match has to load this player's equipment first.
struct PlayerLoadingInfo {
    std::string UKey;                            // the player's key
    int CID = 0;                                 // item id of the character
    std::vector<int> BID = std::vector<int>(9);  // item ids of the equipment, by eEquipSlot
    HAS_FIELDS(PlayerLoadingInfo)

    int CharacterId() const { return CID; }
    const std::vector<int>& ItemsBySlot() const { return BID; }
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

    int Score() const { return S; }
    int Kills() const { return KC; }
    int Deaths() const { return DC; }
    int Assists() const { return AC; }
    int Health() const { return HP; }
    bool HasSpawned() const { return PG; }
    bool IsDead() const { return DS; }

    void SetScore(int score) { S = score; }
    void SetKills(int kills) { KC = static_cast<std::int16_t>(kills); }
    void SetDeaths(int deaths) { DC = static_cast<std::int16_t>(deaths); }
    void SetAssists(int assists) { AC = static_cast<std::int16_t>(assists); }
    void SetHealth(int health) { HP = static_cast<std::int16_t>(health); }
    void SetHasSpawned(bool hasSpawned) { PG = hasSpawned; }
    void SetDead(bool isDead) { DS = isDead; }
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

    const std::string& Nickname() const { return NN; }
    int Team() const { return T; }
    int TotalExperience() const { return TE; }
    int CharacterId() const { return CID; }
    int PlayerIndex() const { return CI; }
    const std::vector<int>& ItemsBySlot() const { return BID; }
    const UserReplicationData& Stats() const { return PRI; }
    const std::vector<EquipWeaponInfo>& Weapons() const { return PWI; }
    int ActiveWeaponId() const { return CWID; }
    int ActiveSlot() const { return CWS; }
    int RespawnTime() const { return RT; }
    int Armour() const { return AP; }

    void SetNickname(const std::string& nickname) { NN = nickname; }
    void SetTeam(int team) { T = static_cast<std::uint8_t>(team); }
    void SetTotalExperience(int experience) { TE = experience; }
    void SetCharacter(int itemId) { CID = itemId; }
    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetItemsBySlot(const std::vector<int>& itemIds) { BID = itemIds; }
    UserReplicationData& Stats() { return PRI; }
    void SetWeapons(const std::vector<EquipWeaponInfo>& weapons) { PWI = weapons; }
    void SetActiveWeapon(int itemId, int slot) {
        CWID = itemId;
        CWS = slot;
    }
    void SetRespawnTime(int milliseconds) { RT = milliseconds; }
    void SetArmour(int armour) { AP = static_cast<std::uint8_t>(armour); }
};

// The client asks to join the running match of the player's room.
struct REQ_INTRUSION_START : REQ_BASE {
    HAS_FIELDS(REQ_INTRUSION_START)
};

struct ANS_INTRUSION_START : ANS_BASE {
    std::vector<PlayerLoadingInfo> PLIL;  // the match's players
    HAS_FIELDS(ANS_INTRUSION_START)

    const std::vector<PlayerLoadingInfo>& Players() const { return PLIL; }
    void SetPlayers(std::vector<PlayerLoadingInfo> players) { PLIL = std::move(players); }
};

// A player of the room is joining the running match.
struct SYNC_INTRUSION_START {
    int RN = 0;        // room number
    std::string UKey;  // the player's key
    HAS_FIELDS(SYNC_INTRUSION_START)

    void SetRoomNumber(int number) { RN = number; }
};

// The server introduces the player who has joined the running match.
struct SYNC_INTRUSION_START_PLAYER_INFO {
    PlayerSnapshotInfo PSI;  // the player
    HAS_FIELDS(SYNC_INTRUSION_START_PLAYER_INFO)

    const PlayerSnapshotInfo& Player() const { return PSI; }
    PlayerSnapshotInfo& Player() { return PSI; }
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

    int PlayerIndex() const { return CI; }
    int Health() const { return HP; }
    int Kills() const { return KC; }
    int Deaths() const { return DC; }
    int Score() const { return S; }
    int ActiveWeaponId() const { return WID; }
    int ActiveSlot() const { return WS; }
    int Armour() const { return AP; }

    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetHealth(int health) { HP = static_cast<std::int16_t>(health); }
    void SetKills(int kills) { KC = static_cast<std::int16_t>(kills); }
    void SetDeaths(int deaths) { DC = static_cast<std::int16_t>(deaths); }
    void SetScore(int score) { S = score; }
    void SetActiveWeapon(int itemId, int slot) {
        WID = itemId;
        WS = slot;
    }
    void SetArmour(int armour) { AP = static_cast<std::uint8_t>(armour); }
};

// A living monster of the stage.
struct MonsterSnapshotInfo {
    int UID = 0;         // number of the monster
    int HP = 0;          // health
    std::int16_t S = 0;  // what the monster does, a MonsterAction
    float3 vPos;         // position
    float3 vToPos;       // where the monster is going
    HAS_FIELDS(MonsterSnapshotInfo)

    int MonsterId() const { return UID; }
    int Health() const { return HP; }
    std::int16_t Action() const { return S; }

    void SetMonsterId(int id) { UID = id; }
    void SetHealth(int health) { HP = health; }
    void SetAction(int action) { S = static_cast<std::int16_t>(action); }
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

    int StageId() const { return SID; }
    int SecondsSinceStageStart() const { return ST; }
    int MonsterControllerIndex() const { return HI; }
    int KillsInStage() const { return SK; }
    int TotalKills() const { return TK; }
    int ProtectionTime() const { return SMT; }
    int RevivalDecisionTime() const { return RDW; }
    bool HasPaidForBox() const { return PB; }
    const std::vector<RaiderSnapshotInfo>& Players() const { return RL; }
    const std::vector<MonsterSnapshotInfo>& LivingMonsters() const { return ML; }
    const std::vector<int>& FullBoxes() const { return BL; }
    const std::vector<ANS_GET_DROP_ITEM>& Weapons() const { return WL; }

    void SetStage(int id, int secondsSinceStart) {
        SID = id;
        ST = secondsSinceStart;
    }
    void SetMonsterControllerIndex(int playerIndex) { HI = playerIndex; }
    void SetKills(int inStage, int total) {
        SK = inStage;
        TK = total;
    }
    void SetProtectionTime(int seconds) { SMT = static_cast<std::int16_t>(seconds); }
    void SetRevivalDecisionTime(int seconds) { RDW = static_cast<std::int16_t>(seconds); }
    void SetHasPaidForBox(bool hasPaid) { PB = hasPaid; }
    void AddPlayer(const RaiderSnapshotInfo& player) { RL.push_back(player); }
    void AddLivingMonster(const MonsterSnapshotInfo& monster) { ML.push_back(monster); }
    std::vector<int>& FullBoxes() { return BL; }
    void AddWeapon(const ANS_GET_DROP_ITEM& weapon) { WL.push_back(weapon); }
};

struct ANS_INTRUSION_LOADING_END : ANS_BASE {
    GameSnapshotInfo GSI;                  // state of the match
    std::vector<PlayerSnapshotInfo> PSIL;  // players of the match; empty in a raid
    RaidSnapshotInfo RSI;                  // state of the raid, if it is one
    std::uint8_t OS = 0;                   // unused
    HAS_FIELDS(ANS_INTRUSION_LOADING_END)

    const GameSnapshotInfo& MatchState() const { return GSI; }
    const std::vector<PlayerSnapshotInfo>& Players() const { return PSIL; }
    const RaidSnapshotInfo& RaidState() const { return RSI; }

    GameSnapshotInfo& MatchState() { return GSI; }
    std::vector<PlayerSnapshotInfo>& Players() { return PSIL; }
    RaidSnapshotInfo& RaidState() { return RSI; }
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_INTRUSION_PLAYER_LOADING_END {
    std::string UKey;
    HAS_FIELDS(SYNC_INTRUSION_PLAYER_LOADING_END)
};

}  // namespace QivServerCommon::GameProtocol
