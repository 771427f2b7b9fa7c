#include "client/items/shop/gacha_ui.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "client/items/shop/gacha_open_animation_controller.h"
#include "client/items/shop/shop_ui.h"
#include "client/lobby/lobby_scene.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/assets/template.h"
#include "engine/core/vector_field.h"
#include "engine/input/keys.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(GachaResultViewer, void, _resultSlotRoot, _itemGridTween, _centerPos, _leftToPos, _rightToPos,
       _leftBtn, _rightBtn, _nextPageWaitTime)
FIELDS(GachaUi, UiContents, _resultOneViewer, _resultTenViewer)
METHODS(GachaResultViewer, OnClickMovePage, OnClickClose)
REGISTER_COMPONENT(GachaResultViewer)
REGISTER_COMPONENT(GachaUi)

namespace {

constexpr const char* kSceneAsset = "gachabackground";  // the bundle and the asset have the same name

}  // namespace

// ---- contents of the box ----

// Starts to reveal the items, the best grade first. With `isOnePage`, there are up to three items, which are
// all on one page.
void GachaResultViewer::Show(Items items, bool isOnePage, Handler<> onClose) {
    std::ranges::sort(items, std::ranges::greater(), &Gacha::SelectedItem::Grade);
    Owner().SetActive(true);
    _slots = _resultSlotRoot->FindAllInDescendants<GachaItemSlot>();
    _items = std::move(items);
    _onClose = std::move(onClose);
    _page = 0;
    isShowFinished = false;  // the items have to be revealed first
    UpdateArrows();
    StartRevealing(isOnePage);
}

void GachaResultViewer::StartRevealing(bool isOnePage) {
    _showEventCoroutine.Stop();
    _changePageCoroutine.Stop();
    _showEventCoroutine = RunCoroutine(isOnePage ? ShowOpenThree() : ShowOpenEvent());
}

std::size_t GachaResultViewer::SlotsOnPage() const {
    const std::size_t remainingItems = _items.size() - _page * _slots.size();
    return std::min(_slots.size(), remainingItems);
}

// Covers the items of the current page, and hides the cells that it doesn't use.
void GachaResultViewer::ResetAllSlots() {
    for (std::size_t i = 0; i < _slots.size(); ++i) {
        const bool hasItem = i < SlotsOnPage();
        _slots[i]->Owner().SetActive(hasItem);
        if (hasItem) _slots[i]->ResetSlot();
    }
}

void GachaResultViewer::RevealAllSlots() {
    for (std::size_t i = 0; i < SlotsOnPage(); ++i) _slots[i]->Open(_items[_page * _slots.size() + i]);
}

void GachaResultViewer::SlideGrid(const glm::vec3& from, const glm::vec3& to) {
    _itemGridTween->from = from;
    _itemGridTween->to = to;
    _itemGridTween->Restart();
}

// Shows each button that turns the pages if there is a page in that direction, and hides it otherwise. Both
// are hidden until all items have been revealed.
void GachaResultViewer::UpdateArrows() {
    const auto setVisible = [](const Ref<Button>& arrow, bool isVisible) {
        if (arrow) arrow->Owner().SetActive(isVisible);
    };
    setVisible(_leftBtn, isShowFinished && _page > 0);
    setVisible(_rightBtn, isShowFinished && _page + 1 < PageCount());
}

// Reveals up to three items, one after the other.
Coroutine GachaResultViewer::RevealSinglePage() {
    constexpr double kSecondsPerItem = 0.5;
    ResetAllSlots();
    for (std::size_t i = 0; i < SlotsOnPage(); ++i) {
        _slots[i]->Open(_items[i]);
        co_await Seconds(kSecondsPerItem);
    }
}

// Reveals many items, page by page. Afterwards, the player can turn the pages.
Coroutine GachaResultViewer::RevealPageByPage() {
    const glm::vec3& beyondLeftEdge = _leftToPos;
    co_await RevealCurrentPage();
    while (_page + 1 < PageCount()) {
        SlideGrid(_centerPos, beyondLeftEdge);
        co_await Seconds(_itemGridTween->duration);
        ++_page;
        co_await RevealCurrentPage();
    }
    isShowFinished = true;
    UpdateArrows();
}

// Lets the page slide in from the right, and opens its slots one after the other.
Coroutine GachaResultViewer::RevealCurrentPage() {
    constexpr double kSecondsPerItem = 0.1;
    const glm::vec3& beyondRightEdge = _rightToPos;
    ResetAllSlots();
    SlideGrid(beyondRightEdge, _centerPos);
    co_await Seconds(_itemGridTween->duration);
    for (std::size_t i = 0; i < SlotsOnPage(); ++i) {
        _slots[i]->Open(_items[_page * _slots.size() + i]);
        co_await Seconds(kSecondsPerItem);
    }
    co_await Seconds(_nextPageWaitTime);
}

