// Mails and notes.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

struct REQ_MAILBOX_LIST : REQ_BASE {
    int LUID = 0;
    std::uint8_t MT = 0;
    HAS_FIELDS(REQ_MAILBOX_LIST)
};

struct ANS_MAILBOX_LIST : ANS_BASE {
    std::vector<MailBox> ML;
    std::vector<int> NB;  // the boxes that held something new until now
    HAS_FIELDS(ANS_MAILBOX_LIST)
};

struct REQ_NOTEBOX_LIST : REQ_BASE {
    int LUID = 0;
    HAS_FIELDS(REQ_NOTEBOX_LIST)
};

struct ANS_NOTEBOX_LIST : ANS_BASE {
    std::vector<NoteBox> ML;
    std::vector<int> NB;  // the same
    HAS_FIELDS(ANS_NOTEBOX_LIST)
};

struct REQ_TAKE_MAILBOX : REQ_BASE {
    int UID = 0;
    std::uint8_t MT = 0;
    HAS_FIELDS(REQ_TAKE_MAILBOX)
};

struct ANS_TAKE_MAILBOX : ANS_BASE {
    InventoryItem II;
    int UID = 0, ERT = 0, GI = 0, C = 0;
    HAS_FIELDS(ANS_TAKE_MAILBOX)
};

struct REQ_DELETE_MAILBOX : REQ_BASE {
    int UID = 0;
    std::uint8_t MT = 0, RT = 0;
    HAS_FIELDS(REQ_DELETE_MAILBOX)
};

struct ANS_DELETE_MAILBOX : ANS_BASE {
    std::vector<int> DM;
    HAS_FIELDS(ANS_DELETE_MAILBOX)
};

struct SYNC_NEW_MAIL : SYNC_BASE {
    HAS_FIELDS(SYNC_NEW_MAIL)
};

struct REQ_SEND_NOTE : REQ_BASE {
    std::string SN, DES;
    HAS_FIELDS(REQ_SEND_NOTE)
};

struct ANS_SEND_NOTE : ANS_BASE {
    HAS_FIELDS(ANS_SEND_NOTE)
};

}  // namespace QivServerCommon::LobbyProtocol
