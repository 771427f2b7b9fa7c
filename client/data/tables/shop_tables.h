// What the shop sells, and what packages and boxes hold.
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

struct Info {
    bool Use = false;
    int ID = 0;
    int ItemGroup = 0;             // rows that are shown as one
    int PriceType = 0, Price = 0;  // the item that is paid with, and how many
    int Sale = 0;                  // percent off; 0 is none
    double SalePrice = 0;
    int ItemNameID = 0;
    std::string ThumbNail, BundleName;
    int Explain = 0;
    int Hour = 0;
    int CountType = 0;  // 1: sold by number, not by time
    int GetItemCode = 0, GetItemCount = 0, BonusGetItemCount = 0, BonusRate = 0;
    int IsNew = 0;
    std::string SellStartDay, SellEndDay;  // "date,time"
    std::string InAppIDOnestore, InAppIDGoogleplay;
    int Category1 = 0;  // a ShopCategory
    HAS_FIELDS(Info)

    bool IsOnSale(const engine::Date& now) const;  // not if its days can't be read
};

class RootObject : public Records<Info> {
public:
    const Info* GetItem(int _ItemCode) const { return byID.Find(*this, _ItemCode); }
    std::vector<int> GetAllItemID() const;
    std::vector<const Info*> GetSameGroupItems(int GroupIndex) const;
    const Info* GetItemByGetItemCode(int getItemCode) const { return byGetItemCode.Find(*this, getItemCode); }
    const Info* GetItemByGetItemCode(int getItemCode, int hour, int count) const;  // bonus included
    const Info* GetItemByGetProducId(std::string_view getProductId) const;         // of either store

private:
    FirstBy<&Info::ID> byID;
    FirstBy<&Info::GetItemCode> byGetItemCode;
};

}  // namespace QivData::ShopItemInfo

namespace QivData::PackageInfoTable {

enum class PackageType : int { None = -1, NormalPackage, FirstBuyPackage, GrowUpPackage, MonthlyPackage };

struct Info {
    int ID = 0;  // the LinkID of its item
    int PackType = 0, BuyType = 0, PackageGroup = 0;
    int GetLevel = 0;  // the lowest one of a group stands for it
    int InstantGold = 0, InstantCash = 0;
    std::string BuyChekStartday;
    int MailLimit = 0, MailTitleStringID = 0, MailDescStringID = 0;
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
    const Info* GetItem(int _itemCode) const { return byID.Find(*this, _itemCode); }

    // Ten numbers each, 0 where the package holds less; none at all for an unknown package.
    std::vector<int> GetItemCodes(int packageID) const {
        return NumberedColumns(packageID, &Info::GetItemCode1);
    }
    std::vector<int> GetItemHours(int packageID) const { return NumberedColumns(packageID, &Info::Hour1); }
    std::vector<int> GetItemCounts(int packageID) const { return NumberedColumns(packageID, &Info::Count1); }

    std::vector<const Info*> GetPackagesByPackageGroup(int packageGroup) const;
    const Info* GetPackageHeadByPackageGroup(int packageGroup) const;
    std::vector<const Info*> GetPackagesByPackageType(PackageType type) const;

    // ---- by way of the item table and the shop table ----

    const ItemInfoTable::Info* GetPackageItemInfo(int packageID) const;
    const ShopItemInfo::Info* GetPackageShopInfo(int packageID) const;
    const Info* GetPackageInfoByItemID(int itemID) const;
    const Info* GetPackageInfoByShopID(int shopID) const;

private:
    std::vector<int> NumberedColumns(int packageID, int Info::* first) const;

    FirstBy<&Info::ID> byID;
};

}  // namespace QivData::PackageInfoTable

namespace QivData::RandomBoxInfoTable {

struct Info {
    int BoxID = 0;  // the LinkID of its item
    int Grade = 0;
    int Rare = 0;      // above 0: what everybody hopes for
    int RewardID = 0;  // in the reward table
    int Probability = 0, FixCount = 0;
    HAS_FIELDS(Info)
};

class RootObject : public Records<Info> {
public:
    std::vector<const Info*> GetItem(int boxID) const;  // all it can hold
    const Info* GetRareItem(int boxID) const;
};

}  // namespace QivData::RandomBoxInfoTable

// An older list of what is sold. Nothing reads it any more.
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
    const Info* GetItem(int _idx) const { return byItemCode.Find(*this, _idx); }

private:
    FirstBy<&Info::ItemCode> byItemCode;
};

}  // namespace QivData::ProductInfoTable
