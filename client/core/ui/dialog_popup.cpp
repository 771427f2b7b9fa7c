#include "client/core/ui/dialog_popup.h"

#include <algorithm>

#include "client/data/text_ids.h"
#include "engine/core/process_state.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(DialogPopup, void, _root, _alertBtns, _confimBtns, _title, _content, _alertBtn, _confirmBtn,
       _cancelBtn)
METHODS(DialogPopup, OnBack)
REGISTER_COMPONENT(DialogPopup)

namespace {

struct Dialogs {
    Ref<DialogPopup> instance;
    std::vector<eLoadContents> closed;
};

}  // namespace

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
    OpenPopup(Alert, UILabelEx::GetString(text_id::kConnectionNotice), UILabelEx::GetString(100421));
    return true;
}
