#include "client/items/shop/package_buy_popup.h"

#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/login/service_manager.h"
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

constexpr int kFirstPurchaseOnly = 100938;  // "Each player can buy it once."

// First-purchase packages are only for players who have bought nothing with real money since a certain day.
// Returns that day in the date format of the player's language; today if the table has no day.
std::string FormatStartDay(const QivData::PackageInfoTable::Info& package) {
    constexpr std::size_t kDayLength = 10;  // "yyyy-MM-dd", without the time behind it
    const std::string startDay = package.BuyChekStartday.substr(0, kDayLength);
    return ServiceManager::Instance().localizing.FormatDate(
        startDay.empty() ? Date::LocalNow().Format("yyyy-MM-dd") : startDay);
}

}  // namespace

// Opens the popup. `purchase` runs when the player clicks the buy button.
void PackageBuyPopup::ShowItemPopUp(int offerID, PurchaseHandler purchase) {
    const auto* offer = GameData::getShopInfoTabel()->GetItem(offerID);
    const auto* package = GameData::getPackageInfoTable()->GetPackageInfoByShopID(offerID);
    if (!offer || !package) return;
    currentPackage = package->ID;
    purchaseFunc = std::move(purchase);
    Owner().SetActive(true);
    StopWaiting();
    SetPopup(*offer, *package);
}

// Fills the popup with the package's name, contents and price.
void PackageBuyPopup::ShowPackage(const Shop::Offer& offer, const QivData::PackageInfoTable::Info& package) {
    ItemName->SetStringID(offer.ItemNameID);
    ExplainText->SetStringID(offer.Explain);
    ItemImage->SetTextureInBundle(GameData::FindItem(offer.ItemID())->LobbyIcon);
    ShowContents(package);
    ShowFirstPurchaseTerms(package);
    priceText->text = Shop::PriceText(offer);
    priceIcon->name = Shop::CurrencyIcon(offer.PriceType);
}

// Lists the package's items, one per line.
void PackageBuyPopup::ShowContents(const QivData::PackageInfoTable::Info& package) {
    const auto rewards = PackageReward::FromPackage(package.ID);
    for (std::size_t i = 0; i < packageItemList.size(); ++i) {
        packageItemList[i]->text = i < rewards.size() ? rewards[i].Description() : "";
        packageItemList[i]->Owner().SetActive(!packageItemList[i]->text.empty());
    }
}

// Explains who can buy a first-purchase package. For other packages, the explanation is hidden.
void PackageBuyPopup::ShowFirstPurchaseTerms(const QivData::PackageInfoTable::Info& package) {
    const bool isForFirstPurchase = package.PackType == static_cast<int>(PackageType::FirstBuyPackage);
    firstBuyExplainRoot->SetActive(isForFirstPurchase);
    firstBuyPackageMark->SetActive(isForFirstPurchase);
    firstBuyExplainText->text = Format(UILabelEx::GetString(kFirstPurchaseOnly), FormatStartDay(package));
}

void PackageBuyPopup::OnClickBtn_Buy() {
    LoadingUI->SetActive(true);
    purchaseFunc(currentPackage, {this, &PackageBuyPopup::OnBuyDone});
}

// Shows an error, or refreshes the shop and thanks the player. `result` is 0 for success.
void PackageBuyPopup::OnBuyDone(int result) {
    StopWaiting();
    if (result != 0) return PopupManager::ShowError(text_id::kNotice, Shop::PurchaseErrorTextID(result));
    Shop::CurrentPage().onRefreshViewer();
    PopupManager::ShowReward(text_id::kPurchaseTitle, text_id::kPackageSentByMail,
                             {this, &PackageBuyPopup::HidePopup});
}
