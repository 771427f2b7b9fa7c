#include "host/lobby_service.h"

#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/mail_protocol.h"
#include "engine/core/date.h"
#include "engine/core/text.h"
#include "host/bonus.h"
#include "host/match/match.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;

namespace host {

namespace {

// Seconds in which a player who has left the lobby for the list of channels can come back without signing in
// again.
constexpr double kReturnTime = 600;

// Flags that clients keep on the server, in the first byte of Account::clientFlags.
constexpr std::uint8_t kHasSeenWelcomeGift = 1 << 0;
constexpr std::uint8_t kMustCheckSimCard = 1 << 2;  // see FlagsForClient()

// The popups of the lobby, as bits in ANS_USER_BLOB_DATA::PendingEvents().
constexpr int kOpenDailyRewards = 1 << 0, kOpenLevelRewards = 1 << 1, kOpenDailyPackage = 1 << 3;

constexpr std::size_t kMaxLoadoutChanges = 100;  // in one request
constexpr std::size_t kMaxNoteLength = 200;      // UTF-16 units
constexpr RateLimit kNoteLimit{.burst = 20, .secondsPerUse = 10};

bool Contains(const QivServerCommon::BaseProtocol::BagPackItem& loadout, std::int64_t itemUid) {
    const std::vector<std::int64_t>& uidsBySlot = loadout.ItemUidsBySlot();
    return std::ranges::find(uidsBySlot, itemUid) != uidsBySlot.end();
}

// What the lobby shows of an account at first: its statistics, and the active loadout and character.
GameInfo GameInfoOf(const Account& account, const std::string& clanKey) {
    const std::vector<int>& statistics = account.statistics;
    GameInfo info;
    info.SetStatistics(statistics[kKills], statistics[kDeaths], statistics[kAssists]);
    info.SetSelectedBag(account.activeLoadout);
    info.SetSelectedCharacter(account.activeCharacterUid);
    info.SetClanKey(clanKey);  // empty if the player is in no clan
    return info;
}

// Returns the flags that the client has stored, and one that makes it check whether the player's SIM card is
// from a partner company, whose customers get a reward: see Shop::RewardPartner().
std::vector<std::uint8_t> FlagsForClient(const Account& account) {
    std::vector<std::uint8_t> flags = account.clientFlags;
    flags.front() |= kMustCheckSimCard;  // each account has at least one byte of flags
    return flags;
}

bool HasMainWeapon(const QivServerCommon::BaseProtocol::BagPackItem& loadout) {
    const std::vector<std::int64_t>& itemsBySlot = loadout.ItemUidsBySlot();
    for (int slot = 0; slot < kWeaponSlotCount; ++slot)
        if (IsMainWeaponSlot(eEquipSlot{slot}) && itemsBySlot[slot] != 0) return true;
    return false;
}

// Whether a mail contains an item that the player hasn't taken yet.
bool HasUntakenItem(const MailMessage& mail) { return !mail.IsItemTaken(); }

// The item that is attached to a mail.
Gift GiftIn(const MailMessage& mail) {
    return {.item = mail.AttachedItemId(), .count = mail.ItemCount(), .hours = mail.ItemHours()};
}

void Attach(const Gift& gift, MailMessage& mail) { mail.SetAttachedItem(gift.item, gift.count, gift.hours); }

// Answers with one page of mails or notes, and the boxes that have unread ones.
template <class Answer, class Mail>
Answer PageAnswer(std::vector<Mail> page, const std::vector<int>& unreadBoxes) {
    Answer answer;
    answer.SetPage(std::move(page), unreadBoxes);
    return answer;
}

}  // namespace

// Registers the methods that clients can call. AddAs() is for those that aren't named after the type of their
// answer.
LobbyService::LobbyService(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Lobby, *this, &LobbyService::Enter, &LobbyService::Leave, &LobbyService::ServerTime,
                &LobbyService::GetFlagsAndPopups, &LobbyService::SetClientFlag, &LobbyService::Profile,
                &LobbyService::SaveOptions, &LobbyService::SetLanguage, &LobbyService::StarterItems,
                &LobbyService::UpdateNewItemFlags, &LobbyService::ChangeLoadouts,
                &LobbyService::ChooseLoadout, &LobbyService::ChooseCharacter,
                &LobbyService::DeleteExpiredItems, &LobbyService::ListMails, &LobbyService::ListNotes,
                &LobbyService::TakeMailItem, &LobbyService::DeleteMails, &LobbyService::SendNote);
    methods.AddAs(Hub::Lobby, *this, "ANS_INVENTORY_NEW_ITEM", &LobbyService::NewItems);
    for (const Hub hub : {Hub::Lobby, Hub::Game})
        methods.AddAs(hub, *this, "ANS_LATENCY_CHECK", &LobbyService::CheckLatency);
}

