// The page on which a random box is opened and its contents are shown.
#pragma once

#include <vector>

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/shop/gacha_item_slot.h"
#include "engine/ui/button.h"

class GachaOpenAnimationController;

// Reveals the contents of a box one by one, or page by page. Afterwards the player can turn the pages.
class GachaResultViewer : public engine::Component {
public:
    using Items = std::vector<Gacha::SelectedItem>;

    engine::Ref<engine::SceneObject> _resultSlotRoot;  // contains the GachaItemSlot cells of a page
    engine::Ref<engine::PositionTween> _itemGridTween;
    // Positions of the grid of cells: on the screen, and outside of it on either side.
    glm::vec3 _centerPos{0}, _leftToPos{0}, _rightToPos{0};
    engine::Ref<engine::Button> _leftBtn, _rightBtn;
    float _nextPageWaitTime = 2;  // seconds for which each page stays while the contents are revealed
    HAS_FIELDS(GachaResultViewer)

    void Show(Items items, bool isOnePage, engine::Handler<> onClose);
    void OnClickMovePage(bool isRight);
    void OnClickClose();

private:
    void StartRevealing(bool isOnePage);
    engine::Coroutine ShowOpenThree() { return RevealSinglePage(); }
    engine::Coroutine ShowOpenEvent() { return RevealPageByPage(); }
    engine::Coroutine RevealSinglePage();
    engine::Coroutine RevealPageByPage();
    engine::Coroutine RevealCurrentPage();
    engine::Coroutine MovePage(bool isRight);
    void UpdateArrows();
    void ResetAllSlots();
    void RevealAllSlots();
    void SlideGrid(const glm::vec3& from, const glm::vec3& to);
    std::size_t PageCount() const { return (_items.size() + _slots.size() - 1) / _slots.size(); }
    std::size_t SlotsOnPage() const;  // number of cells that the current page uses

    std::vector<engine::Ref<GachaItemSlot>> _slots;
    Items _items;  // the best grade first
    std::size_t _page = 0;
    engine::CoroutineHandle _showEventCoroutine, _changePageCoroutine;
    bool isShowFinished = false;  // all pages have been revealed, so that the player can turn them
    engine::Handler<> _onClose;
};

class GachaUi : public UiContents {
public:
    engine::Ref<GachaResultViewer> _resultOneViewer, _resultTenViewer;  // for up to three items, and for more
    HAS_FIELDS(GachaUi)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;
    void OnFrame() override;

private:
    void OnGachaModelLoadDone();
    void DoOpenEvent() { PlayOpeningAnimation(); }
    void HidePreviousResult();
    void LoadSceneAndPlay();
    void PlayOpeningAnimation();
    void OnOpenEventDone();
    void CloseBox();

    engine::Ref<GachaOpenAnimationController> _gachaSceneModel;  // the 3D scene, null until it is loaded
    std::vector<Gacha::SelectedItem> _resultItem;
    bool _isOpen = false;               // whether the page is open
    PopupManager::Token _backKeyToken;  // keeps the back key from closing the page before the items are shown
};
