// Messages of the raid, in which players fight monsters together. One player's client controls the monsters.
#pragma once

#include "client/net/protocol/action_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// A player of the raid.
struct AIGameUserData {
    std::string UKey;     // the player's key
    std::int16_t CI = 0;  // index in the match
    std::vector<EquipWeaponInfo> equipWeaponInfos;
    std::string NN;  // nickname
    HAS_FIELDS(AIGameUserData)

    int PlayerIndex() const { return CI; }
    const std::string& Nickname() const { return NN; }
    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetNickname(const std::string& nickname) { NN = nickname; }
};

// A monster of a stage.
struct MonsterInfo {
    int UID = 0;          // number that identifies the monster in this match
    std::uint8_t ID = 0;  // monster type, from the table of monsters
    std::int16_t RP = 0;  // index of the monster's spawn point
    int HP = 0;           // health
    HAS_FIELDS(MonsterInfo)

    int Uid() const { return UID; }
    int TypeId() const { return ID; }
    int SpawnPoint() const { return RP; }
    int Health() const { return HP; }
    void SetUid(int uid) { UID = uid; }
    void SetType(int typeId) { ID = static_cast<std::uint8_t>(typeId); }
    void SetSpawnPoint(int index) { RP = static_cast<std::int16_t>(index); }
    void SetHealth(int health) { HP = health; }
};

// A box of a stage, with an item in it.
struct BoxInfo {
    int UID = 0;                 // number that identifies the box in this match
    std::uint8_t spawnType = 0;  // unused
    int ID = 0;                  // item in the box
    std::int16_t SP = -1;        // index of the box's spawn point; -1 for a box that a monster drops
    HAS_FIELDS(BoxInfo)

    int Uid() const { return UID; }
    int ItemId() const { return ID; }
    int SpawnPoint() const { return SP; }
    void SetUid(int uid) { UID = uid; }
    void SetItem(int itemId) { ID = itemId; }
    void SetSpawnPoint(int index) { SP = static_cast<std::int16_t>(index); }
};

// A stage of the raid, with all that can appear in it.
struct StageInfo {
    std::int16_t ID = 0;           // stage id
    std::vector<MonsterInfo> mil;  // monsters
    std::vector<int> sml;          // numbers of the monsters that are there from the start
    std::vector<BoxInfo> bil;      // boxes
    std::vector<int> sbil;         // numbers of the boxes that are there from the start
    int TGMUID = 0;                // number of the monster whose death ends the stage, 0 for none
    int TGMH = 0;                  // full health of that monster
    HAS_FIELDS(StageInfo)

    int StageId() const { return ID; }
    const std::vector<MonsterInfo>& Monsters() const { return mil; }
    const std::vector<int>& InitialMonsterUids() const { return sml; }
    const std::vector<BoxInfo>& Boxes() const { return bil; }
    const std::vector<int>& InitialBoxUids() const { return sbil; }
    int TargetMonsterUid() const { return TGMUID; }
    int TargetMonsterHealth() const { return TGMH; }

    void SetStageId(int id) { ID = static_cast<std::int16_t>(id); }
    void AddMonster(const MonsterInfo& monster) { mil.push_back(monster); }
    void AddInitialMonster(int uid) { sml.push_back(uid); }
    void AddBox(const BoxInfo& box) { bil.push_back(box); }
    void AddInitialBox(int uid) { sbil.push_back(uid); }
    void SetTargetMonster(int uid, int health) {
        TGMUID = uid;
        TGMH = health;
    }
};

// All stages and players of a raid. It arrives in the waiting room, before the match loads.
struct SYNC_STAGE_LIST_INFO : SYNC_BASE {
    std::vector<StageInfo> SI;       // the stages
    int hostIndex = 0;               // index of the player whose client controls the monsters
    std::vector<AIGameUserData> ul;  // the players
    HAS_FIELDS(SYNC_STAGE_LIST_INFO)

    const std::vector<StageInfo>& Stages() const { return SI; }
    std::vector<AIGameUserData>& Players() { return ul; }
    void AddStage(const StageInfo& stage) { SI.push_back(stage); }
};

// A stage is about to start.
struct SYNC_STAGE_START_READY : SYNC_BASE {
    std::int16_t waitingTime = 0;  // seconds until the stage starts
    int StartStageID = 0;
    HAS_FIELDS(SYNC_STAGE_START_READY)
};

// The stage starts.
struct SYNC_STAGE_START : SYNC_BASE {
    HAS_FIELDS(SYNC_STAGE_START)
};

// The players have completed a stage.
struct SYNC_STAGE_END : SYNC_BASE {
    int NextStageID = 0;
    HAS_FIELDS(SYNC_STAGE_END)
};

// Another player's client controls the monsters now.
struct SYNC_CHANGE_HOST : SYNC_BASE {
    int CI = 0;  // index of that player
    HAS_FIELDS(SYNC_CHANGE_HOST)

