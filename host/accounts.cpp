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

// A field whose name in the database differs from that of the member. Stored names can't change, because
// accounts that were saved with the old ones have to stay readable.
#define STORED_FIELD(Record, storedName, member)                                                            \
    Field {                                                                                                 \
        storedName, ",\"" storedName "\":", offsetof(Record, member), &kFieldType<decltype(Record::member)> \
    }

const RecordType& AttendanceProgress::Fields() {
    static constexpr std::array fields{
        STORED_FIELD(AttendanceProgress, "event", event),
        STORED_FIELD(AttendanceProgress, "since", startedOn),
        STORED_FIELD(AttendanceProgress, "last", lastClaimedOn),
        STORED_FIELD(AttendanceProgress, "turns", claimedDays),
    };
    static_assert(!HasMoreMembersThan<AttendanceProgress, fields.size()>(),
                  "a field isn't listed here: it wouldn't be stored");
    static const RecordType record{"AttendanceProgress", nullptr, 0, fields};
    return record;
}

// The fields that are stored as one JSON text. The quoted names are in saved accounts and must never change.
const RecordType& Account::Fields() {
    static constexpr std::array fields{
        STORED_FIELD(Account, "counts", balances),
        STORED_FIELD(Account, "bag", activeLoadout),
        STORED_FIELD(Account, "character", activeCharacterUid),
        STORED_FIELD(Account, "options", options),
        STORED_FIELD(Account, "state", clientFlags),
        STORED_FIELD(Account, "baseLog", statistics),
        STORED_FIELD(Account, "weaponLog", weaponStatistics),
        STORED_FIELD(Account, "attended", attendanceEvents),
        STORED_FIELD(Account, "boxes", randomBoxes),
        STORED_FIELD(Account, "packages", packages),
        STORED_FIELD(Account, "bought", purchasedPackages),
        STORED_FIELD(Account, "missions", missions),
        STORED_FIELD(Account, "missionDay", missionsRenewedOn),
        STORED_FIELD(Account, "rewardedLevel", lastRewardedLevel),
        STORED_FIELD(Account, "greeted", dailyRewardsShownOn),
        STORED_FIELD(Account, "coupons", usedCoupons),
        STORED_FIELD(Account, "trained", lastTrainingEnd),
        STORED_FIELD(Account, "devices", knownDevices),
        STORED_FIELD(Account, "readMail", newestReadMailUids),
        STORED_FIELD(Account, "latest", lastVisit),
        STORED_FIELD(Account, "newestMail", newestMailUid),
    };
    constexpr std::size_t kFieldsWithColumns = 3;  // id, secretKey and name
    static_assert(!HasMoreMembersThan<Account, fields.size() + kFieldsWithColumns>(),
                  "a field isn't listed here: it wouldn't be stored");
    static const RecordType record{"Account", nullptr, 0, fields};
    return record;
}

namespace {

constexpr std::int64_t kHour = 3600, kDay = 24 * kHour;  // seconds
constexpr std::int64_t kMailLifetime = 30 * kDay;
constexpr std::int64_t kFormerNameLifetime = 42 * kDay;  // how long a player is still found by an old name
// A player's former names stay reserved. Each player can only have a few of them, so that nobody reserves
// many names by renaming himself again and again.
constexpr std::int64_t kMaxFormerNames = 3;
constexpr std::int64_t kMaxExpiredItems = 100;  // kept per player, see ArchiveExpiredItem()

// Mails are listed in pages, and each page is sent as one message. Sent messages are buffered, so that they
// can be sent again after a lost connection. Because that buffer is small, a page has a maximum length.
constexpr std::int64_t kMailsPerPage = 100;
constexpr std::size_t kMaxTextPerPage = 128 * 1024;  // bytes

constexpr std::int64_t kMaxUnreadNotes = 100, kMaxUnreadNotesPerSender = 10;
constexpr int kPasswordRounds = 100'000;

// An item that new players get, and the loadout and slot in which it is equipped. Playable characters are
// items, too, but have no slot.
struct StarterItem {
    int item;
    int loadout = -1, slot = -1;
    bool IsCharacter() const { return loadout < 0; }
};
constexpr StarterItem kStarterItems[] = {
    {1131000014},       {1131000015},       {1110000005, 0, 0}, {1110000011, 0, 1}, {1110000006, 0, 2},
    {1110000007, 0, 3}, {1110000008, 0, 4}, {1110000007, 1, 3}, {1110000007, 2, 3}, {1110000007, 3, 3},
};
constexpr std::pair<int, int> kStarterBalances[] = {{1, 5000}, {2, 100}, {5, 3}};  // gold, cash, revivals

const Accounts::Mail kWelcomeMails[] = {
    {.title = text_id::kWelcomeGoldTitle, .text = text_id::kWelcomeGold, .gift = {1200000002, 1000}},
    {.title = text_id::kWelcomeGrenadeTitle, .text = text_id::kWelcomeGrenade, .gift = {1110000010, 1, 168}},
};

std::int64_t Now() { return Date::UtcNow().ToUnixTime(); }

// A guest signs in with the secret id of his device. The database contains only a hash of it, so that nobody
// can sign in with ids from a stolen database.
std::string HashDeviceId(std::string_view device) {
    unsigned char hash[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest(device.data(), device.size(), hash, &length, EVP_sha256(), nullptr);
    return ToBase64({reinterpret_cast<const char*>(hash), length});
}

// No two accounts can have the same device or email address, but any number of them can have none (NULL).
Database::Value NullIfEmpty(std::string_view text) {
    return text.empty() ? Database::Value(nullptr) : Database::Value(text);
}

std::string HashWithSalt(std::string_view password, std::string_view salt) {
    unsigned char hash[32];
    PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                      reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()),
                      kPasswordRounds, EVP_sha256(), sizeof hash, hash);
    return ToBase64({reinterpret_cast<const char*>(hash), sizeof hash});
}

