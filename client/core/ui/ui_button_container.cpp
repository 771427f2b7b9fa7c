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
    if (trigg && &trigg->Owner() != &Owner()) {
        trigg->onHover.Add({this, [this] { OnHover(true); }});
        trigg->onHoverEnd.Add({this, [this] { OnHover(false); }});
        trigg->onPress.Add({this, [this] { OnPress(true); }});
        trigg->onRelease.Add({this, [this] { OnPress(false); }});
    }
    SetContainersColor(_lastSetType);
}

void UIButtonContainer::OnDeactivated() {
    if (_lastSetType != Selected && _lastSetType != Disable) SetContainersColor(Normal);
}

const Colour& UIButtonContainer::ColourOf(ButtonEventType type) const {
    static constexpr Colour UIButtonContainer::* colours[] = {
        &UIButtonContainer::_NormalColor, &UIButtonContainer::_ClickColor, &UIButtonContainer::_HoverColor,
        &UIButtonContainer::_SelectedColor, &UIButtonContainer::_DisableColor};
    return this->*colours[type];
}

void UIButtonContainer::SetContainersColor(ButtonEventType type) {
    _lastSetType = type;
    for (const auto& widget : _ContainWidget) {
        const auto own = std::ranges::find(widget.ColorSetting, type, &ColorByEventType::_type);
        if (widget.Target)
            widget.Target->colour = own == widget.ColorSetting.end() ? ColourOf(type) : own->_Color;
    }
}

void UIButtonContainer::OnHover(bool isOver) {
    const bool isPhone = ServiceManager::Instance().servicePlatform != eServicePlatform::webgl;
    if (isPhone || !_enable) return;
    if (!_isSelected) SetContainersColor(isOver ? Hover : Normal);
    if (isOver) _OnHoverEvent();
}

void UIButtonContainer::OnPress(bool isClick) {
    if (!_enable) return;
    if (!_isSelected) SetContainersColor(isClick ? Click : Normal);
    if (!isClick) _OnClickEvent();
}

void UIButtonContainer::SetSelect(bool isSelected) {
    if (!_enable) return;
    _OnSelectedEvent();
    _isSelected = isSelected;
    SetContainersColor(isSelected ? Selected : Normal);
}

void UIButtonContainer::SetEnable(bool enable, bool select) {
    _enable = enable;
    if (trigg) trigg->SetEnabled(enable);
    if (enable)
        SetSelect(select);
    else
        SetContainersColor(Disable);
}

void UIButtonContainer::SetText(const std::string& text) {
    if (ButtonLable) ButtonLable->SetText(text);
}
void UIButtonContainer::SetText(int text) {
    if (ButtonLable) ButtonLable->SetStringID(text);
}
