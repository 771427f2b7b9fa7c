#include "host/accounts.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <limits>
#include <set>

#include "engine/core/cipher.h"
#include "engine/core/date.h"
#include "engine/core/text.h"
#include "host/migrations.h"

using namespace engine;
namespace fs = std::filesystem;
using namespace QivServerCommon::BaseProtocol;
using QivServerCommon::LobbyProtocol::InventoryItem;

namespace host {

FIELDS(Attended, void, event, since, last, turns)
FIELDS_BUT(3, Account, void, counts, bag, character, options, state, baseLog, weaponLog, attended, boxes,
           packages, bought, missions, missionDay, rewardedLevel, greeted, coupons, trained, devices,
           readMail, latest, newestMail)

namespace {

constexpr std::int64_t kMailKept = 30 * 86'400, kNameKept = 42 * 86'400;
constexpr std::int64_t kNamesKept = 3;   // of one player: whoever likes to change his leaves some to others
constexpr std::int64_t kPutAside = 100;  // things that have run out
constexpr std::int64_t kListed = 100;    // of a box; a client that reads slowly has to get it in one piece
constexpr std::size_t kListedText = 128 * 1024;  // and so much text, which a broken line keeps
constexpr std::int64_t kMostNotes = 100, kMostNotesOfOne = 10;
constexpr int kPasswordRounds = 100'000;

// What a new player has, and where it is.
struct Starter {
    int item;
    int bag = -1, slot = -1;
};
constexpr Starter kStarters[] = {
    {1131000014},       {1131000015},       {1110000005, 0, 0}, {1110000011, 0, 1}, {1110000006, 0, 2},
    {1110000007, 0, 3}, {1110000008, 0, 4}, {1110000007, 1, 3}, {1110000007, 2, 3}, {1110000007, 3, 3},
};
constexpr std::pair<int, int> kStarterCounts[] = {{1, 5000}, {2, 100}, {5, 3}};  // gold, cash, revivals

const Accounts::Mail kWelcome[] = {
    {.title = "#110702", .text = "#110703", .gift = {1200000002, 1000}},
    {.title = "#110704", .text = "#110705", .gift = {1110000010, 1, 168}},
};

std::int64_t Now() { return Date::UtcNow().Unix(); }

std::string Hashed(std::string_view text) {
    unsigned char hash[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest(text.data(), text.size(), hash, &length, EVP_sha256(), nullptr);
    return ToBase64({reinterpret_cast<const char*>(hash), length});
}

std::string PasswordHash(std::string_view password, std::string_view salt) {
    unsigned char hash[32];
    PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                      reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()),
                      kPasswordRounds, EVP_sha256(), sizeof hash, hash);
    return ToBase64({reinterpret_cast<const char*>(hash), sizeof hash});
}

fs::path CopyOf(const fs::path& file) { return file.string() + ".copy"; }

// The same, or with a number if there is such a file already.
fs::path FreeName(const std::string& name) {
    fs::path free = name;
    for (int number = 1; fs::exists(free); ++number) free = name + std::to_string(number);
    return free;
}

// The keys of all players that a file has, in order. Throws DamagedData.
std::vector<std::string> PlayersIn(const fs::path& file) {
    std::vector<std::string> keys;
    if (!fs::exists(file) || fs::is_empty(file)) return keys;
    Database database(file);
    database.Check();
    bool hasAny = false;
    database.Run("SELECT 1 FROM sqlite_schema WHERE name = 'account'", {},
                 [&](const Database::Row&) { hasAny = true; });
    if (hasAny)
        database.Run("SELECT key FROM account ORDER BY key", {},
                     [&](const Database::Row& row) { keys.push_back(row.Text(0)); });
    return keys;
}

enum class State { Good, Empty, Damaged };
State StateOf(const fs::path& file) {
    try {
        return PlayersIn(file).empty() ? State::Empty : State::Good;
    } catch (const DamagedData&) {
        return State::Damaged;
    }
}

// The same file, fit to be opened. Where it has nobody, its copy takes its place.
const fs::path& Usable(const fs::path& file, const Log& log) {
    const State state = StateOf(file);
    if (state == State::Good) return file;
    const fs::path copy = CopyOf(file), next = file.string() + ".new";
    const bool hasCopy = StateOf(copy) == State::Good;
    if (state == State::Empty && !hasCopy) return file;  // nobody has played here yet

    const std::string aside = FreeName(file.string() + ".damaged").string();
    std::error_code none;
    for (const char* part : {"", "-wal", "-shm"}) fs::rename(file.string() + part, aside + part, none);
    if (hasCopy) {
        fs::copy_file(copy, next, fs::copy_options::overwrite_existing);
        fs::rename(next, file);
    }
    log(std::string("the players' accounts were ") + (state == State::Damaged ? "damaged" : "missing") +
        ", so " + (hasCopy ? "they are as they were when they were last copied" : "all begin anew") +
        (fs::exists(aside) ? "; " + aside + " has what is left of them" : ""));
    return file;
}

Item ReadItem(const Database::Row& row) {
    return {row.Number(0), static_cast<int>(row.Number(1)), static_cast<int>(row.Number(2)),
            static_cast<int>(row.Number(3)), row.Number(4)};
}

}  // namespace