// ---- entering and leaving, and the player's data ----

// Returns the player whom a client names. Throws unless the request contains the player's session token and
// lobby token. Only the client that signed in to the account last knows them.
PlayerPtr LobbyService::FindSignedIn(const REQ_XJ_LOBBY_ENTER& request) {
    const std::string &playerKey = request.UKey, &sessionToken = request.XjToken,
                      &lobbyToken = request.HashKey;
    const PlayerPtr player = server_.players.FindByKey(playerKey);
    if (!player || player->account.name.empty()) throw RequestError{eRtn_User_Invalid_Session};
    const bool hasLobbyToken = !player->lobbyToken.empty() && player->lobbyToken == lobbyToken;
    if (player->sessionToken != sessionToken || !hasLobbyToken)
        throw RequestError{eRtn_User_Duplicate_Connection};
    return player;
}

// Removes the items that have expired since the player's last visit. Gives him back those that had expired
// only because the server's clock was wrong. Expired mails whose item he hasn't taken get today's date, so
// that he sees them again and never loses the item.
void LobbyService::UpdateExpiredItemsAndMails(Player& player) {
    ReturnWronglyExpiredItems(player);
    RemoveExpiredItems(player);
    server_.accounts.RenewExpiredMails(player.account, server_.UnixTime());
    server_.accounts.RecordVisit(player.account, server_.UnixTime());
}

// Lets a player who has signed in enter the lobby, and answers with everything that his client shows there.
ANS_XJ_LOBBY_ENTER LobbyService::Enter(Connection& connection, const REQ_XJ_LOBBY_ENTER& request) {
    const PlayerPtr player = FindSignedIn(request);
    server_.players.SetConnection(connection, Hub::Lobby, player);
    player->hasEnteredLobby = true;
    server_.TryChangeAccount(*player, "can't remove a player's expired items",
                             [&] { UpdateExpiredItemsAndMails(*player); });
    player->isVip = HasPremiumItemEquipped(*player);
    server_.missions.RenewMissions(*player);
    ANS_XJ_LOBBY_ENTER answer = CreateLobbyAnswer(*player);
    server_.announcements.WarnIfServersClose(*player);
    return answer;
}

// Returns everything that the player's client shows in the lobby.
ANS_XJ_LOBBY_ENTER LobbyService::CreateLobbyAnswer(const Player& player) {
    const Account& account = player.account;
    const auto clan = server_.clans.ClanOfMember(account.id);
    const std::string clanKey = clan ? clan->key : "";
    const std::vector<Item> items = server_.accounts.LoadItems(account.id);
    const Bonus eventBonus(server_.LocalTime());

    ANS_XJ_LOBBY_ENTER answer;
    answer.SetNickname(account.name);
    answer.SetPlayerInfo(GameInfoOf(account, clanKey));
    answer.PlayerInfo().SetHasNewMail(server_.accounts.HasUnreadMail(account));
    answer.SetOptions(account.options);
    answer.SetBalances(account.balances);
    answer.SetItems(InventoryMessages(items));
    answer.SetBags(server_.accounts.FindLoadouts(account.id));
    answer.SetEvents(eventBonus.events);
    answer.SetWearsPremiumItem(player.isVip);
    server_.missions.AddMissionsTo(answer, player);
    return answer;
}

ANS_CHANNEL_LEAVE LobbyService::Leave(Player& player, const REQ_CHANNEL_LEAVE&) {
    server_.players.LeaveLobby(player);
    player.returnDeadline = server_.timers.Now() + kReturnTime;
    return {};
}

ANS_SERVER_TIME LobbyService::ServerTime(Player&, const REQ_SERVER_TIME&) {
    ANS_SERVER_TIME answer;
    answer.SetTimeText(server_.LocalTime().Format("yyyy-MM-dd HH:mm:ss"));
    return answer;
}

ANS_BASE LobbyService::CheckLatency(Player&, const REQ_SERVER_TIME&) { return {}; }

