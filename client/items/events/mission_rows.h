// What the page of missions is made of: its rows, their rewards, and the box that says what was received.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "engine/ui/progress_bar.h"
#include "engine/ui/sprite.h"

struct MissionInfo;

// The reward of a mission. It can be taken once the goal is reached.
class MissionUIItem : public InventoryUiItem {
public:
    std::vector<engine::Ref<engine::SceneObject>> _missionItemState;  // by MissionInfo::eState
    HAS_FIELDS(MissionUIItem)

    void Show(const MissionInfo& mission, const engine::Handler<>& getItem);
};

class MissionUIElement : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _enable, _disable;  // shown with and without a mission
    engine::Ref<UILabelEx> _title, _subTitle;
    engine::Ref<engine::ProgressBar> _progressBar;
    engine::Ref<engine::Label> _progressMaxValue, _progressCurValue;
    engine::Ref<MissionUIItem> _uiItem;
    HAS_FIELDS(MissionUIElement)

    void UpdateInfo(const MissionInfo& mission, const engine::Handler<>& getItem);
    void SetEnable(bool enable);

private:
    void SetProgressBar(double currentValue, double maxValue);
};

// A reward without its item's cell: an icon that does something when it is touched twice.
class MissionUIGoods : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> _missionItemState;  // by MissionInfo::eState
    engine::Ref<engine::Sprite> _icon;
    engine::Ref<UILabelEx> _name;
    engine::Ref<engine::Label> _value;
    engine::Event _doubleClickEvent;
    HAS_FIELDS(MissionUIGoods)

    void Init(const MissionInfo& mission);
    void OnClick();
    void OnDoubleClick() { _doubleClickEvent(); }

private:
    double _lastClickTime = 0;
};

class MailBoxUISignal : public engine::Component {
public:
    engine::Ref<engine::Label> _signal;
    HAS_FIELDS(MailBoxUISignal)

    void Show(const std::string& signalText, engine::Handler<> callback);  // once the player has closed it
    void Hide() { Owner().SetActive(false); }
    void OnClickOKBtn();
    void OnClickCancelBtn() { Hide(); }

private:
    engine::Handler<> _closeCallBack;
};