std::string Day(std::int64_t time) { return Date::OfUnix(time).ToLocal().Format("yyyy-MM-dd"); }

std::string HashPassword(std::string_view password) {
    const std::string salt = ToBase64(RandomBytes(16));
    return salt + " " + PasswordHash(password, salt);
}

bool VerifyPassword(std::string_view password, std::string_view sealed) {
    const std::size_t space = sealed.find(' ');
    if (space == sealed.npos) return false;
    const std::string_view kept = sealed.substr(space + 1);
    const std::string hash = PasswordHash(password, sealed.substr(0, space));
    return hash.size() == kept.size() && CRYPTO_memcmp(hash.data(), kept.data(), hash.size()) == 0;
}

OptionData Account::DefaultOptions() {
    OptionData options;
    options.BM = 255;  // nothing was saved yet
    return options;
}

InventoryItem Item::ToMessage(std::int64_t now) const {
    InventoryItem shown;
    shown.UID = uid;
    shown.ID = id;
    shown.C = count;
    shown.EH = static_cast<std::int16_t>(std::min<int>(hours, std::numeric_limits<std::int16_t>::max()));
    shown.IA = IsActive();
    if (hours >= 0) {
        const std::int64_t whole = std::int64_t{hours} * 3600;  // a wrong date makes it no more
        shown.RemainTime =
            static_cast<int>(expiresAt > 0 ? std::clamp<std::int64_t>(expiresAt - now, 0, whole) : whole);
    }
    return shown;
}

Accounts::Accounts(const fs::path& folder, const GameTables& facts, const Log& log)
    : file_(Usable(folder / "accounts.db", log)), database_(file_), facts_(facts), log_(log) {
    MigrateDatabase(database_, file_);
    ReplaceFormerItems();
}

Accounts::~Accounts() { BackUp(); }

void Accounts::BackUpIfDue() {
    std::int64_t players = 0;
    database_.Run("SELECT COUNT(*) FROM account", {},
                  [&](const Database::Row& row) { players = row.Number(0); });
    std::error_code none;
    const auto last = fs::last_write_time(CopyOf(file_), none);
    const bool isOld =  // or of a day to come, by a wrong date
        none || std::chrono::abs(fs::file_time_type::clock::now() - last) >= std::chrono::days(1);
    if (players == 0 || (!isOld && players < 2 * copied_)) return;
    BackUp();
    copied_ = players;
}

