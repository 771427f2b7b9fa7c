#include "client/items/shop/billing_shop_viewer.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using PlatformDependency::Elements;
using QivData::GameData;

FIELDS(ShopProductItem, void, title, getItemCount, getItemBonusCount, getItemBonusPer, price, getItemType,
       priceType, uiTextureLoader)
FIELDS(BillingShopViewer, ShopViewer, _shopProductItems)
FIELDS(BuyGpPopup, UiContents, shopProductItem, current, buyPrice, payTotal, buyButton, possibleRoot,
       impossibleRoot, buySuccessRoot, impossibleTitle, impossibleDesc, buyResultDesc)
METHODS(ShopProductItem, OnClick)
METHODS(BuyGpPopup, OnClick_Buy, OnClick_Link, OnClick_Close)
REGISTER_COMPONENT(ShopProductItem)
REGISTER_COMPONENT(BillingShopViewer)
REGISTER_COMPONENT(BuyGpPopup)

namespace {

constexpr int kBonusAmount = 100538;   // "+{0}"
constexpr int kBonusPercent = 100546;  // "+{0}%"
constexpr int kThankYou = 100556;      // "Thank you for your purchase."

constexpr int kCashCurrency = static_cast<int>(eFixedItem::Point2);

// The price of an offer as the platform's store displays it. "" if there is no store that sells the offer.
std::string MarketPrice(int shopItemID) {
    const auto* store = Elements::iap();
    return store ? store->GetMarketPrice(shopItemID) : "";
}

// Whether MarketPrice() has returned a placeholder, because the store hasn't loaded its prices yet.
bool IsPriceLoading(const std::string& marketPrice) {
    const auto* store = Elements::iap();
    return store && marketPrice == store->priceReady();
}

// Shows a bonus like "+50", and hides the label if there is none.
void ShowBonus(const Ref<Label>& label, int textID, int bonus) {
    if (!label) return;
    label->text = Format(UILabelEx::GetString(textID), Format("{0:N0}", bonus));
    label->Owner().SetActive(bonus != 0);
}

}  // namespace

// ---- one offer ----

// Shows an offer in this cell. Null hides the cell.
void ShopProductItem::Init(const Shop::Row* row) {
    co.Stop();  // the cell may still wait for the price of its last offer
    Owner().SetActive(row != nullptr);
    if (row) ShowOffer(*row);
}

// Shows how much gold or cash the player gets, the bonus and the price.
void ShopProductItem::ShowOffer(const Shop::Row& row) {
    shopItemInfo = row.ID;  // what a click buys
    const auto& amountLabel = getItemCount;
    const auto &boughtCurrencyIcon = getItemType, &priceCurrencyIcon = priceType;
    if (title) title->SetStringID(row.ItemNameID);
    if (uiTextureLoader) uiTextureLoader->SetTextureInBundle(row.ThumbNail);
    amountLabel->text = Format("{0:N0}", row.GetItemCount);
    boughtCurrencyIcon->name = Shop::CurrencyIcon(row.GetItemCode);
    ShowBonus(getItemBonusCount, kBonusAmount, row.BonusGetItemCount);
    ShowBonus(getItemBonusPer, kBonusPercent, row.BonusRate);
    priceCurrencyIcon->name = Shop::CurrencyIcon(row.PriceType);

    const std::string marketPrice = MarketPrice(row.ID);
    price->text = marketPrice.empty() ? Shop::PriceText(row) : marketPrice;
    if (IsPriceLoading(marketPrice)) co = RunCoroutine(WaitForMarketPrice());
}

// Checks every second whether the platform's store has loaded its prices. Once it has, shows the price of
// this offer and ends.
Coroutine ShopProductItem::WaitForMarketPrice() {
    std::string marketPrice;
    do {
        co_await Seconds(1);
        marketPrice = MarketPrice(shopItemInfo);
    } while (IsPriceLoading(marketPrice));
    if (!marketPrice.empty()) price->text = marketPrice;
}

// Starts the purchase. Gold is paid with cash, after a popup has asked for confirmation. Cash is paid with
// real money, through the platform's store.
void ShopProductItem::OnClick() {
    const auto* row = Shop::FindRow(shopItemInfo);
    if (!row) return;
    const bool isPaidWithCash = ItemManager::GetFixedItemIndexByItemID(row->PriceType) == kCashCurrency;
    if (isPaidWithCash)
        LobbyScene::instance()->LoadContents_popup(eLoadContents::buygp, std::to_string(row->ID));
    else
        BuyWithRealMoney(*row);
}

