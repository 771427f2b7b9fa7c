#include "client/data/tables/shop_tables.h"

#include "engine/core/date.h"

namespace QivData::ShopItemInfo {

FIELDS(Info, void, Use, ID, ItemGroup, PriceType, Price, Sale, SalePrice, ItemNameID, ThumbNail, BundleName,
       Explain, Hour, CountType, GetItemCode, GetItemCount, BonusGetItemCount, BonusRate, IsNew, SellStartDay,
       SellEndDay, InAppIDOnestore, InAppIDGoogleplay, Category1)

// Whether a date is within the time in which the shop sells the offer.
bool Info::IsOnSale(const engine::Date& now) const {
    const auto start = ParseDateTime(SellStartDay), end = ParseDateTime(SellEndDay);
    return start && end && *start <= now && now < *end;
}

std::vector<int> RootObject::GetAllItemID() const {
    std::vector<int> ids;
    for (const Info& row : Infos.Info) ids.push_back(row.ID);
    return ids;
}

std::vector<const Info*> RootObject::GetSameGroupItems(int groupID) const {
    return FindAll([&](const Info& row) { return row.ItemGroup == groupID; });
}

// Finds the offer that sells `count` of an item for `hour` hours.
const Info* RootObject::GetItemByGetItemCode(int getItemCode, int hour, int count) const {
    return FindFirst([&](const Info& row) {
        return row.ItemID() == getItemCode && row.Hour == hour &&
               std::int64_t{row.GetItemCount} + row.BonusGetItemCount == count;
    });
}

const Info* RootObject::GetItemByGetProducId(std::string_view getProductId) const {
    return FindFirst([&](const Info& row) {
        return row.InAppIDGoogleplay == getProductId || row.InAppIDOnestore == getProductId;
    });
}

}  // namespace QivData::ShopItemInfo

namespace QivData::PackageInfoTable {

FIELDS(Info, void, ID, PackType, BuyType, PackageGroup, GetLevel, InstantGold, InstantCash, BuyChekStartday,
       MailLimit, MailTitleStringID, MailDescStringID, GetItemCode1, Hour1, Count1, GetItemCode2, Hour2,
       Count2, GetItemCode3, Hour3, Count3, GetItemCode4, Hour4, Count4, GetItemCode5, Hour5, Count5,
       GetItemCode6, Hour6, Count6, GetItemCode7, Hour7, Count7, GetItemCode8, Hour8, Count8, GetItemCode9,
       Hour9, Count9, GetItemCode10, Hour10, Count10)

// Reads the same column of all item slots of a package, such as Hour1 to Hour10. Each slot has three columns
// (item, hours, count) which follow each other, so the next slot's column is three further on.
std::vector<int> RootObject::ReadSlots(int packageID, int Info::* firstColumn) const {
    constexpr int kSlots = 10, kColumnsPerSlot = 3;
    std::vector<int> values;
    const Info* package = GetItem(packageID);
    if (!package) return values;
    for (int slot = 0; slot < kSlots; ++slot)
        values.push_back(ColumnAfter(*package, firstColumn, slot * kColumnsPerSlot));
    return values;
}

std::vector<const Info*> RootObject::GetPackagesByPackageGroup(int packageGroup) const {
    return FindAll([&](const Info& row) { return row.PackageGroup == packageGroup; });
}

// Returns the row with the lowest GetLevel in a group. This row stands for the whole group.
const Info* RootObject::GetPackageHeadByPackageGroup(int packageGroup) const {
    const auto packages = GetPackagesByPackageGroup(packageGroup);
    const auto head = std::ranges::min_element(packages, {}, &Info::GetLevel);
    return head == packages.end() ? nullptr : *head;
}

std::vector<const Info*> RootObject::GetPackagesByPackageType(PackageType type) const {
    return FindAll([&](const Info& row) { return row.PackType == static_cast<int>(type); });
}

}  // namespace QivData::PackageInfoTable

namespace QivData::RandomBoxInfoTable {

FIELDS(Info, void, BoxID, Grade, Rare, RewardID, Probability, FixCount)

std::vector<const Info*> RootObject::GetItem(int boxID) const {
    return FindAll([&](const Info& row) { return row.BoxID == boxID; });
}

const Info* RootObject::GetRareItem(int boxID) const {
    return FindFirst([&](const Info& row) { return row.BoxID == boxID && row.Rare > 0; });
}

}  // namespace QivData::RandomBoxInfoTable

namespace QivData::ProductInfoTable {

FIELDS(Info, void, ItemCode, ItemName, ItemMainType, ItemSubType, ItemIndex, ThumbNail, Desc, ToolTipDesc)

}  // namespace QivData::ProductInfoTable
