// Buying, and what cells, viewers and popups ask of the shop page that is open, without knowing it.
//
//     Shop::req_buy_item(row.ID, {this, &ShopBuyPopup::OnBuyDone});
#pragma once

#include "client/data/tables/shop_tables.h"
#include "engine/core/date.h"
#include "engine/core/signal.h"

namespace QivServerCommon::LobbyProtocol {
struct PackageInfo;
}
class ShopItem;

class Shop {
public:
    template <class... Args>
    using Handler = engine::Handler<Args...>;
    using Row = QivData::ShopItemInfo::Info;

    // What the open page does; a page takes them over when it is entered and clears them when it is left.
    struct PageCallbacks : engine::Object {
        Handler<int /*row*/> onRequestShowBuyPopup;
        Handler<ShopItem&> _SetSelect;
        Handler<const Row&, bool& /*answer*/> _SelectedCheck;
        Handler<const Row&, bool& /*answer*/> _ServerTiemCheck;  // is it on sale now?
        Handler<const Row&> _ChangeHold;                         // another price of what is being bought
        Handler<bool /*can buy again*/, const Handler<>& /*yes*/> _notifiOwned;
        Handler<int /*price type*/> onLinkToBilling;
        Handler<> onRefreshViewer;

        void Clear();
    };
    static PageCallbacks& Open();

    // ---- offers ----

    static const Row* FindRow(int shopItemID);       // none for an unknown one
    static std::string PriceText(const Row& row);    // as players read it
    static const char* CurrencyIcon(int priceType);  // the picture of what is paid with; "" for real money
    static bool IsOwned(int itemID);                 // not what everybody has some of
    static bool IsOwnedPermanently(int itemID);      // and needs no second one
    static void RequestBuyPopup(const Row& row);     // whoever has it already is told so first
    static int PurchaseErrorTextID(int result);      // why it could not be bought: a text
    // What is said to whoever hasn't enough of what he would pay with.
    struct InsufficientFundsText {
        std::string title, text;
    };
    static InsufficientFundsText GetInsufficientFundsText(int priceType);
    static void ShowPaymentFailed(int code);     // as the platform's store says it
    static void RecordPurchase(int shopItemID);  // some packages can be had only once

    static bool IsMeSelected(const Row& row);
    static bool ServerTimeCheck(const Row& row);

    // One callback is kept for each kind of request: a second request takes the first one's answer too.
    using OnBuyResult = Handler<int>;
    using OnPeriodExtentionResult = Handler<int /*seconds before*/, int /*after*/, int /*result*/>;
    using OnGetPackageReward = Handler<const QivServerCommon::LobbyProtocol::PackageInfo&>;
    static void req_buy_item(int shopItemID, OnBuyResult callback);
    static void req_period_extention(std::int64_t itemUID, int shopItemID, int beforePeriod,
                                     OnPeriodExtentionResult callback);
    static void req_server_time(Handler<> callback);  // not called if the server refuses, like the next one
    static void req_package_reward(int group, int level, const OnGetPackageReward& callback);
    static void req_user_shop_info(Handler<> callback);

    static engine::Date& currentServerTime();  // when it was asked for last
};
