// The mail page's requests to the server. Input is blocked until the answer arrives.
#include <algorithm>
#include <ranges>

#include "client/core/etc.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/net/protocol/mail_protocol.h"
#include "client/net/push_handlers.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/mail/mail_box_ui.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

constexpr int kReceivedItems = 2084;        // "You received: {0}."
constexpr int kReceivedItemsAndMore = 407;  // "You received: {0}. Other gifts: {1}"
constexpr int kNoteSent = 100367;           // "Your note has been sent."

// Converts the seconds until a mail expires into the moment on the real-time clock. -1 means never.
int ExpirationTime(int seconds) {
    return seconds == -1 ? -1 : seconds + static_cast<int>(World::current->clock.realTime);
}

}  // namespace

REGISTER_PUSH_HANDLER("SYNC_NEW_MAIL", &MailBoxUI::FUNC_SYNC_NEW_MAIL, lobby)
// Marks the lobby's mail button and updates an open mail page. The player's clan is checked, too, because
// players are told by mail when a clan accepts or expels them.
void MailBoxUI::FUNC_SYNC_NEW_MAIL(HubProxy&, const HubMessage&) {
    LobbyScene::AddNewEventIndicator("mail");
    ClanData()._clanHub.CheckForChanges();
    const auto page = World::current->Find<MailBoxUI>(ObjectFilter::Active);
    if (page && page->contentsRoot->Owner().IsActive()) page->RefreshList();
}

// ---- lists ----

// Empties the page and requests the mails or notes of the current box.
void MailBoxUI::req_mailbox_list() {
    ShowLoadingPage();
    // The notes aren't requested behind the form for a new note, because the server would mark them as seen
    // although the player can't see them. They are requested when the form is closed.
    const bool opensNewNote = !_noteRecipient.empty();
    if (opensNewNote) return StopWaiting();
    RequestList(Manager::kBlockInput);
}

void MailBoxUI::ShowLoadingPage() {
    StartWaiting();
    sData.clear();
    UpdateView();
    _emptyPage->SetActive(false);  // the box may contain mails that haven't arrived yet
}

// Requests the list again, because new mail has arrived. Input isn't blocked, so that the player isn't
// interrupted. If an open note covers the list, the request waits until the note is closed, because the
// server marks the notes that it sends as seen.
void MailBoxUI::RefreshList() {
    _isOutdated = _letterSystem->HidesList();
    if (!_isOutdated) RequestList(!Manager::kBlockInput);
}

// Requests the mails or notes of the current box. With `blocksInput`, the player waits for the answer.
void MailBoxUI::RequestList(bool blocksInput) {
    _isOutdated = false;
    if (_currentType == eMailBoxType::eNoteBox) {
        SendListRequest(REQ_NOTEBOX_LIST(), blocksInput, &MailBoxUI::ans_notebox_list);
        return;
    }
    REQ_MAILBOX_LIST request;
    request.SetBox(MailType());
    SendListRequest(request, blocksInput, &MailBoxUI::ans_mailbox_list);
}

// Sends a request for mails or notes, and passes the answer to `showList`. The answer is ignored if the
// player has opened another box meanwhile.
template <class Answer, class Request>
void MailBoxUI::SendListRequest(const Request& request, bool blocksInput,
                                void (MailBoxUI::*showList)(const Answer&)) {
    const auto onAnswer = [this, blocksInput, showList, requestedBox = _currentType](const Answer& answer) {
        const int resultCode = answer.ResultCode();
        if (blocksInput) FinishRequest(resultCode);
        if (resultCode == 0 && requestedBox == _currentType) (this->*showList)(answer);
    };
    Manager::Request<Answer>(eHubType::lobby, request, {this, onAnswer}, blocksInput);
}

void MailBoxUI::ans_mailbox_list(const ANS_MAILBOX_LIST& answer) {
    sData = answer.Mails();
    for (MailMessage& mail : sData)
        mail.SetExpiryTime(ExpirationTime(mail.ExpiryTime()));  // when the mail is deleted
    UpdateView();
    UpdateUnreadBoxes(answer.UnreadBoxes());
}

// Stores the notes as mails without an item, so that all boxes can be shown the same way.
void MailBoxUI::ans_notebox_list(const ANS_NOTEBOX_LIST& answer) {
    sData.clear();
    for (const NoteBox& note : answer.Notes()) static_cast<NoteBox&>(sData.emplace_back()) = note;
    UpdateView();
    UpdateUnreadBoxes(answer.UnreadBoxes());
}

// ---- taking items ----

