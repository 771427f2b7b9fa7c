// What players own, kept in a database: accounts, items, loadouts, mails and notes.
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "client/net/protocol/belongings.h"
#include "host/database.h"
#include "host/game_tables.h"
#include "host/limits.h"
#include "host/text_ids.h"

namespace host {

// A player's progress in an attendance event, which gives a reward for each day. Days are numbered from 0.
struct AttendanceProgress {
    int event = 0;
    // Dates are numbers of days, as ServerContext::LocalDayNumber() returns them.
    std::int64_t startedOn = 0;  // when the event began for this player
    // The last day on which the player got that day's reward. Rewards of missed days can be bought.
    std::int64_t lastClaimedOn = 0;
    std::vector<int> claimedDays;  // the days of the event whose reward the player has
    HAS_FIELDS(AttendanceProgress)
};

// Indices into Account::statistics, the player's statistics.
enum StatisticIndex : int {
    // The number of lost matches has the next index. That is also true for each kind of match below.
    kMatchesWon = 1,
    kKills = 3,
    kDeaths = 4,
    kAssists = 5,
    kHeadShots = 6,
    kDoubleKills = 7,
    kTripleKills = 8,
    kKillStreaks = 9,
    kFirstKills = 10,
    kBombsPlanted = 11,
    kBombsDefused = 12,
    kTeamMatchesWon = 15,
    kBombMatchesWon = 17,
    kEliminationMatchesWon = 19,
    kMinutesPlayed = 23
};

struct Account {
    std::int64_t id = 0;
    std::string secretKey;  // with which the player's client proves who it is
    std::string name;       // empty until the player has chosen a nickname

    // ---- stored as one JSON text, with other names: see Account::Fields() ----

    // Gold, experience and the like: see Balance().
    std::vector<int> balances = std::vector<int>(kBalanceCount);
    int activeLoadout = 0;  // index into the player's loadouts
    std::int64_t activeCharacterUid = 0;
    QivServerCommon::BaseProtocol::OptionData options = DefaultOptions();
    std::vector<std::uint8_t> clientFlags{0};  // stored for the client: see LobbyService::SetClientFlag()
    std::vector<int> statistics = std::vector<int>(24);        // by StatisticIndex
    std::vector<int> weaponStatistics = std::vector<int>(15);  // hits and shots, by class of weapon
    std::vector<AttendanceProgress> attendanceEvents;
    // For each kind of random box, how many the player has opened since he last got a rare item from one.
    std::vector<QivServerCommon::LobbyProtocol::RandomboxStackInfo> randomBoxes;
    std::vector<QivServerCommon::LobbyProtocol::PackageInfo> packages;  // with rewards still to come
    // How many packages of each group the player has bought. Those of some groups are sold only once.
    std::vector<QivServerCommon::LobbyProtocol::PurchasedPackageInfo> purchasedPackages;
    std::vector<QivServerCommon::BaseProtocol::MissionData> missions;  // active and finished ones
    // The dates of the last renewal of missions, and of the last time that the daily rewards were shown: see
    // ServerContext::LocalDayNumber().
    std::int64_t missionsRenewedOn = 0;
    std::int64_t dailyRewardsShownOn = 0;
    int lastRewardedLevel = 1;              // the highest level whose reward the player has
    std::vector<std::string> usedCoupons;   // codes of coupons that the player has redeemed
    std::int64_t lastTrainingEnd = 0;       // end of the last match against bots, in seconds since 1970
    std::vector<std::string> knownDevices;  // ids of devices that have used the password, the latest last
    std::vector<std::int64_t> newestReadMailUids = std::vector<std::int64_t>(3);  // by mail box
    // The date of the last visit, in seconds since 1970. The servers didn't exist before 2026, so that an
    // earlier date of the machine's clock is wrong.
    std::int64_t lastVisit = 1'767'225'600;
    std::int64_t newestMailUid = 0;  // uid of the newest mail at the last visit, in any box
    HAS_FIELDS(Account)