// Whether the player has a package that brings something every day. The tables call it monthly, because it
// lasts for a month.
bool LobbyService::HasDailyPackage(const Account& account) const {
    using QivData::PackageInfoTable::PackageType;
    return std::ranges::any_of(account.packages, [this](const PackageInfo& owned) {
        const auto* package = server_.tables.packages.GetPackageHeadByPackageGroup(owned.PackageGroup());
        return package && package->PackType == static_cast<int>(PackageType::MonthlyPackage);
    });
}

// Returns which popups the client has to show in the lobby, as a bit for each of them.
int LobbyService::PopupsFor(const Player& player, bool showsDailyRewards) const {
    const int level = server_.tables.LevelForExperience(player.Experience());
    const bool hasLevelReward = player.account.lastRewardedLevel < level;
    int popups = 0;
    if (showsDailyRewards) popups |= kOpenDailyRewards;
    if (hasLevelReward) popups |= kOpenLevelRewards;
    if (HasDailyPackage(player.account)) popups |= kOpenDailyPackage;
    return popups;
}

// The popup with the daily rewards is shown once a day, but not on the first visit, because new players
// should get to a match soon.
bool LobbyService::MustShowDailyRewards(const Account& account) const {
    const bool isFirstVisit = (account.clientFlags.front() & kHasSeenWelcomeGift) == 0;
    const std::int64_t lastShownOn = account.dailyRewardsShownOn;
    return !isFirstVisit && lastShownOn != server_.LocalDayNumber();
}

// Returns the flags that the client has stored on the server, and the popups that it has to show now.
ANS_USER_BLOB_DATA LobbyService::GetFlagsAndPopups(Player& player, const REQ_USER_BLOB_DATA&) {
    const bool showsDailyRewards = MustShowDailyRewards(player.account);
    ANS_USER_BLOB_DATA answer;
    answer.SetAccountFlags(FlagsForClient(player.account));
    answer.SetPendingEvents({static_cast<std::uint8_t>(PopupsFor(player, showsDailyRewards))});
    if (showsDailyRewards)
        server_.TryChangeAccount(player, "can't save that a player has seen the daily rewards",
                                 [&] { player.account.dailyRewardsShownOn = server_.LocalDayNumber(); });
    return answer;
}

// Sets one of the flags that clients keep on the server, for example that the player has seen the welcome
// gift.
ANS_CHANGE_USER_BLOB_DATA LobbyService::SetClientFlag(Player& player,
                                                      const REQ_CHANGE_USER_BLOB_DATA& request) {
    const std::uint8_t flagNumber = request.blobIndex;
    const std::size_t byteIndex = flagNumber / 8;
    const int bit = flagNumber % 8;
    std::vector<std::uint8_t>& clientFlags = player.account.clientFlags;
    server_.ChangeAccount(player, [&] {
        if (clientFlags.size() <= byteIndex) clientFlags.resize(byteIndex + 1);
        clientFlags[byteIndex] |= 1 << bit;
    });
    ANS_CHANGE_USER_BLOB_DATA answer;
    answer.SetAccountFlags(clientFlags);
    return answer;
}

ANS_USER_PROFILE LobbyService::Profile(Player& player, const REQ_USER_PROFILE&) {
    ANS_USER_PROFILE answer;
    answer.SetProfile(server_.OwnProfileOf(player.account));
    return answer;
}

void LobbyService::SetLanguage(Player& player, const QivServerCommon::AuthProtocol::UPDATE_LANGUAGE& update) {
    player.language = update.lang;
}

void LobbyService::SaveOptions(Player& player, const UPDATE_GAME_OPTION& update) {
    const OptionData& options = update.Options();
    server_.ChangeAccount(player, [&] { player.account.options = options; });
}

// ---- items that expire ----

// Gives back items that had expired only because the machine's clock was wrong, for the hours that were left.
// If the player has got the same item in the meantime, that one is extended.
void LobbyService::ReturnWronglyExpiredItems(Player& player) {
    constexpr std::int64_t kHour = 3600;
    const std::int64_t now = server_.UnixTime();
    for (const Item& item : server_.accounts.RestoreItems(player.account.id, now)) {
        const auto hoursLeft = static_cast<int>((item.expiresAt - now + kHour - 1) / kHour);
        if (!server_.OwnsForever(player, item.id))
            server_.GiveItem(player, {.item = item.id, .count = item.count, .hours = hoursLeft});
    }
}

