// Asks the player for a nickname: for the first one in a login scene, and for another one in the lobby.
//
// The popup checks the name's spelling and passes it to the caller's handler. The handler asks the server,
// and closes the popup or reports a failure with ShowFailure().
#pragma once

#include <string>

#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/button.h"
#include "engine/ui/text_input.h"

class NickNamePopup : public UiContents {
public:
    // Create is the form in which a new player chooses his first name, and Change the form in which a player
    // changes his name. Only Change asks him to confirm the name, with the "recheck" buttons.
    enum eCurrState : int { Create, Change };
    using OnNameChosen = engine::Handler<const std::string&>;

    eCurrState _currState = Create;
    engine::Ref<engine::SceneObject> createNickNameParent, changeNickNameParent, failParent, recheckParent;
    engine::Ref<engine::TextInput> createNickNameInput, changeNickNameInput;
    engine::Ref<engine::Label> createNickNameLabel, changeNickNameLabel;
    engine::Ref<engine::Button> createNickNameConfirmBtn, changeNickNameConfirmBtn, changeNickNameCancelBtn;
    engine::Ref<UILabelEx> failLabel;
    engine::Ref<engine::Label> recheckLabel;  // the new name that the player has to confirm
    engine::Ref<engine::Button> failConfirmBtn, recheckConfirmBtn, recheckCancelBtn, closeBtn;
    HAS_FIELDS(NickNamePopup)

    void ShowCreatePopup(OnNameChosen action);
    static void ShowChangePopup(OnNameChosen action);  // only in the lobby

    bool Show() override;
    void ShowCurrView(const std::string& key);  // "create", "change", "fail" or "recheck"
    void SetFailLabel(int stringID) { failLabel->SetStringID(stringID); }
    void SetInteractable(bool interactable);
    void ShowFailure(int stringID);  // shows why the server refused the name
    void BackToInput();              // lets the player enter another name
    void OnClose();

private:
    static constexpr int MAX_STRING_LIMIT = 16;  // characters that the input fields accept

    const engine::Ref<engine::TextInput>& CurrentInput() const;
    std::string NickName() const;
    bool CheckNickName();
    void BindButtons();
    void BindBackKey();
    void OnCreateConfirm();
    void OnChangeConfirm();
    void OnRecheckConfirm();
};
