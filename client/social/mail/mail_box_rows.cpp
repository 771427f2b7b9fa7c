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

// Texts of mails come from others: the labels show them as they are, without mark-up.
void ShowText(const Ref<Label>& label, const std::string& text) {
    if (!label) return;
    label->markup = false;
    label->text = text;
}

void Ask(int question, const Handler<>& yes) {
    PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice, question, yes, {});
}

// Which notes he has read, only this machine knows.
std::string SettingsKey() { return "ReadNotes " + MyInfo::Instance().UKey; }
std::vector<int> ReadNotes() { return DataUtil::SplitValueBy(Settings::Instance().GetString(SettingsKey())); }

void RememberRead(int uid) {
    constexpr std::size_t kMost = 200;  // more than a box holds
    std::vector<int> read = ReadNotes();
    if (std::ranges::count(read, uid) > 0) return;
    read.push_back(uid);
    std::string list;
    for (const int one : read | std::views::drop(read.size() - std::min(read.size(), kMost)))
        list += (list.empty() ? "" : ",") + std::to_string(one);
    Settings::Instance().Set(SettingsKey(), list);
    Settings::Instance().Save();
}

}  // namespace

// ---- the item ----

void MailBoxUiItem::Show(const ShownMail& mail) {
    Owner().SetActive(mail.ID != 0);
    _mail.Set(mail.ID != 0 ? &mail : nullptr);
    if (mail.ID == 0) return;
    const int seconds = Etc::HourToSecond(mail.IEH);
    const auto item = ItemManager::CreatePreviewItem(mail.ID, seconds, false, mail.IEH, mail.C);
    auto* itemUi = new ItemUI::MailItem;
    itemUi->_getItem = {this, &MailBoxUiItem::OnTouch};
    SetItemUi(itemUi);
    if (item) itemUi->UpdateUi(*this, *item);
    if (item && item->kind == ItemBase::Kind::fixedItem && seconds == -1 && _remainText)
        _remainText->SetText(Format("{0:N0}", mail.C));
    if (_disable) _disable->SetActive(mail.IT == 1);
}

void MailBoxUiItem::OnTouch() {
    const auto meant = _mail.TouchedItem();
    if (!meant) return;
    if (meant->IT == 1) return Ask(100827, meant->actions.removeItem);
    meant->actions.getItem();
}

// ---- rows ----

void MailBoxUIElement::UpdateInfo(const MailBox* mail, MailActions actions) {
    if (_enable) _enable->SetActive(mail != nullptr);
    if (_disable) _disable->SetActive(mail == nullptr);
    if (!mail) return _mail.Set(nullptr);
    const ShownMail shown{*mail, std::move(actions)};
    _mail.Set(&shown);
    Fill(shown);
}

void MailBoxUIElement::OnClick() {
    if (const auto meant = _mail.TouchedItem()) Open(*meant);
}

void MailBoxUIElement::Fill(const ShownMail& mail) {
    ShowText(_sendDate, ServiceManager::Instance().localizing.FormatDate(mail.RD));
    ShowText(_title, mail.TT);
    ShowText(_msg, mail.DES);
    ShowText(_remainTime, Etc::GetRemainHourTime(mail.ERT, true));
    if (_uiItem) _uiItem->Show(mail);
}

void MailBoxUILetterElement::Fill(const ShownMail& note) {
    const auto most = static_cast<std::size_t>(_limitContentLengthCount);
    const bool whole = Utf16Length(note.DES) < most;
    ShowText(_sendDate, ServiceManager::Instance().localizing.FormatDate(note.RD));
    ShowText(_title, note.SN);
    ShowText(_msg, whole ? note.DES : TruncateUtf16(note.DES, most) + "...");
    UpdateNewIcon();
}

void MailBoxUILetterElement::UpdateNewIcon() {
    if (_newIcon) _newIcon->SetActive(std::ranges::count(ReadNotes(), _mail.ShownItem()->UID) == 0);
}

void MailBoxUILetterElement::Open(const ShownMail& note) {
    RememberRead(note.UID);
    UpdateNewIcon();
    MailBoxUIElement::Open(note);
}

void MailBoxUILetterElement::OnClickTrash() {
    if (const auto meant = _mail.TouchedItem())
        PopupManager::ShowCommonPopup(ePopupType::TwoButton, text_id::kNotice,
                                      Format(UILabelEx::GetString(100363), EscapeMarkup(meant->SN)),
                                      meant->actions.removeItem, {});
}

// ---- an open mail ----

void MailBoxUIMailDetail::UpdateInfo(const MailBox& mail, MailActions actions) {
    _actions = std::move(actions);
    _taken = mail.IT == 1;
    _root->SetActive(true);
    ShowText(_title, mail.TT);
    ShowText(_sender, mail.SN);
    ShowText(_msg, mail.DES);
    ShowText(_recieveDay, ServiceManager::Instance().localizing.FormatDate(mail.RD));
    _takeBtn->SetEnabled(!_taken);
    _uiItem->Show(
        {mail, {{}, {this, &MailBoxUIMailDetail::Remove}, {this, &MailBoxUIMailDetail::OnClickTake}}});
}

void MailBoxUIMailDetail::OnClickTake() {
    Hide();
    _actions.getItem();
}

void MailBoxUIMailDetail::OnClickRemove() {
    Ask(_taken ? 100827 : 100826, {this, &MailBoxUIMailDetail::Remove});
}

void MailBoxUIMailDetail::Remove() {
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

void MailBoxLetterUI::Show(Type type, const MailBox* mail) {
    _currentMailData = mail ? std::optional(*mail) : std::nullopt;
    for (std::size_t i = 0; i < _letterTaps.size(); ++i) _letterTaps[i]->SetSelect(i == std::size_t(type));
    _letterDetail._root->SetActive(type == ReceiveLetter && mail);
    _sendLetter._root->SetActive(type == SendLetter);
    if (type == SendLetter) {
        _sendLetter._sender->text = mail ? mail->SN : "";
        _sendLetter._msg->text.clear();
        (mail ? _sendLetter._msg : _sendLetter._sender)->Focus();
    } else if (mail) {
        ShowText(_letterDetail._sender, mail->SN);
        ShowText(_letterDetail._msg, mail->DES);
        ShowText(_letterDetail._recieveDay, ServiceManager::Instance().localizing.FormatDate(mail->RD));
    }
}

void MailBoxLetterUI::OnClickTap(Type type) {
    if (type == SendLetter && _sendLetter._root->IsLocallyActive()) return;  // what he has written stays
    const auto open = _currentMailData;
    Show(type, type == SendLetter && open ? &*open : nullptr);
    if (type == ReceiveLetter) _showList();
}

void MailBoxLetterUI::OnClickReplyBtnAtLetterDetail() { OnClickTap(SendLetter); }

void MailBoxLetterUI::OnClickRemove() {
    if (_currentMailData) _removeLetter(_currentMailData->UID);
}

void MailBoxLetterUI::OnClickSendLetter() {
    for (const auto& input : {_sendLetter._sender, _sendLetter._msg})
        if (IsBlank(input->text)) return input->Focus();
    _sendMail(Trim(_sendLetter._sender->text),
              TextFilter::SlangFilter::Instance().ChatFiltering(_sendLetter._msg->text));
}
