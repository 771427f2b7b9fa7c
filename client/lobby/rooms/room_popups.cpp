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

// ---- what they share ----

void RoomPopupUI::OnCreated() {
    _inputField->limit = QivServerCommon::Protocol::Define::GameDefine::MAX_GAME_ROOM_PASSWORD_LENGTH;
    _inputField->accepts = TextInput::Accepts::Digits;
    _inputField->onSubmit.Set({this, &RoomPopupUI::OnClick_Yes});
}

void RoomPopupUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const auto argument = DataUtil::SplitValueBy(contentsInfo->argm);  // the mark of a popup is no number
    _enterRoomNo = argument.empty() ? -1 : argument[0];
    PopupUI::Enter(contentsInfo, std::move(showStartFunc));
}

void RoomPopupUI::Init() {
    SetButtonCallback({}, {});
    PopupUI::Init();
    constexpr int kHint = 300425;
    _inputField->hint = UILabelEx::GetString(kHint);
    _inputField->text.clear();
    _inputField->Focus();
}

void RoomPopupUI::InitButtons() {
    if (buttonGrid) buttonGrid->LayOutLater();
}

bool RoomPopupUI::CheckPasswordEntered() const {
    if (!IsBlank(_inputField->text)) return true;
    MessageManager::ShowError(100901, 2);
    return false;
}

// ---- a new room ----

void RoomMakePopupUI::Init() {
    RoomPopupUI::Init();
    _usePassword->on = _allowObserver->on = false;
    OnChangeUsePassword();
}

void RoomMakePopupUI::OnChangeUsePassword() {
    const bool used = _usePassword->on;
    if (const auto area = _inputField->Owner().Get<TouchArea>()) area->SetEnabled(used);
    if (const auto widget = _inputField->Owner().Get<Widget>()) widget->alpha = used ? 1 : 0.45f;
    if (!used) _inputField->text.clear();
    _inputField->Focus(used);
}

void RoomMakePopupUI::OnClick_Yes() {
    GameHub* const hub = GameHub::Instance();
    if (!hub || (_usePassword->on && !CheckPasswordEntered())) return Close();
    hub->RequestMakeRoom(_inputField->text, _allowObserver->on, true, {this, &RoomMakePopupUI::OnResult});
}

void RoomMakePopupUI::OnResult(int code) {
    Close();
    if (code == eRtn_Success)
        LobbyScene::instance()->LoadContents(eLoadContents::makeroom, "");
    else
        ShowRoomError(code);
}

// ---- a locked room ----

void RoomEnterPopupUI::OnClick_Yes() {
    GameHub* const hub = GameHub::Instance();
    if (!hub || _enterRoomNo == -1) return Close();
    hub->RequestJoinRoom(_enterRoomNo, _inputField->text, {this, &RoomEnterPopupUI::OnResult});
}

void RoomEnterPopupUI::OnResult(int code) {
    Close();
    if (code == eRtn_Success)
        LobbyScene::instance()->LoadContents(eLoadContents::joinroom, "");
    else if (code == eRtn_JoinRoom_ROOM_FULL)
        MessageManager::ShowError(text_id::kRoomFull, 2);
    else if (code == eRtn_JoinRoom_WrongPassword)
        MessageManager::ShowError(text_id::kWrongRoomPassword, 2);
    else
        ShowRoomError(code);
}

// ---- one's own room ----

void RoomUsePasswordPopupUI::OnClick_Yes() {
    GameHub* const hub = GameHub::Instance();
    if (!hub || _enterRoomNo == -1 || !CheckPasswordEntered()) return Close();
    hub->RequestLockRoom(_enterRoomNo, _inputField->text, {this, &RoomUsePasswordPopupUI::OnResult});
}

void RoomUsePasswordPopupUI::OnResult(int code) {
    Close();
    if (code == eRtn_Success)
        MessageManager::AddMessage(text_id::kRoomLocked, 2);
    else if (code == eRtn_Room_Password_Not_Changes)
        MessageManager::AddMessage(MessageManager::Normal, "[ dev ] not change password ", 2);
    else
        ShowRoomError(code);
}
