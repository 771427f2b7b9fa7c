/*
 * Shows a shop package with its rewards and price, and buys it through a function that the caller
 * hands over. ShowItemPopUp looks up the package by its shop item, keeps the package's own ID and
 * the function, and lets SetPopup fill the labels. A click on buy passes that ID on, with
 * OnBuyDone as the handler for the result.
 */
#include "client/items/package_buy_popup.h"

#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/items/grow_up_item_list.h"
#include "client/items/item_manager.h"
#include "client/login/my_info.h"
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

// "Wasp SMG [7 days]", "3,000 gold", "Box ticket x3"
std::string LineOf(const PackageReward& reward) {
    const auto* item = GameData::getItemInfoTable()->GetItem(reward.id);
    const auto* offer = GameData::getShopInfoTabel()->GetItemByGetItemCode(reward.id);
    // SetPopup hides the label of a reward whose line is empty.
    if (!item || !offer) return "";
    const ItemBase::Kind kind = QivData::Table::GetCode(reward.id);
    const bool isGold = offer->Category1 == static_cast<int>(QivData::ShopItemInfo::ShopCategory::GP);
    // The first match wins: a character shows its name alone, even if its offer is in the gold
    // category, and only fixed items that aren't gold get "x3".
    const char* const pattern = kind == ItemBase::Kind::character   ? "{0}"
                                : isGold                            ? "{1} {0}"
                                : kind == ItemBase::Kind::fixedItem ? "{0} x{1}"
                                                                    : "{0} [{1}]";
    return Format(pattern, UILabelEx::GetString(item->NameStringID), reward.Amount());
}

}  // namespace

void PackageBuyPopup::ShowItemPopUp(int shopItemID, Purchase purchase) {
    const auto* row = GameData::getShopInfoTabel()->GetItem(shopItemID);
    const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(shopItemID);
    // An unknown package leaves the popup as it is, with the last package and purchase function
    // still in place.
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
    // Runs over the labels, not the rewards, to clear what the last package left. With five labels
    // and three rewards, the last two are hidden; rewards beyond the labels aren't shown.
    for (std::size_t i = 0; i < packageItemList.size(); ++i) {
        packageItemList[i]->text = i < rewards.size() ? LineOf(rewards[i]) : "";
        packageItemList[i]->Owner().SetActive(!packageItemList[i]->text.empty());
    }
    const bool isFirst = package.PackType == static_cast<int>(PackageType::FirstBuyPackage);
    firstBuyExplainRoot->SetActive(isFirst);
    firstBuyPackageMark->SetActive(isFirst);
    // Ten characters are the length of "yyyy-MM-dd". An empty start day stays empty here, and
    // today's local date replaces it below.
    const std::string since = package.BuyChekStartday.substr(0, 10);  // the day will do
    firstBuyExplainText->text =
        Format(UILabelEx::GetString(100938), since.empty() ? Date::Local().Show("yyyy-MM-dd") : since);
    priceText->text = Shop::PriceOf(row);
    priceIcon->name = Shop::CoinOf(row.PriceType);
}

void PackageBuyPopup::OnClickBtn_Buy() {
    // Stays on until OnBuyDone ends the wait, whether the purchase succeeds or not.
    LoadingUI->SetActive(true);
    purchaseFunc(currentPackage, {this, &PackageBuyPopup::OnBuyDone});
}

void PackageBuyPopup::OnBuyDone(int result) {
    StopWaiting();
    // Any result but 0 is a failure: the reason is shown, nothing is recorded, and this popup
    // stays open for another try.
    if (result != 0)
        return PopupManager::ShowCommonPopup(ePopupType::OneButton, 620, Shop::ReasonOf(result), {}, {});
    // Records the package's group, not its ID, among the player's packages. The popup closes only
    // through the handler of the message below.
    if (const auto* package = GameData::getPackageInfoTable()->GetItem(currentPackage))
        MyInfo::Instance().CurrentPackageList.push_back(package->PackageGroup);
    PopupManager::ShowCommonPopup(ePopupType::OneButton, 100555, 100923, {this, &PackageBuyPopup::HidePopup},
                                  {});
}
