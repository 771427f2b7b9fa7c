// What players own, kept in a database: accounts, items, bags, mails and notes.
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "client/net/protocol/belongings.h"
#include "host/database.h"
#include "host/game_tables.h"
#include "host/limits.h"

namespace host {

// How far a player is in an attendance event: one turn a day.
struct Attended {
    int event = 0;
    std::int64_t since = 0;  // the first day
    std::int64_t last = 0;   // when he came last, in time
    std::vector<int> turns;
    HAS_FIELDS(Attended)
};

// What an account's record counts, by place.
enum Record : int {
    kMatchesWon = 1,  // matches; lost ones stand behind them
    kKills = 3,
    kDeaths = 4,
    kAssists = 5,
    kHeadShots = 6,
    kDoubleKills = 7,
    kTripleKills = 8,
    kStreaks = 9,
    kFirstKills = 10,
    kPlanted = 11,
    kDefused = 12,
    kTeamMatchesWon = 15,
    kBombMatchesWon = 17,
    kEliminationMatchesWon = 19,
    kMinutes = 23
};

struct Account {
    std::int64_t id = 0;
    std::string key;   // only the player himself ever gets it
    std::string name;  // none before he has chosen one

    // ---- kept as one text ----

    std::vector<int> counts = std::vector<int>(kFixedItems);  // the fixed items, see Counter()
    int bag = 0;
    std::int64_t character = 0;
    QivServerCommon::BaseProtocol::OptionData options = DefaultOptions();
    std::vector<std::uint8_t> state{0};  // bits that clients ask for
    std::vector<int> baseLog = std::vector<int>(24), weaponLog = std::vector<int>(15);
    std::vector<Attended> attended;
    std::vector<QivServerCommon::LobbyProtocol::RandomboxStackInfo> boxes;  // since the last rare thing
    std::vector<QivServerCommon::LobbyProtocol::PackageInfo> packages;      // that still bring something
    std::vector<QivServerCommon::LobbyProtocol::PurchasedPackageInfo> bought;
    std::vector<QivServerCommon::BaseProtocol::MissionData> missions;  // of today, this week, and for good
    std::int64_t missionDay = 0;                                       // on which they were looked at
    int rewardedLevel = 1;
    std::int64_t greeted = 0;          // the day on which the daily rewards were last shown by themselves
    std::vector<std::string> coupons;  // that he has used
    std::int64_t trained = 0;          // when he ended a match against bots, in seconds since 1970
    std::vector<std::string> devices;  // on which he has typed his password, the last one at the end
    std::vector<std::int64_t> readMail = std::vector<std::int64_t>(3);  // the newest that he has seen, by box
    std::int64_t latest = 1'767'225'600;  // day on which he was here, in seconds; nobody was before 2026
    std::int64_t newestMail = 0;          // that he had then, in any box
    HAS_FIELDS(Account)

    bool HasPlayed() const { return baseLog[kMinutes] > 0; }  // against others
    int& Counter(eFixedItem kind) { return counts.at(static_cast<std::size_t>(kind)); }
    int Counter(eFixedItem kind) const { return counts.at(static_cast<std::size_t>(kind)); }

private:
    static QivServerCommon::BaseProtocol::OptionData DefaultOptions();
};

struct Item {
    std::int64_t uid = 0;
    int id = 0, count = 1;
    int hours = -1;              // -1: for good
    std::int64_t expiresAt = 0;  // in seconds since 1970; 0: its time doesn't run yet

    bool IsActive() const { return hours < 0 || expiresAt > 0; }
    bool HasEnded(std::int64_t now) const { return expiresAt > 0 && expiresAt <= now; }
    QivServerCommon::LobbyProtocol::InventoryItem ToMessage(std::int64_t now) const;
};

using Bags = std::vector<QivServerCommon::BaseProtocol::BagPackItem>;

struct Gift {
    int item = 0, count = 1, hours = -1;
};

enum MailKind : int { kItemMail = 0, kClanMail = 1, kNotes = 2 };

std::string Day(std::int64_t time);  // as players read it

// Only this is kept of a password. Both take a while, on purpose.
std::string HashPassword(std::string_view password);
bool VerifyPassword(std::string_view password, std::string_view sealed);

class Accounts {
public:
    // Damaged ones are laid aside. Their copy takes their place, or that of missing ones; without it all
    // begin anew.
    Accounts(const std::filesystem::path& folder, const GameTables& facts, const Log& log);
    ~Accounts();         // makes that copy …
    void BackUpIfDue();  // … and so does this, if the last one is a day old or lacks half of the players

