// The parts of the mission page: a row for each mission, its reward, and the box that shows a received
// reward.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/sprite.h"

struct MissionInfo;

// The reward in a mission's row. A click claims it once the mission's goal is reached.
class MissionUIItem : public InventoryUiItem {
public:
    // Objects that show the mission's state, by MissionInfo::eState. Only the one for the present state is
    // visible.
    std::vector<engine::Ref<engine::SceneObject>> _missionItemState;
    HAS_FIELDS(MissionUIItem)

    void Show(const MissionInfo& mission, const engine::Handler<>& claimReward);
};

// The row of a mission: its title, progress and reward.
class MissionUIElement : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _enable;   // visible if the row has a mission
    engine::Ref<engine::SceneObject> _disable;  // visible if the row is empty
    engine::Ref<UILabelEx> _title, _subTitle;
    engine::Ref<engine::ProgressBar> _progressBar;
    engine::Ref<engine::Label> _progressMaxValue, _progressCurValue;
    engine::Ref<MissionUIItem> _uiItem;
    HAS_FIELDS(MissionUIElement)

    void UpdateInfo(const MissionInfo& mission, const engine::Handler<>& claimReward);
    void ShowEmpty() { SetEnable(false); }
    void SetEnable(bool enable);

private:
    void SetProgressBar(double currentValue, double maxValue);
};

// A cell for a mission's reward that only shows the reward's icon, name and amount, and the mission's state.
// A double click on the cell runs _doubleClickEvent.
class MissionUIGoods : public engine::Component {
public:
    // Objects that show the mission's state, by MissionInfo::eState. Only the one for the present state is
    // visible.
    std::vector<engine::Ref<engine::SceneObject>> _missionItemState;
    engine::Ref<engine::Sprite> _icon;
    engine::Ref<UILabelEx> _name;
    engine::Ref<engine::Label> _value;  // how many of the item the player gets
    engine::Event _doubleClickEvent;
    HAS_FIELDS(MissionUIGoods)

    void Init(const MissionInfo& mission);
    void OnClick();
    void OnDoubleClick() { _doubleClickEvent(); }

private:
    double _lastClickTime = 0;  // in seconds of real time
};

// The box that shows which reward the player has received.
class MailBoxUISignal : public engine::Component {
public:
    engine::Ref<engine::Label> _signal;
    HAS_FIELDS(MailBoxUISignal)

    void Show(const std::string& signalText, engine::Handler<> onConfirmed);
    void Hide() { Owner().SetActive(false); }
    void OnClickOKBtn();
    void OnClickCancelBtn() { Hide(); }

private:
    engine::Handler<> _closeCallBack;
};
