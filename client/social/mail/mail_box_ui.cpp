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

namespace {

constexpr int kDeleteAllQuestion = 100825;  // "Delete all mail in this box? …"
constexpr int kMailGone = 110315;           // "This mail is no longer there."
constexpr int kAlreadyTaken = 110316;       // "You have taken this already."
constexpr int kNoteToYourself = 110313;     // "You cannot send a note to yourself."
constexpr int kNoteTooLong = 110314;        // "This note is too long."
constexpr int kTooManyNotes = 110325;       // "Too many notes are still unread. Write again later."

constexpr auto kGeneralBox = static_cast<std::size_t>(eMailBoxType::eNormalBox);
constexpr eMailBoxType kNoBox = eMailBoxType::eMax;

bool HasUntakenItem(const MailMessage& mail) { return !mail.IsItemTaken(); }

}  // namespace

void MailBoxUI::OnCreated() {
    _pages->onPage = {this, &MailBoxUI::UpdatePageView};
    _letterSystem->Init({this, &MailBoxUI::req_send_mail}, {this, &MailBoxUI::req_delete_mailbox},
                        {this, &MailBoxUI::OnNoteListShown});
}

void MailBoxUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    const std::string& argument = contentsInfo->argm;  // "to,Kim" opens a new note to Kim
    const std::size_t comma = argument.find(',');
    _noteRecipient = comma == argument.npos ? argument : argument.substr(comma + 1);
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
}

// Opens the general mail. If the page was opened to write to a player, opens the notes and the form for a new
// note instead.
bool MailBoxUI::Show() {
    const bool isShown = UiContents::Show();
    const bool opensNewNote = !_noteRecipient.empty();
    _currentType = kNoBox;  // otherwise a box that was open when the page closed wouldn't be requested again
    OnClickMailBoxType(opensNewNote ? eMailBoxType::eNoteBox : eMailBoxType::eNormalBox);
    _jumpsToUnreadBox = !opensNewNote;
    if (opensNewNote) {
        const std::string recipient = std::exchange(_noteRecipient, {});
        _letterSystem->OpenFormFor(recipient);
    }
    return isShown;
}

// Stops taking items, and leaves the mark at the lobby's mail button if a box still has items to take.
void MailBoxUI::Exit() {
    _itemsToRequest.clear();
    _waitForUiContentsShow.Release();
    UiContents::Exit();
    if (std::ranges::count(_boxHoldsItems, true) > 0) LobbyScene::AddNewEventIndicator("mail");
}

void MailBoxUI::OnClick_Exit() { LobbyScene::instance()->ContentsToBack(); }

void MailBoxUI::OnClick_RecevieAll() { StartRecevieAll(); }

void MailBoxUI::OnClick_RemoveAll() {
    const auto removeAll = [this] { req_delete_mailbox(0); };
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, kDeleteAllQuestion,
                                  {this, removeAll}, {});
}

// ---- boxes and pages ----

void MailBoxUI::OnClickMailBoxType(eMailBoxType box) {
    if (box != _currentType) OpenBox(box);
}

// Opens one of the boxes, and requests its mails or notes. The buttons that take or delete everything only
// exist for mails.
void MailBoxUI::OpenBox(eMailBoxType box) {
    const bool isNoteBox = box == eMailBoxType::eNoteBox;
    _currentType = box;
    _jumpsToUnreadBox = false;  // the player has chosen a box, so the page must not open another one
    SelectTab(box);
    CloseOpenMail();
    const auto& noteWindow = _letterSystem;
    const auto& buttonsForAllMails = _bottomBtns;
    noteWindow->Owner().SetActive(isNoteBox);
    buttonsForAllMails->SetActive(!isNoteBox);
    req_mailbox_list();  // requests the notes if the box is the one for notes
}

void MailBoxUI::SelectTab(eMailBoxType box) {
    const auto& tabs = _taps;
    for (std::size_t i = 0; i < tabs.size(); ++i) tabs[i]->SetSelect(i == static_cast<std::size_t>(box));
}

// Closes the mail or note that the player reads.
void MailBoxUI::CloseOpenMail() {
    _mailDetail->Hide();
    _letterSystem->ReturnToList();
}

