#include "client/ai/raid/pve_user_viewer.h"

#include <algorithm>

#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/model/item_manager.h"
#include "client/items/shop/shop_buy_popup.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

FIELDS(PVERewardPopupSlot, void, _titleText, _itemSlotRoot)
FIELDS(PVERewardPopup, void, _exitBtn, _popupSlotRoot, _originalItemSlot, _originalPopupSlot, _scrollBar)
FIELDS(PVEUserViewer, void, _userSlotRoot, _reviveCoinCountText, _storyText, _rewardPopupBtn, _storyScrollBar,
       _rewardPopup, _coinBtn, _buyPopup)
REGISTER_COMPONENT(PVERewardPopupSlot)
REGISTER_COMPONENT(PVERewardPopup)
REGISTER_COMPONENT(PVEUserViewer)

namespace {

// As many copies as are needed; those of an earlier showing serve again.
template <class T>
void Fill(std::vector<Ref<T>>& slots, std::size_t count, const Ref<T>& original, const Ref<Grid>& root) {
    if (slots.size() >= count) return;
    while (slots.size() < count) {
        const auto copy = Copy(&original->Owner(), &root->Owner());
        copy->SetLocalScale(glm::vec3(1));
        slots.push_back(copy->template Get<T>());
    }
    root->LayOutLater();
}

const Shop::Row* CoinOffer() {
    const auto* shop = GameData::getShopInfoTabel();
    return shop ? shop->GetItemByGetItemCode(ItemManager::GetFixedItemID(eFixedItem::Revival_coin)) : nullptr;
}

}  // namespace

std::string FormatRevivalCoins(int count) {
    constexpr int kCoins = 101019, kNone = 300173;
    const Shop::Row* const offer = CoinOffer();
    return count <= 0 && offer ? Format(UILabelEx::GetString(kNone), offer->Price)
                               : Format(UILabelEx::GetString(kCoins), std::max(count, 0));
}

// ---- what it brings ----

void PVERewardPopupSlot::Show(const std::string& title, const Ref<RewardUIItem>& originalSlot,
                              const Rewards& rewards) {
    _titleText->text = title;
    Fill(_slots, rewards.size(), originalSlot, _itemSlotRoot);
    for (std::size_t i = 0; i < _slots.size(); ++i) {
        if (i >= rewards.size()) {
            _slots[i]->Show(nullptr);
            continue;
        }
        QivServerCommon::LobbyProtocol::InventoryItem item;
        item.ID = rewards[i]->RewardItemID;
        item.RemainTime = rewards[i]->RewardItemHour;
        item.EH = static_cast<std::int16_t>(rewards[i]->RewardItemHour);
        item.C = rewards[i]->RewardItemCount;
        _slots[i]->Show(&item);
    }
    Owner().SetActive(true);
}

void PVERewardPopup::OnStart() { _exitBtn->onClick.Set({this, &PVERewardPopup::Hide}); }

void PVERewardPopup::Show(const std::vector<const QivData::AiZombieRewordInfoTable::Info*>& rewards) {
    const auto* table = GameData::getRewardInfoTable();
    std::vector<std::pair<int, PVERewardPopupSlot::Rewards>> groups;  // by rank, as they come
    for (const auto* row : rewards) {
        auto group = std::ranges::find(groups, row->Mode_Rank, [](const auto& each) { return each.first; });
        if (group == groups.end()) group = groups.insert(group, {row->Mode_Rank, {}});
        if (const auto* reward = table ? table->GetItem(row->RewardID) : nullptr)
            group->second.push_back(reward);
    }
    Owner().SetActive(true);
    Fill(_slots, groups.size(), _originalPopupSlot, _popupSlotRoot);
    for (std::size_t i = 0; i < _slots.size(); ++i)
        if (i < groups.size())
            _slots[i]->Show(Format(UILabelEx::GetString(text_id::kRank), groups[i].first), _originalItemSlot,
                            groups[i].second);
        else
            _slots[i]->Hide();
    if (_scrollBar) _scrollBar->Set(0);
}

// ---- the room ----

void PVEUserViewer::SetupUiElements() {
    _userSlots = _userSlotRoot->Owner().FindAllInDescendants<GameRoomUserSlot>();
    if (_rewardPopupBtn) _rewardPopupBtn->onClick.Set({this, &PVEUserViewer::OnClickRewardPopupBtn});
    if (_coinBtn && _buyPopup) _coinBtn->onClick.Set({this, &PVEUserViewer::OnClickCoins});
}

void PVEUserViewer::OnActivated() {
    if (_storyScrollBar) _storyScrollBar->Set(0);
}

void PVEUserViewer::OnUpdateRoomInfo(const GameRoom::RoomInfo& room) {
    if (std::exchange(_currentMapIndex, room.MI) != room.MI) SetupStoryText(room.MI);
    _currentDifficult = room.RO.D;
    ShowCoins();
}

void PVEUserViewer::ShowCoins() {
    constexpr int kRevivalCoins = static_cast<int>(eFixedItem::Revival_coin);
    _reviveCoinCountText->SetText(
        FormatRevivalCoins(ItemManager::Instance().GetFixedItemCountByIdx(kRevivalCoins)));
}

// He buys them here: his friends needn't wait while he looks for the shop.
void PVEUserViewer::OnClickCoins() {
    const auto closed = [this](int shortOf) {
        ShowCoins();
        if (const auto lobby = LobbyScene::instance(); lobby && shortOf != -1) lobby->OnClickUiBtn_store_GP();
    };
    if (const Shop::Row* const offer = CoinOffer()) _buyPopup->ShowItemPopup(offer->ID, {this, closed});
}

void PVEUserViewer::SetupStoryText(int mapIndex) {
    const auto* maps = GameData::getMapInfoTable();
    if (const auto* map = maps ? maps->GetItem(mapIndex) : nullptr)
        _storyText->SetStringID(map->MapDescStringID);
}

void PVEUserViewer::OnClickRewardPopupBtn() {
    const auto* table = GameData::getZombieRewordInfoTable();
    if (!table) return;
    auto rewards = table->GetItem(_currentMapIndex);
    std::erase_if(rewards, [this](const auto* row) { return row->Mode_Level != _currentDifficult; });
    _rewardPopup->Show(rewards);
}
