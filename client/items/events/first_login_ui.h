// What a new account begins with, and what those get who signed up before the game came out: pages with
// gifts, and a button that takes them.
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

class FirstLoginUiItem : public engine::Component {
public:
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<engine::Label> _remainDay;
    engine::Ref<UITextureLoader> _texture;
    HAS_FIELDS(FirstLoginUiItem)

    void SetInfo(const ItemBase& item);
};

// Each grid of such a page has one cell at least; the others are its copies.
class GiftPage : public UiContents {
public:
    HAS_FIELDS(GiftPage)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_OkBtn();

protected:
    using InventoryItem = QivServerCommon::LobbyProtocol::InventoryItem;

    virtual void RequestGifts(eLoadContents /*page*/) { RequestDefaultItem(); }
    virtual void Clear() = 0;
    virtual void Add(const ItemBase& item) = 0;

    void RequestDefaultItem();
    void ShowGifts(const std::vector<InventoryItem>& items, const std::vector<int>& counts = {});
};

// Weapons and characters stand apart, and nothing else is shown.
class FirstLoginUi : public GiftPage {
public:
    engine::Ref<engine::Grid> _characterGrid, _weaponGrid;
    HAS_FIELDS(FirstLoginUi)

private:
    void OnCreated() override;
    void Clear() override;
    void Add(const ItemBase& item) override;

    UiElementPool<FirstLoginUiItem> _characters, _weapons;
};

// All of them together, money too.
class LobbyRewardItemListUI : public GiftPage {
public:
    engine::Ref<engine::Grid> _itemGrid;
    HAS_FIELDS(LobbyRewardItemListUI)

private:
    void OnCreated() override;
    void RequestGifts(eLoadContents page) override;
    void RequestPreRegisterItem();
    void Clear() override;
    void Add(const ItemBase& item) override;

    UiElementPool<FirstLoginUiItem> _pool;
};
