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

// Returns the name of a currency's sprite. `currency` is an eFixedItem.
const char* CurrencyIcon(int currency) {
    return currency == static_cast<int>(eFixedItem::Point2) ? "cash" : "coin";
}

// Returns the current day of an event with daily login rewards. The first day is 0.
int CurrentDayOfEvent(int eventID) {
    constexpr int kEventIsNotRunning = -1;
    return Attendance().CurrentDay(eventID).value_or(kEventIsNotRunning);
}

bool IsToday(const DailyReward& reward) { return reward.turn == CurrentDayOfEvent(reward.eventID); }

constexpr auto kCalendarEvent = eAttendanceCheckType::Day_Starting_Type;

enum class ClaimState {
    Claimed,
    ClaimableToday,
    ClaimableLate,  // the player has missed the day, and may have to pay for the reward
    NotClaimable
};

// Tells whether the player has claimed a day's reward or can claim it now.
ClaimState ClaimStateOf(const DailyReward& reward) {
    const int day = reward.turn, today = CurrentDayOfEvent(reward.eventID);
    if (Attendance().IsClaimed(reward.eventID, day)) return ClaimState::Claimed;
    if (day == today) return ClaimState::ClaimableToday;
    // Days can only be missed in events that follow the calendar. In all others, the next day begins only
    // after the player has claimed the current reward.
    const bool isMissed = reward.type == kCalendarEvent && day < today;
    return isMissed ? ClaimState::ClaimableLate : ClaimState::NotClaimable;
}

// Whether the player has missed the day of this reward, and has to pay if he claims the reward late.
bool CostsToClaim(const DailyReward& reward) {
    const bool isLateClaimFree = reward.demandItemID == 0;
    return ClaimStateOf(reward) == ClaimState::ClaimableLate && !isLateClaimFree;
}

