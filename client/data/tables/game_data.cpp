#include "client/data/tables/game_data.h"

#include <memory>

#include "client/data/tables/fixed_items.h"
#include "client/data/tables/slang_words.h"
#include "engine/core/log.h"
#include "engine/core/process_state.h"

namespace QivData {

namespace {

template <class RootObject>
struct LoadedTable {
    std::unique_ptr<const RootObject> table;
};

template <class RootObject>
const RootObject* Get() {
    return engine::ProcessState::Of<LoadedTable<RootObject>>().table.get();
}

// ---- what else begins when a table comes ----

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
void Set(const char* name, const std::string& text) {
    auto table = std::make_unique<RootObject>();
    try {
        table->Read(text);
    } catch (const engine::JsonError& error) {
        throw engine::JsonError(std::string(name) + ": " + error.what());
    }
    OnTableLoaded(*table);
    engine::ProcessState::Of<LoadedTable<RootObject>>().table = std::move(table);
}

}  // namespace

#define QIV_DEFINE(Table, get, SetTable)                                          \
    const Table::RootObject* GameData::get() { return Get<Table::RootObject>(); } \
    void GameData::SetTable(const std::string& Text) { Set<Table::RootObject>(#Table, Text); }

QIV_ALL_TABLES(QIV_DEFINE)

Table::eItemCode Table::GetCode(int _itemID) {
    constexpr int kLinksPerCode = 10'000'000;
    const auto* item = GameData::ItemOf(_itemID);
    if (item) return static_cast<eItemCode>(item->LinkID / kLinksPerCode);
    engine::Log("Table.GetCode " + std::to_string(_itemID) + " : data is null ");
    return eItemCode::none;
}

// ---- look-ups by way of other tables ----

namespace {

template <class RootObject>
auto LinkedRow(const RootObject* table, int itemID) {
    const auto* item = GameData::ItemOf(itemID);
    return item && table ? table->GetItem(item->LinkID) : nullptr;
}

}  // namespace

const ItemInfoTable::Info* GameData::ItemOf(int itemID) {
    const auto* items = getItemInfoTable();
    return items ? items->GetItem(itemID) : nullptr;
}
const CharacterInfoTable::Info* GameData::CharacterOf(int itemID) {
    return LinkedRow(getCharacterInfotable(), itemID);
}
const CostumeTable::Info* GameData::CostumeOf(int itemID) { return LinkedRow(getInCostumeTable(), itemID); }
const ConsumableInfo::Info* GameData::ConsumableOf(int itemID) {
    return LinkedRow(getConsumabelinfoTable(), itemID);
}
const WeaponInfo::Info* GameData::WeaponOf(int itemID) { return LinkedRow(getWeaponInfoTable(), itemID); }

const ItemCategoryTable::Info* ServiceItemTable::Info::Category() const {
    const auto* categories = GameData::getItemCategoryTable();
    return categories ? categories->GetItem(ItemCateroryID) : nullptr;
}

const ItemInfoTable::Info* RewardInfoTable::RootObject::GetRewardItem(int _id) const {
    const Info* reward = GetItem(_id);
    return reward ? GameData::ItemOf(reward->RewardItemID) : nullptr;
}

namespace PackageInfoTable {

const ItemInfoTable::Info* RootObject::GetPackageItemInfo(int packageID) const {
    const auto* items = GameData::getItemInfoTable();
    return items ? items->GetItemByLinkID(packageID) : nullptr;
}

const ShopItemInfo::Info* RootObject::GetPackageShopInfo(int packageID) const {
    const auto* item = GetPackageItemInfo(packageID);
    const auto* shop = GameData::getShopInfoTabel();
    return item && shop ? shop->GetItemByGetItemCode(item->ID) : nullptr;
}

const Info* RootObject::GetPackageInfoByItemID(int itemID) const { return LinkedRow(this, itemID); }

const Info* RootObject::GetPackageInfoByShopID(int shopID) const {
    const auto* shop = GameData::getShopInfoTabel();
    const auto* product = shop ? shop->GetItem(shopID) : nullptr;
    return product ? GetPackageInfoByItemID(product->GetItemCode) : nullptr;
}

}  // namespace PackageInfoTable

}  // namespace QivData
