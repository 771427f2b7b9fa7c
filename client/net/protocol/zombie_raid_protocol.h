// Messages of the zombie raid, an older mode that no room offers, and of items that heal or revive.
#pragma once

#include "client/net/protocol/action_protocol.h"

namespace QivServerCommon::GameProtocol {

using namespace BaseProtocol;

// A zombie that will appear.
struct Monster_Info {
    int UID = 0;          // number of the zombie
    std::int16_t CI = 0;  // index of the player whom the zombie attacks
    std::uint8_t ID = 0;  // zombie type, from the table of zombies
    std::uint8_t RP = 0;  // number of the zombie's spawn point
    std::uint8_t WC = 0;  // wave to which the zombie belongs
    HAS_FIELDS(Monster_Info)

    int Uid() const { return UID; }
    int TargetIndex() const { return CI; }
    int TypeId() const { return ID; }
    int SpawnPoint() const { return RP; }
    int Wave() const { return WC; }
    void SetTargetIndex(int index) { CI = static_cast<std::int16_t>(index); }
};

// Which player a zombie attacks.
struct Monster_Pick_Info {
    int UID = 0;          // number of the zombie
    std::int16_t CI = 0;  // index of the player
    HAS_FIELDS(Monster_Pick_Info)

    int Uid() const { return UID; }
    int TargetIndex() const { return CI; }
};

// The zombies of the next round.
struct SYNC_RAID_MONSTER_INFO : SYNC_BASE {
    std::vector<Monster_Info> ml;  // the zombies
    bool IH = false;               // unused
    HAS_FIELDS(SYNC_RAID_MONSTER_INFO)

    const std::vector<Monster_Info>& Zombies() const { return ml; }
};

// This message is unused, and only kept because the protocol has it.
struct UPDATE_CHANGE_MONSTER_PICK : UPDATE_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(UPDATE_CHANGE_MONSTER_PICK)
};

// Zombies attack another player now.
struct SYNC_CHANGE_MONSTER_PICK : SYNC_BASE {
    std::vector<Monster_Pick_Info> mpi;  // the zombies
    HAS_FIELDS(SYNC_CHANGE_MONSTER_PICK)

    const std::vector<Monster_Pick_Info>& NewTargets() const { return mpi; }
};

// This message is unused, and only kept because the protocol has it.
struct SYNC_RAID_MONSTER_DATA : SYNC_BASE {
    std::vector<Monster_Pick_Info> mpi;
    HAS_FIELDS(SYNC_RAID_MONSTER_DATA)
};

// The player fires at zombies.
struct UPDATE_RAID_FIRE : UPDATE_FIRE {
    std::vector<std::int16_t> ml;  // numbers of the zombies that were hit
    HAS_FIELDS(UPDATE_RAID_FIRE)

    void SetHitZombies(const std::vector<std::int16_t>& uids) { ml = uids; }
};

// A player fires at zombies.
struct SYNC_RAID_FIRE : SYNC_FIRE {
    std::vector<std::int16_t> ml;  // numbers of the zombies that were hit
    HAS_FIELDS(SYNC_RAID_FIRE)
};

// A zombie has hurt a player.
struct UPDATE_RAID_DAMAGE : UPDATE_BASE {
    std::int16_t AI = 0;  // number of the zombie
    std::int16_t D = 0;   // damage
    std::int16_t VI = 0;  // index of the player
    HAS_FIELDS(UPDATE_RAID_DAMAGE)

    void SetZombieUid(int uid) { AI = static_cast<std::int16_t>(uid); }
    void SetDamage(int damage) { D = static_cast<std::int16_t>(damage); }
    void SetVictimIndex(int index) { VI = static_cast<std::int16_t>(index); }
};

// A zombie has hurt a player.
struct SYNC_RAID_DAMAGE : SYNC_DAMAGE {
    std::int16_t AI = 0;  // number of the zombie
    std::int16_t D = 0;   // damage
    std::int16_t VI = 0;  // index of the player
    HAS_FIELDS(SYNC_RAID_DAMAGE)

    int Damage() const { return D; }
    int VictimIndex() const { return VI; }
};

// A zombie was hurt.
struct SYNC_RAID_MONSTER_DAMAGE {
    std::int16_t UID = 0;  // number of the zombie
    std::int16_t AI = 0;   // index of the attacker
    std::int16_t MD = 0;   // damage
    std::int16_t MH = 0;   // health that is left
    int WID = 0;           // item id of the weapon
    HAS_FIELDS(SYNC_RAID_MONSTER_DAMAGE)

    int ZombieUid() const { return UID; }
    int AttackerIndex() const { return AI; }
    int Damage() const { return MD; }
    int RemainingHealth() const { return MH; }
    int WeaponId() const { return WID; }
};

// A zombie has died.
struct SYNC_RAID_MONSETER_DIE {
    std::int16_t UID = 0;  // number of the zombie
    HAS_FIELDS(SYNC_RAID_MONSETER_DIE)

