// The game's data tables, for example of items and maps, with functions that find what the servers' rules
// need.
#pragma once

#include <glm/vec3.hpp>
#include <glm/vector_relational.hpp>
#include <map>
#include <optional>

#include "client/data/tables/fixed_items.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/item_tables.h"
#include "client/data/tables/map_data_manager.h"
#include "client/data/tables/match_tables.h"
#include "client/data/tables/raid_tables.h"
#include "client/data/tables/reward_tables.h"
#include "client/data/tables/server_tables.h"
#include "client/data/tables/shop_tables.h"
#include "client/data/tables/slang_words.h"
#include "client/data/tables/text_tables.h"
#include "client/data/tables/weapon_table.h"
#include "client/net/protocol/base_protocol.h"
#include "client/net/protocol/weapon_types.h"
#include "host/walls.h"

namespace host {

using eItemCode = QivData::Table::eItemCode;

inline constexpr int kGoldItemId = 1'200'000'002;  // the item id of gold

// Each account has counters for gold, experience, coins and similar "fixed items", see eFixedItem.
inline constexpr int kBalanceCount = static_cast<int>(eFixedItem::Max);

// A player has several loadouts (the protocol calls them bags), which are sets of equipment for matches. Each
// has a slot for every kind of item: weapons first, then armour.
inline constexpr int kLoadoutCount = 4;
inline constexpr int kSlotsPerLoadout = static_cast<int>(eEquipSlot::MAX);
inline constexpr int kWeaponSlotCount = static_cast<int>(eEquipSlot::WEAPONSLOT_MAX);

// What a spawn point is for: its column Team.
enum SpawnPointKind : int {
    kTeamASpawn = 0,
    kTeamBSpawn = 1,
    kDeathMatchSpawn = 2,
    kBombAttackerSpawn = 3,  // optional: a map without these uses the first two for bomb matches
    kBombDefenderSpawn = 4,
    kWeaponSpawn = 5
};

struct SpawnPoint {
    int Map = 0;
    int Team = 0;  // a SpawnPointKind
    float X = 0, Y = 0, Z = 0;
    float Turn = 0;  // the direction that players look in, in degrees
    HAS_FIELDS(SpawnPoint)

    glm::vec3 Position() const { return {X, Y, Z}; }
};

// A box-shaped area of a map.
struct MapArea {
    enum { kWalkable = 0, kBombSiteA = 1, kBombSiteB = 2 };  // values of Site

    int Map = 0, Site = 0;
    QivServerCommon::BaseProtocol::float3 Low, High;  // opposite corners
    HAS_FIELDS(MapArea)

    // The area is enlarged by `lowTolerance` at its low corner, and by `highTolerance` at its high corner.
    bool Contains(const glm::vec3& point, const glm::vec3& lowTolerance,
                  const glm::vec3& highTolerance) const {
        return glm::all(glm::greaterThanEqual(point, glm::vec3(Low) - lowTolerance)) &&
               glm::all(glm::lessThanEqual(point, glm::vec3(High) + highTolerance));
    }
};

struct GameTables {
    // `json` is what the packer wrote: an object with the rows of each table.
    explicit GameTables(std::string_view json);

    std::optional<eItemCode> ItemType(int itemId) const;  // null for an unknown item
    int CounterIndex(int itemId) const;  // index of the account's counter for this item; -1 if it has none
    bool FitsSlot(int itemId, int slot) const;  // whether the item can be put into that slot of a loadout

    const QivData::WeaponInfo::Info* FindWeaponData(int itemId) const;  // null if the item isn't a weapon
    // The ammunition that a player has at the start, with the weapon's own buffs.
    QivData::WeaponInfo::Ammo StartingAmmo(int itemId) const;

    // Returns the text with the given number: "#110708 3" is text 110708 with "3" inserted, which is "Day 3".
    // The inserted part can also be the number of another text. A text without "#" is returned unchanged.
    std::string LocalisedText(const std::string& text, const std::string& language) const;

    // Whether a player's name contains an offensive word, or one that makes him look like the game's staff.
    bool IsForbiddenName(const std::string& name) const;

    int LevelForExperience(int experience) const;
    const std::vector<SpawnPoint>& SpawnPoints(int map, int kind) const;  // `kind` is a SpawnPointKind
    const MapArea* FindArea(int map, int site) const;                     // null if the map has none

    const QivData::ModeInfoTable::Info* FindMode(int mode) const { return modes.GetItemByModeType(mode); }

    QivData::ItemInfoTable::RootObject items;
    QivData::WeaponInfo::RootObject weapons;
    QivData::BuffSkillTable::RootObject buffs;
    QivData::CostumeTable::RootObject costumes;
    QivData::FixedItemTable::RootObject fixedItems;
    QivData::MapInfoTable::RootObject maps;
    QivData::ModeInfoTable::RootObject modes;
    QivData::WeaponSpawnNumTable::RootObject weaponSpawns;
    QivData::ExpInfoTable::RootObject levels;
    QivData::ShopItemInfo::RootObject shop;
    QivData::PackageInfoTable::RootObject packages;
    QivData::RandomBoxInfoTable::RootObject randomBoxes;
    QivData::RewardInfoTable::RootObject rewards;
    QivData::EventDataTable::RootObject events;
    QivData::AttendanceRewardTable::RootObject attendance;
    QivData::MissionInfoTable::RootObject missions;
    QivData::ConsumableInfo::RootObject consumables;
    QivData::ZombieInfoTable::RootObject monsters;
    QivData::AiZombieRewordInfoTable::RootObject raidRewards;
    MapTool::DataV2::MapDataManager raidMaps;
    QivData::ItemPieceInfoTable::RootObject itemPieces;
    QivData::Records<QivData::Coupon> coupons;
    QivData::Records<QivData::NewsLine> news;
    QivData::Records<QivData::FormerItem> formerItems;
    Walls walls;

private:
    void AddForbiddenWord(const std::string& text);

    std::map<std::string, QivData::StringInfoTable::RootObject> texts_;   // by language
    std::map<std::pair<int, int>, std::vector<SpawnPoint>> spawnPoints_;  // by map and SpawnPointKind
    QivData::Records<MapArea> areas_;
    TextFilter::SlangContainer forbiddenNames_;
};

// Names with the same key look alike to readers: I, l and 1 are the same, and so are O and 0.
std::string LookalikeKey(std::string name);

}  // namespace host
