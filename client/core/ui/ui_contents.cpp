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

constexpr int kOverPages = 300;  // higher than the lists that fold out of a page
constexpr int kOverPopup = 50;   // higher than what a popup holds

// Over all pages and popups that are open.
int DepthOfPopup(const SceneObject& popup) {
    int depth = kOverPages;
    if (!popup.Parent()) return depth;
    for (const auto& other : popup.Parent()->FindAllInDescendants<UiContents>(ObjectFilter::Active))
        if (&other->Owner() != &popup && other->contentsRoot && other->contentsRoot->Owner().IsActive())
            if (const auto page = other->Owner().Get<Widget>())
                depth = std::max(depth, page->depth + kOverPopup);
    return depth;
}

}  // namespace

void UiContents::BlockInputUntilShown(IgnoreUiEventManager::InputBlock block) { _block = std::move(block); }

void UiContents::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    _showStartFunc = std::move(showStartFunc);
    if (contentsInfo) {
        if (contentsInfo->CloseUiEvent.Alive())
            _hideStartFunc.push_back(std::exchange(contentsInfo->CloseUiEvent, {}));
        if (const auto page = Owner().Get<Widget>())
            page->depth = contentsInfo->IsMain() ? 0 : DepthOfPopup(Owner());
        if (const auto pages = Owner().Parent())
            Owner().SetSiblingIndex(pages->ChildCount());  // of equals the last lies on top
    }
    Show();
}

bool UiContents::Show() {
    const Ref<SceneObject> root = &contentsRoot->Owner();
    const bool shows = root->IsLocallyActive() && contentsRoot->from == 0 && contentsRoot->to == 1;
    if (shows) {  // it has faded in from nothing before, and not out again
        OnFinishedShowTween();
        return false;
    }
    InitAnchor();
    Owner().SetActive(true);
    root->SetActive(true);
    contentsRoot->finished.Set({this, &UiContents::OnFinishedShowTween});
    contentsRoot->from = contentsRoot->Value();
    contentsRoot->to = 1;
    contentsRoot->Restart();
    std::exchange(_showStartFunc, {})();
    return true;
}

void UiContents::OnFinishedShowTween() {
    _block.Release();
    contentsRoot->finished.Clear();
}

void UiContents::Exit() {
    OnFinishedShowTween();
    Hide();
}

void UiContents::Hide() {
    const auto gone = [this] {
        contentsRoot->Owner().SetActive(false);
        for (const auto& handler : std::exchange(_hideStartFunc, {})) handler();
    };
    contentsRoot->finished.Set({this, gone});
    contentsRoot->from = contentsRoot->Value();
    contentsRoot->to = 0;
    contentsRoot->Restart();
}

void UiContents::InitAnchor() {
    for (const auto& anchor : uiAnchors) {
        if (!anchor) continue;
        if (const auto lobby = LobbyScene::instance(); lobby && !anchor->camera)
            anchor->camera = lobby->uiCamera;
        anchor->Owner().SetActive(true);
        anchor->Apply();
    }
}

void UiContents::AttachSafeArea() {
    using Side = ScreenAnchor::Side;
    for (const auto& anchor : uiAnchors)
        if (anchor && anchor->side <= Side::BottomRight && anchor->side != Side::Top &&
            !anchor->Owner().Get<AnchorSafeArea>())
            anchor->Owner().Add<AnchorSafeArea>();
}
