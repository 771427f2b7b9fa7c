// What a new account begins with: a list of gifts, and a button that takes them.
#pragma once

#include <vector>

#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/core/ui_element_pool.h"
#include "client/items/item_base.h"
#include "engine/ui/grid.h"

class FirstLoginUiItem : public engine::Component {
public:
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<engine::Label> _remainDay;
    engine::Ref<UITextureLoader> _texture;
    HAS_FIELDS(FirstLoginUiItem)

    void SetInfo(const ItemBase& item);
};

class LobbyRewardItemListUI : public UiContents {
public:
    engine::Ref<engine::Grid> _itemGrid;  // with one cell at least; the others are its copies
    HAS_FIELDS(LobbyRewardItemListUI)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_OkBtn();

private:
    void OnCreated() override;
    void Add(const engine::Owned<ItemBase>& item);

    UiElementPool<FirstLoginUiItem> _pool;
};
