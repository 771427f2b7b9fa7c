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

constexpr int kDay = 110901, kClaim = 110902;
constexpr int kMissed = 200161, kToday = 200163, kClaimed = 200165;

AttendanceEventDataHandler& Data() { return AttendanceEventDataHandler::Instance(); }

const char* CoinOf(int counter) { return counter == static_cast<int>(eFixedItem::Point2) ? "cash" : "coin"; }

}  // namespace

// ---- a day that was missed ----

void AttendanceExtraCheckPopup::ShowPopUp(int valueType, int require, Handler<> clickEvent) {
    const int cur = ItemManager::Instance().GetFixedItemCountByIdx(valueType);
    _onClickEvent = std::move(clickEvent);
    _valueType = valueType;
    _canAfford = cur >= require;
    _curValue->text = Format("{0:N0}", cur);
    _requireValue->text = Format("{0:N0}", require);
    _afterValue->text = Format("{0:N0}", cur - require);
    if (_priceIcon) _priceIcon->name = CoinOf(valueType);
    Owner().SetActive(true);
}

void AttendanceExtraCheckPopup::OnClickConfirm() {
    Owner().SetActive(false);
    const auto confirmed = std::exchange(_onClickEvent, {});
    if (_canAfford) return confirmed();
    const auto money = static_cast<eFixedItem>(_valueType);
    const auto shop =
        money == eFixedItem::Point1 ? &LobbyScene::OnClickUiBtn_store_GP : &LobbyScene::OnClickUiBtn_store_CP;
    const auto [title, text] = Shop::GetInsufficientFundsText(ItemManager::GetFixedItemID(money));
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, title, text, {LobbyScene::instance().Get(), shop},
                                  {});
}

// ---- a day ----

void AttendanceProductObject::SetProductInfo(const AttendanceProductInfo& info,
                                             const Ref<AttendanceExtraCheckPopup>& late,
                                             Handler<> onClaimed) {
    _productInfo = info;
    _onClaimed = std::move(onClaimed);
    _checkPopup = late;
    const auto* item = QivData::GameData::ItemOf(info.ItemID);
    if (item) _itemName->SetStringID(item->NameStringID);
    if (item) _texture->SetTextureInBundle(item->LobbyIcon);
    const bool counts = ItemManager::GetFixedItemIndexByItemID(info.ItemID) >= 0;
    _timeAndCount->text = counts ? Format("{0:N0}", info.ItemCount) : Etc::GetRemainTime(info.ramainTime);
    UpdateInfo();
}

void AttendanceProductObject::UpdateInfo() {
    const AttendanceProductInfo& day = _productInfo;
    const int today = Data().CurrentTurn(day.eventID).value_or(-1);
    const bool claimed = Data().IsClaimed(day.eventID, day.turn);
    const bool isToday = day.turn == today;
    const bool isLate = day.turn < today && day.type == eAttendanceCheckType::Day_Starting_Type;
    const bool costs = isLate && !claimed && day.demandItemID != 0;
    _productTitleLabel->text =
        isToday ? UILabelEx::GetString(kToday) : Format(UILabelEx::GetString(kDay), day.turn + 1);
    _closeObj->SetActive(claimed);
    _selectObj->SetActive(isToday);
    _checkBtn->Owner().SetActive(!claimed && (isToday || isLate));
    _demandPriceType->Owner().SetActive(costs);
    _demandPriceLabel->Owner().SetActive(costs);
    _demandPriceType->name = CoinOf(ItemManager::GetFixedItemIndexByItemID(day.demandItemID));
    _demandPriceLabel->text = Format("{0:N0}", day.demandPrice);
    _buttonLabel->text = UILabelEx::GetString(isToday ? kClaim : kMissed);
    _buttonLabel->Owner().SetActive(!costs);
}

