#include "client/login/generic/login_scene.h"

#include "client/core/ui/message_manager.h"
#include "client/login/my_info.h"
#include "client/login/options/option_popups.h"
#include "client/net/manager.h"
#include "engine/application/application.h"
#include "engine/assets/settings.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"

using namespace engine;
using Texts = std::vector<std::string>;

namespace {

// The procedures behind the generic login scene, with a screen that only notes what it is asked for.
struct Screen : LoginUI {
    using LoginUI::LoginUI;
    Texts asked;
    void Show() override { asked.push_back("show"); }
    void CreateAccountSequence() override { asked.push_back("create"); }
};

struct Procedures : testing::Test {
    MockHubServer servers;
    TestApp stage;
    Ref<Component> runner = Create("runner")->Add<MessageManager>();
    FirstLogin login;
    Owned<Screen> screen{new Screen(&login, runner, Create("screen"))};

    Procedures() {
        using namespace QivSignalR;
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::auth, "auth_server", "http://auth");
        Manager::Connect(eConnectAddressType::auth, {eHubType::auth}, {});
        stage.RunFrames(2);
        login._loginUI = screen.get();
        login.SetLoginResponseCallback({screen.get(), &LoginUI::OnLoginResponse});
    }
    ~Procedures() override { stage.TakeLog(); }
};

TEST_F(Procedures, ADeviceIsKnownOrNotOrNobodyCanSay) {
    const struct {
        const char* answer;
        Texts asked;
        int logins;
    } cases[] = {
        {R"({"RS":0,"existed":1})", {}, 1},
        {R"({"RS":0,"existed":0})", {"create"}, 0},
        {R"({"RS":7})", {"show"}, 0},  // no reason to make a second account
    };
    for (const auto& each : cases) {
        servers.answers["FUNC_ANS_IS_EXISTED_ACCOUNT"] = each.answer;
        servers.requests.clear();
        screen->asked.clear();
        runner->RunCoroutine(login.StartProcess("device"));
        stage.RunFrames(5);
        EXPECT_EQ(screen->asked, each.asked) << each.answer;
        EXPECT_EQ(
            std::ranges::count(servers.requests, "FUNC_ANS_LOGIN_AUTH", &MockHubServer::Request::method),
            each.logins);
    }
}

TEST_F(Procedures, TheFirstLoginIsRemembered) {
    servers.answers["FUNC_ANS_LOGIN_AUTH"] = R"({"RS":0,"UKey":"a1","NN":"Anna","SKey":"s","HashKey":"h"})";
    login.CurrUUID = "device";
    login.LoginToAuth();
    stage.RunFrames(2);
    EXPECT_EQ(MyInfo::Instance().NickName, "Anna");
    EXPECT_EQ(MyInfo::Instance().SKey, "s");
    EXPECT_EQ(engine::Settings::Instance().GetInt("firstlogingift"), 1);
}

TEST(OptionPopups, AnswerOnce) {
    TestApp stage;
    Object owner;
    int okays = 0, cancels = 0;
    const auto object = Create("popup");
    const auto popup = object->Add<OptionConfirmPopup>();
    popup->notice = object->Add<Label>();
    const auto show = [&] { popup->Show("Sure?", {&owner, [&] { ++okays; }}, {&owner, [&] { ++cancels; }}); };
    show();
    popup->OnClickOk();
    popup->OnClickOk();
    EXPECT_FALSE(object->IsLocallyActive());
    show();
    popup->OnClickCancel();
    EXPECT_EQ(okays, 1);
    EXPECT_EQ(cancels, 1);
}

}  // namespace
