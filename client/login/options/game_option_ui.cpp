#include "client/login/options/game_option_ui.h"

#include <algorithm>
#include <cctype>
#include <map>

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

// What is set in percent, and the part of 1 that it stands for in the options.
struct GameOptionUi::PercentageControl {
    const Ref<Label>& label;
    const Ref<Slider>& slider;
    float& option;
};

GameOptionUi::PercentageControl GameOptionUi::ControlOf(Percentage which) const {
    auto& options = GameOption::Current();
    switch (which) {
        case Bgm:
            return {BgmVolumLabel, BgmVolumSlider, options.BgmSound};
        case Effect:
            return {EffectVolumLabel, EffectVolumSlider, options.EffectSound};
        case NormalSens:
            return {NormalSensitivityLabel, NormalSensitivitySlider,
                    options.SensitivityOf(_usesTouch).normal};
        default:
            return {ZoomSensitivityLabel, ZoomSensitivitySlider, options.SensitivityOf(_usesTouch).scoped};
    }
}

int GameOptionUi::CurrentPercent(Percentage which) const {
    const bool isVolume = which == Bgm || which == Effect;
    return isVolume && !_hasSound ? 0 : GameOption::ToPercent(ControlOf(which).option);
}

// ---- coming and going ----

void GameOptionUi::OnStart() {
    InitAccountTab();
    InitCouponTab();
    InitControlTab();
    InitializeLanguageUi();
    InitializeRegionUi();
}

void GameOptionUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    LoadSetting();
    HideTipBox();
    tab_option->Set(true);
    if (ServiceManager::Instance().servicePlatform == eServicePlatform::mobile_ios)
        if (const auto coupons = tab_option->Owner().Parent()->Child("tab_Coupon")) coupons->SetActive(false);
    nickName->text = MyInfo::Instance().NickName;
}

void GameOptionUi::Hide() {
    UiContents::Hide();
    Define::SoundMgr().UpdateSoundObj();  // what wasn't saved is over
}

void GameOptionUi::OnTabToggleValueChange(Ref<Toggle> caller, Ref<SceneObject> tabTarget,
                                          Ref<UIButtonContainer> callerBtn) {
    tabTarget->SetActive(caller->on);
    if (callerBtn) callerBtn->SetSelect(caller->on);
    if (caller->on && _couponInput->IsRunning()) _couponInput->Focus();
    HideTipBox();
}

void GameOptionUi::CloseBtn() {
    const auto close = [this] { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); };
    if (!IsOptionChanged()) return close();
    const auto saveFirst = [this, close] {
        SaveSetting();
        close();
    };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, 100471, {this, saveFirst}, {this, close});
}

// ---- the working copy ----

void GameOptionUi::LoadSetting() {
    const auto& options = GameOption::Current();
    BulletHits = options.BulletHits;
    BulletTrace = options.BulletTraceEffect;
    GunPointFlash = options.GunPointFlash;
    GraphicGrade = options.GraphicQuality;
    _hasSound = options.PlaySound;
    _usesTouch = Controls::Instance().usesTouch;
    for (int i = 0; i < kPercentageCount; ++i) values[i] = CurrentPercent(Percentage(i));
    UpdateUi();
}

void GameOptionUi::UpdateUi() {
    Grade(GunPointFlash, 0, GunFlashLabel);
    Grade(BulletHits, 0, BulletHitLabel);
    Grade(BulletTrace, 0, BulletTraceLabel);
    for (int i = 0; i < kPercentageCount; ++i) ChangePercentage(Percentage(i), 0);
    for (std::size_t i = 0; i < QualityButtons.size(); ++i)
        QualityButtons[i]->SetSelect(static_cast<int>(i) == static_cast<int>(GraphicGrade));
    UpdateSocialTabUi();
    _couponInput->text = "";
    OnToggleAimFix(GameOption::IsFireButtonFix());
    OnToggleAutoFire(false);
}

bool GameOptionUi::IsOptionChanged() const {
    const auto& options = GameOption::Current();
    for (int i = 0; i < kPercentageCount; ++i)
        if (CurrentPercent(Percentage(i)) != values[i]) return true;
    return _hasSound != options.PlaySound || BulletHits != options.BulletHits ||
           BulletTrace != options.BulletTraceEffect || GunPointFlash != options.GunPointFlash ||
           GraphicGrade != options.GraphicQuality;
}

