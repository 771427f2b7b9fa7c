// A cell that shows an item in the lists of the lobby. The cell's ItemUI decides what is shown about the item
// and what a click does. All parts of a cell are optional, so that each list's layout has only the ones that
// it needs.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/model/item_manager.h"
#include "engine/ui/sprite.h"

class InventoryUiItem;

namespace ItemUI {

enum class eItemLocate : int { none, bag, inven, attendance };  // the list that a cell is in

// Marks the lobby's buttons for the shop and the inventory if they have new items.
void MarkNewItemsInLobby();

class Base : public engine::Object {
public:
    virtual void UpdateUi(InventoryUiItem& cell, const ItemBase& item);
    virtual void UpdateUiEquipInfo(InventoryUiItem& cell, std::int64_t uid);
    virtual void OnClick(std::int64_t /*uid*/) {}

    static std::string GetEquipString(std::int64_t uid);  // "Bag 1" or "In use"; "" if it isn't equipped

    // Show an item of the player on the lobby's character.
    static void CharacterViewChangeCharacter(std::int64_t uid);
    static void CharacterViewChangeWeapon(std::int64_t uid);
    static void CharacterViewChangeCostume(std::int64_t uid);

    // Lets the open page redraw the items with these unique ids, and remove items that no longer exist.
    static void RedrawItems(const std::vector<std::int64_t>& changedUIDs) {
        onUpdateChildItems()(changedUIDs);
    }
    static void HideRemovedItems() { RedrawItems({}); }
    static engine::Handler<const std::vector<std::int64_t>&>& onUpdateChildItems();  // set by the open page
};

// An item that the player owns. A click opens the popup with its details.
class EquipItem : public Base {
public:
    void OnClick(std::int64_t uid) override;

private:
    friend void ShowOwnedItem(InventoryUiItem& cell, const ItemManager::Item& item,
                              eItemLocate containingList);

    engine::Ref<InventoryUiItem> uiElement;
};

void ShowOwnedItem(InventoryUiItem& cell, const ItemManager::Item& item, eItemLocate containingList);

// An item that is attached to a mail. A click takes it.
class MailItem : public Base {
public:
    engine::Handler<> _getItem;  // runs when the cell is clicked
    void OnClick(std::int64_t) override { _getItem(); }
};

}  // namespace ItemUI

// The part of a cell that marks premium items, and weapons with additional ammunition.
class InventoryItemPremiumUI : public engine::Component {
public:
    engine::Ref<engine::Sprite> _premiumEffect, _increaseAmmorIcon;
    engine::Ref<engine::Label> _increaseAmmoText;
    HAS_FIELDS(InventoryItemPremiumUI)

    void SetUI(bool isPremium, int additionalAmmo) const;
};

// The part of a cell that shows how many pieces of an item the player has, and how many he needs for the
// whole item.
class InventoryUiItemPiece : public engine::Component {
public:
    engine::Ref<UILabelEx> pieceCountText;
    engine::Ref<engine::SceneObject> quadFillBg;  // visible if the player has enough pieces
    HAS_FIELDS(InventoryUiItemPiece)

    void SetInformation(const ItemBase& piece);
};

class InventoryUiItem : public engine::Component {
public:
    using eItemLocate = ItemUI::eItemLocate;

    engine::Ref<UITextureLoader> uiTextureLoader;
    engine::Ref<UILabelEx> _name, _remainText, countText, _newItemText, _unusedText, _equipValue;
    engine::Ref<engine::SceneObject> _equip;  // visible while the item is equipped
    engine::Ref<InventoryItemPremiumUI> _inventoryItemPremiumUI;
    engine::Ref<InventoryUiItemPiece> _inventoryItemPieceUI;
    HAS_FIELDS(InventoryUiItem)

    // Shows an item of the player. If he has no such item, the cell is hidden and null is returned.
    virtual ItemManager::Item Init(std::int64_t uid, eItemLocate containingList) {
        return ShowItem(uid, containingList);
    }
    // Returns whether the item's time is counting down, so that the cell has to be updated again.
    virtual bool UpdateUi();
    void OnClick();

    void SetItemUi(ItemUI::Base* itemUi) { _itemUi.reset(itemUi); }
    bool HasItemUi() const { return _itemUi != nullptr; }
    void SetIcon(const std::string& iconName);
    std::int64_t UID() const { return _uid; }
    eItemLocate Location() const { return itemlocate; }

protected:
    engine::Owned<ItemUI::Base> _itemUi;

private:
    void OnActivated() override { StartTimeUpdates(); }
    ItemManager::Item ShowItem(std::int64_t uid, eItemLocate containingList);
    ItemUI::Base& GetOrCreateItemUi();
    void StartTimeUpdates();
    engine::Coroutine UpdateEverySecond();
    void ShowAmount(const ItemBase& item);
    bool ShowCurrentState(const ItemBase& item);
    void ShowMarks(bool wasNeverUsed);
    void ShowRemainingTime(const ItemBase& item);

    std::int64_t _uid = -1;  // the item's unique id
    eItemLocate itemlocate = eItemLocate::none;
    engine::CoroutineHandle _coRemainTime;
};
