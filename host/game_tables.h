// What the rules must know of the tables that clients get.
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

inline constexpr int kGoldItem = 1'200'000'002;
inline constexpr int kFixedItems = static_cast<int>(eFixedItem::Max);  // counters that everybody has
inline constexpr int kBags = 4, kBagSlots = static_cast<int>(eEquipSlot::MAX),
                     kWeaponSlots = static_cast<int>(eEquipSlot::WEAPONSLOT_MAX);

struct SpawnPoint {
    int Map = 0;
    int Team = 0;  // 2: for matches without teams, 5: here lies a weapon
    float X = 0, Y = 0, Z = 0, Turn = 0;
    HAS_FIELDS(SpawnPoint)
};

// Of a map: 0 is all that one can walk on, the others are the bomb's sites.
struct MapArea {
    int Map = 0, Site = 0;
    QivServerCommon::BaseProtocol::float3 Low, High;
    HAS_FIELDS(MapArea)

    bool Holds(const glm::vec3& point, const glm::vec3& below, const glm::vec3& above) const {  // or nearly
        return glm::all(glm::greaterThanEqual(point, glm::vec3(Low) - below)) &&
               glm::all(glm::lessThanEqual(point, glm::vec3(High) + above));
    }
};

struct GameTables {
    // `json` is what the packer wrote: each table's rows by its name.
    explicit GameTables(std::string_view json);

    std::optional<eItemCode> KindOf(int item) const;  // none for an unknown one
    int FixedSlot(int item) const;                    // -1 if it is no counter
    bool Fits(int item, int slot) const;              // into that place of a bag

    // A weapon's, and what it begins with: its own gifts count.
    const QivData::WeaponInfo::Info* WeaponRow(int item) const;
    QivData::WeaponInfo::Ammo StartingAmmo(int item) const;

    // A text by its number, and what stands in it: "#110708 3" is "Day 3", and it may be another text's
    // number. Others are as they are.
    std::string LocalisedText(const std::string& text, const std::string& language) const;

    // For players: rude words, and some that would let them pass for the servers' own people.
    bool IsForbiddenName(const std::string& name) const;

    int LevelOf(int experience) const;
    const std::vector<SpawnPoint>& SpawnPoints(int map, int team) const;

    const MapArea* AreaOf(int map, int site) const;  // none: it isn't known

    const QivData::ModeInfoTable::Info* Mode(int type) const { return modes.GetItemByModeType(type); }

    QivData::ItemInfoTable::RootObject items;
    QivData::WeaponInfo::RootObject weapons;
    QivData::BuffSkillTable::RootObject buffs;
    QivData::CostumeTable::RootObject costumes;
    QivData::FixedItemTable::RootObject fixedItems;
    QivData::MapInfoTable::RootObject maps;
    QivData::ModeInfoTable::RootObject modes;
    QivData::WeaponSpawnNumTable::RootObject spawns;
    QivData::ExpInfoTable::RootObject levels;
    QivData::ShopItemInfo::RootObject shop;
    QivData::PackageInfoTable::RootObject packages;
    QivData::RandomBoxInfoTable::RootObject boxes;
    QivData::RewardInfoTable::RootObject rewards;
    QivData::EventDataTable::RootObject events;
    QivData::AttendanceRewardTable::RootObject attendance;
    QivData::MissionInfoTable::RootObject missions;
    QivData::ConsumableInfo::RootObject consumables;
    QivData::ZombieInfoTable::RootObject monsters;
    QivData::AiZombieRewordInfoTable::RootObject raidRewards;
    MapTool::DataV2::MapDataManager raids;
    QivData::ItemPieceInfoTable::RootObject pieces;
    QivData::Records<QivData::Coupon> coupons;
    QivData::Records<QivData::NewsLine> news;
    QivData::Records<QivData::FormerItem> formerItems;
    Walls walls;

private:
    std::map<std::string, QivData::StringInfoTable::RootObject> texts_;  // by language
    std::map<std::pair<int, int>, std::vector<SpawnPoint>> starts_;      // by map and team
    QivData::Records<MapArea> areas_;
    TextFilter::SlangContainer forbiddenNames_;
};

// What people take a name for: I, l and 1 look the same, and so do O and 0.
std::string LookalikeKey(std::string name);

}  // namespace host