    int HostIndex() const { return CI; }
    void SetHostIndex(int index) { CI = index; }
};

// All clients of a raid send this message every few seconds. If the client that controls the monsters falls
// silent, the server lets another client control them.
struct UPDATE_GAME_FRAME : UPDATE_BASE {
    int frame = 0;  // the stage's clock on this client, in seconds
    HAS_FIELDS(UPDATE_GAME_FRAME)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_MONSTER_RESPAWN : SYNC_BASE {
    std::vector<int> ml;
    int Frame = 0;
    HAS_FIELDS(SYNC_MONSTER_RESPAWN)
};

// This record is unused, and only kept because the protocol has it.
struct MONSERT_MOVE {
    int UID = 0;
    float3 vFromPos, vToPos;
    HAS_FIELDS(MONSERT_MOVE)
};

// A monster goes somewhere. The client that controls the monsters sends this message.
struct UPDATE_MONSTER_VELOCITY_ROTATION : UPDATE_BASE {
    int UID = 0;      // number of the monster
    float3 vFromPos;  // where the monster is
    float3 vToPos;    // where the monster goes
    HAS_FIELDS(UPDATE_MONSTER_VELOCITY_ROTATION)

    int MonsterUid() const { return UID; }
    void SetMonsterUid(int uid) { UID = uid; }
};

struct SYNC_MONSTER_VELOCITY_ROTATION : SYNC_BASE {
    int UID = 0;      // number of the monster
    float3 vFromPos;  // where the monster is
    float3 vToPos;    // where the monster goes
    HAS_FIELDS(SYNC_MONSTER_VELOCITY_ROTATION)

