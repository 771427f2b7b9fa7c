// What the mail screen asks the server. Until the answer is there nothing can be pressed.
#include <algorithm>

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

int Deadline(int seconds) {
    return seconds == -1 ? -1 : seconds + static_cast<int>(World::current->clock.realTime);
}

}  // namespace

REGISTER_PUSH_HANDLER("SYNC_NEW_MAIL", &MailBoxUI::FUNC_SYNC_NEW_MAIL, lobby)
// Clans write when they take somebody, or send him away.
void MailBoxUI::FUNC_SYNC_NEW_MAIL(HubProxy&, const HubMessage&) {
    LobbyScene::AddNewEventIndicator("mail");
    Clan_Interwork::Instance()._clanHub.CheckForChanges();
    const auto page = World::current->Find<MailBoxUI>(ObjectFilter::Active);
    if (page && page->contentsRoot->Owner().IsActive()) page->RefreshList();
}

// ---- lists ----

void MailBoxUI::req_mailbox_list() {
    StartWaiting();
    sData.clear();
    UpdateView();
    _emptyPage->SetActive(false);                       // nobody knows yet
    if (!_noteRecipient.empty()) return EndWaiting(0);  // what lies under his note stays new
    RequestList(true);
}

// Without a veil: he may be about to press something. What he can't see yet would count as read.
void MailBoxUI::RefreshList() {
    _isOutdated = _letterSystem->HidesList();
    if (!_isOutdated) RequestList(false);
}

void MailBoxUI::RequestList(bool waits) {
    _isOutdated = false;
    const auto ask = [&]<class Answer>(const auto& request, void (MailBoxUI::*show)(const Answer&)) {
        const auto answered = [this, waits, show, box = _currentType](const Answer& answer) {
            if (waits) EndWaiting(answer.RS);
            if (answer.RS == 0 && box == _currentType) (this->*show)(answer);
        };
        Manager::Request<Answer>(eHubType::lobby, request, {this, answered}, waits);
    };
    if (_currentType == eMailBoxType::eNoteBox) return ask(REQ_NOTEBOX_LIST(), &MailBoxUI::ans_notebox_list);
    REQ_MAILBOX_LIST request;
    request.MT = MailType();
    ask(request, &MailBoxUI::ans_mailbox_list);
}

void MailBoxUI::ans_mailbox_list(const ANS_MAILBOX_LIST& answer) {
    sData = answer.ML;
    for (MailBox& mail : sData) mail.ERT = Deadline(mail.ERT);
    UpdateView();
    UpdateUnreadBoxes(answer.NB);
}

void MailBoxUI::ans_notebox_list(const ANS_NOTEBOX_LIST& answer) {
    sData.clear();
    for (const NoteBox& note : answer.ML) static_cast<NoteBox&>(sData.emplace_back()) = note;
    UpdateView();
    UpdateUnreadBoxes(answer.NB);
}

// ---- taking ----

void MailBoxUI::req_take_mailbox(int uid) {
    StartWaiting();
    REQ_TAKE_MAILBOX request;
    request.UID = uid;
    request.MT = MailType();
    ++_pendingRequests;
    Manager::Request<ANS_TAKE_MAILBOX>(eHubType::lobby, request, {this, &MailBoxUI::ans_take_mailbox}, true);
}

void MailBoxUI::StartRecevieAll() {
    _itemsToRequest.clear();
    for (const MailBox& mail : sData)
        if (mail.IT == 0) _itemsToRequest.push_back(mail.UID);
    std::ranges::reverse(_itemsToRequest);
    if (_itemsToRequest.empty()) return;
    _waitForUiContentsShow = IgnoreUiEventManager::BlockInput("OnClick_RecevieAll");
    RequestNextItems();
}

// Some at a time: one after the other, a full box would take as many round trips.
void MailBoxUI::RequestNextItems() {
    constexpr int kAtOnce = 10;
    while (!_itemsToRequest.empty() && _pendingRequests < kAtOnce) {
        const int uid = _itemsToRequest.back();
        _itemsToRequest.pop_back();
        req_take_mailbox(uid);
    }
}

