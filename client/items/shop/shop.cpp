#include "client/items/shop/shop.h"

#include "client/core/etc.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/grow_up_item_list.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/shop_protocol.h"
#include "engine/core/text.h"

using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

constexpr eFixedItem kKoreanWon = eFixedItem::Price_KR, kUsDollar = eFixedItem::Price_US;

constexpr int kNotEnoughMoney = 656;
constexpr int kMissingCurrencyTitle = 100550;  // "Not enough {0}"
constexpr int kMissingCurrencyText = 100551;   // "You do not have enough {0}. Get more?"
constexpr int kPriceInWon = 100552;            // "{0} won"
constexpr int kPriceInDollars = 110852;        // "US$ {0}"
constexpr int kPaymentFailed = 100843;         // "The payment failed. Code "
constexpr int kPaymentCancelled = 100844;
constexpr int kMissingTicketsTitle = 100984;  // "Not enough tickets"
constexpr int kMissingTicketsText = 100985;   // "You need more crate tickets. Get more?"
constexpr int kNotForSale = 110840;
constexpr int kPackageHasRewardsLeft = 110841;  // "Your last one still has rewards to come."
constexpr int kSoldOnlyOnce = 110842;
constexpr int kBuyForAnotherBag = 110865;  // "You have this for good. Buy another one for another bag?"

// The callbacks of requests that the server hasn't answered yet, and the server's time.
struct PendingRequests : engine::Object {
    Shop::OnBuyResult onBuyResult;
    Shop::OnPeriodExtentionResult onExtensionResult;
    engine::Handler<> onServerTime, onShopInfo;
    engine::Date serverTime;

    static PendingRequests& Instance() { return engine::GlobalObjects::Get<PendingRequests>(); }
};

void SendAnalytics(const std::string& event, const InventoryItem& item, const char* valueName, int value) {
    if (auto* analytics = PlatformDependency::Elements::analytics())
        analytics->SendEventMessage(event, {{"NickName", MyInfo::Instance().NickName},
                                            {"ID", std::to_string(item.ItemId())},
                                            {valueName, std::to_string(value)}});
}

}  // namespace

// Removes all callbacks. A shop page calls this when it closes, because cells and popups would otherwise call
// a closed page.
void Shop::PageCallbacks::Clear() {
    onRequestShowBuyPopup = {};
    _SetSelect = {};
    _SelectedCheck = {};
    _ServerTiemCheck = {};
    _ChangeHold = {};
    _notifiOwned = {};
    onLinkToBilling = {};
    onRefreshViewer = {};
}

Shop::PageCallbacks& Shop::CurrentPage() { return engine::GlobalObjects::Get<PageCallbacks>(); }
engine::Date& Shop::currentServerTime() { return PendingRequests::Instance().serverTime; }

bool Shop::IsMeSelected(const Offer& offer) {
    bool isSelected = false;
    CurrentPage()._SelectedCheck(offer, isSelected);
    return isSelected;
}

bool Shop::ServerTimeCheck(const Offer& offer) {
    bool isOnSale = false;
    CurrentPage()._ServerTiemCheck(offer, isOnSale);
    return isOnSale;
}

// ---- offers ----

const Shop::Offer* Shop::FindOffer(int offerID) {
    const auto* table = QivData::GameData::getShopInfoTabel();
    return table ? table->GetItem(offerID) : nullptr;
}

std::vector<const Shop::Offer*> Shop::OffersOfSameItem(const Offer& offer) {
    return QivData::GameData::getShopInfoTabel()->GetSameGroupItems(offer.ItemGroup);
}

std::string Shop::PriceText(const Offer& offer) {
    const std::string price = engine::Format("{0:N0}", offer.Price);
    if (offer.PriceType == ItemManager::GetFixedItemID(kKoreanWon))
        return engine::Format(UILabelEx::GetString(kPriceInWon), price);
    if (offer.PriceType == ItemManager::GetFixedItemID(kUsDollar))
        return engine::Format(UILabelEx::GetString(kPriceInDollars), price);
    return price;
}

// Returns the name of the icon beside a price. Prices in won and dollars have none, because their text
// contains the currency's sign.
const char* Shop::CurrencyIcon(int currencyItemID) {
    switch (ItemManager::CurrencyTypeOf(currencyItemID)) {
        case ItemManager::kGold:
            return "coin";
        case ItemManager::kCash:
            return "cash";
        case eFixedItem::RandomboxTicket:
            return "ticket";
        case kKoreanWon:
        case kUsDollar:
            return "";
        default:
            return "icon_gift";
    }
}

