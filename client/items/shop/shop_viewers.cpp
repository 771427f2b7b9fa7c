#include "client/items/shop/shop_viewers.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/core/ui/page_buttons.h"
#include "client/items/shop/shop_item.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using Utils::Etc;

FIELDS(ShopViewer, void, _pages)
FIELDS(PremiumShopViewer, ShopViewer, _itemNameLabel, _LimitTimeLabel, _buyPriceLabel, _buyPriceIcon,
       _priceRoot, _ownedText, _itemTextureLoader, _buffDescParent, _toolTipUi, _prevBtn, _nextBtn, _buyBtn)
REGISTER_COMPONENT(NormalShopViewer)
REGISTER_COMPONENT(PremiumWeaponShopViewer)
REGISTER_COMPONENT(PremiumCharacterShopViewer)

namespace {
constexpr bool kToPreviousPage = false, kToNextPage = true;
}

// ---- pages ----

int ShopViewer::PageCount() const {
    return PageButtons::PageCountFor(static_cast<int>(_items.size()), ItemsPerPage());
}

void ShopViewer::Show() {
    Owner().SetActive(true);
    _pages->onPage = {this, &ShopViewer::OnPageChange};
    OnPageChange(0);
}

void ShopViewer::HidePageNumbers() {
    constexpr int kPage = 0, kPageCount = 0;
    _pages->Show(kPage, kPageCount);
}

bool ShopViewer::CanMove(bool isNext) const { return isNext ? _page + 1 < PageCount() : _page > 0; }

void ShopViewer::MovePage(bool isNext) {
    if (CanMove(isNext)) OnPageChange(_page + (isNext ? 1 : -1));
}

// Shows the offers of a page, without those that are no longer in the shop table.
void ShopViewer::OnPageChange(int page) {
    _page = page;
    _pages->Show(_page, PageCount());
    Offers offers;
    const auto firstIndex = static_cast<std::size_t>(_page * ItemsPerPage());
    const auto endIndex = std::min(firstIndex + static_cast<std::size_t>(ItemsPerPage()), _items.size());
    for (std::size_t i = firstIndex; i < endIndex; ++i)
        if (const Offer* offer = Shop::FindOffer(_items[i])) offers.push_back(offer);
    ShowItems(offers);
}

// ---- grid ----

int NormalShopViewer::ItemsPerPage() const {
    return static_cast<int>(Owner().FindAllInDescendants<ShopItem>().size());
}

void NormalShopViewer::ShowItems(const Offers& showList) {
    const auto cells = Owner().FindAllInDescendants<ShopItem>();
    for (std::size_t i = 0; i < cells.size(); ++i)
        cells[i]->Show(i < showList.size() ? showList[i] : nullptr);
}

// ---- premium items ----

void PremiumShopViewer::OnCreated() {
    _prevBtn->onClick.Add({this, [this] { MovePage(kToPreviousPage); }});
    _nextBtn->onClick.Add({this, [this] { MovePage(kToNextPage); }});
    _buyBtn->onClick.Add({this, &PremiumShopViewer::OnClickBuyItem});
}

// Premium items have a page each, so that the list has one offer at most.
void PremiumShopViewer::ShowItems(const Offers& showList) {
    if (!showList.empty()) ShowOffer(*showList[0]);
}

// Shows an offer, and previews its item on the lobby's character.
void PremiumShopViewer::ShowOffer(const Offer& offer) {
    _currentShow = offer.ID;  // what the buy button buys
    const int itemID = offer.ItemID();
    _itemNameLabel->SetStringID(offer.ItemNameID);
    _itemTextureLoader->SetTextureInBundle(offer.ThumbNail);
    _ownedText->SetActive(Shop::IsOwned(itemID));
    ShowPriceAndTime(offer);
    BuffDescriptionUI::ShowBuffsOfItem(itemID, _buffDescParent, _toolTipUi);
    _prevBtn->SetEnabled(CanMove(kToPreviousPage));
    _nextBtn->SetEnabled(CanMove(kToNextPage));
    Preview(itemID);
}

// Shows the price and for how long the item can be used. If the player owns the item permanently, the price
// is hidden, because he can't buy it again.
void PremiumShopViewer::ShowPriceAndTime(const Offer& offer) {
    const bool isOwnedPermanently = Shop::IsOwnedPermanently(offer.ItemID());
    const int usableHours = isOwnedPermanently ? ItemBase::kForever : offer.Hour;
    _LimitTimeLabel->SetText(Etc::GetRemainTime(Etc::HourToSecond(usableHours)));
    _buyPriceLabel->text = Shop::PriceText(offer);
    _buyPriceIcon->name = Shop::CurrencyIcon(offer.PriceType);
    _priceRoot->SetActive(!isOwnedPermanently);
    _buyBtn->SetEnabled(!isOwnedPermanently);
}

void PremiumShopViewer::OnClickBuyItem() {
    if (const Offer* offer = Shop::FindOffer(_currentShow)) Shop::RequestBuyPopup(*offer);
}

void PremiumWeaponShopViewer::Preview(int itemID) {
    if (const auto lobby = LobbyScene::instance()) lobby->LobbyCharacterUpdateItem(0, itemID);
}
void PremiumCharacterShopViewer::Preview(int itemID) {
    if (const auto lobby = LobbyScene::instance()) lobby->LobbyCharacterUpdateItem(itemID, 0);
}
