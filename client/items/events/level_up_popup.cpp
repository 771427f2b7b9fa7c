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

void LevelUpUIItem::Show(const InventoryItem* item) {
    const auto shown =
        item ? ItemManager::CreatePreviewItem(item->ID, item->RemainTime, item->IA, item->EH, item->C)
             : nullptr;
    Owner().SetActive(bool(shown));
    if (!shown) return;
    if (!_itemUi) SetItemUi(new ItemUI::Base);
    _itemUi->UpdateUi(*this, *shown);
    if (shown->kind == ItemBase::Kind::fixedItem && item->RemainTime == -1 && _remainText)
        _remainText->SetText(Format("{0:N0}", item->C));
}

bool LevelUpPopupUI::Show() {
    const bool begins = UiContents::Show();
    if (const auto next = RewardManager::Instance().GetLevepUpReward()) OpenRewardPopup(*next);
    return begins;
}

void LevelUpPopupUI::OpenRewardPopup(const RewardManager::LevelReward& reward) {
    Define::SoundMgr().PlaySound("ui_level", {}, false);
    SetRankData(reward.Level);
    SetRewardData(reward.rewardList);
    if (auto* analytics = PlatformDependency::Elements::analytics())
        analytics->SendEventMessage(
            "LevelUP", {{"level", std::to_string(reward.Level)}, {"NickName", MyInfo::Instance().NickName}});
}

void LevelUpPopupUI::SetRankData(int nextLevel) {
    const auto* table = QivData::GameData::getExpInfoTable();
    if (!table) return;
    const auto& levels = table->Infos.Info;
    const auto next = std::ranges::find(levels, nextLevel, &QivData::ExpInfoTable::Info::Level);
    if (next == levels.end()) return;
    const auto& before = next == levels.begin() ? *next : *std::prev(next);
    const auto name = [](int format, const QivData::ExpInfoTable::Info& level) {
        return Format(UILabelEx::GetString(format), UILabelEx::GetString(level.RankStringID),
                      UILabelEx::GetString(level.StepStringID));
    };
    _beforeRankUI->UpdateUI(before.Max_Value - 1);
    _nextRankUI->UpdateUI(next->Max_Value - 1);
    _beforeRankLabel->text = name(800, before);
    _nextRankLabel->text = name(800, *next);
    _titleLabel->text = name(text_id::kPromoted, *next);
}

void LevelUpPopupUI::SetRewardData(const std::vector<InventoryItem>& items) {
    const std::size_t first = items.size() == 1 ? 1 : 0;
    for (std::size_t i = 0; i < _itemList.size(); ++i)
        _itemList[i]->Show(i >= first && i - first < items.size() ? &items[i - first] : nullptr);
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
}

void LevelUpPopupUI::onClickConfirmButton() {
    if (const auto next = RewardManager::Instance().GetLevepUpReward()) return OpenRewardPopup(*next);
    const auto toLobby = [] {
        if (const auto lobby = LobbyScene::instance()) lobby->LoadContents(eLoadContents::lobbymain, "");
        OpenEventManager::Instance().CheckIsOpenEvent();
    };
    PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kNotice, 100841,
                                  {LobbyScene::instance().Get(), toLobby}, {});
}
