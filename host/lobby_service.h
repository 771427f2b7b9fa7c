// The lobby: entering and leaving it, the player's items, loadouts and options, mails and notes.
#pragma once

#include "client/net/protocol/auth_protocol.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/mail_protocol.h"
#include "host/methods.h"
#include "host/server_context.h"

namespace host {

namespace lobby = QivServerCommon::LobbyProtocol;

// Puts an item into a slot of a loadout, or takes it out.
using LoadoutChange = lobby::BagPackEvent;

// Among the handlers, those that take a REQ_ message return an ANS_ message as the answer, while
// those that take an UPDATE_ message return nothing. Everything but the constructor is private, so
// a new handler has to be made reachable from inside the class.
class LobbyService {
public:
    // The server is held by reference in server_, so it must outlive this object. The methods get
    // no member here, so no handler can reach them through one later.
    LobbyService(ServerContext& server, Methods& methods);

private:
    // ---- entering and leaving, and the player's data ----
    lobby::ANS_XJ_LOBBY_ENTER Enter(Connection& connection, const lobby::REQ_XJ_LOBBY_ENTER& request);
    lobby::ANS_CHANNEL_LEAVE Leave(Player& player, const lobby::REQ_CHANNEL_LEAVE& request);
    lobby::ANS_SERVER_TIME ServerTime(Player& player, const lobby::REQ_SERVER_TIME& request);
    // Takes the same request type as ServerTime but returns the bare base answer, so the type of
    // the request alone does not tell the two apart.
    lobby::ANS_BASE CheckLatency(Player& player, const lobby::REQ_SERVER_TIME& request);
    lobby::ANS_USER_BLOB_DATA GetFlagsAndPopups(Player& player, const lobby::REQ_USER_BLOB_DATA& request);
    lobby::ANS_CHANGE_USER_BLOB_DATA SetClientFlag(Player& player,
                                                   const lobby::REQ_CHANGE_USER_BLOB_DATA& request);
    lobby::ANS_USER_PROFILE Profile(Player& player, const lobby::REQ_USER_PROFILE& request);
    void SetLanguage(Player& player, const QivServerCommon::AuthProtocol::UPDATE_LANGUAGE& update);
    void SaveOptions(Player& player, const lobby::UPDATE_GAME_OPTION& update);

    // ---- items and loadouts ----
    lobby::ANS_PLAYER_DEFAULT_ITEM StarterItems(Player& player,
                                                const lobby::REQ_PLAYER_DEFAULT_ITEM& request);
    lobby::ANS_INVETORY_NEW_ITEM NewItems(Player& player, const lobby::REQ_INVENTORY_NEW_ITEM& request);
    void UpdateNewItemFlags(Player& player, const lobby::UPDATE_INVENTORY_NEW_ITEM& update);
    lobby::ANS_BAGPACK_EVENT ChangeLoadouts(Player& player, const lobby::REQ_BAGPACK_EVENT& request);
    void ChooseLoadout(Player& player, const lobby::UPDATE_CHANGE_BAGPACK& update);
    lobby::ANS_CHANGE_CHARACTER ChooseCharacter(Player& player, const lobby::REQ_CHANGE_CHARACTER& request);
    lobby::ANS_DELETE_EXPIRE_ITEM DeleteExpiredItems(Player& player,
                                                     const lobby::REQ_DELETE_EXPIRE_ITEM& request);

    // ---- mails and notes ----
    lobby::ANS_MAILBOX_LIST ListMails(Player& player, const lobby::REQ_MAILBOX_LIST& request);
    lobby::ANS_NOTEBOX_LIST ListNotes(Player& player, const lobby::REQ_NOTEBOX_LIST& request);
    lobby::ANS_TAKE_MAILBOX TakeMailItem(Player& player, const lobby::REQ_TAKE_MAILBOX& request);
    lobby::ANS_DELETE_MAILBOX DeleteMails(Player& player, const lobby::REQ_DELETE_MAILBOX& request);
    lobby::ANS_SEND_NOTE SendNote(Player& player, const lobby::REQ_SEND_NOTE& request);

    // ---- helpers ----
    PlayerPtr FindSignedIn(const lobby::REQ_XJ_LOBBY_ENTER& request);
    lobby::ANS_XJ_LOBBY_ENTER CreateLobbyAnswer(const Player& player);
    // Both the account and the service are const here, as in MustShowDailyRewards: asking changes
    // neither, so it can be asked again.
    bool HasDailyPackage(const Account& account) const;
    bool MustShowDailyRewards(const Account& account) const;
    // Whether the daily rewards are shown is passed in, so the caller has to settle that before it
    // asks for the popups.
    int PopupsFor(const Player& player, bool showsDailyRewards) const;
    void UpdateExpiredItemsAndMails(Player& player);
    void ReturnWronglyExpiredItems(Player& player);
    void ReplaceCharacterIfExpired(Account& account);
    std::vector<std::int64_t> RemoveExpiredItems(Player& player);
    void ArchiveItemAndSendMail(Player& player, const Item& item);
    // Works on the caller's list in place. Both times come from the caller, so one reading of the
    // clock can serve a whole visit.
    void RestartWronglyExpiredItems(std::vector<Item>& items, std::int64_t lastVisit, std::int64_t now);
    std::vector<Item> SpareStarterItems(std::int64_t accountId, const Loadouts& loadouts);
    // The result is optional, so the caller must be ready for a slot that stays without an item.
    // The list of spares is open to change during the call.
    std::optional<Item> TakeFittingItem(std::vector<Item>& spareItems, int slot) const;
    // Needs the loadouts as they stood before expired items went, so they must be copied before
    // RemoveExpiredItems runs. Afterwards a slot that was just emptied looks like one that was
    // empty before.
    void FillEmptiedWeaponSlots(std::int64_t accountId, const Loadouts& loadoutsBeforeExpiry);
    std::optional<Item> ApplyLoadoutChange(std::int64_t accountId, const LoadoutChange& change);
    // The item is passed by reference and may differ after the call, so read it again instead of
    // using an earlier copy.
    bool EquipAndStartExpiryOnFirstUse(std::int64_t accountId, const LoadoutChange& change, Item& item);
    bool HasPremiumItemEquipped(const Player& player);
    void UpdateVipFromEquippedItems(Player& player);
    void AddLoadoutMissionProgress(Player& player, const std::vector<LoadoutChange>& changes);
    std::vector<lobby::InventoryItem> InventoryMessages(const std::vector<Item>& items) const;
    void TranslateMail(MailMessage& mail, const std::string& language) const;
    void ReplaceItemWithGoldIfOwnedForever(const Player& player, MailMessage& mail);
    // Being templates, this and the next two serve any mail type with one body, which must be
    // visible wherever they are instantiated. The box is unsigned here but a plain int in the
    // other two.
    template <class Mail>
    void MarkBoxAsRead(Player& player, std::size_t box, const std::vector<Mail>& firstPage);
    template <class Mail>
    void BeginList(Player& player, int box, const std::vector<Mail>& firstPage);
    template <class Mail>
    void RememberListedPage(Player& player, int box, const std::vector<Mail>& page);
    // Hands back a copy of the account, so a change to the result does not reach the stored one.
    Account RequireNoteReceiver(const Player& sender, const std::string& receiverName);

    ServerContext& server_;
};

}  // namespace host