void AttendanceProductObject::OnClickEvent() {
    const int today = Data().CurrentTurn(_productInfo.eventID).value_or(-1);
    if (today < _productInfo.turn) return ShowItemInfo();
    const bool isToday = today == _productInfo.turn;
    const auto claimed = [this] {
        UpdateInfo();
        _onClaimed();
        PopupManager::ShowReward(text_id::kNotice, kClaimed);
    };
    const auto claim = [this, isToday, claimed] {
        const auto type =
            isToday ? eAttendanceReqType::Normal_Attendance : eAttendanceReqType::Extra_Attendance;
        Data().SendCheckEvent(type, _productInfo.eventID, _productInfo.turn, {this, claimed});
    };
    if (isToday || _productInfo.demandItemID == 0) return claim();
    _checkPopup->ShowPopUp(ItemManager::GetFixedItemIndexByItemID(_productInfo.demandItemID),
                           _productInfo.demandPrice, {this, claim});
}

void AttendanceProductObject::ShowItemInfo() {
    const int time = _productInfo.ramainTime;
    _item = ItemManager::CreatePreviewItem(_productInfo.ItemID, time, false, time == -1 ? -1 : time / 3600,
                                           _productInfo.ItemCount);
    if (_item) InventoryEquipPopup::ShowPopup(_item.get(), InventoryUiItem::eItemLocate::attendance);
}

// ---- an event ----

void AttendanceEventTabUi::InitProduct(const std::vector<AttendanceProductInfo>& products,
                                       const Ref<AttendanceExtraCheckPopup>& late) {
    _tabButtonUI->Owner().SetActive(!products.empty());
    for (std::size_t i = 0; i < _eventProductList.size(); ++i) {
        _eventProductList[i]->Owner().SetActive(i < products.size());
        if (i < products.size())
            _eventProductList[i]->SetProductInfo(products[i], late,
                                                 {this, &AttendanceEventTabUi::UpdateNewIndicator});
    }
    _eventID = products.empty() ? 0 : products[0].eventID;
    UpdateNewIndicator();
    const auto* events = QivData::GameData::getEventDataTable();
    const auto* event = events && !products.empty() ? events->GetItem(products[0].eventID) : nullptr;
    if (!event) return;
    _tabButtonUI->SetText(event->EventTitleStringID);
    if (_bannerTexture && !event->EventImage.empty()) _bannerTexture->SetTextureInBundle(event->EventImage);
}

void AttendanceEventTabUi::ShowTab(bool show) {
    _eventTabUIRoot->SetActive(show);
    _tabButtonUI->SetSelect(show);
}

bool AttendanceEventTabUi::IsCollectible() const {
    const auto today = Data().CurrentTurn(_eventID);
    return today && !Data().IsClaimed(_eventID, *today);
}

void AttendanceEventTabUi::UpdateNewIndicator() {
    if (_news) _news->SetActive(IsCollectible());
}

// ---- the page ----

bool AttendanceEventUI::Show() {
    const bool begins = UiContents::Show();
    Data().onNewDay = {this, &AttendanceEventUI::ShowDays};
    ShowDays();
    return begins;
}

void AttendanceEventUI::ShowDays() {
    Data().MarkSeen();
    const auto weekly = Data().GetweeklyEventData();
    _tabUIList[0]->InitProduct(weekly, _checkPopup);
    _tabUIList[1]->InitProduct(Data().GetAccumulateEventData(), _checkPopup);
    const bool onlyOther = !_tabUIList[0]->IsCollectible() && _tabUIList[1]->IsCollectible();
    ShowEventTab(weekly.empty() || onlyOther ? eEventType::ACCUMULATE_EVENT : eEventType::WEEKLY_EVENT);
}

void AttendanceEventUI::ShowEventTab(eEventType type) {
    for (std::size_t i = 0; i < _tabUIList.size(); ++i)
        _tabUIList[i]->ShowTab(i == static_cast<std::size_t>(type));
}

void AttendanceEventUI::Exit() {
    UiContents::Exit();
    constexpr const char* kButton = "attendanceeventui";  // it may still tell of yesterday
    Data().isCollectibleEvent() ? LobbyScene::AddNewEventIndicator(kButton)
                                : LobbyScene::RemoveNewEventIndicator(kButton);
}

void AttendanceEventUI::OnCloseEvent() { LobbyScene::instance()->CloseContentsByContentsKey(contentsKey); }
