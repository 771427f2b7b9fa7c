// The parts of the mail page: the rows of its lists, the view of an open mail, and the page for reading and
// writing notes. They only show data and call back when the player does something; MailBoxUI talks to the
// server.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "client/net/protocol/base_protocol.h"
#include "engine/ui/button.h"
#include "engine/ui/row_item.h"
#include "engine/ui/text_input.h"

using MailMessage = QivServerCommon::BaseProtocol::MailBox;  // a single mail, in spite of its name

// Callbacks for what the player can do with a mail.
struct MailActions {
    engine::Handler<> open;
    engine::Handler<> removeItem;  // deletes the mail with its item
    engine::Handler<> getItem;     // moves the item to the inventory
};

// A mail together with what the buttons of its row do.
struct ShownMail : MailMessage {
    MailActions actions;
};
using MailRowItem = engine::RowItem<ShownMail, &ShownMail::UID>;

// The item of a mail. A touch takes the item, or offers to delete the mail if the item was taken already.
class MailBoxUiItem : public InventoryUiItem {
public:
    engine::Ref<engine::SceneObject> _disable;  // covers an item that was taken
    HAS_FIELDS(MailBoxUiItem)

    void Show(const ShownMail& mail);

private:
    void ShowItem(int itemId, int count, int hours);
    void TakeItemOrDeleteMail();

    MailRowItem _mail;
};

// A row of a mail list.
class MailBoxUIElement : public engine::Component {
public:
    // `_enable` is shown if the row has a mail, `_disable` if it has none.
    engine::Ref<engine::SceneObject> _enable, _disable;
    engine::Ref<engine::Label> _sendDate, _title, _remainTime, _msg;
    engine::Ref<MailBoxUiItem> _uiItem;
    HAS_FIELDS(MailBoxUIElement)

    void UpdateInfo(const MailMessage* mail, MailActions actions);
    void OnClick();

protected:
    virtual void Fill(const ShownMail& mail);
    virtual void Open(const ShownMail& mail) { mail.actions.open(); }

    MailRowItem _mail;
};

// A row of the list of notes.
class MailBoxUILetterElement : public MailBoxUIElement {
public:
    int _limitContentLengthCount = 12;          // longest text in characters; the rest is cut off
    engine::Ref<engine::SceneObject> _newIcon;  // marks unread notes
    HAS_FIELDS(MailBoxUILetterElement)

    void OnClickTrash();

private:
    void Fill(const ShownMail& note) override;
    void Open(const ShownMail& note) override;
    void UpdateNewIcon();
};

// The view of an open mail.
class MailBoxUIMailDetail : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _root;
    engine::Ref<engine::Label> _title, _sender, _msg, _recieveDay;
    engine::Ref<MailBoxUiItem> _uiItem;
    engine::Ref<engine::Button> _takeBtn;
    HAS_FIELDS(MailBoxUIMailDetail)

    void UpdateInfo(const MailMessage& mail, MailActions actions);
    void Hide() { _root->SetActive(false); }
    void OnClickTake();
    void OnClickRemove();

private:
    void ShowText(const MailMessage& mail);
    void ShowAttachedItem(const MailMessage& mail);
    void CloseAndDeleteMail();

    MailActions _actions;
    bool _isItemTaken = false;
};

// The area beside the list of notes: shows an open note, or the form for writing one.
class MailBoxLetterUI : public engine::Component {
public:
    enum Type : int { ReceiveLetter, SendLetter };
    using SendMail = engine::Handler<const std::string& /*recipient*/, const std::string& /*text*/>;

    struct LetterDetail {
        engine::Ref<engine::SceneObject> _root;
        engine::Ref<engine::Label> _sender, _msg, _recieveDay;
        HAS_FIELDS(LetterDetail)
    };
    struct Letter {
        engine::Ref<engine::SceneObject> _root;
        engine::Ref<engine::TextInput> _sender, _msg;  // `_sender` is the recipient of the new note
        HAS_FIELDS(Letter)
    };

    LetterDetail _letterDetail;
    Letter _sendLetter;
    std::vector<engine::Ref<UIButtonContainer>> _letterTaps;  // by Type
    HAS_FIELDS(MailBoxLetterUI)

    // `showList` is called when the player returns to the list of notes.
    void Init(SendMail sendMail, engine::Handler<int /*UID*/> removeLetter, engine::Handler<> showList);
    void OpenNote(const MailMessage& note) { Show(ReceiveLetter, &note); }
    void OpenFormFor(const std::string& recipient);
    void ReturnToList() { Show(ReceiveLetter, nullptr); }
    bool HidesList() const { return _letterDetail._root->IsActive() || _sendLetter._root->IsActive(); }
    void OnClickTap(Type type);
    void OnClickReplyBtnAtLetterDetail();
    void OnClickRemove();
    void OnClickSendLetter();

private:
    // ReceiveLetter opens the note `mail`; null returns to the list. SendLetter opens the form for a reply to
    // that note; null opens the form for a new note.
    void Show(Type type, const MailMessage* mail);
    void FillForm(const MailMessage* repliedNote);
    void FillNoteView(const MailMessage& note);

    SendMail _sendMail;
    engine::Handler<int> _removeLetter;
    engine::Handler<> _showList;
    std::optional<MailMessage> _currentMailData;  // the open note
};
