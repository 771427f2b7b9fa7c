// A button that can stay selected, like a tab. It colours several widgets according to its state.
#pragma once

#include <vector>

#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/touch_area.h"

class UIButtonContainer : public engine::Component {
public:
    enum ButtonEventType : int { Normal, Click, Hover, Selected, Disable };
    using ButtonState = ButtonEventType;

    struct ColorByEventType {
        ButtonEventType _type = Normal;
        engine::Colour _Color;
        HAS_FIELDS(ColorByEventType)
    };
    struct WidgetColorInfomation {
        engine::Ref<engine::Widget> Target;
        std::vector<ColorByEventType> ColorSetting;  // other states use the button's own colours
        HAS_FIELDS(WidgetColorInfomation)
    };

    engine::Ref<engine::TouchArea> trigg;  // the area that reacts to touches; null: the button's own object
    engine::Ref<UILabelEx> ButtonLable;
    engine::Colour _NormalColor{0, 0, 0, 1}, _HoverColor{0, 0, 0, 1}, _ClickColor{0, 0, 0, 1},
        _SelectedColor{0, 0, 0, 1}, _DisableColor{0.5f, 0.5f, 0.5f, 1};
    bool _enable = true;
    std::vector<WidgetColorInfomation> _ContainWidget;
    engine::Event _OnHoverEvent, _OnClickEvent, _OnSelectedEvent;
    HAS_FIELDS(UIButtonContainer)

    bool isSelected() const { return _isSelected; }
    void SetSelect(bool isSelected);
    void SetEnable(bool enable, bool select);
    void SetText(const std::string& text);
    void SetText(int textId);

    void OnHover(bool isOver) override;
    void OnPress(bool isPressed) override;

private:
    void OnCreated() override;
    void OnDeactivated() override;
    void ConnectTouchArea();
    void ShowState(ButtonState state);
    void SetContainersColor(ButtonState state);
    const engine::Colour& ColourOf(ButtonState state) const;

    bool _isSelected = false;
    ButtonState _lastSetType = Normal;  // the state whose colours are visible
};
