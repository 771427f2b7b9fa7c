// The lobby's options: pictures and sounds, controls, the account, language and region, coupons.
//
// What the first tab shows is a working copy: it counts once the player saves. The rest holds at once.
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

    Ref<engine::Toggle> tab_option;  // beside it stands "tab_Coupon"
    Ref<engine::Widget> ToolTipBox;
    Ref<UILabelEx> ToolTipString;

    std::vector<Ref<UIButtonContainer>> QualityButtons;  // by eGraphicQuality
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

    // ---- pictures and sounds ----

    void SetHighQuality() { SetQuality(eGraphicQuality::High); }
    void SetMidQuality() { SetQuality(eGraphicQuality::Medium); }
    void SetLowQuality() { SetQuality(eGraphicQuality::Low); }

    void IncreaseGradeGunPointFlash() { Grade(GunPointFlash, -1, GunFlashLabel); }
    void DecreaseGradeGunPointFlash() { Grade(GunPointFlash, 1, GunFlashLabel); }
    void IncreaseGradeBulletHits() { Grade(BulletHits, -1, BulletHitLabel); }
    void DecreaseGradeBulletHits() { Grade(BulletHits, 1, BulletHitLabel); }
    void IncreaseGradeBulletTrace() { Grade(BulletTrace, -2, BulletTraceLabel); }  // on or off
    void DecreaseGradeBulletTrace() { Grade(BulletTrace, 2, BulletTraceLabel); }

    void AddBgmSound() { ChangePercentage(Bgm, 1); }
    void SubBgmSound() { ChangePercentage(Bgm, -1); }
    void SetBgmSound() { ApplySlider(Bgm); }
    void AddEffectSound() { ChangePercentage(Effect, 1); }
    void SubEffectSound() { ChangePercentage(Effect, -1); }
    void SetEffectSound() { ApplySlider(Effect); }
    void AddNormalMouseSens() { ChangePercentage(NormalSens, 1); }
    void SubNormalMouseSens() { ChangePercentage(NormalSens, -1); }
    void SetMouseSens() { ApplySlider(NormalSens); }
    void AddZoomMouseSens() { ChangePercentage(ZoomSens, 1); }
    void SubZoomMouseSens() { ChangePercentage(ZoomSens, -1); }
    void SetZoomMouseSens() { ApplySlider(ZoomSens); }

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
    void OpenPrivacyPolicy();  // these two in the web view, if there is one
    void OpenTermsOfService();
    void OnClickLogout();
    void OnClickLogin();

private:
    enum Percentage : int { Bgm, Effect, NormalSens, ZoomSens, kPercentageCount };
    struct PercentageControl;

    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

    PercentageControl ControlOf(Percentage which) const;
    int CurrentPercent(Percentage which) const;  // as it counts now
    void LoadSetting();
    void SaveSetting();
    void SetDefaultSetting();
    void UpdateUi();
    void SetQuality(eGraphicQuality quality);
    void Grade(eEffectLevel& level, int steps, const Ref<UILabelEx>& label);
    void ChangePercentage(Percentage which, int by);
    void ApplySlider(Percentage which);
    void PreviewVolume(Percentage which);
    void InitControlTab();

    void InitAccountTab();
    void OnClickNickNameChange();
    void RequestNickName(const std::string& name);
    void UpdateSocialTabUi();
    void CheckPushAccepted();
    void ShowPushToastMessage();
    void SetUserLoginInfomation();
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
    engine::Coroutine ApplyChangeLanguage(eLocalizing languageType);

    void InitializeRegionUi();
    void ShowCurrentRegion();
    void OnRegionDropdownValueChange(int index);
    void LogoutForChangeRegion(const std::string& toRegion);
    void ChangeRegion(const std::string& toRegion);

    eEffectLevel GunPointFlash{}, BulletTrace{}, BulletHits{};
    eGraphicQuality GraphicGrade{};
    int values[kPercentageCount] = {50, 50, 50, 50};
    bool _hasSound = true;    // else both volumes are 0 here, and stay what they were
    bool _usesTouch = false;  // whose turning is shown: that of the hand that opened the page
    int _messageID_100911 = -1;
    double lastPreviewTime = 0;  // of how loud sounds are, when
    engine::CoroutineHandle _changeLanguage, _regionChange, _corotuine;
};