// Marks those of the other boxes that have new mail. If the page was just opened and its general box has
// nothing new, the first marked box opens. `boxes` are all boxes that had new mail before the list was
// requested.
void MailBoxUI::UpdateUnreadBoxes(std::vector<int> boxes) {
    const bool hasNewMailHere = std::erase(boxes, static_cast<int>(_currentType)) > 0;
    const bool hasNewMailElsewhere = !boxes.empty();
    _unreadBoxes = boxes;
    UpdateNewIndicators();
    UpdateLobbyIndicator(hasNewMailElsewhere);

    const bool opensOtherBox = _jumpsToUnreadBox && hasNewMailElsewhere && !hasNewMailHere;
    _jumpsToUnreadBox = false;
    if (opensOtherBox) OnClickMailBoxType(static_cast<eMailBoxType>(boxes[0]));
}

// Marks the lobby's mail button while there are unread boxes. The mark stays until the player has seen the
// general box, because that box may have items to take.
void MailBoxUI::UpdateLobbyIndicator(bool hasUnreadBoxes) {
    const bool hasSeenGeneralBox = _boxHoldsItems[kGeneralBox].has_value();
    if (hasUnreadBoxes)
        LobbyScene::AddNewEventIndicator("mail");
    else if (hasSeenGeneralBox)
        LobbyScene::RemoveNewEventIndicator("mail");
}

// Marks the tabs of the boxes that have new mail or items to take.
void MailBoxUI::UpdateNewIndicators() {
    for (std::size_t box = 0; box < _tapNews.size(); ++box) {
        const bool holdsItems = _boxHoldsItems[box].value_or(false);
        const bool hasNewMail = std::ranges::count(_unreadBoxes, static_cast<int>(box)) > 0;
        _tapNews[box]->SetActive(holdsItems || hasNewMail);
    }
}

// The player has closed a note, and sees the list of notes again.
void MailBoxUI::OnNoteListShown() {
    if (sData.empty() || _isOutdated) req_mailbox_list();
}

void MailBoxUI::UpdatePageView(int page) {
    _pageSave[static_cast<std::size_t>(_currentType)] = page;
    UpdateView();
}

// Shows the mails of the current box. The buttons for deleting and taking everything are only enabled if
// there is something to delete or to take.
void MailBoxUI::UpdateView() {
    const std::vector<MailMessage>& mails = sData;
    const bool hasUntakenItems = std::ranges::any_of(mails, HasUntakenItem);
    ShowListOfBox(_currentType);
    UpdateRows();
    _emptyPage->SetActive(mails.empty());
    _removeAllBtn->SetEnabled(!mails.empty());
    _getAllBtn->SetEnabled(hasUntakenItems);
    UpdateUntakenItemBadge(hasUntakenItems);
}

// Each box has its own list in the layout. Shows the one of this box, and hides the others.
void MailBoxUI::ShowListOfBox(eMailBoxType box) {
    for (std::size_t i = 0; i < _pageRoot.size(); ++i)
        _pageRoot[i]->SetActive(i == static_cast<std::size_t>(box));
}

// Marks the tab of the current box if the box has items to take. The mark doesn't change while the mails are
// loading, because the list may still be empty then. Notes have no items.
void MailBoxUI::UpdateUntakenItemBadge(bool holdsItems) {
    const bool isLoading = _waitingPage->IsLocallyActive();
    const bool isNoteBox = _currentType == eMailBoxType::eNoteBox;
    if (!isNoteBox && !isLoading) _boxHoldsItems[static_cast<std::size_t>(_currentType)] = holdsItems;
    UpdateNewIndicators();
}

// Shows the current page of the box. The layout decides how many rows a page has.
void MailBoxUI::UpdateRows() {
    const auto& boxRoot = _pageRoot[static_cast<std::size_t>(_currentType)];
    const auto rows = boxRoot->FindAllInDescendants<MailBoxUIElement>();
    const int rowsPerPage = static_cast<int>(rows.size()), mailCount = static_cast<int>(sData.size());
    const int pageCount = PageButtons::PageCountFor(mailCount, rowsPerPage);
    const int page = ClampCurrentPage(pageCount);
    _pages->Show(page, pageCount);
    ShowMails(rows, /*firstMail=*/static_cast<std::size_t>(page * rowsPerPage));
}