// Takes an expired item away from the player, and tells him by mail. The item is archived, so that he can get
// it back if the machine's clock was wrong: see ReturnWronglyExpiredItems().
void LobbyService::ArchiveItemAndSendMail(Player& player, const Item& item) {
    server_.accounts.ArchiveExpiredItem(player.account.id, item.uid);
    const auto* row = server_.tables.items.GetItem(item.id);
    if (!row) return;  // the game doesn't have this item any more
    const std::string itemName = text_id::IdOf(row->NameStringID);
    server_.SendMail(player, {.title = text_id::WithArgument(text_id::kItemExpiredTitle, itemName),
                              .text = text_id::kItemExpired});
}

// Starts the time of an item anew if the server's clock was behind when it started. Such an item seems to
// have expired before the player's last visit, which would have removed it.
void LobbyService::RestartWronglyExpiredItems(std::vector<Item>& items, std::int64_t lastVisit,
                                              std::int64_t now) {
    for (Item& item : items) {
        const bool hasWrongDate = item.HasExpired(now) && item.expiresAt < lastVisit && lastVisit <= now;
        if (!hasWrongDate) continue;
        item.expiresAt = 0;
        server_.accounts.StartExpiryIfNotStarted(item, now);
    }
}

// If the player's active character has expired, the first one that he still has becomes the active one.
void LobbyService::ReplaceCharacterIfExpired(Account& account) {
    std::int64_t firstCharacter = 0;
    for (const Item& item : server_.accounts.LoadItems(account.id)) {
        if (server_.tables.ItemType(item.id) != eItemCode::character) continue;
        if (item.uid == account.activeCharacterUid) return;
        if (firstCharacter == 0) firstCharacter = item.uid;
    }
    account.activeCharacterUid = firstCharacter;
}

// Takes the player's expired items away, and returns their uids. They stay in an archive, in case the
// server's clock was wrong. Makes sure that he still has a character, and a weapon in each slot of his
// loadouts that had one. To be called inside ChangeAccount().
std::vector<std::int64_t> LobbyService::RemoveExpiredItems(Player& player) {
    std::vector<std::int64_t> removedUids;
    Account& account = player.account;
    const std::int64_t now = server_.UnixTime();
    // Read first, because archived items are removed from the loadouts.
    const Loadouts loadoutsBeforeExpiry = server_.accounts.FindLoadouts(account.id);
    std::vector<Item> items = server_.accounts.LoadItems(account.id);
    RestartWronglyExpiredItems(items, account.lastVisit, now);
    for (const Item& item : items) {
        if (!item.HasExpired(now)) continue;
        ArchiveItemAndSendMail(player, item);
        removedUids.push_back(item.uid);
    }
    ReplaceCharacterIfExpired(account);
    FillEmptiedWeaponSlots(account.id, loadoutsBeforeExpiry);
    return removedUids;
}

// Returns the starter items that are in none of the player's loadouts.
std::vector<Item> LobbyService::SpareStarterItems(std::int64_t accountId, const Loadouts& loadouts) {
    std::vector<Item> items = server_.accounts.LoadItems(accountId);
    std::erase_if(items, [&](const Item& item) {
        const bool isInLoadout =
            std::ranges::any_of(loadouts, [&](const auto& loadout) { return Contains(loadout, item.uid); });
        return !Accounts::IsStarter(item) || isInLoadout;
    });
    return items;
}

// Takes an item that fits into the slot out of `spareItems`. Returns null if there is none.
std::optional<Item> LobbyService::TakeFittingItem(std::vector<Item>& spareItems, int slot) const {
    const auto fitting = std::ranges::find_if(
        spareItems, [&](const Item& item) { return server_.tables.FitsSlot(item.id, slot); });
    if (fitting == spareItems.end()) return std::nullopt;
    const Item item = *fitting;
    spareItems.erase(fitting);
    return item;
}

namespace {
// Whether an empty weapon slot needs a new item. Players may leave all slots empty, except the melee slot.
bool MustRefillSlot(int slot, std::int64_t itemBeforeExpiry) {
    const bool hasItemExpired = itemBeforeExpiry != 0;
    return hasItemExpired || eEquipSlot{slot} == eEquipSlot::WEAPONSLOT_MELEE;
}
}  // namespace