fs::path BackupPathFor(const fs::path& file) { return file.string() + ".copy"; }

// Returns the name, with a number at its end if a file with this name exists already.
fs::path UnusedFileName(const std::string& name) {
    fs::path unused = name;
    for (int number = 1; fs::exists(unused); ++number) unused = name + std::to_string(number);
    return unused;
}

bool HasAccountTable(Database& database) {
    bool hasTable = false;
    database.Run("SELECT 1 FROM sqlite_schema WHERE name = 'account'", {},
                 [&](const Database::Row&) { hasTable = true; });
    return hasTable;
}

// Returns the keys of all players in a database, sorted. Comparing them shows whether a backup belongs to the
// current database. Throws DamagedData.
std::vector<std::string> PlayerKeysIn(const fs::path& file) {
    std::vector<std::string> keys;
    if (!fs::exists(file) || fs::is_empty(file)) return keys;
    Database database(file);
    database.CheckIntegrity();
    if (!HasAccountTable(database)) return keys;
    database.Run("SELECT key FROM account ORDER BY key", {},
                 [&](const Database::Row& row) { keys.push_back(row.Text(0)); });
    return keys;
}

enum class FileState { Good, MissingOrWithoutPlayers, Damaged };
FileState CheckFile(const fs::path& file) {
    try {
        return PlayerKeysIn(file).empty() ? FileState::MissingOrWithoutPlayers : FileState::Good;
    } catch (const DamagedData&) {
        return FileState::Damaged;
    }
}

// Moves a database together with the files that SQLite keeps beside it.
void MoveDatabaseIfExists(const std::string& from, const std::string& to) {
    std::error_code ignored;  // some of them may not exist
    for (const char* suffix : {"", "-wal", "-shm"}) fs::rename(from + suffix, to + suffix, ignored);
}

// Describes for the log what RestoreDatabaseIfNeeded() has done.
std::string RestoreMessage(FileState state, bool hasBackup, const std::string& movedTo) {
    std::string message = "the accounts database was ";
    message += state == FileState::Damaged ? "damaged" : "missing";
    message += hasBackup ? ", its last backup replaces it" : " and has no backup, all players start anew";
    if (fs::exists(movedTo)) message += "; the old file is now " + movedTo;
    return message;
}

// Copies the backup to the place of the missing database. The copy gets its name only when it is complete: if
// the program is killed before that, the next start finds no database, and copies the backup again.
void CopyBackup(const fs::path& backup, const fs::path& file) {
    const fs::path temporaryFile = file.string() + ".new";
    fs::copy_file(backup, temporaryFile, fs::copy_options::overwrite_existing);
    fs::rename(temporaryFile, file);
}

// Replaces a damaged database, or one without players, by its backup. If there is no backup, a damaged
// database is only moved away, so that the server begins with a new one.
void RestoreDatabaseIfNeeded(const fs::path& file, const Log& log) {
    const FileState state = CheckFile(file);
    if (state == FileState::Good) return;
    const fs::path backup = BackupPathFor(file);
    const bool hasBackup = CheckFile(backup) == FileState::Good;
    const bool isNewServer = state == FileState::MissingOrWithoutPlayers && !hasBackup;
    if (isNewServer) return;

    const std::string movedTo = UnusedFileName(file.string() + ".damaged").string();
    MoveDatabaseIfExists(file.string(), movedTo);
    if (hasBackup) CopyBackup(backup, file);
    log(RestoreMessage(state, hasBackup, movedTo));
}

Database OpenOrRestoreDatabase(const fs::path& file, const Log& log) {
    RestoreDatabaseIfNeeded(file, log);
    return Database(file);
}

// Reads the columns `uid`, `item`, `count`, `hours` and `ends`.
Item ItemFromRow(const Database::Row& row) {
    return {.uid = row.Number(0),
            .id = static_cast<int>(row.Number(1)),
            .count = static_cast<int>(row.Number(2)),
            .hours = static_cast<int>(row.Number(3)),
            .expiresAt = row.Number(4)};
}

// Adds zeros to the lists of an account, so that every index of the present version is valid. Accounts that
// were saved by an older version have shorter lists, because there were fewer currencies and statistics.
void AddValuesMissingInOldAccounts(Account& account) {
    const Account newAccount;
    const auto extend = [](auto& list, std::size_t size) { list.resize(std::max(list.size(), size)); };
    extend(account.balances, kBalanceCount);                               // gold, experience and the like
    extend(account.statistics, newAccount.statistics.size());              // statistics
    extend(account.weaponStatistics, newAccount.weaponStatistics.size());  // hits and shots
    account.newestReadMailUids.resize(
        newAccount.newestReadMailUids.size());  // the newest read mail of each box
}

