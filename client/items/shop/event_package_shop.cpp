#include "client/items/shop/event_package_shop.h"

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
       _growUpRewardIndicator, growUpRewardList, dailyRewardRoot, dailyRewardList, normalPackageRoot,
       buyPopup)
METHODS(NormalPackageList, SetCategory)
METHODS(EventPackageShop, SetPackageCategory, OnClickUiBtn_BuyPackage)
REGISTER_COMPONENT(NormalPackageList)
REGISTER_COMPONENT(EventPackageShop)

namespace {

constexpr int kItemsInPackage = 110828;     // "{0} items"
constexpr int kBuyQuestion = 110849;        // "Buy {0} for {1}?"
constexpr int kBuyAnywayQuestion = 100922;  // "You already have some of what is in it. Buy it …?"
constexpr int kRewardInMail = 100926;       // "Package reward {0} is in the mail."

const QivData::PackageInfoTable::RootObject& Packages() { return *GameData::getPackageInfoTable(); }

// Null if the package table has no package of this type.
const QivData::PackageInfoTable::Info* FirstPackageOfType(PackageType type) {
    const auto packages = Packages().GetPackagesByPackageType(type);
    return packages.empty() ? nullptr : packages.front();
}

// The category under which the list of normal packages shows this package. `All`: the list doesn't contain
// it.
NormalPackageList::NormalPackageCategory CategoryOf(const Shop::Offer& offer) {
    switch (static_cast<ShopCategory>(offer.Category1)) {
        case ShopCategory::Character_Package:
            return NormalPackageList::Character;
        case ShopCategory::Weapon_Package:
            return NormalPackageList::Weapon;
        case ShopCategory::ETC_Package:
            return NormalPackageList::ETC;
        default:
            return NormalPackageList::All;
    }
}

// First-purchase packages are only for players who haven't paid real money since the package's start date.
bool HasMissedFirstPurchase(const QivData::PackageInfoTable::Info& package) {
    if (package.PackType != static_cast<int>(PackageType::FirstBuyPackage)) return false;
    const auto startDate = QivData::ParseDateTime(package.BuyChekStartday);
    return startDate && MyInfo::Instance().LastPayDate > *startDate;
}

// Whether the player already owns something that the packages of this group contain. Gold and other counted
// items are ignored, because every player has them.
bool CheckExistItem(int packageGroup) {
    for (const auto* package : Packages().GetPackagesByPackageGroup(packageGroup))
        for (const PackageReward& reward : PackageReward::FromPackage(package->ID)) {
            const bool isCounted = ItemManager::IsCountedItem(reward.itemID);
            if (!isCounted && ItemManager::Instance().GetItemByID(reward.itemID)) return true;
        }
    return false;
}

// Whether the player can buy this package now.
bool IsAvailable(const QivData::PackageInfoTable::Info& package, const Shop::Offer& offer) {
    const bool isOnSale = offer.Use && Shop::ServerTimeCheck(offer);
    return isOnSale && CategoryOf(offer) != NormalPackageList::All && !HasMissedFirstPurchase(package) &&
           !Shop::IsOwned(offer.ItemID());
}

bool IsMonthlyPackage(int packageGroup) {
    const auto* package = Packages().GetPackageHeadByPackageGroup(packageGroup);
    return package && package->PackType == static_cast<int>(PackageType::MonthlyPackage);
}

// Tells the player that today's reward of the monthly package is in the mail. The server has sent the days
// whose rewards are claimed. The last day in that list is today.
void ShowClaimedDailyReward(const PackageInfo& package) {
    const std::vector<int>& claimedDays = package.ClaimedLevels();
    if (claimedDays.empty()) return;
    const int today = claimedDays.back();
    PopupManager::ShowReward(text_id::kRewardTitle, Format(UILabelEx::GetString(kRewardInMail), today));
}

// Shows a package with the number of its items. Null hides the cell.
void ShowPackage(ShopItem& cell, const Shop::Offer* offer) {
    cell.Show(offer);
    if (!offer) return;
    const auto* package = Packages().GetPackageInfoByShopID(offer->ID);
    const std::size_t itemCount = PackageReward::FromPackage(package->ID).size();
    cell._remainText->SetText(Format(UILabelEx::GetString(kItemsInPackage), itemCount));
}

}  // namespace