// A copy with somebody who is unknown now has been made of other accounts: it is kept beside the new one.
void Accounts::KeepStrange(const fs::path& copy) {
    std::vector<std::string> known;
    database_.Run("SELECT key FROM account ORDER BY key", {},
                  [&](const Database::Row& row) { known.push_back(row.Text(0)); });
    try {
        if (std::ranges::includes(known, PlayersIn(copy))) return;
    } catch (const std::exception&) {  // who knows what is in it
    }
    fs::rename(copy, FreeName(copy.string()));
}

void Accounts::BackUp() {
    const fs::path copy = CopyOf(file_), next = copy.string() + ".new";
    std::error_code none;
    fs::remove(next, none);
    try {
        database_.Run("VACUUM INTO ?", {std::string_view(next.native())});
        fs::permissions(next, fs::perms::owner_read | fs::perms::owner_write);
        KeepStrange(copy);
        fs::rename(next, copy);
    } catch (const std::exception& error) {  // the disk may be full: the one before stays
        fs::remove(next, none);
        log_(std::string("the accounts can't be copied: ") + error.what());
    }
}

// What is no longer made becomes what took its place. What has none is kept, in case it comes back.
void Accounts::ReplaceFormerItems() {
    database_.Transaction([this] {
        for (const auto& [former, now] : facts_.formerItems.Infos.Info) {
            database_.Run("UPDATE item SET item = ? WHERE item = ?", {now, former});
            database_.Run("UPDATE mail SET item = ? WHERE item = ?", {now, former});
        }
    });
}

// ---- who ----

std::optional<Account> Accounts::Read(std::string_view sql, const Database::Value& value) {
    std::optional<Account> account;
    database_.Run(sql, {value}, [&](const Database::Row& row) {
        try {
            account = FromJson<Account>(row.Text(3));
        } catch (const JsonError& error) {
            return log_("the account of " + row.Text(2) + " can't be read: " + error.what());
        }
        account->id = row.Number(0);
        account->key = row.Text(1);
        account->name = row.Text(2);
        const auto fill = [](std::vector<int>& list, std::size_t size) {
            list.resize(std::max(list.size(), size));  // of an earlier version, it can be shorter
        };
        fill(account->counts, kFixedItems);
        fill(account->baseLog, Account().baseLog.size());
        fill(account->weaponLog, Account().weaponLog.size());
        account->readMail.resize(Account().readMail.size());
    });
    return account;
}

std::optional<Account> Accounts::FindByDevice(const std::string& device) {
    return Read("SELECT id, key, name, state FROM account WHERE device = ?", Hashed(device));
}
std::optional<Account> Accounts::FindByEmail(const std::string& address) {
    return Read("SELECT id, key, name, state FROM account WHERE address = ?", ToLower(address));
}
std::optional<Account> Accounts::FindById(std::int64_t id) {
    return Read("SELECT id, key, name, state FROM account WHERE id = ?", id);
}

// A name belongs to one at most, see Name().
std::optional<std::int64_t> Accounts::FindIdByName(const std::string& name) {
    std::optional<std::int64_t> id;
    database_.Run(
        "SELECT id FROM account WHERE plain_name = ?1"
        " UNION ALL SELECT account FROM former_name WHERE plain_name = ?1 AND until > ?2",
        {ToLower(name), Now()}, [&](const Database::Row& row) { id = row.Number(0); });
    return id;
}

Account Accounts::Make(std::string_view device, std::string_view address, std::string_view password) {
    const std::int64_t now = Now();
    Account account;
    account.key = HashOf(RandomBytes(32));
    const auto text = [](std::string_view value) {
        return value.empty() ? Database::Value(nullptr) : Database::Value(value);
    };
    database_.Run("INSERT INTO account (key, device, address, password) VALUES (?, ?, ?, ?)",
                  {account.key, text(device), text(address), text(password)});
    account.id = database_.NewId();
    account.counts = StarterCounts();
    account.trained = now;
    for (const Starter& starter : kStarters) {
        if (!facts_.KindOf(starter.item)) continue;
        const Item item = Give(account.id, {starter.item}, false);
        if (starter.bag >= 0)
            Equip(account.id, starter.bag, starter.slot, item.uid);
        else if (account.character == 0)
            account.character = item.uid;
    }
    Save(account);
    for (const Mail& mail : kWelcome)
        if (facts_.KindOf(mail.gift.item)) Send(account.id, mail, now);
    return account;
}

