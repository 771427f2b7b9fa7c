#include "host/migrations.h"

#include <span>

namespace host {

namespace {

using Migration = std::span<const std::string_view>;  // SQL statements

// The tables of version 1. "IF NOT EXISTS", because the oldest databases contain these tables already, but
// have no version number yet.
constexpr std::string_view kInitialTables[] = {
    "CREATE TABLE IF NOT EXISTS account (id INTEGER PRIMARY KEY, key TEXT UNIQUE, device TEXT UNIQUE,"
    " address TEXT UNIQUE, password TEXT, name TEXT, plain_name TEXT UNIQUE, state TEXT)",
    // AUTOINCREMENT, so that the uid of a deleted item is never used again.
    "CREATE TABLE IF NOT EXISTS item (uid INTEGER PRIMARY KEY AUTOINCREMENT,"
    " account INTEGER REFERENCES account, item INTEGER, count INTEGER, hours INTEGER, ends INTEGER,"
    " is_new INTEGER DEFAULT 0)",
    "CREATE INDEX IF NOT EXISTS item_of ON item (account)",
    "CREATE TABLE IF NOT EXISTS slot (account INTEGER, bag INTEGER, slot INTEGER,"
    " item INTEGER UNIQUE REFERENCES item ON DELETE CASCADE, PRIMARY KEY (account, bag, slot))",
    "CREATE TABLE IF NOT EXISTS mail (uid INTEGER PRIMARY KEY AUTOINCREMENT,"
    " account INTEGER REFERENCES account, box INTEGER, sender TEXT, title TEXT, text TEXT, sent INTEGER,"
    " item INTEGER DEFAULT 0, count INTEGER DEFAULT 0, hours INTEGER DEFAULT 0, taken INTEGER DEFAULT 0)",
    "CREATE INDEX IF NOT EXISTS mail_of ON mail (account, box)",
    "CREATE TABLE IF NOT EXISTS clan (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT,"
    " plain_name TEXT UNIQUE, text TEXT, join_type INTEGER, symbol INTEGER, background INTEGER,"
    " frame INTEGER, made INTEGER)",
    "CREATE TABLE IF NOT EXISTS clan_member (number INTEGER PRIMARY KEY AUTOINCREMENT,"
    " account INTEGER UNIQUE REFERENCES account, clan INTEGER REFERENCES clan ON DELETE CASCADE,"
    " grade INTEGER, since INTEGER, seen INTEGER)",
    "CREATE TABLE IF NOT EXISTS friend (account INTEGER REFERENCES account, other INTEGER REFERENCES account,"
    " state INTEGER, PRIMARY KEY (account, other))",
    "CREATE INDEX IF NOT EXISTS friend_of ON friend (other)",
    "PRAGMA user_version = 1",
};

// Names that look the same have the same value in `look`: see LookalikeKey().
constexpr std::string_view kLookalikeNames[] = {
    "ALTER TABLE account ADD COLUMN look"
    " AS (lower(replace(replace(replace(name, 'I', 'l'), '1', 'l'), '0', 'o')))",
    "CREATE INDEX account_look ON account (look)",
    "PRAGMA user_version = 2",
};

// Players are still found by their former names for a while.
constexpr std::string_view kFormerNames[] = {
    "CREATE TABLE former_name (plain_name TEXT PRIMARY KEY, look TEXT, account INTEGER REFERENCES account,"
    " until INTEGER)",
    "CREATE INDEX former_look ON former_name (look)",
    "PRAGMA user_version = 3",
};

// Finds the members of a clan without reading the whole table.
constexpr std::string_view kClanMemberIndex[] = {
    "CREATE INDEX clan_member_of ON clan_member (clan)",
    "PRAGMA user_version = 4",
};

// Clients could send a device id that isn't valid text, which made their account unreadable. The list of
// known devices is deleted, because it fills again when players sign in.
constexpr std::string_view kDeleteDevices[] = {
    "UPDATE account SET state = json_remove(state, '$.devices') WHERE json_valid(state)",
    "PRAGMA user_version = 5",
};

// When a player had collected all pieces of an item, a stack of 0 pieces was left in the inventory. The ids
// of pieces start with 122.
constexpr std::string_view kDeleteEmptyPieces[] = {
    "DELETE FROM item WHERE count = 0 AND item / 10000000 = 122",
    "PRAGMA user_version = 6",
};

// Clans count only matches that their members play while they are in the clan. For members from before this
// version, the number isn't known, so that all their matches count.
constexpr std::string_view kClanMatches[] = {
    "ALTER TABLE clan_member ADD COLUMN won INTEGER DEFAULT 0",
    "ALTER TABLE clan_member ADD COLUMN lost INTEGER DEFAULT 0",
    "UPDATE clan_member SET won = COALESCE(json_extract(state, '$.baseLog[1]'), 0),"
    " lost = COALESCE(json_extract(state, '$.baseLog[2]'), 0)"
    " FROM account WHERE account.id = clan_member.account AND json_valid(state) AND grade >= 0",
    "PRAGMA user_version = 7",
};

// A released migration must not be changed. To change the database, add a migration at the end, which sets
// user_version to its own number.
constexpr Migration kMigrations[] = {kInitialTables, kLookalikeNames,    kFormerNames, kClanMemberIndex,
                                     kDeleteDevices, kDeleteEmptyPieces, kClanMatches};
constexpr auto kNewestVersion = static_cast<std::int64_t>(std::size(kMigrations));

std::int64_t QueryNumber(Database& database, std::string_view sql) {
    std::int64_t number = 0;
    database.Run(sql, {}, [&](const Database::Row& row) { number = row.Number(0); });
    return number;
}

// Copies the database into another file, which only its owner can read, because it contains private data of
// players. An empty database isn't copied.
void BackUpDatabase(Database& database, const std::filesystem::path& backupFile) {
    const bool isEmpty = QueryNumber(database, "SELECT COUNT(*) FROM sqlite_schema") == 0;
    if (isEmpty) return;
    std::filesystem::remove(backupFile);
    database.Run("VACUUM INTO ?", {std::string_view(backupFile.native())});
    std::filesystem::permissions(backupFile,
                                 std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

// Throws if a newer version of the game has written the database, because its structure is unknown here.
void RefuseNewerDatabase(std::int64_t databaseVersion, const std::filesystem::path& file) {
    if (databaseVersion <= kNewestVersion) return;
    throw NewerData(file.string() + " comes from a newer version of the game (" +
                    std::to_string(databaseVersion) + ", this one knows " + std::to_string(kNewestVersion) +
                    "). Start that one, or choose another data folder.");
}

}  // namespace

// Brings a database from an older version of the game to the newest structure. Keeps a copy of the old file
// until all migrations have succeeded.
void MigrateDatabase(Database& database, const std::filesystem::path& file) {
    // How many migrations the database has had already.
    const std::int64_t databaseVersion = QueryNumber(database, "PRAGMA user_version");
    RefuseNewerDatabase(databaseVersion, file);
    if (databaseVersion == kNewestVersion) return;

    const std::filesystem::path backupFile = file.string() + ".old";
    BackUpDatabase(database, backupFile);
    database.RunInTransaction([&] {
        database.Run("DROP VIEW IF EXISTS shown_clan");  // Clans creates it anew at each start
        const auto missingMigrations =
            std::span(kMigrations).subspan(static_cast<std::size_t>(databaseVersion));
        for (const Migration& migration : missingMigrations)  // each one also sets the new user_version
            for (const std::string_view statement : migration) database.Run(statement);
        if (QueryNumber(database, "SELECT COUNT(*) FROM pragma_foreign_key_check") > 0)
            throw std::runtime_error("can't migrate " + file.string() + ": a foreign key has no match");
    });
    std::filesystem::remove(backupFile);
}

}  // namespace host