    // ---- who ----

    std::optional<Account> FindByDevice(const std::string& device);
    std::optional<Account> FindByEmail(const std::string& address);
    std::optional<Account> FindById(std::int64_t id);
    std::optional<std::int64_t> FindIdByName(const std::string& name);  // now, or until a few weeks ago

    // Both with all that a new player gets. None if there is such an account already.
    std::optional<Account> MakeForDevice(const std::string& device);
    std::optional<Account> MakeForMail(const std::string& address, const std::string& sealed,
                                       const std::string& name);
    std::string PasswordHashOf(const std::string& address);

    bool IsTaken(const std::string& name, std::int64_t by = 0);  // by anybody else
    bool Name(Account& account, const std::string& name);        // answers false if it is taken
    void Save(const Account& account);

    // ---- items ----

    std::vector<Item> Items(std::int64_t account);
    std::optional<Item> Find(std::int64_t account, std::int64_t uid);
    static bool IsStarter(const Item& item);  // one of those that new players get
    static std::vector<int> StarterCounts();  // and their fixed items
    // Not for fixed items. What is new is shown as such until the player has seen it.
    Item Give(std::int64_t account, const Gift& gift, bool isNew = true);
    Item Stack(std::int64_t account, const Gift& gift);  // onto what he has of it
    void SetCount(std::int64_t uid, int count);
    void Begin(Item& item, std::int64_t now);              // its time, if that doesn't run yet
    void Extend(Item& item, int hours, std::int64_t now);  // -1: for good
    void Drop(std::int64_t account, std::int64_t uid);
    // What has run out is his no longer, unless the date was wrong.
    void PutAside(std::int64_t account, std::int64_t uid);
    std::vector<Item> TakeBack(std::int64_t account, std::int64_t now);

    Bags InBags(std::int64_t account);
    void Equip(std::int64_t account, int bag, int slot, std::int64_t uid);  // takes it out of all others
    void Unequip(std::int64_t account, std::int64_t uid);

    std::vector<std::int64_t> NewMarks(std::int64_t account);
    void MarkNew(std::int64_t account, const std::vector<std::int64_t>& uids);

    // ---- mails ----

    struct Mail {
        std::string sender = "#110721";  // these may be numbers of texts, see GameTables::LocalisedText
        std::string title = "", text = "";
        Gift gift = {};  // item 0: nothing
        int box = kItemMail;
    };
    void Send(std::int64_t account, const Mail& mail, std::int64_t now);
    // The newest so many, and rather those with something to take; or those before mail `before`.
    std::vector<QivServerCommon::BaseProtocol::MailBox> Mails(std::int64_t account, int box, std::int64_t now,
                                                              std::int64_t before = 0);
    void MarkTaken(std::int64_t account, const QivServerCommon::BaseProtocol::MailBox& as);
    // As he comes: what he hasn't taken, and what would end by a wrong date.
    void KeepWaiting(Account& account, std::int64_t now);
    std::vector<int> BoxesWithNews(const Account& account);  // with something that he hasn't seen
    bool HasNews(const Account& account);                    // that, or an item to take

    // Answers false if too many wait to be read, of that sender's or at all.
    bool SendNote(const Account& receiver, const std::string& sender, const std::string& text,
                  std::int64_t now);
    std::vector<QivServerCommon::BaseProtocol::NoteBox> Notes(std::int64_t account, std::int64_t now,
                                                              std::int64_t before = 0);

    // Mails or notes of that box. Answers which there were.
    std::vector<int> Delete(std::int64_t account, int box, const std::set<int>& uids);

    void Transaction(const std::function<void()>& work) { database_.Transaction(work); }
    void AfterCommit(std::function<void()> act) { database_.AfterCommit(std::move(act)); }
    Database& Store() { return database_; }  // for what else belongs to players

private:
    void BackUp();
    void MakeRoom(std::int64_t account, int box);
    void KeepStrange(const std::filesystem::path& copy);
    void ReplaceFormerItems();
    std::optional<Account> Read(std::string_view sql, const Database::Value& value);
    Account Make(std::string_view device, std::string_view address, std::string_view password);

    const std::filesystem::path file_;
    Database database_;
    std::int64_t copied_ = 0;  // so many players had come when the last copy was made
    const GameTables& facts_;
    const Log log_;
};

}  // namespace host
