#include "client/items/shop/shop_item.h"

#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using Kind = ItemBase::Kind;
using Utils::Etc;

FIELDS(ShopItem, InventoryUiItem, PriceText, PricetypeIcon, SpecialText, _ownedText, Selected)
REGISTER_COMPONENT(ShopItem)

namespace {

constexpr int kNewRibbon = 641;          // "New"
constexpr int kSaleRibbon = 659;         // "Sale"
constexpr int kOnlyOnceRibbon = 100928;  // "Only once"

// Shows an item on the lobby's character before the player buys it.
void PreviewItem(int itemID) {
    const auto lobby = LobbyScene::instance();
    if (!lobby) return;
    const Kind kind = QivData::Table::GetCode(itemID);
    if (kind == Kind::character) lobby->LobbyCharacterUpdateItem(itemID, 0);
    if (kind == Kind::weapon) lobby->LobbyCharacterUpdateItem(0, itemID);
    if (kind == Kind::costumeItem) lobby->PreviewCostume(itemID);
}

}  // namespace

namespace ItemUI {

// Decides what a click on a cell of the shop does.
class ShopItem : public Base {
public:
    explicit ShopItem(::ShopItem& cell) : _uiElement(&cell) {}

    void OnClick(std::int64_t) override {
        const auto* offer = _uiElement ? Shop::FindOffer(_uiElement->ItmeID()) : nullptr;
        if (!offer) return;
        Shop::CurrentPage()._SetSelect(*_uiElement);
        PreviewItem(offer->ItemID());
        Shop::RequestBuyPopup(*offer);
    }

private:
    Ref<::ShopItem> _uiElement;
};

}  // namespace ItemUI

namespace {

// The text of the ribbon at the cell's corner, or 0 for none.
int RibbonTextID(const Shop::Offer& offer) {
    using QivData::PackageInfoTable::PackageType;
    const auto* packages = GameData::getPackageInfoTable();
    const auto* package = packages ? packages->GetPackageInfoByShopID(offer.ID) : nullptr;
    const bool isForFirstPurchase =
        package && package->PackType == static_cast<int>(PackageType::FirstBuyPackage);
    if (isForFirstPurchase) return Shop::IsOwned(offer.ItemID()) ? 0 : kOnlyOnceRibbon;
    if (offer.Sale > 0) return kSaleRibbon;
    return offer.IsNew == 1 ? kNewRibbon : 0;
}

// How many items are sold, or for how long the player can use the item.
std::string AmountOrUsableTime(const Shop::Offer& offer, bool isOwnedPermanently) {
    const bool isSoldByCount = offer.CountType == 1;
    if (isSoldByCount) return Format(UILabelEx::GetString(text_id::kItemCount), offer.TotalItemCount());
    const int hours = isOwnedPermanently ? ItemBase::kForever : offer.Hour;
    return Etc::GetRemainTime(Etc::HourToSecond(hours));
}

}  // namespace

void ShopItem::Show(const Shop::Offer* offer) {
    Owner().SetActive(offer != nullptr);
    if (offer) ShowOffer(*offer);
}

// Shows the item that is offered, with its price, and marks it if the player owns it.
void ShopItem::ShowOffer(const Shop::Offer& offer) {
    const int offeredItemID = offer.ItemID();
    SelectOnClick(offer.ID);
    SetIcon(offer.ThumbNail);
    _name->SetStringID(offer.ItemNameID);
    ShowAmountAndPrice(offer);
    ShowRibbon(RibbonTextID(offer));
    if (_ownedText) _ownedText->SetActive(Shop::IsOwned(offeredItemID));
    const bool isSelected = Shop::IsMeSelected(offer);
    ShowSelectionFrame(isSelected);
}

// Sets which offer a click on this cell selects.
void ShopItem::SelectOnClick(int offerID) {
    _itemID = offerID;
    if (!HasItemUi()) SetItemUi(new ItemUI::ShopItem(*this));  // handles the clicks
}

// The price is left out if the player owns the item permanently, because he can't buy it again.
void ShopItem::ShowAmountAndPrice(const Shop::Offer& offer) {
    const auto& amountLabel = _remainText;
    const bool isOwnedPermanently = Shop::IsOwnedPermanently(offer.ItemID());
    amountLabel->SetText(AmountOrUsableTime(offer, isOwnedPermanently));
    PriceText->text = isOwnedPermanently ? "" : Shop::PriceText(offer);
    PricetypeIcon->name = isOwnedPermanently ? "" : Shop::CurrencyIcon(offer.PriceType);
}

// Shows a text on the ribbon at the cell's corner. 0 hides the ribbon.
void ShopItem::ShowRibbon(int textID) {
    const auto& ribbonLabel = SpecialText;
    ribbonLabel->Owner().SetActive(textID != 0);
    if (textID != 0) ribbonLabel->SetStringID(textID);
}
