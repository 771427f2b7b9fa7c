// Clans from their founding to their end.
#include "host/accounts.h"
#include "host/clans.h"
#include "tests/host/test_host.h"

namespace {

using Clans = TestHost;

struct ClanGuest : LobbyClient {
    ClanGuest(int port, const std::string& name) : LobbyClient(port, name), clan(port, "ClanHub") {
        EXPECT_EQ(Clan("ANS_LOGIN", "\"NN\":\"" + name + "\""), R"({"RS":0})");
    }
    std::string Clan(const std::string& method, const std::string& fields = "") {
        return clan.Call(method, RequestJson(fields));
    }
    std::string Code(const std::string& method, const std::string& fields = "") {
        return TestHost::FindJsonValue(Clan(method, fields), "RS");
    }
    RawClient clan;
};

TEST_F(Clans, AreFoundedJoinedLedAndClosed) {
    ClanGuest anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    const std::string text = R"("DSC":"All are welcome here","JT":1,"MI":{"M":1,"BG":2,"F":3})";
    EXPECT_EQ(FindJsonValue(anna.Clan("ANS_CLAN_INFO", R"("CU":"")"), "S"), "100");
    EXPECT_EQ(anna.Code("ANS_CLAN_CREATE", R"("CN":"A b",)" + text), "2009");
    EXPECT_EQ(anna.Clan("ANS_CLAN_CREATE", R"("CN":"Yard",)" + text), R"({"RS":0,"CU":"c1"})");
    EXPECT_EQ(bruno.Code("ANS_CLAN_CREATE", R"("CN":"yard",)" + text), "2702");
    EXPECT_EQ(FindJsonValue(bruno.Clan("ANS_CLAN_SEARCH", R"("ST":1,"SS":"anna")"), "CN"), "Yard");
    EXPECT_EQ(bruno.Code("ANS_CLAN_SEARCH", R"("ST":0,"SS":"Nobody")"), "304");

    // Who wants in waits; nobody but the leaders can see and answer him.
    for (ClanGuest* each : {&bruno, &clara})
        EXPECT_EQ(each->Clan("ANS_CLAN_JOIN", R"("CU":"c1")"), R"({"RS":0,"JT":1})");
    EXPECT_EQ(FindJsonValue(bruno.Clan("ANS_CLAN_INFO", R"("CU":"")"), "S"), "0");
    EXPECT_EQ(bruno.Code("ANS_CLAN_MEMBER_LIST", R"("T":0,"LI":0)"), "302");
    EXPECT_NE(anna.Clan("ANS_CLAN_MEMBER_LIST", R"("T":0,"LI":0)").find(R"("UKey":"p2","NN":"Bruno")"),
              std::string::npos);
    for (const char* who : {"p2", "p3"})
        EXPECT_EQ(anna.Code("ANS_CLAN_JOIN_ACCEPT", "\"MU\":\"" + std::string(who) + "\",\"T\":1"), "0");
    EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":1)"), "SN"), "Yard")
        << "he is told";
    EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_USER_PROFILE"), "CN"), "Yard");
    EXPECT_EQ(bruno.Code("ANS_CLAN_LEAVE", R"("MU":"p3")"), "301") << "it isn't for him to send her away";
    EXPECT_EQ(anna.Code("ANS_BREAK_CLAN"), "300");
    EXPECT_EQ(anna.Code("ANS_CLAN_LEAVE", "\"MU\":\"" + anna.userKey + "\""), "308");

    EXPECT_EQ(anna.Code("ANS_CLAN_CHANGE_MEMBER_GRADE", R"("MU":"p2","MG":250)"), "0");
    EXPECT_EQ(bruno.lobby->ReadPush() + bruno.lobby->ReadPush(), "SYNC_NEW_MAIL {}SYNC_NEW_MAIL {}")
        << "he leads";
    EXPECT_EQ(anna.Code("ANS_CLAN_CHANGE_MEMBER_GRADE", R"("MU":"p2","MG":0)"), "301");
    EXPECT_EQ(bruno.Code("ANS_CLAN_LEAVE", R"("MU":"p3")"), "0");
    EXPECT_EQ(FindJsonValue(clara.Clan("ANS_CLAN_INFO", R"("CU":"c1")"), "S"), "100");

    EXPECT_EQ(anna.Code("ANS_CLAN_JOIN_CANCEL"), "2700") << "she is in";
    EXPECT_EQ(clara.Code("ANS_CLAN_JOIN", R"("CU":"c1")"), "0");
    EXPECT_EQ(anna.Code("ANS_CLAN_JOIN_ACCEPT", R"("MU":"p3","T":1)"), "301") << "she leads no longer";
    EXPECT_EQ(bruno.Code("ANS_CLAN_JOIN_ACCEPT", R"("MU":"p3","T":0)"), "0");
    EXPECT_EQ(clara.Code("ANS_CLAN_JOIN_CANCEL"), "0") << "there is nothing left to cancel";
    Start();
    ClanGuest again(port, "Anna"), leader(port, "Bruno"), asking(port, "Clara");
    EXPECT_EQ(FindJsonValue(again.lobbyEntryAnswer, "CU"), "c1");

    EXPECT_EQ(asking.Code("ANS_CLAN_JOIN", R"("CU":"c1")"), "0");
    EXPECT_EQ(again.Code("ANS_CLAN_LEAVE", "\"MU\":\"" + again.userKey + "\""), "0");
    EXPECT_EQ(leader.Code("ANS_BREAK_CLAN"), "0");
    EXPECT_EQ(FindJsonValue(asking.Clan("ANS_CLAN_INFO", R"("CU":"c1")"), "S"), "100");
}

