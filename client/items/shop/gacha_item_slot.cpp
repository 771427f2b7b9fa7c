#include "client/items/shop/gacha_item_slot.h"

#include <algorithm>

#include "client/core/etc.h"
#include "client/data/tables/game_data.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;
using Utils::Etc;

FIELDS(GachaEffectSlot, void, _startTween, _endTweener, _rareItemFrameEffect, _effectRoot)
FIELDS(GachaItemSlot, void, _itemName, _percentageLabel, _remainTimeLabel, _backGroundSprite,
       _itemTextureLoader, _rareItemBackgroundEffect, _effect)
REGISTER_COMPONENT(GachaEffectSlot)
REGISTER_COMPONENT(GachaItemSlot)

// ---- cover ----

// Covers the item, and rewinds the animations that reveal it.
void GachaEffectSlot::ResetSlotEffect() {
    for (const auto& tween : Owner().FindAllInDescendants<Tween>()) {
        tween->Restart();
        tween->Stop();
    }
    _rareItemFrameEffect->SetActive(false);
    _effectRoot->SetActive(true);
}

// Reveals the item: the cover shakes, disappears and is hidden. Does nothing more if the item is already
// visible.
void GachaEffectSlot::Open(const Gacha::SelectedItem& resultItem) {
    _rareItemFrameEffect->SetActive(resultItem.IsRare());
    const auto& cover = _effectRoot;
    const bool isCovered = cover->IsLocallyActive();
    if (!isCovered) return;
    // _startTween shakes the cover, _endTweener lets it disappear.
    _startTween->finished.Set({this, [this] { _endTweener->Restart(); }});
    _endTweener->finished.Set({this, [this] { _effectRoot->SetActive(false); }});
    _startTween->Restart();
}

// ---- item ----

// Shows an item with its number, or the hours for which it can be used. The grades go from 1 up to 3,
// the best.
void GachaItemSlot::Show(int itemID, int hours, int count, int grade, bool isRare) {
    static constexpr Colour BACKGROUND_COLORS[] = {
        {0.98f, 0.5f, 0.66f, 0.78f}, {0.5f, 0.64f, 0.98f, 0.78f}, {0.66f, 0.92f, 0.56f, 0.78f}};
    const auto* info = GameData::FindItem(itemID);
    _itemName->SetStringID(info ? info->NameStringID : -1);
    _remainTimeLabel->text =
        count > 1 ? Format("x{0:N0}", count) : Etc::GetRemainTime(Etc::HourToSecond(hours));
    if (info && _itemTextureLoader) _itemTextureLoader->SetTextureInBundle(info->LobbyIcon);
    if (_backGroundSprite) _backGroundSprite->colour = BACKGROUND_COLORS[std::clamp(grade, 1, 3) - 1];
    if (_rareItemBackgroundEffect) _rareItemBackgroundEffect->SetActive(isRare);
}

void GachaItemSlot::SetInfomation(const Gacha::SelectedItem& resultItem) {
    Show(resultItem.ItemId(), resultItem.LifetimeHours(), resultItem.Count(), resultItem.Grade(),
         resultItem.IsRare());
}

// Shows an item that a box can contain, with the probability. Hides the cell if the table has no such reward.
void GachaItemSlot::SetInfomation(const QivData::RandomBoxInfoTable::Info& randomboxInfo) {
    constexpr float MAX_PERCENTAGE = 100000;  // what the table writes for 100 %
    const auto* rewards = GameData::getRewardInfoTable();
    const auto* reward = rewards ? rewards->GetItem(randomboxInfo.RewardID) : nullptr;
    if (!reward) return Owner().SetActive(false);
    Show(reward->RewardItemID, reward->RewardItemHour, reward->RewardItemCount, randomboxInfo.Grade,
         randomboxInfo.Rare > 0);
    const float probability = static_cast<float>(randomboxInfo.Probability) / MAX_PERCENTAGE;
    if (_percentageLabel) _percentageLabel->text = Format("{0:G}%", probability * 100);
}

void GachaItemSlot::Open(const Gacha::SelectedItem& resultItem) {
    SetInfomation(resultItem);
    if (_effect) _effect->Open(resultItem);
}

void GachaItemSlot::ResetSlot() {
    if (_rareItemBackgroundEffect) _rareItemBackgroundEffect->SetActive(false);
    if (_effect) _effect->ResetSlotEffect();
}
