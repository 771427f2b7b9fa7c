// The page that shows each level that the player has reached: the rank badge before and after, and the
// rewards. Several levels are shown one after the other.
#pragma once

#include <vector>

#include "client/core/ui/rank_ui.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/events/reward_manager.h"
#include "client/items/inventory/inventory_ui_item.h"

// The cell for one of the rewards that the player gets for a new level.
class LevelUpUIItem : public InventoryUiItem {
public:
    HAS_FIELDS(LevelUpUIItem)

    void Show(const QivServerCommon::LobbyProtocol::InventoryItem* item);  // null hides the cell
};

// The cell for a reward in the results of a raid.
class RewardUIItem : public LevelUpUIItem {
public:
    HAS_FIELDS(RewardUIItem)
};

class LevelUpPopupUI : public UiContents {
public:
    engine::Ref<engine::Label> _titleLabel, _beforeRankLabel, _nextRankLabel;
    engine::Ref<RankUI> _beforeRankUI, _nextRankUI;
    std::vector<engine::Ref<LevelUpUIItem>> _itemList;  // three cells
    HAS_FIELDS(LevelUpPopupUI)

    bool Show() override;
    void onClickConfirmButton();

private:
    void OpenRewardPopup(const RewardManager::LevelReward& reward);
    void SetRankData(int reachedLevel) { ShowReachedLevel(reachedLevel); }
    void ShowReachedLevel(int reachedLevel);
    void SetRewardData(const std::vector<QivServerCommon::LobbyProtocol::InventoryItem>& items);
};
