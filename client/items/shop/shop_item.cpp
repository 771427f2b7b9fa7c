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

class ShopItem : public Base {
public:
    explicit ShopItem(::ShopItem& cell) : _uiElement(&cell) {}

    void OnClick(std::int64_t) override {
        const auto* row = _uiElement ? Shop::FindRow(_uiElement->ItmeID()) : nullptr;
        if (!row) return;
        Shop::OpenPage()._SetSelect(*_uiElement);
        PreviewItem(row->GetItemCode);
        Shop::RequestBuyPopup(*row);
    }

private:
    Ref<::ShopItem> _uiElement;
};

}  // namespace ItemUI

namespace {

// The text of the ribbon at the cell's corner, or 0 for none.
int RibbonTextID(const Shop::Row& row) {
    using QivData::PackageInfoTable::PackageType;
    const auto* packages = GameData::getPackageInfoTable();
    const auto* package = packages ? packages->GetPackageInfoByShopID(row.ID) : nullptr;
    const bool isForFirstPurchase =
        package && package->PackType == static_cast<int>(PackageType::FirstBuyPackage);
    if (isForFirstPurchase) return Shop::IsOwned(row.GetItemCode) ? 0 : kOnlyOnceRibbon;
    if (row.Sale > 0) return kSaleRibbon;
    return row.IsNew == 1 ? kNewRibbon : 0;
}

// How many items are sold, or for how long the player can use the item.
std::string AmountOrUsableTime(const Shop::Row& row, bool isOwnedPermanently) {
    const bool isSoldByCount = row.CountType == 1;
    if (isSoldByCount)
        return Format(UILabelEx::GetString(text_id::kItemCount), row.GetItemCount + row.BonusGetItemCount);
    const int hours = isOwnedPermanently ? ItemBase::kForever : row.Hour;
    return Etc::GetRemainTime(Etc::HourToSecond(hours));
}

}  // namespace

// Shows an offer of the shop. The price is left out if the player owns the item permanently, because he can't
// buy it again.
void ShopItem::Show(const Shop::Row* row) {
    Owner().SetActive(row != nullptr);
    if (!row) return;
    _itemID = row->ID;  // the offer's id, which a click passes on
    if (!HasItemUi()) SetItemUi(new ItemUI::ShopItem(*this));
    const auto &amountLabel = _remainText, &ribbonLabel = SpecialText;
    _name->SetStringID(row->ItemNameID);
    const bool isOwnedPermanently = Shop::IsOwnedPermanently(row->GetItemCode);
    amountLabel->SetText(AmountOrUsableTime(*row, isOwnedPermanently));
    PriceText->text = isOwnedPermanently ? "" : Shop::PriceText(*row);
    PricetypeIcon->name = isOwnedPermanently ? "" : Shop::CurrencyIcon(row->PriceType);
    const int ribbonTextID = RibbonTextID(*row);
    ribbonLabel->Owner().SetActive(ribbonTextID != 0);
    if (ribbonTextID != 0) ribbonLabel->SetStringID(ribbonTextID);
    if (_ownedText) _ownedText->SetActive(Shop::IsOwned(row->GetItemCode));
    const bool isSelected = Shop::IsMeSelected(*row);
    OnSelected(isSelected);  // shows or hides the frame
    SetIcon(row->ThumbNail);
}
