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

void PackageBuyPopup::ShowItemPopUp(int shopItemID, PurchaseHandler purchase) {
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
    ItemImage->SetTextureInBundle(GameData::ItemOf(row.GetItemCode)->LobbyIcon);
    const auto rewards = PackageReward::FromPackage(package.ID);
    for (std::size_t i = 0; i < packageItemList.size(); ++i) {
        packageItemList[i]->text = i < rewards.size() ? rewards[i].Description() : "";
        packageItemList[i]->Owner().SetActive(!packageItemList[i]->text.empty());
    }
    const bool isFirst = package.PackType == static_cast<int>(PackageType::FirstBuyPackage);
    firstBuyExplainRoot->SetActive(isFirst);
    firstBuyPackageMark->SetActive(isFirst);
    const std::string since = package.BuyChekStartday.substr(0, 10);  // the day will do
    firstBuyExplainText->text = Format(UILabelEx::GetString(100938),
                                       ServiceManager::Instance().localizing.FormatDate(
                                           since.empty() ? Date::LocalNow().Format("yyyy-MM-dd") : since));
    priceText->text = Shop::PriceText(row);
    priceIcon->name = Shop::CurrencyIcon(row.PriceType);
}

void PackageBuyPopup::OnClickBtn_Buy() {
    LoadingUI->SetActive(true);
    purchaseFunc(currentPackage, {this, &PackageBuyPopup::OnBuyDone});
}

void PackageBuyPopup::OnBuyDone(int result) {
    StopWaiting();
    if (result != 0) return PopupManager::ShowError(text_id::kNotice, Shop::PurchaseErrorTextID(result));
    Shop::Open().onRefreshViewer();
    PopupManager::ShowReward(text_id::kPurchaseTitle, text_id::kPackageSentByMail,
                             {this, &PackageBuyPopup::HidePopup});
}