// Describes a mail for a client.
MailMessage MailMessageFromRow(const Database::Row& row, std::int64_t now) {
    // In the order in which ListMails() and FindMail() select them.
    enum MailColumn : int { Uid, Sender, Title, Text, SentAt, ItemId, ItemCount, ItemHours, IsTaken };
    const auto intIn = [&](MailColumn column) { return static_cast<int>(row.Number(column)); };
    // If the server's clock was ahead when the mail was sent, the date would be in the future.
    const std::int64_t sentAt = std::min(row.Number(SentAt), now);
    const int attachedItemId = intIn(ItemId);  // 0 if there is none
    const bool isTaken = intIn(IsTaken) != 0;
    MailMessage mail;
    mail.SetUid(intIn(Uid));
    mail.SetSenderName(row.Text(Sender));
    mail.SetTitle(row.Text(Title));
    mail.SetText(row.Text(Text));
    mail.SetSentDay(FormatDay(sentAt));
    mail.SetAttachedItem(attachedItemId, intIn(ItemCount), intIn(ItemHours));
    mail.SetExpiryTime(static_cast<int>(sentAt + kMailLifetime - now));
    mail.SetItemTaken(isTaken || attachedItemId == 0);  // whether nothing is left to take
    return mail;
}

// Removes the last mails of a page, until the text of all others fits into one message. The first mail always
// stays.
void DropLastMailsUntilTextFits(std::vector<MailMessage>& mails) {
    std::size_t textLength = 0;
    for (std::size_t i = 0; i < mails.size(); ++i) {
        textLength += mails[i].Title().size() + mails[i].Text().size();
        if (i > 0 && textLength > kMaxTextPerPage) {
            mails.resize(i);
            return;
        }
    }
}

// Describes a note for a client.
NoteMessage ReadNote(const Database::Row& row, std::int64_t now) {
    enum NoteColumn : int { Uid, Sender, Text, SentAt };  // in the order in which ListNotes() selects them
    // If the server's clock was ahead when the note was sent, the date would be in the future.
    const std::int64_t sentAt = std::min(row.Number(SentAt), now);
    NoteMessage note;
    note.SetUid(static_cast<int>(row.Number(Uid)));
    note.SetSenderName(row.Text(Sender));
    note.SetText(row.Text(Text));
    note.SetSentDay(FormatDay(sentAt));
    return note;
}

}  // namespace

std::string FormatDay(std::int64_t time) { return Date::FromUnixTime(time).ToLocal().Format("yyyy-MM-dd"); }

std::string HashPassword(std::string_view password) {
    const std::string salt = ToBase64(RandomBytes(16));
    return salt + " " + HashWithSalt(password, salt);
}

bool VerifyPassword(std::string_view password, std::string_view storedHash) {
    const std::size_t space = storedHash.find(' ');
    if (space == storedHash.npos) return false;
    const std::string_view salt = storedHash.substr(0, space), expected = storedHash.substr(space + 1);
    const std::string hash = HashWithSalt(password, salt);
    return hash.size() == expected.size() && CRYPTO_memcmp(hash.data(), expected.data(), hash.size()) == 0;
}

OptionData Account::DefaultOptions() {
    OptionData options;
    options.MarkAsNotSaved();
    return options;
}

// Returns for how many seconds the item can still be used, or -1 if it lasts forever.
std::int64_t Item::SecondsLeft(std::int64_t now) const {
    if (hours < 0) return -1;
    const std::int64_t fullTime = std::int64_t{hours} * kHour;
    const bool isTimeRunning = expiresAt > 0;
    if (!isTimeRunning) return fullTime;
    // If the machine's clock was set back, the difference would be longer than the item lasts.
    return std::clamp<std::int64_t>(expiresAt - now, 0, fullTime);
}

// Describes the item as clients know it. They get the time that is left, and not a date, because their clock
// may be wrong.
InventoryItem Item::ToMessage(std::int64_t now) const {
    constexpr int kMaxHours = std::numeric_limits<std::int16_t>::max();  // the message has only 16 bits
    InventoryItem message;
    message.SetUid(uid);
    message.SetItemId(id);
    message.SetCount(count);
    message.SetActive(IsActive());
    message.SetLifetimeHours(std::min(hours, kMaxHours));
    message.RemainTime = static_cast<int>(SecondsLeft(now));
    return message;
}

Accounts::Accounts(const fs::path& folder, const GameTables& tables, const Log& log)
    : file_(folder / "accounts.db"),
      database_(OpenOrRestoreDatabase(file_, log)),
      tables_(tables),
      log_(log) {
    MigrateDatabase(database_, file_);
    ReplaceFormerItems();
}

Accounts::~Accounts() { BackUp(); }

// ---- backups ----

std::int64_t Accounts::CountPlayers() {
    std::int64_t count = 0;
    database_.Run("SELECT COUNT(*) FROM account", {},
                  [&](const Database::Row& row) { count = row.Number(0); });
    return count;
}

// Whether there is no backup, or its date is at least a day away from now. That can also be in the future, if
// the machine's clock was wrong then.
bool Accounts::IsDailyBackupDue() const {
    std::error_code error;
    const auto lastBackup = fs::last_write_time(BackupPathFor(file_), error);
    const bool hasBackup = !error;
    const auto now = fs::file_time_type::clock::now();
    return !hasBackup || std::chrono::abs(now - lastBackup) >= std::chrono::days(1);
}

// Makes a backup every day, and whenever the number of players has doubled, so that a lost file never costs
// more than half of the players their accounts. To be called regularly.
void Accounts::BackUpIfDue() {
    const std::int64_t playerCount = CountPlayers();
    if (playerCount == 0) return;
    const bool hasDoubled = playerCount >= 2 * playerCountAtLastBackup_;  // also true after a start
    if (!hasDoubled && !IsDailyBackupDue()) return;
    BackUp();
    playerCountAtLastBackup_ = playerCount;
}