// For counted rewards, such as money, returns the amount. For all others, returns how long the player can use
// the reward.
std::string AmountOrUsableTimeOf(const DailyReward& reward) {
    const int usableSeconds = reward.ramainTime;
    const bool isCounted = ItemManager::IsCountedItem(reward.ItemID);
    return isCounted ? Format("{0:N0}", reward.ItemCount) : Etc::GetRemainTime(usableSeconds);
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

// Claims the reward of the missed day if the player can pay for it. Otherwise offers to open the shop page
// that sells the missing currency: gold (Point1, "GP" in the shop) or cash (Point2, "CP").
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

// Shows the reward for one day of an event. `missedDayPopup` asks the player to pay if he claims the reward
// of a missed day. `onClaimed` runs after he has claimed the reward.
void AttendanceProductObject::ShowReward(const DailyReward& reward, const Ref<MissedDayPopup>& missedDayPopup,
                                         Handler<> onClaimed) {
    _productInfo = reward;
    _checkPopup = missedDayPopup;
    _onClaimed = std::move(onClaimed);
    if (const auto* item = QivData::GameData::FindItem(reward.ItemID)) {
        _itemName->SetStringID(item->NameStringID);
        _texture->SetTextureInBundle(item->LobbyIcon);
    }
    _timeAndCount->text = AmountOrUsableTimeOf(reward);
    ShowDay();
}

// Shows the day of this cell ("Today" or its number), whether its reward has been claimed, and the button
// that claims the reward.
void AttendanceProductObject::ShowDay() {
    const auto &claimedMark = _closeObj, &todayFrame = _selectObj;
    const bool isToday = IsToday(_productInfo);
    const ClaimState state = ClaimStateOf(_productInfo);
    const bool canBeClaimed = state == ClaimState::ClaimableToday || state == ClaimState::ClaimableLate;
    _productTitleLabel->text = isToday ? UILabelEx::GetString(kToday)
                                       : Format(UILabelEx::GetString(kDayNumber), _productInfo.turn + 1);
    claimedMark->SetActive(state == ClaimState::Claimed);
    todayFrame->SetActive(isToday);
    _checkBtn->Owner().SetActive(canBeClaimed);
    LabelClaimButton();
}

// Labels the button that claims the reward: "Claim" for today. For a missed day, the button shows the price
// of the late claim, or "Missed" if it is free.
void AttendanceProductObject::LabelClaimButton() {
    const int currencyItemID = _productInfo.demandItemID;
    const bool showsPrice = CostsToClaim(_productInfo);
    _demandPriceType->Owner().SetActive(showsPrice);
    _demandPriceLabel->Owner().SetActive(showsPrice);
    _demandPriceType->name = CurrencyIcon(ItemManager::GetFixedItemIndexByItemID(currencyItemID));
    _demandPriceLabel->text = Format("{0:N0}", _productInfo.demandPrice);
    _buttonLabel->text = UILabelEx::GetString(IsToday(_productInfo) ? kClaim : kMissed);
    _buttonLabel->Owner().SetActive(!showsPrice);
}

// Claims the reward of today or of a missed day; asks first if the missed day has a price. The reward of a
// day to come can only be looked at.
void AttendanceProductObject::OnClickEvent() {
    const DailyReward& reward = _productInfo;
    const int day = reward.turn;
    const int today = CurrentDayOfEvent(reward.eventID);
    if (day > today) return ShowItemInfo();
    if (day == today) return ClaimReward(eAttendanceReqType::Normal_Attendance);
    const auto claimLate = [this] { ClaimReward(eAttendanceReqType::Extra_Attendance); };
    const int currencyItemID = reward.demandItemID, price = reward.demandPrice;
    const bool isFree = currencyItemID == 0;
    if (isFree) return claimLate();
    _checkPopup->ShowPopUp(ItemManager::GetFixedItemIndexByItemID(currencyItemID), price, {this, claimLate});
}

void AttendanceProductObject::ClaimReward(eAttendanceReqType claimKind) {
    Attendance().SendCheckEvent(claimKind, _productInfo.eventID, _productInfo.turn,
                                {this, &AttendanceProductObject::OnRewardClaimed});
}

void AttendanceProductObject::OnRewardClaimed() {
    UpdateInfo();  // shows that the reward is claimed
    _onClaimed();
    PopupManager::ShowReward(text_id::kNotice, kRewardSentByMail);
}

// Opens the popup that describes the reward's item.
void AttendanceProductObject::ShowItemInfo() {
    const DailyReward& reward = _productInfo;
    const int usableSeconds = reward.ramainTime;
    const bool isPermanent = usableSeconds == ItemBase::kForever;
    const int usableHours = isPermanent ? ItemBase::kForever : usableSeconds / 3600;
    constexpr bool kIsInUse = false;
    _item =
        ItemManager::CreatePreviewItem(reward.ItemID, usableSeconds, kIsInUse, usableHours, reward.ItemCount);
    if (_item) InventoryEquipPopup::ShowPopup(_item.get(), InventoryUiItem::eItemLocate::attendance);
}

// ---- AttendanceEventTabUi ----

// Shows an event and its rewards. Without rewards, the event's tab is hidden. `missedDayPopup` asks the
// player to pay for the reward of a missed day.
void AttendanceEventTabUi::ShowRewards(const std::vector<DailyReward>& dailyRewards,
                                       const Ref<MissedDayPopup>& missedDayPopup) {
    const bool hasRewards = !dailyRewards.empty();
    _eventID = hasRewards ? dailyRewards[0].eventID : 0;
    _tabButtonUI->Owner().SetActive(hasRewards);
    ShowDayCells(dailyRewards, missedDayPopup);
    UpdateUnclaimedRewardMark();
    if (hasRewards) ShowTitleAndBanner();
}

// Shows one cell for each day of the event, and hides the cells that are left over.
void AttendanceEventTabUi::ShowDayCells(const std::vector<DailyReward>& dailyRewards,
                                        const Ref<MissedDayPopup>& missedDayPopup) {
    const auto& dayCells = _eventProductList;
    const Handler<> onClaimed{this, &AttendanceEventTabUi::UpdateUnclaimedRewardMark};
    for (std::size_t day = 0; day < dayCells.size(); ++day) {
        const bool hasReward = day < dailyRewards.size();
        dayCells[day]->Owner().SetActive(hasReward);
        if (hasReward) dayCells[day]->SetProductInfo(dailyRewards[day], missedDayPopup, onClaimed);
    }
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
    const auto today = Attendance().CurrentDay(_eventID);
    return today && !Attendance().IsClaimed(_eventID, *today);
}

void AttendanceEventTabUi::UpdateUnclaimedRewardMark() {
    if (_news) _news->SetActive(IsCollectible());
}

// ---- AttendanceEventUI ----

bool AttendanceEventUI::Show() {
    const bool wasHidden = UiContents::Show();
    Attendance().onNewDay = {this, &AttendanceEventUI::ShowEvents};
    ShowEvents();
    return wasHidden;
}

// Fills the tabs of the weekly and of the accumulated event. Opens the weekly tab, unless it is empty or only
// the accumulated event has a reward for today. The days of the weekly event follow the calendar and can be
// missed. In the accumulated event, the next day begins only after a claim.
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
