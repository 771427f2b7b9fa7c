/*
 * Checks the clan page from its taps to the requests it sends and to the windows, dialogs and
 * records that the answers change. The mocked server has one answer for each method name, and a
 * test replaces it between two taps to play what the server or other players do meanwhile. The
 * page shows the window that fits the status S in the clan info, so joining, leaving and breaking
 * up end with a new clan info. It has to be set before the tap that makes the page ask again. The
 * player's clan is also kept in the shared MyClanInfo, which outlives a page.
 */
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

// The clan page with its own layout, on a mocked clan server. The local player "me" has no clan, unless a
// test calls SetClan().
struct ClanPage : ScreenTest {
    static constexpr int kMember = 0, kLeader = 250;  // eClanMemberGrade

    // Enter gets a pointer to this, so it belongs to the fixture and lasts for the whole test.
    ContentsInfo info;

    ClanPage() {
        GameData::SetStringInfoTable(
            R"([
            {"Index":620,"Value":"Notice"},{"Index":100034,"Value":"name's length"},
            {"Index":100035,"Value":"no mark"},{"Index":100037,"Value":"description's length"},
            {"Index":111936,"Value":"name not allowed"},{"Index":100078,"Value":"level {0}: {1}"},
            {"Index":111932,"Value":"full"},{"Index":200024,"Value":"Leader"},
            {"Index":200026,"Value":"Member"},{"Index":100049,"Value":"Ask {0}?"},
            {"Index":100048,"Value":"Join {0}?"},{"Index":100084,"Value":"Break up {0}?"},
            {"Index":100064,"Value":"Leave"},{"Index":100063,"Value":"Manage"},
            {"Index":100079,"Value":"Done"},{"Index":100459,"Value":"no connection"},
            {"Index":153,"Value":"match|matches"},{"Index":154,"Value":"win|wins"},
            {"Index":155,"Value":"loss|losses"},{"Index":111974,"Value":"{0} has gone"}])");
        std::string marks;  // two textures for each layer of a mark
        // The division puts two rows on each layer: i = 1 and 2 give layer 1, 3 and 4 give layer
        // 2, 5 and 6 give layer 3. The test that founds a clan relies on these numbers.
        for (int i = 1; i <= 6; ++i) {
            const int row = 140000000 + i, layer = (i + 1) / 2;
            marks += Format(R"({0}{{"Index":{1},"ValueType":{2}}})", i > 1 ? "," : "", row, layer);
        }
        GameData::SetClanMarkTable("[" + marks + "]");
        MyInfo::Instance().UKey = "me";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::clan, "clan_server", "http://clans");
        // By default the login succeeds, and the status 100 stands for a player without a clan. A
        // test overrides an answer by assigning to the same key.
        servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":0})";
        servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":100})";
        servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"] = R"({"RS":0})";
        LoadLayout("parts/lobby_dialog");
        stage.TakeLog();
    }
    ~ClanPage() override { stage.TakeLog(); }  // texts and textures are missing in tests

    // The layout is switched off before it is copied, so that the copy isn't active before Enter
    // has its info. The two seconds are for the login, the clan info and the member list.
    Ref<ClanUI> OpenPage() {
        const auto layout = tools::ReadSourceLayout("content", "ui_lobby/clan");
        layout->SetActive(false);
        const auto page = Copy(layout.get(), root)->Get<ClanUI>();
        page->Enter(&info, {});
        stage.Advance(2);
        return page;
    }
    // Taps a button that sends a request, and waits until the page shows the result.
    void TapAndWait(const std::string& name) {
        Tap(name);
        stage.Advance(1.5);
    }
    // A missing object and a hidden one both give an empty text, so comparing with "" checks that
    // nothing is shown.
    std::string TextOf(const std::string& name) {
        const auto object = FindObject(name);
        return object && object->IsActive() ? object->Get<Label>()->text : "";
    }
    std::string DialogText() { return TextOf("dialogs/shown/content"); }
    // Returns the content of the last message with this method, or "".
    std::string LastMessage(const std::string& method) const {
        for (auto request = servers.requests.rbegin(); request != servers.requests.rend(); ++request)
            if (request->method == "FUNC_" + method) return request->text;
        return "";
    }
    // Returns the record of a clan member. The local player has the index 1.
    static std::string MakeMember(int index, int grade) {
        const std::string key = index == 1 ? "me" : "p" + std::to_string(index);
        return Format(R"({{"Idx":{0},"UKey":"{1}","NN":"Player{0}","G":{2}}})", index, key, grade);
    }
    // From now on, the server answers that the player belongs to the clan "Herons", with this grade.
    void SetClan(int memberCount, int grade) {
        // Doubled braces are literal, {0} is the number of members and {1} the player's grade.
        // Both answers are replaced together, so that the count and the list agree. A page that is
        // already open notices this only when it asks again.
        servers.answers["FUNC_ANS_CLAN_INFO"] = Format(
            R"({{"RS":0,"S":1,"ci":{{"CU":"c7","CN":"Herons","MC":{0},"MMC":50,"CCR":{{"CC":10,"WC":1,"LC":9}}}},"cm":{{"G":{1}}}}})",
            memberCount, grade);
        std::string members;
        for (int i = 1; i <= memberCount; ++i)
            members += (i > 1 ? "," : "") + MakeMember(i, i == 1 ? grade : kMember);
        servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"] = R"({"RS":0,"ml":[)" + members + "]}";
    }
};