// Renames the old backup if it has players whom the present database doesn't have, so that the next backup
// doesn't overwrite the only copy of their accounts.
void Accounts::RenameBackupIfItHasOtherPlayers(const fs::path& backup) {
    std::vector<std::string> ownKeys;
    database_.Run("SELECT key FROM account ORDER BY key", {},
                  [&](const Database::Row& row) { ownKeys.push_back(row.Text(0)); });
    try {
        if (std::ranges::includes(ownKeys, PlayerKeysIn(backup))) return;  // no account would be lost
    } catch (const std::exception&) {
        // A damaged backup is kept, too: something might be saved from it.
    }
    fs::rename(backup, UnusedFileName(backup.string()));
}

// Makes a backup of the database. It is written under another name first, so that the old one stays if this
// fails.
void Accounts::BackUp() {
    const fs::path backup = BackupPathFor(file_), temporaryFile = backup.string() + ".new";
    std::error_code ignored;
    // An interrupted backup may have left the temporary file, and "VACUUM INTO" refuses existing files.
    fs::remove(temporaryFile, ignored);
    try {
        database_.Run("VACUUM INTO ?", {std::string_view(temporaryFile.native())});
        // Other users of this machine must not read the secret keys of the players.
        fs::permissions(temporaryFile, fs::perms::owner_read | fs::perms::owner_write);
        RenameBackupIfItHasOtherPlayers(backup);
        fs::rename(temporaryFile, backup);
    } catch (const std::exception& error) {  // the disk may be full: the old backup stays
        fs::remove(temporaryFile, ignored);
        log_(std::string("can't back up the accounts: ") + error.what());
    }
}

// Replaces items that no longer exist in the game by their successors, for all players. Items without a
// successor are kept, in case the game gets them back.
void Accounts::ReplaceFormerItems() {
    database_.RunInTransaction([this] {
        const auto& formerItems = tables_.formerItems.Infos.Info;
        for (const auto& [former, replacement] : formerItems) {
            database_.Run("UPDATE item SET item = ? WHERE item = ?", {replacement, former});
            database_.Run("UPDATE mail SET item = ? WHERE item = ?", {replacement, former});
        }
    });
}

// ---- accounts ----

// Reads the account that an SQL query selects. Returns null if there is none, or if it is damaged.
std::optional<Account> Accounts::LoadAccount(std::string_view sql, const Database::Value& sqlParameter) {
    enum AccountColumn : int { Id, Key, Name, State };  // every query selects these columns
    std::optional<Account> account;
    database_.Run(sql, {sqlParameter}, [&](const Database::Row& row) {
        const std::string name = row.Text(Name), json = row.Text(State);
        try {
            account = FromJson<Account>(json);
        } catch (const JsonError& error) {
            log_("can't read the account of " + name + ": " + error.what());
            return;  // `account` stays empty
        }
        account->id = row.Number(Id);
        account->secretKey = row.Text(Key);  // the secret of the player's client
        account->name = name;
        AddValuesMissingInOldAccounts(*account);
    });
    return account;
}

std::optional<Account> Accounts::FindByDevice(const std::string& device) {
    return LoadAccount("SELECT id, key, name, state FROM account WHERE device = ?", HashDeviceId(device));
}
std::optional<Account> Accounts::FindByEmail(const std::string& email) {
    return LoadAccount("SELECT id, key, name, state FROM account WHERE address = ?", ToLower(email));
}
std::optional<Account> Accounts::FindById(std::int64_t id) {
    return LoadAccount("SELECT id, key, name, state FROM account WHERE id = ?", id);
}

// Finds a player by his present or a former name. There is never more than one, because TryRename() deletes a
// former name when another player takes it.
std::optional<std::int64_t> Accounts::FindIdByName(const std::string& name) {
    const std::string lowerCaseName = ToLower(name);  // the columns `plain_name` have names in lower case
    std::optional<std::int64_t> id;
    database_.Run(
        "SELECT id FROM account WHERE plain_name = ?1"
        " UNION ALL SELECT account FROM former_name WHERE plain_name = ?1 AND until > ?2",
        {lowerCaseName, Now()}, [&](const Database::Row& row) { id = row.Number(0); });
    return id;
}

// Gives a new player his first items: puts the weapons into his loadouts, and chooses the first character.
void Accounts::AddStarterItems(Account& account) {
    for (const StarterItem& starter : kStarterItems) {
        if (!tables_.ItemType(starter.item)) continue;  // the game doesn't have this item
        const Item item = AddItem(account.id, {starter.item}, /*isNew=*/false);
        if (!starter.IsCharacter())
            Equip(account.id, starter.loadout, starter.slot, item.uid);
        else if (account.activeCharacterUid == 0)
            account.activeCharacterUid = item.uid;
    }
}

// Adds an account with the starter items and welcome mails. To be called in a transaction, because the
// account is saved in several steps.
Account Accounts::Create(const Credentials& credentials) {
    const std::int64_t now = Now();
    Account account;
    account.secretKey = HashHex(RandomBytes(32));  // the secret by which the player's client identifies him
    database_.Run("INSERT INTO account (key, device, address, password) VALUES (?, ?, ?, ?)",
                  {account.secretKey, NullIfEmpty(credentials.deviceIdHash), NullIfEmpty(credentials.email),
                   NullIfEmpty(credentials.passwordHash)});
    account.id = database_.LastInsertId();
    account.balances = StarterBalances();  // gold and the like
    account.lastTrainingEnd = now;         // limits the duration of the first training match
    AddStarterItems(account);
    Save(account);
    SendWelcomeMails(account.id, now);
    return account;
}

