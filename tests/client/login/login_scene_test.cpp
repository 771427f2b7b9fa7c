#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/data/bundle_patcher.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/login/platform/facebook_sign_in_adapter.h"
#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "client/net/manager.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "engine/net/http.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using Texts = std::vector<std::string>;

namespace {

// The login scene as it is in the content, in front of servers that say what the test wants.
struct Login : testing::Test {
    MockHubServer servers;
    TestApp stage;
    std::shared_ptr<Bundle> sources = tools::OpenSources("content");
    Ref<QivClient> client = Create("GameMain")->Add<QivClient>();
    Ref<SceneObject> root;

    Login() {
        stage.world.layers[5] = "UI";
        KeepAcrossScenes(&client->Owner());
        stage.RunFrames(1);
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(eConnectAddressType::auth, "auth_server", "http://auth");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", Popup("ui_core/commonpopup"));
        QivData::GameData::SetSlangNameTable(R"([{"Text":"badword"}])");
        ServiceManager::Instance().platformConfig.Version = "1.0.3_US";
        ServiceManager::Instance().platformConfig.BuildVersion = "1.0.0";
        for (const char* key : {"PrivacyPolicy", "TermsOfService"}) Settings::Instance().Set(key, 1);
        Answer("CHECK_EXIST_GUEST", R"({"RS":106})");
        Answer("CREATE_GUEST", R"({"RS":0,"UKey":"a1","Token":"t"})");
        Answer("GUEST_LOGIN", R"({"RS":0,"UKey":"a1","Token":"t2"})");
        Answer("XJ_AUTH_ENTER", R"({"RS":0,"NN":"Anna","HashKey":"h"})");
        Answer("XJ_SET_NICKNAME", R"({"RS":0})");
        Answer("GAME_CHANNEL_LIST", R"({"RS":0,"ChList":[{"ChNum":1,"ChName":"Local"}]})");
    }
    ~Login() override { stage.TakeLog(); }

