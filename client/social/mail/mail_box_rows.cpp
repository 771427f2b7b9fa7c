#include "client/social/mail/mail_box_rows.h"

#include <algorithm>
#include <ranges>

#include "client/core/etc.h"
#include "client/core/ui/popup_manager.h"
#include "client/data/tables/data_util.h"
#include "client/data/text_filter.h"
#include "client/data/text_ids.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "engine/assets/settings.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/markup.h"

using namespace engine;
using Utils::Etc;

FIELDS(MailBoxUiItem, InventoryUiItem, _disable)
FIELDS(MailBoxUIElement, void, _enable, _disable, _sendDate, _title, _remainTime, _msg, _uiItem)
FIELDS(MailBoxUILetterElement, MailBoxUIElement, _limitContentLengthCount, _newIcon)
FIELDS(MailBoxUIMailDetail, void, _root, _title, _sender, _msg, _recieveDay, _uiItem, _takeBtn)
FIELDS(MailBoxLetterUI::LetterDetail, void, _root, _sender, _msg, _recieveDay)
FIELDS(MailBoxLetterUI::Letter, void, _root, _sender, _msg)
FIELDS(MailBoxLetterUI, void, _letterDetail, _sendLetter, _letterTaps)
METHODS(MailBoxUIElement, OnClick)
METHODS(MailBoxUILetterElement, OnClickTrash)
METHODS(MailBoxUIMailDetail, Hide, OnClickTake, OnClickRemove)
METHODS(MailBoxLetterUI, OnClickTap, OnClickReplyBtnAtLetterDetail, OnClickRemove, OnClickSendLetter)
REGISTER_COMPONENT(MailBoxUiItem)
REGISTER_COMPONENT(MailBoxUIElement)
REGISTER_COMPONENT(MailBoxUILetterElement)
REGISTER_COMPONENT(MailBoxUIMailDetail)
REGISTER_COMPONENT(MailBoxLetterUI)

namespace {

constexpr int kDeleteMail = 100827;          // "Delete this mail?"
constexpr int kDeleteMailWithItem = 100826;  // "This mail still holds an item. Delete both?"
constexpr int kDeleteNote = 100363;          // "Delete the note from {0}?"

// Shows a text without interpreting mark-up, because other players may have written it.
void ShowPlainText(const Ref<Label>& label, const std::string& text) {
    if (!label) return;
    label->markup = false;
    label->text = text;
}

void AskConfirmation(int questionText, const Handler<>& onConfirmed) {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, questionText, onConfirmed, {});
}

// ---- notes that were read: stored in the local settings, because the server doesn't know them ----

std::string ReadNotesKey() { return "ReadNotes " + MyInfo::Instance().UKey; }

std::vector<int> LoadReadNotes() {
    return DataUtil::SplitValueBy(Settings::Instance().GetString(ReadNotesKey()));
}

// Stores that the player has read a note. Only the newest notes are stored, so that the list doesn't grow
// forever.
void MarkAsRead(int uid) {
    constexpr std::size_t kMaxStored = 200;  // more notes than the list can contain
    std::vector<int> readNotes = LoadReadNotes();
    if (std::ranges::count(readNotes, uid) > 0) return;
    readNotes.push_back(uid);
    const std::size_t excessCount = readNotes.size() - std::min(readNotes.size(), kMaxStored);
    std::string commaSeparated;
    for (const int noteUid : readNotes | std::views::drop(excessCount))
        commaSeparated += (commaSeparated.empty() ? "" : ",") + std::to_string(noteUid);
    Settings::Instance().Set(ReadNotesKey(), commaSeparated);
    Settings::Instance().Save();
}

}  // namespace

// ---- the item ----

// Shows the item that is attached to a mail. Mails without an item hide this view.
void MailBoxUiItem::Show(const ShownMail& mail) {
    const bool hasItem = mail.AttachedItemId() != 0;
    Owner().SetActive(hasItem);
    _mail.Set(hasItem ? &mail : nullptr);
    if (!hasItem) return;
    ShowItem(mail.AttachedItemId(), mail.ItemCount(), mail.ItemHours());
    const auto& takenCover = _disable;
    if (takenCover) takenCover->SetActive(mail.IsItemTaken());
}