// Fills the rows with the mails from `firstMail` on. Rows without a mail stay empty.
void MailBoxUI::ShowMails(const std::vector<Ref<MailBoxUIElement>>& rows, std::size_t firstMail) {
    const std::vector<MailMessage>& mails = sData;
    std::size_t mailIndex = firstMail;
    for (const auto& row : rows) {
        UpdateMailElement(*row, mailIndex < mails.size() ? &mails[mailIndex] : nullptr);
        ++mailIndex;
    }
}

// Returns the page on which the player has left the box. If that page doesn't exist any more, because its
// mails were deleted, the last page takes its place.
int MailBoxUI::ClampCurrentPage(int pageCount) {
    int& currentPage = _pageSave[static_cast<std::size_t>(_currentType)];
    const int page = PageButtons::ClampPage(currentPage, pageCount);
    const bool mayBeLoading = sData.empty();  // the player then returns to his page when the mails arrive
    if (!mayBeLoading) currentPage = page;
    return page;
}

// Shows a mail in a row, or an empty row, and connects the row's buttons with the requests for this mail.
void MailBoxUI::UpdateMailElement(MailBoxUIElement& element, const MailMessage* mail) {
    if (!mail) return element.UpdateInfo(nullptr, {});
    const auto deleteMail = [this, uid = mail->Uid()] { req_delete_mailbox(uid); };
    const auto takeItem = [this, uid = mail->Uid()] { req_take_mailbox(uid); };
    MailActions actions{.open = {}, .removeItem = {this, deleteMail}, .getItem = {this, takeItem}};
    const auto openMail = [this, mail = *mail, actions] { OpenMail(mail, actions); };
    actions.open = {this, openMail};
    element.UpdateInfo(mail, std::move(actions));
}

// Opens a mail or note of the list. `actions` are what the buttons in an open mail do.
void MailBoxUI::OpenMail(const MailMessage& mail, const MailActions& actions) {
    if (_currentType == eMailBoxType::eNoteBox)
        _letterSystem->OpenNote(mail);
    else
        _mailDetail->UpdateInfo(mail, actions);
}

// ---- waiting and errors ----

// Shows the page again after a request, and tells the player if the request has failed.
void MailBoxUI::FinishRequest(int resultCode) {
    StopWaiting();
    if (resultCode != 0) ShowRequestError(resultCode);
}

// The server answers with eRtn_MailBox_DB_Error if the recipient of a note doesn't exist.
void MailBoxUI::ShowRequestError(int resultCode) {
    static constexpr std::pair<int, int> kErrorTexts[] = {
        {eRtn_DB_MailBox_Dont_Exist, kMailGone},         {eRtn_DB_NoteBox_Dont_Exist, kMailGone},
        {eRtn_MailBox_Not_Found_UID, kMailGone},         {eRtn_MailBox_Already_Take, kAlreadyTaken},
        {eRtn_MailBox_DB_Error, text_id::kNoSuchPlayer}, {eRtn_NoteBox_Dont_Send_Me, kNoteToYourself},
        {eRtn_NoteBox_Msg_OverFlow, kNoteTooLong},       {eRtn_DB_Too_Many_Request, kTooManyNotes}};
    const auto known = std::ranges::find(kErrorTexts, resultCode, &std::pair<int, int>::first);
    const int textId = known == std::end(kErrorTexts)
                           ? QivSignalR::ErrorTextId(resultCode, text_id::kConnectionFailed)
                           : known->second;
    PopupManager::ShowError(text_id::kNotice, textId);
}

void MailBoxUI::StartWaiting() { _waitingPage->SetActive(true); }
void MailBoxUI::StopWaiting() { _waitingPage->SetActive(false); }

void MailBoxUI::ShowAlert(const std::string& text) {
    PopupManager::ShowCommonPopup(ePopupType::OneButton, text_id::kNotice, text, {}, {});
}
