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

namespace ItemUI {

class ShopItem : public Base {
public:
    explicit ShopItem(::ShopItem& cell) : _uiElement(&cell) {}

    void OnClick(std::int64_t) override {
        const auto* row = _uiElement ? Shop::FindRow(_uiElement->ItmeID()) : nullptr;
        if (!row) return;
        Shop::Open()._SetSelect(*_uiElement);
        const Kind kind = QivData::Table::GetCode(row->GetItemCode);
        if (const auto lobby = LobbyScene::instance()) {
            if (kind == Kind::character) lobby->LobbyCharacterUpdateItem(row->GetItemCode, 0);
            if (kind == Kind::weapon) lobby->LobbyCharacterUpdateItem(0, row->GetItemCode);
            if (kind == Kind::costumeItem) lobby->PreviewCostume(row->GetItemCode);
        }
        Shop::RequestBuyPopup(*row);
    }

private:
    Ref<::ShopItem> _uiElement;
};

}  // namespace ItemUI

namespace {

// The text of its ribbon; 0 for none.
int SpecialOf(const Shop::Row& row) {
    using QivData::PackageInfoTable::PackageType;
    const auto* packages = GameData::getPackageInfoTable();
    const auto* package = packages ? packages->GetPackageInfoByShopID(row.ID) : nullptr;
    if (package && package->PackType == static_cast<int>(PackageType::FirstBuyPackage))
        return Shop::IsOwned(row.GetItemCode) ? 0 : 100928;
    return row.Sale > 0 ? 659 : row.IsNew == 1 ? 641 : 0;
}

}  // namespace

void ShopItem::Show(const Shop::Row* row) {
    Owner().SetActive(row != nullptr);
    if (!row) return;
    _itemID = row->ID;
    if (!HasItemUi()) SetItemUi(new ItemUI::ShopItem(*this));
    _name->SetStringID(row->ItemNameID);
    const int count = row->GetItemCount + row->BonusGetItemCount;
    const bool isHis = Shop::IsOwnedPermanently(row->GetItemCode);  // then there is nothing to sell
    _remainText->SetText(row->CountType == 1 ? Format(UILabelEx::GetString(text_id::kItemCount), count)
                                             : Etc::GetRemainTime(Etc::HourToSecond(isHis ? -1 : row->Hour)));
    PriceText->text = isHis ? "" : Shop::PriceText(*row);
    PricetypeIcon->name = isHis ? "" : Shop::CurrencyIcon(row->PriceType);
    const int special = SpecialOf(*row);
    SpecialText->Owner().SetActive(special != 0);
    if (special != 0) SpecialText->SetStringID(special);
    if (_ownedText) _ownedText->SetActive(Shop::IsOwned(row->GetItemCode));
    OnSelected(Shop::IsMeSelected(*row));
    SetIcon(row->ThumbNail);
}