// Buys the offer in the platform's store. If the store can't sell it yet, the player is told so.
void ShopProductItem::BuyWithRealMoney(const Shop::Row& row) {
    auto* store = Elements::iap();
    const bool isSoldByStore = store && !MarketPrice(row.ID).empty();
    if (isSoldByStore) {
        const auto* login = Elements::login();
        const bool isGuest = !login || !login->IsSignIn();
        store->StartPurchase(isGuest, row.ID, {this, &ShopProductItem::OnPurchaseSuccess},
                             {this, &ShopProductItem::OnPurchaseFail});
        return;
    }
    MessageManager::ShowError(text_id::kNotAvailableYet, MessageManager::kErrorSeconds);
    // Connects to the store again, so that the prices are there when the player tries again.
    if (store) store->StoreInit({this, &ShopProductItem::InitStore}, {});
}

// The platform's store is connected: fetches its products with their prices.
void ShopProductItem::InitStore() {
    if (auto* store = Elements::iap()) store->GetMarketProducts();
    Shop::OpenPage().onRefreshViewer();
}

// Thanks the player for a purchase with real money, and accepts touches again, which the lobby has blocked
// meanwhile. If the player has bought cash, `newCash` is the new balance.
void ShopProductItem::OnPurchaseSuccess(int newCash) {
    const auto* row = Shop::FindRow(shopItemInfo);
    if (row && ItemManager::GetFixedItemIndexByItemID(row->GetItemCode) == kCashCurrency)
        MyInfo::Instance().SetFixedItemByIdx(kCashCurrency, newCash);
    const auto lobby = LobbyScene::instance();
    if (!lobby) return;
    lobby->SetUserEventClose(false);
    lobby->LoadContents_popup(eLoadContents::buygp, BuyGpPopup::kPurchaseSucceeded);
}

void ShopProductItem::OnPurchaseFail(int errorCode) { Shop::ShowPaymentFailed(errorCode); }

// ---- the page of offers ----

void BillingShopViewer::ShowItems(const Rows& showList) {
    for (std::size_t i = 0; i < _shopProductItems.size(); ++i)
        _shopProductItems[i]->Init(i < showList.size() ? showList[i] : nullptr);
}

// Reconnects to the platform's store when the player comes back to the game, and then shows the current
// prices.
void BillingShopViewer::OnApplicationPause(bool isPaused) {
    auto* store = Elements::iap();
    if (!isPaused && store && !store->IsConnect()) store->IapConnect({this, &BillingShopViewer::Show});
}

// ---- popup: gold for cash ----

// The argument is "popup," and then either an offer's id or kPurchaseSucceeded, which shows the thanks for a
// purchase that is already complete.
void BuyGpPopup::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;
    const std::size_t afterComma = std::min(argument.find(',') + 1, argument.size());
    const std::string content = argument.substr(afterComma);
    if (content == kPurchaseSucceeded)
        OnBuyGpSuccess(0);  // shows the thanks
    else if (const auto* row = Shop::FindRow(std::atoi(content.c_str())))
        ShowOffer(*row);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Shows one of the popup's three parts, and hides the others.
void BuyGpPopup::ShowRoot(const Ref<SceneObject>& visibleRoot) {
    for (const auto& root : {possibleRoot, impossibleRoot, buySuccessRoot})
        root->SetActive(root == visibleRoot);
}

// Shows the price and what the player would have left, or says that he can't afford it.
void BuyGpPopup::ShowOffer(const Shop::Row& row) {
    shopItemInfo = row.ID;  // what the buy button buys
    shopProductItem->Init(&row);
    const int balance = ItemManager::Instance().GetBalance(row.PriceType);
    const int balanceAfterwards = balance - row.Price;
    const bool canAfford = balanceAfterwards >= 0;
    const auto &affordableRoot = possibleRoot, &tooExpensiveRoot = impossibleRoot;
    ShowRoot(canAfford ? affordableRoot : tooExpensiveRoot);
    const auto [title, text] = Shop::GetInsufficientFundsText(row.PriceType);
    impossibleTitle->text = title;
    impossibleDesc->text = text;
    const auto &balanceLabel = current, &balanceAfterwardsLabel = payTotal;
    balanceLabel->text = Format("{0:N0}", balance);
    buyPrice->text = Format("{0:N0}", row.Price);
    balanceAfterwardsLabel->text = Format("{0:N0}", balanceAfterwards);
    buyButton->SetEnabled(true);  // the last purchase has disabled it
}

void BuyGpPopup::OnClick_Buy() {
    buyButton->SetEnabled(false);
    Shop::req_buy_item(shopItemInfo, {this, &BuyGpPopup::OnBuyGpSuccess});
}

// Is called after every purchase, also one that has failed. `result` is 0 for success.
void BuyGpPopup::OnBuyGpSuccess(int result) {
    ShowRoot(buySuccessRoot);
    shopProductItem->Owner().SetActive(false);
    buyResultDesc->SetStringID(result == 0 ? kThankYou : text_id::kPurchaseFailed);
}

// Opens the shop's page where the player can get more of the currency that he lacks.
void BuyGpPopup::OnClick_Link() {
    OnClick_Close();
    if (const auto* row = Shop::FindRow(shopItemInfo)) Shop::OpenPage().onLinkToBilling(row->PriceType);
}

void BuyGpPopup::OnClick_Close() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