// ---- list of packages ----

void NormalPackageList::InitNormalPackageList() {
    _pages->onPage = {this, &NormalPackageList::ChangePage};
    Shop::req_server_time({this, &NormalPackageList::SetPackages});
}

// Lists the packages that the player can buy now. Those for a player's first purchase come first.
void NormalPackageList::SetPackages() {
    normalPackageList.clear();
    for (const PackageType type : {PackageType::FirstBuyPackage, PackageType::NormalPackage})
        for (const auto* package : Packages().GetPackagesByPackageType(type)) {
            const auto* offer = Packages().GetPackageShopInfo(package->ID);
            if (offer && IsAvailable(*package, *offer)) normalPackageList.push_back(offer->ID);
        }
    SetCategory(currentCategory);
}

// Shows the packages of a category, beginning with the first page.
void NormalPackageList::SetCategory(int category) {
    for (std::size_t i = 0; i < categoryBtnList.size(); ++i)
        categoryBtnList[i]->SetSelect(i == static_cast<std::size_t>(category));
    _packagesOfCategory = PackagesInCategory(category);
    const bool isEmpty = _packagesOfCategory.empty();
    itemGridRoot->SetActive(!isEmpty);
    _pages->Owner().SetActive(!isEmpty);
    _emptyList->SetActive(isEmpty);
    if (isEmpty) return;  // doesn't remember the category, so that the list isn't empty when it opens again
    currentCategory = category;
    ChangePage(0);
}

// Returns the packages of a category, as ids of their offers in the shop table.
std::vector<int> NormalPackageList::PackagesInCategory(int category) const {
    const std::vector<int>& offerIDs = normalPackageList;
    std::vector<int> offersInCategory;
    for (const int offerID : offerIDs)
        if (category == All || CategoryOf(*Shop::FindOffer(offerID)) == category)
            offersInCategory.push_back(offerID);
    return offersInCategory;
}

// Shows a page of the selected category's packages.
void NormalPackageList::ChangePage(int page) {
    const auto cells = itemGridRoot->FindAllInDescendants<ShopItem>();
    const int cellsPerPage = static_cast<int>(cells.size());
    const int packageCount = static_cast<int>(_packagesOfCategory.size());
    _pages->Show(page, PageButtons::PageCountFor(packageCount, cellsPerPage));
    const auto firstPackage = static_cast<std::size_t>(page * cellsPerPage);
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const std::size_t packageIndex = firstPackage + i;
        const bool hasPackage = packageIndex < _packagesOfCategory.size();
        ShowPackage(*cells[i], hasPackage ? Shop::FindOffer(_packagesOfCategory[packageIndex]) : nullptr);
    }
}

// ---- opening and closing ----

// Opens the shop for packages, and sets the callbacks by which cells and popups call the open page. The
// ordinary shop uses the same cells, so they don't know which page they are on.
void EventPackageShop::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    Shop::PageCallbacks& callbacks = Shop::CurrentPage();
    callbacks.onRequestShowBuyPopup = {this, &EventPackageShop::BuyPackage};  // opens the buy popup
    callbacks._ServerTiemCheck = {this, &ShopUi::CheckOnSale};                // is the offer on sale?
    callbacks._notifiOwned = {&EventPackageShop::ShowNotifyOwnedItemPopup};   // asks whether to buy again
    callbacks.onRefreshViewer = {this, &EventPackageShop::Refresh};           // draws the page anew
    growUpRewardList->growUpRewardCompleteCallback = {this, &EventPackageShop::Refresh};
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

bool EventPackageShop::Show() {
    const bool isOpening = UiContents::Show();
    buyPopup->HidePopup();
    SetPackageCategory(currentPage);
    if (const auto lobby = LobbyScene::instance()) lobby->Show3DCharacter_lobbymain();
    return isOpening;
}

void EventPackageShop::Exit() {
    UiContents::Exit();
    Shop::CurrentPage().Clear();
}

// ---- pages ----

// Opens one of the shop's three pages: the list of normal packages, the level package or the monthly package.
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

