#include "client/core/ui/popup_ui.h"

#include "client/lobby/lobby_scene.h"
#include "engine/core/process_state.h"
#include "engine/input/keys.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(PopupUI, UiContents, yesButton, noButton, title, notiText, buttonGrid)
METHODS(PopupUI, OnClick_Yes, OnClick_No)
REGISTER_COMPONENT(PopupUI)

struct PopupUI::Actions {
    Handler<> yes, no;
    static Actions& Instance() { return ProcessState::Of<Actions>(); }
};

void PopupUI::SetButtonCallback(Handler<> yes, Handler<> no) {
    Actions::Instance() = {std::move(yes), std::move(no)};
}

void PopupUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    _texts = contentsInfo ? contentsInfo->argm : "";
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Its parts come alive when it shows for the first time.
bool PopupUI::Show() {
    const bool begins = UiContents::Show();
    Init();
    SetPopupText();
    return begins;
}

void PopupUI::Init() {
    _issueToken.AcquireWithKeyboard();
    InitButtons();
}

void PopupUI::InitButtons() {
    if (noButton) noButton->Owner().SetActive(Actions::Instance().no.Alive());
    if (buttonGrid) buttonGrid->LayOutLater();
}

void PopupUI::SetPopupText() {
    std::size_t comma = 0;
    for (const auto& label : {title, notiText}) {
        comma = _texts.find(',', comma);
        if (comma == std::string::npos) return;
        int id = 0;
        const char* end = _texts.data() + _texts.size();
        if (std::from_chars(_texts.data() + ++comma, end, id).ec == std::errc() && label)
            label->SetStringID(id);
    }
}

void PopupUI::Exit() {
    UiContents::Exit();
    Actions::Instance() = {};
    _issueToken.Release();
}

// It goes first: the action may open another popup, with actions of its own.
void PopupUI::OnClick_Yes() {
    const Handler<> yes = Actions::Instance().yes;
    Close();
    yes();
}

void PopupUI::OnClick_No() {
    const Handler<> no = Actions::Instance().no;
    Close();
    no();
}

void PopupUI::OnFrame() {
    if (_issueToken.TryConsumeBackKey()) return OnBack();
    if (_issueToken.TryConsumeKey(keys::Return)) OnClick_Yes();
}

void PopupUI::OnBack() { Actions::Instance().no.Alive() ? OnClick_No() : OnClick_Yes(); }

void PopupUI::Close() {
    if (const auto lobby = LobbyScene::instance()) lobby->CloseContentsByContentsKey(contentsKey);
}
