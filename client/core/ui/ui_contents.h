// Base class of the lobby's pages. A page is created when it opens for the first time, and only hidden when
// it closes.
#pragma once

#include <vector>

#include "client/core/ui/ignore_ui_event_manager.h"
#include "engine/ui/screen_anchor.h"
#include "engine/ui/tweens.h"

struct ContentsInfo;

class UiContents : public engine::Component {
public:
    std::string contentsKey;  // key in the lobby's list of pages
    // Fades the page in and out. The tween's object is active while the page is visible.
    engine::Ref<engine::AlphaTween> contentsRoot;
    std::vector<engine::Ref<engine::ScreenAnchor>> uiAnchors;
    HAS_FIELDS(UiContents)

    // Releases `block` when the page has faded in, or is closed or destroyed.
    void BlockInputUntilShown(IgnoreUiEventManager::InputBlock block);

    // Opens the page. `onShowStart` is called when it starts to fade in, but not if it is visible already.
    virtual void Enter(ContentsInfo* contentsInfo, engine::Handler<> onShowStart);
    virtual bool Show();    // starts to fade in; returns false if the page is visible already
    virtual void Exit();    // closes the page
    virtual void Hide();    // fades out
    void AttachSafeArea();  // keeps widgets at the sides of the screen away from notches

protected:
    void InitAnchor();

private:
    void BringToFront(bool isMainPage);
    bool IsShownOrFadingIn() const;
    void FadeIn();
    void OnFinishedShowTween();
    void UnblockInput();

    IgnoreUiEventManager::InputBlock _inputBlock;
    engine::Handler<> _showStartFunc;
    std::vector<engine::Handler<>> _hideStartFunc;  // called when the page has faded out
};
