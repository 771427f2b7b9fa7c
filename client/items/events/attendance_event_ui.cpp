#include "client/items/events/attendance_event_ui.h"

#include "client/core/etc.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/items/inventory/inventory_equip_popup.h"
#include "client/items/shop/shop.h"
#include "client/lobby/lobby_scene.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using Utils::Etc;

FIELDS(AttendanceExtraCheckPopup, void, _curValue, _requireValue, _afterValue, _priceIcon)
FIELDS(AttendanceProductObject, void, _closeObj, _selectObj, _checkBtn, _demandPriceType, _demandPriceLabel,
       _productTitleLabel, _timeAndCount, _buttonLabel, _itemName, _texture)
FIELDS(AttendanceEventTabUi, void, _tabButtonUI, _eventTabUIRoot, _news, _bannerTexture, _eventProductList)
FIELDS(AttendanceEventUI, UiContents, _tabUIList, _checkPopup)
METHODS(AttendanceExtraCheckPopup, OnClickCancel, OnClickConfirm)
METHODS(AttendanceProductObject, OnClickEvent, ShowItemInfo)
METHODS(AttendanceEventUI, ShowEventTab, OnCloseEvent)
REGISTER_COMPONENT(AttendanceExtraCheckPopup)
REGISTER_COMPONENT(AttendanceProductObject)
REGISTER_COMPONENT(AttendanceEventTabUi)
REGISTER_COMPONENT(AttendanceEventUI)

namespace {

constexpr int kDayNumber = 110901;  // "Day {0}"
constexpr int kToday = 200163;
constexpr int kClaim = 110902;
constexpr int kMissed = 200161;
constexpr int kRewardSentByMail = 200165;  // "You have checked in. Your reward is in the mail."

AttendanceEventDataHandler& Attendance() { return AttendanceEventDataHandler::Instance(); }

// Returns the name of the sprite for a currency, which is an eFixedItem.
const char* CurrencyIcon(int currency) {
    return currency == static_cast<int>(eFixedItem::Point2) ? "cash" : "coin";
}

}  // namespace

// ---- AttendanceExtraCheckPopup ----

// Asks whether the player wants to pay for a missed day, and shows what would be left of the player's money.
// `currency` is the eFixedItem of gold or cash.
void AttendanceExtraCheckPopup::ShowPopUp(int currency, int price, Handler<> onConfirm) {
    const int balance = ItemManager::Instance().GetFixedItemCountByIdx(currency);
    _onClickEvent = std::move(onConfirm);
    _currency = currency;
    _canAfford = balance >= price;
    _curValue->text = Format("{0:N0}", balance);
    _requireValue->text = Format("{0:N0}", price);
    _afterValue->text = Format("{0:N0}", balance - price);
    if (_priceIcon) _priceIcon->name = CurrencyIcon(currency);
    Owner().SetActive(true);
}

// Claims the missed day if the player can pay for it. Otherwise offers to open the shop that sells the
// currency: Point1 is gold (the shop calls it GP), and Point2 is cash (CP).
void AttendanceExtraCheckPopup::OnClickConfirm() {
    Owner().SetActive(false);
    const auto claimReward = std::exchange(_onClickEvent, {});
    if (_canAfford) return claimReward();
    const auto currency = static_cast<eFixedItem>(_currency);
    const auto openShop = currency == eFixedItem::Point1 ? &LobbyScene::OnClickUiBtn_store_GP
                                                         : &LobbyScene::OnClickUiBtn_store_CP;
    const auto [title, text] = Shop::GetInsufficientFundsText(ItemManager::GetFixedItemID(currency));
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, title, text,
                                  {LobbyScene::instance().Get(), openShop}, {});
}

// ---- AttendanceProductObject ----

