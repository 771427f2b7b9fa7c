// The popups that ask the game server for a room: make one, enter a locked one, lock one's own.
#pragma once

#include "client/core/ui/popup_ui.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

// Each sends one request with what was typed, and closes with its answer.
class RoomPopupUI : public PopupUI {
public:
    engine::Ref<engine::TextInput> _inputField;  // for up to six digits
    HAS_FIELDS(RoomPopupUI)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    void OnClick_Yes() override = 0;

protected:
    void OnBack() override { Close(); }
    void Init() override;
    void InitButtons() override;
    void SetPopupText() override {}

    bool CheckPasswordEntered() const;  // says so to the player, if there is none

    int _enterRoomNo = -1;  // whose room it is about

private:
    void OnCreated() override;
};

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

class RoomEnterPopupUI : public RoomPopupUI {
public:
    HAS_FIELDS(RoomEnterPopupUI)

    void OnClick_Yes() override;

private:
    void OnResult(int code);
};

class RoomUsePasswordPopupUI : public RoomPopupUI {
public:
    HAS_FIELDS(RoomUsePasswordPopupUI)

    void OnClick_Yes() override;

private:
    void OnResult(int code);
};
