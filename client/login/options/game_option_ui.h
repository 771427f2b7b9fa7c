// The options page of the lobby: graphics and sound, controls, account, language and region, coupons.
//
// The tab for graphics and sound changes a working copy, which applies after the player has saved it. Changes
// in the other tabs apply at once.
#pragma once

#include <string>
#include <vector>

#include "client/core/ui/localizing_system_manager.h"
#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_drop_down.h"
#include "client/login/options/game_option.h"
#include "client/net/protocol/reward_protocol.h"
#include "engine/ui/button.h"
#include "engine/ui/slider.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

class GameOptionUi : public UiContents {
public:
    template <class T>
    using Ref = engine::Ref<T>;

    Ref<engine::Toggle> tab_option;  // the first tab; the coupon tab is its sibling "tab_Coupon"
    Ref<engine::Widget> ToolTipBox;
    Ref<UILabelEx> ToolTipString;

    std::vector<Ref<UIButtonContainer>> QualityButtons;  // in the order of eGraphicQuality
    Ref<UILabelEx> BulletHitLabel, GunFlashLabel, BulletTraceLabel;
    Ref<engine::Label> BgmVolumLabel, EffectVolumLabel, NormalSensitivityLabel, ZoomSensitivityLabel;
    Ref<engine::Slider> BgmVolumSlider, EffectVolumSlider, NormalSensitivitySlider, ZoomSensitivitySlider;
    Ref<UIButtonContainer> _aimFixOnBtn, _aimFixOffBtn, _aimAutoFireOnBtn, _aimAutoFireOffBtn;

    Ref<engine::Label> nickName, _uidText;
    Ref<engine::Button> nickNameChange;
    Ref<engine::Sprite> _platformIcon;
    Ref<UIButtonContainer> _pushAccepBtn, _pushDeniedBtn, _nightPushAcceptBtn, _nightPushDeniedBtn;
    Ref<engine::Button> _termsOfServiceBtn, _privacyPolicyBtn, _logoutButton;

    Ref<UIDropDown> _localizingDropdown, _regionDropdown;

    Ref<engine::TextInput> _couponInput;
    Ref<engine::Button> _pasteBtn, _requestBtn;
    Ref<engine::SceneObject> _loadingRoot;
    HAS_FIELDS(GameOptionUi)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void Hide() override;

    void OnTabToggleValueChange(Ref<engine::Toggle> caller, Ref<engine::SceneObject> tabTarget,
                                Ref<UIButtonContainer> callerBtn);
    void ShowTipBox(Ref<engine::SceneObject> button);
    void HideTipBox();

    // ---- graphics and sound ----

    void SetHighQuality() { SetQuality(eGraphicQuality::High); }
    void SetMidQuality() { SetQuality(eGraphicQuality::Medium); }
    void SetLowQuality() { SetQuality(eGraphicQuality::Low); }

    // The levels High, Low and Off are numbered from 0. Bullet trails skip Low: they are only on or off.
    void IncreaseGradeGunPointFlash() { ChangeEffectLevel(GunPointFlash, -1, GunFlashLabel); }
    void DecreaseGradeGunPointFlash() { ChangeEffectLevel(GunPointFlash, 1, GunFlashLabel); }
    void IncreaseGradeBulletHits() { ChangeEffectLevel(BulletHits, -1, BulletHitLabel); }
    void DecreaseGradeBulletHits() { ChangeEffectLevel(BulletHits, 1, BulletHitLabel); }
    void IncreaseGradeBulletTrace() { ChangeEffectLevel(BulletTrace, -2, BulletTraceLabel); }
    void DecreaseGradeBulletTrace() { ChangeEffectLevel(BulletTrace, 2, BulletTraceLabel); }

    void AddBgmSound() { ChangeByPercent(MusicVolume, 1); }
    void SubBgmSound() { ChangeByPercent(MusicVolume, -1); }
    void SetBgmSound() { ApplySlider(MusicVolume); }
    void AddEffectSound() { ChangeByPercent(SoundEffectVolume, 1); }
    void SubEffectSound() { ChangeByPercent(SoundEffectVolume, -1); }
    void SetEffectSound() { ApplySlider(SoundEffectVolume); }
    void AddNormalMouseSens() { ChangeByPercent(NormalSensitivity, 1); }
    void SubNormalMouseSens() { ChangeByPercent(NormalSensitivity, -1); }
    void SetMouseSens() { ApplySlider(NormalSensitivity); }
    void AddZoomMouseSens() { ChangeByPercent(ScopedSensitivity, 1); }
    void SubZoomMouseSens() { ChangeByPercent(ScopedSensitivity, -1); }
    void SetZoomMouseSens() { ApplySlider(ScopedSensitivity); }

