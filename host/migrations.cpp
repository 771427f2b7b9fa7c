#include "host/migrations.h"

#include <span>

namespace host {

namespace {

using Step = std::span<const std::string_view>;

// As it all began. Databases from before they had versions have these tables, too.
constexpr std::string_view kFirst[] = {
    "CREATE TABLE IF NOT EXISTS account (id INTEGER PRIMARY KEY, key TEXT UNIQUE, device TEXT UNIQUE,"
    " address TEXT UNIQUE, password TEXT, name TEXT, plain_name TEXT UNIQUE, state TEXT)",
    // Numbers are never given twice, not even those of things that are gone.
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
    " plain_name TEXT UNIQUE, text TEXT, join_type INTEGER, symbol INTEGER, background INTEGER, frame "
    "INTEGER,"
    " made INTEGER)",
    "CREATE TABLE IF NOT EXISTS clan_member (number INTEGER PRIMARY KEY AUTOINCREMENT,"
    " account INTEGER UNIQUE REFERENCES account, clan INTEGER REFERENCES clan ON DELETE CASCADE,"
    " grade INTEGER, since INTEGER, seen INTEGER)",
    "CREATE TABLE IF NOT EXISTS friend (account INTEGER REFERENCES account, other INTEGER REFERENCES account,"
    " state INTEGER, PRIMARY KEY (account, other))",
    "CREATE INDEX IF NOT EXISTS friend_of ON friend (other)",
    "PRAGMA user_version = 1",
};

// What people take a name for: see LookalikeKey().
constexpr std::string_view kLooks[] = {
    "ALTER TABLE account ADD COLUMN look"
    " AS (lower(replace(replace(replace(name, 'I', 'l'), '1', 'l'), '0', 'o')))",
    "CREATE INDEX account_look ON account (look)",
    "PRAGMA user_version = 2",
};

// Whoever had another name is still found by it, for a while.
constexpr std::string_view kFormerNames[] = {
    "CREATE TABLE former_name (plain_name TEXT PRIMARY KEY, look TEXT, account INTEGER REFERENCES account,"
    " until INTEGER)",
    "CREATE INDEX former_look ON former_name (look)",
    "PRAGMA user_version = 3",
};

// Who belongs to a clan is found without asking everybody.
constexpr std::string_view kMembers[] = {
    "CREATE INDEX clan_member_of ON clan_member (clan)",
    "PRAGMA user_version = 4",
};

// Devices could be named by what is no text, and nobody could read the account any more. They are known again
// once somebody signs in on them.
constexpr std::string_view kDevices[] = {
    "UPDATE account SET state = json_remove(state, '$.devices') WHERE json_valid(state)",
    "PRAGMA user_version = 5",
};

// Pieces had left an empty place where they became a whole. Their numbers begin with 122.
constexpr std::string_view kPieces[] = {
    "DELETE FROM item WHERE count = 0 AND item / 10000000 = 122",
    "PRAGMA user_version = 6",
};

// What a member had done before he came was his clan's, too. Nobody knows how much that was.
constexpr std::string_view kOwnMatches[] = {
    "ALTER TABLE clan_member ADD COLUMN won INTEGER DEFAULT 0",
    "ALTER TABLE clan_member ADD COLUMN lost INTEGER DEFAULT 0",
    "UPDATE clan_member SET won = COALESCE(json_extract(state, '$.baseLog[1]'), 0),"
    " lost = COALESCE(json_extract(state, '$.baseLog[2]'), 0)"
    " FROM account WHERE account.id = clan_member.account AND json_valid(state) AND grade >= 0",
    "PRAGMA user_version = 7",
};

// A step that players have taken stays as it is: changes come as a new one behind it, with its own number at
// the end.
constexpr Step kSteps[] = {kFirst, kLooks, kFormerNames, kMembers, kDevices, kPieces, kOwnMatches};
constexpr auto kNewest = static_cast<std::int64_t>(std::size(kSteps));

std::int64_t NumberFrom(Database& database, std::string_view sql) {
    std::int64_t number = 0;
    database.Run(sql, {}, [&](const Database::Row& row) { number = row.Number(0); });
    return number;
}

}  // namespace

void MigrateDatabase(Database& database, const std::filesystem::path& file) {
    const std::int64_t version = NumberFrom(database, "PRAGMA user_version");
    if (version > kNewest)
        throw NewerData(file.string() + " comes from a newer version of the game (" +
                        std::to_string(version) + ", this one knows " + std::to_string(kNewest) +
                        "). Start that one, or choose another data folder.");
    if (version == kNewest) return;

    const std::filesystem::path copy = file.string() + ".old";
    const bool isNew = NumberFrom(database, "SELECT COUNT(*) FROM sqlite_schema") == 0;
    if (!isNew) {
        std::filesystem::remove(copy);
        database.Run("VACUUM INTO ?", {std::string_view(copy.native())});
        std::filesystem::permissions(
            copy, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    }
    database.Transaction([&] {
        database.Run("DROP VIEW IF EXISTS shown_clan");  // it was kept until version 3
        for (const Step& step : std::span(kSteps).subspan(static_cast<std::size_t>(version)))
            for (const std::string_view change : step) database.Run(change);
        if (NumberFrom(database, "SELECT COUNT(*) FROM pragma_foreign_key_check") > 0)
            throw std::runtime_error(file.string() + " can't be brought to this version of the game");
    });
    std::filesystem::remove(copy);
}

}  // namespace host