// Sends a new player some gifts. A gift that this version of the game doesn't have is left out.
void Accounts::SendWelcomeMails(std::int64_t accountId, std::int64_t now) {
    for (const Mail& mail : kWelcomeMails) {
        const bool hasGameItem = tables_.ItemType(mail.gift.item).has_value();
        if (hasGameItem) SendMail(accountId, mail, now);
    }
}

std::optional<Account> Accounts::CreateForDevice(const std::string& device) {
    std::optional<Account> account;
    if (!FindByDevice(device))
        database_.RunInTransaction([&] { account = Create({.deviceIdHash = HashDeviceId(device)}); });
    return account;
}

// Creates an account for a player with an email address. Returns null if that address has an account. The
// caller has checked the name: see IsNameTaken().
std::optional<Account> Accounts::CreateForEmail(const std::string& email, const std::string& passwordHash,
                                                const std::string& name) {
    if (FindByEmail(email)) return std::nullopt;
    std::optional<Account> account;
    database_.RunInTransaction([&] {
        account = Create({.email = ToLower(email), .passwordHash = passwordHash});
        if (!TryRename(*account, name)) throw std::runtime_error("the name of a new account is taken");
    });
    return account;
}

std::string Accounts::PasswordHashOf(const std::string& email) {
    std::string hash;
    database_.Run("SELECT password FROM account WHERE address = ?", {ToLower(email)},
                  [&](const Database::Row& row) { hash = row.Text(0); });
    return hash;
}

// Whether another player has this name or one that looks the same, or had it until recently. `look` is equal
// for names that look the same: see LookalikeKey().
bool Accounts::IsNameTaken(const std::string& name, std::int64_t ownAccount) {
    bool isTaken = FindIdByName(name).value_or(ownAccount) != ownAccount;
    database_.Run(
        "SELECT id FROM account WHERE look = ?1 AND id != ?2"
        " UNION ALL SELECT account FROM former_name WHERE look = ?1 AND account != ?2 AND until > ?3",
        {LookalikeKey(name), ownAccount, Now()}, [&](const Database::Row&) { isTaken = true; });
    return isTaken;
}

// Reserves the present name of a player who gets another one. Only a few names are kept for each player, so
// that nobody can reserve many of them.
void Accounts::ReserveFormerName(const Account& account) {
    database_.Run(
        "INSERT INTO former_name (plain_name, look, account, until) VALUES (?, ?, ?, ?)",
        {ToLower(account.name), LookalikeKey(account.name), account.id, Now() + kFormerNameLifetime});
    database_.Run(
        "DELETE FROM former_name WHERE account = ?1 AND rowid NOT IN (SELECT rowid FROM former_name"
        " WHERE account = ?1 ORDER BY until DESC, rowid DESC LIMIT ?2)",
        {account.id, kMaxFormerNames});
}

// Ends the reservation of a name that a player had earlier, because the name is in use again.
void Accounts::DeleteFormerName(const std::string& lowerName) {
    database_.Run("DELETE FROM former_name WHERE plain_name = ?", {lowerName});
}

// Renames a player, unless the name is taken. The old name stays reserved for a while, so that friends still
// find the player, and nobody can pose as him.
bool Accounts::TryRename(Account& account, const std::string& name) {
    if (IsNameTaken(name, account.id)) return false;
    const std::string lowerNewName = ToLower(name);
    const bool hadName = !account.name.empty(), changesOnlyCase = ToLower(account.name) == lowerNewName;
    database_.RunInTransaction([&] {
        DeleteFormerName(lowerNewName);
        if (hadName && !changesOnlyCase) ReserveFormerName(account);
        database_.Run("UPDATE account SET name = ?, plain_name = ? WHERE id = ?",
                      {name, lowerNewName, account.id});
    });
    account.name = name;
    return true;
}

// Saves the account's state. Writes nothing if nothing has changed: that succeeds even if the disk is full.
void Accounts::Save(const Account& account) {
    database_.Run("UPDATE account SET state = ?1 WHERE id = ?2 AND state IS NOT ?1",
                  {ToJson(account), account.id});
}

// ---- items ----

// Returns the player's items, without the archived ones, which have a negative date in `ends`: see
// ArchiveExpiredItem().
std::vector<Item> Accounts::LoadItems(std::int64_t accountId) {
    std::vector<Item> items;
    database_.Run(
        "SELECT uid, item, count, hours, ends FROM item WHERE account = ? AND ends >= 0 ORDER BY uid",
        {accountId}, [&](const Database::Row& row) { items.push_back(ItemFromRow(row)); });
    return items;
}

// Returns null if the player has no such item. The account is compared, too, because a client could send the
// uid of another player's item.
std::optional<Item> Accounts::FindItem(std::int64_t accountId, std::int64_t uid) {
    std::optional<Item> item;
    database_.Run(
        "SELECT uid, item, count, hours, ends FROM item WHERE uid = ? AND account = ? AND ends >= 0",
        {uid, accountId}, [&](const Database::Row& row) { item = ItemFromRow(row); });
    return item;
}

bool Accounts::IsStarter(const Item& item) {
    return item.hours < 0 &&
           std::ranges::find(kStarterItems, item.id, &StarterItem::item) != std::end(kStarterItems);
}

std::vector<int> Accounts::StarterBalances() {
    std::vector<int> counts(kBalanceCount);
    for (const auto& [counter, value] : kStarterBalances) counts[counter] = value;
    return counts;
}

