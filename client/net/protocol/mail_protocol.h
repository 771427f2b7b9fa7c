// Messages about mails, which can bring items, and notes between players.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

// The client asks for the next mails of a box, from new to old.
struct REQ_MAILBOX_LIST : REQ_BASE {
    int LUID = 0;         // number of the last mail that the client has, 0 to start with the newest
    std::uint8_t MT = 0;  // box, an eMailBoxType
    HAS_FIELDS(REQ_MAILBOX_LIST)

    int LastMailNumber() const { return LUID; }
    int Box() const { return MT; }
    void SetBox(std::uint8_t box) { MT = box; }
};

struct ANS_MAILBOX_LIST : ANS_BASE {
    std::vector<MailBox> ML;  // the mails
    std::vector<int> NB;      // boxes that contained unread mails before this request, as eMailBoxType
    HAS_FIELDS(ANS_MAILBOX_LIST)

    const std::vector<MailBox>& Mails() const { return ML; }
    const std::vector<int>& UnreadBoxes() const { return NB; }
    void SetPage(std::vector<MailBox> mails, const std::vector<int>& unreadBoxes) {
        ML = std::move(mails);
        NB = unreadBoxes;
    }
};

// The client asks for the next notes, from new to old.
struct REQ_NOTEBOX_LIST : REQ_BASE {
    int LUID = 0;  // number of the last note that the client has, 0 to start with the newest
    HAS_FIELDS(REQ_NOTEBOX_LIST)

    int LastNoteNumber() const { return LUID; }
};

struct ANS_NOTEBOX_LIST : ANS_BASE {
    std::vector<NoteBox> ML;  // the notes
    std::vector<int> NB;      // boxes that contained unread mails before this request, as eMailBoxType
    HAS_FIELDS(ANS_NOTEBOX_LIST)

    const std::vector<NoteBox>& Notes() const { return ML; }
    const std::vector<int>& UnreadBoxes() const { return NB; }
    void SetPage(std::vector<NoteBox> notes, const std::vector<int>& unreadBoxes) {
        ML = std::move(notes);
        NB = unreadBoxes;
    }
};

// The player takes the item that is attached to a mail.
struct REQ_TAKE_MAILBOX : REQ_BASE {
    int UID = 0;          // number of the mail
    std::uint8_t MT = 0;  // box, an eMailBoxType
    HAS_FIELDS(REQ_TAKE_MAILBOX)

    int MailNumber() const { return UID; }
    int Box() const { return MT; }
    void SetMail(int number, std::uint8_t box) {
        UID = number;
        MT = box;
    }
};

struct ANS_TAKE_MAILBOX : ANS_BASE {
    InventoryItem II;  // the item; empty if the mail contained an eFixedItem, see GI
    int UID = 0;       // number of the mail
    int ERT = 0;       // seconds until the mail is deleted
    int GI = 0;        // if the mail contained an eFixedItem: which one
    int C = 0;         // how much of GI the player has now
    HAS_FIELDS(ANS_TAKE_MAILBOX)

    const InventoryItem& Item() const { return II; }
    int MailNumber() const { return UID; }
    int SecondsUntilExpiry() const { return ERT; }
    int Currency() const { return GI; }
    int Balance() const { return C; }

    void SetItem(const InventoryItem& item) { II = item; }
    void SetMailNumber(int number) { UID = number; }
    void SetSecondsUntilExpiry(int seconds) { ERT = seconds; }
    void SetBalance(int currency, int newBalance) {
        GI = currency;
        C = newBalance;
    }
};

// The player deletes one mail, or all that the client has listed.
struct REQ_DELETE_MAILBOX : REQ_BASE {
    int UID = 0;          // number of the mail
    std::uint8_t MT = 0;  // box, an eMailBoxType
    std::uint8_t RT = 0;  // 1 to delete all
    HAS_FIELDS(REQ_DELETE_MAILBOX)

    int MailNumber() const { return UID; }
    int Box() const { return MT; }
    bool DeletesAll() const { return RT != 0; }
    void SetMail(int number, std::uint8_t box) {
        UID = number;
        MT = box;
    }
    void SetDeletesAll(bool deletesAll) { RT = deletesAll; }
};

struct ANS_DELETE_MAILBOX : ANS_BASE {
    std::vector<int> DM;  // numbers of the deleted mails
    HAS_FIELDS(ANS_DELETE_MAILBOX)

    const std::vector<int>& DeletedMails() const { return DM; }
    void SetDeletedMails(std::vector<int> numbers) { DM = std::move(numbers); }
};

// A mail has arrived.
struct SYNC_NEW_MAIL : SYNC_BASE {
    HAS_FIELDS(SYNC_NEW_MAIL)
};

// The player sends a note to another player.
struct REQ_SEND_NOTE : REQ_BASE {
    std::string SN;   // nickname of the receiver
    std::string DES;  // text
    HAS_FIELDS(REQ_SEND_NOTE)

    const std::string& ReceiverName() const { return SN; }
    const std::string& Text() const { return DES; }
    void SetReceiverName(const std::string& name) { SN = name; }
    void SetText(const std::string& text) { DES = text; }
};

struct ANS_SEND_NOTE : ANS_BASE {
    HAS_FIELDS(ANS_SEND_NOTE)
};

}  // namespace QivServerCommon::LobbyProtocol
