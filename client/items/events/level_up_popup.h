// The page of a new level: the badge before and after, and what it brings. One level after the other.
#pragma once

#include <vector>

#include "client/core/ui/rank_ui.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/events/reward_manager.h"
#include "client/items/inventory/inventory_ui_item.h"

// An item that the player gets.
class LevelUpUIItem : public InventoryUiItem {
public:
    HAS_FIELDS(LevelUpUIItem)

    void Show(const QivServerCommon::LobbyProtocol::InventoryItem* item);  // none hides it
};

class RewardUIItem : public LevelUpUIItem {  // the same, where a raid's rewards are shown
public:
    HAS_FIELDS(RewardUIItem)
};

class LevelUpPopupUI : public UiContents {
public:
    engine::Ref<engine::Label> _titleLabel, _beforeRankLabel, _nextRankLabel;
    engine::Ref<RankUI> _beforeRankUI, _nextRankUI;
    std::vector<engine::Ref<LevelUpUIItem>> _itemList;  // three: a single reward stands in the middle
    HAS_FIELDS(LevelUpPopupUI)

    bool Show() override;
    void onClickConfirmButton();

private:
    void OpenRewardPopup(const RewardManager::LevelReward& reward);
    void SetRankData(int nextLevel);
    void SetRewardData(const std::vector<QivServerCommon::LobbyProtocol::InventoryItem>& items);
};
