#include "client/lobby/rooms/room_popups.h"

#include "client/core/ui/message_manager.h"
#include "client/data/tables/data_util.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/lobby/rooms/room_errors.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/return_type.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivSignalR::GameHub;

FIELDS(RoomPopupUI, PopupUI, _inputField)
FIELDS(RoomMakePopupUI, RoomPopupUI, _usePassword, _allowObserver)
FIELDS(RoomEnterPopupUI, RoomPopupUI)
FIELDS(RoomUsePasswordPopupUI, RoomPopupUI)
METHODS(RoomMakePopupUI, OnChangeUsePassword)
REGISTER_COMPONENT(RoomMakePopupUI)
REGISTER_COMPONENT(RoomEnterPopupUI)
REGISTER_COMPONENT(RoomUsePasswordPopupUI)

namespace {

constexpr int kPasswordHint = 300425;     // "Up to 6 digits"
constexpr int kPasswordMissing = 100901;  // "Enter a password."
constexpr float kMessageSeconds = 2;

}  // namespace

// ---- what the popups have in common ----

// The password takes only digits. Enter does the same as the button "Yes".
void RoomPopupUI::OnCreated() {
    _inputField->maxLength = QivServerCommon::Protocol::Define::GameDefine::MAX_GAME_ROOM_PASSWORD_LENGTH;
    _inputField->accepts = TextInput::Accepts::Digits;
    _inputField->onSubmit.Set({this, &RoomPopupUI::OnClick_Yes});
}

// Opens the popup. Its argument is like "popup,12", where 12 is the room's number.
void RoomPopupUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const auto numbers = DataUtil::SplitValueBy(contentsInfo->argm);  // leaves out "popup"
    _enterRoomNo = numbers.empty() ? -1 : numbers[0];
    PopupUI::Enter(contentsInfo, std::move(showStartFunc));
}

// Prepares the popup each time it opens: an empty password, and the cursor in it.
void RoomPopupUI::Init() {
    SetButtonCallback({}, {});  // all popups share these callbacks, so an earlier popup may have set some
    PopupUI::Init();
    _inputField->placeholder = UILabelEx::GetString(kPasswordHint);
    _inputField->text.clear();
    _inputField->Focus();
}

void RoomPopupUI::InitButtons() {
    if (buttonGrid) buttonGrid->LayOutLater();
}

bool RoomPopupUI::CheckPasswordEntered() const {
    if (!IsBlank(_inputField->text)) return true;
    MessageManager::ShowError(kPasswordMissing, kMessageSeconds);
    return false;
}

// ---- a new room ----

// A new room is open to everybody, and without observers, unless the player chooses otherwise.
void RoomMakePopupUI::Init() {
    RoomPopupUI::Init();
    _usePassword->isOn = _allowObserver->isOn = false;
    OnChangeUsePassword();
}

// The input field for the password can only be used while the password is switched on.
void RoomMakePopupUI::OnChangeUsePassword() {
    constexpr float kDisabledOpacity = 0.45f;
    const bool usesPassword = _usePassword->isOn;
    const SceneObject& field = _inputField->Owner();
    if (const auto touchArea = field.Get<TouchArea>()) touchArea->SetEnabled(usesPassword);
    if (const auto widget = field.Get<Widget>()) widget->alpha = usesPassword ? 1 : kDisabledOpacity;
    if (!usesPassword) _inputField->text.clear();
    _inputField->Focus(usesPassword);
}

// Asks the server to make the room. If the player wants a password but hasn't typed one, he gets a message,
// and the popup closes without making a room.
void RoomMakePopupUI::OnClick_Yes() {
    constexpr bool kAllowJoiningInMatch = true;
    GameHub* const hub = GameHub::Instance();
    const bool lacksPassword = hub && _usePassword->isOn && !CheckPasswordEntered();
    if (!hub || lacksPassword) return Close();
    hub->RequestMakeRoom(_inputField->text, _allowObserver->isOn, kAllowJoiningInMatch,
                         {this, &RoomMakePopupUI::OnResult});
}

// The server has made the room: opens it.
void RoomMakePopupUI::OnResult(int code) {
    Close();
    if (code == eRtn_Success)
        LobbyScene::instance()->OpenPage(eLoadContents::makeroom);
    else
        ShowRoomError(code);
}

// ---- entering a locked room ----

// Asks the server to let the player into the room, with the password that he has typed.
void RoomEnterPopupUI::OnClick_Yes() {
    GameHub* const hub = GameHub::Instance();
    if (!hub || _enterRoomNo == -1) return Close();
    hub->RequestJoinRoom(_enterRoomNo, _inputField->text, {this, &RoomEnterPopupUI::OnResult});
}

// Opens the room that the player has entered, or tells him why he can't.
void RoomEnterPopupUI::OnResult(int code) {
    Close();
    if (code == eRtn_Success)
        LobbyScene::instance()->OpenPage(eLoadContents::joinroom);
    else if (code == eRtn_JoinRoom_ROOM_FULL)
        MessageManager::ShowError(text_id::kRoomFull, kMessageSeconds);
    else if (code == eRtn_JoinRoom_WrongPassword)
        MessageManager::ShowError(text_id::kWrongRoomPassword, kMessageSeconds);
    else
        ShowRoomError(code);
}

// ---- locking the player's own room ----

// Asks the server to lock the room with this password.
void RoomUsePasswordPopupUI::OnClick_Yes() {
    GameHub* const hub = GameHub::Instance();
    if (!hub || _enterRoomNo == -1 || !CheckPasswordEntered()) return Close();
    hub->RequestLockRoom(_enterRoomNo, _inputField->text, {this, &RoomUsePasswordPopupUI::OnResult});
}

// Tells the player whether the room is locked now.
void RoomUsePasswordPopupUI::OnResult(int code) {
    Close();
    if (code == eRtn_Success)
        MessageManager::AddMessage(text_id::kRoomLocked, kMessageSeconds);
    else if (code == eRtn_Room_Password_Not_Changes)
        MessageManager::AddMessage(MessageManager::Normal, "[ dev ] not change password ", kMessageSeconds);
    else
        ShowRoomError(code);
}