// Shows an item with its remaining time, in `hours`. For currencies, which have no remaining time, the label
// shows the amount instead.
void MailBoxUiItem::ShowItem(int itemId, int count, int hours) {
    const int seconds = Etc::HourToSecond(hours);
    constexpr bool kIsInUse = false;  // an item's time doesn't run in the mail
    const auto item = ItemManager::CreatePreviewItem(itemId, seconds, kIsInUse, hours, count);
    auto* itemUi = new ItemUI::MailItem;
    itemUi->_getItem = {this, &MailBoxUiItem::TakeItemOrDeleteMail};  // called by a touch
    SetItemUi(itemUi);                                                // takes ownership
    if (item) itemUi->UpdateUi(*this, *item);
    const bool isPermanent = seconds == -1;
    const bool isCurrency = item && item->kind == ItemBase::Kind::fixedItem;
    if (isCurrency && isPermanent && _remainText) _remainText->SetText(Format("{0:N0}", count));
}

// Called when the player touches the item: takes the item. If the item was taken already, asks the player
// whether to delete the mail.
void MailBoxUiItem::TakeItemOrDeleteMail() {
    const auto touched = _mail.TouchedItem();
    if (!touched) return;
    if (touched->IsItemTaken())
        AskConfirmation(kDeleteMail, touched->actions.removeItem);
    else
        touched->actions.getItem();
}

// ---- rows ----

// Shows a mail in this row, and stores what the row's buttons do. Null shows the row as empty, because a page
// always has the same number of rows.
void MailBoxUIElement::UpdateInfo(const MailMessage* mail, MailActions actions) {
    const auto &mailView = _enable, &emptyView = _disable;
    if (mailView) mailView->SetActive(mail != nullptr);
    if (emptyView) emptyView->SetActive(mail == nullptr);
    if (!mail) return _mail.Set(nullptr);
    const ShownMail shown{*mail, std::move(actions)};
    _mail.Set(&shown);
    Fill(shown);
}

void MailBoxUIElement::OnClick() {
    if (const auto touched = _mail.TouchedItem()) Open(*touched);
}

// Shows a mail's day, title, text and item, and how long it is kept. Rows for notes replace this function,
// because notes have a sender but neither title nor item.
void MailBoxUIElement::Fill(const ShownMail& mail) {
    ShowPlainText(_sendDate, ServiceManager::Instance().localizing.FormatDate(mail.SentDay()));
    ShowPlainText(_title, mail.Title());
    ShowPlainText(_msg, mail.Text());
    ShowPlainText(_remainTime, Etc::GetRemainHourTime(mail.ExpiryTime(), true));
    if (_uiItem) _uiItem->Show(mail);
}

// Shows the note's day, sender and the beginning of its text.
void MailBoxUILetterElement::Fill(const ShownMail& note) {
    const auto maxLength = static_cast<std::size_t>(_limitContentLengthCount);
    const std::string& text = note.Text();
    const bool fits = Utf16Length(text) < maxLength;
    ShowPlainText(_sendDate, ServiceManager::Instance().localizing.FormatDate(note.SentDay()));
    ShowPlainText(_title, note.SenderName());
    ShowPlainText(_msg, fits ? text : TruncateUtf16(text, maxLength) + "...");
    UpdateNewIcon();
}

void MailBoxUILetterElement::UpdateNewIcon() {
    if (!_newIcon) return;
    const bool isRead = std::ranges::count(LoadReadNotes(), _mail.ShownItem()->Uid()) > 0;
    _newIcon->SetActive(!isRead);
}

void MailBoxUILetterElement::Open(const ShownMail& note) {
    MarkAsRead(note.Uid());
    UpdateNewIcon();
    MailBoxUIElement::Open(note);
}

void MailBoxUILetterElement::OnClickTrash() {
    const auto touched = _mail.TouchedItem();
    if (!touched) return;
    const std::string question =
        Format(UILabelEx::GetString(kDeleteNote), EscapeMarkup(touched->SenderName()));
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, question,
                                  touched->actions.removeItem, {});
}

// ---- an open mail ----

// Opens a mail: shows its text and its item. `actions` are what the buttons for taking and deleting do.
void MailBoxUIMailDetail::UpdateInfo(const MailMessage& mail, MailActions actions) {
    _actions = std::move(actions);
    _isItemTaken = mail.IsItemTaken();
    _root->SetActive(true);
    ShowText(mail);
    _takeBtn->SetEnabled(!_isItemTaken);
    ShowAttachedItem(mail);
}

// Shows what the mail says, who has sent it and when.
void MailBoxUIMailDetail::ShowText(const MailMessage& mail) {
    const auto &sendDayLabel = _recieveDay, &textLabel = _msg;
    ShowPlainText(_title, mail.Title());
    ShowPlainText(_sender, mail.SenderName());
    ShowPlainText(textLabel, mail.Text());
    ShowPlainText(sendDayLabel, ServiceManager::Instance().localizing.FormatDate(mail.SentDay()));
}