// Puts spare starter items into the weapon slots whose items have expired, so that the player isn't without a
// weapon in the next match.
void LobbyService::FillEmptiedWeaponSlots(std::int64_t accountId, const Loadouts& loadoutsBeforeExpiry) {
    const Loadouts loadouts = server_.accounts.FindLoadouts(accountId);
    std::vector<Item> spareItems = SpareStarterItems(accountId, loadouts);
    for (int loadoutIndex = 0; loadoutIndex < kLoadoutCount; ++loadoutIndex) {
        const std::vector<std::int64_t>& itemsNow = loadouts[loadoutIndex].ItemUidsBySlot();
        const std::vector<std::int64_t>& itemsBefore = loadoutsBeforeExpiry[loadoutIndex].ItemUidsBySlot();
        for (int slot = 0; slot < kWeaponSlotCount; ++slot) {
            const bool isEmpty = itemsNow[slot] == 0;
            if (!isEmpty || !MustRefillSlot(slot, itemsBefore[slot])) continue;
            const auto replacement = TakeFittingItem(spareItems, slot);
            if (replacement) server_.accounts.Equip(accountId, loadoutIndex, slot, replacement->uid);
        }
    }
}

// Removes the player's expired items. His client calls this when the time of an item runs out. The answer
// tells what has changed.
ANS_DELETE_EXPIRE_ITEM LobbyService::DeleteExpiredItems(Player& player, const REQ_DELETE_EXPIRE_ITEM&) {
    const std::int64_t characterBefore = player.account.activeCharacterUid;
    ANS_DELETE_EXPIRE_ITEM answer;
    server_.ChangeAccount(player, [&] { answer.ItemUID = RemoveExpiredItems(player); });
    const bool hasRemovedItems = !answer.ItemUID.empty();
    if (hasRemovedItems) answer.SetBags(server_.accounts.FindLoadouts(player.account.id));
    const std::int64_t character = player.account.activeCharacterUid;
    if (character != characterBefore) answer.defaultCharcterUID = character;
    return answer;
}

// ---- items and loadouts ----

// Describes items for a client. Leaves out those that the game doesn't have any more.
std::vector<InventoryItem> LobbyService::InventoryMessages(const std::vector<Item>& items) const {
    std::vector<InventoryItem> message;
    for (const Item& item : items)
        if (server_.tables.ItemType(item.id)) message.push_back(item.ToMessage(server_.UnixTime()));
    return message;
}

// Lists each starter item once, though players have a knife for every loadout.
ANS_PLAYER_DEFAULT_ITEM LobbyService::StarterItems(Player& player, const REQ_PLAYER_DEFAULT_ITEM&) {
    std::vector<Item> starters;
    for (const Item& item : server_.accounts.LoadItems(player.account.id)) {
        const bool isListed = std::ranges::count(starters, item.id, &Item::id) > 0;
        if (Accounts::IsStarter(item) && !isListed) starters.push_back(item);
    }
    ANS_PLAYER_DEFAULT_ITEM answer;
    answer.SetItems(InventoryMessages(starters));
    answer.SetCurrencyAmounts(Accounts::StarterBalances());
    return answer;
}

ANS_INVETORY_NEW_ITEM LobbyService::NewItems(Player& player, const REQ_INVENTORY_NEW_ITEM&) {
    ANS_INVETORY_NEW_ITEM answer;
    answer.NewItemList = server_.accounts.NewItems(player.account.id);
    return answer;
}

void LobbyService::UpdateNewItemFlags(Player& player, const UPDATE_INVENTORY_NEW_ITEM& update) {
    const auto& newItemUids = update.NewItemList;
    server_.accounts.UpdateNewItemFlags(player.account.id, {newItemUids.begin(), newItemUids.end()});
}

// Changes the player's loadouts. Makes all changes of the request, or none if one of them isn't valid. The
// answer contains the time-limited items that were equipped for the first time, because their time runs from
// now on.
ANS_BAGPACK_EVENT LobbyService::ChangeLoadouts(Player& player, const REQ_BAGPACK_EVENT& request) {
    const std::vector<LoadoutChange>& changes = request.Changes();
    if (changes.size() > kMaxLoadoutChanges) throw RequestError{eRtn_Fail_BagpackEventInvalid};
    const std::int64_t accountId = player.account.id;
    std::vector<Item> newlyActivatedItems;
    server_.accounts.RunInTransaction([&] {
        for (const LoadoutChange& change : changes) {
            const std::optional<Item> activatedItem = ApplyLoadoutChange(accountId, change);
            if (activatedItem) newlyActivatedItems.push_back(*activatedItem);
        }
    });
    AddLoadoutMissionProgress(player, changes);
    UpdateVipFromEquippedItems(player);  // a premium item in the active loadout makes the player a VIP
    ANS_BAGPACK_EVENT answer;
    answer.SetStartedItems(InventoryMessages(newlyActivatedItems));
    return answer;
}

