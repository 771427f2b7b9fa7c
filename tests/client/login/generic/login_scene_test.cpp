/*
 * Drives the steps of the generic login directly, with a mocked server and a screen that only
 * records calls. StartProcess asks whether the device has an account, and then either logs in or
 * hands over to the screen. The second test skips that question and checks what a successful login
 * stores.
 */
#include "client/login/generic/login_scene.h"

#include "client/core/ui/message_manager.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "engine/application/application.h"
#include "engine/assets/settings.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"

using namespace engine;
using Strings = std::vector<std::string>;

namespace {

// Records what the login asks the screen to do.
struct MockScreen : LoginUI {
    using LoginUI::LoginUI;
    // In the order of the calls, so that a test can compare the whole list at once.
    Strings calls;
    void Show() override { calls.push_back("show"); }
    void CreateAccountSequence() override { calls.push_back("create account"); }
};

// The steps of the generic login, without its scene.
struct GenericLogin : testing::Test {
    MockHubServer servers;
    TestApp stage;
    Ref<Component> runner = Create("runner")->Add<MessageManager>();
    FirstLogin login;
    // Declared after the login and the runner, because its constructor takes both. It is therefore
    // destroyed before them.
    Owned<MockScreen> screen{new MockScreen(&login, runner, Create("screen"))};

    GenericLogin() {
        using namespace QivSignalR;
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::auth, "auth_server", "http://auth");
        Manager::Connect(eConnectAddressType::auth, {eHubType::auth}, {});
        stage.RunFrames(2);
        // The login needs the screen twice: as the object it calls, and as the receiver of the
        // login's response, which the mock doesn't override.
        login._loginUI = screen.get();
        login.SetLoginResponseCallback({screen.get(), &LoginUI::OnLoginResponse});
    }
    ~GenericLogin() override { stage.TakeLog(); }
};

TEST_F(GenericLogin, ANewAccountIsOnlyOfferedIfTheServerKnowsNoneForTheDevice) {
    const struct {
        const char* answer;
        Strings screenCalls;
        int loginCount;
    } cases[] = {
        {R"({"RS":0,"existed":1})", {}, 1},
        {R"({"RS":0,"existed":0})", {"create account"}, 0},
        {R"({"RS":7})", {"show"}, 0},  // the server can't tell, so that the device may have an account
    };
    for (const auto& testCase : cases) {
        servers.answers["FUNC_ANS_IS_EXISTED_ACCOUNT"] = testCase.answer;
        // Requests and calls are cleared for each case, or the login of the first one would be
        // counted in the others.
        servers.requests.clear();
        screen->calls.clear();
        runner->RunCoroutine(login.StartProcess("device"));
        stage.RunFrames(5);
        EXPECT_EQ(screen->calls, testCase.screenCalls) << testCase.answer;
        EXPECT_EQ(
            std::ranges::count(servers.requests, "FUNC_ANS_LOGIN_AUTH", &MockHubServer::Request::method),
            testCase.loginCount);
    }
}

TEST_F(GenericLogin, TheFirstLoginOnADeviceIsStored) {
    servers.answers["FUNC_ANS_LOGIN_AUTH"] = R"({"RS":0,"UKey":"a1","NN":"Anna","SKey":"s","HashKey":"h"})";
    // StartProcess isn't run here, so the test sets the device's ID itself before the login.
    login.CurrUUID = "device";
    login.LoginToAuth();
    stage.RunFrames(2);
    EXPECT_EQ(MyInfo::Instance().NickName, "Anna");
    EXPECT_EQ(MyInfo::Instance().SKey, "s");
    EXPECT_EQ(engine::Settings::Instance().GetInt("firstlogingift"), 1);
}

}  // namespace
