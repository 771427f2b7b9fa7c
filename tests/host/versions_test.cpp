// Players come back with every later version of the game.
#include <sqlite3.h>

#include "engine/core/date.h"
#include "engine/core/files.h"
#include "host/accounts.h"
#include "host/migrations.h"
#include "tests/host/test_host.h"

namespace fs = std::filesystem;
using engine::Date;

namespace {

// How many members something has: from as many values it can be made.
struct Anything {
    // A declaration is enough, because CountMembers uses the conversion only inside a requires
    // expression, which is never run.
    template <class T>
    operator T() const;
};
// Adds one Anything after another until T can no longer be made from them. A struct with two
// members accepts one value and two values but not three, so the call that has two types in Some
// answers 2. T has to be an aggregate, because with a constructor this would count parameters
// instead.
template <class T, class... Some>
constexpr std::size_t CountMembers() {
    if constexpr (requires { T{Some()..., Anything()}; })
        return CountMembers<T, Some..., Anything>();
    else
        return sizeof...(Some);
}

// accounts_N.sql is what version N of the database left: `sqlite3 accounts.db .dump`, and its user_version.
struct DatabaseMigrations : TestHost {
    const fs::path file = folder / "data/accounts.db";

    // What depends on the clock has to come out the same in each run. The host has to be gone
    // before Fill deletes the folder with its database.
    DatabaseMigrations() {
        Date::SetFixedTime(Date::FromParts(2026, 3, 4, 13));
        host.reset();
    }
    // The fixed time is static, so it would outlast this test and reach the next ones.
    ~DatabaseMigrations() override { Date::SetFixedTime({}); }
    // Deletes the whole folder, so that no accounts and no .old file of an earlier round are left.
    // No host may be running meanwhile.
    void Fill(const std::string& name) {
        fs::remove_all(folder / "data");
        // SQLite creates a missing database file when it opens it, but not a missing folder.
        fs::create_directories(folder / "data");
        Run(engine::ReadFile("tests/host/" + name).value());
    }
    // What today's records lose of the accounts; and what they write that these didn't have.
    std::pair<std::string, std::string> Differences() {
        host::Database database(file);
        std::vector<std::string> states;
        database.Run("SELECT state FROM account", {},
                     [&](const auto& row) { states.push_back(row.Text(0)); });
        std::string lost, added;
        // json_tree gives a row for each value, with its path. For {"a":1,"b":2} against {"a":1},
        // the path $.b finds no partner, its other.type is NULL, and "$.b " is added. IS NOT is
        // needed because a comparison with NULL by <> would drop that row. Objects and arrays have
        // no atom, so they differ only by type, and their contents are compared in rows of their
        // own.
        const auto compare = [&](const std::string& one, const std::string& other, std::string& missing) {
            database.Run(
                "SELECT one.fullkey FROM json_tree(?) AS one LEFT JOIN json_tree(?) AS other USING (fullkey)"
                " WHERE other.type IS NOT one.type OR other.atom IS NOT one.atom",
                {one, other}, [&](const auto& row) { missing += row.Text(0) + " "; });
        };
        for (const std::string& state : states) {
            // Names that Account doesn't know disappear on this way through the record, and names
            // that the state lacks turn up.
            const std::string written = engine::ToJson(engine::FromJson<host::Account>(state));
            compare(state, written, lost), compare(written, state, added);
        }
        return {lost, added};
    }
    // Answers the last number that comes of it.
    int Run(const std::string& sql) {
        sqlite3* database = nullptr;
        // Stays -1 if the SQL gives no row.
        int number = -1;
        // SQLite takes a plain function pointer, so the lambda can't capture number and gets its
        // address as an argument. It runs once for each row, so the last row wins, and NULL counts
        // as 0.
        const auto read = [](void* to, int, char** values, char**) {
            *static_cast<int*>(to) = values[0] ? std::atoi(values[0]) : 0;
            // Any other answer would make sqlite3_exec stop with an error.
            return 0;
        };
        EXPECT_EQ(sqlite3_open(file.c_str(), &database), SQLITE_OK);
        EXPECT_EQ(sqlite3_exec(database, sql.c_str(), read, &number, nullptr), SQLITE_OK);
        sqlite3_close(database);
        return number;
    }
};

TEST_F(DatabaseMigrations, APlayerOfEachFindsAllThatIsHis) {
    for (const char* earlier : {"accounts_0.sql", "accounts_6.sql"}) {
        SCOPED_TRACE(earlier);
        Fill(earlier);
        Start();
        // The first start has brought the database up to date. Now the stored states are compared
        // without a host, and the next start has to serve them as they are.
        host.reset();
        EXPECT_EQ(Differences().first, "") << "what has a new name needs a step in host/migrations.cpp";
        Start();
        GameClient anna(port, "Anna"), bruno(port, "Bruno");
        EXPECT_NE(anna.lobbyEntryAnswer.find("\"GD\":[0,5149,100,0,0,3,"), std::string::npos)
            << anna.lobbyEntryAnswer;
        EXPECT_NE(anna.lobbyEntryAnswer.find(R"("OD":{"GQ":2,"BM":1,)"), std::string::npos);
        EXPECT_NE(anna.lobbyEntryAnswer.find(R"("UID":[3,4,5,6,21,0,0,0,0])"), std::string::npos)
            << "what she wears";
        EXPECT_NE(anna.lobbyEntryAnswer.find(R"({"UID":22,"ID":1110000005,)"), std::string::npos)
            << "what she bought";
        EXPECT_EQ(anna.lobbyEntryAnswer.find("1220000001"), std::string::npos) << "no piece is left";
        EXPECT_EQ(FindJsonValue(anna.lobbyEntryAnswer, "CU"), "c1");
        EXPECT_NE(anna.CallLobby("ANS_NOTEBOX_LIST", R"("LUID":0)").find("See you tomorrow"),
                  std::string::npos);
        RawClient friends(port, "BuddyHub"), auth(port, "AuthHub");
        friends.Call("ANS_LOGIN", anna.RequestJson("\"NN\":\"Anna\""));
        EXPECT_NE(friends.Call("ANS_BUDDY_LIST", anna.RequestJson()).find(R"("NN":"Bruno","BS":1)"),
                  std::string::npos);
        EXPECT_EQ(
            FindJsonValue(auth.Call("ANS_XJ_AUTH", R"({"Email":"clara@b.example","PW":"secret"})"), "XjCode"),
            "0");
        // After a failed start this file is there, as WhatCannotBeDoneChangesNothing checks.
        EXPECT_FALSE(fs::exists(file.string() + ".old")) << "it has worked";
    }
}

TEST_F(DatabaseMigrations, NoMemberIsForgotten) {
    using namespace QivServerCommon;
    // The argument only tells the lambda its T. A new member raises CountMembers by one at once,
    // but the number of fields only when FIELDS names it, so the two sides differ until then.
    const auto isWhole = []<class T>(const T&, std::size_t keptElsewhere = 0) {
        EXPECT_EQ(T::Fields().fields.size() + keptElsewhere, CountMembers<T>())
            << T::Fields().name << " has one that FIELDS doesn't name, so that it is never written";
    };
    isWhole(host::Account(), 3);  // id, key and name
    isWhole(host::Attended()), isWhole(BaseProtocol::OptionData()), isWhole(BaseProtocol::MissionData());
    isWhole(LobbyProtocol::RandomboxStackInfo()), isWhole(LobbyProtocol::PackageInfo());
    isWhole(LobbyProtocol::PurchasedPackageInfo());
    // There is no Start here, so the states are compared just as the dump holds them.
    Fill("accounts_6.sql");
    EXPECT_EQ(Differences().second, "") << "add the new one to accounts_6.sql: later it may get a new name";
}

TEST_F(DatabaseMigrations, WhatCannotBeDoneChangesNothing) {
    Fill("accounts_0.sql");
    Run("INSERT INTO item (account) VALUES (77)");  // nobody's
    EXPECT_THROW(Start(), std::exception);
    EXPECT_TRUE(fs::exists(file.string() + ".old"));
    // The version is still that of the dump, so the next start would try all steps again.
    EXPECT_EQ(Run("PRAGMA user_version"), 0);

    Run("PRAGMA user_version = 1000");
    EXPECT_THROW(Start(), host::NewerData);
}

TEST_F(DatabaseMigrations, WhoCannotBeReadHidesNobodyElse) {
    Fill("accounts_0.sql");
    Start();
    host.reset();
    // The name has a column of its own, so the row is still found while its state is no longer
    // JSON.
    Run("UPDATE account SET state = '{' WHERE name = 'Bruno'");
    Start();
    GameClient anna(port, "Anna");
    RawClient friends(port, "BuddyHub"), clan(port, "ClanHub");
    for (RawClient* each : {&friends, &clan}) each->Call("ANS_LOGIN", anna.RequestJson("\"NN\":\"Anna\""));
    const std::string list = friends.Call("ANS_BUDDY_LIST", anna.RequestJson());
    // Bruno is left out of the list, and Clara is still found in it.
    EXPECT_EQ(FindJsonValue(list, "RS") + FindJsonValue(list, "NN"), "0Clara") << list;
    EXPECT_EQ(clan.Call("ANS_CLAN_MEMBER_LIST", anna.RequestJson(R"("T":0,"LI":0)")), R"({"RS":0,"ml":[]})");
    EXPECT_NE(TakeLog().at(0).find("Bruno"), std::string::npos);
}

TEST_F(DatabaseMigrations, WhatIsNoLongerMadeIsReplacedOrKept) {
    Start();
    EXPECT_EQ(FindJsonValue(LobbyClient(port, "Anna").CallLobby("ANS_BUY_ITEM", "\"ID\":5"), "ID"),
              "1110000012");
    // Gives the item another ID, so that the bought one is unknown. The 17 characters are the
    // brace, "ID", the colon, ten digits and the comma. If the item isn't in the tables, replace
    // throws and the test fails. The text in more goes behind the first brace and has to bring its
    // own comma.
    const auto without = [](std::string facts, const std::string& more) {
        facts.replace(facts.find("{\"ID\":1110000012,"), 17, "{\"ID\":1110000099,");
        return facts.insert(1, more);
    };
    std::ofstream(folder / "packed/host.json") << without(TablesJson(), "");
    Start();
    EXPECT_EQ(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1110000012"), std::string::npos)
        << "her client doesn't know it";
    // The same purchase now comes back under another ID, which shows that the start before had
    // hidden it but not deleted it.
    std::ofstream(folder / "packed/host.json")
        << without(TablesJson(), R"("FormerItems":[{"ID":1110000012,"Now":1110000010}],)");
    Start();
    EXPECT_NE(LobbyClient(port, "Anna").lobbyEntryAnswer.find(R"("ID":1110000010)"), std::string::npos);
}

}  // namespace
