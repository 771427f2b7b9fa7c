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

// Settings that are 1 after the player has accepted the texts.
constexpr const char* kAcceptedKeys[] = {Define::KEY_PRIVACY_POLICY, Define::KEY_TERMS_OF_SERVICE};

}  // namespace

bool TermsAndConditionsPopUp::IsAccepted() {
    const auto isAccepted = [](const char* key) { return Settings::Instance().GetInt(key) != 0; };
    return std::ranges::all_of(kAcceptedKeys, isAccepted);
}

// Binds the buttons, and shows which boxes are ticked.
void TermsAndConditionsPopUp::OnCreated() {
    _showTermsWebview->onClick.Set({this, &TermsAndConditionsPopUp::OnClickShowTermsOfServices});
    _showPrivacyWebview->onClick.Set({this, &TermsAndConditionsPopUp::OnClickShowPrivacyPolicy});
    _termsCheckBtn->onClick.Set({this, &TermsAndConditionsPopUp::OnClickTermsCheckBox});
    _privacyCheckBtn->onClick.Set({this, &TermsAndConditionsPopUp::OnClickPrivacyCheckBox});
    _pushAcceptCheckBtn->onClick.Set({this, &TermsAndConditionsPopUp::OnClickPushAcceptCheckBox});
    _confirmBtn->_OnClickEvent.Add({this, &TermsAndConditionsPopUp::Confirm});
    _termsCheckIcon->SetActive(_isCheckedTerms);
    _privacyCheckIcon->SetActive(_isCheckedPrivacy);
    _pushCheckIcon->SetActive(_isCheckedPushAccept);
    _confirmBtn->SetEnable(/*enable=*/false, /*select=*/false);  // until both required boxes are ticked
}

void TermsAndConditionsPopUp::OnStart() {
    if (auto* webView = Elements::webView()) webView->Init();
}

// Enables the confirm button while both required boxes are ticked.
void TermsAndConditionsPopUp::OnFrame() {
    const bool canConfirm = _isCheckedTerms && _isCheckedPrivacy;
    if (_confirmBtn->_enable != canConfirm) _confirmBtn->SetEnable(canConfirm, /*select=*/false);
    WebPages::CloseOnTouch();
}

void TermsAndConditionsPopUp::OnDestroyed() {
    if (auto* webView = Elements::webView()) webView->OnDestroy();
}

void TermsAndConditionsPopUp::Show(Handler<> action) {
    OnAuthHubConnected = std::move(action);
    _uiRoot->SetActive(true);
}

// Stores that the player has accepted the terms, and continues with the login. Clicks don't count while one
// of the texts is open above the button.
void TermsAndConditionsPopUp::Confirm() {
    if (WebPages::IsRunning() || PopupManager::IsActiveIssueToken()) return;
    for (const char* key : kAcceptedKeys) Settings::Instance().Set(key, 1);
    Settings::Instance().Save();
    if (auto* push = Elements::pushMessage()) {
        push->SetAgreeToProvide(_isCheckedPushAccept);
        push->SetNightAgreeToProvide(_isCheckedNightPushaccept);
    }
    Hide();
    const Handler<> onAccepted = std::exchange(OnAuthHubConnected, {});  // runs only once
    onAccepted();
}

// ---- check boxes ----

void TermsAndConditionsPopUp::OnClickTermsCheckBox() {
    _isCheckedTerms = !_isCheckedTerms;
    _termsCheckIcon->SetActive(_isCheckedTerms);
}

void TermsAndConditionsPopUp::OnClickPrivacyCheckBox() {
    _isCheckedPrivacy = !_isCheckedPrivacy;
    _privacyCheckIcon->SetActive(_isCheckedPrivacy);
}

// Ticks or clears the box for push messages. Clearing it also clears the box for push messages at night.
void TermsAndConditionsPopUp::OnClickPushAcceptCheckBox() {
    _isCheckedPushAccept = !_isCheckedPushAccept;
    _pushCheckIcon->SetActive(_isCheckedPushAccept);
    if (auto* push = Elements::pushMessage()) push->SetAgreeToProvide(_isCheckedPushAccept);
    if (!_isCheckedPushAccept && _isCheckedNightPushaccept) OnClickNightPushAcceptCheckBox();
}

// Ticks or clears the box for push messages at night. Ticking it also ticks the box for push messages in
// general.
void TermsAndConditionsPopUp::OnClickNightPushAcceptCheckBox() {
    _isCheckedNightPushaccept = !_isCheckedNightPushaccept;
    _nightPushCheckIcon->SetActive(_isCheckedNightPushaccept);
    if (auto* push = Elements::pushMessage()) push->SetNightAgreeToProvide(_isCheckedNightPushaccept);
    if (_isCheckedNightPushaccept && !_isCheckedPushAccept) OnClickPushAcceptCheckBox();
}

// ---- the texts to accept ----

void TermsAndConditionsPopUp::OnClickShowTermsOfServices() { PopupManager::ShowTermsOfServicePopup(); }
void TermsAndConditionsPopUp::OnClickShowPrivacyPolicy() { PopupManager::ShowPrivacyPolicyPopup(); }

void TermsAndConditionsPopUp::OpenTermsOfService() {
    WebPages::Open(&PlatformDependency::IWebView::OpenTermsOfService);
}
void TermsAndConditionsPopUp::OpenPrivacyPolicy() {
    WebPages::Open(&PlatformDependency::IWebView::OpenPrivacyPolicy);
}
