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

bool IsVisible(const UiContents& page) { return page.contentsRoot && page.contentsRoot->Owner().IsActive(); }

// Returns the depth that puts a popup in front of all pages and popups that are open.
int DepthOfPopup(const SceneObject& popup) {
    int depth = kMinPopupDepth;
    if (!popup.Parent()) return depth;
    for (const auto& page : popup.Parent()->FindAllInDescendants<UiContents>(ObjectFilter::Active)) {
        if (&page->Owner() == &popup || !IsVisible(*page)) continue;
        if (const auto widget = page->Owner().Get<Widget>())
            depth = std::max(depth, widget->depth + kDepthBetweenPopups);
    }
    return depth;
}

}  // namespace

void UiContents::BlockInputUntilShown(IgnoreUiEventManager::InputBlock block) {
    _inputBlock = std::move(block);
}

// Brings the page to the front and shows it. `showStartFunc` is called when it starts to fade in, and the
// request's CloseUiEvent when it has faded out again.
void UiContents::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    _showStartFunc = std::move(showStartFunc);
    if (contentsInfo) {
        if (contentsInfo->CloseUiEvent.IsValid()) {
            _hideStartFunc.push_back(contentsInfo->CloseUiEvent);  // called when the page has faded out
            contentsInfo->CloseUiEvent = {};                       // the event must run only once
        }
        if (const auto widget = Owner().Get<Widget>())
            widget->depth = contentsInfo->IsMain() ? 0 : DepthOfPopup(Owner());
        // Among pages of the same depth, the last sibling is in front.
        if (const auto parent = Owner().Parent()) Owner().SetSiblingIndex(parent->ChildCount());
    }
    Show();
}

// Fades the page in from its current opacity, which isn't 0 if the page was still fading out. Returns false
// if the page is visible already.
bool UiContents::Show() {
    const auto& fadeTween = contentsRoot;
    const Ref<SceneObject> root = &fadeTween->Owner();
    // `from` and `to` are the opacities of the page's last fade.
    const bool hasFadedInFully = fadeTween->from == 0 && fadeTween->to == 1;
    if (root->IsLocallyActive() && hasFadedInFully) {
        OnFinishedShowTween();
        return false;
    }
    InitAnchor();
    Owner().SetActive(true);
    root->SetActive(true);
    fadeTween->finished.Set({this, &UiContents::OnFinishedShowTween});
    fadeTween->from = fadeTween->Value();
    fadeTween->to = 1;
    fadeTween->Restart();
    const Handler<> onShowStart = std::exchange(_showStartFunc, {});
    onShowStart();
    return true;
}

void UiContents::OnFinishedShowTween() {
    _inputBlock.Release();
    contentsRoot->finished.Clear();
}

void UiContents::Exit() {
    OnFinishedShowTween();
    Hide();
}

// Fades the page out from its current opacity, and notifies everyone who waits for that.
void UiContents::Hide() {
    const auto onHidden = [this] {
        contentsRoot->Owner().SetActive(false);
        const auto handlers = std::exchange(_hideStartFunc, {});  // run at the end, despite the name
        for (const auto& handler : handlers) handler();
    };
    contentsRoot->finished.Set({this, onHidden});
    contentsRoot->from = contentsRoot->Value();
    contentsRoot->to = 0;
    contentsRoot->Restart();
}

// Places the widgets that are anchored to the edges of the lobby's camera.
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
