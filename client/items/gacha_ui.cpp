#include "client/items/gacha_ui.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "client/items/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using Utils::Etc;

FIELDS(GachaItemSlot, void, _itemName, _percentageLabel, _remainTimeLabel, _backGroundSprite,
       _itemTextureLoader, _rareItemBackgroundEffect)
FIELDS(GachaPercentageViewer, void, _slots, _boxStackProgress, _fixStackLabel, _percentageLabel)
FIELDS(GachaUi, UiContents, _box, _boxTween, _resultSlotRoot, _closeBtn)
METHODS(GachaUi, OnClickClose)
REGISTER_COMPONENT(GachaItemSlot)
REGISTER_COMPONENT(GachaPercentageViewer)
REGISTER_COMPONENT(GachaUi)

namespace {

constexpr float MAX_PERCENTAGE = 100000;

Colour ColourOf(int grade) {
    static constexpr Colour BACKGROUND_COLORS[] = {
        {0.98f, 0.5f, 0.66f, 0.78f}, {0.5f, 0.64f, 0.98f, 0.78f}, {0.66f, 0.92f, 0.56f, 0.78f}};
    return BACKGROUND_COLORS[std::clamp(grade, 1, 3) - 1];
}

const QivData::ItemInfoTable::Info* ItemOf(int id) {
    const auto* items = GameData::getItemInfoTable();
    return items ? items->GetItem(id) : nullptr;
}

const QivData::RewardInfoTable::Info* RewardOf(const QivData::RandomBoxInfoTable::Info* row) {
    const auto* rewards = GameData::getRewardInfoTable();
    return rewards && row ? rewards->GetItem(row->RewardID) : nullptr;
}

}  // namespace

// ---- one thing ----

void GachaItemSlot::Show(int item, int hours, int count, int grade, bool isRare) {
    const auto* info = ItemOf(item);
    _itemName->SetStringID(info ? info->NameStringID : -1);
    const bool isForGood = count <= 1 && hours == -1;
    _remainTimeLabel->text = count > 1   ? Format("x{0:N0}", count)
                             : isForGood ? ""
                                         : Etc::GetRemainTime(Etc::HourToSecond(hours));
    if (info && _itemTextureLoader) _itemTextureLoader->SetTextureInBundle(info->LobbyIcon);
    if (_backGroundSprite) _backGroundSprite->colour = ColourOf(grade);
    if (_rareItemBackgroundEffect) _rareItemBackgroundEffect->SetActive(isRare);
    Owner().SetActive(true);
}

void GachaItemSlot::SetInfomation(const Gacha::SelectedItem& resultItem) {
    Show(resultItem.RIID, resultItem.RIH, resultItem.RIC, resultItem.GR, resultItem.RA > 0);
}

void GachaItemSlot::SetInfomation(const QivData::RandomBoxInfoTable::Info& randomboxInfo) {
    const auto* reward = RewardOf(&randomboxInfo);
    if (!reward) return Owner().SetActive(false);
    Show(reward->RewardItemID, reward->RewardItemHour, reward->RewardItemCount, randomboxInfo.Grade,
         randomboxInfo.Rare > 0);
    const float percent = static_cast<float>(randomboxInfo.Probability) / MAX_PERCENTAGE * 100;
    if (_percentageLabel) _percentageLabel->text = Format("{0}%", percent);
}

// ---- the chances ----

void GachaPercentageViewer::SetItems(int itemID) {
    const auto* boxes = GameData::getRandomBoxInfoTable();
    const auto* item = ItemOf(itemID);
    const bool isBox = QivData::Table::GetCode(itemID) == ItemBase::Kind::RandomBox;
    const auto rows = boxes && item && isBox ? boxes->GetItem(item->LinkID)
                                             : std::vector<const QivData::RandomBoxInfoTable::Info*>();
    Owner().SetActive(!rows.empty());
    for (std::size_t i = 0; i < _slots.size(); ++i) {
        _slots[i]->Owner().SetActive(false);
        if (i < rows.size()) _slots[i]->SetInfomation(*rows[i]);
    }
    const auto* rare = rows.empty() ? nullptr : boxes->GetRareItem(item->LinkID);
    const auto* reward = RewardOf(rare);
    const auto* prize = reward ? ItemOf(reward->RewardItemID) : nullptr;
    const bool isCertain = prize && rare->FixCount > 0;
    for (const Ref<Widget>& part :
         {Ref<Widget>(_boxStackProgress), Ref<Widget>(_fixStackLabel), Ref<Widget>(_percentageLabel)})
        part->Owner().SetActive(isCertain);
    if (!isCertain) return;
    const int stack = MyInfo::Instance().GetRandomBoxStack(item->LinkID);
    _boxStackProgress->value = static_cast<float>(stack) / static_cast<float>(rare->FixCount);
    _percentageLabel->text = Format("{0}/{1}", stack, rare->FixCount);
    _fixStackLabel->text = Format(UILabelEx::GetString(100991), UILabelEx::GetString(prize->NameStringID));
}

// ---- what came out ----

bool GachaUi::Show() {
    const bool begins = UiContents::Show();
    _resultItem = Gacha::GetGachaItemResult();
    std::ranges::sort(_resultItem, std::ranges::greater(), &Gacha::SelectedItem::GR);
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    _showEventCoroutine.Stop();
    _showEventCoroutine = StartRoutine(ShowOpenEvent());
    return begins;
}

void GachaUi::Exit() {
    _showEventCoroutine.Stop();
    UiContents::Exit();
}

Routine GachaUi::ShowOpenEvent() {
    const auto slots = _resultSlotRoot->GetAllBelow<GachaItemSlot>();
    for (const auto& slot : slots) slot->Owner().SetActive(false);
    _closeBtn->SetActive(false);
    _box->SetActive(true);
    _boxTween->Restart();
    co_await Seconds(_boxTween->duration);
    _box->SetActive(false);
    for (std::size_t i = 0; i < _resultItem.size(); ++i) {
        if (i > 0 && i % slots.size() == 0) {  // the next page
            co_await Seconds(2);
            for (const auto& slot : slots) slot->Owner().SetActive(false);
        }
        const auto& slot = slots[i % slots.size()];
        slot->SetInfomation(_resultItem[i]);
        if (const auto grows = slot->Owner().Get<ScaleTween>()) grows->Restart();
        co_await Seconds(0.1f);
    }
    _closeBtn->SetActive(true);
}

void GachaUi::OnClickClose() { LobbyScene::instance()->LoadContents(eLoadContents::store, "3,10"); }