    int MonsterUid() const { return UID; }
    void SetMonsterUid(int uid) { UID = uid; }
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_MONSTER_VELOCITY_ROTATION_LIST : UPDATE_BASE {
    std::vector<MONSERT_MOVE> mm;
    HAS_FIELDS(UPDATE_MONSTER_VELOCITY_ROTATION_LIST)
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_MONSTER_VELOCITY_ROTATION_LIST : SYNC_BASE {
    std::vector<MONSERT_MOVE> mm;
    HAS_FIELDS(SYNC_MONSTER_VELOCITY_ROTATION_LIST)
};

// What a monster can do, as UPDATE_MONSTER_CHANGE_STATE says it. Only the boss has the whirling attack. It
// shares its number with the strike that other monsters make while walking.
struct MonsterAction {
    enum : std::int16_t { kEndWhirl, kStrike, kStrikeWhileMoving, kWhirl = kStrikeWhileMoving };
};

// A monster starts another action. The client that controls the monsters sends this message.
struct UPDATE_MONSTER_CHANGE_STATE : UPDATE_BASE {
    int UID = 0;             // number of the monster
    std::int16_t State = 0;  // MonsterAction
    HAS_FIELDS(UPDATE_MONSTER_CHANGE_STATE)

    int MonsterUid() const { return UID; }
    void SetMonsterUid(int uid) { UID = uid; }
};

struct SYNC_MONSTER_CHANGE_STATE : SYNC_BASE {
    int UID = 0;             // number of the monster
    std::int16_t State = 0;  // MonsterAction
    HAS_FIELDS(SYNC_MONSTER_CHANGE_STATE)

    int MonsterUid() const { return UID; }
    void SetMonsterUid(int uid) { UID = uid; }
};

// The player has hit monsters.
struct UPDATE_PLAYER_ATTACK_MONSTER : UPDATE_FIRE {
    std::vector<std::int16_t> ml;  // number of the monster that each bullet has hit
    HAS_FIELDS(UPDATE_PLAYER_ATTACK_MONSTER)

    const std::vector<std::int16_t>& HitMonsters() const { return ml; }
    void SetHitMonsters(std::vector<std::int16_t> uids) { ml = std::move(uids); }
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_PLAYER_ATTACK_MONSTER : SYNC_FIRE {
    std::vector<std::int16_t> ml;
    HAS_FIELDS(SYNC_PLAYER_ATTACK_MONSTER)
};

// A monster was hurt.
struct SYNC_MONSTER_DAMAGE {
    std::int16_t UID = 0;           // number of the monster
    std::int16_t AI = 0;            // index of the attacker
    std::int16_t MD = 0;            // damage
    int MH = 0;                     // health that is left
    int WID = 0;                    // item id of the weapon
    std::vector<std::uint8_t> hbt;  // where each bullet has hit, an eHitBoxType
    HAS_FIELDS(SYNC_MONSTER_DAMAGE)

    int MonsterUid() const { return UID; }
    int AttackerIndex() const { return AI; }
    int Damage() const { return MD; }
    int RemainingHealth() const { return MH; }
    const std::vector<std::uint8_t>& HitBoxes() const { return hbt; }
    void SetMonsterUid(int uid) { UID = static_cast<std::int16_t>(uid); }
    void SetAttackerIndex(int index) { AI = static_cast<std::int16_t>(index); }
    void SetDamage(std::int16_t damage) { MD = damage; }
    void SetRemainingHealth(int health) { MH = health; }
    void SetWeapon(int weaponId) { WID = weaponId; }
    void SetHitBoxes(const std::vector<std::uint8_t>& hitBoxes) { hbt = hitBoxes; }
};

// A monster has died.
struct SYNC_MONSTER_DIE : UPDATE_BASE {
    int UID = 0;          // number of the monster
    int DropItemUID = 0;  // number of the box that the monster drops
    int MDC = 0;          // monsters killed in this stage
    float3 DP;            // where the box lies; a server that leaves it 0 means the monster's position
    HAS_FIELDS(SYNC_MONSTER_DIE)

    int MonsterUid() const { return UID; }
    int KillsInStage() const { return MDC; }
    glm::vec3 BoxPosition() const { return DP; }
    void SetMonsterUid(int uid) { UID = uid; }
    void SetKillsInStage(int kills) { MDC = kills; }
    void SetBoxPosition(const glm::vec3& position) { DP = position; }
};

// A monster strikes a player. The client that controls the monsters sends this message.
struct UPDATE_MONSTER_ATTACK_PLAYER : UPDATE_BASE {
    int UID = 0;          // number of the monster
    std::int16_t VI = 0;  // index of the player
    HAS_FIELDS(UPDATE_MONSTER_ATTACK_PLAYER)

    int MonsterUid() const { return UID; }
    int VictimIndex() const { return VI; }
    void SetMonsterUid(int uid) { UID = uid; }
    void SetVictimIndex(int index) { VI = static_cast<std::int16_t>(index); }
};

struct SYNC_MONSTER_ATTACK_PLAYER : SYNC_BASE {
    int UID = 0;          // number of the monster
    std::int16_t VI = 0;  // index of the player
    HAS_FIELDS(SYNC_MONSTER_ATTACK_PLAYER)

    int MonsterUid() const { return UID; }
    int VictimIndex() const { return VI; }
    void SetMonsterUid(int uid) { UID = uid; }
    void SetVictimIndex(int index) { VI = static_cast<std::int16_t>(index); }
};

// The player opens a box.
struct UPDATE_STAGE_GET_ITEM : UPDATE_BASE {
    int UID = 0;  // number of the box
    HAS_FIELDS(UPDATE_STAGE_GET_ITEM)

    int BoxUid() const { return UID; }
    void SetBoxUid(int uid) { UID = uid; }
};

// A player has opened a box.
struct SYNC_STAGE_GET_ITEM : SYNC_BASE {
    int UID = 0;          // number of the box
    std::int16_t CI = 0;  // the player's index in the match
    int FT = 0;           // what the item in the box does, an ItemFuncType
    int TV = 0;           // the player's health after healing; for other items, the strength of the effect
    HAS_FIELDS(SYNC_STAGE_GET_ITEM)

    int BoxUid() const { return UID; }
    int PlayerIndex() const { return CI; }
    int Effect() const { return FT; }
    int NewHealth() const { return TV; }
    void SetBoxUid(int uid) { UID = uid; }
    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
    void SetEffect(int effect, int shownValue) {
        FT = effect;
        TV = shownValue;
    }
};

// A box is full again.
struct SYNC_ITEM_RESPAWN : SYNC_BASE {
    int UID = 0;  // number of the box
    int stageID = 0;
    HAS_FIELDS(SYNC_ITEM_RESPAWN)

    int BoxUid() const { return UID; }
    void SetBoxUid(int uid) { UID = uid; }
};

// A player who has fallen decides about a revival.
struct REQ_PLAYER_REVIVAL : REQ_BASE {
    std::uint8_t UT = 0;  // RaidResapwnType: pay a coin, or give up
    HAS_FIELDS(REQ_PLAYER_REVIVAL)

    int Decision() const { return UT; }
    void SetDecision(int decision) { UT = static_cast<std::uint8_t>(decision); }
};

struct ANS_PLAYER_REVIVAL : ANS_BASE {
    std::uint8_t UT = 0;  // as in the request
    int RaidCoin = 0;     // coins that are left
    HAS_FIELDS(ANS_PLAYER_REVIVAL)

    int Decision() const { return UT; }
    void SetDecision(int decision) { UT = static_cast<std::uint8_t>(decision); }
};

// A player has decided about a revival.
struct SYNC_PLAYER_REVIVAL : SYNC_BASE {
    std::uint8_t UT = 0;  // RaidResapwnType: pay a coin, or give up
    std::int16_t CI = 0;  // the player's index in the match
    HAS_FIELDS(SYNC_PLAYER_REVIVAL)

    int Decision() const { return UT; }
    int PlayerIndex() const { return CI; }
    void SetDecision(int decision) { UT = static_cast<std::uint8_t>(decision); }
    void SetPlayerIndex(int index) { CI = static_cast<std::int16_t>(index); }
};

}  // namespace QivServerCommon::GameProtocol
