#include "client/lobby/lobby_scene_btn.h"

#include "client/lobby/lobby_scene.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(LobbySceneBtn, void, key, focusSprite, indicator, _closedIcon, onClickBtn)
METHODS(LobbySceneBtn, OnClickBtn)
REGISTER_COMPONENT(LobbySceneBtn)

void LobbySceneBtn::OnCreated() { SetFocus(false); }

void LobbySceneBtn::SetFocus(bool focus) {
    if (focusSprite) focusSprite->Owner().SetActive(focus);
}

// Shows or hides the mark for something new.
void LobbySceneBtn::SetIndicator(bool value, bool selfOff) {
    if (!indicator) return;
    indicatorSelfOff = selfOff;
    indicator->Owner().SetActive(value);
}

// Shows whether the servers have switched off the button's page.
void LobbySceneBtn::SetClosedIcon(bool closed) {
    IsClosed = closed;
    if (_closedIcon) _closedIcon->SetActive(closed);
}

// Opens the page. The press also hides the mark for something new, unless the page itself has to remove the
// mark later (`indicatorSelfOff` is false).
void LobbySceneBtn::OnClickBtn() {
    if (indicatorSelfOff) {
        SetIndicator(/*show=*/false, /*hidesOnPress=*/true);
        LobbyScene::RemoveNewEventIndicator(key);
    }
    onClickBtn();
}
