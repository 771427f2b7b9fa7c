// Asks, once on each device, whether the player accepts the terms, and whether he wants news.
#pragma once

#include "client/core/ui/ui_button_container.h"
#include "engine/ui/button.h"

class TermsAndConditionsPopUp : public engine::Component {
public:
    bool _isCheckedTerms = false, _isCheckedPrivacy = false;
    bool _isCheckedPushAccept = false, _isCheckedNightPushaccept = false;  // by night, too
    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<engine::SceneObject> _termsCheckIcon, _privacyCheckIcon, _pushCheckIcon, _nightPushCheckIcon;
    engine::Ref<UIButtonContainer> _confirmBtn;
    engine::Ref<engine::Button> _showTermsWebview, _showPrivacyWebview;
    engine::Ref<engine::Button> _termsCheckBtn, _privacyCheckBtn, _pushAcceptCheckBtn;
    HAS_FIELDS(TermsAndConditionsPopUp)

    static bool IsAccepted();  // on this device

    void Show(engine::Handler<> action);  // runs once the player has accepted
    void Hide() { _uiRoot->SetActive(false); }
    void Confirm();

    void OnClickTermsCheckBox();
    void OnClickPrivacyCheckBox();
    void OnClickPushAcceptCheckBox();
    void OnClickNightPushAcceptCheckBox();
    void OnClickShowTermsOfServices();
    void OnClickShowPrivacyPolicy();
    void OpenTermsOfService();  // these two in the web view, if there is one
    void OpenPrivacyPolicy();

private:
    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

    engine::Handler<> OnAuthHubConnected;
};
