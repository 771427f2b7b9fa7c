// The waiting room of a raid: its players, the story of its map, and the rewards.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "client/items/events/level_up_popup.h"
#include "client/lobby/rooms/game_room_users.h"
#include "engine/ui/scroll_bar.h"

namespace QivData::AiZombieRewordInfoTable {
struct Info;
}
namespace QivData::RewardInfoTable {
struct Info;
}

// Returns a text with the player's number of revival coins. If he has none, it names their price in the shop.
std::string FormatRevivalCoins(int count);

class ShopBuyPopup;

// The rewards for one rank in the result of a raid.
class PVERewardPopupSlot : public engine::Component {
public:
    engine::Ref<engine::Label> _titleText;
    engine::Ref<engine::Grid> _itemSlotRoot;
    HAS_FIELDS(PVERewardPopupSlot)

    using Rewards = std::vector<const QivData::RewardInfoTable::Info*>;
    void Show(const std::string& title, const engine::Ref<RewardUIItem>& itemTemplate,
              const Rewards& rewards);
    void Hide() { Owner().SetActive(false); }

private:
    std::vector<engine::Ref<RewardUIItem>> _slots;
};

// Lists the rewards for all ranks.
class PVERewardPopup : public engine::Component {
public:
    engine::Ref<engine::Button> _exitBtn;
    engine::Ref<engine::Grid> _popupSlotRoot;
    engine::Ref<RewardUIItem> _originalItemSlot;
    engine::Ref<PVERewardPopupSlot> _originalPopupSlot;
    engine::Ref<engine::ScrollBar> _scrollBar;
    HAS_FIELDS(PVERewardPopup)

    void Show(const std::vector<const QivData::AiZombieRewordInfoTable::Info*>& rewards);
    void Hide() { Owner().SetActive(false); }

private:
    void OnStart() override;

    std::vector<engine::Ref<PVERewardPopupSlot>> _slots;
};

// The part of a room's page in the lobby that is only shown for raids.
class PVEUserViewer : public GameRoomUserViewerBase {
public:
    engine::Ref<engine::Grid> _userSlotRoot;
    engine::Ref<UILabelEx> _reviveCoinCountText, _storyText;
    engine::Ref<engine::Button> _rewardPopupBtn, _coinBtn;
    engine::Ref<ShopBuyPopup> _buyPopup;
    engine::Ref<engine::ScrollBar> _storyScrollBar;
    engine::Ref<PVERewardPopup> _rewardPopup;
    HAS_FIELDS(PVEUserViewer)

    bool ShowsRaid() const override { return true; }
    void SetupUiElements() override;
    void OnUpdateRoomInfo(const GameRoom::RoomInfo& room) override;
    void OnUpdatePlayerList(const Users& users) override { SetupUserSlot(_userSlots, users); }
    void OnClickRewardPopupBtn();

private:
    void OnActivated() override;
    void SetupStoryText(int mapIndex);
    void ShowRevivalCoins();
    void OnClickCoins();
    void OnCoinPopupClosed(int missingCurrency);

    Slots _userSlots;
    int _currentMapIndex = -1;
    int _currentDifficult = 1;  // the room's difficulty level
};