Item Accounts::AddItem(std::int64_t accountId, const Gift& gift, bool isNew) {
    database_.Run("INSERT INTO item (account, item, count, hours, ends, is_new) VALUES (?, ?, ?, ?, 0, ?)",
                  {accountId, gift.item, gift.count, gift.hours, isNew});
    return {database_.LastInsertId(), gift.item, gift.count, gift.hours, 0};
}

// Adds the gift to the player's stack of the same item, or creates that stack. Returns the whole stack.
Item Accounts::AddToStack(std::int64_t accountId, const Gift& gift) {
    std::optional<Item> stack;
    database_.Run("SELECT uid, item, count, hours, ends FROM item WHERE account = ? AND item = ? LIMIT 1",
                  {accountId, gift.item}, [&](const Database::Row& row) { stack = ItemFromRow(row); });
    if (!stack) return AddItem(accountId, gift);
    stack->count += gift.count;
    SetItemCount(stack->uid, stack->count);
    return *stack;
}

void Accounts::SetItemCount(std::int64_t uid, int count) {
    database_.Run("UPDATE item SET count = ? WHERE uid = ?", {count, uid});
}

void Accounts::StartExpiryIfNotStarted(Item& item, std::int64_t now) {
    if (item.IsActive()) return;
    item.expiresAt = now + std::int64_t{item.hours} * kHour;
    database_.Run("UPDATE item SET ends = ? WHERE uid = ?", {item.expiresAt, item.uid});
}

// Adds hours to an item, or makes it last forever. An expired item is extended from now on, not from its end,
// so that the player gets all the time he pays for. `expiresAt` is 0 before an item's time starts, and if the
// item lasts forever.
void Accounts::ExtendItem(Item& item, int hours, std::int64_t now) {
    const bool isForever = hours < 0;
    if (item.expiresAt > 0)
        item.expiresAt = isForever ? 0 : std::max(item.expiresAt, now) + std::int64_t{hours} * kHour;
    item.hours = isForever ? -1 : item.hours + hours;
    database_.Run("UPDATE item SET hours = ?, ends = ? WHERE uid = ?",
                  {item.hours, item.expiresAt, item.uid});
}

void Accounts::DeleteItem(std::int64_t accountId, std::int64_t uid) {
    database_.Run("DELETE FROM item WHERE uid = ? AND account = ?", {uid, accountId});
}

// Hides an expired item from the player, but keeps it in the database: a negative date in the column `ends`
// marks it. Only the items that expired last are kept, which are those with the lowest negative dates.
void Accounts::ArchiveExpiredItem(std::int64_t accountId, std::int64_t uid) {
    Unequip(accountId, uid);
    database_.Run("UPDATE item SET ends = -ends, is_new = 0 WHERE uid = ? AND account = ?", {uid, accountId});
    database_.Run(
        "DELETE FROM item WHERE account = ?1 AND ends < 0 AND uid NOT IN"
        " (SELECT uid FROM item WHERE account = ?1 AND ends < 0 ORDER BY ends LIMIT ?2)",
        {accountId, kMaxExpiredItems});
}

// Returns the items that were archived too early, because the machine's clock was ahead, and removes them
// from the archive. The caller gives them to the player again. An item whose hours would begin in the future
// was first used while the clock was ahead. It stays archived, because its end can't be trusted.
std::vector<Item> Accounts::RestoreItems(std::int64_t accountId, std::int64_t now) {
    std::vector<Item> items;
    database_.Run(
        "DELETE FROM item WHERE account = ?1 AND -ends > ?2 AND -ends - 3600 * hours <= ?2"
        " RETURNING uid, item, count, hours, -ends",
        {accountId, now}, [&](const Database::Row& row) { items.push_back(ItemFromRow(row)); });
    return items;
}

// Returns the uids of the equipped items, by loadout and slot. An empty slot has 0. Players have several
// loadouts, and take the one that they chose last into matches.
Loadouts Accounts::FindLoadouts(std::int64_t accountId) {
    Loadouts loadouts(kLoadoutCount);
    for (int index = 0; index < kLoadoutCount; ++index) loadouts[index].SetBagIndex(index);
    database_.Run("SELECT bag, slot, item FROM slot WHERE account = ?", {accountId},
                  [&](const Database::Row& row) {
                      const std::int64_t index = row.Number(0), slot = row.Number(1), itemUid = row.Number(2);
                      loadouts.at(index).ItemUidsBySlot().at(slot) = itemUid;
                  });
    return loadouts;
}

void Accounts::Equip(std::int64_t accountId, int loadout, int slot, std::int64_t uid) {
    database_.Run("INSERT OR REPLACE INTO slot (account, bag, slot, item) VALUES (?, ?, ?, ?)",
                  {accountId, loadout, slot, uid});
}

void Accounts::Unequip(std::int64_t accountId, std::int64_t uid) {
    database_.Run("DELETE FROM slot WHERE item = ? AND account = ?", {uid, accountId});
}

std::vector<std::int64_t> Accounts::NewItems(std::int64_t accountId) {
    std::vector<std::int64_t> uids;
    database_.Run("SELECT uid FROM item WHERE account = ? AND is_new = 1", {accountId},
                  [&](const Database::Row& row) { uids.push_back(row.Number(0)); });
    return uids;
}

