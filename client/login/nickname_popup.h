// Asks for a name and checks it. What is done with it is up to whoever asked.
#pragma once

#include <string>

#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_label_ex.h"
#include "engine/ui/button.h"
#include "engine/ui/text_input.h"

class NickNamePopup : public UiContents {
public:
    enum eCurrState : int { Create, Change };  // Change asks again before it takes the name
    using OnNameChosen = engine::Handler<const std::string&>;

    eCurrState _currState = Create;
    engine::Ref<engine::SceneObject> createNickNameParent, changeNickNameParent, failParent, recheckParent;
    engine::Ref<engine::TextInput> createNickNameInput, changeNickNameInput;
    engine::Ref<engine::Label> createNickNameLabel, changeNickNameLabel;
    engine::Ref<engine::Button> createNickNameConfirmBtn, changeNickNameConfirmBtn, changeNickNameCancelBtn;
    engine::Ref<UILabelEx> failLabel;
    engine::Ref<engine::Label> recheckLabel;  // the name that is asked about
    engine::Ref<engine::Button> failConfirmBtn, recheckConfirmBtn, recheckCancelBtn, closeBtn;
    HAS_FIELDS(NickNamePopup)

    void ShowCreatePopup(OnNameChosen action);
    static void ShowChangePopup(OnNameChosen action);  // in the lobby

    bool Show() override;
    void ShowCurrView(const std::string& key);  // "create", "change", "fail", "recheck"; none for others
    void SetFailLabel(int stringID) { failLabel->SetStringID(stringID); }
    void SetInteractable(bool interactable);
    void ShowFailure(int stringID);  // the player can try another name
    void BackToInput();
    void OnClose();

private:
    static constexpr int MAX_STRING_LIMIT = 16;

    const engine::Ref<engine::TextInput>& CurrentInput() const;
    std::string NickName() const;
    bool Check();  // shows what is wrong
    void OnCreateConfirm();
    void OnChangeConfirm();
    void OnRecheckConfirm();
};
