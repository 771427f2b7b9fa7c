// The cell that shows one item in a list of the lobby. What it shows of it, and what a click does, is up to
// its ItemUI. Layouts leave out the parts that a list doesn't need.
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

enum class eItemLocate : int { none, bag, inven, attendance };  // where a cell stands

class Base : public engine::Object {
public:
    virtual void UpdateUi(InventoryUiItem& cell, const ItemBase& item);
    virtual void UpdateUiEquipInfo(InventoryUiItem& cell, std::int64_t uid);
    virtual void OnClick(std::int64_t /*uid*/) {}

    static std::string GetEquipString(std::int64_t uid);  // where the player has it on, "" if he hasn't

    // The lobby's figure wears or holds it.
    static void CharacterViewChangeCharacter(std::int64_t uid);
    static void CharacterViewChangeWeapon(std::int64_t uid);
    static void CharacterViewChangeCostume(std::int64_t uid);

    // These items have changed: the page that lists them draws them anew.
    static engine::Handler<const std::vector<std::int64_t>&>& onUpdateChildItems();
};

// Something the player owns; a click shows all of it.
class EquipItem : public Base {
public:
    // Without an item it hides.
    static void Show(InventoryUiItem& cell, const ItemManager::Item& item, eItemLocate itemLocate);
    void OnClick(std::int64_t uid) override;

private:
    engine::Ref<InventoryUiItem> uiElement;
};

class MailItem : public Base {  // something to take
public:
    engine::Handler<> _getItem;
    void OnClick(std::int64_t) override { _getItem(); }
};

}  // namespace ItemUI

// Sets a premium item off from the others.
class InventoryItemPremiumUI : public engine::Component {
public:
    engine::Ref<engine::Sprite> _premiumEffect, _increaseAmmorIcon;
    engine::Ref<engine::Label> _increaseAmmoText;
    HAS_FIELDS(InventoryItemPremiumUI)

    void SetUI(bool isVIP, int increaseAmmorCount) const;
};

// How many pieces of a thing there are, and how many it takes.
class InventoryUiItemPiece : public engine::Component {
public:
    engine::Ref<UILabelEx> pieceCountText;
    engine::Ref<engine::SceneObject> quadFillBg;  // there are enough
    HAS_FIELDS(InventoryUiItemPiece)

    void SetInformation(const ItemBase& piece);
};

class InventoryUiItem : public engine::Component {
public:
    using eItemLocate = ItemUI::eItemLocate;

    engine::Ref<UITextureLoader> uiTextureLoader;
    engine::Ref<UILabelEx> _name, _remainText, countText, _newItemText, _unusedText, _equipValue;
    engine::Ref<engine::SceneObject> _equip;  // shown while the player has it on
    engine::Ref<InventoryItemPremiumUI> _inventoryItemPremiumUI;
    engine::Ref<InventoryUiItemPiece> _inventoryItemPieceUI;
    HAS_FIELDS(InventoryUiItem)

    // An item of the player; none hides the cell.
    virtual ItemManager::Item Init(std::int64_t uid, eItemLocate itemLocate);
    virtual bool UpdateUi();  // answers whether the time it shows goes on running
    void OnClick();

    void SetItemUi(ItemUI::Base* itemUi) { _itemUi.reset(itemUi); }
    bool HasItemUi() const { return _itemUi != nullptr; }
    void SetIcon(const std::string& iconName);
    std::int64_t UID() const { return _uid; }
    eItemLocate Location() const { return itemlocate; }

protected:
    engine::Owned<ItemUI::Base> _itemUi;

private:
    void OnActivated() override;
    engine::Coroutine UpdateRemainTime();

    std::int64_t _uid = -1;
    eItemLocate itemlocate = eItemLocate::none;
    engine::CoroutineHandle _coRemainTime;
};
