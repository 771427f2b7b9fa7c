#include "client/items/shop/billing_shop_viewer.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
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

// The price of an offer as the platform's store displays it. "" if there is no store that sells the offer.
std::string MarketPrice(int offerID) {
    const auto* store = Elements::iap();
    return store ? store->GetMarketPrice(offerID) : "";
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
void ShopProductItem::Init(const Shop::Offer* offer) {
    co.Stop();  // the cell may still wait for the price of its last offer
    Owner().SetActive(offer != nullptr);
    if (offer) ShowOffer(*offer);
}

// Shows how much gold or cash the player gets, the bonus and the price.
void ShopProductItem::ShowOffer(const Shop::Offer& offer) {
    shopItemInfo = offer.ID;  // what a click buys
    if (title) title->SetStringID(offer.ItemNameID);
    if (uiTextureLoader) uiTextureLoader->SetTextureInBundle(offer.ThumbNail);
    ShowBoughtAmount(offer);
    ShowPrice(offer);
}

void ShopProductItem::ShowBoughtAmount(const Shop::Offer& offer) {
    const auto& amountLabel = getItemCount;
    const auto& currencyIcon = getItemType;
    const int boughtCurrency = offer.ItemID(), amount = offer.ItemCount();
    amountLabel->text = Format("{0:N0}", amount);
    currencyIcon->name = Shop::CurrencyIcon(boughtCurrency);
    ShowBonus(getItemBonusCount, kBonusAmount, offer.BonusGetItemCount);
    ShowBonus(getItemBonusPer, kBonusPercent, offer.BonusRate);
}

// Shows the price in the platform's store if the store sells this offer, and otherwise that of the shop
// table.
void ShopProductItem::ShowPrice(const Shop::Offer& offer) {
    const auto& currencyIcon = priceType;
    currencyIcon->name = Shop::CurrencyIcon(offer.PriceType);
    const std::string marketPrice = MarketPrice(offer.ID);
    price->text = marketPrice.empty() ? Shop::PriceText(offer) : marketPrice;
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

// Starts the purchase. Gold is bought with cash, the game's second currency, after a popup has asked for
// confirmation. Cash is bought with real money, through the platform's store.
void ShopProductItem::OnClick() {
    const auto* offer = Shop::FindOffer(shopItemInfo);
    if (!offer) return;
    const bool isPaidWithCash = ItemManager::CurrencyTypeOf(offer->PriceType) == ItemManager::kCash;
    if (isPaidWithCash)
        LobbyScene::instance()->LoadContents_popup(eLoadContents::buygp, std::to_string(offer->ID));
    else
        BuyWithRealMoney(*offer);
}

// Buys the offer in the platform's store. If the store can't sell it yet, the player is told so.
void ShopProductItem::BuyWithRealMoney(const Shop::Offer& offer) {
    const bool hasStarted = Shop::StartStorePurchase(offer, {this, &ShopProductItem::OnPurchaseSuccess},
                                                     {this, &ShopProductItem::OnPurchaseFail});
    if (hasStarted) return;
    MessageManager::ShowError(text_id::kNotAvailableYet, MessageManager::kErrorSeconds);
    // Connects to the store again, so that the prices are there when the player tries again.
    if (auto* store = Elements::iap()) store->StoreInit({this, &ShopProductItem::InitStore}, {});
}

// Called when the platform's store is connected.
void ShopProductItem::LoadStorePrices() {
    if (auto* store = Elements::iap()) store->GetMarketProducts();
    Shop::CurrentPage().onRefreshViewer();
}

// Thanks the player for a purchase with real money, and accepts touches again, which the lobby has blocked
// meanwhile. If the player has bought cash, `newCash` is the new balance.
void ShopProductItem::OnPurchaseSuccess(int newCash) {
    const auto* offer = Shop::FindOffer(shopItemInfo);
    if (offer) Shop::ApplyBoughtCash(*offer, newCash);
    const auto lobby = LobbyScene::instance();
    if (!lobby) return;
    lobby->SetUserEventClose(false);
    lobby->LoadContents_popup(eLoadContents::buygp, BuyGpPopup::kPurchaseSucceeded);
}

void ShopProductItem::OnPurchaseFail(int errorCode) { Shop::ShowPaymentFailed(errorCode); }

// ---- the page of offers ----

void BillingShopViewer::ShowItems(const Offers& showList) {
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

// `contentsInfo->argm` is "popup," followed by an offer's id or by kPurchaseSucceeded. Shows that offer, or
// thanks the player for a purchase that is already complete.
void BuyGpPopup::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;
    const std::size_t afterComma = std::min(argument.find(',') + 1, argument.size());
    const std::string content = argument.substr(afterComma);
    if (content == kPurchaseSucceeded)
        OnBuyGpSuccess(0);  // shows the thanks
    else if (const auto* offer = Shop::FindOffer(std::atoi(content.c_str())))
        ShowOffer(*offer);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Shows one of the popup's three parts, and hides the others.
void BuyGpPopup::ShowRoot(const Ref<SceneObject>& visibleRoot) {
    for (const auto& root : {possibleRoot, impossibleRoot, buySuccessRoot})
        root->SetActive(root == visibleRoot);
}

// Shows an offer with its price, and how much money the player would have left. If he can't afford it, the
// popup says so instead.
void BuyGpPopup::ShowOffer(const Shop::Offer& offer) {
    shopItemInfo = offer.ID;  // what the buy button buys
    shopProductItem->Init(&offer);
    const int balance = ItemManager::Instance().GetBalance(offer.PriceType);
    const int balanceAfterwards = balance - offer.Price;
    if (balanceAfterwards < 0) {
        ShowInsufficientFunds(offer.PriceType);
    } else {
        ShowRoot(possibleRoot);
        buyButton->SetEnabled(true);  // the last purchase has disabled it
    }
    buyPrice->text = Format("{0:N0}", offer.Price);
    ShowBalance(balance, balanceAfterwards);
}

// Tells the player that he can't afford the offer.
void BuyGpPopup::ShowInsufficientFunds(int currencyItemID) {
    ShowRoot(impossibleRoot);
    const auto [title, text] = Shop::GetInsufficientFundsText(currencyItemID);
    impossibleTitle->text = title;
    impossibleDesc->text = text;
}

void BuyGpPopup::ShowBalance(int balance, int balanceAfterwards) {
    const auto &balanceLabel = current, &balanceAfterwardsLabel = payTotal;
    balanceLabel->text = Format("{0:N0}", balance);
    balanceAfterwardsLabel->text = Format("{0:N0}", balanceAfterwards);
}

void BuyGpPopup::OnClick_Buy() {
    buyButton->SetEnabled(false);
    Shop::req_buy_item(shopItemInfo, {this, &BuyGpPopup::OnBuyGpSuccess});
}

// Shows whether the purchase has succeeded. `result` is 0 for success.
void BuyGpPopup::OnBuyGpSuccess(int result) {
    ShowRoot(buySuccessRoot);
    shopProductItem->Owner().SetActive(false);
    buyResultDesc->SetStringID(result == 0 ? kThankYou : text_id::kPurchaseFailed);
}

// Opens the shop's page where the player can get more of the currency that he lacks.
void BuyGpPopup::OnClick_Link() {
    OnClick_Close();
    if (const auto* offer = Shop::FindOffer(shopItemInfo))
        Shop::CurrentPage().onLinkToBilling(offer->PriceType);
}

void BuyGpPopup::OnClick_Close() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
