// The page of the attendance rewards: a tab for each of two events, with a cell for each day of the event.
#pragma once

#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_contents.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/items/events/attendance.h"
#include "client/items/model/item_base.h"
#include "engine/ui/button.h"
#include "engine/ui/sprite.h"

// Asks whether the player wants to pay for the reward of a missed day.
class AttendanceExtraCheckPopup : public engine::Component {
public:
    engine::Ref<engine::Label> _curValue, _requireValue, _afterValue;  // balance, price, balance after paying
    engine::Ref<engine::Sprite> _priceIcon;
    HAS_FIELDS(AttendanceExtraCheckPopup)

    // `currency` is an eFixedItem. `onConfirm` runs if the player agrees and can afford the price.
    void ShowPopUp(int currency, int price, engine::Handler<> onConfirm);
    void OnClickCancel() { Owner().SetActive(false); }
    void OnClickConfirm();

private:
    engine::Handler<> _onClickEvent;
    int _currency = 0;  // an eFixedItem
    bool _canAfford = false;
};
using MissedDayPopup = AttendanceExtraCheckPopup;

// The cell for one day of an event: its reward, and the button that claims it.
class AttendanceProductObject : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _closeObj;   // marks a claimed reward
    engine::Ref<engine::SceneObject> _selectObj;  // highlights today's cell
    engine::Ref<engine::Button> _checkBtn;
    engine::Ref<engine::Sprite> _demandPriceType;   // the currency's icon
    engine::Ref<engine::Label> _demandPriceLabel;   // what a late claim costs
    engine::Ref<engine::Label> _productTitleLabel;  // "Today" or "Day 3"
    engine::Ref<engine::Label> _timeAndCount;       // how many items, or how long they can be used
    engine::Ref<engine::Label> _buttonLabel;
    engine::Ref<UILabelEx> _itemName;
    engine::Ref<UITextureLoader> _texture;
    HAS_FIELDS(AttendanceProductObject)

    void SetProductInfo(const DailyReward& reward, const engine::Ref<MissedDayPopup>& missedDayPopup,
                        engine::Handler<> onClaimed) {
        ShowReward(reward, missedDayPopup, std::move(onClaimed));
    }
    void UpdateInfo() { ShowDay(); }
    void OnClickEvent();
    void ShowItemInfo();

private:
    void ShowReward(const DailyReward& reward, const engine::Ref<MissedDayPopup>& missedDayPopup,
                    engine::Handler<> onClaimed);
    void ShowDay();
    void LabelClaimButton();
    void ClaimReward(eAttendanceReqType claimKind);
    void OnRewardClaimed();

    DailyReward _productInfo;
    engine::Ref<MissedDayPopup> _checkPopup;
    engine::Handler<> _onClaimed;
    engine::Owned<ItemBase> _item;  // the item that ShowItemInfo shows
};

// The tab for one event: the button that opens it, and the cells for the event's days.
class AttendanceEventTabUi : public engine::Component {
public:
    engine::Ref<UIButtonContainer> _tabButtonUI;
    engine::Ref<engine::SceneObject> _eventTabUIRoot;
    engine::Ref<engine::SceneObject> _news;       // the mark on the tab while today's reward can be claimed
    engine::Ref<UITextureLoader> _bannerTexture;  // optional
    std::vector<engine::Ref<AttendanceProductObject>> _eventProductList;  // a cell for each day
    HAS_FIELDS(AttendanceEventTabUi)

    void InitProduct(const std::vector<DailyReward>& dailyRewards,
                     const engine::Ref<MissedDayPopup>& missedDayPopup) {
        ShowRewards(dailyRewards, missedDayPopup);
    }
    void ShowTab(bool show);
    bool IsCollectible() const;  // whether today's reward can be claimed

private:
    void ShowRewards(const std::vector<DailyReward>& dailyRewards,
                     const engine::Ref<MissedDayPopup>& missedDayPopup);
    void ShowDayCells(const std::vector<DailyReward>& dailyRewards,
                      const engine::Ref<MissedDayPopup>& missedDayPopup);
    void ShowTitleAndBanner();
    void UpdateUnclaimedRewardMark();

    int _eventID = 0;
};

class AttendanceEventUI : public UiContents {
public:
    enum class eEventType : int { WEEKLY_EVENT, ACCUMULATE_EVENT };

    std::vector<engine::Ref<AttendanceEventTabUi>> _tabUIList;  // by eEventType
    engine::Ref<MissedDayPopup> _checkPopup;
    HAS_FIELDS(AttendanceEventUI)

    bool Show() override;
    void Exit() override;
    void ShowEventTab(eEventType type);
    void OnCloseEvent();

private:
    void ShowEvents();
};
