#include "client/items/shop/shop.h"

#include "client/core/etc.h"
#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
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

struct PendingRequests : engine::Object {
    Shop::OnBuyResult bought;
    Shop::OnPeriodExtentionResult extended;
    engine::Handler<> timeKnown, stacksKnown;
    engine::Date serverTime;

    static PendingRequests& Instance() { return engine::ProcessState::Of<PendingRequests>(); }
};

void SendAnalytics(const std::string& event, const InventoryItem& item, const char* what, int number) {
    if (auto* analytics = PlatformDependency::Elements::analytics())
        analytics->SendEventMessage(event, {{"NickName", MyInfo::Instance().NickName},
                                            {"ID", std::to_string(item.ID)},
                                            {what, std::to_string(number)}});
}

}  // namespace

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

Shop::PageCallbacks& Shop::Open() { return engine::ProcessState::Of<PageCallbacks>(); }
engine::Date& Shop::currentServerTime() { return PendingRequests::Instance().serverTime; }

bool Shop::IsMeSelected(const Row& row) {
    bool answer = false;
    Open()._SelectedCheck(row, answer);
    return answer;
}

bool Shop::ServerTimeCheck(const Row& row) {
    bool answer = false;
    Open()._ServerTiemCheck(row, answer);
    return answer;
}

// ---- offers ----

const Shop::Row* Shop::FindRow(int shopItemID) {
    const auto* table = QivData::GameData::getShopInfoTabel();
    return table ? table->GetItem(shopItemID) : nullptr;
}

std::string Shop::PriceText(const Row& row) {
    const std::string price = engine::Format("{0:N0}", row.Price);
    constexpr std::pair<eFixedItem, int> kMoney[] = {{eFixedItem::Price_KR, 100552},
                                                     {eFixedItem::Price_US, 110852}};
    for (const auto& [money, pattern] : kMoney)
        if (row.PriceType == ItemManager::GetFixedItemID(money))
            return engine::Format(UILabelEx::GetString(pattern), price);
    return price;
}

const char* Shop::CurrencyIcon(int priceType) {
    switch (static_cast<eFixedItem>(ItemManager::GetFixedItemIndexByItemID(priceType))) {
        case eFixedItem::Point1:
            return "coin";
        case eFixedItem::Point2:
            return "cash";
        case eFixedItem::RandomboxTicket:
            return "ticket";
        case eFixedItem::Price_KR:
        case eFixedItem::Price_US:
            return "";
        default:
            return "icon_gift";
    }
}

// A package is his as long as he can't have another one. It isn't among his items.
bool Shop::IsOwned(int itemID) {
    using QivData::PackageInfoTable::PackageType;
    const auto* packages = QivData::GameData::getPackageInfoTable();
    const auto* package = packages ? packages->GetPackageInfoByItemID(itemID) : nullptr;
    const auto type = package ? PackageType{package->PackType} : PackageType::None;
    if (type == PackageType::FirstBuyPackage || type == PackageType::GrowUpPackage)  // those are sold once
        return std::ranges::count(MyInfo::Instance().CurrentPackageList, package->PackageGroup) > 0;
    if (package) return GrowUpItemList::FindUnfinishedPackage(package->PackageGroup) != nullptr;
    return QivData::Table::GetCode(itemID) != ItemBase::Kind::fixedItem &&
           ItemManager::Instance().GetItemByID(itemID);
}

namespace {

bool HasOneForGood(int itemID) {
    return std::ranges::any_of(ItemManager::Instance().GetAllItemByID(itemID), [](const auto& item) {
        return item->remainTime == -1 && item->expiredHour == -1;
    });
}

}  // namespace

bool Shop::IsOwnedPermanently(int itemID) {
    const auto* kind = QivData::GameData::ItemOf(itemID);
    const bool isOneOfAKind =
        QivData::Table::GetCode(itemID) == ItemBase::Kind::character || (kind && kind->IsUnique());
    return isOneOfAKind && IsOwned(itemID) && HasOneForGood(itemID);
}

void Shop::RequestBuyPopup(const Row& row) {
    const auto buy = [id = row.ID] { Open().onRequestShowBuyPopup(id); };
    if (!IsOwned(row.GetItemCode)) return buy();
    const bool isListed = ItemManager::Instance().GetItemByID(row.GetItemCode) != nullptr;  // packages aren't
    constexpr int kForAnotherBag = 110865;
    if (!isListed || IsOwnedPermanently(row.GetItemCode))
        Open()._notifiOwned(false, {});
    else if (HasOneForGood(row.GetItemCode))
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kForAnotherBag, {&Open(), buy},
                                      {});
    else
        Open()._notifiOwned(true, {&Open(), buy});
}

int Shop::PurchaseErrorTextID(int result) {
    switch (result) {
        case eRtn_DB_ShopItem_Not_Enough_Gold:
        case eRtn_ShopItem_Not_Enough_Cash:
        case eRtn_ShopItem_Not_Enough_Goods:
            return 656;
        case eRtn_ShopItem_Not_Selling_Time:
        case eRtn_ShopItem_Not_Using:
            return 110840;
        case eRtn_Restricted_Package_By_IncompleteReward:
            return 110841;
        case eRtn_Restricted_Package_By_Purchase_Count:
        case eRtn_Restricted_Package_By_BuyCheckStartDay:
            return 110842;
        case eRtn_MaxCount_Over_Randombox_RewardGoods:
            return text_id::kCrateRewardsFull;
        default:
            return text_id::kPurchaseFailed;
    }
}