// ---- without a clan ----

TEST_F(ClanPage, TheFirstWindowDependsOnThePlayersMembership) {
    // The status 0 means that a request for membership is waiting, and 1 that the player is a
    // member. The others leave the choice between founding and finding a clan.
    const struct {
        int joinStatus;  // eClanJoinStatus
        const char* window;
    } cases[] = {{100, "choice"}, {2, "choice"}, {3, "choice"}, {4, "choice"}, {0, "search"}, {1, "info"}};
    for (const auto& testCase : cases) {
        SCOPED_TRACE(testCase.joinStatus);
        servers.answers["FUNC_ANS_CLAN_INFO"] =
            Format(R"({{"RS":0,"S":{0},"ci":{{"CU":"c7","CN":"Herons"}}}})", testCase.joinStatus);
        const auto page = OpenPage();
        for (int i = 0; i <= ClanUI::ClanManage; ++i) {
            const SceneObject& window = page->_subMenu[i]->Owner();
            EXPECT_EQ(window.IsActive(), window.name == testCase.window) << window.name;
        }
        EXPECT_FALSE(FindObject("clan/waiting")->IsActive());
        // Each answer names the clan c7, but only a member may get its key into MyClanInfo.
        const bool isMember = testCase.joinStatus == static_cast<int>(eClanJoinStatus::eJoinClan);
        EXPECT_EQ(MyClanInfo::Instance().Ukey, isMember ? "c7" : "");
        // Otherwise the next round's FindObject could find a window of this page.
        DestroyNow(&page->Owner());
    }
}

TEST_F(ClanPage, ARefusedLoginCanBeRetried) {
    servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":2017})";
    auto page = OpenPage();
    EXPECT_EQ(DialogText(), "no connection (10000)");
    EXPECT_EQ(LastMessage("ANS_CLAN_INFO"), "");
    DestroyNow(&page->Owner());
    servers.answers["FUNC_ANS_LOGIN"] = R"({"RS":0})";
    page = OpenPage();
    EXPECT_TRUE(FindObject("clan/windows/choice")->IsActive());
}

