// The cell that shows one offer of the shop.
#pragma once

#include "client/items/inventory/inventory_ui_item.h"
#include "client/items/shop/shop.h"
#include "engine/ui/sprite.h"

class ShopItem : public InventoryUiItem {
public:
    engine::Ref<engine::Label> PriceText;
    engine::Ref<engine::Sprite> PricetypeIcon;
    engine::Ref<UILabelEx> SpecialText;  // that it is new, cheaper than it was, or for a first purchase
    engine::Ref<engine::SceneObject> _ownedText;  // the player has one already
    engine::Ref<engine::SceneObject> Selected;    // a frame
    HAS_FIELDS(ShopItem)

    void Show(const Shop::Row* row);  // none hides it
    void OnSelected(bool isSelected) { Selected->SetActive(isSelected); }
    int ItmeID() const { return _itemID; }

private:
    bool UpdateUi() override { return false; }  // it isn't the player's: no time runs

    int _itemID = -1;
};
