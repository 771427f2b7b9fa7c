// The clan page with the clan server's answers.
#include "client/social/clan/clan.h"

#include "client/core/ui/contents_info.h"
#include "client/core/ui/dialog_popup.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;
using QivSignalR::eConnectAddressType;
using QivSignalR::Manager;

namespace {

struct ClanPage : ScreenTest {
    ContentsInfo info;

    ClanPage() {
        GameData::SetStringInfoTable(
            R"([
            {"Index":620,"Value":"Notice"},{"Index":100034,"Value":"name's length"},
            {"Index":100035,"Value":"no mark"},{"Index":100037,"Value":"text's length"},
            {"Index":111936,"Value":"no name"},{"Index":100078,"Value":"level {0}: {1}"},
            {"Index":111932,"Value":"full"},{"Index":200024,"Value":"Leader"},
            {"Index":200026,"Value":"Member"},{"Index":100049,"Value":"Ask {0}?"},
            {"Index":100048,"Value":"Join {0}?"},{"Index":100084,"Value":"Break up {0}?"},
            {"Index":100064,"Value":"Leave"},{"Index":100063,"Value":"Manage"},
            {"Index":100079,"Value":"Done"},{"Index":100459,"Value":"no connection"},
            {"Index":153,"Value":"match|matches"},{"Index":154,"Value":"win|wins"},
            {"Index":155,"Value":"loss|losses"},{"Index":111974,"Value":"{0} has gone"}])");
        std::string marks;
        for (int i = 1; i <= 6; ++i)
            marks +=
                Format(R"({0}{{"Index":{1},"ValueType":{2}}})", i > 1 ? "," : "", 140000000 + i, (i + 1) / 2);
        GameData::SetClanMarkTable("[" + marks + "]");
        MyInfo::Instance().UKey = "me";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::clan, "clan_server", "http://clans");
        servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":0})";
        servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":100})";
        servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"] = R"({"RS":0})";
        LoadLayout("parts/lobby_dialog");
        stage.TakeLog();
    }
    ~ClanPage() override { stage.TakeLog(); }  // texts and pictures that aren't here

    Ref<ClanUI> Open() {
        const auto layout = tools::ReadSourceLayout("content", "ui_lobby/clan");
        layout->SetActive(false);
        const auto page = Copy(layout.get(), root)->Get<ClanUI>();
        page->Enter(&info, {});
        stage.Advance(2);
        return page;
    }
    void Press(const std::string& name) {
        Tap(name);
        stage.Advance(1.5);
    }
    std::string TextOf(const std::string& name) {
        const auto object = FindObject(name);
        return object && object->IsActive() ? object->Get<Label>()->text : "";
    }
    std::string Dialog() { return TextOf("dialogs/shown/content"); }
    std::string Sent(const std::string& method) const {
        for (auto sent = servers.requests.rbegin(); sent != servers.requests.rend(); ++sent)
            if (sent->method == "FUNC_" + method) return sent->text;
        return "";
    }
    static std::string Member(int index, int grade) {
        const std::string key = index == 1 ? "me" : "p" + std::to_string(index);
        return Format(R"({{"Idx":{0},"UKey":"{1}","NN":"Player{0}","G":{2}}})", index, key, grade);
    }
    // A clan of so many, with the player as its first.
    void Joined(int members, int grade) {
        servers.answers["FUNC_ANS_CLAN_INFO"] = Format(
            R"({{"RS":0,"S":1,"ci":{{"CU":"c7","CN":"Herons","MC":{0},"MMC":50,"CCR":{{"CC":10,"WC":1,"LC":9}}}},"cm":{{"G":{1}}}}})",
            members, grade);
        std::string list;
        for (int i = 1; i <= members; ++i) list += (i > 1 ? "," : "") + Member(i, i == 1 ? grade : 0);
        servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"] = R"({"RS":0,"ml":[)" + list + "]}";
    }
};

TEST_F(ClanPage, TheWindowFollowsFromThePlayersClan) {
    const struct {
        int state;
        const char* window;
    } cases[] = {{100, "choice"}, {2, "choice"}, {3, "choice"}, {4, "choice"}, {0, "search"}, {1, "info"}};
    for (const auto& now : cases) {
        SCOPED_TRACE(now.state);
        servers.answers["FUNC_ANS_CLAN_INFO"] =
            Format(R"({{"RS":0,"S":{0},"ci":{{"CU":"c7","CN":"Herons"}}}})", now.state);
        const auto page = Open();
        for (int i = 0; i <= ClanUI::ClanManage; ++i) {
            const SceneObject& window = page->_subMenu[i]->Owner();
            EXPECT_EQ(window.IsActive(), window.name == now.window) << window.name;
        }
        EXPECT_FALSE(FindObject("clan/waiting")->IsActive());
        EXPECT_EQ(MyClanInfo::Instance().Ukey, now.state == 1 ? "c7" : "");
        DestroyNow(&page->Owner());
    }
}

