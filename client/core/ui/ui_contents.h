// A page of the lobby: made once, then shown and hidden.
#pragma once

#include <vector>

#include "client/core/ui/ignore_ui_event_manager.h"
#include "engine/ui/screen_anchor.h"
#include "engine/ui/tweens.h"

struct ContentsInfo;

class UiContents : public engine::Component {
public:
    std::string contentsKey;                       // as the lobby's table has it
    engine::Ref<engine::AlphaTween> contentsRoot;  // fades the page; its object is active while one sees it
    std::vector<engine::Ref<engine::ScreenAnchor>> uiAnchors;
    HAS_FIELDS(UiContents)

    void BlockInputUntilShown(
        IgnoreUiEventManager::InputBlock block);  // until the page has faded in, or is gone

    // The handler runs when the page begins to show; not if it shows already.
    virtual void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc);
    virtual bool Show();  // answers whether it began to show
    virtual void Exit();
    virtual void Hide();
    void AttachSafeArea();  // what hangs at the sides keeps clear of a notch from now on

protected:
    void InitAnchor();

private:
    void OnFinishedShowTween();

    IgnoreUiEventManager::InputBlock _block;
    engine::Handler<> _showStartFunc;
    std::vector<engine::Handler<>> _hideStartFunc;
};
