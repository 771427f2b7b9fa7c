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
    static Actions& Now() { return ProcessState::Of<Actions>(); }
};

void PopupUI::SetButtonCallback(Handler<> yes, Handler<> no) {
    Actions::Now() = {std::move(yes), std::move(no)};
}

bool PopupUI::Show() {
    Init();
    SetPopupText();
    return UiContents::Show();
}

void PopupUI::Init() {
    _issueToken.Take();
    InitButtons();
}

void PopupUI::InitButtons() {
    if (noButton) noButton->Owner().SetActive(Actions::Now().no.Alive());
    if (buttonGrid) buttonGrid->LayOutLater();
}

// The argument is the mark of a popup, the title's number and the text's.
void PopupUI::SetPopupText() {
    if (!_contentsInfo) return;
    const std::string& argument = _contentsInfo->argm;
    std::size_t comma = 0;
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
    Actions::Now() = {};
    _issueToken.Release();
}

// It goes first: the action may open another popup, with actions of its own.
void PopupUI::OnClick_Yes() {
    const Handler<> yes = Actions::Now().yes;
    Close();
    yes();
}

void PopupUI::OnClick_No() {
    const Handler<> no = Actions::Now().no;
    Close();
    no();
}

void PopupUI::OnFrame() {
    if (_issueToken.TakesBackKey()) return OnBack();
    const bool asks = bool(notiText);  // others have a field that Return sends
    if (asks && _issueToken.TakesKey(keys::Return)) OnClick_Yes();
}

void PopupUI::OnBack() { Actions::Now().no.Alive() ? OnClick_No() : OnClick_Yes(); }

void PopupUI::Close() {
    if (const auto lobby = LobbyScene::instance()) lobby->CloseContentsByContentsKey(contentsKey);
}
