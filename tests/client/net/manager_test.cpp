#include "client/net/manager.h"

#include "client/core/qiv_client.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/login/my_info.h"
#include "client/net/protocol/mail_protocol.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"

using namespace QivSignalR;
using namespace QivServerCommon::LobbyProtocol;
using EventType = engine::HubTransport::EventType;
using Lines = std::vector<std::string>;

namespace {

struct Hubs : testing::Test, engine::Object {
    engine::MockHubServer servers;
    engine::TestApp stage;
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    Lines calledHandlers;

    Hubs() {
        MyInfo::Instance().UKey = "me";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        Manager::AddConnectAddress(eConnectAddressType::chatLobby, "chat_lobby_server", "http://chat");
    }
    void Connect() {
        Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, RecordingHandler("connected"), {},
                         {this, [this](bool, SignalR::Reason reason) {
                              calledHandlers.push_back("closed " + std::to_string(static_cast<int>(reason)));
                          }});
        stage.RunFrames(1);
    }
    engine::Handler<> RecordingHandler(const std::string& what) {
        return {this, [this, what] { calledHandlers.push_back(what); }};
    }
    bool AskMails(bool ignoreUiEvent = true, eHubType hub = eHubType::lobby) {
        const auto answered = [this](const ANS_MAILBOX_LIST& answer) {
            calledHandlers.push_back("mails " + std::to_string(answer.RS) +
                                     (InputBlocked() ? " blocked" : ""));
        };
        return Manager::Request<ANS_MAILBOX_LIST>(hub, REQ_MAILBOX_LIST(), {this, answered}, ignoreUiEvent);
    }
    bool InputBlocked() const { return stage.ui.blocked; }
};

TEST_F(Hubs, ARequestCarriesTheAccountAndIsAnsweredInALaterFrame) {
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0})";
    Connect();
    EXPECT_TRUE(AskMails());
    EXPECT_EQ(servers.requests.back().hub, "LobbyHub");
    EXPECT_EQ(servers.requests.back().method, "FUNC_ANS_MAILBOX_LIST");
    EXPECT_EQ(servers.requests.back().text, R"({"UKey":"me","H":0,"LUID":0,"MT":0})");
    EXPECT_EQ(calledHandlers, Lines{"connected"});
    EXPECT_TRUE(InputBlocked());
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers.back(), "mails 0 blocked");
    EXPECT_FALSE(InputBlocked());
}

// However it goes, the caller hears once, and the screens take input again.
TEST_F(Hubs, EveryRequestEndsOnce) {
    const std::string method = "FUNC_ANS_MAILBOX_LIST";
    struct Case {
        const char* name;
        std::function<void()> before, after;
        double seconds;
        std::string result;
    };
    const auto answer = [&](std::string text) {
        return [this, method, text] { servers.answers[method] = text; };
    };
    const auto nothing = [] {};
    const Case cases[] = {
        {"refused", answer(R"({"RS":7})"), nothing, 0.1, "mails 7"},
        {"empty", answer(""), nothing, 0.1, "mails 10000"},
        {"a web page", answer("<html>502</html>"), nothing, 0.1, "mails 10000"},
        {"damaged", answer(R"({"RS":0,"ML":5})"), nothing, 0.1, "mails 10000"},
        {"failed call", [&] { servers.failingMethods.insert(method); }, nothing, 0.1, "mails 10000"},
        {"lost", nothing, [&] { servers.SendEvent("LobbyHub", EventType::Closed); }, 0.1, "mails 10000"},
        {"silence", nothing, nothing, 30.1, "mails 10000"},
        {"not connected", [&] { Manager::CloseAll(); }, nothing, 0.1, "mails 10000"},
    };
    for (const Case& now : cases) {
        SCOPED_TRACE(now.name);
        Connect();
        now.before();
        calledHandlers.clear();
        AskMails();
        EXPECT_TRUE(calledHandlers.empty());
        now.after();
        stage.Advance(now.seconds);
        std::erase_if(calledHandlers, [](const auto& line) { return !line.starts_with("mails"); });
        EXPECT_EQ(calledHandlers, Lines{now.result + " blocked"});
        EXPECT_FALSE(InputBlocked());
        stage.TakeLog();
        servers.answers.clear();
        servers.failingMethods.clear();
        Manager::CloseAll();
    }
}