TEST_F(ClanPage, WhoIsRefusedCanTryAgain) {
    servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":2017})";
    auto page = Open();
    EXPECT_EQ(Dialog(), "no connection (10000)");
    EXPECT_EQ(Sent("ANS_CLAN_INFO"), "");
    DestroyNow(&page->Owner());
    servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":0})";
    page = Open();
    EXPECT_TRUE(FindObject("clan/windows/choice")->IsActive());
}

TEST_F(ClanPage, AClanIsFoundedOnceAllIsThere) {
    const auto page = Open();
    Press("choice/found");
    const auto name = FindObject("create/name")->Get<TextInput>(),
               about = FindObject("create/about")->Get<TextInput>();
    const std::string longEnough(10, 'x');
    const struct {
        std::string name, about;
        bool mark;
        const char* fault;
    } cases[] = {{"A", longEnough, false, "name's length"},
                 {"ABCDEFGHIJKLM", longEnough, false, "name's length"},
                 {"AB", longEnough, false, "no mark"},
                 {"AB", longEnough.substr(1), true, "text's length"},
                 {"A B", longEnough, true, "no name"}};
    for (const auto& now : cases) {
        SCOPED_TRACE(now.name + now.about);
        if (now.mark)
            for (const auto& [tab, layer] :
                 {std::pair("symbols", "layer2"), {"frames", "layer1"}, {"grounds", "layer2"}}) {
                Tap(std::string("picker/") + tab);
                Tap(std::string("layers/") + layer);
            }
        name->text = now.name;
        about->text = now.about;
        Tap("create/okay");
        EXPECT_EQ(Dialog(), now.fault);
        Tap("alert/okay");
    }
    name->text = "AB";
    Tap("join/request");
    servers.answers["FUNC_ANS_CLAN_CREATE"] = R"({"RS":2702})";
    Press("create/okay");
    EXPECT_EQ(Sent("ANS_CLAN_CREATE"),
              R"({"UKey":"me","H":0,"CN":"AB","DSC":"xxxxxxxxxx","JT":1,"MI":{"M":2,"BG":6,"F":3}})");
    Press("alert/okay");
    EXPECT_TRUE(FindObject("windows/create")->IsActive()) << "what was refused can be mended";
    servers.answers["FUNC_ANS_CLAN_CREATE"] = R"({"RS":0,"CU":"c7"})";
    Joined(1, 250);
    Press("create/okay");
    Press("alert/okay");
    EXPECT_TRUE(FindObject("windows/info")->IsActive());
    EXPECT_EQ(TextOf("info/won/value"), "10%");
    EXPECT_EQ(TextOf("info/record/value"), "10 matches / 1 win / 9 losses");
}

// Nobody waits long for the clans' server.
TEST_F(ClanPage, TheLobbyShowsANewClanThoughItsPageHasGoneBefore) {
    const auto page = Open();
    auto& hub = Clan_Interwork::Instance()._clanHub;
    std::string shown;
    hub._LobbyClanUiUpdate = {
        this, [&] { shown = MyClanInfo::Instance().Ukey + " " + MyClanInfo::Instance().ClanName; }};
    servers.answers["FUNC_ANS_CLAN_CREATE"] = R"({"RS":0,"CU":"c7"})";
    servers.SendEvent("ClanHub", HubTransport::EventType::Interrupted);
    ClanHub::ClanInfo clan;
    clan.CN = "Herons";
    hub.req_create_clan(clan, {page.Get(), [] {}});
    DestroyNow(&page->Owner());
    servers.SendEvent("ClanHub", HubTransport::EventType::Connected);
    stage.RunFrames(3);
    EXPECT_EQ(shown, "c7 Herons");
}

