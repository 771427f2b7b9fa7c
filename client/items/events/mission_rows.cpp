#include "client/items/events/mission_rows.h"

#include <algorithm>

#include "client/items/events/mission_ui.h"
#include "engine/core/process_state.h"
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

void ShowState(const std::vector<Ref<SceneObject>>& objects, int state) {
    for (std::size_t i = 0; i < objects.size(); ++i)
        if (objects[i]) objects[i]->SetActive(i == static_cast<std::size_t>(state));
}

}  // namespace

// ---- rewards ----

void MissionUIItem::Show(const MissionInfo& mission, const Handler<>& getItem) {
    const auto& row = mission._tableInfo;
    const auto item = ItemManager::CreatePreviewItem(row.RewardItem, -1, false, -1, row.RewardValue);
    Owner().SetActive(bool(item));
    if (!item) return;
    auto* itemUi = new ItemUI::MailItem;
    if (mission._state == MissionInfo::RewardAvailable) itemUi->_getItem = getItem;
    SetItemUi(itemUi);
    itemUi->UpdateUi(*this, *item);
    ShowState(_missionItemState, mission._state);
}

void MissionUIGoods::Init(const MissionInfo& mission) {
    const auto* item = QivData::GameData::ItemOf(mission._tableInfo.RewardItem);
    if (item) _name->SetStringID(item->NameStringID);
    if (item) _icon->name = item->LobbyIcon;
    _value->text = std::to_string(mission._tableInfo.RewardValue);
    ShowState(_missionItemState, mission._state);
}

void MissionUIGoods::OnClick() {
    constexpr double kDoubleClick = 0.2;
    struct Last {
        Ref<MissionUIGoods> clicked;  // of all cells
    };
    const bool isSame = std::exchange(ProcessState::Of<Last>().clicked, this) == this;
    const double now = World::current->clock.realTime;
    const bool isDouble = isSame && now - _lastClickTime < kDoubleClick;
    _lastClickTime = isDouble ? now - kDoubleClick : now;  // a third click begins anew
    if (isDouble) OnDoubleClick();
}

// ---- rows ----

void MissionUIElement::SetEnable(bool enable) {
    if (_enable) _enable->SetActive(enable);
    if (_disable) _disable->SetActive(!enable);
}

void MissionUIElement::UpdateInfo(const MissionInfo& mission, const Handler<>& getItem) {
    SetEnable(true);
    _title->SetStringID(mission._tableInfo.TitleID);
    _subTitle->SetStringID(mission._tableInfo.SubTitleID);
    _uiItem->Show(mission, getItem);
    const int goal = mission._tableInfo.Value;
    SetProgressBar(mission._state == MissionInfo::InProgress ? mission._data.V : goal, goal);
}

void MissionUIElement::SetProgressBar(double currentValue, double maxValue) {
    _progressBar->value = maxValue > 0 ? currentValue / maxValue : 1;
    _progressMaxValue->text = "/" + ::FormatNumber(maxValue);
    _progressCurValue->text = ::FormatNumber(currentValue);
}

// ---- what was received ----

void MailBoxUISignal::Show(const std::string& signalText, Handler<> callback) {
    _closeCallBack = std::move(callback);
    _signal->text = signalText;
    Owner().SetActive(true);
}

void MailBoxUISignal::OnClickOKBtn() {
    std::exchange(_closeCallBack, {})();
    Hide();
}
