#include "client/items/shop/event_package_shop.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/shop_item.h"
#include "client/items/shop/shop_ui.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/hub.h"
#include "client/net/protocol/shop_protocol.h"
#include "client/net/push_handlers.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using PlatformDependency::Elements;
using QivData::GameData;
using QivData::PackageInfoTable::PackageType;
using QivData::ShopItemInfo::ShopCategory;
using QivServerCommon::LobbyProtocol::PackageInfo;

FIELDS(NormalPackageList, void, categoryBtnList, itemGridRoot, _emptyList, _pages)
FIELDS(EventPackageShop, UiContents, packageCategoryBtnList, packageInfoRoot, packageBannerLoader,
       packageNameTxt, packageExplainTxt, packagePriceTxt, packagePriceIcon, packageBuyButton, _ownedText,
       _growUpNews, growUpRewardList, dailyRewardRoot, dailyRewardList, normalPackageRoot, buyPopup)
METHODS(NormalPackageList, SetCategory)
METHODS(EventPackageShop, SetPackageCategory, OnClickUiBtn_BuyPackage)
REGISTER_COMPONENT(NormalPackageList)
REGISTER_COMPONENT(EventPackageShop)

namespace {

const QivData::PackageInfoTable::RootObject& Packages() { return *GameData::getPackageInfoTable(); }

int CategoryOf(const Shop::Row& row) {
    static constexpr ShopCategory kCategories[] = {ShopCategory::Character_Package,
                                                   ShopCategory::Weapon_Package, ShopCategory::ETC_Package};
    const auto found = std::ranges::find(kCategories, static_cast<ShopCategory>(row.Category1));
    return found == std::end(kCategories) ? NormalPackageList::All
                                          : static_cast<int>(found - kCategories) + 1;
}

// Some are only for who hasn't paid since they came.
bool CameTooLate(const QivData::PackageInfoTable::Info& package) {
    if (package.PackType != static_cast<int>(PackageType::FirstBuyPackage)) return false;
    const auto start = QivData::ParseDateTime(package.BuyChekStartday);
    return start && MyInfo::Instance().LastPayDate > *start;
}

// Everybody has gold: only what else it brings counts.
bool CheckExistItem(int packageGroup) {
    for (const auto* row : Packages().GetPackagesByPackageGroup(packageGroup))
        for (const PackageReward& reward : PackageReward::FromPackage(row->ID))
            if (ItemManager::GetFixedItemIndexByItemID(reward.id) < 0 &&
                ItemManager::Instance().GetItemByID(reward.id))
                return true;
    return false;
}

}  // namespace

// ---- the list ----

void NormalPackageList::InitNormalPackageList() {
    _pages->onPage = {this, &NormalPackageList::ChangePage};
    Shop::req_server_time({this, &NormalPackageList::SetPackages});
}

void NormalPackageList::SetPackages() {
    normalPackageList.clear();
    for (const PackageType type : {PackageType::FirstBuyPackage, PackageType::NormalPackage})
        for (const auto* package : Packages().GetPackagesByPackageType(type)) {
            const auto* row = Packages().GetPackageShopInfo(package->ID);
            if (row && row->Use && Shop::ServerTimeCheck(*row) && CategoryOf(*row) != All &&
                !CameTooLate(*package) && !Shop::IsOwned(row->GetItemCode))
                normalPackageList.push_back(row->ID);
        }
    SetCategory(currentCategory);
}

void NormalPackageList::SetCategory(int category) {
    for (std::size_t i = 0; i < categoryBtnList.size(); ++i)
        categoryBtnList[i]->SetSelect(i == static_cast<std::size_t>(category));
    _shown.clear();
    for (const int id : normalPackageList)
        if (category == All || CategoryOf(*GameData::getShopInfoTabel()->GetItem(id)) == category)
            _shown.push_back(id);
    itemGridRoot->SetActive(!_shown.empty());
    _pages->Owner().SetActive(!_shown.empty());
    _emptyList->SetActive(_shown.empty());
    if (_shown.empty()) return;  // the next visit begins with one that has some
    currentCategory = category;
    ChangePage(0);
}

void NormalPackageList::ChangePage(int page) {
    const auto cells = itemGridRoot->FindAllInDescendants<ShopItem>();
    const int perPage = static_cast<int>(cells.size());
    _pages->Show(page, PageButtons::PageCountFor(static_cast<int>(_shown.size()), perPage));
    auto next = static_cast<std::size_t>(page * perPage);
    for (const auto& cell : cells) {
        const auto* row =
            next < _shown.size() ? GameData::getShopInfoTabel()->GetItem(_shown[next]) : nullptr;
        cell->Show(row);
        if (row) {
            const auto* package = Packages().GetPackageInfoByShopID(row->ID);
            cell->_remainText->SetText(
                Format(UILabelEx::GetString(110828), PackageReward::FromPackage(package->ID).size()));
        }
        ++next;
    }
}