struct LoadingOverlay : Hubs {
    engine::Ref<engine::SceneObject> screens;

    LoadingOverlay() {
        const auto veil = engine::Template::Read("subloading", [](const std::string&) {
            return std::optional<std::string>(
                R"({"name": "subloading", "AlphaTween": {"duration": 0.1, "enabled": false}, "children": [{"Label": {}}]})");
        });
        const_cast<engine::Bundle&>(engine::Bundle::BuiltIn()).Add("subloading", veil);
        EnterScene(QivClient::eLobby);
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game");
        Manager::Connect(eConnectAddressType::game, {eHubType::game}, {});
        Connect();
    }
    ~LoadingOverlay() override { stage.TakeLog(); }

    void EnterScene(QivClient::USER_STAYS_SCENE scene) {
        client->UserSceneStays = scene;
        if (screens) engine::DestroyNow(screens);
        screens = engine::Create("UI Root");
    }
    std::string OverlayText() {
        stage.Advance(0.2);
        const auto shown = screens->Child("subloading");
        return shown && shown->IsActive() ? shown->FindInDescendants<engine::Label>()->text : "";
    }
};

TEST_F(LoadingOverlay, TellsWhoseTouchesWait) {
    AskMails();
    stage.Advance(0.7);
    EXPECT_EQ(OverlayText(), "");
    stage.Advance(0.1);
    EXPECT_NE(OverlayText(), "");
    servers.SendEvent("LobbyHub", EventType::Closed);
    EXPECT_EQ(OverlayText(), "");
}

TEST_F(LoadingOverlay, FreesWhoeverWaitsForWhatHeCanDoWithout) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, {});
    stage.RunFrames(1);
    AskMails(true, eHubType::chatLobby);
    servers.SendEvent("LobbyChatHub", EventType::Interrupted);
    stage.Advance(1);
    EXPECT_NE(OverlayText(), "");
    calledHandlers.clear();
    stage.Advance(3);
    EXPECT_EQ(OverlayText(), "");
    EXPECT_FALSE(InputBlocked());
    EXPECT_EQ(calledHandlers, Lines()) << "the line may still bring it";
    servers.SendEvent("LobbyChatHub", EventType::Closed);
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers, Lines{"mails 10000"});
}

TEST_F(LoadingOverlay, StaysUntilTheLastLineIsBack) {
    for (const char* hub : {"LobbyHub", "GameHub"}) servers.SendEvent(hub, EventType::Interrupted);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!");
    servers.SendEvent("LobbyHub", EventType::Connected);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!") << "the other one isn't";
    EnterScene(QivClient::eChannel);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!");
    servers.SendEvent("GameHub", EventType::Connected);
    EXPECT_EQ(OverlayText(), "");
}

TEST_F(LoadingOverlay, LeavesAMatchThatGoesOnWithoutTheLobby) {
    servers.SendEvent("LobbyHub", EventType::Interrupted);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!");
    for (const auto scene : {QivClient::eLoading, QivClient::eGame}) {
        EnterScene(scene);
        EXPECT_EQ(OverlayText(), "");
    }
    EnterScene(QivClient::eResult);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!");
    Manager::CloseAll();
    EXPECT_EQ(OverlayText(), "");
}