    // Whether the player has finished a match against other players.
    bool HasPlayed() const { return statistics[kMinutesPlayed] > 0; }
    int& Balance(eFixedItem kind) { return balances.at(static_cast<std::size_t>(kind)); }
    int Balance(eFixedItem kind) const { return balances.at(static_cast<std::size_t>(kind)); }

private:
    static QivServerCommon::BaseProtocol::OptionData DefaultOptions();
};

struct Item {
    std::int64_t uid = 0;  // unique among all items of all players
    int id = 0, count = 1;
    int hours = -1;              // how long the item lasts; -1: forever
    std::int64_t expiresAt = 0;  // in seconds since 1970; 0 until the item is first used

    bool IsActive() const { return hours < 0 || expiresAt > 0; }
    bool HasExpired(std::int64_t now) const { return expiresAt > 0 && expiresAt <= now; }
    std::int64_t SecondsLeft(std::int64_t now) const;
    QivServerCommon::LobbyProtocol::InventoryItem ToMessage(std::int64_t now) const;
};

// A player's sets of equipment for matches, each with the uid of an item for every slot.
using Loadouts = std::vector<QivServerCommon::BaseProtocol::BagPackItem>;

// In the protocol, a "MailBox" is a single mail, and a "NoteBox" a single note.
using MailMessage = QivServerCommon::BaseProtocol::MailBox;
using NoteMessage = QivServerCommon::BaseProtocol::NoteBox;

// An item that a player is to receive, for example as a reward.
struct Gift {
    int item = 0, count = 1;
    int hours = -1;  // how long it lasts; -1: forever
};

enum MailKind : int { kItemMail = 0, kClanMail = 1, kNotes = 2 };  // the boxes that mails are sorted into

std::string FormatDay(std::int64_t time);  // "2026-01-31", in local time

// Both functions are slow on purpose, so that somebody who has stolen the database can't find the passwords
// by trying many of them.
std::string HashPassword(std::string_view password);
bool VerifyPassword(std::string_view password, std::string_view storedHash);

class Accounts {
public:
    // A damaged or missing database is replaced by its backup, or by an empty one if there is no backup.
    // Damaged files are kept under another name.
    Accounts(const std::filesystem::path& folder, const GameTables& tables, const Log& log);
    ~Accounts();  // makes a backup
    // Makes a backup if the last one is a day old, or if there are twice as many players by now.
    void BackUpIfDue();

    // ---- accounts ----

    std::optional<Account> FindByDevice(const std::string& device);
    std::optional<Account> FindByEmail(const std::string& email);
    std::optional<Account> FindById(std::int64_t id);
    // Also finds a player by the name that he had until a few weeks ago.
    std::optional<std::int64_t> FindIdByName(const std::string& name);

    // Both create an account with the starter items. They return null if the account exists already.
    std::optional<Account> CreateForDevice(const std::string& device);
    std::optional<Account> CreateForEmail(const std::string& email, const std::string& passwordHash,
                                          const std::string& name);
    std::string PasswordHashOf(const std::string& email);

    // Whether another account than `ownAccount` has this name, or one that looks the same.
    bool IsNameTaken(const std::string& name, std::int64_t ownAccount = 0);
    bool TryRename(Account& account, const std::string& name);  // returns false if the name is taken
    void Save(const Account& account);

    // ---- items ----

    std::vector<Item> LoadItems(std::int64_t accountId);
    std::optional<Item> FindItem(std::int64_t accountId, std::int64_t uid);
    static bool IsStarter(const Item& item);    // whether every new player gets this item
    static std::vector<int> StarterBalances();  // gold and the like of a new player: see Account::balances
    // Items that are marked as new are highlighted until the player has seen them.
    Item AddItem(std::int64_t accountId, const Gift& gift, bool isNew = true);
    // Increases the count of an item that the player has already, or adds the item if he has none.
    Item AddToStack(std::int64_t accountId, const Gift& gift);
    void SetItemCount(std::int64_t uid, int count);
    // The time of a time-limited item starts with its first use.
    void StartExpiryIfNotStarted(Item& item, std::int64_t now);
    void ExtendItem(Item& item, int hours, std::int64_t now);  // -1: forever
    void DeleteItem(std::int64_t accountId, std::int64_t uid);
    // Expired items are kept for a while in an archive that the player doesn't see. If an item was archived
    // only because the machine's clock was wrong, RestoreItems() removes it from the archive and returns it.
    void ArchiveExpiredItem(std::int64_t accountId, std::int64_t uid);
    std::vector<Item> RestoreItems(std::int64_t accountId, std::int64_t now);

