// All data tables of the client. A getter returns null until its table has been downloaded.
//
//     const auto* item = GameData::getItemInfoTable()->GetItem(id);
//
// A setter parses the text of a downloaded file and replaces the table. If the text is damaged, it throws an
// engine::JsonError and the old table stays.
#pragma once

#include "client/data/tables/match_tables.h"
#include "client/data/tables/raid_tables.h"
#include "client/data/tables/reward_tables.h"
#include "client/data/tables/shop_tables.h"
#include "client/data/tables/text_tables.h"
#include "client/data/tables/weapon_table.h"

// Calls TABLE(namespace of the table, its getter, its setter) for each table.
#define QIV_ALL_TABLES(TABLE)                                                          \
    TABLE(ZombieInfoTable, getZombieInfoTable, SetZombieTable)                         \
    TABLE(AiZombieRewordInfoTable, getZombieRewordInfoTable, SetZombieRewordInfoTable) \
    TABLE(ZombieRoundInfoTable, getZombieRoundInfoTable, SetZombieRoundInfoTable)      \
    TABLE(ZombieWaveInfoTable, getZombieWaveInfoTable, SetZombieWaveInfoTable)         \
    TABLE(AttendanceRewardTable, getAttendanceRewardTable, SetAttendanceRewardTable)   \
    TABLE(BotLevelInfo, getBotLevelInfoTable, SetBotLevelInfo)                         \
    TABLE(BuffSkillTable, getBuffSkillTable, SetBuffSkillTable)                        \
    TABLE(CharacterInfoTable, getCharacterInfotable, SetCharacterInfoTable)            \
    TABLE(ClanMarkTable, getClanMarkTable, SetClanMarkTable)                           \
    TABLE(ConsumableInfo, getConsumabelinfoTable, SetConsumableInfo)                   \
    TABLE(CostumeTable, getInCostumeTable, SetCostumeTable)                            \
    TABLE(ResourcesMap, getResourcesTable, SetDataInfoTable)                           \
    TABLE(EventDataTable, getEventDataTable, SetEventDataTable)                        \
    TABLE(ExpInfoTable, getExpInfoTable, SetExpInfoTable)                              \
    TABLE(FixedItemTable, getFixedItemTable, SetFixedItemTable)                        \
    TABLE(ItemCategoryTable, getItemCategoryTable, SetItemCategoryTable)               \
    TABLE(ItemInfoTable, getItemInfoTable, SetItemInfoTable)                           \
    TABLE(ItemPieceInfoTable, getItemPieceInfoTable, SetItemPieceInfoTable)            \
    TABLE(MapInfoTable, getMapInfoTable, SetMapInfoTable)                              \
    TABLE(MissionInfoTable, GetMissionInfoTable, SetMissionInfoTable)                  \
    TABLE(ModeInfoTable, getModeInfoTable, SetModeInfoTable)                           \
    TABLE(PackageInfoTable, getPackageInfoTable, SetPackageInfoTable)                  \
    TABLE(ProductInfoTable, getProductInfoTable, SetProductInfoTable)                  \
    TABLE(RandomBoxInfoTable, getRandomBoxInfoTable, SetRandomBoxInfoTable)            \
    TABLE(RewardInfoTable, getRewardInfoTable, SetRewardInfoTable)                     \
    TABLE(ServiceItemTable, getServiceItemTable, SetServiceItemTable)                  \
    TABLE(ShopItemInfo, getShopInfoTabel, SetShopItemTable)                            \
    TABLE(SlangChatTable, getSlangChatTable, SetSlangChatTable)                        \
    TABLE(SlangNameTable, getSlangNameTable, SetSlangNameTable)                        \
    TABLE(SoundTableInfo, getSoundTableInfo, SetSoundTableInfo)                        \
    TABLE(StringInfoTable, getStringInfoTable, SetStringInfoTable)                     \
    TABLE(WeaponInfo, getWeaponInfoTable, SetWeaponInfo)                               \
    TABLE(WeaponSpawnNumTable, getWeaponSpawnNumTable, SetWeaponSpawnNumTable)

namespace QivData {

#define QIV_DECLARE(Table, get, Set)       \
    static const Table::RootObject* get(); \
    static void Set(const std::string& Text);

class GameData {
public:
    QIV_ALL_TABLES(QIV_DECLARE)

    static const ItemInfoTable::Info* FindItem(int itemID);  // null for an unknown item

    // An item's row in the table of its kind. Null if the item is of another kind.
    static const CharacterInfoTable::Info* FindCharacter(int itemID);
    static const CostumeTable::Info* FindCostume(int itemID);
    static const ConsumableInfo::Info* FindConsumable(int itemID);
    static const WeaponInfo::Info* FindWeapon(int itemID);
};

#undef QIV_DECLARE

struct Table {
    // The kinds of items. An item's LinkID starts with this number, see GetCode.
    enum class eItemCode : int {
        none = 0,
        weapon = 11,
        costumeItem = 12,
        character = 13,
        markTexure = 14,
        buffSkill = 15,
        RandomBox = 16,
        Package = 18,
        fixedItem = 20,
        InGameConsumable = 21,
        Item_Piece = 22
    };

    static eItemCode GetCode(int itemID);  // the kind of an item; `none` for an unknown one
};

}  // namespace QivData