namespace {

// Packages aren't among the player's items. A package counts as owned while the player can't buy it again:
// for ever if it is sold only once, and otherwise as long as it has rewards left.
bool IsPackageOwned(const QivData::PackageInfoTable::Info& package) {
    using QivData::PackageInfoTable::PackageType;
    const auto type = static_cast<PackageType>(package.PackType);
    const bool isSoldOnce = type == PackageType::FirstBuyPackage || type == PackageType::GrowUpPackage;
    if (isSoldOnce)
        return std::ranges::count(MyInfo::Instance().CurrentPackageList, package.PackageGroup) > 0;
    return GrowUpItemList::FindUnfinishedPackage(package.PackageGroup) != nullptr;
}

// Whether the player has at least one item of this kind that never expires.
bool HasPermanentItem(int itemID) {
    return std::ranges::any_of(ItemManager::Instance().GetAllItemByID(itemID),
                               [](const auto& item) { return item->IsPermanent(); });
}

}  // namespace

bool Shop::IsOwned(int itemID) {
    const auto* packages = QivData::GameData::getPackageInfoTable();
    const auto* package = packages ? packages->GetPackageInfoByItemID(itemID) : nullptr;
    if (package) return IsPackageOwned(*package);
    const bool isCounted = QivData::Table::GetCode(itemID) == ItemBase::Kind::fixedItem;
    return !isCounted && ItemManager::Instance().GetItemByID(itemID);
}

// Whether the player owns the item permanently and has no use for another one. That is only so for characters
// and unique items. Of weapons and the like he can use several of the same kind, one in each bag.
bool Shop::IsOwnedPermanently(int itemID) {
    const auto* item = QivData::GameData::FindItem(itemID);
    const bool isCharacter = QivData::Table::GetCode(itemID) == ItemBase::Kind::character;
    const bool isOneEnough = isCharacter || (item && item->IsUnique());
    return isOneEnough && IsOwned(itemID) && HasPermanentItem(itemID);
}

namespace {

// Whether a player who owns the item has any use for another one. Packages can't be bought again.
bool CanBuyAgain(int ownedItemID) {
    // The player owns the item. If it isn't in his inventory, it is a package, because only packages aren't
    // stored there.
    const bool isPackage = !ItemManager::Instance().GetItemByID(ownedItemID);
    return !isPackage && !Shop::IsOwnedPermanently(ownedItemID);
}

// Asks a player who owns the item permanently whether he wants another one, because each bag needs its own.
void OfferForAnotherBag(const engine::Handler<>& openBuyPopup) {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kBuyForAnotherBag, openBuyPopup,
                                  /*cancel=*/{});
}

// Asks a player who has the item for a limited time whether he wants to buy more time.
void OfferLongerUse(const engine::Handler<>& openBuyPopup) {
    Shop::CurrentPage()._notifiOwned(/*canBuyAgain=*/true, openBuyPopup);
}

void ShowAlreadyOwned() { Shop::CurrentPage()._notifiOwned(/*canBuyAgain=*/false, {}); }

}  // namespace

// Opens the popup that sells an item. A player who already owns the item is told so first, and asked whether
// he wants to buy it again if that is of use to him.
void Shop::RequestBuyPopup(const Offer& offer) {
    const Handler<> openBuyPopup{&CurrentPage(),
                                 [offerID = offer.ID] { CurrentPage().onRequestShowBuyPopup(offerID); }};
    const int itemID = offer.ItemID();
    if (!IsOwned(itemID)) return openBuyPopup();
    if (!CanBuyAgain(itemID)) return ShowAlreadyOwned();
    if (HasPermanentItem(itemID))
        OfferForAnotherBag(openBuyPopup);
    else
        OfferLongerUse(openBuyPopup);
}

// Returns the id of the text that tells the player why the server has refused a purchase.
int Shop::PurchaseErrorTextID(int result) {
    switch (result) {
        case eRtn_DB_ShopItem_Not_Enough_Gold:
        case eRtn_ShopItem_Not_Enough_Cash:
        case eRtn_ShopItem_Not_Enough_Goods:
            return kNotEnoughMoney;
        case eRtn_ShopItem_Not_Selling_Time:
        case eRtn_ShopItem_Not_Using:  // the offer is switched off
            return kNotForSale;
        case eRtn_Restricted_Package_By_IncompleteReward:
            return kPackageHasRewardsLeft;
        case eRtn_Restricted_Package_By_Purchase_Count:
        case eRtn_Restricted_Package_By_BuyCheckStartDay:
            return kSoldOnlyOnce;
        case eRtn_MaxCount_Over_Randombox_RewardGoods:
            return text_id::kNoRoomForBoxRewards;
        default:
            return text_id::kPurchaseFailed;
    }
}

