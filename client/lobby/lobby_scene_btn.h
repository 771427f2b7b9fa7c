// A button of the lobby's menu: it can be chosen, closed, or have news.
#pragma once

#include <string>

#include "engine/ui/sprite.h"
#include "engine/ui/tween.h"

class LobbySceneBtn : public engine::Component {
public:
    std::string key = "none";  // of the page it opens
    engine::Ref<engine::Widget> focusSprite;
    engine::Ref<engine::Widget> indicator;
    engine::Ref<engine::SceneObject> _closedIcon;
    engine::Event onClickBtn;
    HAS_FIELDS(LobbySceneBtn)

    bool IsClosed = false;

    void SetFocus(bool focus);
    void SetIndicator(bool value, bool selfOff);  // selfOff: a press puts it out
    void SetClosedIcon(bool closed);
    void OnClickBtn();

private:
    void OnCreated() override;

    bool indicatorSelfOff = false;
};
