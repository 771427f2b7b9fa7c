#include "client/login/nickname_popup.h"

#include "client/core/ui/page_popup.h"
#include "client/data/text_filter.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/global_objects.h"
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

constexpr int kSpacesNotAllowed = 100714;
constexpr int kNameTooShort = 100715;
constexpr int kNameTooLong = 100716;
constexpr int kLettersAndDigitsOnly = 100718;

// The handler that receives the nickname. It is stored outside the popup, because the lobby creates its popup
// only after ShowChangePopup() was called.
struct NameRequest {
    NickNamePopup::OnNameChosen _nextSequence;
    static NameRequest& Instance() { return GlobalObjects::Get<NameRequest>(); }
};

// Returns the text id of the rule that a nickname breaks, or 0 if the nickname is allowed.
int FindNicknameError(const std::string& name) {
    using TextFilter::SlangFilter;
    const auto& filter = SlangFilter::Instance();
    const int length = SlangFilter::GetStringLength(name);
    if (name.find(' ') != std::string::npos) return kSpacesNotAllowed;
    if (length < SlangFilter::MIN_NICKNAME_LENGTH) return kNameTooShort;
    if (length > SlangFilter::MAX_NICKNAME_LENGTH) return kNameTooLong;
    if (filter.HasUnvalidatedCharacters(name)) return kLettersAndDigitsOnly;
    if (!filter.IsVaildWord(name)) return text_id::kNicknameNotAllowed;
    return 0;
}

}  // namespace

// Asks a new player for the first nickname. `action` receives it.
void NickNamePopup::ShowCreatePopup(OnNameChosen action) {
    NameRequest::Instance()._nextSequence = std::move(action);
    Enter(nullptr, {});
}

// Lets the lobby open its nickname popup. `action` receives the name once the player has confirmed it.
void NickNamePopup::ShowChangePopup(OnNameChosen action) {
    NameRequest::Instance()._nextSequence = std::move(action);
    if (const auto lobby = LobbyScene::instance()) lobby->OpenPopupPage(eLoadContents::changeNickNamePopup);
}

// Begins with an empty input field. Returns false if the popup is already open.
bool NickNamePopup::Show() {
    if (!UiContents::Show()) return false;
    createNickNameInput->maxLength = changeNickNameInput->maxLength = MAX_STRING_LIMIT;
    BindButtons();
    BindBackKey();
    BackToInput();
    return true;
}

// Connects each button of the popup with its function. The popup has four views: "create" asks a new player
// for a name, "change" asks for another name, "recheck" asks whether the player is sure, and "fail" shows an
// error.
void NickNamePopup::BindButtons() {
    const std::pair<Ref<Button>, void (NickNamePopup::*)()> buttons[] = {
        {createNickNameConfirmBtn, &NickNamePopup::OnCreateConfirm},
        {changeNickNameConfirmBtn, &NickNamePopup::OnChangeConfirm},
        {changeNickNameCancelBtn, &NickNamePopup::OnClose},
        {failConfirmBtn, &NickNamePopup::BackToInput},
        {recheckConfirmBtn, &NickNamePopup::OnRecheckConfirm},
        {recheckCancelBtn, &NickNamePopup::BackToInput},
        {closeBtn, &NickNamePopup::OnClose},
    };
    for (const auto& [button, onClick] : buttons)
        if (button) button->onClick.Set({this, onClick});
}

// The back key clicks the close button, so that other listeners of this button are notified as well.
void NickNamePopup::BindBackKey() {
    const auto onBackKey = [this] {
        if (closeBtn && closeBtn->IsEnabled()) closeBtn->onClick();
    };
    if (const auto popup = contentsRoot->Owner().Get<PagePopup>()) popup->onBack.Set({this, onBackKey});
}

// Shows one of the popup's four views, and hides the others.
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

// Closes the popup. In the lobby, LobbyScene must close it, because LobbyScene lists the open pages.
void NickNamePopup::OnClose() {
    if (const auto lobby = LobbyScene::instance())
        lobby->ClosePage(contentsKey);
    else
        Hide();
}

const Ref<TextInput>& NickNamePopup::CurrentInput() const {
    return _currState == Create ? createNickNameInput : changeNickNameInput;
}

// The entered name without spaces around it: phones add a space after a word that they suggest.
std::string NickNamePopup::NickName() const { return Trim(CurrentInput()->text); }

void NickNamePopup::BackToInput() {
    createNickNameInput->text = changeNickNameInput->text = "";
    ShowCurrView(_currState == Create ? "create" : "change");
    CurrentInput()->Focus();
}

// Returns whether the entered nickname is allowed. Otherwise the popup shows which rule the name breaks.
bool NickNamePopup::CheckNickName() {
    const int errorText = FindNicknameError(NickName());
    if (errorText == 0) return true;
    CurrentInput()->text = "";
    ShowCurrView("fail");
    SetFailLabel(errorText);
    return false;
}

// Passes the new player's nickname to the caller, and disables the popup until the caller has an answer.
void NickNamePopup::OnCreateConfirm() {
    const auto& onNameChosen = NameRequest::Instance()._nextSequence;
    if (!CheckNickName() || !onNameChosen.IsValid()) return;
    SetInteractable(false);
    onNameChosen(NickName());
}

// Asks the player to confirm the new nickname.
void NickNamePopup::OnChangeConfirm() {
    if (!CheckNickName()) return;
    if (recheckLabel) recheckLabel->text = NickName();
    ShowCurrView("recheck");
}

void NickNamePopup::OnRecheckConfirm() { NameRequest::Instance()._nextSequence(NickName()); }