    int ZombieUid() const { return UID; }
};

// A zombie has blown itself up.
struct UPDATE_RAID_MONSTER_SUICIDE : UPDATE_BASE {
    std::int16_t UID = 0;  // number of the zombie
    HAS_FIELDS(UPDATE_RAID_MONSTER_SUICIDE)

    void SetZombieUid(int uid) { UID = static_cast<std::int16_t>(uid); }
};

// This message is unused, and only kept because the protocol has it.
struct REQ_RAID_RESPAWN_DECIDE : REQ_BASE {
    std::uint8_t T = 0, CI = 0;
    std::int64_t V = 0;
    HAS_FIELDS(REQ_RAID_RESPAWN_DECIDE)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_RAID_RESPAWN_DECIDE : ANS_BASE {
    std::uint8_t C = 0;
    HAS_FIELDS(ANS_RAID_RESPAWN_DECIDE)
};

// The player picks up a supply item.
struct UPDATE_RAID_SUPPLY : UPDATE_BASE {
    std::uint8_t T = 0;  // kind of supply: 1 is a special weapon
    int V = 0;           // number that identifies the supply item
    int V1 = 0;          // item id of the weapon
    HAS_FIELDS(UPDATE_RAID_SUPPLY)

    void SetSupply(int type, int number) {
        T = static_cast<std::uint8_t>(type);
        V = number;
    }
    void SetWeapon(int weaponId) { V1 = weaponId; }
};

// A player has picked up a supply item.
struct SYNC_RAID_SUPPLY : SYNC_BASE {
    std::int16_t CI = 0;  // the player's index in the match
    int T = 0;            // kind of supply: 1 is a special weapon
    int V = 0;            // number that identifies the supply item
    int V1 = 0;           // item id of the weapon
    HAS_FIELDS(SYNC_RAID_SUPPLY)

    int PlayerIndex() const { return CI; }
    int SupplyType() const { return T; }
    int SupplyNumber() const { return V; }
    int WeaponId() const { return V1; }
};

// This message is unused, and only kept because the protocol has it.
struct REQ_RAID_GET_DROP_ITEM : REQ_BASE {
    int WI = 0, WS = 0;
    HAS_FIELDS(REQ_RAID_GET_DROP_ITEM)
};

// This message is unused, and only kept because the protocol has it.
struct ANS_RAID_GET_DROP_ITEM : ANS_BASE {
    int GUID = 0, ID = 0, CA = 0, MA = 0, WS = 0;
    HAS_FIELDS(ANS_RAID_GET_DROP_ITEM)
};

// The player uses an item that heals or revives. All modes use this message.
struct REQ_USE_SUPPLY_ITEM : REQ_BASE {
    std::uint8_t T = 0;  // what the item does, an ItemFuncType
    int GI = 0;          // the item's eFixedItem, or its UID if it has none
    int CI = 0;          // index of the player whom the item helps
    int C = 0;           // number of such items that the player has
    HAS_FIELDS(REQ_USE_SUPPLY_ITEM)

    int Effect() const { return T; }
    int ItemIndexOrUid() const { return GI; }
    int TargetIndex() const { return CI; }
    int ItemCount() const { return C; }
    void SetEffect(int effect) { T = static_cast<std::uint8_t>(effect); }
    void SetItem(int indexOrUid, int count) {
        GI = indexOrUid;
        C = count;
    }
    void SetTargetIndex(int index) { CI = index; }
};

struct ANS_USE_SUPPLY_ITEM : ANS_BASE {
    std::uint8_t T = 0;  // what the item does, an ItemFuncType
    int GI = 0;          // the item's eFixedItem, or its UID if it has none
    int CI = 0;          // index of the player whom the item helps
    int V = 0;           // health of the player whom the item has helped
    int C = 0;           // number of such items that are left
    HAS_FIELDS(ANS_USE_SUPPLY_ITEM)

    int Effect() const { return T; }
    int ItemIndexOrUid() const { return GI; }
    int TargetIndex() const { return CI; }
    int NewHealth() const { return V; }
    int ItemsLeft() const { return C; }
    void SetEffect(int effect) { T = static_cast<std::uint8_t>(effect); }
    void SetBalance(int index, int balance) {
        GI = index;
        C = balance;
    }
    void SetTargetIndex(int index) { CI = index; }
    void SetNewHealth(int health) { V = health; }
};

// A player was healed or revived.
struct SYNC_USE_SUPPLY_ITEM : SYNC_BASE {
    std::uint8_t T = 0;  // what the item does, an ItemFuncType
    int CI = 0;          // index of the player whom the item has helped
    int V = 0;           // health of the player whom the item has helped
    int C = 0;           // how often that player can still revive
    HAS_FIELDS(SYNC_USE_SUPPLY_ITEM)

    int Effect() const { return T; }
    int TargetIndex() const { return CI; }
    int NewHealth() const { return V; }
    int RevivalsLeft() const { return C; }
};

}  // namespace QivServerCommon::GameProtocol