// Asks the server for the item of one mail. Pending requests are counted, because many can be sent at once.
void MailBoxUI::req_take_mailbox(int uid) {
    StartWaiting();
    REQ_TAKE_MAILBOX request;
    request.SetMail(uid, MailType());
    ++_pendingRequests;
    Manager::Request<ANS_TAKE_MAILBOX>(eHubType::lobby, request, {this, &MailBoxUI::ans_take_mailbox},
                                       Manager::kBlockInput);
}

// Takes the items of all mails in the box. Input stays blocked until the last item has arrived.
void MailBoxUI::StartRecevieAll() {
    _itemsToRequest.clear();
    for (const MailMessage& mail : sData | std::views::reverse) {  // RequestNextItems() starts at the end
        if (!mail.IsItemTaken()) _itemsToRequest.push_back(mail.Uid());
    }
    if (_itemsToRequest.empty()) return;
    // Blocks input until ans_take_mailbox() releases it.
    _waitForUiContentsShow = IgnoreUiEventManager::BlockInput("OnClick_RecevieAll");
    RequestNextItems();
}

// Requests several items at once, because a full box would take too long otherwise.
void MailBoxUI::RequestNextItems() {
    constexpr int kMaxPendingRequests = 10;
    while (!_itemsToRequest.empty() && _pendingRequests < kMaxPendingRequests) {
        const int uid = _itemsToRequest.back();
        _itemsToRequest.pop_back();
        req_take_mailbox(uid);
    }
}

// Handles the answer for one item, and requests further ones. After the last answer, the player sees what he
// has received.
void MailBoxUI::ans_take_mailbox(const ANS_TAKE_MAILBOX& answer) {
    const int resultCode = answer.ResultCode();
    --_pendingRequests;
    if (resultCode == 0) ApplyTakenItem(answer);
    if (resultCode == QivSignalR::kNoAnswer)
        _itemsToRequest.clear();  // further requests wouldn't get an answer either
    RequestNextItems();           // counts the new requests in _pendingRequests
    if (_pendingRequests == 0) ShowReceivedItems(resultCode);
}

// Releases the input, and shows a summary of the received items, or why none could be taken.
void MailBoxUI::ShowReceivedItems(int lastResultCode) {
    _waitForUiContentsShow.Release();  // input is free again
    const auto receivedItems = std::exchange(_receivedItems, {});
    if (receivedItems.empty()) {
        FinishRequest(lastResultCode);
    } else {
        StopWaiting();
        PopupManager::ShowReward(text_id::kNotice, FormatItemList(receivedItems));
    }
    UpdateView();
}

// Lists the first items by name and counts the others, so that the text doesn't get too long.
std::string MailBoxUI::FormatItemList(const std::vector<ReceivedItem>& items) {
    constexpr std::size_t kMaxNames = 4;
    const std::size_t nameCount = std::min(items.size(), kMaxNames);
    const std::size_t otherCount = items.size() - nameCount;
    std::string names;
    for (std::size_t i = 0; i < nameCount; ++i)
        names += (i > 0 ? ", " : "") + ItemManager::FormatItemCount(items[i].itemID, items[i].count);
    const int text = otherCount > 0 ? kReceivedItemsAndMore : kReceivedItems;
    return Format(UILabelEx::GetString(text), names, otherCount);
}

// Marks the item of a mail as taken. The answer also contains the new time at which the mail is deleted.
static void MarkAsTaken(MailMessage& mail, const ANS_TAKE_MAILBOX& answer) {
    mail.SetItemTaken(true);
    mail.SetExpiryTime(ExpirationTime(answer.SecondsUntilExpiry()));
}

// Marks the item of a mail as taken, and adds the item or currency to what the player has.
void MailBoxUI::ApplyTakenItem(const ANS_TAKE_MAILBOX& answer) {
    std::vector<MailMessage>& mails = sData;
    const auto mail = std::ranges::find(mails, answer.MailNumber(), &MailMessage::Uid);
    if (mail == mails.end()) return;  // the list was loaded again meanwhile
    MarkAsTaken(*mail, answer);
    const InventoryItem& receivedItem = answer.Item();
    const bool isCurrency = receivedItem.Uid() == kCurrencyUid;
    if (isCurrency)
        ReceiveCurrency(*mail, answer.Currency(), answer.Balance());
    else
        ReceiveItem(*mail, receivedItem);
}

void MailBoxUI::ReceiveItem(const MailMessage& mail, const InventoryItem& item) {
    AddToReceivedItems(mail, item.Uid());
    ItemManager::ApplyReceivedItem(item);
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
}