TEST_F(ClanPage, OneAsksToJoinAClanThatOneHasFound) {
    const auto page = Open();
    FindObject("choice/searchBar/words")->Get<TextInput>()->text = "Herons";
    FindObject("choice/searchBar/ways/byLeader")->Get<Toggle>()->Set(true);
    servers.answers["FUNC_ANS_CLAN_SEARCH"] = R"({"RS":304})";
    Press("choice/searchBar/search");
    EXPECT_TRUE(page->_subMenu[ClanUI::FindClan]->Owner().Child("none")->IsActive());

    servers.answers["FUNC_ANS_CLAN_SEARCH"] = R"({"RS":0,"ci":{"CU":"c7","CN":"Herons","JT":1}})";
    const auto bar = page->_subMenu[ClanUI::FindClan]->Owner().Child("searchBar");
    EXPECT_EQ(bar->Child("words")->Get<TextInput>()->text, "Herons") << "he needn't write it again";
    EXPECT_TRUE(bar->FindDescendant("byLeader")->Get<Toggle>()->isOn);
    stage.Tap(bar->Child("search")->Get<TouchArea>());
    stage.Advance(1.5);
    Tap("one/join");
    EXPECT_EQ(Dialog(), "Ask Herons?");
    servers.answers["FUNC_ANS_CLAN_JOIN"] = R"({"RS":303})";
    Press("confirm/okay");
    EXPECT_EQ(Dialog(), "full (303)");
    Press("alert/okay");
    EXPECT_TRUE(FindObject("one/join")->IsActive()) << "he isn't waiting for anything";

    servers.answers["FUNC_ANS_CLAN_JOIN"] = R"({"RS":0,"JT":1})";
    servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":0,"ci":{"CU":"c7","CN":"Herons","JT":1}})";
    Tap("one/join");
    Press("confirm/okay");
    EXPECT_TRUE(FindObject("one/withdraw")->IsActive());

    servers.answers["FUNC_ANS_CLAN_JOIN_CANCEL"] = R"({"RS":2700})";
    Joined(2, 0);
    Tap("one/withdraw");
    Press("confirm/okay");
    Press("alert/okay");
    EXPECT_TRUE(page->_subMenu[ClanUI::ClanInfo]->Owner().IsActive()) << "the clan was quicker";

    servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":100})";
    Clan_Interwork::Instance()._clanHub.CheckForChanges();
    stage.Advance(1);
    EXPECT_TRUE(page->_subMenu[ClanUI::Choice]->Owner().IsActive()) << "he was sent away";
}

