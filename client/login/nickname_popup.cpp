#include "client/login/nickname_popup.h"

#include "client/core/ui/page_popup.h"
#include "client/data/text_filter.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(NickNamePopup, UiContents, _currState, createNickNameParent, createNickNameInput, createNickNameLabel,
       createNickNameConfirmBtn, changeNickNameParent, changeNickNameInput, changeNickNameLabel,
       changeNickNameConfirmBtn, changeNickNameCancelBtn, failParent, failLabel, failConfirmBtn,
       recheckParent, recheckLabel, recheckConfirmBtn, recheckCancelBtn, closeBtn)
METHODS(NickNamePopup, BackToInput)
REGISTER_COMPONENT(NickNamePopup)

namespace {

struct Asker {
    NickNamePopup::OnNameChosen _nextSequence;
    static Asker& Instance() { return ProcessState::Of<Asker>(); }
};

// The text that says what is wrong with a name; 0 if it will do.
int FaultOf(const std::string& name) {
    using TextFilter::SlangFilter;
    const auto& filter = SlangFilter::Instance();
    const int length = SlangFilter::GetStringLength(name);
    if (name.find(' ') != name.npos) return 100714;
    if (length < SlangFilter::MIN_NICKNAME_LENGTH) return 100715;
    if (length > SlangFilter::MAX_NICKNAME_LENGTH) return 100716;
    if (filter.HasUnvalidatedCharacters(name)) return 100718;
    return filter.IsVaildWord(name) ? 0 : text_id::kNicknameNotAllowed;
}

}  // namespace

void NickNamePopup::ShowCreatePopup(OnNameChosen action) {
    Asker::Instance()._nextSequence = std::move(action);
    Enter(nullptr, {});
}

void NickNamePopup::ShowChangePopup(OnNameChosen action) {
    Asker::Instance()._nextSequence = std::move(action);
    if (const auto lobby = LobbyScene::instance())
        lobby->LoadContents_popup(eLoadContents::changeNickNamePopup, "");
}

bool NickNamePopup::Show() {
    if (!UiContents::Show()) return false;
    createNickNameInput->limit = changeNickNameInput->limit = MAX_STRING_LIMIT;
    const std::pair<Ref<Button>, void (NickNamePopup::*)()> buttons[] = {
        {createNickNameConfirmBtn, &NickNamePopup::OnCreateConfirm},
        {changeNickNameConfirmBtn, &NickNamePopup::OnChangeConfirm},
        {changeNickNameCancelBtn, &NickNamePopup::OnClose},
        {failConfirmBtn, &NickNamePopup::BackToInput},
        {recheckConfirmBtn, &NickNamePopup::OnRecheckConfirm},
        {recheckCancelBtn, &NickNamePopup::BackToInput},
        {closeBtn, &NickNamePopup::OnClose},
    };
    for (const auto& [button, click] : buttons)
        if (button) button->onClick.Set({this, click});
    const auto back = [this] {  // others listen to that button, too
        if (closeBtn && closeBtn->IsEnabled()) closeBtn->onClick();
    };
    if (const auto popup = contentsRoot->Owner().Get<PagePopup>()) popup->onBack.Set({this, back});
    BackToInput();
    return true;
}

void NickNamePopup::ShowCurrView(const std::string& key) {
    createNickNameParent->SetActive(key == "create");
    changeNickNameParent->SetActive(key == "change");
    failParent->SetActive(key == "fail");
    recheckParent->SetActive(key == "recheck");
}

void NickNamePopup::SetInteractable(bool interactable) {
    createNickNameConfirmBtn->SetEnabled(interactable);
    closeBtn->SetEnabled(interactable);
}

void NickNamePopup::ShowFailure(int stringID) {
    SetFailLabel(stringID);
    ShowCurrView("fail");
    SetInteractable(true);
}

// The lobby keeps count of its open pages.
void NickNamePopup::OnClose() {
    if (const auto lobby = LobbyScene::instance())
        lobby->CloseContentsByContentsKey(contentsKey);
    else
        Hide();
}

const Ref<TextInput>& NickNamePopup::CurrentInput() const {
    return _currState == Create ? createNickNameInput : changeNickNameInput;
}

// Phones add a space behind a word that they suggest.
std::string NickNamePopup::NickName() const { return Trim(CurrentInput()->text); }

void NickNamePopup::BackToInput() {
    createNickNameInput->text = changeNickNameInput->text = "";
    ShowCurrView(_currState == Create ? "create" : "change");
    CurrentInput()->Focus();
}

bool NickNamePopup::Check() {
    const int fault = FaultOf(NickName());
    if (fault == 0) return true;
    CurrentInput()->text = "";
    ShowCurrView("fail");
    SetFailLabel(fault);
    return false;
}

void NickNamePopup::OnCreateConfirm() {
    if (!Check() || !Asker::Instance()._nextSequence.Alive()) return;
    SetInteractable(false);
    Asker::Instance()._nextSequence(NickName());
}

void NickNamePopup::OnChangeConfirm() {
    if (!Check()) return;
    if (recheckLabel) recheckLabel->text = NickName();
    ShowCurrView("recheck");
}

void NickNamePopup::OnRecheckConfirm() { Asker::Instance()._nextSequence(NickName()); }