// Shows the item of the open mail. A touch on the item does what the mail's buttons do: takes the item, or
// deletes the mail, and closes the view.
void MailBoxUIMailDetail::ShowAttachedItem(const MailMessage& mail) {
    const MailActions itemActions{.open = {},  // the mail is open already
                                  .removeItem = {this, &MailBoxUIMailDetail::CloseAndDeleteMail},
                                  .getItem = {this, &MailBoxUIMailDetail::OnClickTake}};
    _uiItem->Show({mail, itemActions});
}

void MailBoxUIMailDetail::OnClickTake() {
    Hide();
    _actions.getItem();
}

void MailBoxUIMailDetail::OnClickRemove() {
    AskConfirmation(_isItemTaken ? kDeleteMail : kDeleteMailWithItem,
                    {this, &MailBoxUIMailDetail::CloseAndDeleteMail});
}

void MailBoxUIMailDetail::CloseAndDeleteMail() {
    Hide();
    _actions.removeItem();
}

// ---- notes ----

void MailBoxLetterUI::Init(SendMail sendMail, Handler<int> removeLetter, Handler<> showList) {
    _sendMail = std::move(sendMail);
    _removeLetter = std::move(removeLetter);
    _showList = std::move(showList);
    _currentMailData.reset();
}

// Shows the form for a new note, or an open note. If `type` and `mail` ask for neither, the list of notes is
// visible. In the form, `mail` is the note that the player replies to.
void MailBoxLetterUI::Show(Type type, const MailMessage* mail) {
    _currentMailData = mail ? std::optional(*mail) : std::nullopt;
    const auto& tabs = _letterTaps;  // a tab for received notes, and a tab for writing
    for (std::size_t i = 0; i < tabs.size(); ++i) tabs[i]->SetSelect(i == static_cast<std::size_t>(type));
    const bool showsForm = type == SendLetter;
    const bool showsNote = type == ReceiveLetter && mail;
    _letterDetail._root->SetActive(showsNote);
    _sendLetter._root->SetActive(showsForm);
    if (showsForm) FillForm(mail);
    if (showsNote) FillNoteView(*mail);
}

// Prepares the form for a reply to a note, or for a new note if `repliedNote` is null. The cursor is in the
// first input that the player has to fill in.
void MailBoxLetterUI::FillForm(const MailMessage* repliedNote) {
    const bool isReply = repliedNote != nullptr;
    const auto &recipientInput = _sendLetter._sender, &textInput = _sendLetter._msg;
    recipientInput->text = isReply ? repliedNote->SenderName() : "";
    textInput->text.clear();
    (isReply ? textInput : recipientInput)->Focus();
}

// Shows the sender, the text and the day of a note.
void MailBoxLetterUI::FillNoteView(const MailMessage& note) {
    const auto& sendDayLabel = _letterDetail._recieveDay;
    ShowPlainText(_letterDetail._sender, note.SenderName());
    ShowPlainText(_letterDetail._msg, note.Text());
    ShowPlainText(sendDayLabel, ServiceManager::Instance().localizing.FormatDate(note.SentDay()));
}

// Opens the form for a new note to this player. The form is filled in as for a reply to a note of this
// player: with the player's name as recipient.
void MailBoxLetterUI::OpenFormFor(const std::string& recipient) {
    MailMessage noteFromRecipient;
    noteFromRecipient.SetSenderName(recipient);
    Show(SendLetter, &noteFromRecipient);
}

// Changes between the received notes and the form for writing a note. If a note is open, the form is for a
// reply to that note.
void MailBoxLetterUI::OnClickTap(Type type) {
    if (type == ReceiveLetter) {
        ReturnToList();
        _showList();
        return;
    }
    const bool isFormOpen = _sendLetter._root->IsLocallyActive();
    if (isFormOpen) return;                  // keeps what the player has written
    const auto openNote = _currentMailData;  // a copy, because Show() overwrites the member
    Show(SendLetter, openNote ? &*openNote : nullptr);
}

void MailBoxLetterUI::OnClickReplyBtnAtLetterDetail() { OnClickTap(SendLetter); }

void MailBoxLetterUI::OnClickRemove() {
    if (_currentMailData) _removeLetter(_currentMailData->Uid());
}

// Sends the note, or puts the cursor into the first input that is still empty.
void MailBoxLetterUI::OnClickSendLetter() {
    const auto &recipientInput = _sendLetter._sender, &textInput = _sendLetter._msg;
    for (const auto& input : {recipientInput, textInput})
        if (IsBlank(input->text)) return input->Focus();
    const std::string recipient = Trim(recipientInput->text);
    _sendMail(recipient, TextFilter::SlangFilter::Instance().ChatFiltering(textInput->text));
}
