// Purchases, and the connection between the shop's pages and the cells, viewers and popups on them: these
// call the open page through its PageCallbacks, so that they can be used on several pages.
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
    using Row = QivData::ShopItemInfo::Info;  // an offer: a row of the shop table

    // What the open page does on request. A page sets them when it opens and clears them when it closes;
    // without a page, calls do nothing.
    struct PageCallbacks : engine::Object {
        Handler<int /*id of the row*/> onRequestShowBuyPopup;
        Handler<ShopItem&> _SetSelect;                             // selects or deselects the cell
        Handler<const Row&, bool& /*isSelected*/> _SelectedCheck;  // whether the offer's cell is selected
        Handler<const Row&, bool& /*isOnSale*/> _ServerTiemCheck;  // whether the offer is on sale now
        Handler<const Row&> _ChangeHold;                           // selects another price in the buy popup
        // Tells the player that he already owns the item, and asks whether he wants to buy it anyway.
        Handler<bool /*canBuy*/, const Handler<>& /*buyAnyway*/> _notifiOwned;
        // Opens the page where the player gets more of a currency.
        Handler<int /*price type*/> onLinkToBilling;
        Handler<> onRefreshViewer;  // draws the offers anew

        void Clear();
    };
    static PageCallbacks& OpenPage();

    // ---- offers ----

    static const Row* FindRow(int shopItemID);       // null if the shop table has no such row
    static std::string PriceText(const Row& row);    // with the currency's sign for real money
    static const char* CurrencyIcon(int priceType);  // name of the icon; "" for real money
    static bool IsOwned(int itemID);                 // always false for counted items like gold
    static bool IsOwnedPermanently(int itemID);      // the player has no use for another one
    static void RequestBuyPopup(const Row& row);
    static int PurchaseErrorTextID(int result);  // the text for an error code of the server

    // Tells the player that he doesn't have enough of a currency.
    struct InsufficientFundsText {
        std::string title, text;
    };
    static InsufficientFundsText GetInsufficientFundsText(int priceType);
    static void ShowPaymentFailed(int errorCode);  // the platform's store has reported this error
    static void RecordPurchase(int shopItemID);    // remembers which packages the player has bought

    static bool IsMeSelected(const Row& row);
    static bool ServerTimeCheck(const Row& row);  // whether the offer is on sale now

    // ---- requests ----

    // Passed to req_package_reward() instead of a level: claims today's reward of the monthly package.
    static constexpr int kTodaysReward = -1;

    // For purchases, extensions and the server's time: if the player clicks twice, both requests are sent,
    // but only the second callback is called, and only once.
    using OnBuyResult = Handler<int>;
    using OnPeriodExtentionResult = Handler<int /*seconds before*/, int /*after*/, int /*result*/>;
    using OnGetPackageReward = Handler<const QivServerCommon::LobbyProtocol::PackageInfo&>;
    static void req_buy_item(int shopItemID, OnBuyResult callback);
    static void req_period_extention(std::int64_t itemUID, int shopItemID, int secondsBefore,
                                     OnPeriodExtentionResult callback) {
        ExtendUsableTime(itemUID, shopItemID, secondsBefore, std::move(callback));
    }
    static void req_server_time(Handler<> callback);  // not called if the server refuses
    // The callback isn't called if the server refuses.
    static void req_package_reward(int packageGroup, int level, const OnGetPackageReward& callback);
    static void req_user_shop_info(Handler<> callback);  // fetches the progress towards rare items in boxes

    static engine::Date& currentServerTime();  // the answer to the last req_server_time

private:
    static void ExtendUsableTime(std::int64_t itemUID, int shopItemID, int secondsBefore,
                                 OnPeriodExtentionResult callback);
};