// Shows the current page anew, with what the player owns now. The first page lists all normal packages. The
// other two show a single package each: the level package or the monthly package.
void EventPackageShop::Refresh() {
    if (_growUpRewardIndicator) _growUpRewardIndicator->SetActive(GrowUpItemList::HasUnclaimedReward());
    if (currentPage == Normal_Package) return normalPackageRoot->InitNormalPackageList();

    const bool isLevelPackage = currentPage == GrowUp_Package;
    const auto* const package =
        FirstPackageOfType(isLevelPackage ? PackageType::GrowUpPackage : PackageType::MonthlyPackage);
    currentPackage = package ? package->ID : -1;
    if (!package) return;
    SetEventPackageInfo(*package);  // shows the name and the price
    ShowRewardsOfPackage(*package);
}

// Shows the rewards of the level package, one level at a time, or what the monthly package gives the player
// every day.
void EventPackageShop::ShowRewardsOfPackage(const QivData::PackageInfoTable::Info& package) {
    const bool isLevelPackage = currentPage == GrowUp_Package;
    if (isLevelPackage) return growUpRewardList->InitPackageItems(package.PackageGroup);
    constexpr bool kAreReceived = false;  // the monthly package's page doesn't show which days were claimed
    GrowUpItem::Show(dailyRewardList, PackageReward::FromPackage(package.ID), kAreReceived);
}

// Shows the name, price and banner of the level or monthly package. If the player owns it, it can't be
// bought.
void EventPackageShop::SetEventPackageInfo(const QivData::PackageInfoTable::Info& package) {
    const auto* offer = Packages().GetPackageShopInfo(package.ID);
    if (!offer) return;
    const bool isOwned = Shop::IsOwned(offer->ItemID());
    packageBannerLoader->SetTextureInBundle(offer->ThumbNail);
    packageNameTxt->SetStringID(offer->ItemNameID);
    packageExplainTxt->SetStringID(offer->Explain);
    packagePriceTxt->text = isOwned ? "" : Shop::PriceText(*offer);
    packagePriceIcon->name = isOwned ? "" : Shop::CurrencyIcon(offer->PriceType);
    packageBuyButton->SetEnabled(!isOwned);
    _ownedText->SetActive(isOwned);
}

// ---- buying ----

// Asks the player to confirm that he wants to buy the level or monthly package. If he already owns
// something that the package contains, the question says so.
void EventPackageShop::OnClickUiBtn_BuyPackage() {
    const auto* package = Packages().GetItem(currentPackage);
    const auto* offer = Packages().GetPackageShopInfo(currentPackage);
    if (!package || !offer) return;
    buyDoneAction = {};  // no popup waits for the result
    const Handler<> buy{this, &EventPackageShop::StartPurchase};
    if (CheckExistItem(package->PackageGroup)) return ShowNotifyOwnedItemPopup(true, buy);
    const std::string name = UILabelEx::GetString(offer->ItemNameID);
    const std::string price = ItemManager::FormatItemCount(offer->PriceType, offer->Price);
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice,
                                  Format(UILabelEx::GetString(kBuyQuestion), name, price), buy, {});
}

// Opens the popup of a normal package. If the player already owns something that the package contains, he is
// first asked whether he wants to buy the package anyway.
void EventPackageShop::BuyPackage(int offerID) {
    const auto* package = Packages().GetPackageInfoByShopID(offerID);
    if (!package || package->PackageGroup == -1) return;
    const auto openPopup = [this, offerID] {
        buyPopup->ShowItemPopUp(offerID, {this, &EventPackageShop::BuyFromPopup});
    };
    if (CheckExistItem(package->PackageGroup))
        ShowNotifyOwnedItemPopup(true, {this, openPopup});
    else
        openPopup();
}

void EventPackageShop::BuyFromPopup(int package, const Shop::OnBuyResult& onResult) {
    currentPackage = package;
    buyDoneAction = onResult;
    StartPurchase();
}

// Buys the current package. Packages whose price is in Price_KR or Price_US cost real money and are sold by
// the platform's store, all others by the game's server.
void EventPackageShop::StartPurchase() {
    const auto* offer = Packages().GetPackageShopInfo(currentPackage);
    if (!offer) return buyPopup->StopWaiting();
    const bool isForRealMoney = offer->PriceType == ItemManager::GetFixedItemID(eFixedItem::Price_KR) ||
                                offer->PriceType == ItemManager::GetFixedItemID(eFixedItem::Price_US);
    if (isForRealMoney)
        BuyWithRealMoney(*offer);
    else
        Shop::req_buy_item(offer->ID, {this, &EventPackageShop::OnBuyDone});
}