    static std::shared_ptr<Template> Popup(const std::string& layout) {
        const auto popup = std::make_shared<Template>();
        popup->root = tools::ReadSourceLayout("content", layout);
        return popup;
    }
    void Answer(const std::string& name, const std::string& json) {
        servers.answers["FUNC_ANS_" + name] = json;
    }
    void Enter() {
        root = Copy(tools::ReadSourceLayout("content", "scenes/mobileloginscene_new").get());
        stage.RunFrames(20);
    }
    Ref<SceneObject> FindObject(const std::string& path) {
        const auto object = root->Child("UI Root/" + path);
        if (!object) throw std::runtime_error("no " + path);
        return object;
    }
    bool Shows(const std::string& path) { return FindObject(path)->IsActive(); }
    void Click(const std::string& path) {
        stage.Tap(FindObject(path)->Get<TouchArea>());
        stage.RunFrames(20);
    }
    void Write(const std::string& path, const std::string& text) {
        const auto input = FindObject(path)->Get<TextInput>();
        input->text.clear();
        input->Type(text);
    }
    void Confirm() {  // the popup on screen
        const auto popup = stage.world.Find<CommonPopup>();
        for (const auto* set : {&popup->_oneBtnSet, &popup->_twoBtnSet})
            if (set->_gameObject->IsActive()) return stage.Tap(set->_confirmBtn), stage.RunFrames(20);
        FAIL() << "no popup";
    }
    Texts Asked() {
        Texts names;
        for (const auto& call : std::exchange(servers.requests, {}))
            if (call.method.starts_with("FUNC_ANS_")) names.push_back(call.method.substr(9));
        return names;
    }
    bool WentTo(const std::string& scene) {  // of which there are none here
        return stage.TakeLog().find(scene) != std::string::npos;
    }
    bool WentToChannels() { return WentTo("channelscene_new"); }
};

TEST_F(Login, AKnownDeviceSignsInByItself) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    Enter();
    EXPECT_EQ(Asked(), (Texts{"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
    EXPECT_TRUE(WentToChannels());
    EXPECT_FALSE(Shows("login"));
    const auto& me = MyInfo::Instance();
    EXPECT_EQ(me.UKey + me.XjToken + me.HashKey + me.NickName, "a1t2hAnna");
    EXPECT_EQ(root->FindDescendant("version")->Get<Label>()->text, "Ver : 1.0.3_US_1.0.0");
}

TEST_F(Login, ANewPlayerAcceptsTheTermsAndPicksAName) {
    Settings::Instance().Set("TermsOfService", 0);
    Answer("XJ_AUTH_ENTER", R"({"RS":2505,"HashKey":"h"})");
    Enter();
    EXPECT_EQ(Asked(), Texts());
    Click("terms/root/dialog/terms/box");
    Click("terms/root/dialog/confirm");
    EXPECT_TRUE(Shows("terms/root"));
    Click("terms/root/dialog/privacy/box");
    Click("terms/root/dialog/confirm");
    EXPECT_FALSE(Shows("terms/root"));
    EXPECT_EQ(Settings::Instance().GetInt("TermsOfService"), 1);
    EXPECT_EQ(Asked(), Texts{"CHECK_EXIST_GUEST"});

    Click("login/GuestloginBTN");
    Confirm();
    EXPECT_EQ(Asked(), (Texts{"CREATE_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER"}));
    const std::string plate = "nickNamePopup/root/dialog/";
    const std::pair<const char*, int> refused[] = {
        {"An na", 100714}, {"Ann", 100715}, {"Annañ", 100718}, {"Badword7", 100717}};
    for (const auto& [name, why] : refused) {
        Write(plate + "create/name", name);
        Click(plate + "create/okay");
        EXPECT_EQ(FindObject(plate + "fail/why")->Get<UILabelEx>()->stringID(), why) << name;
        Click(plate + "fail/okay");
    }
    const std::pair<const char*, int> failed[] = {
        {R"({"RS":110})", 100719}, {R"({"RS":1002})", 110145}, {R"({"RS":10000})", 100459}};
    for (const auto& [answer, why] : failed) {
        Answer("XJ_SET_NICKNAME", answer);
        Write(plate + "create/name", "Anna");
        Click(plate + "create/okay");
        EXPECT_EQ(FindObject(plate + "fail/why")->Get<UILabelEx>()->stringID(), why) << answer;
        Click(plate + "fail/okay");
    }
    Asked();
    Answer("XJ_SET_NICKNAME", R"({"RS":0})");
    Write(plate + "create/name", "Anna7 ");  // as phones suggest it
    Click(plate + "create/okay");
    EXPECT_EQ(Asked(), (Texts{"XJ_SET_NICKNAME", "GAME_CHANNEL_LIST"}));
    EXPECT_TRUE(WentToChannels());
    EXPECT_EQ(MyInfo::Instance().NickName, "Anna7");
}

// Whoever closes the popup can sign in otherwise, or go on with the same account.
TEST_F(Login, AnAccountWithoutANameIsFoundAgain) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    Answer("XJ_AUTH_ENTER", R"({"RS":2505})");
    Enter();
    Asked();
    Click("nickNamePopup/root/dialog/close");
    EXPECT_FALSE(Shows("nickNamePopup/root"));
    Click("login/GuestloginBTN");
    Confirm();
    EXPECT_EQ(Asked(), (Texts{"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER"}));
    EXPECT_TRUE(Shows("nickNamePopup/root"));

    Click("nickNamePopup/root/dialog/close");
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    EXPECT_TRUE(Shows("register")) << "there is nothing that he could leave behind";
}

TEST_F(Login, AGuestHearsThatANewAccountBeginsAnewAlsoAfterHisSignInFailed) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    Answer("XJ_AUTH_ENTER", R"({"RS":7})");
    Enter();
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    EXPECT_FALSE(Shows("register"));
    Confirm();
    EXPECT_TRUE(Shows("register"));
}

TEST_F(Login, AfterLoggingOutThePlayerChooses) {
    Blackboard::Instance().FromOption = true;
    Enter();
    EXPECT_EQ(Asked(), Texts());
    Click("login/GuestloginBTN");
    Confirm();  // there is no guest on this device any more
    EXPECT_EQ(Asked(), (Texts{"CHECK_EXIST_GUEST", "CREATE_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER",
                              "GAME_CHANNEL_LIST"}));
    EXPECT_FALSE(Blackboard::Instance().FromOption);
}

// Wherever it fails, the buttons are there again, or a popup says that the game ends.
TEST_F(Login, EveryFailureLeavesAWayOn) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    const struct {
        const char* request;
        const char* answer;
        bool popup;
    } cases[] = {
        {"CHECK_EXIST_GUEST", R"({"RS":7})", false}, {"CHECK_EXIST_GUEST", "<html>", false},
        {"GUEST_LOGIN", R"({"RS":7})", true},        {"XJ_AUTH_ENTER", R"({"RS":7})", false},
        {"GAME_CHANNEL_LIST", R"({"RS":7})", false}, {"GAME_CHANNEL_LIST", R"({"RS":0})", false},
    };
    for (const auto& each : cases) {
        const std::string method = std::string("FUNC_ANS_") + each.request;
        const std::string before = std::exchange(servers.answers[method], each.answer);
        QivSignalR::Manager::Close(eConnectAddressType::auth);
        Enter();
        EXPECT_EQ(PopupManager::IsShowingPopup(), each.popup) << each.request;
        EXPECT_EQ(Shows("login"), !each.popup) << each.request;
        EXPECT_TRUE(each.popup || FindObject("login/GuestloginBTN")->Get<Button>()->IsEnabled())
            << each.request;
        EXPECT_FALSE(WentToChannels()) << each.request;
        DestroyNow(root);
        servers.answers[method] = before;
    }
}

