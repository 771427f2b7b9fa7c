// The menu of a match, and the options that can be changed there.
#pragma once

#include <vector>

#include "client/hud/nhud_question.h"
#include "client/hud/nhud_window.h"

namespace engine {
class Label;
class Slider;
class Toggle;
}  // namespace engine

class NHUDGameMenu : public NHUDWindow {
public:
    NHUDGameMenu() : NHUDWindow(Kind::Choice) {}

    engine::Ref<engine::SceneObject> Buttons, Keys;  // Keys: what they do, beside the buttons
    HAS_FIELDS(NHUDGameMenu)

    void Onclick_OptionButton() { Hide(); }
    void Onclick_ExitButton();
    void Onclick_Close() { Hide(); }

    void Show() override;
    void AddPacketListner() override;

private:
    NHUDQuestion _question;  // whether he leaves
};

class NHUDOption : public NHUDWindow {
public:
    NHUDOption() : NHUDWindow(Kind::Choice) {}

    std::vector<engine::Ref<engine::Toggle>> _GraphicQuality;  // the best first
    std::vector<engine::Ref<engine::Toggle>> _WorldLight, _ModelLight, _Sound, _Effect,
        _PostProc;                                      // on, then off
    std::vector<engine::Ref<engine::Slider>> _Turning;  // how fast the view turns, then through a scope
    std::vector<engine::Ref<engine::Label>> _TurningValue;
    HAS_FIELDS(NHUDOption)

    void OnClick_OKButton() { Hide(); }

    void Show() override;
    void Hide() override;
    void OnInit() override;
    void OnBack() override;

private:
    void ShowChoices();
    void ShowSensitivity();
    float& SensitivityOf(std::size_t slider) const;

    bool _usesTouch = false;  // whose turning is shown: that of the hand that opened them
    engine::CoroutineHandle _delayedSave;
};
