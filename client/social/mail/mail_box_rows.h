// What the mail screen is made of: its rows, what one mail or note looks like when it is open, and the page
// on which notes are written. They show what they are given, and tell what the player wants.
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

using QivServerCommon::BaseProtocol::MailBox;

// What can be done with a mail.
struct MailActions {
    engine::Handler<> open, removeItem, getItem;
};

// A mail on the screen.
struct ShownMail : MailBox {
    MailActions actions;
};
using MailRowItem = engine::RowItem<ShownMail, &ShownMail::UID>;

// The item that came with a mail. One that was taken can only be deleted with its mail.
class MailBoxUiItem : public InventoryUiItem {
public:
    engine::Ref<engine::SceneObject> _disable;  // lies over an item that was taken
    HAS_FIELDS(MailBoxUiItem)

    void Show(const ShownMail& mail);

private:
    void OnTouch();

    MailRowItem _mail;
};

class MailBoxUIElement : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _enable, _disable;  // shown with and without a mail
    engine::Ref<engine::Label> _sendDate, _title, _remainTime, _msg;
    engine::Ref<MailBoxUiItem> _uiItem;
    HAS_FIELDS(MailBoxUIElement)

    void UpdateInfo(const MailBox* mail, MailActions actions);
    void OnClick();

protected:
    virtual void Fill(const ShownMail& mail);
    virtual void Open(const ShownMail& mail) { mail.actions.open(); }

    MailRowItem _mail;
};

class MailBoxUILetterElement : public MailBoxUIElement {
public:
    int _limitContentLengthCount = 12;          // how many letters of the note it shows
    engine::Ref<engine::SceneObject> _newIcon;  // until he has read it
    HAS_FIELDS(MailBoxUILetterElement)

    void OnClickTrash();

private:
    void Fill(const ShownMail& note) override;
    void Open(const ShownMail& note) override;
    void UpdateNewIcon();
};

class MailBoxUIMailDetail : public engine::Component {
public:
    engine::Ref<engine::SceneObject> _root;
    engine::Ref<engine::Label> _title, _sender, _msg, _recieveDay;
    engine::Ref<MailBoxUiItem> _uiItem;
    engine::Ref<engine::Button> _takeBtn;
    HAS_FIELDS(MailBoxUIMailDetail)

    void UpdateInfo(const MailBox& mail, MailActions actions);
    void Hide() { _root->SetActive(false); }
    void OnClickTake();
    void OnClickRemove();

private:
    void Remove();

    MailActions _actions;
    bool _taken = false;
};

// The notes, beside their list: one that is open, and the page for writing.
class MailBoxLetterUI : public engine::Component {
public:
    enum Type : int { ReceiveLetter, SendLetter };
    using SendMail = engine::Handler<const std::string& /*to*/, const std::string& /*text*/>;

    struct LetterDetail {
        engine::Ref<engine::SceneObject> _root;
        engine::Ref<engine::Label> _sender, _msg, _recieveDay;
        HAS_FIELDS(LetterDetail)
    };
    struct Letter {
        engine::Ref<engine::SceneObject> _root;
        engine::Ref<engine::TextInput> _sender, _msg;  // to whom, and what
        HAS_FIELDS(Letter)
    };

    LetterDetail _letterDetail;
    Letter _sendLetter;
    std::vector<engine::Ref<UIButtonContainer>> _letterTaps;  // by Type
    HAS_FIELDS(MailBoxLetterUI)

    void Init(SendMail sendMail, engine::Handler<int /*its UID*/> removeLetter, engine::Handler<> showList);
    void Show(Type type, const MailBox* mail = nullptr);  // received notes, or an answer to this one
    bool HidesList() const { return _letterDetail._root->IsActive() || _sendLetter._root->IsActive(); }
    void OnClickTap(Type type);
    void OnClickReplyBtnAtLetterDetail();
    void OnClickRemove();
    void OnClickSendLetter();

private:
    SendMail _sendMail;
    engine::Handler<int> _removeLetter;
    engine::Handler<> _showList;
    std::optional<MailBox> _currentMailData;  // the one that is open
};