std::optional<Account> Accounts::MakeForDevice(const std::string& device) {
    std::optional<Account> account;
    if (!FindByDevice(device)) database_.Transaction([&] { account = Make(Hashed(device), "", ""); });
    return account;
}

std::optional<Account> Accounts::MakeForMail(const std::string& address, const std::string& sealed,
                                             const std::string& name) {
    if (FindByEmail(address)) return std::nullopt;
    std::optional<Account> account;
    database_.Transaction([&] {
        account = Make("", ToLower(address), sealed);
        if (!Name(*account, name)) throw std::runtime_error("an account without a name");
    });
    return account;
}

std::string Accounts::PasswordHashOf(const std::string& address) {
    std::string kept;
    database_.Run("SELECT password FROM account WHERE address = ?", {ToLower(address)},
                  [&](const Database::Row& row) { kept = row.Text(0); });
    return kept;
}

// Also by one that only looks like it.
bool Accounts::IsTaken(const std::string& name, std::int64_t by) {
    bool isTaken = FindIdByName(name).value_or(by) != by;
    database_.Run(
        "SELECT id FROM account WHERE look = ?1 AND id != ?2"
        " UNION ALL SELECT account FROM former_name WHERE look = ?1 AND account != ?2 AND until > ?3",
        {LookalikeKey(name), by, Now()}, [&](const Database::Row&) { isTaken = true; });
    return isTaken;
}

bool Accounts::Name(Account& account, const std::string& name) {
    if (IsTaken(name, account.id)) return false;
    const std::string plain = ToLower(name), before = ToLower(account.name);
    database_.Transaction([&] {
        database_.Run("DELETE FROM former_name WHERE plain_name = ?", {plain});
        if (!before.empty() && before != plain) {
            database_.Run("INSERT INTO former_name (plain_name, look, account, until) VALUES (?, ?, ?, ?)",
                          {before, LookalikeKey(account.name), account.id, Now() + kNameKept});
            database_.Run(
                "DELETE FROM former_name WHERE account = ?1 AND rowid NOT IN (SELECT rowid FROM former_name"
                " WHERE account = ?1 ORDER BY until DESC, rowid DESC LIMIT ?2)",
                {account.id, kNamesKept});
        }
        database_.Run("UPDATE account SET name = ?, plain_name = ? WHERE id = ?", {name, plain, account.id});
    });
    account.name = name;
    return true;
}

// What is the same needs no room on the disk.
void Accounts::Save(const Account& account) {
    database_.Run("UPDATE account SET state = ?1 WHERE id = ?2 AND state IS NOT ?1",
                  {ToJson(account), account.id});
}

// ---- items ----

std::vector<Item> Accounts::Items(std::int64_t account) {
    std::vector<Item> items;
    database_.Run(
        "SELECT uid, item, count, hours, ends FROM item WHERE account = ? AND ends >= 0 ORDER BY uid",
        {account}, [&](const Database::Row& row) { items.push_back(ReadItem(row)); });
    return items;
}

std::optional<Item> Accounts::Find(std::int64_t account, std::int64_t uid) {
    std::optional<Item> item;
    database_.Run(
        "SELECT uid, item, count, hours, ends FROM item WHERE uid = ? AND account = ? AND ends >= 0",
        {uid, account}, [&](const Database::Row& row) { item = ReadItem(row); });
    return item;
}

bool Accounts::IsStarter(const Item& item) {
    return item.hours < 0 && std::ranges::find(kStarters, item.id, &Starter::item) != std::end(kStarters);
}

std::vector<int> Accounts::StarterCounts() {
    std::vector<int> counts(kFixedItems);
    for (const auto& [count, amount] : kStarterCounts) counts[count] = amount;
    return counts;
}

