// The inventory: what the player owns, by kind, the newest first. His bag stands beside it.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/inventory/inventory_ui_item.h"

class PageButtons;

class InventoryUi : public UiContents {
public:
    struct Tab {
        engine::Ref<UIButtonContainer> button;
        engine::Ref<engine::SceneObject> indicator;  // there is something new
        HAS_FIELDS(Tab)
    };
    std::vector<Tab> _tabs;  // by their number
    engine::Ref<UILabelEx> CurrentSelectFilter;
    engine::Ref<engine::SceneObject> filterRoot;  // the list of filters, which drops down
    std::vector<engine::Ref<UIButtonContainer>> _filters;
    engine::Ref<engine::SceneObject> _itemPoolParent;  // holds as many cells as a page has
    engine::Ref<engine::SceneObject> _emptyList;       // shows where there is nothing to list
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(InventoryUi)

    void OnCreated() override;
    bool Show() override;
    void Exit() override;

    void SelectTab(int idx);
    void SelectFilter(int idx);
    void OnClick_OpenFilter();
    void ShowBag();
    void UpdateUiApplyFilter(int pageIndex);

private:
    void OnDestroyed() override;
    void SetUiFilter();
    void SetTabIndicator();
    void UpdateChildItemsUi(const std::vector<std::int64_t>& uids);

    int _selectTabID = -1, _selectFilter = -1;
    std::vector<ItemManager::Item> _lastViewItems;
};