Shop::InsufficientFundsText Shop::GetInsufficientFundsText(int currencyItemID) {
    if (currencyItemID == ItemManager::GetFixedItemID(eFixedItem::RandomboxTicket))
        return {UILabelEx::GetString(kMissingTicketsTitle), UILabelEx::GetString(kMissingTicketsText)};
    const auto* currency = QivData::GameData::FindItem(currencyItemID);
    const std::string name = currency ? UILabelEx::GetString(currency->NameStringID) : "";
    return {engine::Format(UILabelEx::GetString(kMissingCurrencyTitle), name),
            engine::Format(UILabelEx::GetString(kMissingCurrencyText), name, name)};
}

// Tells the player why the platform's store hasn't completed a purchase, and unblocks the lobby's input. With
// the code 0, the store gives no reason, and nothing is shown.
void Shop::ShowPaymentFailed(int errorCode) {
    constexpr int kCancelledByPlayer = -100;
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    if (errorCode == kCancelledByPlayer)
        PopupManager::ShowError(text_id::kNotice, kPaymentCancelled);
    else if (errorCode != 0)
        PopupManager::ShowError(text_id::kNotice,
                                engine::Format("{0}({1})", UILabelEx::GetString(kPaymentFailed), errorCode));
}

// Remembers which packages the player has bought, because some are only sold once. Ignores other offers.
void Shop::RecordPurchase(int offerID) {
    const auto* packages = QivData::GameData::getPackageInfoTable();
    if (const auto* package = packages ? packages->GetPackageInfoByShopID(offerID) : nullptr)
        MyInfo::Instance().CurrentPackageList.push_back(package->PackageGroup);
}

bool Shop::StartStorePurchase(const Offer& offer, Handler<int> onSuccess, Handler<int> onFailure) {
    auto* store = PlatformDependency::Elements::iap();
    const bool isSoldByStore = store && !store->GetMarketPrice(offer.ID).empty();
    if (!isSoldByStore) return false;
    const auto* login = PlatformDependency::Elements::login();
    const bool isGuest = !login || !login->IsSignIn();
    store->StartPurchase(isGuest, offer.ID, std::move(onSuccess), std::move(onFailure));
    return true;
}

void Shop::ApplyBoughtCash(const Offer& offer, int newCash) {
    const bool isCash = ItemManager::CurrencyTypeOf(offer.ItemID()) == ItemManager::kCash;
    if (isCash) ItemManager::Instance().SetBalance(ItemManager::kCash, newCash);
}

// ---- requests ----

namespace {

// Sends a request to the lobby's server, and blocks the player's input until the answer arrives. A handler
// has to belong to an object. Shop only has static functions, so the handler belongs to PendingRequests.
template <class Answer, class Request, class OnAnswer>
void SendShopRequest(const Request& request, const OnAnswer& onAnswer) {
    Manager::Request<Answer>(eHubType::lobby, request, {&PendingRequests::Instance(), onAnswer},
                             Manager::kBlockInput);
}

void SetBalance(int currency, int newBalance) {
    ItemManager::Instance().SetBalance(static_cast<eFixedItem>(currency), newBalance);
}

void ReceiveBoughtItem(const InventoryItem& item) {
    ItemManager::ApplyReceivedItem(item);
    ItemUI::MarkNewItemsInLobby();
}

// Reports a purchase to the analytics service. If the player has only bought a currency, `boughtItem` is
// empty, and the item id 0 is reported.
void ReportPurchase(const InventoryItem& boughtItem) {
    SendAnalytics("ItemBuySuccess", boughtItem, "Count", boughtItem.Count());
}

// Updates the player's items and balances after a purchase, which can bring an item, a currency such as gold,
// or both.
void ApplyPurchase(int offerID, const ANS_BUY_ITEM& answer) {
    constexpr int kNoCurrency = -1;
    const InventoryItem& boughtItem = answer.BoughtItem();
    Shop::RecordPurchase(offerID);
    if (boughtItem.Uid() != 0) ReceiveBoughtItem(boughtItem);
    SetBalance(answer.PaidCurrency(), answer.PaidCurrencyBalance());
    if (answer.BoughtCurrency() != kNoCurrency)
        SetBalance(answer.BoughtCurrency(), answer.BoughtCurrencyBalance());
    ReportPurchase(boughtItem);
}

// After the player has bought more time for an item, updates the item and the player's balance. Returns the
// item.
ItemManager::Item ApplyExtension(const ANS_ITEM_PERIOD_EXTENTION& answer) {
    const InventoryItem& extendedItem = answer.ExtendedItem();
    const auto item = ItemManager::CreateItem(extendedItem);  // updates the item if the player has it already
    SetBalance(answer.PaidCurrency(), answer.PaidCurrencyBalance());
    SendAnalytics("ItemPeriodSuccess", extendedItem, "RemainTime", extendedItem.RemainTime);
    return item;
}

// Returns for how many seconds the player can use an item, or ItemBase::kForever. `remainingSeconds` only
// counts for items that he has equipped before. Until then, the whole lifetime is left.
int UsableSeconds(const ItemBase& item, int remainingSeconds) {
    return item.isActive ? remainingSeconds : Utils::Etc::HourToSecond(item.expiredHour);
}

// The server has answered Shop::ExtendUsableTime(): updates the item, and passes the result on to the caller.
// After a double click there are two answers. Only the first one finds the caller's callback.
void OnExtensionAnswer(const ANS_ITEM_PERIOD_EXTENTION& answer, int secondsBefore) {
    const int resultCode = answer.ResultCode(), remainingSeconds = answer.ExtendedItem().RemainTime;
    const auto item = resultCode == 0 ? ApplyExtension(answer) : nullptr;
    const int secondsAfter = item ? UsableSeconds(*item, remainingSeconds) : 0;
    const auto notifyCaller = std::exchange(PendingRequests::Instance().onExtensionResult, {});
    notifyCaller(secondsBefore, secondsAfter, resultCode);
}

}  // namespace

