#include "client/login/terms_and_conditions_popup.h"

#include "client/core/define.h"
#include "client/core/ui/popup_manager.h"
#include "client/login/web_pages.h"
#include "engine/assets/settings.h"
#include "engine/scene/class_info.h"

using namespace engine;
using PlatformDependency::Elements;

FIELDS(TermsAndConditionsPopUp, void, _isCheckedTerms, _isCheckedPrivacy, _isCheckedPushAccept,
       _isCheckedNightPushaccept, _uiRoot, _termsCheckIcon, _privacyCheckIcon, _pushCheckIcon,
       _nightPushCheckIcon, _confirmBtn, _showTermsWebview, _showPrivacyWebview, _termsCheckBtn,
       _privacyCheckBtn, _pushAcceptCheckBtn)
METHODS(TermsAndConditionsPopUp, OnClickNightPushAcceptCheckBox)
REGISTER_COMPONENT(TermsAndConditionsPopUp)

namespace {

constexpr const char* kAccepted[] = {Define::KEY_PRIVACY_POLICY, Define::KEY_TERMS_OF_SERVICE};

}  // namespace

bool TermsAndConditionsPopUp::IsAccepted() {
    return std::ranges::all_of(kAccepted, [](auto* key) { return Settings::Instance().GetInt(key) != 0; });
}

void TermsAndConditionsPopUp::OnCreated() {
    using Click = void (TermsAndConditionsPopUp::*)();
    const std::pair<Ref<Button>, Click> buttons[] = {
        {_showTermsWebview, &TermsAndConditionsPopUp::OnClickShowTermsOfServices},
        {_showPrivacyWebview, &TermsAndConditionsPopUp::OnClickShowPrivacyPolicy},
        {_termsCheckBtn, &TermsAndConditionsPopUp::OnClickTermsCheckBox},
        {_privacyCheckBtn, &TermsAndConditionsPopUp::OnClickPrivacyCheckBox},
        {_pushAcceptCheckBtn, &TermsAndConditionsPopUp::OnClickPushAcceptCheckBox},
    };
    for (const auto& [button, click] : buttons) button->onClick.Set({this, click});
    _confirmBtn->_OnClickEvent.Add({this, &TermsAndConditionsPopUp::Confirm});
    _termsCheckIcon->SetActive(_isCheckedTerms);
    _privacyCheckIcon->SetActive(_isCheckedPrivacy);
    _pushCheckIcon->SetActive(_isCheckedPushAccept);
    _confirmBtn->SetEnable(false, false);
}

void TermsAndConditionsPopUp::OnStart() {
    if (auto* page = Elements::webView()) page->Init();
}

void TermsAndConditionsPopUp::OnFrame() {
    const bool mayConfirm = _isCheckedTerms && _isCheckedPrivacy;
    if (_confirmBtn->_enable != mayConfirm) _confirmBtn->SetEnable(mayConfirm, false);
    WebPages::CloseOnTouch();
}

void TermsAndConditionsPopUp::OnDestroyed() {
    if (auto* page = Elements::webView()) page->OnDestroy();
}

void TermsAndConditionsPopUp::Show(Handler<> action) {
    OnAuthHubConnected = std::move(action);
    _uiRoot->SetActive(true);
}

void TermsAndConditionsPopUp::Confirm() {
    if (WebPages::IsRunning() || PopupManager::IsActiveIssueToken()) return;
    for (const char* key : kAccepted) Settings::Instance().Set(key, 1);
    Settings::Instance().Save();
    if (auto* push = Elements::pushMessage()) {
        push->SetAgreeToProvide(_isCheckedPushAccept);
        push->SetNightAgreeToProvide(_isCheckedNightPushaccept);
    }
    Hide();
    std::exchange(OnAuthHubConnected, {})();
}

// ---- ticks ----

void TermsAndConditionsPopUp::OnClickTermsCheckBox() {
    _isCheckedTerms = !_isCheckedTerms;
    _termsCheckIcon->SetActive(_isCheckedTerms);
}

void TermsAndConditionsPopUp::OnClickPrivacyCheckBox() {
    _isCheckedPrivacy = !_isCheckedPrivacy;
    _privacyCheckIcon->SetActive(_isCheckedPrivacy);
}

void TermsAndConditionsPopUp::OnClickPushAcceptCheckBox() {
    _isCheckedPushAccept = !_isCheckedPushAccept;
    _pushCheckIcon->SetActive(_isCheckedPushAccept);
    if (auto* push = Elements::pushMessage()) push->SetAgreeToProvide(_isCheckedPushAccept);
    if (!_isCheckedPushAccept && _isCheckedNightPushaccept) OnClickNightPushAcceptCheckBox();
}

void TermsAndConditionsPopUp::OnClickNightPushAcceptCheckBox() {
    _isCheckedNightPushaccept = !_isCheckedNightPushaccept;
    _nightPushCheckIcon->SetActive(_isCheckedNightPushaccept);
    if (auto* push = Elements::pushMessage()) push->SetNightAgreeToProvide(_isCheckedNightPushaccept);
    if (_isCheckedNightPushaccept && !_isCheckedPushAccept) OnClickPushAcceptCheckBox();
}

// ---- the texts ----

void TermsAndConditionsPopUp::OnClickShowTermsOfServices() { PopupManager::ShowTermsOfServicePopup(); }
void TermsAndConditionsPopUp::OnClickShowPrivacyPolicy() { PopupManager::ShowPrivacyPolicyPopup(); }

void TermsAndConditionsPopUp::OpenTermsOfService() {
    WebPages::Open(&PlatformDependency::IWebView::OpenTermsOfService);
}
void TermsAndConditionsPopUp::OpenPrivacyPolicy() {
    WebPages::Open(&PlatformDependency::IWebView::OpenPrivacyPolicy);
}