// Equips or unequips one item. Returns the item if its time starts now, because it is time-limited and was
// never used before, otherwise null. An item can only be in one slot of one loadout. Throws if the change
// isn't valid.
std::optional<Item> LobbyService::ApplyLoadoutChange(std::int64_t accountId, const LoadoutChange& change) {
    auto item = server_.accounts.FindItem(accountId, change.uid);
    const bool isLoadout = change.bagpackIndex >= 0 && change.bagpackIndex < kLoadoutCount;
    if (!item || !isLoadout) throw RequestError{eRtn_Fail_BagpackEventInvalid};
    if (!change.equip) {
        server_.accounts.Unequip(accountId, item->uid);
        return std::nullopt;
    }
    const bool hasExpiryStarted = EquipAndStartExpiryOnFirstUse(accountId, change, *item);
    return hasExpiryStarted ? item : std::nullopt;
}

// Puts an item into a slot of a loadout. Returns whether this has started the item's time, which happens when
// the item is used for the first time.
bool LobbyService::EquipAndStartExpiryOnFirstUse(std::int64_t accountId, const LoadoutChange& change,
                                                 Item& item) {
    const int slot = change.slotIndex;
    if (slot < 0 || slot >= kSlotsPerLoadout || !server_.tables.FitsSlot(item.id, slot))
        throw RequestError{eRtn_Fail_BagpackEventInvalid};
    server_.accounts.Equip(accountId, change.bagpackIndex, slot, item.uid);
    if (item.IsActive()) return false;
    server_.accounts.StartExpiryIfNotStarted(item, server_.UnixTime());
    return true;
}

// Whether the player's character, or an item in his active loadout, is a premium one. Such a player is called
// a VIP, and other players see that.
bool LobbyService::HasPremiumItemEquipped(const Player& player) {
    const Account& account = player.account;
    const auto activeLoadout = server_.accounts.FindLoadouts(account.id).at(account.activeLoadout);
    return std::ranges::any_of(server_.accounts.LoadItems(account.id), [&](const Item& item) {
        const auto* row = server_.tables.items.GetItem(item.id);
        const bool isWorn = item.uid == account.activeCharacterUid || Contains(activeLoadout, item.uid);
        return row && row->IsPremium == 1 && isWorn;
    });
}

// Updates whether the player is a VIP, which depends on the premium items that he wears, and tells his client
// if that has changed. The client then tells the other players in his room. To be called when his active
// loadout or character has changed.
void LobbyService::UpdateVipFromEquippedItems(Player& player) {
    const bool isVip = HasPremiumItemEquipped(player);
    if (player.isVip == isVip) return;
    player.isVip = isVip;
    SYNC_VIP_STATE push;
    push.SetWearsPremiumItem(isVip);
    player.Send(Hub::Lobby, push);
}

// Adds progress to missions that ask the player to equip armour, or to put a main weapon into each of his
// loadouts. The changes are saved already.
void LobbyService::AddLoadoutMissionProgress(Player& player, const std::vector<LoadoutChange>& changes) {
    // The slots after those for weapons are for armour.
    const auto equipsArmour = [](const LoadoutChange& change) {
        return change.equip && change.slotIndex >= kWeaponSlotCount;
    };
    std::vector<MissionEvent> missionEvents;
    if (std::ranges::any_of(changes, equipsArmour))
        missionEvents.push_back({eMissionConditionType::eArmorEquip});
    if (std::ranges::all_of(server_.accounts.FindLoadouts(player.account.id), HasMainWeapon))
        missionEvents.push_back({eMissionConditionType::eBagpack});
    server_.missions.AddProgress(player, missionEvents);
}

void LobbyService::ChooseLoadout(Player& player, const UPDATE_CHANGE_BAGPACK& update) {
    const int loadoutIndex = update.BagIndex();
    if (loadoutIndex < 0 || loadoutIndex >= kLoadoutCount) return;
    server_.ChangeAccount(player, [&] { player.account.activeLoadout = loadoutIndex; });
    UpdateVipFromEquippedItems(player);
}