TEST_F(Login, ALostConnectionStartsTheLoginAnew) {
    const struct {
        const char *where, *known, *entry;
    } cases[] = {
        {"at the buttons", R"({"RS":106})", R"({"RS":0})"},
        {"at the name", R"({"RS":0,"UKey":"a1"})", R"({"RS":2505})"},
        {"before an answer", R"({"RS":0,"UKey":"a1"})", nullptr},
    };
    for (const auto& each : cases) {
        Answer("CHECK_EXIST_GUEST", each.known);
        servers.answers.erase("FUNC_ANS_XJ_AUTH_ENTER");
        if (each.entry) Answer("XJ_AUTH_ENTER", each.entry);
        Enter();
        stage.TakeLog();
        servers.SendEvent("AuthHub", HubTransport::EventType::Closed);
        stage.RunFrames(20);
        Confirm();
        EXPECT_TRUE(WentTo("mobileloginscene_new")) << each.where;
        DestroyNow(root);
    }
}

TEST_F(Login, ClosedServersSaySoAtEveryStep) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    for (const char* step : {"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}) {
        const std::string before =
            std::exchange(servers.answers[std::string("FUNC_ANS_") + step], R"({"RS":1006})");
        Enter();
        EXPECT_TRUE(WentTo("serverCheckScene")) << step;
        DestroyNow(root);
        Answer(step, before);
    }
}

TEST_F(Login, OnlyOtherContentMakesAllBeginAnew) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    BundlePatcher::CreateBundlePatcher(eDataLoaderType::Predownload);
    const auto config = [](const std::string& version, const std::string& tables) {
        return R"({"AOS":{"US":{"production":{"BinaryVersion":"1.0.0","Version":")" + version +
               R"(","TableVersion":")" + tables + "\"}}}}";
    };
    auto& service = ServiceManager::Instance();
    service.SetServiceRegion("US");
    service.platformConfig = service.ParsePlatformConfig(config("7", "8"));
    const struct {
        HttpResponse answer;
        const char* scene;
    } cases[] = {
        {{.status = 200, .body = config("7", "8")}, "channelscene_new"},
        {{.status = 200, .body = config("7", "9")}, "firstScene"},
        {{.status = 200, .body = config("8", "8")}, "firstScene"},
        {{.status = 200, .body = "{}"}, "channelscene_new"},
        {{.status = 0, .error = "Connection refused"}, "channelscene_new"},
    };
    for (const auto& each : cases) {
        Http::SetMockServer([&](const HttpRequest&) { return each.answer; });
        Enter();
        EXPECT_TRUE(WentTo(each.scene)) << each.answer.body;
        DestroyNow(root);
    }
}

