// Pages that show a gift and a button that claims it: the first items of a new account, and the reward for
// players who registered before the game's release.
#pragma once

#include <vector>

#include "client/core/ui/load_contents.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/core/ui_element_pool.h"
#include "client/items/model/item_base.h"
#include "client/net/protocol/belongings.h"
#include "engine/ui/grid.h"

// The cell that shows one item of a gift.
class FirstLoginUiItem : public engine::Component {
public:
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<engine::Label> _remainDay;  // how long the item can be used, or the amount of money
    engine::Ref<UITextureLoader> _texture;
    HAS_FIELDS(FirstLoginUiItem)

    void SetInfo(const ItemBase& item);
};

// The base class of the pages that show gifts. The layout of each grid needs at least one cell, because
// further cells are copied from it.
class GiftPage : public UiContents {
public:
    HAS_FIELDS(GiftPage)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_OkBtn();

protected:
    using InventoryItem = QivServerCommon::LobbyProtocol::InventoryItem;

    virtual void RequestGifts(eLoadContents /*page*/) { RequestDefaultItem(); }
    virtual void HideCells() = 0;
    virtual void AddCell(const ItemBase& item) = 0;

    void RequestDefaultItem();
    void ShowGifts(const std::vector<InventoryItem>& items, const std::vector<int>& currencyAmounts = {});

private:
    void AddCellIfKnown(const engine::Owned<ItemBase>& item);
};

// Shows the weapons and characters of a new account in separate grids, and leaves out everything else.
class FirstLoginUi : public GiftPage {
public:
    engine::Ref<engine::Grid> _characterGrid, _weaponGrid;
    HAS_FIELDS(FirstLoginUi)

private:
    void OnCreated() override;
    void HideCells() override;
    void AddCell(const ItemBase& item) override;

    UiElementPool<FirstLoginUiItem> _characterCells, _weaponCells;
};

// Shows all items of a gift in one grid, including money.
class LobbyRewardItemListUI : public GiftPage {
public:
    engine::Ref<engine::Grid> _itemGrid;
    HAS_FIELDS(LobbyRewardItemListUI)

private:
    void OnCreated() override;
    void RequestGifts(eLoadContents page) override;
    void RequestPreRegisterItem();
    void HideCells() override;
    void AddCell(const ItemBase& item) override;

    UiElementPool<FirstLoginUiItem> _pool;
};
