// Databases of earlier versions of the game are migrated, and their players keep everything.
#include "host/migrations.h"

#include <sqlite3.h>

#include "engine/core/date.h"
#include "engine/core/files.h"
#include "host/accounts.h"
#include "tests/host/test_host.h"

namespace fs = std::filesystem;
using engine::Date;

namespace {

// Counts the members of a struct: as many values can initialise it. Anything can be converted into each of
// them.
struct Anything {
    template <class T>
    operator T() const;
};
template <class T, class... Some>
constexpr std::size_t CountMembers() {
    if constexpr (requires { T{Some()..., Anything()}; })
        return CountMembers<T, Some..., Anything>();
    else
        return sizeof...(Some);
}

// accounts_N.sql is a dump of a database of version N: `sqlite3 accounts.db .dump`, and its user_version.
struct DatabaseMigrations : TestHost {
    const fs::path file = folder / "data/accounts.db";

    DatabaseMigrations() {
        Date::SetFixedTime(Date::FromParts(2026, 3, 4, 13));
        host.reset();
    }
    ~DatabaseMigrations() override { Date::SetFixedTime({}); }
    void LoadDump(const std::string& name) {
        fs::remove_all(folder / "data");
        fs::create_directories(folder / "data");
        Run(engine::ReadFile("tests/host/" + name).value());
    }
    // Reads and writes all accounts with today's code. Returns the JSON paths that get lost by that, and
    // those that are added.
    std::pair<std::string, std::string> Differences() {
        host::Database database(file);
        std::vector<std::string> states;
        database.Run("SELECT state FROM account", {},
                     [&](const auto& row) { states.push_back(row.Text(0)); });
        std::string lost, added;
        const auto compare = [&](const std::string& first, const std::string& second, std::string& missing) {
            database.Run(
                "SELECT one.fullkey FROM json_tree(?) AS one LEFT JOIN json_tree(?) AS other USING (fullkey)"
                " WHERE other.type IS NOT one.type OR other.atom IS NOT one.atom",
                {first, second}, [&](const auto& row) { missing += row.Text(0) + " "; });
        };
        for (const std::string& state : states) {
            const std::string written = engine::ToJson(engine::FromJson<host::Account>(state));
            compare(state, written, lost), compare(written, state, added);
        }
        return {lost, added};
    }
    // Runs SQL statements, and returns the last number that they have selected.
    int Run(const std::string& sql) {
        sqlite3* database = nullptr;
        int number = -1;
        const auto read = [](void* result, int, char** values, char**) {
            *static_cast<int*>(result) = values[0] ? std::atoi(values[0]) : 0;
            return 0;
        };
        EXPECT_EQ(sqlite3_open(file.c_str(), &database), SQLITE_OK);
        EXPECT_EQ(sqlite3_exec(database, sql.c_str(), read, &number, nullptr), SQLITE_OK);
        sqlite3_close(database);
        return number;
    }
};

TEST_F(DatabaseMigrations, PlayersKeepEverythingAfterAMigration) {
    for (const char* earlier : {"accounts_0.sql", "accounts_6.sql"}) {
        SCOPED_TRACE(earlier);
        LoadDump(earlier);
        Start();
        host.reset();
        EXPECT_EQ(Differences().first, "") << "a renamed field has no migration in host/migrations.cpp";
        Start();
        GameClient anna(port, "Anna"), bruno(port, "Bruno");
        EXPECT_NE(anna.lobbyEntryAnswer.find("\"GD\":[0,5149,100,0,0,3,"), std::string::npos)
            << anna.lobbyEntryAnswer;
        EXPECT_NE(anna.lobbyEntryAnswer.find(R"("OD":{"GQ":2,"BM":1,)"), std::string::npos);
        EXPECT_NE(anna.lobbyEntryAnswer.find(R"("UID":[3,4,5,6,21,0,0,0,0])"), std::string::npos)
            << "her equipment is lost";
        EXPECT_NE(anna.lobbyEntryAnswer.find(R"({"UID":22,"ID":1110000005,)"), std::string::npos)
            << "the rifle that she has bought is lost";
        EXPECT_EQ(anna.lobbyEntryAnswer.find("1220000001"), std::string::npos)
            << "an empty stack of pieces is left";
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
        EXPECT_FALSE(fs::exists(file.string() + ".old")) << "the copy of the old database is still there";
    }
}

TEST_F(DatabaseMigrations, AllMembersOfAnAccountAreStored) {
    using namespace QivServerCommon;
    const auto hasAllFields = []<class T>(const T&, std::size_t keptElsewhere = 0) {
        EXPECT_EQ(T::Fields().fields.size() + keptElsewhere, CountMembers<T>())
            << T::Fields().name << " has a member that FIELDS doesn't list, so that it is never stored";
    };
    hasAllFields(host::Account(), 3);  // id, key and name
    hasAllFields(host::AttendanceProgress()), hasAllFields(BaseProtocol::OptionData()),
        hasAllFields(BaseProtocol::MissionData());
    hasAllFields(LobbyProtocol::RandomboxStackInfo()), hasAllFields(LobbyProtocol::PackageInfo());
    hasAllFields(LobbyProtocol::PurchasedPackageInfo());
    LoadDump("accounts_6.sql");
    EXPECT_EQ(Differences().second, "")
        << "a new field isn't in accounts_6.sql, which has to show when it is renamed later";
}

TEST_F(DatabaseMigrations, AFailedMigrationChangesNothing) {
    LoadDump("accounts_0.sql");
    Run("INSERT INTO item (account) VALUES (77)");  // an item without an owner
    EXPECT_THROW(Start(), std::exception);
    EXPECT_TRUE(fs::exists(file.string() + ".old"));
    EXPECT_EQ(Run("PRAGMA user_version"), 0);

    Run("PRAGMA user_version = 1000");
    EXPECT_THROW(Start(), host::NewerData);
}

TEST_F(DatabaseMigrations, AnUnreadableAccountDoesNotHideOthers) {
    LoadDump("accounts_0.sql");
    Start();
    host.reset();
    Run("UPDATE account SET state = '{' WHERE name = 'Bruno'");
    Start();
    GameClient anna(port, "Anna");
    RawClient friends(port, "BuddyHub"), clan(port, "ClanHub");
    for (RawClient* hub : {&friends, &clan}) hub->Call("ANS_LOGIN", anna.RequestJson("\"NN\":\"Anna\""));
    const std::string list = friends.Call("ANS_BUDDY_LIST", anna.RequestJson());
    EXPECT_EQ(FindJsonValue(list, "RS") + FindJsonValue(list, "NN"), "0Clara") << list;
    EXPECT_EQ(clan.Call("ANS_CLAN_MEMBER_LIST", anna.RequestJson(R"("T":0,"LI":0)")), R"({"RS":0,"ml":[]})");
    EXPECT_NE(TakeLog().at(0).find("Bruno"), std::string::npos);
}

TEST_F(DatabaseMigrations, RemovedItemsAreReplacedOrKept) {
    Start();
    EXPECT_EQ(FindJsonValue(LobbyClient(port, "Anna").CallLobby("ANS_BUY_ITEM", "\"ID\":5"), "ID"),
              "1110000012");
    const auto tablesWithoutGrenade = [](std::string tables, const std::string& addedTable) {
        tables.replace(tables.find("{\"ID\":1110000012,"), 17, "{\"ID\":1110000099,");
        return tables.insert(1, addedTable);
    };
    std::ofstream(folder / "packed/host.json") << tablesWithoutGrenade(TablesJson(), "");
    Start();
    EXPECT_EQ(LobbyClient(port, "Anna").lobbyEntryAnswer.find("1110000012"), std::string::npos)
        << "her client got an item that it doesn't know";
    std::ofstream(folder / "packed/host.json")
        << tablesWithoutGrenade(TablesJson(), R"("FormerItems":[{"ID":1110000012,"Now":1110000010}],)");
    Start();
    EXPECT_NE(LobbyClient(port, "Anna").lobbyEntryAnswer.find(R"("ID":1110000010)"), std::string::npos);
}

}  // namespace