// Shows the reward for one day of an event. `onClaimed` runs after the player has claimed it.
void AttendanceProductObject::SetProductInfo(const AttendanceProductInfo& info,
                                             const Ref<AttendanceExtraCheckPopup>& latePaymentPopup,
                                             Handler<> onClaimed) {
    _productInfo = info;
    _onClaimed = std::move(onClaimed);
    _checkPopup = latePaymentPopup;
    const auto* item = QivData::GameData::FindItem(info.ItemID);
    if (item) {
        _itemName->SetStringID(item->NameStringID);
        _texture->SetTextureInBundle(item->LobbyIcon);
    }
    const bool isCounted = ItemManager::GetFixedItemIndexByItemID(info.ItemID) >= 0;  // such as money
    _timeAndCount->text = isCounted ? Format("{0:N0}", info.ItemCount) : Etc::GetRemainTime(info.ramainTime);
    UpdateInfo();
}

// Shows whether the day's reward is claimed, can be claimed today, or was missed. The button for a missed day
// shows its price, or "Missed" if claiming it late is free.
void AttendanceProductObject::UpdateInfo() {
    const AttendanceProductInfo& reward = _productInfo;
    const int today = Attendance().CurrentTurn(reward.eventID).value_or(-1);  // -1: the event doesn't run
    const bool isClaimed = Attendance().IsClaimed(reward.eventID, reward.turn);
    const bool isToday = reward.turn == today;
    // In events of the other type, the next day only begins after a claim, so that no day can be missed.
    const bool isMissed = reward.turn < today && reward.type == eAttendanceCheckType::Day_Starting_Type;
    const bool showsPrice = isMissed && !isClaimed && reward.demandItemID != 0;

    _productTitleLabel->text =
        isToday ? UILabelEx::GetString(kToday) : Format(UILabelEx::GetString(kDayNumber), reward.turn + 1);
    _closeObj->SetActive(isClaimed);  // marks a claimed reward
    _selectObj->SetActive(isToday);   // highlights the day
    _checkBtn->Owner().SetActive(!isClaimed && (isToday || isMissed));
    _demandPriceType->Owner().SetActive(showsPrice);
    _demandPriceLabel->Owner().SetActive(showsPrice);
    _demandPriceType->name = CurrencyIcon(ItemManager::GetFixedItemIndexByItemID(reward.demandItemID));
    _demandPriceLabel->text = Format("{0:N0}", reward.demandPrice);
    _buttonLabel->text = UILabelEx::GetString(isToday ? kClaim : kMissed);
    _buttonLabel->Owner().SetActive(!showsPrice);
}

// Claims the reward of today or of a missed day; asks first if the missed day has a price. The reward of a
// day to come can only be looked at.
void AttendanceProductObject::OnClickEvent() {
    const int today = Attendance().CurrentTurn(_productInfo.eventID).value_or(-1);
    if (_productInfo.turn > today) return ShowItemInfo();
    if (_productInfo.turn == today) return ClaimReward(eAttendanceReqType::Normal_Attendance);
    const auto claimLate = [this] { ClaimReward(eAttendanceReqType::Extra_Attendance); };
    if (_productInfo.demandItemID == 0) return claimLate();
    _checkPopup->ShowPopUp(ItemManager::GetFixedItemIndexByItemID(_productInfo.demandItemID),
                           _productInfo.demandPrice, {this, claimLate});
}

void AttendanceProductObject::ClaimReward(eAttendanceReqType type) {
    Attendance().SendCheckEvent(type, _productInfo.eventID, _productInfo.turn,
                                {this, &AttendanceProductObject::OnRewardClaimed});
}

void AttendanceProductObject::OnRewardClaimed() {
    UpdateInfo();
    _onClaimed();
    PopupManager::ShowReward(text_id::kNotice, kRewardSentByMail);
}

// Opens the popup that describes the reward's item.
void AttendanceProductObject::ShowItemInfo() {
    const int seconds = _productInfo.ramainTime;            // for which the item can be used
    const int hours = seconds == -1 ? -1 : seconds / 3600;  // -1: forever
    constexpr bool kIsInUse = false;
    _item =
        ItemManager::CreatePreviewItem(_productInfo.ItemID, seconds, kIsInUse, hours, _productInfo.ItemCount);
    if (_item) InventoryEquipPopup::ShowPopup(_item.get(), InventoryUiItem::eItemLocate::attendance);
}

