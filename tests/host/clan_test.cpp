// Clans: founding, joining, leading and disbanding them, and their ranking.
#include "host/accounts.h"
#include "host/clans.h"
#include "tests/host/test_host.h"

namespace {

using HostClans = TestHost;

// A player who is in the lobby and connected to the hub for clans.
struct ClanClient : LobbyClient {
    // Logs in to the ClanHub while the client is being built, so a test can send clan requests at
    // once. The base is already in the lobby by then.
    ClanClient(int port, const std::string& name) : LobbyClient(port, name), clan(port, "ClanHub") {
        EXPECT_EQ(CallClan("ANS_LOGIN", "\"NN\":\"" + name + "\""), R"({"RS":0})");
    }
    std::string CallClan(const std::string& method, const std::string& fields = "") {
        return clan.Call(method, RequestJson(fields));
    }
    // Returns only the result code of the answer.
    std::string Code(const std::string& method, const std::string& fields = "") {
        return TestHost::FindJsonValue(CallClan(method, fields), "RS");
    }
    RawClient clan;
};

TEST_F(HostClans, AreFoundedJoinedLedAndDisbanded) {
    ClanClient anna(port, "Anna"), bruno(port, "Bruno"), clara(port, "Clara");
    // Fields without a comma at either end, so each request puts its CN and a comma before them.
    // JT 1 makes a clan whose applicants have to be accepted.
    const std::string otherFields = R"("DSC":"All are welcome here","JT":1,"MI":{"M":1,"BG":2,"F":3})";
    EXPECT_EQ(FindJsonValue(anna.CallClan("ANS_CLAN_INFO", R"("CU":"")"), "S"), "100");
    EXPECT_EQ(anna.Code("ANS_CLAN_CREATE", R"("CN":"A b",)" + otherFields), "2009");  // eRtn_NameInvalid
    EXPECT_EQ(anna.CallClan("ANS_CLAN_CREATE", R"("CN":"Yard",)" + otherFields), R"({"RS":0,"CU":"c1"})");
    // "yard" differs from "Yard" only in case and still counts as taken.
    EXPECT_EQ(bruno.Code("ANS_CLAN_CREATE", R"("CN":"yard",)" + otherFields),
              "2702");  // eRtn_Clan_Name_Already_Use
    // With ST 1 the clan is found by the name of its leader, again regardless of case.
    EXPECT_EQ(FindJsonValue(bruno.CallClan("ANS_CLAN_SEARCH", R"("ST":1,"SS":"anna")"), "CN"), "Yard");
    EXPECT_EQ(bruno.Code("ANS_CLAN_SEARCH", R"("ST":0,"SS":"Nobody")"), "304");  // eRtn_DB_Clan_Dont_Exist

    // Applicants wait for the answer of a leader. Only leaders can see and answer them.
    for (ClanClient* applicant : {&bruno, &clara})
        EXPECT_EQ(applicant->CallClan("ANS_CLAN_JOIN", R"("CU":"c1")"), R"({"RS":0,"JT":1})");
    // S tells how a player stands to the clan: 0 while his application waits, and 100 when there
    // is no tie, as for Anna before she founded hers.
    EXPECT_EQ(FindJsonValue(bruno.CallClan("ANS_CLAN_INFO", R"("CU":"")"), "S"), "0");
    EXPECT_EQ(bruno.Code("ANS_CLAN_MEMBER_LIST", R"("T":0,"LI":0)"), "302");  // eRtn_DB_Clan_User_Dont_Exist
    EXPECT_NE(anna.CallClan("ANS_CLAN_MEMBER_LIST", R"("T":0,"LI":0)").find(R"("UKey":"p2","NN":"Bruno")"),
              std::string::npos);
    for (const char* key : {"p2", "p3"})
        EXPECT_EQ(anna.Code("ANS_CLAN_JOIN_ACCEPT", "\"MU\":\"" + std::string(key) + "\",\"T\":1"), "0");
    EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_MAILBOX_LIST", R"("LUID":0,"MT":1)"), "SN"), "Yard")
        << "he got no mail about it";
    EXPECT_EQ(FindJsonValue(bruno.CallLobby("ANS_USER_PROFILE"), "CN"), "Yard");
    // ANS_CLAN_LEAVE serves two purposes: with the player's own key he leaves, with another key he
    // removes that member, which takes a leader.
    EXPECT_EQ(bruno.Code("ANS_CLAN_LEAVE", R"("MU":"p3")"), "301") << "a normal member removed another one";
    // A leader can neither disband the clan while it has other members nor leave it herself. She
    // first has to hand it over, as below.
    EXPECT_EQ(anna.Code("ANS_BREAK_CLAN"), "300");  // eRtn_DB_Clan_Dont_Break
    EXPECT_EQ(anna.Code("ANS_CLAN_LEAVE", "\"MU\":\"" + anna.userKey + "\""),
              "308");  // eRtn_DB_Clan_Dont_Leave

    // Grade 250 makes Bruno the leader and takes the post from Anna in the same step, so her next
    // attempt to change his grade gets 301.
    EXPECT_EQ(anna.Code("ANS_CLAN_CHANGE_MEMBER_GRADE", R"("MU":"p2","MG":250)"), "0");
    // Two pushes are waiting: the first is from his acceptance into the clan, the second from his
    // new post.
    EXPECT_EQ(bruno.lobby->ReadPush() + bruno.lobby->ReadPush(), "SYNC_NEW_MAIL {}SYNC_NEW_MAIL {}")
        << "he got no mail about becoming the leader";
    EXPECT_EQ(anna.Code("ANS_CLAN_CHANGE_MEMBER_GRADE", R"("MU":"p2","MG":0)"),
              "301");  // eRtn_DB_Clan_Dont_Have_Auth
    EXPECT_EQ(bruno.Code("ANS_CLAN_LEAVE", R"("MU":"p3")"), "0");
    EXPECT_EQ(FindJsonValue(clara.CallClan("ANS_CLAN_INFO", R"("CU":"c1")"), "S"), "100");

    EXPECT_EQ(anna.Code("ANS_CLAN_JOIN_CANCEL"), "2700") << "a member cancelled her application";
    EXPECT_EQ(clara.Code("ANS_CLAN_JOIN", R"("CU":"c1")"), "0");
    EXPECT_EQ(anna.Code("ANS_CLAN_JOIN_ACCEPT", R"("MU":"p3","T":1)"), "301")
        << "a former leader accepted an applicant";
    EXPECT_EQ(bruno.Code("ANS_CLAN_JOIN_ACCEPT", R"("MU":"p3","T":0)"), "0");
    // Her application was just refused, so there is nothing left to cancel, yet the answer is 0. A
    // member gets 2700 instead, as Anna did above.
    EXPECT_EQ(clara.Code("ANS_CLAN_JOIN_CANCEL"), "0") << "cancelling without an application is an error";
    Start();
    ClanClient member(port, "Anna"), leader(port, "Bruno"), applicant(port, "Clara");
    EXPECT_EQ(FindJsonValue(member.lobbyEntryAnswer, "CU"), "c1");

    // Clara's application is still open when the clan goes. Bruno can disband it now because Anna
    // has left and an applicant isn't a member. Afterwards S is 100, so the application went with
    // the clan.
    EXPECT_EQ(applicant.Code("ANS_CLAN_JOIN", R"("CU":"c1")"), "0");
    EXPECT_EQ(member.Code("ANS_CLAN_LEAVE", "\"MU\":\"" + member.userKey + "\""), "0");
    EXPECT_EQ(leader.Code("ANS_BREAK_CLAN"), "0");
    EXPECT_EQ(FindJsonValue(applicant.CallClan("ANS_CLAN_INFO", R"("CU":"c1")"), "S"), "100");
}

TEST_F(HostClans, AreRankedByTheVictoriesOfTheirMembers) {
    const host::GameTables tables(TablesJson());
    host::Accounts accounts(folder / "own", tables, [](const std::string&) {});
    // Both objects work on the same database, so victories saved through accounts show up in the
    // ranks that clans returns.
    host::Clans clans(accounts.GetDatabase());
    std::vector<std::int64_t> players, clanIds;
    for (const char* name : {"Wolves", "Foxes", "Bears"}) {
        // players[i] leads clanIds[i], and the tests below rely on these matching indices.
        players.push_back(accounts.CreateForDevice(name)->id);
        QivServerCommon::ClanProtocol::REQ_CLAN_CREATE request;
        request.CN = name;
        clanIds.push_back(clans.Create(request, 0));
        clans.AddMember(players.back(), clanIds.back(), host::kLeader, 0);
    }
    host::Account joao = *accounts.FindById(players[1]);
    EXPECT_TRUE(accounts.TryRename(joao, "João"));
    // The name was saved as "João", so case has to be ignored for "Ã" as well. The value_or keeps
    // a failed search from reading an empty optional.
    EXPECT_EQ(clans.FindByLeader("JOÃO").value_or(host::Clans::Info()).CN, "Foxes");

    // Loads the account anew each time, so that earlier victories are kept and Save sees just the
    // added ones as new.
    const auto win = [&](int player, int matches) {
        host::Account account = *accounts.FindById(players[player]);
        account.statistics[1] += matches;
        accounts.Save(account);
    };
    const auto ranks = [&] {
        std::vector<int> result;
        for (const std::int64_t clan : clanIds) result.push_back(clans.FindById(clan)->CR);
        return result;
    };
    win(0, 1);
    // With victories of 1, 0 and 0 the two equal clans share rank 2. After Bruno-like doubles for
    // Foxes they are 1, 2 and 0, which gives 2, 1 and 3.
    EXPECT_EQ(ranks(), (std::vector{1, 2, 2}));
    win(1, 2);
    EXPECT_EQ(ranks(), (std::vector{2, 1, 3}));
    clans.RemoveMember(players[0]);
    clans.AddMember(players[0], clanIds[2], host::kMember, 0);
    clans.Delete(clanIds[0]);
    // ranks() reads the result of FindById without a check, so the deleted clan has to leave the
    // list. Now index 0 is Foxes and index 1 is Bears.
    clanIds.erase(clanIds.begin());
    EXPECT_EQ(clans.FindById(clanIds[1])->CCR.CC, 0) << "victories from before he joined are counted";
    win(0, 3);
    // Foxes have 2 victories and Bears the 3 new ones. The one he won for Wolves stays out, so his
    // membership below counts 3 and not 4.
    EXPECT_EQ(ranks(), (std::vector{2, 1}))
        << "a victory doesn't count for the clan that the player is in now";
    EXPECT_EQ(clans.MembershipOf(players[0])->matches, 3);
}

TEST_F(HostClans, NamesThatImitateAnotherClanOrTheStaffAreRefused) {
    ClanClient anna(port, "Anna"), bruno(port, "Bruno");
    // Begins with the quote that closes CN, so the name in each request is left open: "CN":"Wolves
    // is completed by these fields.
    const std::string otherFields = R"(","DSC":"All are welcome here","JT":1,"MI":{"M":1,"BG":2,"F":3})";
    EXPECT_EQ(anna.Code("ANS_CLAN_CREATE", R"("CN":"Wolves)" + otherFields), "0");
    EXPECT_EQ(bruno.Code("ANS_CLAN_CREATE", R"("CN":"WoIves)" + otherFields),
              "2702");  // eRtn_Clan_Name_Already_Use
    EXPECT_EQ(bruno.Code("ANS_CLAN_CREATE", R"("CN":"Adm1ns)" + otherFields), "2009");  // eRtn_NameInvalid
}

}  // namespace