void GachaResultViewer::OnClickMovePage(bool isRight) {
    const bool hasPage = isRight ? _page + 1 < PageCount() : _page > 0;
    if (hasPage && !_changePageCoroutine.IsRunning()) _changePageCoroutine = RunCoroutine(MovePage(isRight));
}

// Slides the current page out of the screen, and the next or previous one in from the other side.
Coroutine GachaResultViewer::MovePage(bool isRight) {
    const glm::vec3 &beyondRightEdge = _rightToPos, &beyondLeftEdge = _leftToPos;
    SlideGrid(_centerPos, isRight ? beyondLeftEdge : beyondRightEdge);
    co_await Seconds(_itemGridTween->duration);
    _page += isRight ? 1 : -1;
    ResetAllSlots();
    RevealAllSlots();
    SlideGrid(isRight ? beyondRightEdge : beyondLeftEdge, _centerPos);
    co_await Seconds(_itemGridTween->duration);
    UpdateArrows();
}

// Returns to the shop's page for random boxes.
void GachaResultViewer::OnClickClose() {
    _showEventCoroutine.Stop();
    _changePageCoroutine.Stop();
    std::exchange(_onClose, {})();
    const std::string boxCategory =
        std::to_string(ShopUi::PremiumItem) + "," + std::to_string(ShopUi::PremiumGacha);
    LobbyScene::instance()->LoadContents(eLoadContents::store, boxCategory);
}

// ---- page ----

void GachaUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

void GachaUi::HidePreviousResult() {
    for (const auto& viewer : {_resultOneViewer, _resultTenViewer}) viewer->Owner().SetActive(false);
}

// Shows the page on which a random box ("gacha") opens in a 3D scene. Returns false if the page was open
// already.
bool GachaUi::Show() {
    HidePreviousResult();
    const bool wasClosed = UiContents::Show();
    _isOpen = true;
    _resultItem = Gacha::GetGachaItemResult();  // what the box contains
    _backKeyToken.Acquire();                    // the back key skips the animation, and then closes the page
    const bool isSceneLoaded = bool(_gachaSceneModel);
    if (isSceneLoaded)
        PlayOpeningAnimation();
    else
        LoadSceneAndPlay();
    return wasClosed;
}

// Loads the 3D scene. OnGachaModelLoadDone() then plays the animation.
void GachaUi::LoadSceneAndPlay() {
    constexpr int kBundlePriority = 256;  // the priority that all ordinary content is downloaded with
    Define::QivDataLoader()->LoadResourceBundle(kSceneAsset, {this, &GachaUi::OnGachaModelLoadDone},
                                                kBundlePriority);
}

// Creates the 3D scene. If it couldn't be loaded, the contents of the box are shown without an animation.
void GachaUi::OnGachaModelLoadDone() {
    if (!_isOpen) return;
    const auto sceneTemplate = Define::QivDataLoader()->GetAsset<Template>(kSceneAsset);
    if (!sceneTemplate) return OnOpenEventDone();
    _gachaSceneModel = sceneTemplate->Copy()->FindInDescendants<GachaOpenAnimationController>();
    DoOpenEvent();  // plays the animation
}

// Shows the 3D scene in place of the lobby, and plays the animation of the opening box.
void GachaUi::PlayOpeningAnimation() {
    _gachaSceneModel->Owner().SetActive(true);
    if (const auto lobby = LobbyScene::instance()) {
        lobby->SetLobbyLightActive(false);
        lobby->SetLobbyBackGroundActive(false);
        lobby->SetLobbyTopBarActive(false);
    }
    const bool isRareIncluded = std::ranges::any_of(_resultItem, &Gacha::SelectedItem::IsRare);
    _gachaSceneModel->DoOpenAnimation(Gacha::OpenedBoxID(), isRareIncluded,
                                      {this, &GachaUi::OnOpenEventDone});
}

// The box is open: shows what it contained.
void GachaUi::OnOpenEventDone() {
    constexpr std::size_t kMaxItemsInSmallViewer = 3;
    const bool isSmall = _resultItem.size() <= kMaxItemsInSmallViewer;
    const auto& viewer = isSmall ? _resultOneViewer : _resultTenViewer;
    Define::SoundMgr().PlaySound("ui_buy", {}, false);
    viewer->Show(_resultItem, isSmall, {this, &GachaUi::CloseBox});
}

void GachaUi::CloseBox() {
    if (_gachaSceneModel) _gachaSceneModel->Close();
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyLightActive(true);
}

// The back key and the return key first skip the animation, and then close the page.
void GachaUi::OnFrame() {
    if (!_backKeyToken.TryConsumeBackKey() && !_backKeyToken.TryConsumeKey(keys::Return)) return;
    for (const auto& viewer : {_resultOneViewer, _resultTenViewer})
        if (viewer->Owner().IsActive()) return viewer->OnClickClose();
    if (_gachaSceneModel) _gachaSceneModel->Skip();
}

void GachaUi::Exit() {
    _isOpen = false;
    _backKeyToken.Release();
    CloseBox();
    UiContents::Exit();
}