Item Accounts::Give(std::int64_t account, const Gift& gift, bool isNew) {
    database_.Run("INSERT INTO item (account, item, count, hours, ends, is_new) VALUES (?, ?, ?, ?, 0, ?)",
                  {account, gift.item, gift.count, gift.hours, isNew});
    return {database_.NewId(), gift.item, gift.count, gift.hours, 0};
}

Item Accounts::Stack(std::int64_t account, const Gift& gift) {
    std::optional<Item> known;
    database_.Run("SELECT uid, item, count, hours, ends FROM item WHERE account = ? AND item = ? LIMIT 1",
                  {account, gift.item}, [&](const Database::Row& row) { known = ReadItem(row); });
    if (!known) return Give(account, gift);
    known->count += gift.count;
    SetCount(known->uid, known->count);
    return *known;
}

void Accounts::SetCount(std::int64_t uid, int count) {
    database_.Run("UPDATE item SET count = ? WHERE uid = ?", {count, uid});
}

void Accounts::Begin(Item& item, std::int64_t now) {
    if (item.IsActive()) return;
    item.expiresAt = now + std::int64_t{item.hours} * 3600;
    database_.Run("UPDATE item SET ends = ? WHERE uid = ?", {item.expiresAt, item.uid});
}

// Nobody pays for the time since it has run out.
void Accounts::Extend(Item& item, int hours, std::int64_t now) {
    if (item.expiresAt > 0)
        item.expiresAt = hours < 0 ? 0 : std::max(item.expiresAt, now) + std::int64_t{hours} * 3600;
    item.hours = hours < 0 ? -1 : item.hours + hours;
    database_.Run("UPDATE item SET hours = ?, ends = ? WHERE uid = ?",
                  {item.hours, item.expiresAt, item.uid});
}

void Accounts::Drop(std::int64_t account, std::int64_t uid) {
    database_.Run("DELETE FROM item WHERE uid = ? AND account = ?", {uid, account});
}

// From then on its end is below 0. Only those that ended last are kept.
void Accounts::PutAside(std::int64_t account, std::int64_t uid) {
    Unequip(account, uid);
    database_.Run("UPDATE item SET ends = -ends, is_new = 0 WHERE uid = ? AND account = ?", {uid, account});
    database_.Run(
        "DELETE FROM item WHERE account = ?1 AND ends < 0 AND uid NOT IN"
        " (SELECT uid FROM item WHERE account = ?1 AND ends < 0 ORDER BY ends LIMIT ?2)",
        {account, kPutAside});
}

// Those that haven't run out, nor are still to begin: such a date is wrong, too.
std::vector<Item> Accounts::TakeBack(std::int64_t account, std::int64_t now) {
    std::vector<Item> items;
    database_.Run(
        "DELETE FROM item WHERE account = ?1 AND -ends > ?2 AND -ends - 3600 * hours <= ?2"
        " RETURNING uid, item, count, hours, -ends",
        {account, now}, [&](const Database::Row& row) { items.push_back(ReadItem(row)); });
    return items;
}

Bags Accounts::InBags(std::int64_t account) {
    Bags bags(kBags);
    for (int i = 0; i < kBags; ++i) bags[i].Idx = i;
    database_.Run(
        "SELECT bag, slot, item FROM slot WHERE account = ?", {account},
        [&](const Database::Row& row) { bags.at(row.Number(0)).UID.at(row.Number(1)) = row.Number(2); });
    return bags;
}

void Accounts::Equip(std::int64_t account, int bag, int slot, std::int64_t uid) {
    database_.Run("INSERT OR REPLACE INTO slot (account, bag, slot, item) VALUES (?, ?, ?, ?)",
                  {account, bag, slot, uid});
}

void Accounts::Unequip(std::int64_t account, std::int64_t uid) {
    database_.Run("DELETE FROM slot WHERE item = ? AND account = ?", {uid, account});
}