// ---- coming and going ----

void EventPackageShop::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    Shop::PageCallbacks& hooks = Shop::Open();
    hooks.onRequestShowBuyPopup = {this, &EventPackageShop::BuyPackage};
    hooks._ServerTiemCheck = {this, [](const Shop::Row& row, bool& is) { is = ShopUi::IsOnSale(row); }};
    hooks._notifiOwned = {&EventPackageShop::ShowNotifyOwnedItemPopup};
    hooks.onRefreshViewer = {this, &EventPackageShop::Refresh};
    growUpRewardList->growUpRewardCompleteCallback = {this, &EventPackageShop::Refresh};
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

bool EventPackageShop::Show() {
    const bool begins = UiContents::Show();
    buyPopup->HidePopup();
    SetPackageCategory(currentPage);
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    return begins;
}

void EventPackageShop::Exit() {
    UiContents::Exit();
    Shop::Open().Clear();
}

// ---- pages ----

void EventPackageShop::SetPackageCategory(int page) {
    if (page < Normal_Package || page > Monthly_Package) return;
    currentPage = page;
    for (std::size_t i = 0; i < packageCategoryBtnList.size(); ++i)
        packageCategoryBtnList[i]->SetSelect(i == static_cast<std::size_t>(page));
    normalPackageRoot->Owner().SetActive(page == Normal_Package);
    packageInfoRoot->SetActive(page != Normal_Package);
    growUpRewardList->Owner().SetActive(page == GrowUp_Package);
    dailyRewardRoot->SetActive(page == Monthly_Package);
    Refresh();
}

void EventPackageShop::Refresh() {
    if (_growUpNews) _growUpNews->SetActive(GrowUpItemList::HasUnclaimedReward());
    if (currentPage == Normal_Package) return normalPackageRoot->InitNormalPackageList();
    const bool grows = currentPage == GrowUp_Package;
    const auto packages =
        Packages().GetPackagesByPackageType(grows ? PackageType::GrowUpPackage : PackageType::MonthlyPackage);
    currentPackage = packages.empty() ? -1 : packages.front()->ID;
    if (packages.empty()) return;
    SetEventPackageInfo(*packages.front());
    if (grows)
        growUpRewardList->InitPackageItems(packages.front()->PackageGroup);
    else
        GrowUpItem::Show(dailyRewardList, PackageReward::FromPackage(currentPackage), false);
}

void EventPackageShop::SetEventPackageInfo(const QivData::PackageInfoTable::Info& package) {
    const auto* row = Packages().GetPackageShopInfo(package.ID);
    if (!row) return;
    const bool isOwned = Shop::IsOwned(row->GetItemCode);
    packageBannerLoader->SetTextureInBundle(row->ThumbNail);
    packageNameTxt->SetStringID(row->ItemNameID);
    packageExplainTxt->SetStringID(row->Explain);
    packagePriceTxt->text = isOwned ? "" : Shop::PriceText(*row);
    packagePriceIcon->name = isOwned ? "" : Shop::CurrencyIcon(row->PriceType);
    packageBuyButton->SetEnabled(!isOwned);
    _ownedText->SetActive(isOwned);
}

// ---- buying ----

void EventPackageShop::OnClickUiBtn_BuyPackage() {
    const auto* package = Packages().GetItem(currentPackage);
    const auto* row = Packages().GetPackageShopInfo(currentPackage);
    if (!package || !row) return;
    buyDoneAction = {};
    const Handler<> buy{this, &EventPackageShop::StartPurchase};
    if (CheckExistItem(package->PackageGroup)) return ShowNotifyOwnedItemPopup(true, buy);
    constexpr int kBuyFor = 110849;
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice,
                                  Format(UILabelEx::GetString(kBuyFor), UILabelEx::GetString(row->ItemNameID),
                                         ItemManager::FormatItemCount(row->PriceType, row->Price)),
                                  buy, {});
}

void EventPackageShop::BuyPackage(int shopItemID) {
    const auto* package = Packages().GetPackageInfoByShopID(shopItemID);
    if (!package || package->PackageGroup == -1) return;
    const auto open = [this, shopItemID] {
        buyPopup->ShowItemPopUp(shopItemID, {this, &EventPackageShop::BuyFromPopup});
    };
    if (CheckExistItem(package->PackageGroup))
        ShowNotifyOwnedItemPopup(true, {this, open});
    else
        open();
}

