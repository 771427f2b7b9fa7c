// The lobby: what a player has, wears and sets, his mails and notes.
#pragma once

#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/mail_protocol.h"
#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace lobby = QivServerCommon::LobbyProtocol;

class LobbyService {
public:
    LobbyService(Realm& realm, Methods& methods);

private:
    // ---- coming, going, and what the client asks meanwhile ----
    lobby::ANS_XJ_LOBBY_ENTER Enter(Connection& from, const lobby::REQ_XJ_LOBBY_ENTER& asked);
    lobby::ANS_CHANNEL_LEAVE Leave(Player& player, const lobby::REQ_CHANNEL_LEAVE& asked);
    lobby::ANS_SERVER_TIME Time(Player& player, const lobby::REQ_SERVER_TIME& asked);
    lobby::ANS_BASE CheckLatency(Player& player, const lobby::REQ_SERVER_TIME& asked);
    lobby::ANS_USER_BLOB_DATA State(Player& player, const lobby::REQ_USER_BLOB_DATA& asked);
    lobby::ANS_CHANGE_USER_BLOB_DATA ChangeState(Player& player,
                                                 const lobby::REQ_CHANGE_USER_BLOB_DATA& asked);
    lobby::ANS_USER_PROFILE Profile(Player& player, const lobby::REQ_USER_PROFILE& asked);
    void Speak(Player& player, const QivServerCommon::AuthProtocol::UPDATE_LANGUAGE& notice);
    void KeepOptions(Player& player, const lobby::UPDATE_GAME_OPTION& notice);

    // ---- items and bags ----
    lobby::ANS_PLAYER_DEFAULT_ITEM StarterItems(Player& player, const lobby::REQ_PLAYER_DEFAULT_ITEM& asked);
    lobby::ANS_INVETORY_NEW_ITEM NewItems(Player& player, const lobby::REQ_INVENTORY_NEW_ITEM& asked);
    void MarkNewItems(Player& player, const lobby::UPDATE_INVENTORY_NEW_ITEM& notice);
    lobby::ANS_BAGPACK_EVENT ChangeBags(Player& player, const lobby::REQ_BAGPACK_EVENT& asked);
    bool WearsPremium(const Player& player);
    void LookAtDress(Player& player);
    void CountBags(Player& player, const std::vector<lobby::BagPackEvent>& events);
    void ChooseBag(Player& player, const lobby::UPDATE_CHANGE_BAGPACK& notice);
    lobby::ANS_CHANGE_CHARACTER ChooseCharacter(Player& player, const lobby::REQ_CHANGE_CHARACTER& asked);
    lobby::ANS_DELETE_EXPIRE_ITEM DropExpired(Player& player, const lobby::REQ_DELETE_EXPIRE_ITEM& asked);

    // ---- mails and notes ----
    void Adapt(const Player& player, QivServerCommon::BaseProtocol::MailBox& mail);
    lobby::ANS_MAILBOX_LIST Mails(Player& player, const lobby::REQ_MAILBOX_LIST& asked);
    lobby::ANS_NOTEBOX_LIST Notes(Player& player, const lobby::REQ_NOTEBOX_LIST& asked);
    template <class Mail>
    void HasSeen(Player& player, std::size_t box, const std::vector<Mail>& mails, bool goesOn);
    lobby::ANS_TAKE_MAILBOX Take(Player& player, const lobby::REQ_TAKE_MAILBOX& asked);
    lobby::ANS_DELETE_MAILBOX Delete(Player& player, const lobby::REQ_DELETE_MAILBOX& asked);
    lobby::ANS_SEND_NOTE SendNote(Player& player, const lobby::REQ_SEND_NOTE& asked);

    void TakeBack(Player& player);
    std::vector<std::int64_t> FreeExpired(Player& player);
    void TellOfEnd(Player& player, const Item& item);
    void FillBags(std::int64_t account, const Bags& before);
    std::vector<lobby::InventoryItem> Shown(const std::vector<Item>& items) const;

    Realm& realm_;
};

}  // namespace host
