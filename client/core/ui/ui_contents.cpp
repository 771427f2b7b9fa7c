#include "client/core/ui/ui_contents.h"

#include <algorithm>

#include "client/core/ui/anchor_safe_area.h"
#include "client/core/ui/contents_info.h"
#include "client/lobby/lobby_scene.h"
#include "engine/render/camera.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(UiContents, void, contentsKey, contentsRoot, uiAnchors)
REGISTER_COMPONENT(UiContents)

namespace {

constexpr int kMinPopupDepth = 300;      // in front of pages and their drop-down lists
constexpr int kDepthBetweenPopups = 50;  // in front of everything that belongs to the popup below

// Whether the page's contents are active. The page itself can stay active while it is closed.
bool IsPageOpen(const UiContents& page) { return page.contentsRoot && page.contentsRoot->Owner().IsActive(); }

// Returns the depth that puts a popup in front of all pages and popups that are open.
int DepthInFrontOfAll(const SceneObject& popup) {
    int depth = kMinPopupDepth;
    if (!popup.Parent()) return depth;
    for (const auto& page : popup.Parent()->FindAllInDescendants<UiContents>(ObjectFilter::Active)) {
        if (&page->Owner() == &popup || !IsPageOpen(*page)) continue;
        if (const auto widget = page->Owner().Get<Widget>())
            depth = std::max(depth, widget->depth + kDepthBetweenPopups);
    }
    return depth;
}

// Fades a page in or out, from its current opacity.
void FadePageTo(AlphaTween& fadeTween, float opacity) {
    fadeTween.from = fadeTween.Value();
    fadeTween.to = opacity;
    fadeTween.Restart();
}

}  // namespace

void UiContents::BlockInputUntilShown(IgnoreUiEventManager::InputBlock block) {
    _inputBlock = std::move(block);
}

// Shows the page. `onShowStart` is called when the page starts to fade in, and the CloseUiEvent of
// `contentsInfo` when it has faded out again. If `contentsInfo` is null, the page keeps its depth among the
// other pages.
void UiContents::Enter(ContentsInfo* contentsInfo, Handler<> onShowStart) {
    _showStartFunc = std::move(onShowStart);
    if (contentsInfo) {
        const Handler<> onClosed = std::exchange(contentsInfo->CloseUiEvent, {});  // runs only once
        if (onClosed.IsValid()) _hideStartFunc.push_back(onClosed);  // called when the page has faded out
        BringToFront(contentsInfo->IsMain());
    }
    Show();
}

// Popups and add-ons lie in front of everything, main pages only in front of other main pages.
void UiContents::BringToFront(bool isMainPage) {
    if (const auto widget = Owner().Get<Widget>())
        widget->depth = isMainPage ? 0 : DepthInFrontOfAll(Owner());
    // Among pages of the same depth, the last sibling is in front.
    if (const auto parent = Owner().Parent()) Owner().SetSiblingIndex(parent->ChildCount());
}

// Whether the page is visible or fading in. Only recognises a fade that began at opacity 0, so the result is
// false if the page was reopened while it faded out.
bool UiContents::IsShownOrFadingIn() const {
    const auto& lastFade = *contentsRoot;
    return lastFade.Owner().IsLocallyActive() && lastFade.from == 0 && lastFade.to == 1;
}

// Starts to fade the page in, and notifies the caller of Enter(). Returns false if the page is visible or
// fading in already.
bool UiContents::Show() {
    if (IsShownOrFadingIn()) {
        UnblockInput();
        return false;
    }
    InitAnchor();
    Owner().SetActive(true);
    FadeIn();
    const Handler<> onShowStart = std::exchange(_showStartFunc, {});
    onShowStart();
    return true;
}

// Fades the page in from its current opacity. The player can touch the screen again afterwards.
void UiContents::FadeIn() {
    contentsRoot->Owner().SetActive(true);
    contentsRoot->finished.Set({this, &UiContents::OnFinishedShowTween});
    FadePageTo(*contentsRoot, 1);
}

void UiContents::OnFinishedShowTween() { UnblockInput(); }

// Lets the player touch the screen again. Touches are blocked from the request for the page until it is
// shown.
void UiContents::UnblockInput() {
    _inputBlock.Release();
    contentsRoot->finished.Clear();  // the handler would only unblock the input again
}

void UiContents::Exit() {
    UnblockInput();
    Hide();
}

// Fades the page out from its current opacity, and notifies everyone who waits for that.
void UiContents::Hide() {
    const auto onHidden = [this] {
        contentsRoot->Owner().SetActive(false);
        const auto handlers = std::exchange(_hideStartFunc, {});  // called after the fade
        for (const auto& handler : handlers) handler();
    };
    contentsRoot->finished.Set({this, onHidden});
    FadePageTo(*contentsRoot, 0);
}

// Places the widgets that are anchored to the edges of the screen. Anchors without a camera get the lobby's.
void UiContents::InitAnchor() {
    for (const auto& anchor : uiAnchors) {
        if (!anchor) continue;
        if (const auto lobby = LobbyScene::instance(); lobby && !anchor->camera)
            anchor->camera = lobby->uiCamera;
        anchor->Owner().SetActive(true);
        anchor->Apply();
    }
}

// Keeps the widgets at the left and right side of the screen away from notches.
void UiContents::AttachSafeArea() {
    using Side = ScreenAnchor::Side;
    const auto isAtLeftOrRight = [](Side side) {
        return side != Side::Top && side != Side::Bottom && side != Side::Centre;
    };
    for (const auto& anchor : uiAnchors) {
        if (!anchor || !isAtLeftOrRight(anchor->side)) continue;
        if (!anchor->Owner().Get<AnchorSafeArea>()) anchor->Owner().Add<AnchorSafeArea>();
    }
}
