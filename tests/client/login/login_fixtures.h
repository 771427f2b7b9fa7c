// The login scene with its own layout, on mocked servers.
#pragma once

#include "client/core/blackboard.h"
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/login/xj_login_scene.h"
#include "client/net/manager.h"
#include "engine/assets/bundle.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

// The terms are accepted, and this device has no guest account yet. The servers accept every login, unless a
// test sets another answer.
//
//     OpenScene();
//     Click("login/GuestloginBTN");
//     ConfirmPopup();
//     EXPECT_EQ(TakeRequests(), (Strings{"CHECK_EXIST_GUEST", …}));
struct LoginTest : testing::Test {
    template <class T>
    using Ref = engine::Ref<T>;
    using Strings = std::vector<std::string>;

    // Members are built in the order of their declaration, so the mocked servers and the stage
    // exist before the client is created, and they outlive it.
    engine::MockHubServer servers;
    engine::TestApp stage;
    std::shared_ptr<engine::Bundle> sources = tools::MakeSourceBundle("content");
    Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    Ref<engine::SceneObject> root;  // the open scene's root

    // Sets up the usual case, which a test may change before it calls OpenScene().
    LoginTest() {
        using QivSignalR::Manager;
        stage.world.layers[5] = "UI";
        KeepAcrossScenes(&client->Owner());
        stage.RunFrames(1);
        Manager::Init();
        Manager::AddConnectAddress(QivSignalR::eConnectAddressType::auth, "auth_server", "http://auth");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        const auto popup = std::make_shared<engine::Template>();
        popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
        // BuiltIn() hands out a const bundle, so the cast is needed to add the popup's layout to
        // it.
        const_cast<engine::Bundle&>(engine::Bundle::BuiltIn()).Add("commonpopup", popup);
        // The list holds a single word, which is enough to refuse a nickname such as "Badword7".
        QivData::GameData::SetSlangNameTable(R"([{"Text":"badword"}])");
        // Both versions end up in the scene's label, here as "Ver : 1.0.3_US_1.0.0".
        ServiceManager::Instance().platformConfig.Version = "1.0.3_US";
        ServiceManager::Instance().platformConfig.BuildVersion = "1.0.0";
        for (const char* key : {"PrivacyPolicy", "TermsOfService"}) engine::Settings::Instance().Set(key, 1);
        SetAnswer("CHECK_EXIST_GUEST", R"({"RS":106})");
        SetAnswer("CREATE_GUEST", R"({"RS":0,"UKey":"a1","Token":"t"})");
        SetAnswer("GUEST_LOGIN", R"({"RS":0,"UKey":"a1","Token":"t2"})");
        SetAnswer("XJ_AUTH_ENTER", R"({"RS":0,"NN":"Anna","HashKey":"h"})");
        SetAnswer("XJ_SET_NICKNAME", R"({"RS":0})");
        SetAnswer("GAME_CHANNEL_LIST", R"({"RS":0,"ChList":[{"ChNum":1,"ChName":"Local"}]})");
    }
    ~LoginTest() override { stage.TakeLog(); }

    // Replaces an earlier answer to the same request and stays in force until the next change.
    void SetAnswer(const std::string& request, const std::string& json) {
        servers.answers["FUNC_ANS_" + request] = json;
    }
    // The requests that the client has sent since the last time.
    Strings TakeRequests() {
        constexpr std::string_view kPrefix = "FUNC_ANS_";
        Strings names;
        // The exchange leaves an empty list behind, so the next call reports newer requests only.
        // Methods without the prefix are dropped.
        for (const auto& request : std::exchange(servers.requests, {}))
            if (request.method.starts_with(kPrefix)) names.push_back(request.method.substr(kPrefix.size()));
        return names;
    }

    // ---- the screen ----

    void OpenScene() {
        root = Copy(tools::ReadSourceLayout("content", "scenes/mobileloginscene_new").get());
        // Gives the client time to send its first requests and to handle the mocked answers.
        stage.RunFrames(20);
    }
    // Paths begin below "UI Root". A wrong path throws, so callers can use the result without a
    // null check.
    Ref<engine::SceneObject> FindObject(const std::string& path) {
        const auto object = root->Child("UI Root/" + path);
        if (!object) throw std::runtime_error("no " + path);
        return object;
    }
    bool IsShown(const std::string& path) { return FindObject(path)->IsActive(); }
    void Click(const std::string& path) {
        stage.Tap(FindObject(path)->Get<engine::TouchArea>());
        stage.RunFrames(20);
    }
    void Write(const std::string& path, const std::string& text) {
        const auto input = FindObject(path)->Get<engine::TextInput>();
        // Without this, the text of an earlier attempt would stay in the field.
        input->text.clear();
        input->Type(text);
    }
    void PressKey(int key) {
        stage.SendKey(key, true);
        // The key stays down for one frame, so that the client can notice it.
        stage.RunFrames(1);
        stage.SendKey(key, false);
    }
    // Presses the button of the open popup that agrees.
    void ConfirmPopup() {
        // A CommonPopup must exist in the world by now. Its two button sets are alternatives, and
        // the active one is pressed.
        const auto popup = stage.world.Find<CommonPopup>();
        for (const auto* buttons : {&popup->_oneBtnSet, &popup->_twoBtnSet}) {
            if (!buttons->_gameObject->IsActive()) continue;
            stage.Tap(buttons->_confirmBtn);
            stage.RunFrames(20);
            return;
        }
        // FAIL() records the failure and leaves this method, but the calling test goes on.
        FAIL() << "no popup is open";
    }
    // Whether the client has changed to this scene. Tests have no scenes, so that the log names the missing
    // one.
    bool HasRequestedScene(const std::string& scene) {
        // Reading the log also empties it, so a second call doesn't find the same change again.
        // Ask once for each expected change.
        return stage.TakeLog().find(scene) != std::string::npos;
    }
};