// Marks these items as new, and all other items of the player as seen. Writes only the flags that change,
// because clients send the whole list each time.
void Accounts::UpdateNewItemFlags(std::int64_t accountId, const std::set<std::int64_t>& newItemUids) {
    std::vector<std::pair<std::int64_t, bool>> changed;
    // Items with a negative date in `ends` are archived, and never shown.
    database_.Run("SELECT uid, is_new FROM item WHERE account = ? AND ends >= 0", {accountId},
                  [&](const Database::Row& row) {
                      const std::int64_t uid = row.Number(0);
                      const bool wasNew = row.Number(1) != 0, isNew = newItemUids.contains(uid);
                      if (isNew != wasNew) changed.emplace_back(uid, isNew);
                  });
    if (changed.empty()) return;
    database_.RunInTransaction([&] {
        for (const auto& [uid, isNew] : changed)
            database_.Run("UPDATE item SET is_new = ? WHERE uid = ?", {std::int64_t{isNew}, uid});
    });
}

// ---- mails ----

// Makes room for one more mail. A box keeps only as many mails as fit on its first page, because clients
// show only that page. Mails with an item that the player hasn't taken are never deleted. Nothing is deleted
// because of its date, which may be wrong.
void Accounts::DeleteOldMailsIfBoxFull(std::int64_t accountId, int box) {
    database_.Run(
        "DELETE FROM mail WHERE account = ?1 AND box = ?2 AND (item = 0 OR taken != 0) AND uid <="
        " (SELECT uid FROM mail WHERE account = ?1 AND box = ?2 ORDER BY uid DESC LIMIT 1 OFFSET ?3)",
        {accountId, box, kMailsPerPage - 1});
}

// Deletes an earlier mail of the same kind about the same player or clan, whose name is in the title.
// Otherwise a player who asks to join a clan again and again would fill the boxes of its leaders.
void Accounts::DeleteClanMailWithSameTitle(std::int64_t accountId, const std::string& title) {
    database_.Run("DELETE FROM mail WHERE account = ? AND box = ? AND title = ?",
                  {accountId, kClanMail, title});
}

// Puts a mail into one of the player's boxes. If the box is full, its oldest mail is deleted. The caller has
// to notify the player's client.
void Accounts::SendMail(std::int64_t accountId, const Mail& mail, std::int64_t now) {
    if (mail.box == kClanMail) DeleteClanMailWithSameTitle(accountId, mail.title);
    DeleteOldMailsIfBoxFull(accountId, mail.box);
    database_.Run(
        "INSERT INTO mail (account, box, sender, title, text, sent, item, count, hours)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
        {accountId, mail.box, mail.sender, mail.title, mail.text, now, mail.gift.item, mail.gift.count,
         mail.gift.hours});
}

// Returns one page of a mail box, the newest mail first: the mails that came before the one with `beforeUid`,
// or the first page if that is 0.
std::vector<MailMessage> Accounts::ListMails(std::int64_t accountId, int box, std::int64_t now,
                                             std::int64_t beforeUid) {
    const bool isFirstPage = beforeUid <= 0;
    const std::int64_t uidLimit = isFirstPage ? std::numeric_limits<std::int64_t>::max() : beforeUid;
    const std::int64_t earliestUnexpiredDate = now - kMailLifetime;  // earlier mails have expired
    std::vector<MailMessage> mails;
    // Clients show only the first page. So mails with an untaken item are chosen for it before all others.
    database_.Run(
        "SELECT uid, sender, title, text, sent, item, count, hours, taken FROM mail"
        " WHERE account = ?1 AND box = ?2 AND uid < ?3 AND sent >= ?4"
        " ORDER BY (?5 AND item != 0 AND taken = 0) DESC, uid DESC LIMIT ?6",
        {accountId, box, uidLimit, earliestUnexpiredDate, std::int64_t{isFirstPage}, kMailsPerPage},
        [&](const Database::Row& row) { mails.push_back(MailMessageFromRow(row, now)); });
    DropLastMailsUntilTextFits(mails);
    // Only now, so that mails with an untaken item are the last ones to be dropped.
    std::ranges::sort(mails, std::greater(), &MailMessage::Uid);
    return mails;
}

// Returns null if the box has no such mail, or if the mail has expired.
std::optional<MailMessage> Accounts::FindMail(std::int64_t accountId, int box, std::int64_t now,
                                              std::int64_t uid) {
    std::optional<MailMessage> mail;
    database_.Run(
        "SELECT uid, sender, title, text, sent, item, count, hours, taken FROM mail"
        " WHERE account = ? AND box = ? AND uid = ? AND sent >= ?",
        {accountId, box, uid, now - kMailLifetime},
        [&](const Database::Row& row) { mail = MailMessageFromRow(row, now); });
    return mail;
}

// Returns the boxes with mails that came after the last one that the player has read.
std::vector<int> Accounts::BoxesWithUnreadMail(const Account& account) {
    std::vector<int> boxes;
    database_.Run(
        "SELECT box, MAX(uid) FROM mail WHERE account = ? AND sent >= ? GROUP BY box ORDER BY box",
        {account.id, Now() - kMailLifetime}, [&](const Database::Row& row) {
            const auto box = static_cast<std::size_t>(row.Number(0));
            const std::int64_t newestMail = row.Number(1);
            if (box < account.newestReadMailUids.size() && newestMail > account.newestReadMailUids[box])
                boxes.push_back(static_cast<int>(box));
        });
    return boxes;
}

