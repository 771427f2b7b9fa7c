#include "client/items/events/mission_rows.h"

#include <algorithm>

#include "client/items/events/mission_ui.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(MissionUIItem, InventoryUiItem, _missionItemState)
FIELDS(MissionUIElement, void, _enable, _disable, _title, _subTitle, _progressBar, _progressMaxValue,
       _progressCurValue, _uiItem)
FIELDS(MissionUIGoods, void, _missionItemState, _icon, _name, _value, _doubleClickEvent)
FIELDS(MailBoxUISignal, void, _signal)
METHODS(MissionUIGoods, OnClick)
METHODS(MailBoxUISignal, OnClickOKBtn, OnClickCancelBtn)
REGISTER_COMPONENT(MissionUIItem)
REGISTER_COMPONENT(MissionUIElement)
REGISTER_COMPONENT(MissionUIGoods)
REGISTER_COMPONENT(MailBoxUISignal)

namespace {

// Shows the object for the mission's state and hides the others.
void ShowMissionState(const std::vector<Ref<SceneObject>>& stateObjects, MissionInfo::eState state) {
    for (std::size_t i = 0; i < stateObjects.size(); ++i)
        if (stateObjects[i]) stateObjects[i]->SetActive(i == static_cast<std::size_t>(state));
}

// The reward cell that the player has clicked last.
Ref<MissionUIGoods>& LastClickedCell() {
    struct LastClick {
        Ref<MissionUIGoods> cell;
    };
    return GlobalObjects::Get<LastClick>().cell;
}

}  // namespace

// ---- rewards ----

// Shows the mission's reward. A click calls `claimReward` if the goal is reached and the reward isn't claimed
// yet.
void MissionUIItem::Show(const MissionInfo& mission, const Handler<>& claimReward) {
    const int itemID = mission._tableInfo.RewardItem, itemCount = mission._tableInfo.RewardValue;
    const auto reward = ItemManager::CreateCountedPreview(itemID, itemCount);
    Owner().SetActive(reward != nullptr);
    if (!reward) return;
    auto* itemUi = new ItemUI::MailItem;  // rewards are claimed by a click, like the items of a mail
    const bool canClaim = mission._state == MissionInfo::RewardAvailable;
    if (canClaim) itemUi->_getItem = claimReward;  // runs when the cell is clicked
    SetItemUi(itemUi);                             // the cell owns it from now on
    itemUi->UpdateUi(*this, *reward);
    ShowMissionState(_missionItemState, mission._state);
}

void MissionUIGoods::Init(const MissionInfo& mission) {
    if (const auto* item = QivData::GameData::FindItem(mission._tableInfo.RewardItem)) {
        _name->SetStringID(item->NameStringID);
        _icon->name = item->LobbyIcon;
    }
    _value->text = std::to_string(mission._tableInfo.RewardValue);
    ShowMissionState(_missionItemState, mission._state);
}

// Detects double clicks: two clicks within a short time, without a click on another cell between them.
void MissionUIGoods::OnClick() {
    constexpr double kDoubleClickTime = 0.2;  // seconds
    const double now = World::current->clock.realTime;
    const bool isSameCell = LastClickedCell() == this;
    const bool isDoubleClick = isSameCell && now - _lastClickTime < kDoubleClickTime;
    _lastClickTime = now;
    LastClickedCell() = isDoubleClick ? nullptr : this;  // a third click isn't another double click
    if (isDoubleClick) OnDoubleClick();
}

// ---- rows ----

void MissionUIElement::SetEnable(bool enable) {
    const auto &missionView = _enable, &emptyView = _disable;
    if (missionView) missionView->SetActive(enable);
    if (emptyView) emptyView->SetActive(!enable);
}

// Shows a mission. Once its goal is reached, the progress bar stays full.
void MissionUIElement::UpdateInfo(const MissionInfo& mission, const Handler<>& claimReward) {
    SetEnable(true);
    const auto& row = mission._tableInfo;
    _title->SetStringID(row.TitleID);
    _subTitle->SetStringID(row.SubTitleID);
    _uiItem->Show(mission, claimReward);
    const int goal = row.Value;
    const int progress = mission._state == MissionInfo::InProgress ? mission._data.Progress() : goal;
    SetProgressBar(progress, goal);
}

void MissionUIElement::SetProgressBar(double currentValue, double maxValue) {
    _progressBar->value = maxValue > 0 ? currentValue / maxValue : 1;
    _progressMaxValue->text = "/" + ::FormatNumber(maxValue);
    _progressCurValue->text = ::FormatNumber(currentValue);
}

// ---- the received reward ----

// Shows the text. `onConfirmed` runs when the player presses OK.
void MailBoxUISignal::Show(const std::string& signalText, Handler<> onConfirmed) {
    _closeCallBack = std::move(onConfirmed);  // runs only if the player presses OK
    _signal->text = signalText;
    Owner().SetActive(true);
}

// Runs the callback once and closes the box.
void MailBoxUISignal::OnClickOKBtn() {
    const auto onConfirmed = std::exchange(_closeCallBack, {});
    onConfirmed();
    Hide();
}