// What was bought over a line that broke is not to be bought again.
TEST_F(Hubs, NobodyGivesUpWhileTheLineIsMended) {
    Connect();
    calledHandlers.clear();
    AskMails();
    stage.Advance(20);
    servers.SendEvent("LobbyHub", EventType::Interrupted);
    stage.Advance(1);
    AskMails();
    stage.Advance(31);
    EXPECT_EQ(calledHandlers, Lines());
    servers.SendEvent("LobbyHub", EventType::Connected);
    stage.Advance(29);
    EXPECT_EQ(calledHandlers, Lines());
    stage.Advance(2);
    EXPECT_EQ(calledHandlers, (Lines{"mails 10000 blocked", "mails 10000 blocked"}));
    stage.TakeLog();
}

TEST_F(Hubs, WhoClosesTheConnectionHearsNothingMore) {
    Connect();
    calledHandlers.clear();
    AskMails();
    Manager::Close(eConnectAddressType::lobby);
    EXPECT_FALSE(InputBlocked());
    stage.Advance(31);
    EXPECT_TRUE(calledHandlers.empty());
    EXPECT_FALSE(servers.IsConnected("LobbyHub"));
}

TEST_F(Hubs, ConnectingToAnOpenServerKeepsTheConnection) {
    Connect();
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, RecordingHandler("again"));
    stage.RunFrames(2);
    EXPECT_EQ(calledHandlers, Lines{"connected"});
    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://other");
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, RecordingHandler("moved"));
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, RecordingHandler("moved, asked last"));
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers, (Lines{"connected", "moved, asked last"}));
    EXPECT_EQ(servers.connectedUrls, (Lines{"http://lobby", "http://other"}));

    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "");
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, RecordingHandler("nowhere"));
    EXPECT_FALSE(servers.IsConnected("LobbyHub"));
    EXPECT_TRUE(Manager::IsClosed(eConnectAddressType::lobby));
    stage.TakeLog();
}

TEST_F(Hubs, ALostConnectionSaysWhy) {
    servers.isReachable = false;
    Connect();
    servers.isReachable = true;
    Connect();
    servers.SendEvent("LobbyHub", EventType::Interrupted);
    stage.RunFrames(1);
    servers.SendEvent("LobbyHub", EventType::Closed);
    stage.RunFrames(1);
    Connect();
    servers.SendEvent("LobbyHub", EventType::Closed);
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers, (Lines{"closed 3", "connected", "closed 1", "connected", "closed 3"}));
    EXPECT_NE(stage.TakeLog().find("subloading"), std::string::npos) << "a veil tells it; there is none here";
}

TEST_F(Hubs, TheChatCountsAsClosedEvenWhenItIsOpen) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, {});
    stage.RunFrames(1);
    EXPECT_TRUE(Manager::IsClosed(eConnectAddressType::chatLobby));
    Manager::Close(eConnectAddressType::chatLobby);
    EXPECT_TRUE(servers.IsConnected("LobbyChatHub"));
}

TEST_F(Hubs, APushReachesEachHandlerOnceInOrderAlsoWhenOneFails) {
    Connect();
    const auto hear = [this](const std::string& who) {
        return OnPush(this, [this, who](engine::HubProxy&, const engine::HubMessage& push) {
            calledHandlers.push_back(who + " " + push.arguments.at(0));
            if (who == "b") throw std::runtime_error("b fails");
        });
    };
    calledHandlers.clear();
    const OnPush a = hear("a"), b = hear("b"), c = hear("c");
    for (const auto& handler : {a, b, c, a}) Manager::OnSyncAdd(eHubType::lobby, "SYNC_X", handler);
    servers.Push("LobbyHub", "SYNC_X", "1");
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers, (Lines{"a 1", "b 1", "c 1"}));
    EXPECT_NE(stage.TakeErrors().find("b fails"), std::string::npos);

    Manager::OnSyncRemove(eHubType::lobby, "SYNC_X", b);
    calledHandlers.clear();
    Manager::PushFakeMessage(eHubType::lobby, "SYNC_X", "2");
    EXPECT_EQ(calledHandlers, (Lines{"a 2", "c 2"}));

    Manager::OffAll(eHubType::lobby);
    servers.Push("LobbyHub", "SYNC_X", "3");
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers.size(), 2u);
}

}  // namespace