Shop::InsufficientFundsText Shop::GetInsufficientFundsText(int priceType) {
    if (priceType == ItemManager::GetFixedItemID(eFixedItem::RandomboxTicket))
        return {UILabelEx::GetString(100984), UILabelEx::GetString(100985)};
    const auto* money = QivData::GameData::ItemOf(priceType);
    const std::string name = money ? UILabelEx::GetString(money->NameStringID) : "";
    return {engine::Format(UILabelEx::GetString(100550), name),
            engine::Format(UILabelEx::GetString(100551), name, name)};
}

void Shop::ShowPaymentFailed(int code) {
    constexpr int kCancelled = -100;
    if (const auto lobby = LobbyScene::instance()) lobby->SetUserEventClose(false);
    if (code == kCancelled)
        PopupManager::ShowError(text_id::kNotice, 100844);
    else if (code != 0)
        PopupManager::ShowError(text_id::kNotice,
                                engine::Format("{0}({1})", UILabelEx::GetString(100843), code));
}

void Shop::RecordPurchase(int shopItemID) {
    const auto* packages = QivData::GameData::getPackageInfoTable();
    if (const auto* package = packages ? packages->GetPackageInfoByShopID(shopItemID) : nullptr)
        MyInfo::Instance().CurrentPackageList.push_back(package->PackageGroup);
}

// ---- requests ----

void Shop::req_buy_item(int shopItemID, OnBuyResult callback) {
    PendingRequests::Instance().bought = std::move(callback);
    REQ_BUY_ITEM request;
    request.ID = shopItemID;
    const auto answered = [shopItemID](const ANS_BUY_ITEM& answer) {
        if (answer.RS == 0) {
            RecordPurchase(shopItemID);
            if (answer.ii.UID != 0) {
                ItemManager::ApplyReceivedItem(answer.ii);
                if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
            }
            MyInfo::Instance().SetFixedItemByIdx(answer.GI, answer.C);
            if (answer.PGI != -1) MyInfo::Instance().SetFixedItemByIdx(answer.PGI, answer.PC);
            SendAnalytics("ItemBuySuccess", answer.ii, "Count", answer.ii.C);
        }
        std::exchange(PendingRequests::Instance().bought, {})(answer.RS);
    };
    Manager::Request<ANS_BUY_ITEM>(eHubType::lobby, request, {&PendingRequests::Instance(), answered}, true);
}

void Shop::req_period_extention(std::int64_t itemUID, int shopItemID, int beforePeriod,
                                OnPeriodExtentionResult callback) {
    PendingRequests::Instance().extended = std::move(callback);
    REQ_ITEM_PERIOD_EXTENTION request;
    request.IUID = itemUID;
    request.SIID = shopItemID;
    const auto answered = [beforePeriod](const ANS_ITEM_PERIOD_EXTENTION& answer) {
        int after = 0;
        if (answer.RS == 0) {
            const auto item = ItemManager::CreateItem(answer.ii);
            MyInfo::Instance().SetFixedItemByIdx(answer.GI, answer.C);
            if (item)
                after = item->isActive ? answer.ii.RemainTime : Utils::Etc::HourToSecond(item->expiredHour);
            SendAnalytics("ItemPeriodSuccess", answer.ii, "RemainTime", answer.ii.RemainTime);
        }
        std::exchange(PendingRequests::Instance().extended, {})(beforePeriod, after, answer.RS);
    };
    Manager::Request<ANS_ITEM_PERIOD_EXTENTION>(eHubType::lobby, request,
                                                {&PendingRequests::Instance(), answered}, true);
}

void Shop::req_server_time(Handler<> callback) {
    PendingRequests::Instance().timeKnown = std::move(callback);
    const auto answered = [](const ANS_SERVER_TIME& answer) {
        const auto time = engine::Date::Parse(answer.dt, "yyyy-MM-dd HH:mm:ss");
        if (answer.RS != 0 || !time) return;
        currentServerTime() = *time;
        std::exchange(PendingRequests::Instance().timeKnown, {})();
    };
    Manager::Request<ANS_SERVER_TIME>(eHubType::lobby, REQ_SERVER_TIME(),
                                      {&PendingRequests::Instance(), answered}, true);
}

void Shop::req_package_reward(int group, int level, const OnGetPackageReward& callback) {
    REQ_PACKAGE_REWARD request;
    request.GID = group;
    request.LV = level;
    const auto answered = [callback](const ANS_PACKAGE_REWARD& answer) {
        MyInfo::Instance().UpdatePackage(answer.PI);  // a refusal, too, says how things stand
        if (answer.RS == 0) callback(answer.PI);
    };
    Manager::Request<ANS_PACKAGE_REWARD>(eHubType::lobby, request, {&PendingRequests::Instance(), answered},
                                         true);
}

void Shop::req_user_shop_info(Handler<> callback) {
    PendingRequests::Instance().stacksKnown = std::move(callback);
    const auto answered = [](const ANS_USER_SHOP_INFO& answer) {
        if (answer.RS == 0) MyInfo::Instance().OnReciveUserRandomBoxStackInfo(answer.RBS);
        PendingRequests::Instance().stacksKnown();
    };
    Manager::Request<ANS_USER_SHOP_INFO>(eHubType::lobby, REQ_USER_SHOP_INFO(),
                                         {&PendingRequests::Instance(), answered}, true);
}
