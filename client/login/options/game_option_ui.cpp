#include "client/login/options/game_option_ui.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/core/ui/message_manager.h"
#include "client/core/ui/popup_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/net/manager.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(GameOptionUi, UiContents, tab_option, ToolTipBox, ToolTipString, QualityButtons, BulletHitLabel,
       GunFlashLabel, BulletTraceLabel, BgmVolumLabel, EffectVolumLabel, NormalSensitivityLabel,
       ZoomSensitivityLabel, BgmVolumSlider, EffectVolumSlider, NormalSensitivitySlider,
       ZoomSensitivitySlider, _aimFixOnBtn, _aimFixOffBtn, _aimAutoFireOnBtn, _aimAutoFireOffBtn, nickName,
       nickNameChange, _uidText, _platformIcon, _pushAccepBtn, _pushDeniedBtn, _nightPushAcceptBtn,
       _nightPushDeniedBtn, _termsOfServiceBtn, _privacyPolicyBtn, _logoutButton, _localizingDropdown,
       _regionDropdown, _couponInput, _pasteBtn, _requestBtn, _loadingRoot)
METHODS(GameOptionUi, OnTabToggleValueChange, ShowTipBox, HideTipBox, SetHighQuality, SetMidQuality,
        SetLowQuality, IncreaseGradeGunPointFlash, DecreaseGradeGunPointFlash, IncreaseGradeBulletHits,
        DecreaseGradeBulletHits, IncreaseGradeBulletTrace, DecreaseGradeBulletTrace, AddBgmSound, SubBgmSound,
        SetBgmSound, AddEffectSound, SubEffectSound, SetEffectSound, AddNormalMouseSens, SubNormalMouseSens,
        SetMouseSens, AddZoomMouseSens, SubZoomMouseSens, SetZoomMouseSens, SaveBtn, DefaultBtn, CloseBtn)
REGISTER_COMPONENT(GameOptionUi)

namespace {

constexpr int kSaveQuestion = 100471;
constexpr int kSettingsSaved = 100474;
constexpr int kRestoreDefaultsQuestion = 100476;
constexpr int kNewQualityAfterSaving = 100911;  // "The new quality applies once you save."
constexpr int kFirstEffectLevel = 100468;       // "High"; "Low" and "Off" follow

// What the page explains when the player touches the button beside a setting.
struct Tip {
    const char* buttonName;
    int textId;
};
constexpr Tip kTips[] = {{"Graphic", 100477},           {"BulletHit", 100478},      {"BulletFlash", 100479},
                         {"BulletTrace", 100480},       {"BgmSound", 100481},       {"EffectSound", 100482},
                         {"NormalSensitivity", 100483}, {"ZoomSensitivity", 100484}};

void ShowEffectLevel(eEffectLevel level, const Ref<UILabelEx>& label) {
    label->SetStringID(kFirstEffectLevel + static_cast<int>(level));
}

// The server may have stored a number that is no level.
eEffectLevel ToValidLevel(eEffectLevel level) {
    return std::clamp(level, eEffectLevel::High, eEffectLevel::Off);
}

}  // namespace

// The widgets that show a setting in percent.
struct GameOptionUi::SliderWidgets {
    const Ref<Label>& label;
    const Ref<Slider>& slider;
};

// Returns the label and the slider that show a setting.
GameOptionUi::SliderWidgets GameOptionUi::WidgetsOf(SliderSetting setting) const {
    switch (setting) {
        case MusicVolume:
            return {.label = BgmVolumLabel, .slider = BgmVolumSlider};
        case SoundEffectVolume:
            return {.label = EffectVolumLabel, .slider = EffectVolumSlider};
        case NormalSensitivity:
            return {.label = NormalSensitivityLabel, .slider = NormalSensitivitySlider};
        case ScopedSensitivity:
        default:
            return {.label = ZoomSensitivityLabel, .slider = ZoomSensitivitySlider};
    }
}

// Returns the game option behind a slider, from 0 to 1, for reading and writing.
float& GameOptionUi::OptionOf(SliderSetting setting) const {
    auto& options = GameOption::Current();
    switch (setting) {
        case MusicVolume:
            return options.BgmSound;
        case SoundEffectVolume:
            return options.EffectSound;
        case NormalSensitivity:
            return options.SensitivityOf(_usesTouch).normal;
        case ScopedSensitivity:
        default:
            return options.SensitivityOf(_usesTouch).scoped;
    }
}

// Returns the setting as the options hold it, without unsaved changes. Volumes are 0 while the sound is off.
int GameOptionUi::SavedPercent(SliderSetting setting) const {
    const bool isMuted = IsVolume(setting) && !_hasSound;
    return isMuted ? 0 : GameOption::ToPercent(OptionOf(setting));
}

// ---- opening and closing the page ----

void GameOptionUi::OnStart() {
    InitAccountTab();
    InitCouponTab();
    InitControlTab();
    InitializeLanguageUi();
    InitializeRegionUi();
}