    Loadouts FindLoadouts(std::int64_t accountId);
    // Puts an item into a slot of a loadout, in place of the old one. An item can only be in one slot, so
    // that it leaves its earlier slot.
    void Equip(std::int64_t accountId, int loadout, int slot, std::int64_t uid);
    void Unequip(std::int64_t accountId, std::int64_t uid);

    std::vector<std::int64_t> NewItems(std::int64_t accountId);  // uids of the items that are marked as new
    void UpdateNewItemFlags(std::int64_t accountId, const std::set<std::int64_t>& newItemUids);

    // ---- mails ----

    // Sender, title and text can also be ids of texts, which clients get in their language: see text_ids.h.
    struct Mail {
        std::string sender = text_id::kDefaultSender;
        std::string title = "", text = "";
        Gift gift = {};  // the attached item; its id is 0 if there is none
        int box = kItemMail;
    };
    void SendMail(std::int64_t accountId, const Mail& mail, std::int64_t now);
    // Returns one page, the newest mail first. With `beforeUid`, only mails that came before the one with
    // that uid; otherwise mails whose item hasn't been taken yet have priority.
    std::vector<MailMessage> ListMails(std::int64_t accountId, int box, std::int64_t now,
                                       std::int64_t beforeUid = 0);
    // Stores what the player has taken. That can differ from what was sent: for example, he gets gold if he
    // had the item already.
    void MarkMailAsTaken(std::int64_t accountId, const MailMessage& taken);
    std::optional<MailMessage> FindMail(std::int64_t accountId, int box, std::int64_t now, std::int64_t uid);
    // Both are called when the player enters the lobby. RenewExpiredMails() comes first, because it compares
    // dates with the visit before, which RecordVisit() overwrites.
    void RenewExpiredMails(const Account& account, std::int64_t now);
    void RecordVisit(Account& account, std::int64_t now);
    std::vector<int> BoxesWithUnreadMail(const Account& account);
    bool HasUnreadMail(const Account& account);  // or a read one whose item hasn't been taken

    // Returns false if the receiver has too many unread notes, from this sender or altogether.
    bool SendNote(const Account& receiver, const std::string& sender, const std::string& text,
                  std::int64_t now);
    std::vector<NoteMessage> ListNotes(std::int64_t accountId, std::int64_t now, std::int64_t beforeUid = 0);

    // Deletes mails or notes, and returns the uids of those that existed.
    std::vector<int> DeleteMails(std::int64_t accountId, int box, const std::set<int>& uids);

    void RunInTransaction(const std::function<void()>& work) { database_.RunInTransaction(work); }
    void RunAfterCommit(std::function<void()> action) { database_.RunAfterCommit(std::move(action)); }
    Database& GetDatabase() { return database_; }  // for clans and friends, which are in the same file

private:
    std::int64_t CountPlayers();
    bool IsDailyBackupDue() const;
    void BackUp();
    void RenameBackupIfItHasOtherPlayers(const std::filesystem::path& backup);
    void ReplaceFormerItems();
    std::optional<Account> LoadAccount(std::string_view sql, const Database::Value& sqlParameter);
    // A guest signs in with his device, any other player with an email address and a password.
    struct Credentials {
        std::string deviceIdHash = {}, email = {}, passwordHash = {};
    };
    Account Create(const Credentials& credentials);
    void AddStarterItems(Account& account);
    void SendWelcomeMails(std::int64_t accountId, std::int64_t now);
    void ReserveFormerName(const Account& account);
    void DeleteFormerName(const std::string& lowerName);
    void DeleteClanMailWithSameTitle(std::int64_t accountId, const std::string& title);
    void DeleteOldMailsIfBoxFull(std::int64_t accountId, int box);
    bool CanReceiveNote(const Account& receiver, const std::string& sender, std::int64_t now);

    const std::filesystem::path file_;
    Database database_;
    std::int64_t playerCountAtLastBackup_ = 0;  // 0 until this program has tried to make a backup
    const GameTables& tables_;
    const Log log_;
};

}  // namespace host