// Changes the character that the player plays with. Characters are items that he owns. If a character is
// limited in time, its time starts when the player chooses it for the first time.
ANS_CHANGE_CHARACTER LobbyService::ChooseCharacter(Player& player, const REQ_CHANGE_CHARACTER& request) {
    const std::int64_t characterUid = request.CharacterUid();
    std::optional<Item> character = server_.accounts.FindItem(player.account.id, characterUid);
    const bool ownsCharacter = character && server_.tables.ItemType(character->id) == eItemCode::character;
    if (!ownsCharacter) throw RequestError{eRtn_User_Inven_Dont_Exist_UID};
    server_.ChangeAccount(player, [&] {
        player.account.activeCharacterUid = characterUid;
        // Also changes this copy of the item, which the answer contains.
        server_.accounts.StartExpiryIfNotStarted(*character, server_.UnixTime());
    });
    UpdateVipFromEquippedItems(player);  // a premium character makes the player a VIP
    ANS_CHANGE_CHARACTER answer;
    answer.activeCharacter = character->ToMessage(server_.UnixTime());
    return answer;
}

// ---- mails and notes ----

// Replaces the item in this copy of a mail by gold if the player owns it forever, because another one would
// be worth nothing to him. The mail's text then explains that.
void LobbyService::ReplaceItemWithGoldIfOwnedForever(const Player& player, MailMessage& mail) {
    if (!HasUntakenItem(mail)) return;
    const Gift attached = GiftIn(mail);
    const Gift replacement = server_.ReplaceDuplicate(player, attached);
    if (replacement.item == attached.item) return;
    Attach(replacement, mail);
    // Only the numbers of the texts: TranslateMail() replaces them by the texts in the player's language.
    const int itemNameId = server_.tables.items.GetItem(attached.item)->NameStringID;
    mail.SetText(text_id::WithArgument(text_id::kAlreadyOwned, text_id::IdOf(itemNameId)));
}

// Translates a mail of the server into the player's language. Such mails are stored with the numbers of their
// texts, which are replaced by the texts here.
void LobbyService::TranslateMail(MailMessage& mail, const std::string& language) const {
    const auto translate = [&](const std::string& text) {
        return server_.tables.LocalisedText(text, language);
    };
    mail.SetSenderName(translate(mail.SenderName()));
    mail.SetTitle(translate(mail.Title()));
    mail.SetText(translate(mail.Text()));
}

// Returns one page of a mail box, in the player's language. Listing the first page marks the box as read.
ANS_MAILBOX_LIST LobbyService::ListMails(Player& player, const REQ_MAILBOX_LIST& request) {
    const int box = request.Box();
    const int lastListedUid = request.LastMailNumber();  // last mail of the previous page, or 0
    std::vector<MailMessage> mails =
        server_.accounts.ListMails(player.account.id, box, server_.UnixTime(), lastListedUid);
    // Before the mails count as read, so that the client still shows the box as unread.
    const std::vector<int> unreadBoxes = server_.accounts.BoxesWithUnreadMail(player.account);
    const bool isFirstPage = lastListedUid <= 0;
    if (isFirstPage) BeginList(player, box, mails);
    RememberListedPage(player, box, mails);
    for (MailMessage& mail : mails) {
        ReplaceItemWithGoldIfOwnedForever(player, mail);
        TranslateMail(mail, player.language);
    }
    return PageAnswer<ANS_MAILBOX_LIST>(std::move(mails), unreadBoxes);
}

// Returns one page of the notes that other players have sent. Listing the first page marks them as read.
ANS_NOTEBOX_LIST LobbyService::ListNotes(Player& player, const REQ_NOTEBOX_LIST& request) {
    const int lastListedUid = request.LastNoteNumber();  // last note of the previous page, or 0
    std::vector<NoteMessage> notes =
        server_.accounts.ListNotes(player.account.id, server_.UnixTime(), lastListedUid);
    // Before the notes count as read, so that the client still shows their box as unread.
    const std::vector<int> unreadBoxes = server_.accounts.BoxesWithUnreadMail(player.account);
    const bool isFirstPage = lastListedUid <= 0;
    if (isFirstPage) BeginList(player, kNotes, notes);
    RememberListedPage(player, kNotes, notes);
    return PageAnswer<ANS_NOTEBOX_LIST>(std::move(notes), unreadBoxes);
}

// Marks a mail box as read. The account only has the uid of the newest read mail in each box, and that mail
// is on the first page.
template <class Mail>
void LobbyService::MarkBoxAsRead(Player& player, std::size_t box, const std::vector<Mail>& firstPage) {
    if (firstPage.empty()) return;
    const int newestUid = firstPage.front().Uid();
    std::vector<std::int64_t>& newestReadUids = player.account.newestReadMailUids;
    if (box < newestReadUids.size() && newestUid > newestReadUids[box])
        server_.TryChangeAccount(player, "can't save which mails a player has read",
                                 [&] { newestReadUids[box] = newestUid; });
}

