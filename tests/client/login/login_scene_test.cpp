#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/text_filter.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "client/net/manager.h"
#include "engine/application/application.h"
#include "engine/assets/bundle.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "tests/hub_stand_in.h"
#include "tests/stage.h"
#include "tools/sources.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using Texts = std::vector<std::string>;

namespace {

// The login scene as it is in the content, in front of servers that say what the test wants.
struct Login : testing::Test {
    HubStandIn servers;
    Stage stage;
    std::shared_ptr<Bundle> sources = tools::OpenSources("content");
    Ref<QivClient> client = Create("GameMain")->Add<QivClient>();
    Ref<SceneObject> root;

    Login() {
        stage.world.layers[5] = "UI";
        Keep(&client->Owner());
        stage.Frames(1);
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(eConnectAddressType::auth, "auth_server", "http://auth");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", Popup("ui_core/commonpopup"));
        TextFilter::SlangFilter::Instance().AddSlangName("badword");
        ServiceManager::Instance().platformConfig.Version = "1.0.3_US";
        ServiceManager::Instance().platformConfig.BuildVersion = "1.0.0";
        for (const char* key : {"PrivacyPolicy", "TermsOfService"}) Settings::Now().Set(key, 1);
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
        stage.Frames(20);
    }
    Ref<SceneObject> At(const std::string& path) {
        const auto object = root->Child("UI Root/" + path);
        if (!object) throw std::runtime_error("no " + path);
        return object;
    }
    bool Shows(const std::string& path) { return At(path)->Active(); }
    void Click(const std::string& path) {
        stage.Tap(At(path)->Get<TouchArea>());
        stage.Frames(20);
    }
    void Write(const std::string& path, const std::string& text) {
        const auto input = At(path)->Get<Input>();
        input->text.clear();
        input->Type(text);
    }
    void Confirm() {  // the popup on screen
        const auto popup = stage.world.Find<CommonPopup>();
        for (const auto* set : {&popup->_oneBtnSet, &popup->_twoBtnSet})
            if (set->_gameObject->Active()) return stage.Tap(set->_confirmBtn), stage.Frames(20);
        FAIL() << "no popup";
    }
    Texts Asked() {
        Texts names;
        for (const auto& call : std::exchange(servers.sent, {}))
            if (call.method.starts_with("FUNC_ANS_")) names.push_back(call.method.substr(9));
        return names;
    }
    bool WentToChannels() {  // of which there are none here
        return stage.TakeLog().find("scene name : channelscene_new") != std::string::npos;
    }
};

TEST_F(Login, AKnownDeviceSignsInByItself) {
    Answer("CHECK_EXIST_GUEST", R"({"RS":0,"UKey":"a1"})");
    Enter();
    EXPECT_EQ(Asked(), (Texts{"CHECK_EXIST_GUEST", "GUEST_LOGIN", "XJ_AUTH_ENTER", "GAME_CHANNEL_LIST"}));
    EXPECT_TRUE(WentToChannels());
    EXPECT_FALSE(Shows("login"));
    const auto& me = MyInfo::Instance();
    EXPECT_EQ(me.UKey + me.XjToken + me.HashKey + me.NickName, "a1t2hAnna");
    EXPECT_EQ(root->Find("version")->Get<Label>()->text, "Ver : 1.0.3_US_1.0.0");
}

TEST_F(Login, ANewPlayerAcceptsTheTermsAndPicksAName) {
    Settings::Now().Set("TermsOfService", 0);
    Answer("XJ_AUTH_ENTER", R"({"RS":2505,"HashKey":"h"})");
    Enter();
    EXPECT_EQ(Asked(), Texts());
    Click("terms/root/dialog/terms/box");
    Click("terms/root/dialog/confirm");
    EXPECT_TRUE(Shows("terms/root"));
    Click("terms/root/dialog/privacy/box");
    Click("terms/root/dialog/confirm");
    EXPECT_FALSE(Shows("terms/root"));
    EXPECT_EQ(Settings::Now().Whole("TermsOfService"), 1);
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
        EXPECT_EQ(At(plate + "fail/why")->Get<UILabelEx>()->stringID(), why) << name;
        Click(plate + "fail/okay");
    }
    Answer("XJ_SET_NICKNAME", R"({"RS":110})");
    Write(plate + "create/name", "Anna");
    Click(plate + "create/okay");
    EXPECT_EQ(At(plate + "fail/why")->Get<UILabelEx>()->stringID(), 100719);
    Answer("XJ_SET_NICKNAME", R"({"RS":0})");
    Click(plate + "fail/okay");
    Write(plate + "create/name", "Anna7");
    Click(plate + "create/okay");
    EXPECT_EQ(Asked(), (Texts{"XJ_SET_NICKNAME", "XJ_SET_NICKNAME", "GAME_CHANNEL_LIST"}));
    EXPECT_TRUE(WentToChannels());
    EXPECT_EQ(MyInfo::Instance().NickName, "Anna7");
}

}  // namespace