// ---- AttendanceEventTabUi ----

// Fills the cells with the rewards of an event. Without rewards the event's tab is hidden.
void AttendanceEventTabUi::InitProduct(const std::vector<AttendanceProductInfo>& products,
                                       const Ref<AttendanceExtraCheckPopup>& latePaymentPopup) {
    _tabButtonUI->Owner().SetActive(!products.empty());
    for (std::size_t i = 0; i < _eventProductList.size(); ++i) {
        _eventProductList[i]->Owner().SetActive(i < products.size());
        if (i < products.size())
            _eventProductList[i]->SetProductInfo(products[i], latePaymentPopup,
                                                 {this, &AttendanceEventTabUi::UpdateNewIndicator});
    }
    _eventID = products.empty() ? 0 : products[0].eventID;
    UpdateNewIndicator();
    if (!products.empty()) ShowTitleAndBanner();
}

void AttendanceEventTabUi::ShowTitleAndBanner() {
    const auto* events = QivData::GameData::getEventDataTable();
    const auto* event = events ? events->GetItem(_eventID) : nullptr;
    if (!event) return;
    _tabButtonUI->SetText(event->EventTitleStringID);
    if (_bannerTexture && !event->EventImage.empty()) _bannerTexture->SetTextureInBundle(event->EventImage);
}

void AttendanceEventTabUi::ShowTab(bool show) {
    _eventTabUIRoot->SetActive(show);
    _tabButtonUI->SetSelect(show);
}

bool AttendanceEventTabUi::IsCollectible() const {
    const auto today = Attendance().CurrentTurn(_eventID);
    return today && !Attendance().IsClaimed(_eventID, *today);
}

void AttendanceEventTabUi::UpdateNewIndicator() {
    if (_news) _news->SetActive(IsCollectible());
}

// ---- AttendanceEventUI ----

bool AttendanceEventUI::Show() {
    const bool wasHidden = UiContents::Show();
    Attendance().onNewDay = {this, &AttendanceEventUI::ShowEvents};
    ShowEvents();
    return wasHidden;
}

// Fills both tabs, and opens the weekly one unless only the other one has a reward for today. The weekly
// event follows the calendar, so that players can miss a day. In the accumulated event, the next day only
// begins after a claim.
void AttendanceEventUI::ShowEvents() {
    Attendance().MarkSeen();
    const auto weeklyRewards = Attendance().GetweeklyEventData();
    const auto& weeklyTab = _tabUIList[0];
    const auto& accumulateTab = _tabUIList[1];
    weeklyTab->InitProduct(weeklyRewards, _checkPopup);
    accumulateTab->InitProduct(Attendance().GetAccumulateEventData(), _checkPopup);
    const bool hasOnlyAccumulateReward = !weeklyTab->IsCollectible() && accumulateTab->IsCollectible();
    ShowEventTab(weeklyRewards.empty() || hasOnlyAccumulateReward ? eEventType::ACCUMULATE_EVENT
                                                                  : eEventType::WEEKLY_EVENT);
}

void AttendanceEventUI::ShowEventTab(eEventType type) {
    for (std::size_t i = 0; i < _tabUIList.size(); ++i)
        _tabUIList[i]->ShowTab(i == static_cast<std::size_t>(type));
}

// Closes the page and updates the mark on the lobby button that opens it, because the player may have claimed
// the last reward, or a new day may have begun.
void AttendanceEventUI::Exit() {
    UiContents::Exit();
    constexpr const char* kLobbyButton = "attendanceeventui";
    if (Attendance().isCollectibleEvent())
        LobbyScene::AddNewEventIndicator(kLobbyButton);
    else
        LobbyScene::RemoveNewEventIndicator(kLobbyButton);
}

void AttendanceEventUI::OnCloseEvent() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