// Opens the page with the saved options on its first tab. Coupons are not offered on iOS.
void GameOptionUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    LoadSetting();
    HideTipBox();
    tab_option->Set(true);  // selects the first tab
    if (ServiceManager::Instance().servicePlatform == eServicePlatform::mobile_ios) {
        const auto couponTab = tab_option->Owner().Parent()->Child("tab_Coupon");
        if (couponTab) couponTab->SetActive(false);
    }
    nickName->text = MyInfo::Instance().NickName;
}

void GameOptionUi::Hide() {
    UiContents::Hide();
    Define::SoundMgr().UpdateSoundObj();  // back to the saved volumes, if the player has tried others
}

// Shows or hides the content of a tab when the tab is selected or another one takes its place. Selecting the
// coupon tab also puts the cursor into its input.
void GameOptionUi::OnTabToggleValueChange(Ref<Toggle> caller, Ref<SceneObject> tabTarget,
                                          Ref<UIButtonContainer> callerBtn) {
    tabTarget->SetActive(caller->isOn);
    if (callerBtn) callerBtn->SetSelect(caller->isOn);
    if (caller->isOn && _couponInput->IsRunning()) _couponInput->Focus();
    HideTipBox();
}

// Closes the page. If there are unsaved changes, the player is asked whether to save them.
void GameOptionUi::CloseBtn() {
    const auto close = [this] { LobbyScene::instance()->ClosePage(contentsKey); };
    if (!IsOptionChanged()) return close();
    const auto saveAndClose = [this, close] {
        SaveSetting();
        close();
    };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, kSaveQuestion, {this, saveAndClose}, {this, close});
}

// ---- the working copy ----

// Copies the saved options into the page's working copy, and shows them. The player changes only this copy
// until SaveSetting().
void GameOptionUi::LoadSetting() {
    const auto& options = GameOption::Current();
    BulletHits = ToValidLevel(options.BulletHits);
    BulletTrace = ToValidLevel(options.BulletTraceEffect);
    GunPointFlash = ToValidLevel(options.GunPointFlash);
    GraphicGrade = options.GraphicQuality;
    _hasSound = options.PlaySound;
    _usesTouch = Controls::Instance().usesTouch;
    for (int i = 0; i < kSliderCount; ++i) LoadSlider(SliderSetting(i));
    UpdateUi();
}

// Shows the working copy and the account, and clears the input for coupons, as if the page had just been
// opened.
void GameOptionUi::UpdateUi() {
    ShowEffectLevel(GunPointFlash, GunFlashLabel);
    ShowEffectLevel(BulletHits, BulletHitLabel);
    ShowEffectLevel(BulletTrace, BulletTraceLabel);
    SelectQualityButton();
    UpdateSocialTabUi();
    _couponInput->text = "";
    OnToggleAimFix(GameOption::IsFireButtonFix());
    OnToggleAutoFire(false);
}

// Whether the working copy contains changes that aren't saved.
bool GameOptionUi::IsOptionChanged() const {
    const auto& options = GameOption::Current();
    for (int i = 0; i < kSliderCount; ++i)
        if (SavedPercent(SliderSetting(i)) != _percentages[i]) return true;
    const bool areEffectsChanged = BulletHits != options.BulletHits ||
                                   BulletTrace != options.BulletTraceEffect ||
                                   GunPointFlash != options.GunPointFlash;
    return areEffectsChanged || GraphicGrade != options.GraphicQuality || _hasSound != options.PlaySound;
}

// Applies the page's working copy of the options, and saves it.
void GameOptionUi::SaveSetting() {
    auto& options = GameOption::Current();
    options.BulletHits = BulletHits;
    options.BulletTraceEffect = BulletTrace;
    options.GunPointFlash = GunPointFlash;
    options.PlaySound = _hasSound;
    for (int i = 0; i < kSliderCount; ++i) SaveSlider(SliderSetting(i));
    GameOption::SetGraphicQuality(GraphicGrade);  // also applies the other options
    GameOption::Save();
}

void GameOptionUi::SetDefaultSetting() {
    GameOption::InitDefaultOption();
    GameOption::Save();
    LoadSetting();
}

void GameOptionUi::SaveBtn() {
    SaveSetting();
    PopupManager::ShowCommonPopup(ePopupType::OneButton, kSettingsSaved, {}, {});
}

void GameOptionUi::DefaultBtn() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, kRestoreDefaultsQuestion,
                                  {this, &GameOptionUi::SetDefaultSetting}, {});
}

// ---- graphics and sound ----

// Selects a quality, and reminds the player that it applies after saving.
void GameOptionUi::SetQuality(eGraphicQuality quality) {
    constexpr float kMessageSeconds = 1;
    GraphicGrade = quality;
    SelectQualityButton();
    MessageManager::ReleaseMessage(_messageID_100911);  // the new reminder replaces the last one
    _messageID_100911 = MessageManager::AddMessage(kNewQualityAfterSaving, kMessageSeconds);
}

void GameOptionUi::SelectQualityButton() {
    const int selected = static_cast<int>(GraphicGrade);
    for (std::size_t i = 0; i < QualityButtons.size(); ++i)
        QualityButtons[i]->SetSelect(static_cast<int>(i) == selected);
}

