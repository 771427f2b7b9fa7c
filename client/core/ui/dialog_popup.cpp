/*
 * Keeps the open dialogs on a stack and shows the one on top. OpenPopup pushes a dialog, closing
 * pops it, and both then call Display, which makes the widgets match the stack. The buttons and
 * the back key end in OnConfirmClick or OnCancelClick, and only the first of these runs the
 * dialog's callback.
 */
#include "client/core/ui/dialog_popup.h"

#include <algorithm>

#include "client/data/text_ids.h"
#include "engine/core/global_objects.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(DialogPopup, void, _root, _alertBtns, _confimBtns, _title, _content, _alertBtn, _confirmBtn,
       _cancelBtn)
METHODS(DialogPopup, OnBack)
REGISTER_COMPONENT(DialogPopup)

namespace {

constexpr int kPageIsClosed = 100421;  // "This part of the lobby is closed."

// Belongs to the global objects, so the closed pages can be read and changed while no dialog
// component exists.
struct DialogState {
    Ref<DialogPopup> instance;
    std::vector<eLoadContents> closedPages;
};

}  // namespace

Ref<DialogPopup> DialogPopup::Instance() { return GlobalObjects::Get<DialogState>().instance; }
std::vector<eLoadContents>& DialogPopup::closeContentsList() {
    return GlobalObjects::Get<DialogState>().closedPages;
}

void DialogPopup::OnCreated() { GlobalObjects::Get<DialogState>().instance = this; }

void DialogPopup::OnStart() {
    _alertBtn->onClick.Add({this, &DialogPopup::OnConfirmClick});
    _confirmBtn->onClick.Add({this, &DialogPopup::OnConfirmClick});
    _cancelBtn->onClick.Add({this, &DialogPopup::OnCancelClick});
    // Hides the root while no dialog is open, whatever state the layout left it in.
    Display();
}

// If A is open and B is added, B covers A. Closing B pops it, and Display shows A again with its
// own texts and buttons.
void DialogPopup::OpenPopup(eDialogType type, std::string title, std::string content, Handler<> onConfirm) {
    _contentList.push_back({type, std::move(title), std::move(content), std::move(onConfirm)});
    Display();
}

// Closes the dialog before its callback runs, because the callback may open another dialog.
void DialogPopup::OnConfirmClick() {
    if (_contentList.empty()) return;
    // This has to be a copy, because CloseTopDialog destroys the element that holds the handler.
    const Handler<> onConfirm = _contentList.back().ConfirmmCallBack;
    CloseTopDialog();
    onConfirm();
}

void DialogPopup::OnCancelClick() { CloseTopDialog(); }

void DialogPopup::CloseTopDialog() {
    if (_contentList.empty()) return;
    _contentList.pop_back();
    Display();
}

void DialogPopup::OnBack() {
    if (_contentList.empty()) return;
    if (_contentList.back().Type == Alert)
        OnConfirmClick();
    else
        OnCancelClick();
}

// Shows the newest dialog, or hides everything if there is none.
void DialogPopup::Display() {
    _root->SetActive(!_contentList.empty());
    if (_contentList.empty()) return;
    const DialogContent& newest = _contentList.back();
    _title->SetText(newest.Title);
    _content->SetText(newest.Content);
    // The two groups of buttons share one root, so each call sets both; otherwise the buttons of
    // the previous dialog could stay visible.
    _alertBtns->SetActive(newest.Type == Alert);
    _confimBtns->SetActive(newest.Type == Confirmation);
}

bool DialogPopup::IsCloseContents(eLoadContents page) {
    return std::ranges::count(closeContentsList(), page) > 0;
}

// True means that the page is closed and the player has been told, so the caller shouldn't open
// it.
bool DialogPopup::ContentsClose(eLoadContents page) {
    if (!IsCloseContents(page)) return false;
    OpenPopup(Alert, UILabelEx::GetString(text_id::kConnectionNotice), UILabelEx::GetString(kPageIsClosed));
    return true;
}