void GameOptionUi::SaveSetting() {
    auto& options = GameOption::Current();
    options.BulletHits = BulletHits;
    options.BulletTraceEffect = BulletTrace;
    options.GunPointFlash = GunPointFlash;
    options.PlaySound = _hasSound;
    for (int i = _hasSound ? Bgm : NormalSens; i < kPercentageCount; ++i)
        ControlOf(Percentage(i)).option = static_cast<float>(values[i]) / 100;
    GameOption::SetGraphicQuality(GraphicGrade);
    GameOption::Save();
}

void GameOptionUi::SetDefaultSetting() {
    GameOption::InitDefaultOption();
    GameOption::Save();
    LoadSetting();
}

void GameOptionUi::SaveBtn() {
    SaveSetting();
    PopupManager::ShowCommonPopup(ePopupType::OneButton, 100474, {}, {});
}
void GameOptionUi::DefaultBtn() {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, 100476, {this, &GameOptionUi::SetDefaultSetting},
                                  {});
}

// ---- pictures and sounds ----

void GameOptionUi::SetQuality(eGraphicQuality quality) {
    GraphicGrade = quality;
    for (std::size_t i = 0; i < QualityButtons.size(); ++i)
        QualityButtons[i]->SetSelect(static_cast<int>(i) == static_cast<int>(quality));
    MessageManager::ReleaseMessage(_messageID_100911);
    _messageID_100911 = MessageManager::AddMessage(100911, 1);
}

void GameOptionUi::Grade(eEffectLevel& level, int steps, const Ref<UILabelEx>& label) {
    level = eEffectLevel(std::clamp(static_cast<int>(level) + steps, 0, static_cast<int>(eEffectLevel::Off)));
    label->SetStringID(100468 + static_cast<int>(level));
}

void GameOptionUi::ChangePercentage(Percentage which, int by) {
    values[which] = std::clamp(values[which] + by, 0, 100);
    const PercentageControl dial = ControlOf(which);
    dial.slider->value = static_cast<float>(values[which]) / 100;
    dial.label->text = std::to_string(values[which]);
    if (by != 0) PreviewVolume(which);
}

void GameOptionUi::ApplySlider(Percentage which) {
    const PercentageControl dial = ControlOf(which);
    values[which] = static_cast<int>(RoundHalfToEven(dial.slider->value * 100));
    dial.label->text = std::to_string(values[which]);
    PreviewVolume(which);
}

// Whoever turns a volume hears what he does, also before he saves it. If a match was left with its sound off,
// the other volume comes back, too.
void GameOptionUi::PreviewVolume(Percentage which) {
    if (which != Bgm && which != Effect) return;
    if (values[which] > 0 && !std::exchange(_hasSound, true)) {
        const Percentage other = which == Bgm ? Effect : Bgm;
        values[other] = CurrentPercent(other);
        ChangePercentage(other, 0);
    }
    auto& sounds = Define::SoundMgr();
    sounds.PreviewVolumes(static_cast<float>(values[Bgm]) / 100, static_cast<float>(values[Effect]) / 100);
    constexpr double kPause = 0.15;  // seconds between two samples, while he drags
    const double now = World::current->clock.realTime;
    if (which != Effect || now - lastPreviewTime < kPause) return;
    lastPreviewTime = now;
    sounds.PlaySound("ui_click", nullptr, false);
}

// ---- controls ----

void GameOptionUi::InitControlTab() {
    _aimFixOnBtn->_OnClickEvent.Add({this, [this] { OnToggleAimFix(true); }});
    _aimFixOffBtn->_OnClickEvent.Add({this, [this] { OnToggleAimFix(false); }});
    for (const auto& button : {_aimAutoFireOnBtn, _aimAutoFireOffBtn})
        if (button) button->Owner().SetActive(false);
}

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

void GameOptionUi::ShowTipBox(Ref<SceneObject> button) {
    static constexpr const char* names[] = {"Graphic",           "BulletHit",      "BulletFlash",
                                            "BulletTrace",       "BgmSound",       "EffectSound",
                                            "NormalSensitivity", "ZoomSensitivity"};
    const auto known = std::ranges::find(names, button->name);
    ToolTipString->Owner().SetActive(known != std::end(names));
    if (known != std::end(names))
        ToolTipString->SetStringID(100477 + static_cast<int>(known - std::begin(names)));

    SceneObject& box = ToolTipBox->Owner();
    box.SetActive(true);
    glm::vec3 place = box.Global().position;
    place.y = button->Global().position.y;
    box.SetPosition(place);
}

void GameOptionUi::HideTipBox() { ToolTipBox->Owner().SetActive(false); }