TEST_F(Clans, RankByWhatTheirMembersHaveDone) {
    const host::GameTables facts(TablesJson());
    host::Accounts accounts(folder / "own", facts, [](const std::string&) {});
    host::Clans clans(accounts.GetDatabase());
    std::vector<std::int64_t> players, founded;
    for (const char* name : {"Wolves", "Foxes", "Bears"}) {
        players.push_back(accounts.CreateForDevice(name)->id);
        QivServerCommon::ClanProtocol::REQ_CLAN_CREATE wish;
        wish.CN = name;
        founded.push_back(clans.Create(wish, 0));
        clans.Add(players.back(), founded.back(), host::kLeader, 0);
    }
    host::Account joao = *accounts.FindById(players[1]);
    EXPECT_TRUE(accounts.SetName(joao, "João"));
    EXPECT_EQ(clans.FindByLeader("JOÃO").value_or(host::Clans::Info()).CN, "Foxes");

    const auto win = [&](int player, int matches) {
        host::Account account = *accounts.FindById(players[player]);
        account.baseLog[1] += matches;
        accounts.Save(account);
    };
    const auto ranks = [&] {
        std::vector<int> all;
        for (const std::int64_t clan : founded) all.push_back(clans.FindById(clan)->CR);
        return all;
    };
    win(0, 1);
    EXPECT_EQ(ranks(), (std::vector{1, 2, 2}));
    win(1, 2);
    EXPECT_EQ(ranks(), (std::vector{2, 1, 3}));
    clans.Remove(players[0]);
    clans.Add(players[0], founded[2], host::kMember, 0);
    clans.Delete(founded[0]);
    founded.erase(founded.begin());
    EXPECT_EQ(clans.FindById(founded[1])->CCR.CC, 0) << "he has won nothing for it yet";
    win(0, 3);
    EXPECT_EQ(ranks(), (std::vector{2, 1})) << "what he has won counts for the clan that he is in";
    EXPECT_EQ(clans.MembershipOf(players[0])->matches, 3);
}

TEST_F(Clans, TheirNamesDeceiveNobody) {
    ClanGuest anna(port, "Anna"), bruno(port, "Bruno");
    const std::string text = R"(","DSC":"All are welcome here","JT":1,"MI":{"M":1,"BG":2,"F":3})";
    EXPECT_EQ(anna.Code("ANS_CLAN_CREATE", R"("CN":"Wolves)" + text), "0");
    EXPECT_EQ(bruno.Code("ANS_CLAN_CREATE", R"("CN":"WoIves)" + text), "2702");
    EXPECT_EQ(bruno.Code("ANS_CLAN_CREATE", R"("CN":"Adm1ns)" + text), "2009");
}

}  // namespace
