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

constexpr int kRevivalCoinCount = 101019;  // "Revival coins: {0}"
constexpr int kNoRevivalCoins = 300173;    // "No revival coins. Shop: {0} gold each"

// Copies `slotTemplate` into the grid until there are `count` slots. Slots of earlier calls are reused.
template <class T>
void CreateMissingSlots(std::vector<Ref<T>>& slots, std::size_t count, const Ref<T>& slotTemplate,
                        const Ref<Grid>& grid) {
    if (slots.size() >= count) return;
    while (slots.size() < count) {
        const auto copy = Copy(&slotTemplate->Owner(), &grid->Owner());
        copy->SetLocalScale(glm::vec3(1));
        slots.push_back(copy->template Get<T>());
    }
    grid->LayOutLater();
}

const Shop::Offer* FindCoinInShop() {
    const auto* shop = GameData::getShopInfoTabel();
    return shop ? shop->GetItemByGetItemCode(ItemManager::GetFixedItemID(eFixedItem::Revival_coin)) : nullptr;
}

// Converts a row of the reward table to an item, because the slots of the popup can only show items.
QivServerCommon::LobbyProtocol::InventoryItem ToInventoryItem(const QivData::RewardInfoTable::Info& reward) {
    QivServerCommon::LobbyProtocol::InventoryItem item;
    item.SetItemId(reward.RewardItemID);
    item.RemainTime = reward.RewardItemHour;
    item.SetLifetimeHours(reward.RewardItemHour);
    item.SetCount(reward.RewardItemCount);
    return item;
}

}  // namespace

// Returns the text that says how many revival coins the player has. If the player has no coins, the text
// names the price of a coin in the shop instead.
std::string FormatRevivalCoins(int count) {
    const Shop::Offer* const offer = FindCoinInShop();
    if (count <= 0 && offer) return Format(UILabelEx::GetString(kNoRevivalCoins), offer->Price);
    return Format(UILabelEx::GetString(kRevivalCoinCount), std::max(count, 0));
}

// ---- rewards ----

// Shows the rewards of one rank under its title.
void PVERewardPopupSlot::Show(const std::string& title, const Ref<RewardUIItem>& itemTemplate,
                              const Rewards& rewards) {
    _titleText->text = title;
    CreateMissingSlots(_slots, rewards.size(), itemTemplate, _itemSlotRoot);
    for (std::size_t i = 0; i < _slots.size(); ++i) {
        if (i < rewards.size()) {
            const auto item = ToInventoryItem(*rewards[i]);
            _slots[i]->Show(&item);
        } else {
            _slots[i]->Show(nullptr);  // hides the unused slot
        }
    }
    Owner().SetActive(true);
}

void PVERewardPopup::OnStart() { _exitBtn->onClick.Set({this, &PVERewardPopup::Hide}); }

namespace {

struct RankRewards {
    int rank = 0;
    PVERewardPopupSlot::Rewards rewards;
};

std::string RankTitle(int rank) { return Format(UILabelEx::GetString(text_id::kRank), rank); }

RankRewards& FindOrAddRank(std::vector<RankRewards>& ranks, int rank) {
    const auto found = std::ranges::find(ranks, rank, &RankRewards::rank);
    return found != ranks.end() ? *found : ranks.emplace_back(RankRewards{rank, {}});
}

// Collects the rewards of each rank. The ranks are in the order of their first rows in the table.
std::vector<RankRewards> GroupByRank(const std::vector<const QivData::AiZombieRewordInfoTable::Info*>& rows) {
    const auto* rewardTable = GameData::getRewardInfoTable();
    std::vector<RankRewards> ranks;
    for (const auto* row : rows) {
        RankRewards& rank = FindOrAddRank(ranks, row->Mode_Rank);
        const auto* reward = rewardTable ? rewardTable->GetItem(row->RewardID) : nullptr;
        if (reward) rank.rewards.push_back(reward);
    }
    return ranks;
}

}  // namespace

// Opens the popup with one row of rewards for each rank.
void PVERewardPopup::Show(const std::vector<const QivData::AiZombieRewordInfoTable::Info*>& rewards) {
    const std::vector<RankRewards> ranks = GroupByRank(rewards);
    Owner().SetActive(true);
    CreateMissingSlots(_slots, ranks.size(), _originalPopupSlot, _popupSlotRoot);
    for (std::size_t i = 0; i < _slots.size(); ++i) {
        if (i < ranks.size())
            _slots[i]->Show(RankTitle(ranks[i].rank), _originalItemSlot, ranks[i].rewards);
        else
            _slots[i]->Hide();  // left from an earlier, longer list
    }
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

// The room's settings have changed: shows the story of the chosen map, and remembers the difficulty, on
// which the rewards in the popup depend.
void PVEUserViewer::OnUpdateRoomInfo(const GameRoom::RoomInfo& room) {
    const int mapIndex = room.MapID();
    if (mapIndex != _currentMapIndex) {
        _currentMapIndex = mapIndex;
        SetupStoryText(mapIndex);
    }
    _currentDifficult = room.Rules().Difficulty();
    ShowRevivalCoins();
}

void PVEUserViewer::ShowRevivalCoins() {
    constexpr int kCoinIndex = static_cast<int>(eFixedItem::Revival_coin);
    const int coinCount = ItemManager::Instance().GetFixedItemCountByIdx(kCoinIndex);
    _reviveCoinCountText->SetText(FormatRevivalCoins(coinCount));
}

// Lets the player buy revival coins without leaving the room, so that his friends needn't wait for him.
void PVEUserViewer::OnClickCoins() {
    if (const Shop::Offer* const offer = FindCoinInShop())
        _buyPopup->ShowItemPopup(offer->ID, {this, &PVEUserViewer::OnCoinPopupClosed});
}

// Opens the shop's gold page if the player couldn't afford the coins. `missingCurrency` is -1 if he could.
void PVEUserViewer::OnCoinPopupClosed(int missingCurrency) {
    ShowRevivalCoins();
    const auto lobby = LobbyScene::instance();
    if (lobby && missingCurrency != -1) lobby->OnClickUiBtn_store_GP();
}

void PVEUserViewer::SetupStoryText(int mapIndex) {
    const auto* maps = GameData::getMapInfoTable();
    const auto* map = maps ? maps->GetItem(mapIndex) : nullptr;
    if (map) _storyText->SetStringID(map->MapDescStringID);
}

// Shows the rewards of the chosen map at the chosen difficulty.
void PVEUserViewer::OnClickRewardPopupBtn() {
    const auto* table = GameData::getZombieRewordInfoTable();
    if (!table) return;
    auto rewards = table->GetItem(_currentMapIndex);
    std::erase_if(rewards, [this](const auto* row) { return row->Mode_Level != _currentDifficult; });
    _rewardPopup->Show(rewards);
}