TEST_F(ClanPage, AnOpenClanTakesOneAtOnceAndItsLastLeaderBreaksItUp) {
    const auto page = Open();
    servers.answers["FUNC_ANS_RECOMMEND_CLAN_LIST"] = R"({"RS":0,"cl":[{"CU":"c7","CN":"Herons"}]})";
    Press("choice/find");
    Tap("list/clan1/join");
    EXPECT_EQ(Dialog(), "Join Herons?");
    servers.answers["FUNC_ANS_CLAN_JOIN"] = R"({"RS":0,"JT":0})";
    Joined(1, 250);
    Press("confirm/okay");
    ASSERT_TRUE(page->_subMenu[ClanUI::ClanInfo]->Owner().IsActive());

    Press("info/manage");
    Tap("manageWindow/leave");
    Tap("exit/leave");
    EXPECT_EQ(Dialog(), "Break up Herons?");
    servers.answers["FUNC_ANS_BREAK_CLAN"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":100})";
    Press("confirm/okay");
    EXPECT_TRUE(page->_subMenu[ClanUI::Choice]->Owner().IsActive());
    EXPECT_EQ(MyClanInfo::Instance().Ukey, "");
}

TEST_F(ClanPage, MembersComeInPages) {
    Joined(41, 0);
    Open();
    EXPECT_EQ(TextOf("info/members/rows/member8/name"), "Player8");
    Tap("info/numbers/3 3");
    EXPECT_EQ(TextOf("info/members/rows/member1/name"), "Player17");
    Tap("info/pages/right");
    EXPECT_EQ(TextOf("info/members/rows/member1/name"), "Player41");
    EXPECT_EQ(TextOf("info/members/rows/member2/name"), "");
}

TEST_F(ClanPage, WithoutItsServerThePageSaysSo) {
    servers.isReachable = false;
    Open();
    EXPECT_EQ(Dialog(), "no connection (10000)");
}

// What can be done follows from the player's place; what is done, from the server.
TEST_F(ClanPage, LeadersDecideAndOthersCanOnlyLeave) {
    Joined(2, 0);
    const auto page = Open();
    Press("info/manage");
    EXPECT_TRUE(FindObject("manageWindow/exit")->IsActive());
    EXPECT_FALSE(FindObject("manageWindow/asking")->IsActive() || FindObject("exit/breakUp")->IsActive());
    DestroyNow(&page->Owner());

    Joined(2, 250);
    Open();
    const std::string members = std::exchange(servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"],
                                              R"({"RS":0,"ml":[)" + Member(9, 0) + "]}");
    Press("info/manage");
    servers.answers["FUNC_ANS_CLAN_JOIN_ACCEPT"] = R"({"RS":302})";
    std::string& asking = servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"];
    const std::string others = std::exchange(asking, R"({"RS":0,"ml":[)" + Member(8, 0) + "]}");
    Press("manageWindow/asking");
    asking = others;
    Press("waitingList/user1/accept");
    EXPECT_EQ(Dialog(), "Player8 has gone");
    Press("alert/okay");
    EXPECT_EQ(TextOf("waitingList/user1/name"), "Player9") << "he still waits";
    servers.answers["FUNC_ANS_CLAN_JOIN_ACCEPT"] = R"({"RS":0})";
    Tap("waitingList/user1/accept");
    EXPECT_EQ(Sent("ANS_CLAN_JOIN_ACCEPT"), R"({"UKey":"me","H":0,"CU":"c7","MU":"p9","T":1})");
    EXPECT_TRUE(FindObject("waitingList/none")->IsActive());
    EXPECT_EQ(MyClanInfo::Instance().ClanMemberCount, 3);
    Tap("manageWindow/members");
    EXPECT_EQ(TextOf("manageWindow/member3/name"), "Player9");
    EXPECT_FALSE(FindObject("manageWindow/member1/manage")->IsActive()) << "that is himself";

    servers.answers["FUNC_ANS_CLAN_CHANGE_MEMBER_GRADE"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"] = members;
    Tap("manageWindow/member2/manage");
    Tap("choices/member");
    Tap("choices/member");  // thinks better of it
    Tap("choices/okay");
    EXPECT_EQ(Sent("ANS_CLAN_CHANGE_MEMBER_GRADE"), "");
    Tap("manageWindow/member2/manage");
    Tap("choices/member");
    Tap("choices/leader");
    Press("choices/okay");
    EXPECT_EQ(Sent("ANS_CLAN_CHANGE_MEMBER_GRADE"), R"({"UKey":"me","H":0,"MU":"p2","MG":250,"CU":"c7"})");
    Joined(2, 0);
    Press("alert/okay");
    EXPECT_TRUE(FindObject("manageWindow/exit")->IsActive()) << "he leads no longer";
}

TEST_F(ClanPage, WhoIsNoLongerAloneSeesWhoHasCome) {
    Joined(1, 250);
    Open();
    Press("info/manage");
    Tap("manageWindow/leave");
    Tap("exit/breakUp");
    Joined(2, 250);
    servers.answers["FUNC_ANS_BREAK_CLAN"] = R"({"RS":300})";
    Press("confirm/okay");
    Press("alert/okay");
    EXPECT_EQ(TextOf("manageWindow/member2/name"), "Player2");
}

TEST_F(ClanPage, AnOpenPageCountsWhoeverJoins) {
    Joined(2, 250);
    Open();
    Joined(3, 250);
    stage.Advance(7);
    EXPECT_EQ(TextOf("info/members/rows/member3/name"), "Player3");
    Press("info/manage");
    Joined(4, 250);
    stage.Advance(7);
    EXPECT_TRUE(FindObject("manageWindow/members")->IsActive()) << "it doesn't close under his hands";
}

TEST_F(ClanPage, WhoBecomesItsLeaderSeesItAtOnce) {
    Joined(2, 0);
    Open();
    EXPECT_EQ(TextOf("info/manage/text"), "Leave");
    Joined(2, 250);
    Clan_Interwork::Instance()._clanHub.CheckForChanges();  // a letter tells him
    stage.Advance(2);
    EXPECT_EQ(TextOf("info/manage/text"), "Manage");
    EXPECT_EQ(Clan_Interwork::Instance().sMemberData[0].G, 250);
}

TEST_F(ClanPage, RefusalsAreSaid) {
    Open();
    const struct {
        int code, level;
        const char* text;
    } cases[] = {{309, 2, "level 2: 2"},
                 {309, 3, "level 3: 3"},
                 {309, 7, "level 7: 4"},
                 {303, 1, "full (303)"},
                 {9999, 1, "9999"}};
    for (const auto& now : cases) {
        MyClanInfo::Instance().ClanLevel = now.level;
        Clan::Instance().OnErrorMessage(now.code);
        stage.Advance(0.6);
        EXPECT_EQ(Dialog(), now.text);
        Tap("alert/okay");
    }
}

}  // namespace