// Buys an item. The callback gets the server's result, which is 0 for success.
void Shop::req_buy_item(int offerID, OnBuyResult callback) {
    PendingRequests::Instance().onBuyResult = std::move(callback);
    REQ_BUY_ITEM request;
    request.SetOfferId(offerID);
    const auto onAnswer = [offerID](const ANS_BUY_ITEM& answer) {
        const int result = answer.ResultCode();
        if (result == 0) ApplyPurchase(offerID, answer);
        std::exchange(PendingRequests::Instance().onBuyResult, {})(result);
    };
    SendShopRequest<ANS_BUY_ITEM>(request, onAnswer);
}

// Buys more time for an item that the player owns. `onDone` receives for how many seconds the item could be
// used before (`secondsBefore`), and for how many it can be used now.
void Shop::ExtendUsableTime(std::int64_t itemUID, int offerID, int secondsBefore,
                            OnPeriodExtentionResult onDone) {
    PendingRequests::Instance().onExtensionResult = std::move(onDone);
    REQ_ITEM_PERIOD_EXTENTION request;
    request.SetItemUid(itemUID);
    request.SetOfferId(offerID);
    const auto onAnswer = [secondsBefore](const ANS_ITEM_PERIOD_EXTENTION& answer) {
        OnExtensionAnswer(answer, secondsBefore);
    };
    SendShopRequest<ANS_ITEM_PERIOD_EXTENTION>(request, onAnswer);
}

// Asks for the server's clock, which decides what is on sale. The callback can read it with
// currentServerTime().
void Shop::req_server_time(Handler<> callback) {
    PendingRequests::Instance().onServerTime = std::move(callback);
    const auto onAnswer = [](const ANS_SERVER_TIME& answer) {
        const int result = answer.ResultCode();
        const auto time = engine::Date::Parse(answer.TimeText(), "yyyy-MM-dd HH:mm:ss");
        if (result != 0 || !time) return;
        currentServerTime() = *time;
        std::exchange(PendingRequests::Instance().onServerTime, {})();
    };
    SendShopRequest<ANS_SERVER_TIME>(REQ_SERVER_TIME(), onAnswer);
}

// Claims a reward of a package that the player has bought. The level package has a reward for each `level`.
// For the monthly package, `level` is kTodaysReward.
void Shop::ClaimPackageReward(int packageGroup, int level, const OnGetPackageReward& onClaimed) {
    REQ_PACKAGE_REWARD request;
    request.SetPackageGroup(packageGroup);
    request.SetLevel(level);
    const auto onAnswer = [onClaimed](const ANS_PACKAGE_REWARD& answer) {
        const int result = answer.ResultCode();
        const PackageInfo& package = answer.Package();
        MyInfo::Instance().UpdatePackage(package);  // a refusal, too, contains the package's current state
        if (result == 0) onClaimed(package);
    };
    SendShopRequest<ANS_PACKAGE_REWARD>(request, onAnswer);
}

// Asks how many random boxes the player has opened since the last rare item. The callback also runs after a
// refusal.
void Shop::req_user_shop_info(Handler<> callback) {
    PendingRequests::Instance().onShopInfo = std::move(callback);
    const auto onAnswer = [](const ANS_USER_SHOP_INFO& answer) {
        const int result = answer.ResultCode();
        if (result == 0) MyInfo::Instance().OnReciveUserRandomBoxStackInfo(answer.OpenedBoxes());
        PendingRequests::Instance().onShopInfo();
    };
    SendShopRequest<ANS_USER_SHOP_INFO>(REQ_USER_SHOP_INFO(), onAnswer);
}