// Moves an effect's level towards Off, or towards High with negative `steps`, and shows the new level's name.
void GameOptionUi::ChangeEffectLevel(eEffectLevel& level, int steps, const Ref<UILabelEx>& label) {
    const int lowest = static_cast<int>(eEffectLevel::Off);
    level = static_cast<eEffectLevel>(std::clamp(static_cast<int>(level) + steps, 0, lowest));
    ShowEffectLevel(level, label);
}

// Copies a setting from the options into the working copy, and shows it.
void GameOptionUi::LoadSlider(SliderSetting setting) {
    _percentages[setting] = std::clamp(SavedPercent(setting), 0, 100);
    ShowSlider(setting);
}

// Copies a slider's value to the options. While the sound is off, its sliders show 0, and the options keep
// the volumes for later.
void GameOptionUi::SaveSlider(SliderSetting setting) {
    const bool isMuted = IsVolume(setting) && !_hasSound;
    if (!isMuted) OptionOf(setting) = static_cast<float>(_percentages[setting]) / 100;
}

void GameOptionUi::ShowSlider(SliderSetting setting) {
    const SliderWidgets control = WidgetsOf(setting);
    control.slider->value = static_cast<float>(_percentages[setting]) / 100;
    control.label->text = std::to_string(_percentages[setting]);
}

// Handles the buttons beside a slider, which change the setting by one percent.
void GameOptionUi::ChangeByPercent(SliderSetting setting, int difference) {
    _percentages[setting] = std::clamp(_percentages[setting] + difference, 0, 100);
    ShowSlider(setting);
    PreviewVolume(setting);
}

// Changes a setting to the value of its slider, which the player has moved.
void GameOptionUi::ApplySlider(SliderSetting setting) {
    const SliderWidgets control = WidgetsOf(setting);
    _percentages[setting] = static_cast<int>(RoundHalfToEven(control.slider->value * 100));
    control.label->text = std::to_string(_percentages[setting]);
    PreviewVolume(setting);
}

// Lets the player hear a changed volume before it is saved. If the sound was off, turning one volume up
// switches it on again, and the other volume returns to its saved value.
void GameOptionUi::PreviewVolume(SliderSetting setting) {
    if (!IsVolume(setting)) return;
    if (!_hasSound && _percentages[setting] > 0) {
        _hasSound = true;
        LoadSlider(setting == MusicVolume ? SoundEffectVolume : MusicVolume);
    }
    const float music = static_cast<float>(_percentages[MusicVolume]) / 100;
    const float effects = static_cast<float>(_percentages[SoundEffectVolume]) / 100;
    Define::SoundMgr().PreviewVolumes(music, effects);
    if (setting == SoundEffectVolume) PlaySampleSound();
}

// Plays a sound that demonstrates the volume, but not in every frame while the player drags the slider.
void GameOptionUi::PlaySampleSound() {
    constexpr double kPause = 0.15;  // seconds between two sounds
    const double now = World::current->clock.realTime;
    if (now - _lastSampleTime < kPause) return;
    _lastSampleTime = now;
    Define::SoundMgr().PlaySound("ui_click", /*source=*/nullptr, /*isFromOtherPlayer=*/false);
}

// ---- controls ----

// Binds the two buttons that decide whether the fire button stays in its place or follows the finger. The
// buttons for automatic firing are hidden, because matches don't support it.
void GameOptionUi::InitControlTab() {
    _aimFixOnBtn->_OnClickEvent.Add({this, [this] { OnToggleAimFix(true); }});
    _aimFixOffBtn->_OnClickEvent.Add({this, [this] { OnToggleAimFix(false); }});
    for (const auto& button : {_aimAutoFireOnBtn, _aimAutoFireOffBtn})
        if (button) button->Owner().SetActive(false);
}

// Saves whether the fire button stays in its place, and selects the matching button.
void GameOptionUi::OnToggleAimFix(bool isFix) {
    _aimFixOnBtn->SetSelect(isFix);
    _aimFixOffBtn->SetSelect(!isFix);
    GameOption::SetIsFireButtonFix(isFix);
}

void GameOptionUi::OnToggleAutoFire(bool isAutoFire) {
    if (_aimAutoFireOnBtn) _aimAutoFireOnBtn->SetSelect(isAutoFire);
    if (_aimAutoFireOffBtn) _aimAutoFireOffBtn->SetSelect(!isAutoFire);
    GameOption::SetAimAutoFire(isAutoFire);
}

// ---- tips ----

// Explains a setting. `button` is the one that the player touches; the tip appears at its height.
void GameOptionUi::ShowTipBox(Ref<SceneObject> button) {
    const auto tip = std::ranges::find(kTips, button->name, &Tip::buttonName);
    const bool hasText = tip != std::end(kTips);
    ToolTipString->Owner().SetActive(hasText);
    if (hasText) ToolTipString->SetStringID(tip->textId);

    SceneObject& box = ToolTipBox->Owner();
    box.SetActive(true);
    glm::vec3 position = box.WorldPose().position;
    position.y = button->WorldPose().position.y;
    box.SetPosition(position);
}

void GameOptionUi::HideTipBox() { ToolTipBox->Owner().SetActive(false); }