// Buys the package in the platform's store. If the store can't sell it yet, the player is told so.
void EventPackageShop::BuyWithRealMoney(const Shop::Offer& offer) {
    const bool hasStarted = Shop::StartStorePurchase(offer, {this, &EventPackageShop::OnPurchaseSuccess},
                                                     {this, &EventPackageShop::OnPurchaseFail});
    if (hasStarted) return;
    buyPopup->StopWaiting();
    MessageManager::ShowError(text_id::kNotAvailableYet, MessageManager::kErrorSeconds);
    // Connects to the store again, so that the prices are there when the player tries again.
    if (auto* store = Elements::iap()) store->StoreInit({this, &EventPackageShop::InitStore}, {});
}

// Called when the platform's store is connected.
void EventPackageShop::LoadStorePrices() {
    if (auto* store = Elements::iap()) store->GetMarketProducts();
}

// Reports the result to the popup that has started the purchase. If no popup has, a message tells the player.
// `result` is 0 for success.
void EventPackageShop::OnBuyDone(int result) {
    const Shop::OnBuyResult notifyPopup = std::exchange(buyDoneAction, {});
    if (notifyPopup.IsValid()) return notifyPopup(result);
    if (result != 0) return PopupManager::ShowError(text_id::kNotice, Shop::PurchaseErrorTextID(result));
    Refresh();
    PopupManager::ShowReward(text_id::kPurchaseTitle, text_id::kPackageArrivesLater);
}

// The package was paid with real money: accepts touches again, which the lobby has blocked meanwhile. If the
// player has bought cash, `newCash` is the new balance.
void EventPackageShop::OnPurchaseSuccess(int newCash) {
    if (const auto* offer = Packages().GetPackageShopInfo(currentPackage)) {
        Shop::RecordPurchase(offer->ID);
        Shop::ApplyBoughtCash(*offer, newCash);
    }
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    OnBuyDone(0);
    Refresh();
}

// The payment has failed. The popup stays open and doesn't get the error code, because a store can report a
// failure with the code 0, which would mean success to the popup.
void EventPackageShop::OnPurchaseFail(int errorCode) {
    buyDoneAction = {};
    buyPopup->StopWaiting();
    Shop::ShowPaymentFailed(errorCode);
    Refresh();
}

// Tells the player that he already owns what he wants to buy. With `canBuy`, he can buy it once more: he is
// asked whether he wants to, and `buyAnyway` runs when he agrees.
void EventPackageShop::ShowNotifyOwnedItemPopup(bool canBuy, const Handler<>& buyAnyway) {
    if (canBuy)
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kBuyAnywayQuestion, buyAnyway,
                                      {});
    else
        PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kNotice, text_id::kAlreadyOwned, {},
                                      {});
}

// ---- daily rewards of the monthly package ----

// Claims today's reward of each monthly package that the player has bought. The server decides whether the
// reward is due, because the server's date can differ from the player's. If no reward is due,
// nothing is shown.
void EventPackageShop::Request_MonthlyPackageReward() {
    const std::vector<PackageInfo>& packagesWithRewardsLeft = MyInfo::Instance().incompletePackageList;
    for (const PackageInfo& package : packagesWithRewardsLeft) {
        const int packageGroup = package.PackageGroup();
        if (IsMonthlyPackage(packageGroup))
            Shop::req_package_reward(packageGroup, Shop::kTodaysReward,
                                     {&MyInfo::Instance(), &ShowClaimedDailyReward});
    }
}

REGISTER_PUSH_HANDLER("SYNC_PACKAGE_REWARD", &EventPackageShop::FUNC_SYNC_PACKAGE_REWARD, lobby)

// The server has given the player a package, or one of its rewards. Stores which rewards the player has
// claimed, so that the page doesn't offer them again.
void EventPackageShop::FUNC_SYNC_PACKAGE_REWARD(HubProxy&, const HubMessage& push) {
    const auto reward = QivSignalR::ReadPush<QivServerCommon::LobbyProtocol::SYNC_PACKAGE_REWARD>(push);
    MyInfo::Instance().UpdatePackage(reward.Package());
    // Refreshes the page again, because this message can arrive after the answer to the purchase.
    Shop::CurrentPage().onRefreshViewer();
}
