// The inventory's page. It lists the player's items by kind, the newest first, with his current bag beside
// them.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/inventory/inventory_ui_item.h"

class PageButtons;

class InventoryUi : public UiContents {
public:
    struct Tab {  // the tab for one kind of items, such as weapons
        engine::Ref<UIButtonContainer> button;
        engine::Ref<engine::SceneObject> indicator;  // visible if the tab lists a new item
        HAS_FIELDS(Tab)
    };
    std::vector<Tab> _tabs;  // in the order of kTabs
    engine::Ref<UILabelEx> CurrentSelectFilter;
    engine::Ref<engine::SceneObject> filterRoot;  // the drop-down list of filters
    std::vector<engine::Ref<UIButtonContainer>> _filters;
    engine::Ref<engine::SceneObject> _itemPoolParent;  // contains the InventoryUiItem cells of a page
    engine::Ref<engine::SceneObject> _emptyList;       // visible if there is nothing to list
    engine::Ref<PageButtons> _pages;
    HAS_FIELDS(InventoryUi)

    void OnCreated() override;
    bool Show() override;
    void Exit() override;

    void SelectTab(int idx);
    void SelectFilter(int idx);
    void OnClick_OpenFilter();
    void ShowBag();
    void UpdateUiApplyFilter(int pageIndex) { ShowPage(pageIndex); }

private:
    void OnDestroyed() override;
    void ShowSelectedFilter();
    void ListItems();
    void ShowPage(int pageIndex);
    ItemManager::Item ListedItemOrNull(std::size_t index) const;
    void SetUiFilter();
    void SetTabIndicator();
    void UpdateChildItemsUi(const std::vector<std::int64_t>& changedUIDs);

    int _selectTabID = -1, _selectFilter = -1;
    std::vector<ItemManager::Item> _lastViewItems;  // what the list contains, on all pages
};