TEST_F(Login, AnOlderAppIsToldOfTheNewOne) {
    const struct {
        const char *app, *build;
        ePopupType popup;
    } cases[] = {
        {"1.2.0", "2.0.0", ePopupType::OneButton},  {"1.2.0", "1.3.0", ePopupType::TwoButton},
        {"1.2.0", "1.2.1", ePopupType::TwoButton},  {"1.3.0", "1.2.5", ePopupType::NoneButton},
        {"2.0.0", "1.9.9", ePopupType::NoneButton}, {"1.2.10", "1.2.9", ePopupType::NoneButton},
    };
    for (const auto& each : cases) {
        Application::Instance().version = each.app;
        ServiceManager::Instance().platformConfig.BuildVersion = each.build;
        Enter();
        const auto popup = stage.world.Find<CommonPopup>();
        EXPECT_EQ(popup && popup->_oneBtnSet._gameObject->IsActive(), each.popup == ePopupType::OneButton);
        EXPECT_EQ(popup && popup->_twoBtnSet._gameObject->IsActive(), each.popup == ePopupType::TwoButton);
        EXPECT_EQ(Asked().empty(), each.popup != ePopupType::NoneButton) << each.app << " " << each.build;
        DestroyNow(root);
    }

    Application::Instance().version = "1.2.0";
    ServiceManager::Instance().platformConfig.BuildVersion = "1.3.0";
    Settings::Instance().Set("TermsOfService", 0);
    Enter();
    stage.Tap(stage.world.Find<CommonPopup>()->_twoBtnSet._cancelBtn);
    stage.RunFrames(20);
    EXPECT_TRUE(Shows("terms/root")) << "they hold for the older one, too";
}

// ---- accounts by e-mail ----

TEST_F(Login, ThePublishersAnswersLeadOn) {
    Enter();
    const auto pressTab = [&] {
        stage.SendKey(keys::Tab, true);
        stage.RunFrames(1);
        stage.SendKey(keys::Tab, false);
    };
    const struct {
        const char* answer;
        int text;      // of the popup
        bool cleared;  // the fields
        const char* next;
    } cases[] = {
        {R"({"RS":2511,"XjCode":100})", 101146, false, ""},
        {R"({"RS":2511,"XjCode":5})", 101145, false, ""},
        {R"({"RS":0,"XjCode":100})", 0, true, ""},
        {R"({"RS":0,"XjCode":7,"UKey":"b2","XjToken":"x"})", 0, false, "XJ_BIND_USER_INFO"},
        {R"({"RS":0,"XjCode":0,"UKey":"b2","XjToken":"x"})", 0, false, "XJ_AUTH_ENTER"},
    };
    Answer("XJ_BIND_USER_INFO", R"({"RS":0,"XjCode":4})");
    for (const auto& each : cases) {
        Answer("XJ_AUTH", each.answer);
        Click("login/XJLoginBTN");
        stage.ui.Select(nullptr);
        pressTab();
        EXPECT_EQ(stage.ui.Selected(), FindObject("emailLogin/dialog/EmailInput"))
            << "he had touched the dialog";
        Write("emailLogin/dialog/EmailInput", " anna@yard.io ");
        Write("emailLogin/dialog/PasswordInput", "se cret");
        Asked();
        stage.SendKey(keys::Return, true);
        stage.RunFrames(1);
        stage.SendKey(keys::Return, false);
        ASSERT_FALSE(servers.requests.empty());
        EXPECT_NE(servers.requests[0].text.find(R"("Email":"anna@yard.io","PW":"secret")"),
                  std::string::npos);
        stage.RunFrames(20);
        EXPECT_EQ(PopupManager::IsShowingPopup(), each.text != 0) << each.answer;
        if (each.text != 0) {
            EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(each.text));
            pressTab();
            EXPECT_FALSE(stage.ui.Selected()) << "a password would be written behind it, for all to read";
            Confirm();
        }
        EXPECT_EQ(FindObject("emailLogin/dialog/PasswordInput")->Get<TextInput>()->text.empty(),
                  each.cleared);
        const Texts asked = Asked();
        EXPECT_EQ(asked.size() > 1 ? asked[1] : "", each.next) << each.answer;
    }
    EXPECT_EQ(MyInfo::Instance().UKey, "b2");
}

