// Purchases, and the connection between the shop's pages and the cells, viewers and popups on them: these
// call the open page through its PageCallbacks, so that they can be used on several pages.
//
//     Shop::req_buy_item(offer.ID, {this, &ShopBuyPopup::OnBuyDone});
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
    using Offer = QivData::ShopItemInfo::Info;  // a row of the shop table

    // Callbacks by which cells and popups call the open page. The page sets them when it opens and clears
    // them when it closes. While no page is open, calls do nothing.
    struct PageCallbacks : engine::Object {
        Handler<int /*id of the offer*/> onRequestShowBuyPopup;
        Handler<ShopItem&> _SetSelect;                               // selects or deselects the cell
        Handler<const Offer&, bool& /*isSelected*/> _SelectedCheck;  // whether the offer's cell is selected
        Handler<const Offer&, bool& /*isOnSale*/> _ServerTiemCheck;  // whether the offer is on sale now
        Handler<const Offer&> _ChangeHold;                           // selects another price in the buy popup
        // Tells the player that he already owns the item, and asks whether he wants to buy it anyway.
        Handler<bool /*canBuy*/, const Handler<>& /*buyAnyway*/> _notifiOwned;
        // Opens the page where the player gets more of a currency.
        Handler<int /*currencyItemID*/> onLinkToBilling;
        Handler<> onRefreshViewer;  // draws the offers anew

        void Clear();
    };
    static PageCallbacks& CurrentPage();

    // ---- offers ----

    static const Offer* FindOffer(int offerID);  // null if the shop table has no such row
    // All offers of the same item, including `offer`. They differ in the quantity, or in how long the player
    // can use the item.
    static std::vector<const Offer*> OffersOfSameItem(const Offer& offer);
    static std::string PriceText(const Offer& offer);     // with the currency's sign for real money
    static const char* CurrencyIcon(int currencyItemID);  // name of the icon; "" for real money
    static bool IsOwned(int itemID);                      // always false for counted items like gold
    // Whether the player owns the item for ever and has no use for another one.
    static bool IsOwnedPermanently(int itemID);
    static void RequestBuyPopup(const Offer& offer);
    static int PurchaseErrorTextID(int result);  // the text for an error code of the server

    // The title and text of the popup that says that the player doesn't have enough of a currency.
    struct InsufficientFundsText {
        std::string title, text;
    };
    static InsufficientFundsText GetInsufficientFundsText(int currencyItemID);
    static void ShowPaymentFailed(int errorCode);  // the platform's store has reported this error
    static void RecordPurchase(int offerID);       // remembers which packages the player has bought

    // Buys an offer with real money in the platform's store. False if the store can't sell it yet.
    static bool StartStorePurchase(const Offer& offer, Handler<int> onSuccess, Handler<int> onFailure);
    // Stores the player's new balance if he has bought cash. Ignores other offers.
    static void ApplyBoughtCash(const Offer& offer, int newCash);

    static bool IsMeSelected(const Offer& offer);
    static bool ServerTimeCheck(const Offer& offer);  // whether the offer is on sale now

    // ---- requests ----

    // Passed to req_package_reward() instead of a level: claims today's reward of the monthly package.
    static constexpr int kTodaysReward = -1;

    // For req_buy_item(), req_period_extention() (buys more time for an item) and req_server_time(): if the
    // player clicks twice, both requests are sent, but only the second callback runs, and only once.
    using OnBuyResult = Handler<int>;
    using OnPeriodExtentionResult = Handler<int /*seconds before*/, int /*after*/, int /*result*/>;
    using OnGetPackageReward = Handler<const QivServerCommon::LobbyProtocol::PackageInfo&>;
    static void req_buy_item(int offerID, OnBuyResult callback);
    static void req_period_extention(std::int64_t itemUID, int offerID, int secondsBefore,
                                     OnPeriodExtentionResult callback) {
        ExtendUsableTime(itemUID, offerID, secondsBefore, std::move(callback));
    }
    static void req_server_time(Handler<> callback);  // not called if the server refuses
    // `onClaimed` isn't called if the server refuses.
    static void req_package_reward(int packageGroup, int level, const OnGetPackageReward& onClaimed) {
        ClaimPackageReward(packageGroup, level, onClaimed);
    }
    static void req_user_shop_info(Handler<> callback);  // fetches the progress towards rare items in boxes

    static engine::Date& currentServerTime();  // the answer to the last req_server_time

private:
    static void ClaimPackageReward(int packageGroup, int level, const OnGetPackageReward& onClaimed);
    static void ExtendUsableTime(std::int64_t itemUID, int offerID, int secondsBefore,
                                 OnPeriodExtentionResult onDone);
};
