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

constexpr int kCash = static_cast<int>(eFixedItem::Point2);

std::string MarketPrice(int shopItemID) {
    const auto* store = Elements::iap();
    return store ? store->GetMarketPrice(shopItemID) : "";
}

void ShowBonus(const Ref<Label>& label, int text, int number) {
    if (!label) return;
    label->text = Format(UILabelEx::GetString(text), Format("{0:N0}", number));
    label->Owner().SetActive(number != 0);
}

}  // namespace

// ---- an amount ----

void ShopProductItem::Init(const Shop::Row* row) {
    co.Stop();
    Owner().SetActive(row != nullptr);
    if (!row) return;
    shopItemInfo = row->ID;
    if (title) title->SetStringID(row->ItemNameID);
    if (uiTextureLoader) uiTextureLoader->SetTextureInBundle(row->ThumbNail);
    getItemCount->text = Format("{0:N0}", row->GetItemCount);
    getItemType->name = Shop::CurrencyIcon(row->GetItemCode);
    ShowBonus(getItemBonusCount, 100538, row->BonusGetItemCount);
    ShowBonus(getItemBonusPer, 100546, row->BonusRate);
    priceType->name = Shop::CurrencyIcon(row->PriceType);
    const std::string market = MarketPrice(row->ID);
    price->text = market.empty() ? Shop::PriceText(*row) : market;
    if (const auto* store = Elements::iap(); store && market == store->priceReady())
        co = RunCoroutine(WaitForMarketPrice());
}

Coroutine ShopProductItem::WaitForMarketPrice() {
    for (;;) {
        co_await Seconds(1);
        const auto* store = Elements::iap();
        if (!store) co_return;
        const std::string market = store->GetMarketPrice(shopItemInfo);
        if (market == store->priceReady()) continue;
        if (!market.empty()) price->text = market;
        co_return;
    }
}

// Gold costs cash; cash costs money, which only a store can take.
void ShopProductItem::OnClick() {
    const auto* row = Shop::FindRow(shopItemInfo);
    if (!row) return;
    if (ItemManager::GetFixedItemIndexByItemID(row->PriceType) == kCash)
        return LobbyScene::instance()->LoadContents_popup(eLoadContents::buygp, std::to_string(row->ID));
    auto* store = Elements::iap();
    if (store && !MarketPrice(row->ID).empty()) {
        const auto* login = Elements::login();
        return store->StartPurchase(!login || !login->IsSignIn(), row->ID,
                                    {this, &ShopProductItem::OnPurchaseSuccess},
                                    {this, &ShopProductItem::OnPurchaseFail});
    }
    constexpr int kNotOpenYet = 107;
    MessageManager::ShowError(kNotOpenYet, 2);
    if (store) store->StoreInit({this, &ShopProductItem::InitStore}, {});  // the next try finds its prices
}

void ShopProductItem::InitStore() {
    if (auto* store = Elements::iap()) store->GetMarketProducts();
    Shop::Open().onRefreshViewer();
}

void ShopProductItem::OnPurchaseSuccess(int amount) {
    const auto* row = Shop::FindRow(shopItemInfo);
    if (row && ItemManager::GetFixedItemIndexByItemID(row->GetItemCode) == kCash)
        MyInfo::Instance().SetFixedItemByIdx(kCash, amount);
    const auto lobby = LobbyScene::instance();
    if (!lobby) return;
    lobby->SetUserEventClose(false);
    lobby->LoadContents_popup(eLoadContents::buygp, BuyGpPopup::kPurchaseSucceeded);
}

void ShopProductItem::OnPurchaseFail(int code) { Shop::ShowPaymentFailed(code); }

// ---- all of them ----

void BillingShopViewer::ShowItems(const Rows& showList) {
    for (std::size_t i = 0; i < _shopProductItems.size(); ++i)
        _shopProductItems[i]->Init(i < showList.size() ? showList[i] : nullptr);
}

void BillingShopViewer::OnApplicationPause(bool paused) {
    auto* store = Elements::iap();
    if (!paused && store && !store->IsConnect()) store->IapConnect({this, &BillingShopViewer::Show});
}

// ---- gold for cash ----

void BuyGpPopup::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;
    const std::string asked = argument.substr(std::min(argument.find(',') + 1, argument.size()));
    if (asked == kPurchaseSucceeded)
        OnBuyGpSuccess(0);
    else if (const auto* row = Shop::FindRow(std::atoi(asked.c_str())))
        ShowOffer(*row);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

void BuyGpPopup::ShowRoot(const Ref<SceneObject>& shown) {
    for (const auto& root : {possibleRoot, impossibleRoot, buySuccessRoot}) root->SetActive(root == shown);
}

void BuyGpPopup::ShowOffer(const Shop::Row& row) {
    shopItemInfo = row.ID;
    shopProductItem->Init(&row);
    const int money =
        ItemManager::Instance().GetFixedItemCountByIdx(ItemManager::GetFixedItemIndexByItemID(row.PriceType));
    const int left = money - row.Price;
    ShowRoot(left < 0 ? impossibleRoot : possibleRoot);
    const auto [title, text] = Shop::GetInsufficientFundsText(row.PriceType);
    impossibleTitle->text = title;
    impossibleDesc->text = text;
    current->text = Format("{0:N0}", money);
    buyPrice->text = Format("{0:N0}", row.Price);
    payTotal->text = Format("{0:N0}", left);
    buyButton->SetEnabled(true);
}

void BuyGpPopup::OnClick_Buy() {
    buyButton->SetEnabled(false);
    Shop::req_buy_item(shopItemInfo, {this, &BuyGpPopup::OnBuyGpSuccess});
}

void BuyGpPopup::OnBuyGpSuccess(int result) {
    ShowRoot(buySuccessRoot);
    shopProductItem->Owner().SetActive(false);
    buyResultDesc->SetStringID(result == 0 ? 100556 : text_id::kPurchaseFailed);
}

void BuyGpPopup::OnClick_Link() {
    OnClick_Close();
    if (const auto* row = Shop::FindRow(shopItemInfo)) Shop::Open().onLinkToBilling(row->PriceType);
}

void BuyGpPopup::OnClick_Close() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
