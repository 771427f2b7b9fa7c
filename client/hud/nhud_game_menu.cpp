#include "client/hud/nhud_game_menu.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/popup_manager.h"
#include "client/hud/hud_helpers.h"
#include "client/login/options/game_option.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/match/match_events.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"
#include "engine/ui/toggle.h"

using namespace engine;

FIELDS(NHUDGameMenu, NHUDWindow, Buttons, Keys)
METHODS(NHUDGameMenu, Onclick_OptionButton, Onclick_ExitButton, Onclick_Close, Show)
FIELDS(NHUDOption, NHUDWindow, _GraphicQuality, _WorldLight, _ModelLight, _Sound, _Effect, _PostProc,
       _Turning, _TurningValue)
METHODS(NHUDOption, OnClick_OKButton, Show)
REGISTER_COMPONENT(NHUDGameMenu)
REGISTER_COMPONENT(NHUDOption)

namespace {

constexpr int kLeaveMatchQuestion = 110006, kLeaveRaidQuestion = 110676;

// Indices of the toggles of an option that can only be on or off.
constexpr int kOnToggle = 0, kOffToggle = 1;

void SelectToggle(const std::vector<Ref<Toggle>>& group, int selected) {
    for (int i = 0; i < static_cast<int>(group.size()); ++i)
        if (const auto& toggle = group[static_cast<std::size_t>(i)]) toggle->isOn = i == selected;
}

void SelectOnOrOff(const std::vector<Ref<Toggle>>& group, bool isOn) {
    SelectToggle(group, isOn ? kOnToggle : kOffToggle);
}

}  // namespace

// ---- menu ----

void NHUDGameMenu::Show() {
    const bool hasKeyboard = Keys && !Controls::Instance().usesTouch;
    hud::SetActive(Keys, hasKeyboard);
    // The buttons move aside to make room for the list of keys.
    if (Buttons) Buttons->SetLocalPosition({hasKeyboard ? -Keys->LocalPose().position.x : 0, 0, 0});
    NHUDWindow::Show();
}

// Leaves the match. Players are asked first, because they get no rewards if they leave before the end.
void NHUDGameMenu::Onclick_ExitButton() {
    const auto leaveMatch = [] { Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Btn); };
    Hide();
    const bool isMatchOver = hud::Mode() && hud::Mode()->phase == GameMode::Phase::Over;
    if (isMatchOver || GameCameraManager::isObserverTeam()) return leaveMatch();
    _question.Ask(hud::IsMode(ModeIndex_AIRaid) ? kLeaveRaidQuestion : kLeaveMatchQuestion,
                  {this, leaveMatch}, {this, &NHUDGameMenu::Show});
}

// When the match ends, leaving costs nothing any more, so the menu stops asking whether the player really
// wants to leave.
void NHUDGameMenu::AddPacketListner() {
    AddListner("SYNC_GAME_END", {this, [this](HubProxy&, const HubMessage&) { _question.Withdraw(); }});
}

// ---- options ----

void NHUDOption::OnInit() {
    BindAllToggles();
    BindSensitivitySliders();
    NHUDBase::Hide();
}

// Lets a group of toggles change an option. The index of the toggle that is on is the option's value.
void NHUDOption::BindToggles(const Toggles& group, const std::function<void(int)>& applyOption) {
    for (int i = 0; i < static_cast<int>(group.size()); ++i)
        if (Toggle* toggle = group[static_cast<std::size_t>(i)].Get())
            toggle->onChange.Add({this, [toggle, applyOption, i] {
                                      if (toggle->isOn) applyOption(i);
                                  }});
}

// Binds an option that has one toggle for "on" and one for "off".
void NHUDOption::BindOnAndOff(const Toggles& group, void (*applyOption)(bool isOn)) {
    BindToggles(group, [applyOption](int index) { applyOption(index == kOnToggle); });
}

// Connects the toggles of each option with the function that changes the option.
void NHUDOption::BindAllToggles() {
    const auto changeEffectLevel = [](int index) {
        GameOption::ChangeEffectLevel(static_cast<eEffectLevel>(index));
    };
    BindToggles(_GraphicQuality, [this](int index) { ChangeQuality(static_cast<eGraphicQuality>(index)); });
    BindOnAndOff(_WorldLight, &GameOption::ActiveWorldLight);
    BindOnAndOff(_ModelLight, &GameOption::ActiveCharLight);
    BindOnAndOff(_Sound, &GameOption::ActiveSound);
    BindToggles(_Effect, changeEffectLevel);
    BindOnAndOff(_PostProc, &GameOption::PostProcessingEnable);
}

void NHUDOption::ChangeQuality(eGraphicQuality quality) {
    GameOption::SetGraphicQuality(quality);
    GameOption::Save();
    ShowOptions();  // updates the post-processing option, which the quality level also changes
}

// The sensitivity changes at once, but is saved only when the slider has rested for a moment.
void NHUDOption::BindSensitivitySliders() {
    constexpr double kSaveDelay = 0.3;  // seconds
    for (std::size_t i = 0; i < _Turning.size(); ++i)
        if (Slider* slider = _Turning[i].Get())
            slider->onChange.Add({this, [this, slider, i] {
                                      SensitivityOf(i) = slider->value;
                                      ShowSensitivity();
                                      _delayedSave.Stop();
                                      _delayedSave = CallLater(kSaveDelay, &GameOption::Save);
                                  }});
}

void NHUDOption::Show() {
    _usesTouch = Controls::Instance().usesTouch;
    ShowOptions();
    NHUDWindow::Show();
}

void NHUDOption::Hide() {
    if (_delayedSave.IsRunning()) GameOption::Save();
    _delayedSave.Stop();
    NHUDBase::Hide();
}

// The player has pressed Escape in the settings: shows the game menu again.
void NHUDOption::OnBack() { MatchEvents::Instance().menuRequested(); }

// Sets the toggles and sliders to the current options.
void NHUDOption::ShowOptions() {
    const auto& options = GameOption::Current();
    SelectToggle(_GraphicQuality, static_cast<int>(options.GraphicQuality));
    SelectOnOrOff(_WorldLight, options.WordlLight);
    SelectOnOrOff(_ModelLight, options.ModelLight);
    SelectOnOrOff(_Sound, options.PlaySound);
    SelectToggle(_Effect, static_cast<int>(options.EffectLevel));
    SelectOnOrOff(_PostProc, options.PostProcessing);
    ShowSensitivity();
}

float& NHUDOption::SensitivityOf(std::size_t slider) const {
    auto& sensitivity = GameOption::Current().SensitivityOf(_usesTouch);
    return slider == 0 ? sensitivity.normal : sensitivity.scoped;
}

void NHUDOption::ShowSensitivity() {
    for (std::size_t i = 0; i < _Turning.size(); ++i) {
        const float sensitivity = SensitivityOf(i);
        if (_Turning[i]) _Turning[i]->value = sensitivity;
        if (i < _TurningValue.size())
            hud::SetText(_TurningValue[i], std::to_string(GameOption::ToPercent(sensitivity)));
    }
}