std::vector<std::int64_t> Accounts::NewMarks(std::int64_t account) {
    std::vector<std::int64_t> uids;
    database_.Run("SELECT uid FROM item WHERE account = ? AND is_new = 1", {account},
                  [&](const Database::Row& row) { uids.push_back(row.Number(0)); });
    return uids;
}

void Accounts::MarkNew(std::int64_t account, const std::vector<std::int64_t>& uids) {
    const std::set<std::int64_t> marked(uids.begin(), uids.end());
    std::vector<std::pair<std::int64_t, bool>> changed;
    database_.Run("SELECT uid, is_new FROM item WHERE account = ? AND ends >= 0", {account},
                  [&](const Database::Row& row) {
                      const bool isNew = marked.contains(row.Number(0));
                      if (isNew != (row.Number(1) != 0)) changed.emplace_back(row.Number(0), isNew);
                  });
    if (changed.empty()) return;
    database_.Transaction([&] {
        for (const auto& [uid, isNew] : changed)
            database_.Run("UPDATE item SET is_new = ? WHERE uid = ?", {std::int64_t{isNew}, uid});
    });
}

// ---- mails ----

// Players see no more than are listed: the oldest makes room for the next, unless it holds something. No date
// deletes any: it may be wrong.
void Accounts::MakeRoom(std::int64_t account, int box) {
    database_.Run(
        "DELETE FROM mail WHERE account = ?1 AND box = ?2 AND (item = 0 OR taken != 0) AND uid <="
        " (SELECT uid FROM mail WHERE account = ?1 AND box = ?2 ORDER BY uid DESC LIMIT 1 OFFSET ?3)",
        {account, box, kListed - 1});
}

// What clans write is news: the same again takes the place of the older one.
void Accounts::Send(std::int64_t account, const Mail& mail, std::int64_t now) {
    if (mail.box == kClanMail)
        database_.Run("DELETE FROM mail WHERE account = ? AND box = ? AND title = ?",
                      {account, mail.box, mail.title});
    MakeRoom(account, mail.box);
    database_.Run(
        "INSERT INTO mail (account, box, sender, title, text, sent, item, count, hours)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {account, mail.box, mail.sender, mail.title, mail.text, now, mail.gift.item, mail.gift.count,
         mail.gift.hours});
}

std::vector<MailBox> Accounts::Mails(std::int64_t account, int box, std::int64_t now, std::int64_t before) {
    std::vector<MailBox> mails;
    std::size_t length = 0;
    database_.Run(
        "SELECT uid, sender, title, text, sent, item, count, hours, taken FROM mail"
        " WHERE account = ?1 AND box = ?2 AND (uid < ?3 OR ?3 <= 0) AND sent >= ?4"
        " ORDER BY ?3 <= 0 AND item != 0 AND taken = 0 DESC, uid DESC LIMIT ?5",
        {account, box, before, now - kMailKept, kListed}, [&](const Database::Row& row) {
            const std::int64_t sent = std::min(row.Number(4), now);  // the clock may have been ahead
            length += row.Text(2).size() + row.Text(3).size();
            if (length > kListedText && !mails.empty()) return;
            MailBox& mail = mails.emplace_back();
            mail.UID = static_cast<int>(row.Number(0));
            mail.SN = row.Text(1);
            mail.TT = row.Text(2);
            mail.DES = row.Text(3);
            mail.RD = Day(sent);
            mail.ID = static_cast<int>(row.Number(5));
            mail.C = static_cast<int>(row.Number(6));
            mail.IEH = static_cast<int>(row.Number(7));
            mail.ERT = static_cast<int>(sent + kMailKept - now);
            mail.IT = row.Number(8) != 0 || mail.ID == 0;
        });
    std::ranges::sort(mails, std::greater(), &MailBox::UID);
    return mails;
}

