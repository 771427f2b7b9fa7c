#include "client/core/ui/popup_ui.h"

#include <charconv>

#include "client/data/tables/data_util.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/global_objects.h"
#include "engine/input/keys.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(PopupUI, UiContents, yesButton, noButton, title, notiText, buttonGrid)
METHODS(PopupUI, OnClick_Yes, OnClick_No)
REGISTER_COMPONENT(PopupUI)

// What the buttons of the open popup do.
struct PopupUI::Actions {
    Handler<> yes, no;
    static Actions& Instance() { return GlobalObjects::Get<Actions>(); }
};

void PopupUI::SetButtonCallback(Handler<> yes, Handler<> no) {
    Actions::Instance() = {std::move(yes), std::move(no)};
}

void PopupUI::Enter(ContentsInfo* contentsInfo, Handler<> onShowStart) {
    _arguments = contentsInfo ? contentsInfo->argm : "";
    UiContents::Enter(contentsInfo, std::move(onShowStart));
}

// Buttons and texts are set after the page has become active, because its components are only initialised
// then.
bool PopupUI::Show() {
    const bool hasStartedToShow = UiContents::Show();
    Init();
    SetPopupText();
    return hasStartedToShow;
}

void PopupUI::Init() {
    // While the popup holds this token, it receives the keys instead of the pages behind it.
    _issueToken.AcquireWithKeyboard();
    InitButtons();
}

void PopupUI::InitButtons() {
    if (noButton) noButton->Owner().SetActive(Actions::Instance().no.IsValid());
    if (buttonGrid) buttonGrid->LayOutLater();
}

namespace {

// Shows the text whose id is given as a string. Anything but a number leaves the label as it is.
void ShowTextById(const Ref<UILabelEx>& label, const std::string& textId) {
    int id = 0;
    const auto result = std::from_chars(textId.data(), textId.data() + textId.size(), id);
    const bool isNumber = result.ec == std::errc();
    if (isNumber && label) label->SetStringID(id);
}

}  // namespace

// Sets title and text by the text ids in the arguments, like "popup,620,100815".
void PopupUI::SetPopupText() {
    const auto arguments = DataUtil::StringToList(_arguments);
    if (arguments.size() > 1) ShowTextById(title, arguments[1]);
    if (arguments.size() > 2) ShowTextById(notiText, arguments[2]);
}

void PopupUI::Exit() {
    UiContents::Exit();
    Actions::Instance() = {};
    _issueToken.Release();
}

// Closes the popup before the action runs, because the action may open another popup with actions of its own.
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

void PopupUI::OnBack() {
    const bool hasNoButton = Actions::Instance().no.IsValid();
    if (hasNoButton)
        OnClick_No();
    else
        OnClick_Yes();
}

void PopupUI::Close() {
    if (const auto lobby = LobbyScene::instance()) lobby->CloseContentsByContentsKey(contentsKey);
}