TEST_F(ClanPage, ANewClanNeedsANameAMarkAndADescription) {
    const auto page = OpenPage();
    TapAndWait("choice/found");
    const auto nameInput = FindObject("create/name")->Get<TextInput>();
    const auto descriptionInput = FindObject("create/about")->Get<TextInput>();
    const std::string shortestDescription(10, 'x');
    // Names of 1 and 13 letters are refused and 2 letters are enough, while a description needs 10
    // characters. The first two cases also lack a mark, so the length of the name has to be
    // checked before it. The cases without a mark come first, because a chosen mark stays selected
    // for the later ones.
    const struct {
        std::string name, description;
        bool selectsMark;
        const char* errorText;
    } cases[] = {{"A", shortestDescription, false, "name's length"},
                 {"ABCDEFGHIJKLM", shortestDescription, false, "name's length"},
                 {"AB", shortestDescription, false, "no mark"},
                 {"AB", shortestDescription.substr(1), true, "description's length"},
                 {"A B", shortestDescription, true, "name not allowed"}};
    for (const auto& testCase : cases) {
        SCOPED_TRACE(testCase.name + testCase.description);
        // These taps choose the second symbol, the first frame and the second ground. By the
        // fixture's table they are the rows 2, 3 and 6, which the request below sends as M, F and
        // BG without the base 140000000.
        if (testCase.selectsMark)
            for (const auto& [tab, layer] :
                 {std::pair("symbols", "layer2"), {"frames", "layer1"}, {"grounds", "layer2"}}) {
                Tap(std::string("picker/") + tab);
                Tap(std::string("layers/") + layer);
            }
        nameInput->text = testCase.name;
        descriptionInput->text = testCase.description;
        Tap("create/okay");
        EXPECT_EQ(DialogText(), testCase.errorText);
        Tap("alert/okay");
    }
    // The mark and the description are still those of the last case, since the form keeps them
    // after an error.
    nameInput->text = "AB";
    Tap("join/request");
    servers.answers["FUNC_ANS_CLAN_CREATE"] = R"({"RS":2702})";
    TapAndWait("create/okay");
    EXPECT_EQ(LastMessage("ANS_CLAN_CREATE"),
              R"({"UKey":"me","H":0,"CN":"AB","DSC":"xxxxxxxxxx","JT":1,"MI":{"M":2,"BG":6,"F":3}})");
    TapAndWait("alert/okay");
    EXPECT_TRUE(FindObject("windows/create")->IsActive()) << "the form has closed after a refusal";
    servers.answers["FUNC_ANS_CLAN_CREATE"] = R"({"RS":0,"CU":"c7"})";
    // The answer to the creation holds only the clan's key, so the page has to load the rest from
    // here.
    SetClan(1, kLeader);
    TapAndWait("create/okay");
    TapAndWait("alert/okay");
    EXPECT_TRUE(FindObject("windows/info")->IsActive());
    EXPECT_EQ(TextOf("info/won/value"), "10%");
    EXPECT_EQ(TextOf("info/record/value"), "10 matches / 1 win / 9 losses");
}

// The player can leave the page before the clan server answers.
TEST_F(ClanPage, TheLobbyShowsANewClanEvenIfTheClanPageHasClosed) {
    const auto page = OpenPage();
    auto& hub = Clan_Interwork::Instance()._clanHub;
    std::string clanInLobby;
    hub._LobbyClanUiUpdate = {
        this, [&] { clanInLobby = MyClanInfo::Instance().Ukey + " " + MyClanInfo::Instance().ClanName; }};
    servers.answers["FUNC_ANS_CLAN_CREATE"] = R"({"RS":0,"CU":"c7"})";
    // The interruption holds the request back until the page is destroyed. The name in the lobby
    // must come from the request's own record, since no answer contains it.
    servers.SendEvent("ClanHub", HubTransport::EventType::Interrupted);
    ClanHub::ClanInfo clan;
    clan.CN = "Herons";
    hub.req_create_clan(clan, {page.Get(), [] {}});
    DestroyNow(&page->Owner());
    servers.SendEvent("ClanHub", HubTransport::EventType::Connected);
    stage.RunFrames(3);
    EXPECT_EQ(clanInLobby, "c7 Herons");
}