std::vector<int> Accounts::BoxesWithNews(const Account& account) {
    std::vector<int> boxes;
    database_.Run("SELECT box, MAX(uid) FROM mail WHERE account = ? AND sent >= ? GROUP BY box ORDER BY box",
                  {account.id, Now() - kMailKept}, [&](const Database::Row& row) {
                      const auto box = static_cast<std::size_t>(row.Number(0));
                      if (box < account.readMail.size() && row.Number(1) > account.readMail[box])
                          boxes.push_back(static_cast<int>(box));
                  });
    return boxes;
}

bool Accounts::HasNews(const Account& account) {
    bool has = !BoxesWithNews(account).empty();
    database_.Run("SELECT 1 FROM mail WHERE account = ? AND sent >= ? AND item != 0 AND taken = 0 LIMIT 1",
                  {account.id, Now() - kMailKept}, [&](const Database::Row&) { has = true; });
    return has;
}

void Accounts::MarkTaken(std::int64_t account, const MailBox& as) {
    database_.Run(
        "UPDATE mail SET taken = 1, text = ?, item = ?, count = ?, hours = ? WHERE uid = ? AND account = ?",
        {as.DES, as.ID, as.C, as.IEH, as.UID, account});
}

// An item waits until he takes it. What came after his last visit, but is dated before it, begins its time
// now: the clock was behind.
void Accounts::KeepWaiting(Account& account, std::int64_t now) {
    database_.Run(
        "UPDATE mail SET sent = ?1 WHERE account = ?2 AND sent < ?3"
        " AND ((item != 0 AND taken = 0) OR (uid > ?4 AND sent < ?5 AND ?5 <= ?1))",
        {now, account.id, now - kMailKept, account.newestMail, account.latest});
    if (now < account.latest) return;  // it is behind, or was ahead
    account.latest = now - now % 86'400;
    database_.Run("SELECT MAX(uid) FROM mail WHERE account = ?", {account.id},
                  [&](const Database::Row& row) { account.newestMail = row.Number(0); });
}

bool Accounts::SendNote(const Account& receiver, const std::string& sender, const std::string& text,
                        std::int64_t now) {
    bool hasRoom = true;
    database_.Run(
        "SELECT COUNT(*), TOTAL(sender = ?) FROM mail"
        " WHERE account = ? AND box = ? AND uid > ? AND sent >= ?",
        {sender, receiver.id, kNotes, receiver.readMail[kNotes], now - kMailKept},
        [&](const Database::Row& row) {
            hasRoom = row.Number(0) < kMostNotes && row.Number(1) < kMostNotesOfOne;
        });
    if (!hasRoom) return false;
    MakeRoom(receiver.id, kNotes);
    database_.Run("INSERT INTO mail (account, box, sender, text, sent) VALUES (?, ?, ?, ?, ?)",
                  {receiver.id, kNotes, sender, text, now});
    return true;
}

std::vector<NoteBox> Accounts::Notes(std::int64_t account, std::int64_t now, std::int64_t before) {
    std::vector<NoteBox> notes;
    database_.Run(
        "SELECT uid, sender, text, sent FROM mail"
        " WHERE account = ?1 AND box = ?2 AND (uid < ?3 OR ?3 <= 0) AND sent >= ?4"
        " ORDER BY uid DESC LIMIT ?5",
        {account, kNotes, before, now - kMailKept, kListed}, [&](const Database::Row& row) {
            NoteBox& note = notes.emplace_back();
            note.UID = static_cast<int>(row.Number(0));
            note.SN = row.Text(1);
            note.DES = row.Text(2);
            note.RD = Day(std::min(row.Number(3), now));
        });
    return notes;
}

std::vector<int> Accounts::Delete(std::int64_t account, int box, const std::set<int>& uids) {
    std::vector<int> deleted;
    Transaction([&] {
        for (const int uid : uids) {
            database_.Run("DELETE FROM mail WHERE uid = ? AND account = ? AND box = ?", {uid, account, box});
            if (database_.Changed() > 0) deleted.push_back(uid);
        }
    });
    return deleted;
}

}  // namespace host