TEST_F(Login, NobodySignsInTwiceOnASlowLine) {
    Answer("XJ_AUTH", R"({"RS":0,"XjCode":0,"UKey":"b2","XjToken":"x"})");
    servers.answers.erase("FUNC_ANS_XJ_AUTH_ENTER");
    Enter();
    Click("login/XJLoginBTN");
    Write("emailLogin/dialog/EmailInput", "anna@yard.io");
    Write("emailLogin/dialog/PasswordInput", "secret");
    Asked();
    Click("emailLogin/dialog/ButtonGrid/LoginBtn");
    Click("emailLogin/dialog/ButtonGrid/LoginBtn");
    EXPECT_EQ(Asked(), (Texts{"XJ_AUTH", "XJ_AUTH_ENTER"}));
    Click("emailLogin/dialog/ExitBTN");
    Click("login/GuestloginBTN");
    EXPECT_FALSE(PopupManager::IsShowingPopup());
}

TEST_F(Login, WhoCameByMailCanSignInOtherwise) {
    Settings::Instance().Set("lastMail", "anna@yard.io");
    Answer("XJ_AUTH", R"({"RS":0,"XjCode":7,"UKey":"b2","XjToken":"x"})");
    Answer("XJ_BIND_USER_INFO", R"({"RS":0,"XjCode":0})");
    Enter();
    Write("emailLogin/dialog/PasswordInput", "secret");
    Click("emailLogin/dialog/ButtonGrid/LoginBtn");
    EXPECT_EQ(Asked(), (Texts{"XJ_AUTH", "XJ_BIND_USER_INFO", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
}

TEST_F(Login, TheBackKeyClosesWhatIsInFront) {
    Enter();
    const auto back = [&] {
        stage.SendKey(keys::Escape, true);
        stage.RunFrames(1);
        stage.SendKey(keys::Escape, false);
        stage.Advance(0.4);
    };
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    back();
    EXPECT_FALSE(FindObject("register")->IsActive());
    EXPECT_TRUE(FindObject("emailLogin")->IsActive());
    back();
    EXPECT_FALSE(FindObject("emailLogin")->IsActive());
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    back();
    EXPECT_TRUE(PopupManager::IsShowingPopup()) << "it asks whether to end the game";
}

TEST_F(Login, ANewAccountIsCheckedFieldByField) {
    Enter();
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    const std::string form = "register/dialog/";
    const auto fault = [&](const char* label) { return FindObject(form + label)->Get<UILabelEx>()->text; };
    const struct {
        const char *field, *text, *label, *fault;
    } steps[] = {
        {"EmailInput", "", "EmailError", "Please enter email"},
        {"EmailInput", "anna@yard", "EmailError", "Please enter a valid email address"},
        {"EmailInput", "anna@yard.", "EmailError", "Please enter a valid email address"},
        {"EmailInput", "anna@ya@rd.io", "EmailError", "Please enter a valid email address"},
        {"EmailInput", "anna@yard.io ", "RetypeEmailError", "Email does not match"},
        {"RetypeEmailInput", "anna@yard.io", "PasswordError", "Password is too short"},
        {"PasswordInput", "12345", "PasswordError", "Password is too short"},
        {"PasswordInput", "123456", "RetypePasswordError", "Password does not match"},
        {"RetypePasswordInput", "123456", "NicknameError", "NickName is too short"},
        {"NicknameInput", "Ann", "NicknameError", "NickName is too short"},
        {"NicknameInput", "Anna", "NicknameError", ""},
    };
    Answer("XJ_REGISTER", R"({"RS":2522})");  // it looks closer
    Asked();
    for (const auto& step : steps) {
        Write(form + step.field, step.text);
        Click(form + "ButtonOK");
        EXPECT_EQ(fault(step.label), step.fault) << step.text;
        EXPECT_EQ(servers.requests.empty(), *step.fault != 0) << step.text;
    }
    EXPECT_NE(servers.requests[0].text.find(R"("NN":"Anna","Birthday":"19700101","Newsletter":1)"),
              std::string::npos);
    EXPECT_EQ(stage.world.Find<CommonPopup>()->_contentLabel->text, UILabelEx::GetString(110133));
    Confirm();
    Answer("XJ_REGISTER", R"({"RS":112})");
    Click(form + "ButtonOK");
    EXPECT_TRUE(Shows("emailLogin"));  // the address has an account
    EXPECT_FALSE(Shows("register"));
}

TEST_F(Login, WhatIsWrittenTwiceIsComparedWhicheverIsMended) {
    Enter();
    Click("login/XJLoginBTN");
    Click("emailLogin/dialog/ButtonGrid/RegisterBtn");
    const std::string form = "register/dialog/";
    for (const std::string field : {"Email", "Password"}) {
        const auto matches = [&] {
            return FindObject(form + "Retype" + field + "Error")->Get<UILabelEx>()->text.empty();
        };
        Write(form + field + "Input", "anna@yard.io");
        EXPECT_TRUE(matches()) << "nothing stands there yet";
        Write(form + "Retype" + field + "Input", "anne@yard.io");
        EXPECT_FALSE(matches());
        Write(form + field + "Input", "anne@yard.io");
        EXPECT_TRUE(matches());
        Write(form + field + "Input", "anna@yard.io");
        EXPECT_FALSE(matches());
    }
}

// ---- outside providers ----

struct Library : PlatformDependency::FacebookLibrary {
    bool ready = false, signedIn = false, willing = true;
    std::string me = R"({"id":"f1","first_name":"Anna","last_name":"Otter","email":"anna@yard.io"})";

    bool IsInitialized() const override { return ready; }
    void Init(Handler<> done) override {
        ready = true;
        done();
    }
    void ActivateApp() override {}
    bool IsLoggedIn() const override { return signedIn; }
    std::string AccessToken() const override { return "f-token"; }
    void LogIn(const std::vector<std::string>&, OnResult result) override {
        signedIn = willing;
        result(Result{.cancelled = !willing});
    }
    void Get(const std::string&, OnResult result) override { result(Result{.json = me}); }
    void LogOut() override { signedIn = false; }
};

TEST_F(Login, FacebookSignsInWhereItsLibraryIs) {
    const auto library = std::make_shared<Library>();
    PlatformDependency::FacebookLibrary::Use(library);
    Answer("XJ_SOCIAL_AUTH", R"({"RS":0,"XjCode":0,"UKey":"f1","XjToken":"x"})");
    Enter();
    EXPECT_EQ(Asked(), Texts{"CHECK_EXIST_GUEST"});
    library->willing = false;
    Click("login/FacebookBTN");
    EXPECT_EQ(Asked(), Texts());
    EXPECT_TRUE(Shows("login"));
    library->willing = true;
    Click("login/FacebookBTN");
    EXPECT_NE(servers.requests[0].text.find(R"("Provider":1,"AccessToken":"f-token","Email":"anna@yard.io")"),
              std::string::npos);
    EXPECT_EQ(Asked(), (Texts{"XJ_SOCIAL_AUTH", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
    EXPECT_EQ(Blackboard::Instance().LastLoginType, QivServerCommon::AuthProtocol::FACEBOOK);

    DestroyNow(root);
    Answer("XJ_SOCIAL_AUTH", R"({"RS":7,"XjCode":7})");  // the birthday is asked for whatever else is wrong
    Answer("XJ_BIND_USER_INFO", R"({"RS":0,"XjCode":0})");
    Enter();
    EXPECT_EQ(Asked(), (Texts{"XJ_SOCIAL_AUTH", "XJ_BIND_USER_INFO", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
}

TEST_F(Login, WithoutProvidersTheirButtonsGiveUp) {
    ServiceManager::Instance().servicePlatform = eServicePlatform::mobile_ios;
    Enter();
    Asked();
    for (const char* button : {"login/FacebookBTN", "login/AppleBTN"}) {
        Click(button);
        EXPECT_EQ(Asked(), Texts()) << button;
        EXPECT_TRUE(Shows("login")) << button;
    }
}

TEST_F(Login, TheRegionCanBeGuessed) {
    const struct {
        HttpResponse answer;
        bool selected;
        const char* region;  // none: no row has it
    } cases[] = {
        {{.status = 200, .body = R"({"ip":"1","country":"Portugal","cc":"PT"})"}, true, "BR"},
        {{.status = 200, .body = R"({"cc":"FR"})"}, true, "US"},
        {{.status = 0, .error = "no way"}, false, ""},
    };
    for (const auto& each : cases) {
        ServiceManager service;
        Http::SetMockServer([&](const HttpRequest&) { return each.answer; });
        client->RunCoroutine(service.GetIPInfo());
        stage.RunFrames(5);
        EXPECT_EQ(service.IsRegionSelected(), each.selected);
        service.SaveRegionData();
        EXPECT_EQ(Settings::Instance().GetString("USER_REGION"), each.region);
        ServiceManager::ClearRegionData();
    }
    Http::SetMockServer(nullptr);
}

}  // namespace