// A mail with an item that the player hasn't taken counts as unread, so that he doesn't forget it.
bool Accounts::HasUnreadMail(const Account& account) {
    bool hasUnread = !BoxesWithUnreadMail(account).empty();
    database_.Run("SELECT 1 FROM mail WHERE account = ? AND sent >= ? AND item != 0 AND taken = 0 LIMIT 1",
                  {account.id, Now() - kMailLifetime}, [&](const Database::Row&) { hasUnread = true; });
    return hasUnread;
}

// Marks a mail as taken, and stores what the player has got, because it can be gold instead of the item.
void Accounts::MarkMailAsTaken(std::int64_t accountId, const MailMessage& taken) {
    database_.Run(
        "UPDATE mail SET taken = 1, text = ?, item = ?, count = ?, hours = ? WHERE uid = ? AND account = ?",
        {taken.Text(), taken.AttachedItemId(), taken.ItemCount(), taken.ItemHours(), taken.Uid(), accountId});
}

// Sets the date of two kinds of expired mails to now, so that the player sees them again: those with an item
// that he hasn't taken, and those that got a wrong date because the machine's clock was behind.
void Accounts::RenewExpiredMails(const Account& account, std::int64_t now) {
    const std::int64_t earliestUnexpiredDate = now - kMailLifetime;  // earlier mails have expired
    database_.Run("UPDATE mail SET sent = ?1 WHERE account = ?2 AND sent < ?3 AND item != 0 AND taken = 0",
                  {now, account.id, earliestUnexpiredDate});

    const std::int64_t lastVisit = account.lastVisit, newestUidThen = account.newestMailUid;
    const bool isClockBehind = now < lastVisit;
    if (isClockBehind) return;
    // A mail that came after the last visit can't have an earlier date than that visit.
    database_.Run("UPDATE mail SET sent = ?1 WHERE account = ?2 AND sent < ?3 AND uid > ?4 AND sent < ?5",
                  {now, account.id, earliestUnexpiredDate, newestUidThen, lastVisit});
}

// Remembers the day of a player's visit, and which mail was his newest. At the next visit,
// RenewExpiredMails() uses both to find mails with a wrong date. If the last visit seems to be in the
// future, the clock is wrong now or was wrong then, and nothing changes.
void Accounts::RecordVisit(Account& account, std::int64_t now) {
    const bool isClockBehind = now < account.lastVisit;
    if (isClockBehind) return;
    account.lastVisit = now - now % kDay;
    database_.Run("SELECT MAX(uid) FROM mail WHERE account = ?", {account.id},
                  [&](const Database::Row& row) { account.newestMailUid = row.Number(0); });
}

// Returns false if a player has too many unread notes, from this sender or altogether, to get another one.
bool Accounts::CanReceiveNote(const Account& receiver, const std::string& sender, std::int64_t now) {
    const std::int64_t newestReadUid = receiver.newestReadMailUids[kNotes];
    const std::int64_t earliestUnexpiredDate = now - kMailLifetime;  // earlier notes have expired
    bool canReceive = true;
    database_.Run(
        "SELECT COUNT(*), COUNT(*) FILTER (WHERE sender = ?) FROM mail"
        " WHERE account = ? AND box = ? AND uid > ? AND sent >= ?",
        {sender, receiver.id, kNotes, newestReadUid, earliestUnexpiredDate}, [&](const Database::Row& row) {
            const std::int64_t unread = row.Number(0), unreadFromSender = row.Number(1);
            canReceive = unread < kMaxUnreadNotes && unreadFromSender < kMaxUnreadNotesPerSender;
        });
    return canReceive;
}

// Sends a note: a message from another player. Notes are kept in a separate mail box. Returns false if the
// receiver has too many unread ones.
bool Accounts::SendNote(const Account& receiver, const std::string& sender, const std::string& text,
                        std::int64_t now) {
    if (!CanReceiveNote(receiver, sender, now)) return false;
    DeleteOldMailsIfBoxFull(receiver.id, kNotes);
    database_.Run("INSERT INTO mail (account, box, sender, text, sent) VALUES (?, ?, ?, ?, ?)",
                  {receiver.id, kNotes, sender, text, now});
    return true;
}

// Returns one page of the notes from other players, the newest first: those that came before the one with
// `beforeUid`, or the first page if that is 0.
std::vector<NoteMessage> Accounts::ListNotes(std::int64_t accountId, std::int64_t now,
                                             std::int64_t beforeUid) {
    const std::int64_t earliestUnexpiredDate = now - kMailLifetime;  // earlier notes have expired
    std::vector<NoteMessage> notes;
    database_.Run(
        "SELECT uid, sender, text, sent FROM mail"
        " WHERE account = ?1 AND box = ?2 AND (uid < ?3 OR ?3 <= 0) AND sent >= ?4"
        " ORDER BY uid DESC LIMIT ?5",
        {accountId, kNotes, beforeUid, earliestUnexpiredDate, kMailsPerPage},
        [&](const Database::Row& row) { notes.push_back(ReadNote(row, now)); });
    return notes;
}

// Deletes these mails of a box. Returns the uids of those that existed, because the client removes the
// returned ones from its list.
std::vector<int> Accounts::DeleteMails(std::int64_t accountId, int box, const std::set<int>& uids) {
    std::vector<int> deleted;
    RunInTransaction([&] {
        for (const int uid : uids) {
            database_.Run("DELETE FROM mail WHERE uid = ? AND account = ? AND box = ?",
                          {uid, accountId, box});
            if (database_.RowsChangedByLastStatement() > 0) deleted.push_back(uid);
        }
    });
    return deleted;
}

}  // namespace host
