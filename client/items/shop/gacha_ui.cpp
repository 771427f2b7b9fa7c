#include "client/items/shop/gacha_ui.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "client/items/shop/gacha_open_animation_controller.h"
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

// ---- the results ----

void GachaResultViewer::Show(Items items, bool is3View, Handler<> onClose) {
    std::ranges::sort(items, std::ranges::greater(), &Gacha::SelectedItem::GR);
    Owner().SetActive(true);
    _slots = _resultSlotRoot->FindAllInDescendants<GachaItemSlot>();
    _items = std::move(items);
    _onClose = std::move(onClose);
    _page = 0;
    isShowFinished = false;
    ShowArrows();
    _showEventCoroutine.Stop();
    _changePageCoroutine.Stop();
    _showEventCoroutine = RunCoroutine(is3View ? ShowOpenThree() : ShowOpenEvent());
}

std::size_t GachaResultViewer::SlotsOnPage() const {
    return std::min(_slots.size(), _items.size() - _page * _slots.size());
}

void GachaResultViewer::ResetAllSlots() {
    for (std::size_t i = 0; i < _slots.size(); ++i) {
        _slots[i]->Owner().SetActive(i < SlotsOnPage());
        if (i < SlotsOnPage()) _slots[i]->ResetSlot();
    }
}

void GachaResultViewer::OpenAll() {
    for (std::size_t i = 0; i < SlotsOnPage(); ++i) _slots[i]->Open(_items[_page * _slots.size() + i]);
}

void GachaResultViewer::SlideGrid(const glm::vec3& from, const glm::vec3& to) {
    _itemGridTween->from = from;
    _itemGridTween->to = to;
    _itemGridTween->Restart();
}

void GachaResultViewer::ShowArrows() {
    const auto show = [](const Ref<Button>& arrow, bool shown) {
        if (arrow) arrow->Owner().SetActive(shown);
    };
    show(_leftBtn, isShowFinished && _page > 0);
    show(_rightBtn, isShowFinished && _page + 1 < PageCount());
}

Coroutine GachaResultViewer::ShowOpenThree() {
    ResetAllSlots();
    for (std::size_t i = 0; i < SlotsOnPage(); ++i) {
        _slots[i]->Open(_items[i]);
        co_await Seconds(0.5);
    }
}

Coroutine GachaResultViewer::ShowOpenEvent() {
    for (;; ++_page) {
        ResetAllSlots();
        SlideGrid(_rightToPos, _centerPos);
        co_await Seconds(_itemGridTween->duration);
        for (std::size_t i = 0; i < SlotsOnPage(); ++i) {
            _slots[i]->Open(_items[_page * _slots.size() + i]);
            co_await Seconds(0.1);
        }
        co_await Seconds(_nextPageWaitTime);
        if (_page + 1 >= PageCount()) break;
        SlideGrid(_centerPos, _leftToPos);
        co_await Seconds(_itemGridTween->duration);
    }
    isShowFinished = true;
    ShowArrows();
}

void GachaResultViewer::OnClickMovePage(bool isRight) {
    const bool exists = isRight ? _page + 1 < PageCount() : _page > 0;
    if (exists && !_changePageCoroutine.IsRunning()) _changePageCoroutine = RunCoroutine(MovePage(isRight));
}

Coroutine GachaResultViewer::MovePage(bool isRight) {
    SlideGrid(_centerPos, isRight ? _leftToPos : _rightToPos);
    co_await Seconds(_itemGridTween->duration);
    _page += isRight ? 1 : -1;
    ResetAllSlots();
    OpenAll();
    SlideGrid(isRight ? _rightToPos : _leftToPos, _centerPos);
    co_await Seconds(_itemGridTween->duration);
    ShowArrows();
}

void GachaResultViewer::OnClickClose() {
    _showEventCoroutine.Stop();
    _changePageCoroutine.Stop();
    std::exchange(_onClose, {})();
    LobbyScene::instance()->LoadContents(eLoadContents::store, "3,10");
}

// ---- the page ----

void GachaUi::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    if (const auto lobby = LobbyScene::instance()) lobby->Hide3DCharacter();
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

bool GachaUi::Show() {
    for (const auto& viewer : {_resultOneViewer, _resultTenViewer}) viewer->Owner().SetActive(false);
    const bool begins = UiContents::Show();
    _resultItem = Gacha::GetGachaItemResult();
    _isOpen = true;
    _backKeyToken.Acquire();
    if (_gachaSceneModel)
        DoOpenEvent();
    else
        Define::QivDataLoader()->LoadResourceBundle("gachabackground", {this, &GachaUi::OnGachaModelLoadDone},
                                                    256);
    return begins;
}

// Without the place there is nothing to see but the results.
void GachaUi::OnGachaModelLoadDone() {
    if (!_isOpen) return;
    const auto place = Define::QivDataLoader()->GetAsset<Template>("gachabackground");
    if (!place) return OnOpenEventDone();
    _gachaSceneModel = place->Copy()->FindInDescendants<GachaOpenAnimationController>();
    DoOpenEvent();
}

void GachaUi::DoOpenEvent() {
    _gachaSceneModel->Owner().SetActive(true);
    if (const auto lobby = LobbyScene::instance()) {
        lobby->SetLobbyLightActive(false);
        lobby->SetLobbyBackGroundActive(false);
        lobby->SetLobbyTopBarActive(false);
    }
    const bool isRareIncluded =
        std::ranges::any_of(_resultItem, [](const auto& result) { return result.RA > 0; });
    _gachaSceneModel->DoOpenAnimation(Gacha::OpenedBoxID(), isRareIncluded,
                                      {this, &GachaUi::OnOpenEventDone});
}

void GachaUi::OnOpenEventDone() {
    const bool isFew = _resultItem.size() < 4;
    Define::SoundMgr().PlaySound("ui_buy", {}, false);
    (isFew ? _resultOneViewer : _resultTenViewer)->Show(_resultItem, isFew, {this, &GachaUi::CloseBox});
}

void GachaUi::CloseBox() {
    if (_gachaSceneModel) _gachaSceneModel->Close();
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyLightActive(true);
}

// First to the results, then back to the shop.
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
