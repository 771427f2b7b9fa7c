#include "client/items/events/level_up_popup.h"

#include "client/core/define.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/events/open_event_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;

FIELDS(LevelUpUIItem, InventoryUiItem)
FIELDS(RewardUIItem, LevelUpUIItem)
FIELDS(LevelUpPopupUI, UiContents, _titleLabel, _beforeRankLabel, _nextRankLabel, _beforeRankUI, _nextRankUI,
       _itemList)
METHODS(LevelUpPopupUI, onClickConfirmButton)
REGISTER_COMPONENT(LevelUpUIItem)
REGISTER_COMPONENT(RewardUIItem)
REGISTER_COMPONENT(LevelUpPopupUI)

namespace {

constexpr int kLevelName = 800;                  // "{0} {1}", the names of a rank and of a step within it
constexpr int kLevelRewardsSentByMail = 100841;  // "Your level-up rewards are in the mail."

// Returns the text `formatTextId` with the names of the level's rank and step in place of {0} and {1}. A rank
// consists of several steps, and each step is a level.
std::string FormatLevelName(int formatTextId, const QivData::ExpInfoTable::Info& level) {
    return Format(UILabelEx::GetString(formatTextId), UILabelEx::GetString(level.RankStringID),
                  UILabelEx::GetString(level.StepStringID));
}

// The highest experience of a player on this level. Max_Value is where the next level begins.
auto HighestExperienceOf(const QivData::ExpInfoTable::Info& level) { return level.Max_Value - 1; }

// Shows the badge of a level. RankUI only takes an amount of experience, so it gets one that belongs to the
// level.
void ShowBadgeOf(const QivData::ExpInfoTable::Info& level, RankUI& badge) {
    badge.UpdateUI(HighestExperienceOf(level));
}

void ShowBadgeAndName(const QivData::ExpInfoTable::Info& level, RankUI& badge, Label& nameLabel) {
    ShowBadgeOf(level, badge);
    nameLabel.text = FormatLevelName(kLevelName, level);
}

}  // namespace

// Shows a reward, or hides the cell if there is none. Money and other counted items show how many there are.
void LevelUpUIItem::Show(const InventoryItem* item) {
    const auto preview = item ? ItemManager::CreatePreviewItem(*item) : nullptr;
    Owner().SetActive(preview != nullptr);
    if (!preview) return;
    if (!_itemUi) SetItemUi(new ItemUI::Base);
    _itemUi->UpdateUi(*this, *preview);
    const bool isCounted =
        preview->kind == ItemBase::Kind::fixedItem && item->RemainTime == ItemBase::kForever;
    if (isCounted && _remainText) _remainText->SetText(Format("{0:N0}", item->Count()));
}

bool LevelUpPopupUI::Show() {
    const bool wasHidden = UiContents::Show();
    if (const auto reward = RewardManager::Instance().GetLevepUpReward()) OpenRewardPopup(*reward);
    return wasHidden;
}

// Shows one level that the player has reached, with its rewards, and reports it to analytics.
void LevelUpPopupUI::OpenRewardPopup(const RewardManager::LevelReward& reward) {
    Define::SoundMgr().PlaySound("ui_level", {}, false);
    SetRankData(reward.Level);  // shows the reached level
    SetRewardData(reward.rewardList);
    ItemUI::MarkNewItemsInLobby();
    if (auto* analytics = PlatformDependency::Elements::analytics())
        analytics->SendEventMessage(
            "LevelUP", {{"level", std::to_string(reward.Level)}, {"NickName", MyInfo::Instance().NickName}});
}

// Shows the badge and name of the level that the player had, and of the one just reached.
void LevelUpPopupUI::ShowReachedLevel(int reachedLevel) {
    const auto* levelTable = QivData::GameData::getExpInfoTable();
    if (!levelTable) return;
    const auto& levels = levelTable->Infos.Info;
    const auto reached = std::ranges::find(levels, reachedLevel, &QivData::ExpInfoTable::Info::Level);
    if (reached == levels.end()) return;
    const auto& previous = reached == levels.begin() ? *reached : *std::prev(reached);
    ShowBadgeAndName(previous, *_beforeRankUI, *_beforeRankLabel);
    ShowBadgeAndName(*reached, *_nextRankUI, *_nextRankLabel);
    _titleLabel->text = FormatLevelName(text_id::kPromoted, *reached);
}

// Shows the rewards in the three cells. A single reward goes into the middle cell.
void LevelUpPopupUI::SetRewardData(const std::vector<InventoryItem>& items) {
    const std::size_t firstCell = items.size() == 1 ? 1 : 0;
    for (std::size_t cell = 0; cell < _itemList.size(); ++cell) {
        const bool hasItem = cell >= firstCell && cell - firstCell < items.size();
        _itemList[cell]->Show(hasItem ? &items[cell - firstCell] : nullptr);
    }
}

// Shows the next level that the player has reached. After the last one, says that the rewards came by mail,
// and returns to the lobby's main page.
void LevelUpPopupUI::onClickConfirmButton() {
    if (const auto reward = RewardManager::Instance().GetLevepUpReward()) return OpenRewardPopup(*reward);
    const auto returnToLobby = [] {
        if (const auto lobby = LobbyScene::instance()) lobby->LoadContents(eLoadContents::lobbymain, "");
        OpenEventManager::Instance().CheckIsOpenEvent();
    };
    PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kNotice, kLevelRewardsSentByMail,
                                  {LobbyScene::instance().Get(), returnToLobby}, {});
}
