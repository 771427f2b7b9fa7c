// The menu that opens with Escape during a match, and the options that it leads to.
#pragma once

#include <functional>
#include <vector>

#include "client/hud/nhud_question.h"
#include "client/hud/nhud_window.h"

namespace engine {
class Label;
class Slider;
class Toggle;
}  // namespace engine
enum class eGraphicQuality : int;

class NHUDGameMenu : public NHUDWindow {
public:
    NHUDGameMenu() : NHUDWindow(Kind::Choice) {}

    engine::Ref<engine::SceneObject> Buttons;
    engine::Ref<engine::SceneObject> Keys;  // a list of the keys and what they do; hidden for touch controls
    HAS_FIELDS(NHUDGameMenu)

    void Onclick_OptionButton() { Hide(); }
    void Onclick_ExitButton();
    void Onclick_Close() { Hide(); }

    void Show() override;
    void AddPacketListner() override;

private:
    NHUDQuestion _question;  // whether the player really wants to leave the match
};

class NHUDOption : public NHUDWindow {
public:
    NHUDOption() : NHUDWindow(Kind::Choice) {}

    // A toggle for each quality, the best first.
    std::vector<engine::Ref<engine::Toggle>> _GraphicQuality, _Effect;
    // Two toggles each: the first switches the option on, the second switches it off.
    std::vector<engine::Ref<engine::Toggle>> _WorldLight, _ModelLight, _Sound, _PostProc;
    // How fast the view turns: the first slider is for the normal view, the second for scopes.
    std::vector<engine::Ref<engine::Slider>> _Turning;
    std::vector<engine::Ref<engine::Label>> _TurningValue;  // the sliders' values in percent
    HAS_FIELDS(NHUDOption)

    void OnClick_OKButton() { Hide(); }

    void Show() override;
    void Hide() override;
    void OnInit() override;
    void OnBack() override;

private:
    using Toggles = std::vector<engine::Ref<engine::Toggle>>;
    void BindAllToggles();
    void ChangeQuality(eGraphicQuality quality);
    void BindToggles(const Toggles& group, const std::function<void(int)>& applyOption);
    void BindOnAndOff(const Toggles& group, void (*applyOption)(bool isOn));
    void BindSensitivitySliders();
    void ShowOptions();
    void ShowSensitivity();
    float& SensitivityOf(std::size_t slider) const;

    bool _usesTouch = false;  // whether the sliders show the sensitivity of touch or of the mouse
    engine::CoroutineHandle _delayedSave;
};
