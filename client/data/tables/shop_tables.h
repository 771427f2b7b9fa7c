// Tables of what the shop sells, and of what packages and crates contain.
#pragma once

#include "client/data/tables/item_tables.h"

namespace QivData::ShopItemInfo {

enum class ShopCategory : int {
    Sub_Weapon = 0,
    Main_Weapon = 1,
    Throw_Weapon = 6,
    Meele_Weapon = 7,
    Item = 8,
    Character = 9,
    ETC = 10,
    Character_Package = 11,
    Weapon_Package = 12,
    ETC_Package = 13,
    GrowUp_Package = 14,
    Monthly_Package = 15,
    Cash = 16,
    GP = 17
};

// An offer of the shop.
struct Info {
    bool Use = false;  // the offer is in the shop
    int ID = 0;
    int ItemGroup = 0;          // offers of one group share a place in the shop, where the player chooses one
    int PriceType = 0;          // item id of the currency in which the player pays
    int Price = 0;              // what the player pays
    int Sale = 0;               // discount in percent, 0 for none
    double SalePrice = 0;       // the price without the discount, shown crossed out
    int ItemNameID = 0;         // text with the offer's name
    std::string ThumbNail;      // texture of the offer
    std::string BundleName;     // unused
    int Explain = 0;            // text that describes the offer
    int Hour = 0;               // hours that the player may use the item, -1 for ever
    int CountType = 0;          // 1: the shop shows how many the player gets, otherwise for how long
    int GetItemCode = 0;        // the item that the player gets
    int GetItemCount = 0;       // how many items the player gets
    int BonusGetItemCount = 0;  // how many more items the player gets for free
    int BonusRate = 0;          // the bonus in percent, as the shop shows it
    int IsNew = 0;              // 1: the shop marks the offer as new
    std::string SellStartDay, SellEndDay;            // local date and time, see ParseDateTime
    std::string InAppIDOnestore, InAppIDGoogleplay;  // ids of the product in the phones' app stores
    int Category1 = 0;  // a ShopCategory, or 18 for crates and 19 for their tickets
    HAS_FIELDS(Info)

    int ItemID() const { return GetItemCode; }
    int ItemCount() const { return GetItemCount; }  // without those for free
    int TotalItemCount() const { return GetItemCount + BonusGetItemCount; }
    bool IsOnSale(const engine::Date& now) const;  // false if one of the two dates can't be read
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }
    std::vector<int> GetAllItemID() const;
    std::vector<const Info*> GetSameGroupItems(int groupID) const;
    const Info* GetItemByGetItemCode(int getItemCode) const { return byGetItemCode.Find(*this, getItemCode); }
    // `count` includes the items that the player gets for free, see BonusGetItemCount.
    const Info* GetItemByGetItemCode(int getItemCode, int hour, int count) const;
    // `getProductId` is an id of either app store.
    const Info* GetItemByGetProducId(std::string_view getProductId) const;

private:
    FirstRowBy<&Info::ID> byID;
    FirstRowBy<&Info::GetItemCode> byGetItemCode;
};

}  // namespace QivData::ShopItemInfo

// Packages: several items that are sold together.
namespace QivData::PackageInfoTable {

enum class PackageType : int {
    None = -1,
    NormalPackage,
    FirstBuyPackage,  // can be bought once, by players who haven't paid for anything since BuyChekStartday
    GrowUpPackage,    // has something for each level that the player reaches
    MonthlyPackage    // has something for each day of a month
};

struct Info {
    int ID = 0;                            // the LinkID of the package's item
    int PackType = 0;                      // a PackageType
    int BuyType = 0;                       // unused
    int PackageGroup = 0;                  // the rows of a GrowUpPackage are one group
    int GetLevel = 0;                      // the level at which the player gets the row's items
    int InstantGold = 0, InstantCash = 0;  // unused
    std::string BuyChekStartday;           // see FirstBuyPackage; local date and time
    int MailLimit = 0, MailTitleStringID = 0, MailDescStringID = 0;  // unused

    // Up to ten items. Hour is how many hours the player may keep the item, -1 for ever. Count is how many of
    // the item the player gets.
    int GetItemCode1 = 0, Hour1 = 0, Count1 = 0;
    int GetItemCode2 = 0, Hour2 = 0, Count2 = 0;
    int GetItemCode3 = 0, Hour3 = 0, Count3 = 0;
    int GetItemCode4 = 0, Hour4 = 0, Count4 = 0;
    int GetItemCode5 = 0, Hour5 = 0, Count5 = 0;
    int GetItemCode6 = 0, Hour6 = 0, Count6 = 0;
    int GetItemCode7 = 0, Hour7 = 0, Count7 = 0;
    int GetItemCode8 = 0, Hour8 = 0, Count8 = 0;
    int GetItemCode9 = 0, Hour9 = 0, Count9 = 0;
    int GetItemCode10 = 0, Hour10 = 0, Count10 = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int id) const { return byID.Find(*this, id); }

    // The ids, hours and counts of a package's items: ten numbers each, with 0 for missing items. The list is
    // empty for an unknown package.
    std::vector<int> GetItemCodes(int packageID) const { return ReadSlots(packageID, &Info::GetItemCode1); }
    std::vector<int> GetItemHours(int packageID) const { return ReadSlots(packageID, &Info::Hour1); }
    std::vector<int> GetItemCounts(int packageID) const { return ReadSlots(packageID, &Info::Count1); }

    std::vector<const Info*> GetPackagesByPackageGroup(int packageGroup) const;
    // The row with the lowest GetLevel in the group. Null for an unknown group.
    const Info* GetPackageHeadByPackageGroup(int packageGroup) const;
    std::vector<const Info*> GetPackagesByPackageType(PackageType type) const;

    // ---- lookups that also use the item table and the shop table ----

    const ItemInfoTable::Info* GetPackageItemInfo(int packageID) const;
    const ShopItemInfo::Info* GetPackageShopInfo(int packageID) const;
    const Info* GetPackageInfoByItemID(int itemID) const;
    const Info* GetPackageInfoByShopID(int shopID) const;

private:
    std::vector<int> ReadSlots(int packageID, int Info::* firstColumn) const;

    FirstRowBy<&Info::ID> byID;
};

}  // namespace QivData::PackageInfoTable

// Crates with a random content. Each row is one thing that a crate can contain.
namespace QivData::RandomBoxInfoTable {

struct Info {
    int BoxID = 0;        // the LinkID of the crate's item
    int Grade = 0;        // 1 to 3: the colour behind the reward
    int Rare = 0;         // above 0 for the crate's main prize
    int RewardID = 0;     // the row in RewardInfoTable
    int Probability = 0;  // chance in thousandths of a percent
    int FixCount = 0;     // a player who has opened so many crates without the main prize gets it for certain
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    std::vector<const Info*> GetItem(int boxID) const;  // everything that the crate can contain
    const Info* GetRareItem(int boxID) const;           // the crate's main prize; null if it has none
};

}  // namespace QivData::RandomBoxInfoTable

// An older table of products. Nothing reads it any more.
namespace QivData::ProductInfoTable {

struct Info {
    int ItemCode = 0;
    std::string ItemName, ItemMainType, ItemSubType;
    int ItemIndex = 0;
    std::string ThumbNail, Desc, ToolTipDesc;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int itemCode) const { return byItemCode.Find(*this, itemCode); }

private:
    FirstRowBy<&Info::ItemCode> byItemCode;
};

}  // namespace QivData::ProductInfoTable