TEST_F(ClanPage, AClanCanBeSearchedAndAskedForMembership) {
    const auto page = OpenPage();
    FindObject("choice/searchBar/words")->Get<TextInput>()->text = "Herons";
    FindObject("choice/searchBar/ways/byLeader")->Get<Toggle>()->Set(true);
    servers.answers["FUNC_ANS_CLAN_SEARCH"] = R"({"RS":304})";
    TapAndWait("choice/searchBar/search");
    EXPECT_TRUE(page->_subMenu[ClanUI::FindClan]->Owner().Child("none")->IsActive());

    servers.answers["FUNC_ANS_CLAN_SEARCH"] = R"({"RS":0,"ci":{"CU":"c7","CN":"Herons","JT":1}})";
    const auto bar = page->_subMenu[ClanUI::FindClan]->Owner().Child("searchBar");
    EXPECT_EQ(bar->Child("words")->Get<TextInput>()->text, "Herons")
        << "the search window has lost the text of the search";
    EXPECT_TRUE(bar->FindDescendant("byLeader")->Get<Toggle>()->isOn);
    stage.Tap(bar->Child("search")->Get<TouchArea>());
    stage.Advance(1.5);
    Tap("one/join");
    // JT 1 means that the clan decides about a request, so the dialog says Ask; a clan with 0 is
    // joined at once.
    EXPECT_EQ(DialogText(), "Ask Herons?");
    servers.answers["FUNC_ANS_CLAN_JOIN"] = R"({"RS":303})";
    TapAndWait("confirm/okay");
    EXPECT_EQ(DialogText(), "full (303)");
    TapAndWait("alert/okay");
    EXPECT_TRUE(FindObject("one/join")->IsActive()) << "the refused request is shown as waiting";

    servers.answers["FUNC_ANS_CLAN_JOIN"] = R"({"RS":0,"JT":1})";
    servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":0,"ci":{"CU":"c7","CN":"Herons","JT":1}})";
    Tap("one/join");
    TapAndWait("confirm/okay");
    EXPECT_TRUE(FindObject("one/withdraw")->IsActive());

    servers.answers["FUNC_ANS_CLAN_JOIN_CANCEL"] = R"({"RS":2700})";
    // The cancellation fails because the player is already a member. The page must load the clan
    // info again after the refusal instead of showing the request as waiting.
    SetClan(2, kMember);
    Tap("one/withdraw");
    TapAndWait("confirm/okay");
    TapAndWait("alert/okay");
    EXPECT_TRUE(page->_subMenu[ClanUI::ClanInfo]->Owner().IsActive())
        << "the clan has accepted the player before he withdrew his request, but isn't shown";

    servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":100})";
    Clan_Interwork::Instance()._clanHub.CheckForChanges();
    stage.Advance(1);
    EXPECT_TRUE(page->_subMenu[ClanUI::Choice]->Owner().IsActive())
        << "an expelled player still sees the clan";
}

