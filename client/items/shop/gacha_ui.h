// The page on which a box is opened, and what came out of it shown.
#pragma once

#include <vector>

#include "client/core/ui/popup_manager.h"
#include "client/core/ui/ui_contents.h"
#include "client/items/shop/gacha_item_slot.h"
#include "engine/ui/button.h"

class GachaOpenAnimationController;

// Shows the results one after the other, or page after page. Then one can leaf through them.
class GachaResultViewer : public engine::Component {
public:
    using Items = std::vector<Gacha::SelectedItem>;

    engine::Ref<engine::SceneObject> _resultSlotRoot;  // holds as many cells as a page has
    engine::Ref<engine::PositionTween> _itemGridTween;
    glm::vec3 _centerPos{0}, _leftToPos{0}, _rightToPos{0};  // of the cells: shown, and gone to either side
    engine::Ref<engine::Button> _leftBtn, _rightBtn;
    float _nextPageWaitTime = 2;
    HAS_FIELDS(GachaResultViewer)

    void Show(Items items, bool is3View, engine::Handler<> onClose);
    void OnClickMovePage(bool isRight);
    void OnClickClose();

private:
    engine::Coroutine ShowOpenThree();
    engine::Coroutine ShowOpenEvent();
    engine::Coroutine MovePage(bool isRight);
    void ShowArrows();
    void ResetAllSlots();  // covers what the page holds
    void OpenAll();
    void SlideGrid(const glm::vec3& from, const glm::vec3& to);
    std::size_t PageCount() const { return (_items.size() + _slots.size() - 1) / _slots.size(); }
    std::size_t SlotsOnPage() const;  // how many

    std::vector<engine::Ref<GachaItemSlot>> _slots;
    Items _items;  // the best first
    std::size_t _page = 0;
    engine::CoroutineHandle _showEventCoroutine, _changePageCoroutine;
    bool isShowFinished = false;
    engine::Handler<> _onClose;
};

class GachaUi : public UiContents {
public:
    engine::Ref<GachaResultViewer> _resultOneViewer, _resultTenViewer;  // for a few results, and for more
    HAS_FIELDS(GachaUi)

    void Enter(ContentsInfo* contentsInfo, engine::Handler<> showStartFunc) override;
    bool Show() override;
    void Exit() override;
    void OnFrame() override;

private:
    void OnGachaModelLoadDone();
    void DoOpenEvent();
    void OnOpenEventDone();
    void CloseBox();

    engine::Ref<GachaOpenAnimationController> _gachaSceneModel;  // made once
    std::vector<Gacha::SelectedItem> _resultItem;
    bool _isOpen = false;
    PopupManager::Token _backKeyToken;  // nobody leaves without having seen what he got
};