// Marks a mail box as read, and forgets which of its mails the client showed before.
template <class Mail>
void LobbyService::BeginList(Player& player, int box, const std::vector<Mail>& firstPage) {
    MarkBoxAsRead(player, static_cast<std::size_t>(box), firstPage);
    player.listedMails[box].clear();
}

// Remembers which mails or notes the client shows, because DeleteMails() must not delete others, which the
// player hasn't seen yet.
template <class Mail>
void LobbyService::RememberListedPage(Player& player, int box, const std::vector<Mail>& page) {
    for (const Mail& mail : page) player.listedMails[box].insert(mail.Uid());
}

// Gives the player the item that a mail contains, and marks the mail, so that he gets it only once. If he
// owns that item forever already, he gets gold instead.
ANS_TAKE_MAILBOX LobbyService::TakeMailItem(Player& player, const REQ_TAKE_MAILBOX& request) {
    const std::int64_t accountId = player.account.id, uid = request.MailNumber();
    const int box = request.Box();
    auto mail = server_.accounts.FindMail(accountId, box, server_.UnixTime(), uid);
    if (!mail) throw RequestError{eRtn_MailBox_Not_Found_UID};
    if (!HasUntakenItem(*mail)) throw RequestError{eRtn_MailBox_Already_Take};
    ReplaceItemWithGoldIfOwnedForever(player, *mail);

    ANS_TAKE_MAILBOX answer;
    answer.SetMailNumber(mail->Uid());
    answer.SetSecondsUntilExpiry(mail->ExpiryTime());
    server_.ChangeAccount(player, [&] {
        server_.accounts.MarkMailAsTaken(accountId, *mail);
        const auto granted = server_.GrantGift(player, GiftIn(*mail));
        if (granted.item) {
            answer.SetItem(granted.item->ToMessage(server_.UnixTime()));
        } else {
            answer.SetBalance(granted.currency, granted.newBalance);
        }
    });
    return answer;
}

// Deletes one mail, or all that the client has listed.
ANS_DELETE_MAILBOX LobbyService::DeleteMails(Player& player, const REQ_DELETE_MAILBOX& request) {
    const bool deletesAll = request.DeletesAll();
    const int box = request.Box(), uid = request.MailNumber();
    if (!deletesAll && uid <= 0) throw RequestError{eRtn_MailBox_Not_Found_UID};
    const std::set<int> uids = deletesAll ? player.listedMails[box] : std::set{uid};
    ANS_DELETE_MAILBOX answer;
    answer.SetDeletedMails(server_.accounts.DeleteMails(player.account.id, box, uids));
    return answer;
}

// Finds the player to whom a note is addressed. Throws if there is none, or if it is the sender himself.
Account LobbyService::RequireNoteReceiver(const Player& sender, const std::string& receiverName) {
    const auto receiverId = server_.accounts.FindIdByName(receiverName);
    auto receiver = receiverId ? server_.accounts.FindById(*receiverId) : std::nullopt;
    if (!receiver) throw RequestError{eRtn_MailBox_DB_Error};  // clients show: no such player
    if (receiver->id == sender.account.id) throw RequestError{eRtn_NoteBox_Dont_Send_Me};
    return std::move(*receiver);
}

// Sends a note, which is a text that one player writes to another. If the receiver has blocked the sender,
// the note is dropped without an error.
ANS_SEND_NOTE LobbyService::SendNote(Player& player, const REQ_SEND_NOTE& request) {
    const std::string& text = request.Text();
    const Account receiver = RequireNoteReceiver(player, request.ReceiverName());
    if (IsBlank(text) || Utf16Length(text) > kMaxNoteLength) throw RequestError{eRtn_NoteBox_Msg_OverFlow};
    if (server_.friends.HasBlocked(receiver.id, player.account.id)) return {};
    const bool isWithinRateLimit = server_.TryCountMessageTo(receiver.secretKey, player, kNoteLimit, "notes");
    if (!isWithinRateLimit) throw RequestError{eRtn_DB_Too_Many_Request};
    const bool isSent = server_.accounts.SendNote(receiver, player.account.name, text, server_.UnixTime());
    if (!isSent) throw RequestError{eRtn_DB_Too_Many_Request};  // the receiver has too many unread notes
    if (const PlayerPtr online = server_.players.FindById(receiver.id))
        online->Send(Hub::Lobby, SYNC_NEW_MAIL());  // also announces notes
    return {};
}

}  // namespace host
