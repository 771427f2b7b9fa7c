/*
 * Plays through the login scene from the outside: a test sets the servers' answers, opens the
 * scene, taps its buttons and compares the requests sent, the objects shown and the scene asked
 * for next. The full guest path is CHECK_EXIST_GUEST, CREATE_GUEST if the device has no account,
 * GUEST_LOGIN, XJ_AUTH_ENTER and GAME_CHANNEL_LIST, and tests bend it by changing an answer.
 * Requests and log are emptied when they are read, so the order of the checks matters. Tests that
 * open the scene in a loop destroy it at the end of each round.
 */
#include "client/data/bundle_patcher.h"
#include "client/login/xj_login_scene.h"
#include "engine/application/application.h"
#include "engine/net/http.h"
#include "tests/client/login/login_fixtures.h"

using namespace engine;
using QivSignalR::eConnectAddressType;

namespace {

// With this answer the client goes on to GUEST_LOGIN by itself. With the other one it waits at the
// login buttons.
constexpr const char* kDeviceHasGuest = R"({"RS":0,"UKey":"a1"})";  // answers to CHECK_EXIST_GUEST
constexpr const char* kDeviceHasNoGuest = R"({"RS":106})";

// Gives these tests a suite name of their own. Each test gets a new fixture, so changed answers
// don't reach the next one.
struct LoginSceneTest : LoginTest {};

// ---- guests ----

TEST_F(LoginSceneTest, ADeviceWithAGuestAccountIsLoggedInWithoutInput) {
    SetAnswer("CHECK_EXIST_GUEST", kDeviceHasGuest);
    OpenScene();
    // No CREATE_GUEST here, since the account exists already.
    EXPECT_EQ(TakeRequests(),
              (Strings{"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
    EXPECT_TRUE(HasRequestedScene("channelscene_new"));
    EXPECT_FALSE(IsShown("login"));
    const auto& me = MyInfo::Instance();
    // The parts are "a1", "t2", "h" and "Anna". The token must be the one from GUEST_LOGIN, as
    // CREATE_GUEST would have given "t".
    EXPECT_EQ(me.UKey + me.XjToken + me.HashKey + me.NickName, "a1t2hAnna");
    EXPECT_EQ(root->FindDescendant("version")->Get<Label>()->text, "Ver : 1.0.3_US_1.0.0");
}

TEST_F(LoginSceneTest, ANewPlayerAcceptsTheTermsAndChoosesANickname) {
    Settings::Instance().Set("TermsOfService", 0);
    // 2505 is the answer for an account that has no nickname yet, and it opens the nickname popup.
    SetAnswer("XJ_AUTH_ENTER", R"({"RS":2505,"HashKey":"h"})");
    OpenScene();
    // Nothing may be sent before the terms are accepted.
    EXPECT_EQ(TakeRequests(), Strings());
    Click("terms/root/dialog/terms/box");
    Click("terms/root/dialog/confirm");
    // One ticked box isn't enough: the dialog stays open until both are ticked.
    EXPECT_TRUE(IsShown("terms/root"));
    Click("terms/root/dialog/privacy/box");
    Click("terms/root/dialog/confirm");
    EXPECT_FALSE(IsShown("terms/root"));
    EXPECT_EQ(Settings::Instance().GetInt("TermsOfService"), 1);
    EXPECT_EQ(TakeRequests(), Strings{"CHECK_EXIST_GUEST"});

    Click("login/GuestloginBTN");
    ConfirmPopup();
    // The answer to the check is still known from the opening, so the click starts with
    // CREATE_GUEST. The missing nickname then holds back GAME_CHANNEL_LIST.
    EXPECT_EQ(TakeRequests(), (Strings{"CREATE_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER"}));
    const std::string popup = "nickNamePopup/root/dialog/";
    // Each name breaks one rule: a space inside, three letters where "Anna" with four is accepted,
    // a letter outside the permitted ones, and a listed word, which is found in spite of its
    // capital and the digit after it.
    const std::pair<const char*, int> invalidNames[] = {
        {"An na", 100714}, {"Ann", 100715}, {"Annañ", 100718}, {"Badword7", 100717}};
    for (const auto& [name, errorText] : invalidNames) {
        Write(popup + "create/name", name);
        Click(popup + "create/okay");
        EXPECT_EQ(FindObject(popup + "fail/why")->Get<UILabelEx>()->stringID(), errorText) << name;
        Click(popup + "fail/okay");
    }
    // These names pass the client's own checks, and the server refuses them. Each code has its own
    // text.
    const std::pair<const char*, int> serverErrors[] = {
        {R"({"RS":110})", 100719}, {R"({"RS":1002})", 110145}, {R"({"RS":10000})", 100459}};
    for (const auto& [answer, errorText] : serverErrors) {
        SetAnswer("XJ_SET_NICKNAME", answer);
        Write(popup + "create/name", "Anna");
        Click(popup + "create/okay");
        EXPECT_EQ(FindObject(popup + "fail/why")->Get<UILabelEx>()->stringID(), errorText) << answer;
        // Closing the message leads back to the input, so the next round can write a name again.
        Click(popup + "fail/okay");
    }
    // Drops the refused attempts, so that the comparison below sees just the last one.
    TakeRequests();
    SetAnswer("XJ_SET_NICKNAME", R"({"RS":0})");
    Write(popup + "create/name", "Anna7 ");  // phones add a space after a word that they suggest
    Click(popup + "create/okay");
    EXPECT_EQ(TakeRequests(), (Strings{"XJ_SET_NICKNAME", "GAME_CHANNEL_LIST"}));
    EXPECT_TRUE(HasRequestedScene("channelscene_new"));
    // The space at the end is cut off before the name is checked, since a space inside a name is
    // refused, and the name is kept without it.
    EXPECT_EQ(MyInfo::Instance().NickName, "Anna7");
}

// A player who closes the nickname popup can go on with the same account, or sign in with another one.
TEST_F(LoginSceneTest, ClosingTheNicknamePopupKeepsTheNewAccount) {
    SetAnswer("CHECK_EXIST_GUEST", kDeviceHasGuest);
    // The account exists but has no nickname, so opening the scene leads straight to the popup.
    SetAnswer("XJ_AUTH_ENTER", R"({"RS":2505})");
    OpenScene();
    TakeRequests();
    Click("nickNamePopup/root/dialog/close");
    EXPECT_FALSE(IsShown("nickNamePopup/root"));
    Click("login/GuestloginBTN");
    ConfirmPopup();
    // The client asks again whether the account exists. As it does, no second one is created.
    EXPECT_EQ(TakeRequests(), (Strings{"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER"}));
    EXPECT_TRUE(IsShown("nickNamePopup/root"));

    Click("nickNamePopup/root/dialog/close");
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    // An account without a nickname holds nothing to lose, so the register page opens without a
    // popup in between.
    EXPECT_TRUE(IsShown("register")) << "the player was warned of losing an account that was never used";
}

// The warning says that the new account begins from zero.
TEST_F(LoginSceneTest, AGuestIsWarnedBeforeRegisteringEvenAfterAFailedLogin) {
    SetAnswer("CHECK_EXIST_GUEST", kDeviceHasGuest);
    // Unlike 2505, this failure doesn't say that the account is unused, so the client has to
    // assume that there is something to lose.
    SetAnswer("XJ_AUTH_ENTER", R"({"RS":7})");
    OpenScene();
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    EXPECT_FALSE(IsShown("register"));
    // Agreeing to the warning leads on to the page that was held back.
    ConfirmPopup();
    EXPECT_TRUE(IsShown("register"));
}

TEST_F(LoginSceneTest, APlayerWhoHasLoggedOutChoosesAnAccount) {
    // The flag holds back the automatic login, which would otherwise put the player back into the
    // account just left.
    Blackboard::Instance().FromOption = true;
    OpenScene();
    EXPECT_EQ(TakeRequests(), Strings());
    Click("login/GuestloginBTN");
    ConfirmPopup();
    // Nothing was asked at the opening, so the click has to begin with the check, and its answer
    // 106 leads to CREATE_GUEST.
    EXPECT_EQ(TakeRequests(), (Strings{"CHECK_EXIST_GUEST", "CREATE_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER",
                                       "GAME_CHANNEL_LIST"}));
    // If the flag stayed set, the next opening of the scene would wait for a click too.
    EXPECT_FALSE(Blackboard::Instance().FromOption);
}

// ---- failures ----

TEST_F(LoginSceneTest, EveryFailureShowsTheLoginButtonsOrAPopup) {
    SetAnswer("CHECK_EXIST_GUEST", kDeviceHasGuest);
    // Each case spoils one step, and the steps before it succeed. An answer that isn't JSON, or a
    // success without a channel list, counts as a failure as well. Only a failed GUEST_LOGIN is
    // told in a popup.
    const struct {
        const char* request;
        const char* answer;
        bool showsPopup;
    } cases[] = {
        {"CHECK_EXIST_GUEST", R"({"RS":7})", false}, {"CHECK_EXIST_GUEST", "<html>", false},
        {"GUEST_LOGIN", R"({"RS":7})", true},        {"XJ_AUTH_ENTER", R"({"RS":7})", false},
        {"GAME_CHANNEL_LIST", R"({"RS":7})", false}, {"GAME_CHANNEL_LIST", R"({"RS":0})", false},
    };
    for (const auto& testCase : cases) {
        SCOPED_TRACE(testCase.request);
        const std::string method = std::string("FUNC_ANS_") + testCase.request;
        // The usual answer is kept, to be put back at the end of the round. Otherwise the first
        // failure would hide the later steps.
        const std::string usualAnswer = std::exchange(servers.answers[method], testCase.answer);
        // Makes each round connect anew instead of using the connection of the round before.
        QivSignalR::Manager::Close(eConnectAddressType::auth);
        OpenScene();
        EXPECT_EQ(PopupManager::IsShowingPopup(), testCase.showsPopup);
        EXPECT_EQ(IsShown("login"), !testCase.showsPopup);
        if (!testCase.showsPopup) {
            // The buttons must be usable again, or the player couldn't retry.
            EXPECT_TRUE(FindObject("login/GuestloginBTN")->Get<Button>()->IsEnabled());
        }
        EXPECT_FALSE(HasRequestedScene("channelscene_new"));
        // The next round opens a new scene, so the objects of this one have to go first.
        DestroyNow(root);
        servers.answers[method] = usualAnswer;
    }
}

TEST_F(LoginSceneTest, ALostConnectionRestartsTheLogin) {
    // The first case stops before XJ_AUTH_ENTER, so its entry answer isn't reached. A null entry
    // answer means that the server stays silent.
    const struct {
        const char *moment, *guestAnswer, *entryAnswer;
    } cases[] = {
        {"at the login buttons", kDeviceHasNoGuest, R"({"RS":0})"},
        {"at the nickname popup", kDeviceHasGuest, R"({"RS":2505})"},
        {"while the server hasn't answered", kDeviceHasGuest, nullptr},
    };
    for (const auto& testCase : cases) {
        SetAnswer("CHECK_EXIST_GUEST", testCase.guestAnswer);
        // Removes the answer of the previous round, because a request without an entry here is
        // left unanswered.
        servers.answers.erase("FUNC_ANS_XJ_AUTH_ENTER");
        if (testCase.entryAnswer) SetAnswer("XJ_AUTH_ENTER", testCase.entryAnswer);
        OpenScene();
        // Drops the messages from the opening, so that the check below sees what the lost
        // connection has caused.
        stage.TakeLog();
        servers.SendEvent("AuthHub", HubTransport::EventType::Closed);
        stage.RunFrames(20);
        // The scene is loaded again once the player has confirmed the popup about the lost
        // connection.
        ConfirmPopup();
        EXPECT_TRUE(HasRequestedScene("mobileloginscene_new")) << testCase.moment;
        DestroyNow(root);
    }
}

TEST_F(LoginSceneTest, ClosedServersShowTheMaintenanceSceneAtEveryStep) {
    // With a guest account, opening the scene runs through all four steps without a click.
    SetAnswer("CHECK_EXIST_GUEST", kDeviceHasGuest);
    for (const char* step : {"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}) {
        // 1006 is the answer of closed servers. The other steps keep their usual answers, so the
        // login gets as far as this step.
        const std::string usualAnswer =
            std::exchange(servers.answers[std::string("FUNC_ANS_") + step], R"({"RS":1006})");
        OpenScene();
        EXPECT_TRUE(HasRequestedScene("serverCheckScene")) << step;
        DestroyNow(root);
        SetAnswer(step, usualAnswer);
    }
}

// ---- versions and regions ----

// The client only restarts for new content, and not if the newest version can't be found out.
TEST_F(LoginSceneTest, NewContentRestartsTheClient) {
    SetAnswer("CHECK_EXIST_GUEST", kDeviceHasGuest);
    BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
    // Builds the config as the server sends it. The raw strings end in a quote that belongs to the
    // JSON, so config("7", "9") contains "Version":"7","TableVersion":"9".
    const auto config = [](const std::string& version, const std::string& tables) {
        return R"({"AOS":{"US":{"production":{"BinaryVersion":"1.0.0","Version":")" + version +
               R"(","TableVersion":")" + tables + "\"}}}}";
    };
    auto& service = ServiceManager::Instance();
    service.SetServiceRegion("US");
    // The client now runs with content version 7 and table version 8, which the answers below are
    // compared with.
    service.platformConfig = service.ParsePlatformConfig(config("7", "8"));
    // A change of either number leads to firstScene. An answer without versions, or none at all,
    // lets the login go on.
    const struct {
        HttpResponse answer;
        const char* nextScene;
    } cases[] = {
        {{.status = 200, .body = config("7", "8")}, "channelscene_new"},
        {{.status = 200, .body = config("7", "9")}, "firstScene"},
        {{.status = 200, .body = config("8", "8")}, "firstScene"},
        {{.status = 200, .body = "{}"}, "channelscene_new"},
        {{.status = 0, .error = "Connection refused"}, "channelscene_new"},
    };
    for (const auto& testCase : cases) {
        Http::SetMockServer([&](const HttpRequest&) { return testCase.answer; });
        OpenScene();
        EXPECT_TRUE(HasRequestedScene(testCase.nextScene)) << testCase.answer.body;
        DestroyNow(root);
    }
}

// A new major version is required. Other updates can be declined in a popup with two buttons.
TEST_F(LoginSceneTest, AnUpdateOfTheAppIsOffered) {
    // The parts are compared as numbers from left to right: 1.2.10 is newer than 1.2.9, although
    // it comes first as text, and 1.3.0 is newer than 1.2.5. An older version on the server offers
    // nothing.
    const struct {
        const char *installedVersion, *newestVersion;
        ePopupType popup;
    } cases[] = {
        {"1.2.0", "2.0.0", ePopupType::OneButton},  {"1.2.0", "1.3.0", ePopupType::TwoButton},
        {"1.2.0", "1.2.1", ePopupType::TwoButton},  {"1.3.0", "1.2.5", ePopupType::NoneButton},
        {"2.0.0", "1.9.9", ePopupType::NoneButton}, {"1.2.10", "1.2.9", ePopupType::NoneButton},
    };
    for (const auto& testCase : cases) {
        SCOPED_TRACE(std::string(testCase.installedVersion) + " " + testCase.newestVersion);
        Application::Instance().version = testCase.installedVersion;
        ServiceManager::Instance().platformConfig.BuildVersion = testCase.newestVersion;
        OpenScene();
        // No popup may exist if there is no update, hence the null checks below.
        const auto popup = stage.world.Find<CommonPopup>();
        const bool hasOneButton = popup && popup->_oneBtnSet._gameObject->IsActive();
        const bool hasTwoButtons = popup && popup->_twoBtnSet._gameObject->IsActive();
        // The login must not start behind an open popup. Without one, CHECK_EXIST_GUEST has been
        // sent by now. Taking the requests also clears them for the next round.
        const bool hasWaited = TakeRequests().empty();
        EXPECT_EQ(hasOneButton, testCase.popup == ePopupType::OneButton);
        EXPECT_EQ(hasTwoButtons, testCase.popup == ePopupType::TwoButton);
        EXPECT_EQ(hasWaited, testCase.popup != ePopupType::NoneButton);
        DestroyNow(root);
    }

    Application::Instance().version = "1.2.0";
    ServiceManager::Instance().platformConfig.BuildVersion = "1.3.0";
    Settings::Instance().Set("TermsOfService", 0);
    OpenScene();
    // Declining is possible here because only the second part of the version differs.
    stage.Tap(stage.world.Find<CommonPopup>()->_twoBtnSet._cancelBtn);
    stage.RunFrames(20);
    EXPECT_TRUE(IsShown("terms/root")) << "declining the update has skipped the terms";
}

TEST_F(LoginSceneTest, TheRegionIsGuessedFromTheDevicesLocation) {
    // Portugal is given the region BR and France US. If the lookup fails, no region is selected
    // and the setting reads as empty.
    const struct {
        HttpResponse answer;
        bool isSelected;
        const char* region;
    } cases[] = {
        {{.status = 200, .body = R"({"ip":"1","country":"Portugal","cc":"PT"})"}, true, "BR"},
        {{.status = 200, .body = R"({"cc":"FR"})"}, true, "US"},
        {{.status = 0, .error = "no way"}, false, ""},
    };
    for (const auto& testCase : cases) {
        // A manager of its own for each case, so that a region selected before doesn't count.
        ServiceManager service;
        Http::SetMockServer([&](const HttpRequest&) { return testCase.answer; });
        client->RunCoroutine(service.GetIPInfo());
        // The lookup is a coroutine and needs some frames to finish before its result can be
        // checked.
        stage.RunFrames(5);
        EXPECT_EQ(service.IsRegionSelected(), testCase.isSelected);
        service.SaveRegionData();
        EXPECT_EQ(Settings::Instance().GetString("USER_REGION"), testCase.region);
        // The region is stored in the settings, which outlive the local manager. Without this, the
        // last case would read "US" instead of nothing.
        ServiceManager::ClearRegionData();
    }
    // The mock refers to a variable of the loop that no longer exists, so it must not be called
    // from here on.
    Http::SetMockServer(nullptr);
}

}  // namespace
