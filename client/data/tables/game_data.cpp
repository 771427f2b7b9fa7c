#include "client/data/tables/game_data.h"

#include <memory>

#include "client/data/tables/fixed_items.h"
#include "client/data/tables/slang_words.h"
#include "engine/core/global_objects.h"
#include "engine/core/log.h"

namespace QivData {

namespace {

template <class RootObject>
struct LoadedTable {
    std::unique_ptr<const RootObject> table;
};

// ---- what else happens when certain tables are loaded ----

template <class Row>
void OnTableLoaded(Records<Row>&) {}

void OnTableLoaded(StringInfoTable::RootObject& table) { table.Init(); }

void OnTableLoaded(FixedItemTable::RootObject& table) {
    for (const auto& row : table.Infos.Info) FixedItemIds().push_back(row.ItemID);
}
void OnTableLoaded(SlangChatTable::RootObject& table) {
    for (const auto& row : table.Infos.Info) TextFilter::SlangWords::Instance().AddSlangChat(row.Text);
}
void OnTableLoaded(SlangNameTable::RootObject& table) {
    for (const auto& row : table.Infos.Info) TextFilter::SlangWords::Instance().AddSlangName(row.Text);
}

template <class RootObject>
const RootObject* GetTable() {
    return engine::GlobalObjects::Get<LoadedTable<RootObject>>().table.get();
}

// Parses a table and puts it in place of the old one, which stays if the text is damaged.
template <class RootObject>
void LoadTable(const char* name, const std::string& json) {
    auto table = std::make_unique<RootObject>();
    try {
        table->Read(json);
    } catch (const engine::JsonError& error) {
        throw engine::JsonError(std::string(name) + ": " + error.what());
    }
    OnTableLoaded(*table);
    engine::GlobalObjects::Get<LoadedTable<RootObject>>().table = std::move(table);
}

// The row that an item's LinkID points to. Null if the item or the table is missing, or the item is of
// another kind.
template <class RootObject>
auto FindLinkedRow(const RootObject* table, int itemID) {
    const auto* item = GameData::FindItem(itemID);
    return item && table ? table->GetItem(item->LinkID) : nullptr;
}

}  // namespace

// Defines the getter and the setter of a table.
#define QIV_DEFINE(Table, get, SetTable)                                               \
    const Table::RootObject* GameData::get() { return GetTable<Table::RootObject>(); } \
    void GameData::SetTable(const std::string& Text) { LoadTable<Table::RootObject>(#Table, Text); }

QIV_ALL_TABLES(QIV_DEFINE)

// The kind of an item is its LinkID divided by 10,000,000.
Table::eItemCode Table::GetCode(int itemID) {
    constexpr int kLinkIdsPerKind = 10'000'000;
    const auto* item = GameData::FindItem(itemID);
    if (item) return static_cast<eItemCode>(item->LinkID / kLinkIdsPerKind);
    engine::Log("Table.GetCode " + std::to_string(itemID) + " : data is null ");
    return eItemCode::none;
}

// ---- lookups that use several tables ----

const ItemInfoTable::Info* GameData::FindItem(int itemID) {
    const auto* items = getItemInfoTable();
    return items ? items->GetItem(itemID) : nullptr;
}
const CharacterInfoTable::Info* GameData::FindCharacter(int itemID) {
    return FindLinkedRow(getCharacterInfotable(), itemID);
}
const CostumeTable::Info* GameData::FindCostume(int itemID) {
    return FindLinkedRow(getInCostumeTable(), itemID);
}
const ConsumableInfo::Info* GameData::FindConsumable(int itemID) {
    return FindLinkedRow(getConsumabelinfoTable(), itemID);
}
const WeaponInfo::Info* GameData::FindWeapon(int itemID) {
    return FindLinkedRow(getWeaponInfoTable(), itemID);
}

const ItemCategoryTable::Info* ServiceItemTable::Info::Category() const {
    const auto* categories = GameData::getItemCategoryTable();
    return categories ? categories->GetItem(ItemCateroryID) : nullptr;
}

const ItemInfoTable::Info* RewardInfoTable::RootObject::GetRewardItem(int rewardID) const {
    const Info* reward = GetItem(rewardID);
    return reward ? GameData::FindItem(reward->RewardItemID) : nullptr;
}

namespace PackageInfoTable {

const ItemInfoTable::Info* RootObject::GetPackageItemInfo(int packageID) const {
    const auto* items = GameData::getItemInfoTable();
    return items ? items->GetItemByLinkID(packageID) : nullptr;
}

// The offer that sells a package.
const ShopItemInfo::Info* RootObject::GetPackageShopInfo(int packageID) const {
    const auto* item = GetPackageItemInfo(packageID);
    const auto* shop = GameData::getShopInfoTabel();
    return item && shop ? shop->GetItemByGetItemCode(item->ID) : nullptr;
}

const Info* RootObject::GetPackageInfoByItemID(int itemID) const { return FindLinkedRow(this, itemID); }

// The package that an offer sells. Null if the offer sells something else.
const Info* RootObject::GetPackageInfoByShopID(int shopID) const {
    const auto* shop = GameData::getShopInfoTabel();
    const auto* offer = shop ? shop->GetItem(shopID) : nullptr;
    return offer ? GetPackageInfoByItemID(offer->ItemID()) : nullptr;
}

}  // namespace PackageInfoTable

}  // namespace QivData