TEST_F(ClanPage, AnOpenClanCanBeJoinedAtOnceAndBrokenUpByItsLastMember) {
    const auto page = OpenPage();
    // The record has no JT, which counts as 0, so the dialog says Join and not Ask.
    servers.answers["FUNC_ANS_RECOMMEND_CLAN_LIST"] = R"({"RS":0,"cl":[{"CU":"c7","CN":"Herons"}]})";
    TapAndWait("choice/find");
    Tap("list/clan1/join");
    EXPECT_EQ(DialogText(), "Join Herons?");
    servers.answers["FUNC_ANS_CLAN_JOIN"] = R"({"RS":0,"JT":0})";
    // Confirming sends the request and then loads the clan, so the membership has to be set before
    // the tap.
    SetClan(1, kLeader);
    TapAndWait("confirm/okay");
    ASSERT_TRUE(page->_subMenu[ClanUI::ClanInfo]->Owner().IsActive());

    TapAndWait("info/manage");
    Tap("manageWindow/leave");
    // As the only member, the leader is asked about breaking up the clan, although the button is
    // the one for leaving.
    Tap("exit/leave");
    EXPECT_EQ(DialogText(), "Break up Herons?");
    servers.answers["FUNC_ANS_BREAK_CLAN"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_CLAN_INFO"] = R"({"RS":0,"S":100})";
    TapAndWait("confirm/okay");
    EXPECT_TRUE(page->_subMenu[ClanUI::Choice]->Owner().IsActive());
    EXPECT_EQ(MyClanInfo::Instance().Ukey, "");
}

// ---- as a member ----

TEST_F(ClanPage, MembersAreListedInPages) {
    // 41 members fill five pages of 8 and one row more. The third page starts with 2 * 8 + 1 = 17,
    // and the right arrow leads from there to the sixth page, which holds only member 41.
    SetClan(41, kMember);
    OpenPage();
    EXPECT_EQ(TextOf("info/members/rows/member8/name"), "Player8");
    Tap("info/numbers/3 3");
    EXPECT_EQ(TextOf("info/members/rows/member1/name"), "Player17");
    Tap("info/pages/right");
    EXPECT_EQ(TextOf("info/members/rows/member1/name"), "Player41");
    EXPECT_EQ(TextOf("info/members/rows/member2/name"), "");
}

TEST_F(ClanPage, AnUnreachableServerShowsAnError) {
    servers.isReachable = false;
    OpenPage();
    EXPECT_EQ(DialogText(), "no connection (10000)");
}

TEST_F(ClanPage, OnlyLeadersCanManageMembers) {
    SetClan(2, kMember);
    const auto page = OpenPage();
    TapAndWait("info/manage");
    EXPECT_TRUE(FindObject("manageWindow/exit")->IsActive());
    EXPECT_FALSE(FindObject("manageWindow/asking")->IsActive() || FindObject("exit/breakUp")->IsActive());
    DestroyNow(&page->Owner());

    SetClan(2, kLeader);
    OpenPage();
    // The server gives members and applicants through the same answer. The members are put aside
    // here, after the page has loaded them, and come back before the grade is changed.
    const std::string members = std::exchange(servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"],
                                              R"({"RS":0,"ml":[)" + MakeMember(9, kMember) + "]}");
    TapAndWait("info/manage");
    // Player 8 is listed when the window opens but has gone when the leader accepts. The refusal
    // 302 must reload the list, which then holds only player 9.
    servers.answers["FUNC_ANS_CLAN_JOIN_ACCEPT"] = R"({"RS":302})";
    std::string& applicants = servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"];
    const std::string player9 =
        std::exchange(applicants, R"({"RS":0,"ml":[)" + MakeMember(8, kMember) + "]}");
    TapAndWait("manageWindow/asking");
    applicants = player9;  // player 8 withdraws the request
    TapAndWait("waitingList/user1/accept");
    EXPECT_EQ(DialogText(), "Player8 has gone");
    TapAndWait("alert/okay");
    EXPECT_EQ(TextOf("waitingList/user1/name"), "Player9") << "the other applicant isn't listed any more";
    servers.answers["FUNC_ANS_CLAN_JOIN_ACCEPT"] = R"({"RS":0})";
    Tap("waitingList/user1/accept");
    EXPECT_EQ(LastMessage("ANS_CLAN_JOIN_ACCEPT"), R"({"UKey":"me","H":0,"CU":"c7","MU":"p9","T":1})");
    EXPECT_TRUE(FindObject("waitingList/none")->IsActive());
    // The server still answers with applicants, so the count of 3 and the third row come from the
    // client's own records.
    EXPECT_EQ(MyClanInfo::Instance().ClanMemberCount, 3);
    Tap("manageWindow/members");
    EXPECT_EQ(TextOf("manageWindow/member3/name"), "Player9");
    EXPECT_FALSE(FindObject("manageWindow/member1/manage")->IsActive()) << "the player can manage himself";

    servers.answers["FUNC_ANS_CLAN_CHANGE_MEMBER_GRADE"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_CLAN_MEMBER_LIST"] = members;
    Tap("manageWindow/member2/manage");
    Tap("choices/member");
    Tap("choices/member");  // clears the selection
    Tap("choices/okay");
    EXPECT_EQ(LastMessage("ANS_CLAN_CHANGE_MEMBER_GRADE"), "");
    Tap("manageWindow/member2/manage");
    Tap("choices/member");
    Tap("choices/leader");
    TapAndWait("choices/okay");
    EXPECT_EQ(LastMessage("ANS_CLAN_CHANGE_MEMBER_GRADE"),
              R"({"UKey":"me","H":0,"MU":"p2","MG":250,"CU":"c7"})");
    // The grade is lost on the server before the dialog closes, so the page finds out when it
    // loads the clan afterwards.
    SetClan(2, kMember);
    TapAndWait("alert/okay");
    EXPECT_TRUE(FindObject("manageWindow/exit")->IsActive())
        << "the player can still manage members after passing on the leadership";
}

TEST_F(ClanPage, ARefusedBreakUpShowsTheNewMembers) {
    SetClan(1, kLeader);
    OpenPage();
    TapAndWait("info/manage");
    Tap("manageWindow/leave");
    Tap("exit/breakUp");
    // Somebody joins while the confirmation is open. The page believes that the player is alone
    // until the refusal makes it load the members again.
    SetClan(2, kLeader);
    servers.answers["FUNC_ANS_BREAK_CLAN"] = R"({"RS":300})";
    TapAndWait("confirm/okay");
    TapAndWait("alert/okay");
    EXPECT_EQ(TextOf("manageWindow/member2/name"), "Player2");
}

TEST_F(ClanPage, NewMembersAppearOnTheOpenPage) {
    SetClan(2, kLeader);
    OpenPage();
    SetClan(3, kLeader);
    // Nothing tells the page about the change. It has to ask the server by itself within these 7
    // seconds.
    stage.Advance(7);
    EXPECT_EQ(TextOf("info/members/rows/member3/name"), "Player3");
    TapAndWait("info/manage");
    SetClan(4, kLeader);
    stage.Advance(7);
    EXPECT_TRUE(FindObject("manageWindow/members")->IsActive())
        << "a new member has closed the window that the player is using";
}

TEST_F(ClanPage, ANewLeaderCanManageTheClanAtOnce) {
    SetClan(2, kMember);
    OpenPage();
    EXPECT_EQ(TextOf("info/manage/text"), "Leave");
    SetClan(2, kLeader);
    Clan_Interwork::Instance()._clanHub.CheckForChanges();  // as when a mail announces the promotion
    stage.Advance(2);
    EXPECT_EQ(TextOf("info/manage/text"), "Manage");
    EXPECT_EQ(Clan_Interwork::Instance().sMemberData[0].G, 250);
}

TEST_F(ClanPage, RefusalsShowTheReason) {
    OpenPage();
    // The text for 309 takes the clan's level and a number that depends on it: 2 gives 2, 3 gives
    // 3 and 7 gives 4. The code 303 follows its text in brackets, and a code without a text is
    // shown alone.
    const struct {
        int code, clanLevel;
        const char* text;
    } cases[] = {{309, 2, "level 2: 2"},
                 {309, 3, "level 3: 3"},
                 {309, 7, "level 7: 4"},
                 {303, 1, "full (303)"},
                 {9999, 1, "9999"}};
    for (const auto& testCase : cases) {
        MyClanInfo::Instance().ClanLevel = testCase.clanLevel;
        Clan::Instance().OnErrorMessage(testCase.code);
        stage.Advance(0.6);
        EXPECT_EQ(DialogText(), testCase.text);
        Tap("alert/okay");
    }
}

}  // namespace
