// A button of the lobby's menu. It shows whether its page is open, closed for now, or has something new.
#pragma once

#include <string>

#include "engine/ui/sprite.h"
#include "engine/ui/tween.h"

class LobbySceneBtn : public engine::Component {
public:
    std::string key = "none";                 // name of the page that the button opens
    engine::Ref<engine::Widget> focusSprite;  // shown while the page is open
    engine::Ref<engine::Widget> indicator;    // shown while the page has something new
    engine::Ref<engine::SceneObject> _closedIcon;
    engine::Event onClickBtn;
    HAS_FIELDS(LobbySceneBtn)

    bool IsClosed = false;  // the servers don't offer the page now

    void SetFocus(bool focus);
    void SetIndicator(bool value, bool selfOff);  // selfOff: a press on the button hides the indicator
    void SetClosedIcon(bool closed);
    void OnClickBtn();

private:
    void OnCreated() override;

    bool indicatorSelfOff = false;
};
