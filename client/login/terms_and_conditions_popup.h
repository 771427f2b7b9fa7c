// Asks the player, once on each device, to accept the terms of service and the privacy policy. Push messages
// with news are optional.
#pragma once

#include "client/core/ui/ui_button_container.h"
#include "engine/ui/button.h"

class TermsAndConditionsPopUp : public engine::Component {
public:
    // Whether each check box is ticked.
    bool _isCheckedTerms = false, _isCheckedPrivacy = false;
    bool _isCheckedPushAccept = false;       // push messages
    bool _isCheckedNightPushaccept = false;  // push messages at night
    engine::Ref<engine::SceneObject> _uiRoot;
    engine::Ref<engine::SceneObject> _termsCheckIcon, _privacyCheckIcon, _pushCheckIcon, _nightPushCheckIcon;
    engine::Ref<UIButtonContainer> _confirmBtn;
    engine::Ref<engine::Button> _showTermsWebview, _showPrivacyWebview;
    engine::Ref<engine::Button> _termsCheckBtn, _privacyCheckBtn, _pushAcceptCheckBtn;
    HAS_FIELDS(TermsAndConditionsPopUp)

    static bool IsAccepted();  // whether a player has accepted the terms on this device

    void Show(engine::Handler<> action);  // `action` runs after the player has accepted the terms
    void Hide() { _uiRoot->SetActive(false); }
    void Confirm();

    void OnClickTermsCheckBox();
    void OnClickPrivacyCheckBox();
    void OnClickPushAcceptCheckBox();
    void OnClickNightPushAcceptCheckBox();
    void OnClickShowTermsOfServices();
    void OnClickShowPrivacyPolicy();
    // Both open a web page, on platforms with a web view.
    void OpenTermsOfService();
    void OpenPrivacyPolicy();

private:
    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroyed() override;

    engine::Handler<> OnAuthHubConnected;  // runs after the player has accepted the terms
};
