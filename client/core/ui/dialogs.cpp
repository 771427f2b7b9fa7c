/*
 * Runs stacked dialogs and popup pages, which both close before they run the chosen action.
 * DialogPopup keeps each callback with its dialog, while PopupUI reads a single pair of actions
 * from the process state. That pair has to be set before Show, which decides from it whether the
 * No button is visible. Exit empties the pair again.
 */
#include <algorithm>

#include "client/core/ui/dialog_popup.h"
#include "client/core/ui/popup_ui.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(DialogPopup, void, _root, _alertBtns, _confimBtns, _title, _content, _alertBtn, _confirmBtn,
       _cancelBtn)
METHODS(DialogPopup, OnBack)
FIELDS(PopupUI, UiContents, yesButton, noButton, title, notiText, buttonGrid)
METHODS(PopupUI, OnClick_Yes, OnClick_No)
REGISTER_COMPONENT(DialogPopup)
REGISTER_COMPONENT(PopupUI)

namespace {

struct Dialogs {
    Ref<DialogPopup> instance;
    std::vector<eLoadContents> closed;
};

}  // namespace

// ---- dialogs ----

Ref<DialogPopup> DialogPopup::Instance() { return ProcessState::Of<Dialogs>().instance; }
std::vector<eLoadContents>& DialogPopup::closeContentsList() { return ProcessState::Of<Dialogs>().closed; }

void DialogPopup::OnCreated() { ProcessState::Of<Dialogs>().instance = this; }

void DialogPopup::OnStart() {
    _alertBtn->onClick.Add({this, &DialogPopup::OnConfirmClick});
    _confirmBtn->onClick.Add({this, &DialogPopup::OnConfirmClick});
    _cancelBtn->onClick.Add({this, &DialogPopup::OnCancelClick});
    Display();
}

void DialogPopup::OpenPopup(eDialogType type, std::string title, std::string content, Handler<> callBack) {
    _contentList.push_back({type, std::move(title), std::move(content), std::move(callBack)});
    Display();
}

// Its dialog goes first: the handler may open another.
void DialogPopup::OnConfirmClick() {
    if (_contentList.empty()) return;
    // Copied, because the next call pops the element that holds the handler. OnCancelClick only
    // pops and redraws, so it serves for closing here too.
    const Handler<> confirmed = _contentList.back().ConfirmmCallBack;
    OnCancelClick();
    confirmed();
}

void DialogPopup::OnCancelClick() {
    if (_contentList.empty()) return;
    _contentList.pop_back();
    Display();
}

void DialogPopup::OnBack() {
    if (!_contentList.empty()) _contentList.back().Type == Alert ? OnConfirmClick() : OnCancelClick();
}

void DialogPopup::Display() {
    _root->SetActive(!_contentList.empty());
    // The root is hidden by now, and back() must not be called on an empty vector.
    if (_contentList.empty()) return;
    const DialogContent& top = _contentList.back();
    _title->SetText(top.Title);
    _content->SetText(top.Content);
    _alertBtns->SetActive(top.Type == Alert);
    _confimBtns->SetActive(top.Type == Confirmation);
}

bool DialogPopup::IsCloseContents(eLoadContents contents) {
    return std::ranges::count(closeContentsList(), contents) > 0;
}

bool DialogPopup::ContentsClose(eLoadContents _value) {
    if (!IsCloseContents(_value)) return false;
    OpenPopup(Alert, UILabelEx::GetString(100420), UILabelEx::GetString(100421));
    return true;
}

// ---- popup pages ----

struct PopupUI::Actions {
    // A popup without a live `no` has a single answer: InitButtons hides its No button, and OnBack
    // answers yes.
    Handler<> yes, no;
    static Actions& Now() { return ProcessState::Of<Actions>(); }
};

// Replaces both actions together, so an empty `no` also removes the one of an earlier popup.
void PopupUI::SetButtonCallback(Handler<> yes, Handler<> no) {
    Actions::Now() = {std::move(yes), std::move(no)};
}

bool PopupUI::Show() {
    Init();
    SetPopupText();
    return UiContents::Show();
}

void PopupUI::Init() {
    // Held until Exit, so that OnFrame can receive the back key while the page is open.
    _issueToken.Take();
    InitButtons();
}

void PopupUI::InitButtons() {
    if (noButton) noButton->Owner().SetActive(Actions::Now().no.Alive());
    // The grid has to be arranged again, since the line above may have changed which buttons are
    // visible.
    if (buttonGrid) buttonGrid->LayOutLater();
}

// The argument is the mark of a popup, the title's number and the text's.
void PopupUI::SetPopupText() {
    if (!_contentsInfo) return;
    const std::string& argument = _contentsInfo->argm;
    std::size_t comma = 0;
    // With "popup,12,34", the first search stops at index 5 and reads 12 for the title. The next
    // search starts at index 6, finds the comma at 8 and reads 34 for the text. If a number is
    // missing, the remaining labels keep their text; a field that isn't a number is skipped, and
    // the next one is still read.
    for (const auto& label : {title, notiText}) {
        comma = argument.find(',', comma);
        if (comma == std::string::npos) return;
        int id = 0;
        const char* end = argument.data() + argument.size();
        if (std::from_chars(argument.data() + ++comma, end, id).ec == std::errc() && label)
            label->SetStringID(id);
    }
}

void PopupUI::Exit() {
    UiContents::Exit();
    // The pair is shared by all popups, so it is emptied here to keep these actions out of the
    // next one.
    Actions::Now() = {};
    _issueToken.Release();
}

// It goes first: the action may open another popup, with actions of its own.
void PopupUI::OnClick_Yes() {
    // Copied before closing, because Exit empties the shared pair.
    const Handler<> yes = Actions::Now().yes;
    Close();
    yes();
}

// Keeps the order of OnClick_Yes, for the same reasons.
void PopupUI::OnClick_No() {
    const Handler<> no = Actions::Now().no;
    Close();
    no();
}

void PopupUI::OnFrame() {
    if (_issueToken.TakesBackKey()) OnBack();
}

void PopupUI::OnBack() { Actions::Now().no.Alive() ? OnClick_No() : OnClick_Yes(); }

void PopupUI::Close() {
    // The lobby closes the page by its key. Without a lobby nothing is closed, but the action of
    // the button still runs.
    if (const auto lobby = LobbyScene::instance()) lobby->CloseContentsByContentsKey(contentsKey);
}