    void SaveBtn();
    void DefaultBtn();
    void CloseBtn();
    bool IsOptionChanged() const;

    // ---- controls ----

    void OnToggleAimFix(bool isFix);
    void OnToggleAutoFire(bool isAutoFire);

    // ---- the account ----

    void OnTogglePushAccept(bool isOn);
    void OnToggleNightPushAccept(bool isOn);
    void OpenPrivacyPolicy();   // opens a web page, on platforms with a web view
    void OpenTermsOfService();  // opens a web page, on platforms with a web view
    void OnClickLogout();
    void OnClickLogin();

private:
    // The settings that are shown in percent: volumes of music and other sounds, and the sensitivities.
    enum SliderSetting : int {
        MusicVolume,
        SoundEffectVolume,
        NormalSensitivity,
        ScopedSensitivity,
        kSliderCount
    };
    struct SliderWidgets;
    static bool IsVolume(SliderSetting setting) {
        return setting == MusicVolume || setting == SoundEffectVolume;
    }

    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

    SliderWidgets WidgetsOf(SliderSetting setting) const;
    float& OptionOf(SliderSetting setting) const;
    int SavedPercent(SliderSetting setting) const;
    void LoadSlider(SliderSetting setting);
    void SaveSlider(SliderSetting setting);
    void ShowSlider(SliderSetting setting);
    void LoadSetting();
    void SaveSetting();
    void SetDefaultSetting();
    void UpdateUi();
    void SetQuality(eGraphicQuality quality);
    void SelectQualityButton();
    void ChangeEffectLevel(eEffectLevel& level, int steps, const Ref<UILabelEx>& label);
    void ChangeByPercent(SliderSetting setting, int difference);
    void ApplySlider(SliderSetting setting);
    void PreviewVolume(SliderSetting setting);
    void PlaySampleSound();
    void InitControlTab();

    void InitAccountTab();
    void OnClickNickNameChange();
    void ApplyNickname(const std::string& name);
    void ChangeNickname(const std::string& name);
    void OnNicknameAnswer(const std::string& name, int resultCode);
    void UpdateSocialTabUi();
    void CheckPushAccepted();
    void ShowPushToastMessage();
    void SetUserLoginInfomation();
    void ShowAccountKey();
    void LogoutProcess();
    void MoveToLoginScene();
    void OnLogoutFail();
    engine::Coroutine WaitForLogoutResult(engine::Handler<> onSuccess, engine::Handler<> onFail);

    void InitCouponTab();
    void OnClickPasteBtn();
    void OnClickRequestBtn();
    void requestCouponReward(const std::string& couponNumber);
    void responseCouponReward(const QivServerCommon::LobbyProtocol::ANS_COUPON_REWARD& answer);

    void InitializeLanguageUi();
    void ShowCurrentLanguage();
    void OnLocalizingDropdownValueChange(int index);
    engine::Coroutine ApplyChangeLanguage(eLocalizing language) { return ChangeLanguage(language); }
    engine::Coroutine ChangeLanguage(eLocalizing language);
    engine::Coroutine LoadLanguageAssets(eLocalizing languageType);
    static void SwitchLanguage(eLocalizing language);

    void InitializeRegionUi();
    void ShowCurrentRegion();
    void OnRegionDropdownValueChange(int index);
    void LogoutForChangeRegion(const std::string& toRegion);
    void ChangeRegion(const std::string& toRegion);

    // The working copy of the options for graphics and sound.
    eEffectLevel GunPointFlash{}, BulletTrace{}, BulletHits{};  // muzzle flashes, trails, and marks on walls
    eGraphicQuality GraphicGrade{};
    int _percentages[kSliderCount] = {50, 50, 50, 50};
    bool _hasSound = true;  // false: both volumes are shown as 0, but the saved ones are kept

    bool _usesTouch = false;     // whether the page shows the sensitivity for touch, or for the mouse
    int _messageID_100911 = -1;  // the last message about a new graphics quality
    double _lastSampleTime = 0;  // when a sound was played last to demonstrate the volume, in seconds
    engine::CoroutineHandle _changeLanguage, _regionChange, _corotuine;
};
