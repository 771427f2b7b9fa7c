#include "client/items/package_buy_popup.h"

#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/items/grow_up_item_list.h"
#include "client/items/item_manager.h"
#include "client/items/shop_ui.h"
#include "client/login/my_info.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/enum_names.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using QivData::PackageInfoTable::PackageType;

FIELDS(PackageBuyPopup, void, ItemName, ExplainText, ItemImage, LoadingUI, firstBuyExplainRoot,
       firstBuyPackageMark, firstBuyExplainText, priceText, priceIcon, packageItemList)
METHODS(PackageBuyPopup, HidePopup, OnClickBtn_Buy)
REGISTER_COMPONENT(PackageBuyPopup)

namespace {

// Result codes come in blocks, each shorter than this.
constexpr int kBlock = 64;

template <int kFirst>
constexpr auto kNames = []<std::size_t... i>(std::index_sequence<i...>) {
    return std::array{EnumName<static_cast<eReturnType>(kFirst + static_cast<int>(i))>()...};
}(std::make_index_sequence<kBlock>());

template <int... kFirst>
std::string_view NameIn(int code) {
    std::string_view name;
    ((code >= kFirst && code < kFirst + kBlock
          ? void(name = kNames<kFirst>[static_cast<std::size_t>(code - kFirst)])
          : void()),
     ...);
    return name;
}

// "Wasp SMG [7 days]", "3,000 gold", "Box ticket x3"
std::string LineOf(const PackageReward& reward) {
    const auto* item = GameData::getItemInfoTable()->GetItem(reward.id);
    const auto* offer = GameData::getShopInfoTabel()->GetItemByGetItemCode(reward.id);
    if (!item || !offer) return "";
    const ItemBase::Kind kind = QivData::Table::GetCode(reward.id);
    const bool isGold = offer->Category1 == static_cast<int>(QivData::ShopItemInfo::ShopCategory::GP);
    const char* const pattern = kind == ItemBase::Kind::character   ? "{0}"
                                : isGold                            ? "{1} {0}"
                                : kind == ItemBase::Kind::fixedItem ? "{0} x{1}"
                                                                    : "{0} [{1}]";
    return Format(pattern, UILabelEx::GetString(item->NameStringID), reward.Amount());
}

}  // namespace

std::string PackageBuyPopup::PriceOf(const Shop::Row& row) {
    const std::string price = Format("{0:N0}", row.Price);
    const bool isWon = row.PriceType == ItemManager::GetFixedItemID(eFixedItem::Price_KR);
    return isWon ? Format(UILabelEx::GetString(100552), price) : price;
}

void PackageBuyPopup::ShowError(int result) {
    const std::string_view name =
        NameIn<0, 100, 200, 300, 400, 500, 1000, 2000, 2100, 2200, 2300, 2400, 2500, 2600, 2700, 2800, 2900,
               3000, 3100, 3200, 3300, 3400, 3500, 3600, 10000>(result);
    PopupManager::ShowCommonPopup(
        ePopupType::OneButton, "Error",
        Format("Error : {0}", name.empty() ? std::to_string(result) : std::string(name)), {}, {});
}

void PackageBuyPopup::ShowItemPopUp(int shopItemID, Purchase purchase) {
    const auto* row = GameData::getShopInfoTabel()->GetItem(shopItemID);
    const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(shopItemID);
    if (!row || !package) return;
    currentPackage = package->ID;
    purchaseFunc = std::move(purchase);
    Owner().SetActive(true);
    StopWaiting();
    SetPopup(*row, *package);
}

void PackageBuyPopup::SetPopup(const Shop::Row& row, const QivData::PackageInfoTable::Info& package) {
    ItemName->SetStringID(row.ItemNameID);
    ExplainText->SetStringID(row.Explain);
    ItemImage->SetTextureInBundle(GameData::getItemInfoTable()->GetItem(row.GetItemCode)->LobbyIcon);
    const auto rewards = PackageReward::Of(package.ID);
    for (std::size_t i = 0; i < packageItemList.size(); ++i) {
        packageItemList[i]->text = i < rewards.size() ? LineOf(rewards[i]) : "";
        packageItemList[i]->Owner().SetActive(!packageItemList[i]->text.empty());
    }
    const bool isFirst = package.PackType == static_cast<int>(PackageType::FirstBuyPackage);
    firstBuyExplainRoot->SetActive(isFirst);
    firstBuyPackageMark->SetActive(isFirst);
    const std::string since = package.BuyChekStartday.substr(0, 10);  // the day will do
    firstBuyExplainText->text =
        Format(UILabelEx::GetString(100938), since.empty() ? Date::Local().Show("yyyy-MM-dd") : since);
    priceText->text = PriceOf(row);
    priceIcon->name = ShopItem::CoinOf(row.PriceType);
}

void PackageBuyPopup::OnClickBtn_Buy() {
    LoadingUI->SetActive(true);
    purchaseFunc(currentPackage, {this, &PackageBuyPopup::OnBuyDone});
}

void PackageBuyPopup::OnBuyDone(int result) {
    StopWaiting();
    if (result != 0) return ShowError(result);
    if (const auto* package = GameData::getPackageInfoTable()->GetItem(currentPackage))
        MyInfo::Instance().CurrentPackageList.push_back(package->PackageGroup);
    PopupManager::ShowCommonPopup(ePopupType::OneButton, 100555, 100923, {this, &PackageBuyPopup::HidePopup},
                                  {});
}
