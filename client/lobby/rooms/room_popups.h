// Popups for rooms with a password: to make a room, to enter one, and to lock the player's own one.
#pragma once

#include "client/core/ui/popup_ui.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

// What these popups have in common. Each sends one request with the password that the player has typed, and
// closes when the server answers.
class RoomPopupUI : public PopupUI {
public:
    engine::Ref<engine::TextInput> _inputField;  // the password, up to six digits
    HAS_FIELDS(RoomPopupUI)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_Yes() override = 0;

protected:
    void OnBack() override { Close(); }
    void Init() override;
    void InitButtons() override;
    void SetPopupText() override {}

    bool CheckPasswordEntered() const;  // if the password is empty, tells the player and returns false

    int _enterRoomNo = -1;  // number of the room to enter or to lock

private:
    void OnCreated() override;
};

// Makes a new room, with or without a password.
class RoomMakePopupUI : public RoomPopupUI {
public:
    engine::Ref<engine::Toggle> _usePassword, _allowObserver;
    HAS_FIELDS(RoomMakePopupUI)

    void OnClick_Yes() override;
    void OnChangeUsePassword();

private:
    void Init() override;
    void OnResult(int code);
};

// Enters a locked room.
class RoomEnterPopupUI : public RoomPopupUI {
public:
    HAS_FIELDS(RoomEnterPopupUI)

    void OnClick_Yes() override;

private:
    void OnResult(int code);
};

// Locks the room that the player owns.
class RoomUsePasswordPopupUI : public RoomPopupUI {
public:
    HAS_FIELDS(RoomUsePasswordPopupUI)

    void OnClick_Yes() override;

private:
    void OnResult(int code);
};