// One alone, or as part of all: the player hears once, at the end.
void MailBoxUI::ans_take_mailbox(const ANS_TAKE_MAILBOX& answer) {
    --_pendingRequests;
    if (answer.RS == 0) ApplyTakenItem(answer);
    if (answer.RS == QivSignalR::kNoAnswer) _itemsToRequest.clear();  // the others wouldn't get one either
    RequestNextItems();
    if (_pendingRequests > 0) return;

    _waitForUiContentsShow.Release();
    const auto taken = std::exchange(_receivedItems, {});
    EndWaiting(taken.empty() ? answer.RS : 0);
    if (!taken.empty()) PopupManager::ShowReward(text_id::kNotice, FormatItemList(taken));
    UpdateView();
}

// A long list ends with a number.
std::string MailBoxUI::FormatItemList(const std::vector<ReceivedItem>& taken) {
    constexpr std::size_t kNamed = 4;
    const std::size_t named = std::min(taken.size(), kNamed);
    std::string names;
    for (std::size_t i = 0; i < named; ++i)
        names += (i > 0 ? ", " : "") + ItemManager::FormatItemCount(taken[i].id, taken[i].count);
    return Format(UILabelEx::GetString(taken.size() > named ? 407 : 2084), names, taken.size() - named);
}

void MailBoxUI::ApplyTakenItem(const ANS_TAKE_MAILBOX& answer) {
    const auto mail = std::ranges::find(sData, answer.UID, &MailBox::UID);
    if (mail == sData.end()) return;
    mail->IT = 1;
    mail->ERT = Deadline(answer.ERT);
    if (answer.II.UID == 0 && ItemManager::GetFixedItemIndexByItemID(mail->ID) < 0) {
        // Meanwhile he has it for good, perhaps from the mail before: he gets money instead.
        mail->ID = ItemManager::GetFixedItemID(eFixedItem{answer.GI});
        mail->C = answer.C - ItemManager::Instance().GetFixedItemCountByIdx(answer.GI);
        mail->IEH = -1;
    }
    const auto known = std::ranges::find(_receivedItems, mail->ID, &ReceivedItem::id);
    const bool lastsLonger =
        known != _receivedItems.end() && known->uid != 0 && known->uid == answer.II.UID && mail->IEH > 0;
    if (known == _receivedItems.end())
        _receivedItems.insert(answer.II.UID == 0 ? _receivedItems.begin() : _receivedItems.end(),
                              {mail->ID, mail->C, answer.II.UID});
    else if (!lastsLonger)  // else it is still the same one
        known->count += mail->C;

    if (answer.II.UID == 0) return MyInfo::Instance().SetFixedItemByIdx(answer.GI, answer.C);
    ItemManager::ApplyReceivedItem(answer.II);
    if (const auto lobby = LobbyScene::instance()) lobby->SetLobbyMainIndicator();
}

// ---- deleting ----

void MailBoxUI::req_delete_mailbox(int uid) {
    StartWaiting();
    REQ_DELETE_MAILBOX request;
    request.UID = uid;
    request.MT = MailType();
    request.RT = uid <= 0;
    Manager::Request<ANS_DELETE_MAILBOX>(eHubType::lobby, request, {this, &MailBoxUI::ans_delete_mailbox},
                                         true);
}

void MailBoxUI::ans_delete_mailbox(const ANS_DELETE_MAILBOX& answer) {
    EndWaiting(answer.RS);
    std::erase_if(sData, [&](const MailBox& mail) { return std::ranges::count(answer.DM, mail.UID) > 0; });
    _letterSystem->Show(MailBoxLetterUI::ReceiveLetter);
    const bool mayBeMore = sData.empty() || _isOutdated;  // older ones may have had no room in it
    if (answer.RS == 0 && mayBeMore) return req_mailbox_list();
    UpdateView();
}

// ---- notes ----

void MailBoxUI::req_send_mail(const std::string& userName, const std::string& message) {
    StartWaiting();
    REQ_SEND_NOTE request;
    request.SN = userName;
    request.DES = message;
    Manager::Request<ANS_SEND_NOTE>(eHubType::lobby, request, {this, &MailBoxUI::ans_send_mail}, true);
}

void MailBoxUI::ans_send_mail(const ANS_SEND_NOTE& answer) {
    EndWaiting(answer.RS);
    if (answer.RS != 0) return;  // what he wrote stays
    _letterSystem->OnClickTap(MailBoxLetterUI::ReceiveLetter);
    ShowAlert(UILabelEx::GetString(100367));
}
