// Players come back with every later version of the game.
#include "host/versions.h"

#include <sqlite3.h>

#include "engine/core/date.h"
#include "engine/core/files.h"
#include "tests/host/small_host.h"

namespace fs = std::filesystem;
using engine::Date;

namespace {

// accounts_N.sql is what version N of the database left: `sqlite3 accounts.db .dump`.
struct Versions : SmallHost {
    const fs::path file = folder / "data/accounts.db";

    Versions() {
        Date::Set(Date::Of(2026, 3, 4, 13));
        host.reset();
    }
    ~Versions() override { Date::Set({}); }
    void Fill(const std::string& name) {
        fs::remove_all(folder / "data");
        fs::create_directories(folder / "data");
        Run(engine::ReadFile("tests/host/" + name).value());
    }
    // Answers the last number that comes of it.
    int Run(const std::string& sql) {
        sqlite3* database = nullptr;
        int number = -1;
        const auto read = [](void* to, int, char** values, char**) {
            *static_cast<int*>(to) = values[0] ? std::atoi(values[0]) : 0;
            return 0;
        };
        EXPECT_EQ(sqlite3_open(file.c_str(), &database), SQLITE_OK);
        EXPECT_EQ(sqlite3_exec(database, sql.c_str(), read, &number, nullptr), SQLITE_OK);
        sqlite3_close(database);
        return number;
    }
};

TEST_F(Versions, APlayerOfEachFindsAllThatIsHis) {
    for (const char* earlier : {"accounts_0.sql"}) {
        SCOPED_TRACE(earlier);
        Fill(earlier);
        Run("UPDATE account SET state = json_set(state, '$.devices', json_array(CAST(x'ff' AS TEXT)))");
        Run("INSERT INTO item (account, item, count) VALUES (1, 1220000001, 0)");
        Start();
        Visitor anna(port, "Anna"), bruno(port, "Bruno");
        EXPECT_NE(anna.entry.find("\"GD\":[0,5149,100,0,0,3,"), std::string::npos) << anna.entry;
        EXPECT_NE(anna.entry.find(R"("OD":{"GQ":2,"BM":1,)"), std::string::npos);
        EXPECT_NE(anna.entry.find(R"("UID":[3,4,5,6,21,0,0,0,0])"), std::string::npos) << "what she wears";
        EXPECT_NE(anna.entry.find(R"({"UID":22,"ID":1110000005,)"), std::string::npos) << "what she bought";
        EXPECT_EQ(anna.entry.find("1220000001"), std::string::npos) << "no piece is left";
        EXPECT_EQ(Field(anna.entry, "CU"), "c1");
        EXPECT_NE(anna.Lobby("ANS_NOTEBOX_LIST", R"("LUID":0)").find("See you tomorrow"), std::string::npos);
        RawClient friends(port, "BuddyHub"), auth(port, "AuthHub");
        friends.Ask("ANS_LOGIN", anna.Said("\"NN\":\"Anna\""));
        EXPECT_NE(friends.Ask("ANS_BUDDY_LIST", anna.Said()).find(R"("NN":"Bruno","BS":1)"),
                  std::string::npos);
        EXPECT_EQ(Field(auth.Ask("ANS_XJ_AUTH", R"({"Email":"clara@b.example","PW":"secret"})"), "XjCode"),
                  "0");
        EXPECT_FALSE(fs::exists(file.string() + ".old")) << "it has worked";
    }
}

TEST_F(Versions, WhatCannotBeDoneChangesNothing) {
    Fill("accounts_0.sql");
    Run("INSERT INTO item (account) VALUES (77)");  // nobody's
    EXPECT_THROW(Start(), std::exception);
    EXPECT_TRUE(fs::exists(file.string() + ".old"));
    EXPECT_EQ(Run("PRAGMA user_version"), 0);

    Run("PRAGMA user_version = 1000");
    EXPECT_THROW(Start(), host::NewerData);
}

TEST_F(Versions, WhoCannotBeReadHidesNobodyElse) {
    Fill("accounts_0.sql");
    Start();
    host.reset();
    Run("UPDATE account SET state = '{' WHERE name = 'Bruno'");
    Start();
    Visitor anna(port, "Anna");
    RawClient friends(port, "BuddyHub"), clan(port, "ClanHub");
    for (RawClient* each : {&friends, &clan}) each->Ask("ANS_LOGIN", anna.Said("\"NN\":\"Anna\""));
    const std::string list = friends.Ask("ANS_BUDDY_LIST", anna.Said());
    EXPECT_EQ(Field(list, "RS") + Field(list, "NN"), "0Clara") << list;
    EXPECT_EQ(clan.Ask("ANS_CLAN_MEMBER_LIST", anna.Said(R"("T":0,"LI":0)")), R"({"RS":0,"ml":[]})");
    EXPECT_NE(TakeLog().at(0).find("Bruno"), std::string::npos);
}

TEST_F(Versions, WhatIsNoLongerMadeIsReplacedOrKept) {
    Start();
    EXPECT_EQ(Field(Guest(port, "Anna").Lobby("ANS_BUY_ITEM", "\"ID\":5"), "ID"), "1110000012");
    const auto without = [](std::string facts, const std::string& more) {
        facts.replace(facts.find("{\"ID\":1110000012,"), 17, "{\"ID\":1110000099,");
        return facts.insert(1, more);
    };
    std::ofstream(folder / "packed/host.json") << without(Facts(), "");
    Start();
    EXPECT_EQ(Guest(port, "Anna").entry.find("1110000012"), std::string::npos)
        << "her client doesn't know it";
    std::ofstream(folder / "packed/host.json")
        << without(Facts(), R"("FormerItems":[{"ID":1110000012,"Now":1110000010}],)");
    Start();
    EXPECT_NE(Guest(port, "Anna").entry.find(R"("ID":1110000010)"), std::string::npos);
}

}  // namespace
