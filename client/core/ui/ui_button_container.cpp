#include "client/core/ui/ui_button_container.h"

#include <algorithm>

#include "client/login/service_manager.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(UIButtonContainer::ColorByEventType, void, _type, _Color)
FIELDS(UIButtonContainer::WidgetColorInfomation, void, Target, ColorSetting)
FIELDS(UIButtonContainer, void, trigg, ButtonLable, _NormalColor, _HoverColor, _ClickColor, _SelectedColor,
       _DisableColor, _enable, _ContainWidget, _OnHoverEvent, _OnClickEvent, _OnSelectedEvent)
REGISTER_COMPONENT(UIButtonContainer)

void UIButtonContainer::OnCreated() {
    if (!trigg) trigg = Owner().Get<TouchArea>();
    if (trigg && !_enable) trigg->SetEnabled(false);
    const bool isTouchAreaElsewhere = trigg && &trigg->Owner() != &Owner();
    if (isTouchAreaElsewhere) ConnectTouchArea();
    ShowState(_lastSetType);
}

// Connects the button to its touch area on another object. A touch area on the button's own object needs no
// connection.
void UIButtonContainer::ConnectTouchArea() {
    trigg->onHover.Add({this, [this] { OnHover(true); }});
    trigg->onHoverEnd.Add({this, [this] { OnHover(false); }});
    trigg->onPress.Add({this, [this] { OnPress(true); }});
    trigg->onRelease.Add({this, [this] { OnPress(false); }});
}

void UIButtonContainer::OnDeactivated() {
    if (_lastSetType != Selected && _lastSetType != Disable) ShowState(Normal);
}

// The colour that the button's parts have in this state.
const Colour& UIButtonContainer::ColourOf(ButtonState state) const {
    switch (state) {
        case Click:  // the button is held down
            return _ClickColor;
        case Hover:
            return _HoverColor;
        case Selected:
            return _SelectedColor;
        case Disable:
            return _DisableColor;
        default:
            return _NormalColor;
    }
}

// Changes the button's state, and shows it by the colours of the widgets.
void UIButtonContainer::ShowState(ButtonState state) {
    _lastSetType = state;
    SetContainersColor(state);
}

// Gives all widgets of the button their colours for a state. A widget without a colour of its own for this
// state gets the button's.
void UIButtonContainer::SetContainersColor(ButtonState state) {
    const auto& colouredWidgets = _ContainWidget;
    for (const auto& widget : colouredWidgets) {
        if (!widget.Target) continue;
        const auto widgetColour = std::ranges::find(widget.ColorSetting, state, &ColorByEventType::_type);
        const bool hasOwnColour = widgetColour != widget.ColorSetting.end();
        widget.Target->colour = hasOwnColour ? widgetColour->_Color : ColourOf(state);
    }
}

// Phones have no mouse, so nothing hovers there.
void UIButtonContainer::OnHover(bool isOver) {
    const bool isPhone = ServiceManager::Instance().servicePlatform != eServicePlatform::webgl;
    if (isPhone || !_enable) return;
    if (!_isSelected) ShowState(isOver ? Hover : Normal);
    if (isOver) _OnHoverEvent();
}

// The button reacts when the finger is lifted, not when it touches the button.
void UIButtonContainer::OnPress(bool isPressed) {
    if (!_enable) return;
    if (!_isSelected) ShowState(isPressed ? Click : Normal);
    if (!isPressed) _OnClickEvent();
}

// Selects or deselects the button. _OnSelectedEvent is called in both cases.
void UIButtonContainer::SetSelect(bool isSelected) {
    if (!_enable) return;
    _OnSelectedEvent();
    _isSelected = isSelected;
    ShowState(isSelected ? Selected : Normal);
}

void UIButtonContainer::SetEnable(bool enable, bool select) {
    _enable = enable;
    if (trigg) trigg->SetEnabled(enable);
    if (enable)
        SetSelect(select);
    else
        ShowState(Disable);
}

void UIButtonContainer::SetText(const std::string& text) {
    if (ButtonLable) ButtonLable->SetText(text);
}
void UIButtonContainer::SetText(int textId) {
    if (ButtonLable) ButtonLable->SetStringID(textId);
}
