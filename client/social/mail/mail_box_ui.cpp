#include "client/social/mail/mail_box_ui.h"

#include <algorithm>
#include <utility>

#include "client/core/ui/page_buttons.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/connection_popups.h"
#include "client/net/protocol/return_type.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(MailBoxUI, UiContents, _taps, _tapNews, _pageRoot, _pages, _waitingPage, _emptyPage, _bottomBtns,
       _removeAllBtn, _getAllBtn, _mailDetail, _letterSystem)
METHODS(MailBoxUI, OnClickMailBoxType, OnClick_Exit, OnClick_RecevieAll, OnClick_RemoveAll)
REGISTER_COMPONENT(MailBoxUI)

void MailBoxUI::OnCreated() {
    _pages->onPage = {this, &MailBoxUI::UpdatePageView};
    _letterSystem->Init({this, &MailBoxUI::req_send_mail}, {this, &MailBoxUI::req_delete_mailbox},
                        {this, &MailBoxUI::ShowNotes});
}

void MailBoxUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;  // "to,Kim" opens a note to her
    _noteRecipient = argument.substr(std::min(argument.find(',') + 1, argument.size()));
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

bool MailBoxUI::Show() {
    const bool begins = UiContents::Show();
    _currentType = eMailBoxType::eMax;
    OnClickMailBoxType(_noteRecipient.empty() ? eMailBoxType::eNormalBox : eMailBoxType::eNoteBox);
    _jumpsToUnreadBox = _noteRecipient.empty();
    if (!_noteRecipient.empty()) {
        MailBox answered;
        answered.SN = std::exchange(_noteRecipient, {});
        _letterSystem->Show(MailBoxLetterUI::SendLetter, &answered);
    }
    return begins;
}

void MailBoxUI::Exit() {
    _itemsToRequest.clear();
    _waitForUiContentsShow.Release();
    UiContents::Exit();
    if (std::ranges::count(_holdsItems, true) > 0) LobbyScene::AddNewEventIndicator("mail");
}

void MailBoxUI::OnClick_Exit() { LobbyScene::instance()->ContentsToBack(); }

void MailBoxUI::OnClick_RecevieAll() { StartRecevieAll(); }

void MailBoxUI::OnClick_RemoveAll() {
    const auto removeAll = [this] { req_delete_mailbox(0); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, 100825, {this, removeAll}, {});
}

// ---- boxes and pages ----

void MailBoxUI::OnClickMailBoxType(eMailBoxType tap) {
    if (tap == _currentType) return;
    _currentType = tap;
    _jumpsToUnreadBox = false;
    for (std::size_t i = 0; i < _taps.size(); ++i) _taps[i]->SetSelect(i == static_cast<std::size_t>(tap));
    _mailDetail->Hide();
    _letterSystem->Show(MailBoxLetterUI::ReceiveLetter);
    _letterSystem->Owner().SetActive(tap == eMailBoxType::eNoteBox);
    _bottomBtns->SetActive(tap != eMailBoxType::eNoteBox);
    req_mailbox_list();
}

void MailBoxUI::UpdateUnreadBoxes(std::vector<int> boxes) {
    const bool isHere = std::erase(boxes, static_cast<int>(_currentType)) > 0;
    _unreadBoxes = boxes;
    UpdateNewIndicators();
    if (!boxes.empty())
        LobbyScene::AddNewEventIndicator("mail");
    else if (_holdsItems[0].has_value())  // else there may be some
        LobbyScene::RemoveNewEventIndicator("mail");
    const bool leads = std::exchange(_jumpsToUnreadBox, false) && !isHere && !boxes.empty();
    if (leads) OnClickMailBoxType(static_cast<eMailBoxType>(boxes[0]));
}

void MailBoxUI::UpdateNewIndicators() {
    for (std::size_t i = 0; i < _tapNews.size(); ++i)
        _tapNews[i]->SetActive(_holdsItems[i].value_or(false) ||
                               std::ranges::count(_unreadBoxes, int(i)) > 0);
}

void MailBoxUI::ShowNotes() {
    if (sData.empty() || _isOutdated) req_mailbox_list();
}

void MailBoxUI::UpdatePageView(int page) {
    _pageSave[static_cast<std::size_t>(_currentType)] = page;
    UpdateView();
}

void MailBoxUI::UpdateView() {
    const auto box = static_cast<std::size_t>(_currentType);
    for (std::size_t i = 0; i < _pageRoot.size(); ++i) _pageRoot[i]->SetActive(i == box);
    const auto rows = _pageRoot[box]->FindAllInDescendants<MailBoxUIElement>();

    const int perPage = static_cast<int>(rows.size());
    const int pages = PageButtons::PageCountFor(static_cast<int>(sData.size()), perPage);
    const int page = std::clamp(_pageSave[box], 0, std::max(pages - 1, 0));  // the last one may have gone
    if (!sData.empty()) _pageSave[box] = page;                               // else the list may still come
    _pages->Show(page, pages);

    auto next = static_cast<std::size_t>(page * perPage);
    for (const auto& row : rows) {
        UpdateMailElement(*row, next < sData.size() ? &sData[next] : nullptr);
        ++next;
    }
    _emptyPage->SetActive(sData.empty());
    _removeAllBtn->SetEnabled(!sData.empty());
    const bool holdsItems = std::ranges::count(sData, 0, &MailBox::IT) > 0;
    _getAllBtn->SetEnabled(holdsItems);
    if (_currentType != eMailBoxType::eNoteBox && !_waitingPage->IsLocallyActive())
        _holdsItems[box] = holdsItems;
    UpdateNewIndicators();
}

void MailBoxUI::UpdateMailElement(MailBoxUIElement& element, const MailBox* mail) {
    if (!mail) return element.UpdateInfo(nullptr, {});
    const MailActions actions{{},
                              {this, [this, uid = mail->UID] { req_delete_mailbox(uid); }},
                              {this, [this, uid = mail->UID] { req_take_mailbox(uid); }}};
    const auto open = [this, mail = *mail, actions] {
        if (_currentType == eMailBoxType::eNoteBox)
            _letterSystem->Show(MailBoxLetterUI::ReceiveLetter, &mail);
        else
            _mailDetail->UpdateInfo(mail, actions);
    };
    element.UpdateInfo(mail, {{this, open}, actions.removeItem, actions.getItem});
}

// ---- what the player hears ----

void MailBoxUI::StartWaiting() { _waitingPage->SetActive(true); }

void MailBoxUI::EndWaiting(int result) {
    static constexpr std::pair<int, int> texts[] = {{eRtn_DB_MailBox_Dont_Exist, 110315},
                                                    {eRtn_DB_NoteBox_Dont_Exist, 110315},
                                                    {eRtn_MailBox_Not_Found_UID, 110315},
                                                    {eRtn_MailBox_Already_Take, 110316},
                                                    {eRtn_MailBox_DB_Error, text_id::kNoSuchPlayer},
                                                    {eRtn_NoteBox_Dont_Send_Me, 110313},
                                                    {eRtn_NoteBox_Msg_OverFlow, 110314},
                                                    {eRtn_DB_Too_Many_Request, 110325}};
    _waitingPage->SetActive(false);
    if (result == 0) return;
    const auto known = std::ranges::find(texts, result, &std::pair<int, int>::first);
    PopupManager::ShowError(text_id::kNotice,
                            known == std::end(texts)
                                ? QivSignalR::ErrorTextId(result, text_id::kConnectionFailed)
                                : known->second);
}

void MailBoxUI::ShowAlert(const std::string& text) {
    PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kNotice, text, {}, {});
}
