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

void NHUDGameMenu::Show() {
    const bool hasKeys = Keys && !Controls::Instance().usesTouch;
    hud::SetActive(Keys, hasKeys);
    if (Buttons) Buttons->SetLocalPosition({hasKeys ? -Keys->Local().position.x : 0, 0, 0});
    NHUDWindow::Show();
}

// What a player has done so far brings him nothing if he leaves before the end.
void NHUDGameMenu::Onclick_ExitButton() {
    constexpr int kLeaveMatch = 110006, kLeaveRaid = 110676;
    const auto leave = [] { Define::QivClient()->OnExitWorld(QivClient::eReasonExit_Btn); };
    Hide();
    const bool isOver = hud::Mode() && hud::Mode()->phase == GameMode::Phase::Over;
    if (isOver || GameCameraManager::isObserverTeam()) return leave();
    _question.Ask(hud::IsMode(ModeIndex_AIRaid) ? kLeaveRaid : kLeaveMatch, {this, leave},
                  {this, &NHUDGameMenu::Show});
}

void NHUDGameMenu::AddPacketListner() {
    AddListner("SYNC_GAME_END", {this, [this](HubProxy&, const HubMessage&) {
                                     _question.Withdraw();
                                 }});  // nothing is lost now
}

// ---- options ----

void NHUDOption::OnInit() {
    constexpr double kRests = 0.3;  // seconds, then he has let go
    const auto bind = [this](const std::vector<Ref<Toggle>>& group, auto apply) {
        for (int i = 0; i < static_cast<int>(group.size()); ++i)
            if (Toggle* toggle = group[static_cast<std::size_t>(i)].Get())
                toggle->onChange.Add({this, [toggle, apply, i] {
                                          if (toggle->on) apply(i);
                                      }});
    };
    bind(_GraphicQuality, [this](int index) {
        GameOption::SetGraphicQuality(static_cast<eGraphicQuality>(index));
        GameOption::Save();
        ShowChoices();  // it brings its own softness
    });
    bind(_WorldLight, [](int index) { GameOption::ActiveWorldLight(index == 0); });
    bind(_ModelLight, [](int index) { GameOption::ActiveCharLight(index == 0); });
    bind(_Sound, [](int index) { GameOption::ActiveSound(index == 0); });
    bind(_Effect, [](int index) { GameOption::ChangeEffectLevel(static_cast<eEffectLevel>(index)); });
    bind(_PostProc, [](int index) { GameOption::PostProcessingEnable(index == 0); });
    for (std::size_t i = 0; i < _Turning.size(); ++i)
        if (Slider* slider = _Turning[i].Get())
            slider->onChange.Add({this, [this, slider, i] {
                                      SensitivityOf(i) = slider->value;
                                      ShowSensitivity();
                                      _delayedSave.Stop();
                                      _delayedSave = CallLater(kRests, &GameOption::Save);
                                  }});
    NHUDBase::Hide();
}

void NHUDOption::Show() {
    _usesTouch = Controls::Instance().usesTouch;
    ShowChoices();
    NHUDWindow::Show();
}

void NHUDOption::Hide() {
    if (_delayedSave.IsRunning()) GameOption::Save();
    _delayedSave.Stop();
    NHUDBase::Hide();
}

void NHUDOption::OnBack() { MatchEvents::Instance().menuRequested(); }  // where they were opened

void NHUDOption::ShowChoices() {
    const auto& now = GameOption::Current();
    const auto set = [](const std::vector<Ref<Toggle>>& group, int chosen) {
        for (int i = 0; i < static_cast<int>(group.size()); ++i)
            if (const auto& toggle = group[static_cast<std::size_t>(i)]) toggle->on = i == chosen;
    };
    set(_GraphicQuality, static_cast<int>(now.GraphicQuality));
    set(_WorldLight, now.WordlLight ? 0 : 1);
    set(_ModelLight, now.ModelLight ? 0 : 1);
    set(_Sound, now.PlaySound ? 0 : 1);
    set(_Effect, static_cast<int>(now.EffectLevel));
    set(_PostProc, now.PostProcessing ? 0 : 1);
    ShowSensitivity();
}

float& NHUDOption::SensitivityOf(std::size_t slider) const {
    auto& turning = GameOption::Current().SensitivityOf(_usesTouch);
    return slider == 0 ? turning.normal : turning.scoped;
}

void NHUDOption::ShowSensitivity() {
    for (std::size_t i = 0; i < _Turning.size(); ++i) {
        const float part = SensitivityOf(i);
        if (_Turning[i]) _Turning[i]->value = part;
        if (i < _TurningValue.size())
            hud::SetText(_TurningValue[i], std::to_string(GameOption::ToPercent(part)));
    }
}
