// A cell that shows an offer of the shop. A click previews the item on the lobby's character and opens the
// buy popup.
#pragma once

#include "client/items/inventory/inventory_ui_item.h"
#include "client/items/shop/shop.h"
#include "engine/ui/sprite.h"

class ShopItem : public InventoryUiItem {
public:
    engine::Ref<engine::Label> PriceText;
    engine::Ref<engine::Sprite> PricetypeIcon;
    engine::Ref<UILabelEx> SpecialText;           // ribbon: "New", "Sale" or "Only once"
    engine::Ref<engine::SceneObject> _ownedText;  // visible if the player owns the item
    engine::Ref<engine::SceneObject> Selected;    // frame of the selected cell
    HAS_FIELDS(ShopItem)

    void Show(const Shop::Offer* offer);  // null hides the cell
    void OnSelected(bool isSelected) { ShowSelectionFrame(isSelected); }
    int ItmeID() const { return _itemID; }  // the offer's id in the shop table

private:
    void ShowOffer(const Shop::Offer& offer);
    void SelectOnClick(int offerID);
    void ShowSelectionFrame(bool isVisible) { Selected->SetActive(isVisible); }
    void ShowAmountAndPrice(const Shop::Offer& offer);
    void ShowRibbon(int textID);
    // The player doesn't own the item, so that no remaining time has to be updated.
    bool UpdateUi() override { return false; }

    int _itemID = -1;  // see ItmeID()
};
