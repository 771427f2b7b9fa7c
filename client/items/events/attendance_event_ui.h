// The page of the daily rewards: two events, and a cell for each of their days.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/events/attendance.h"
#include "client/items/model/item_base.h"
#include "engine/ui/button.h"
#include "engine/ui/sprite.h"

// Asks before a day that was missed is paid for.
class AttendanceExtraCheckPopup : public engine::Component {
public:
    engine::Ref<engine::Label> _curValue, _requireValue, _afterValue;
    engine::Ref<engine::Sprite> _priceIcon;
    HAS_FIELDS(AttendanceExtraCheckPopup)

    void ShowPopUp(int valueType, int require, engine::Handler<> clickEvent);  // a counter; how much of it
    void OnClickCancel() { Owner().SetActive(false); }
    void OnClickConfirm();

private:
    engine::Handler<> _onClickEvent;
    int _valueType = 0;
    bool _canAfford = false;
};

class AttendanceProductObject : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _closeObj;   // it has been claimed
    engine::Ref<engine::SceneObject> _selectObj;  // it is today's
    engine::Ref<engine::Button> _checkBtn;
    engine::Ref<engine::Sprite> _demandPriceType;
    engine::Ref<engine::Label> _demandPriceLabel, _productTitleLabel, _timeAndCount, _buttonLabel;
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<UITextureLoader> _texture;
    HAS_FIELDS(AttendanceProductObject)

    void SetProductInfo(const AttendanceProductInfo& info, const engine::Ref<AttendanceExtraCheckPopup>& late,
                        engine::Handler<> onClaimed);
    void UpdateInfo();
    void OnClickEvent();  // claims it
    void ShowItemInfo();

private:
    AttendanceProductInfo _productInfo;
    engine::Ref<AttendanceExtraCheckPopup> _checkPopup;
    engine::Handler<> _onClaimed;
    engine::Owned<ItemBase> _item;  // while the player looks at it
};

class AttendanceEventTabUi : public engine::Component {
public:
    engine::Ref<UIButtonContainer> _tabButtonUI;
    engine::Ref<engine::SceneObject> _eventTabUIRoot;
    engine::Ref<engine::SceneObject> _news;       // marks a tab with something to claim
    engine::Ref<UITextureLoader> _bannerTexture;  // if there is room for one
    std::vector<engine::Ref<AttendanceProductObject>> _eventProductList;
    HAS_FIELDS(AttendanceEventTabUi)

    void InitProduct(const std::vector<AttendanceProductInfo>& products,
                     const engine::Ref<AttendanceExtraCheckPopup>& late);
    void ShowTab(bool show);
    bool IsCollectible() const;

private:
    void UpdateNewIndicator();

    int _eventID = 0;
};

class AttendanceEventUI : public UiContents {
public:
    enum class eEventType : int { WEEKLY_EVENT, ACCUMULATE_EVENT };

    std::vector<engine::Ref<AttendanceEventTabUi>> _tabUIList;  // by eEventType
    engine::Ref<AttendanceExtraCheckPopup> _checkPopup;
    HAS_FIELDS(AttendanceEventUI)

    bool Show() override;
    void Exit() override;
    void ShowDays();
    void ShowEventTab(eEventType type);
    void OnCloseEvent();
};