// Sets the player's new total of a currency. The server also gives a currency in place of an item that the
// player already owns permanently. The mail then shows the currency.
void MailBoxUI::ReceiveCurrency(MailMessage& mail, int currencyIndex, int newTotal) {
    const bool replacesItem = ItemManager::GetFixedItemIndexByItemID(mail.AttachedItemId()) < 0;
    if (replacesItem) ShowCurrencyInMail(mail, currencyIndex, newTotal);
    AddToReceivedItems(mail, kCurrencyUid);
    MyInfo::Instance().SetFixedItemByIdx(currencyIndex, newTotal);
}

// Shows a currency in place of a mail's item, because the player has got the currency instead. Its amount is
// the difference between the player's new and old total.
void MailBoxUI::ShowCurrencyInMail(MailMessage& mail, int currencyIndex, int newTotal) {
    const int oldTotal = ItemManager::Instance().GetFixedItemCountByIdx(currencyIndex);
    constexpr int kPermanent = -1;
    mail.SetAttachedItem(ItemManager::GetFixedItemID(eFixedItem{currencyIndex}),
                         /*count=*/newTotal - oldTotal, kPermanent);
}

// Returns whether a received item only gives the player more time for `known`, an item that he has received
// before. Both then have the same number in the inventory. `hours` is the time of the new item, and not
// positive for permanent items.
bool MailBoxUI::ExtendsTimeOf(const ReceivedItem& known, std::int64_t inventoryUid, int hours) {
    const bool isCurrency = inventoryUid == kCurrencyUid;
    const bool isTemporary = hours > 0;
    return isTemporary && !isCurrency && inventoryUid == known.inventoryUid;
}

// Adds an item to the summary of what the player has received. Currencies come first. If the summary contains
// the item already, its count grows, unless the player only got more time for it.
void MailBoxUI::AddToReceivedItems(const MailMessage& mail, std::int64_t inventoryUid) {
    const int itemID = mail.AttachedItemId(), count = mail.ItemCount();
    const bool isCurrency = inventoryUid == kCurrencyUid;
    const auto known = std::ranges::find(_receivedItems, itemID, &ReceivedItem::itemID);
    if (known == _receivedItems.end()) {
        const auto position = isCurrency ? _receivedItems.begin() : _receivedItems.end();
        _receivedItems.insert(position, {itemID, count, inventoryUid});
        return;
    }
    if (!ExtendsTimeOf(*known, inventoryUid, mail.ItemHours())) known->count += count;
}

// ---- deleting ----

// Asks the server to delete a mail or note. 0 deletes everything in the current box that the server has sent
// to this client.
void MailBoxUI::req_delete_mailbox(int uid) {
    StartWaiting();
    REQ_DELETE_MAILBOX request;
    request.SetMail(uid, MailType());
    request.SetDeletesAll(uid <= 0);
    Manager::Request<ANS_DELETE_MAILBOX>(eHubType::lobby, request, {this, &MailBoxUI::ans_delete_mailbox},
                                         Manager::kBlockInput);
}

// Removes the deleted mails from the list, and returns from an open note to the list.
void MailBoxUI::ans_delete_mailbox(const ANS_DELETE_MAILBOX& answer) {
    const int resultCode = answer.ResultCode();
    const std::vector<int>& deletedMails = answer.DeletedMails();
    FinishRequest(resultCode);
    std::erase_if(sData,
                  [&](const MailMessage& mail) { return std::ranges::count(deletedMails, mail.Uid()) > 0; });
    _letterSystem->ReturnToList();
    // An empty list is requested again, because the server doesn't send all mails of a full box at once.
    const bool mayHaveMore = sData.empty() || _isOutdated;
    if (resultCode == 0 && mayHaveMore) return req_mailbox_list();
    UpdateView();
}

// ---- notes ----

// Sends a note to another player.
void MailBoxUI::req_send_mail(const std::string& recipient, const std::string& message) {
    StartWaiting();
    REQ_SEND_NOTE request;
    request.SetReceiverName(recipient);
    request.SetText(message);
    Manager::Request<ANS_SEND_NOTE>(eHubType::lobby, request, {this, &MailBoxUI::ans_send_mail},
                                    Manager::kBlockInput);
}

void MailBoxUI::ans_send_mail(const ANS_SEND_NOTE& answer) {
    const int resultCode = answer.ResultCode();
    FinishRequest(resultCode);
    if (resultCode != 0) return;  // the form keeps what the player has written
    _letterSystem->OnClickTap(MailBoxLetterUI::ReceiveLetter);
    ShowAlert(UILabelEx::GetString(kNoteSent));
}