void EventPackageShop::BuyFromPopup(int package, const Shop::OnBuyResult& action) {
    currentPackage = package;
    buyDoneAction = action;
    StartPurchase();
}

void EventPackageShop::StartPurchase() {
    const auto* row = Packages().GetPackageShopInfo(currentPackage);
    if (!row) return buyPopup->StopWaiting();
    for (const eFixedItem money : {eFixedItem::Price_KR, eFixedItem::Price_US})
        if (row->PriceType == ItemManager::GetFixedItemID(money)) return BuyWithRealMoney(*row);
    Shop::req_buy_item(row->ID, {this, &EventPackageShop::OnBuyDone});
}

void EventPackageShop::BuyWithRealMoney(const Shop::Row& row) {
    auto* store = Elements::iap();
    if (store && !store->GetMarketPrice(row.ID).empty()) {
        const auto* login = Elements::login();
        return store->StartPurchase(!login || !login->IsSignIn(), row.ID,
                                    {this, &EventPackageShop::OnPurchaseSuccess},
                                    {this, &EventPackageShop::OnPurchaseFail});
    }
    constexpr int kNotOpenYet = 107;
    buyPopup->StopWaiting();
    MessageManager::ShowError(kNotOpenYet, 2);
    // The player can try again once it knows its prices.
    if (store) store->StoreInit({this, &EventPackageShop::InitStore}, {});
}

void EventPackageShop::InitStore() {
    if (auto* store = Elements::iap()) store->GetMarketProducts();
}

void EventPackageShop::OnBuyDone(int result) {
    const auto popup = std::exchange(buyDoneAction, {});
    if (popup.Alive()) return popup(result);
    if (result != 0) return PopupManager::ShowError(text_id::kNotice, Shop::PurchaseErrorTextID(result));
    Refresh();
    PopupManager::ShowReward(text_id::kPurchaseTitle, text_id::kPackageArrivesLater);
}

void EventPackageShop::OnPurchaseSuccess(int cash) {
    const auto* row = Packages().GetPackageShopInfo(currentPackage);
    constexpr int kCash = static_cast<int>(eFixedItem::Point2);
    if (row) Shop::RecordPurchase(row->ID);
    if (row && ItemManager::GetFixedItemIndexByItemID(row->GetItemCode) == kCash)
        MyInfo::Instance().SetFixedItemByIdx(kCash, cash);
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    OnBuyDone(0);
    Refresh();
}

// The popup stays open: whatever the code, nothing has been bought.
void EventPackageShop::OnPurchaseFail(int code) {
    buyDoneAction = {};
    buyPopup->StopWaiting();
    Shop::ShowPaymentFailed(code);
    Refresh();
}

void EventPackageShop::ShowNotifyOwnedItemPopup(bool canBuy, const Handler<>& yes) {
    PopupManager::ShowCommonPopup(canBuy ? ePopupType::TwoButton : ePopupType::OneButton, text_id::kNotice,
                                  canBuy ? 100922 : text_id::kAlreadyOwned, canBuy ? yes : Handler<>(), {});
}

// ---- every day ----

// The servers know whether today's has been given: their day may be another than here.
void EventPackageShop::Request_MonthlyPackageReward() {
    const auto rewarded = [](const PackageInfo& info) {
        if (!info.LSL.empty())
            PopupManager::ShowReward(text_id::kRewardTitle,
                                     Format(UILabelEx::GetString(100926), info.LSL.back()));
    };
    for (const PackageInfo& open : MyInfo::Instance().incompletePackageList) {
        const auto* head = Packages().GetPackageHeadByPackageGroup(open.GID);
        if (head && head->PackType == static_cast<int>(PackageType::MonthlyPackage))
            Shop::req_package_reward(open.GID, -1, {&MyInfo::Instance(), rewarded});
    }
}

REGISTER_PUSH_HANDLER("SYNC_PACKAGE_REWARD", &EventPackageShop::FUNC_SYNC_PACKAGE_REWARD, lobby)
void EventPackageShop::FUNC_SYNC_PACKAGE_REWARD(HubProxy&, const HubMessage& push) {
    const auto reward = QivSignalR::ReadPush<QivServerCommon::LobbyProtocol::SYNC_PACKAGE_REWARD>(push);
    MyInfo::Instance().UpdatePackage(reward.PI);
    Shop::Open().onRefreshViewer();  // it may come after the answer to the purchase
}
