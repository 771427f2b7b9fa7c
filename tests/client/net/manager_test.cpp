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

struct HubManager : testing::Test, engine::Object {
    engine::MockHubServer servers;
    engine::TestApp stage;
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    Lines calledHandlers;

    HubManager() {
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
    bool RequestMails(bool ignoreUiEvent = true, eHubType hub = eHubType::lobby) {
        const auto onAnswer = [this](const ANS_MAILBOX_LIST& answer) {
            calledHandlers.push_back("mails " + std::to_string(answer.RS) +
                                     (InputBlocked() ? " blocked" : ""));
        };
        return Manager::Request<ANS_MAILBOX_LIST>(hub, REQ_MAILBOX_LIST(), {this, onAnswer}, ignoreUiEvent);
    }
    bool InputBlocked() const { return stage.ui.isInputBlocked; }
};

TEST_F(HubManager, RequestsContainTheAccountKeyAndAreAnsweredInALaterFrame) {
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0})";
    Connect();
    EXPECT_TRUE(RequestMails());
    EXPECT_EQ(servers.requests.back().hub, "LobbyHub");
    EXPECT_EQ(servers.requests.back().method, "FUNC_ANS_MAILBOX_LIST");
    EXPECT_EQ(servers.requests.back().text, R"({"UKey":"me","H":0,"LUID":0,"MT":0})");
    EXPECT_EQ(calledHandlers, Lines{"connected"});
    EXPECT_TRUE(InputBlocked());
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers.back(), "mails 0 blocked");
    EXPECT_FALSE(InputBlocked());
}

// Whatever happens to a request, its handler is called once, and input is no longer blocked.
TEST_F(HubManager, EveryRequestEndsExactlyOnce) {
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
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        Connect();
        test.before();
        calledHandlers.clear();
        RequestMails();
        EXPECT_TRUE(calledHandlers.empty());
        test.after();
        stage.Advance(test.seconds);
        std::erase_if(calledHandlers, [](const auto& line) { return !line.starts_with("mails"); });
        EXPECT_EQ(calledHandlers, Lines{test.result + " blocked"});
        EXPECT_FALSE(InputBlocked());
        stage.TakeLog();
        servers.answers.clear();
        servers.failingMethods.clear();
        Manager::CloseAll();
    }
}

struct LoadingOverlay : HubManager {
    engine::Ref<engine::SceneObject> screens;

    LoadingOverlay() {
        const auto overlay = engine::Template::Read("subloading", [](const std::string&) {
            return std::optional<std::string>(
                R"({"name": "subloading", "AlphaTween": {"duration": 0.1, "enabled": false}, "children": [{"Label": {}}]})");
        });
        const_cast<engine::Bundle&>(engine::Bundle::BuiltIn()).Add("subloading", overlay);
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

TEST_F(LoadingOverlay, AppearsWhenARequestBlocksInputForLong) {
    RequestMails();
    stage.Advance(0.7);
    EXPECT_EQ(OverlayText(), "");
    stage.Advance(0.1);
    EXPECT_NE(OverlayText(), "");
    servers.SendEvent("LobbyHub", EventType::Closed);
    EXPECT_EQ(OverlayText(), "");
}

TEST_F(LoadingOverlay, DisappearsWhenASocialServerTakesTooLong) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, {});
    stage.RunFrames(1);
    RequestMails(true, eHubType::chatLobby);
    servers.SendEvent("LobbyChatHub", EventType::Interrupted);
    stage.Advance(1);
    EXPECT_NE(OverlayText(), "");
    calledHandlers.clear();
    stage.Advance(3);
    EXPECT_EQ(OverlayText(), "");
    EXPECT_FALSE(InputBlocked());
    EXPECT_EQ(calledHandlers, Lines()) << "the request ended although the connection may still be restored";
    servers.SendEvent("LobbyChatHub", EventType::Closed);
    stage.RunFrames(1);
    EXPECT_EQ(calledHandlers, Lines{"mails 10000"});
}

TEST_F(LoadingOverlay, StaysUntilAllConnectionsAreRestored) {
    for (const char* hub : {"LobbyHub", "GameHub"}) servers.SendEvent(hub, EventType::Interrupted);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!");
    servers.SendEvent("LobbyHub", EventType::Connected);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!") << "the game server's connection is still broken";
    EnterScene(QivClient::eChannel);
    EXPECT_EQ(OverlayText(), "Reconnecting!!!");
    servers.SendEvent("GameHub", EventType::Connected);
    EXPECT_EQ(OverlayText(), "");
}

TEST_F(LoadingOverlay, IsHiddenInAMatchThatNeedsNoLobby) {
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

// Otherwise a player would buy something again that the server has already sold.
TEST_F(HubManager, RequestsDoNotTimeOutWhileTheConnectionIsRestored) {
    Connect();
    calledHandlers.clear();
    RequestMails();
    stage.Advance(20);
    servers.SendEvent("LobbyHub", EventType::Interrupted);
    stage.Advance(1);
    RequestMails();
    stage.Advance(31);
    EXPECT_EQ(calledHandlers, Lines());
    servers.SendEvent("LobbyHub", EventType::Connected);
    stage.Advance(29);
    EXPECT_EQ(calledHandlers, Lines());
    stage.Advance(2);
    EXPECT_EQ(calledHandlers, (Lines{"mails 10000 blocked", "mails 10000 blocked"}));
    stage.TakeLog();
}

TEST_F(HubManager, ClosingTheConnectionDropsItsRequestsSilently) {
    Connect();
    calledHandlers.clear();
    RequestMails();
    Manager::Close(eConnectAddressType::lobby);
    EXPECT_FALSE(InputBlocked());
    stage.Advance(31);
    EXPECT_TRUE(calledHandlers.empty());
    EXPECT_FALSE(servers.IsConnected("LobbyHub"));
}

TEST_F(HubManager, ConnectingToAnOpenServerKeepsTheConnection) {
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

TEST_F(HubManager, CallbacksReceiveTheReasonOfALostConnection) {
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
    EXPECT_NE(stage.TakeLog().find("subloading"), std::string::npos)
        << "the loading screen, which this test doesn't have, wasn't asked for";
}

TEST_F(HubManager, TheChatCountsAsClosedEvenWhenItIsOpen) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, {});
    stage.RunFrames(1);
    EXPECT_TRUE(Manager::IsClosed(eConnectAddressType::chatLobby));
    Manager::Close(eConnectAddressType::chatLobby);
    EXPECT_TRUE(servers.IsConnected("LobbyChatHub"));
}

TEST_F(HubManager, PushHandlersAreCalledOnceAndInOrderEvenIfOneThrows) {
    Connect();
    const auto recordingHandler = [this](const std::string& name) {
        return OnPush(this, [this, name](engine::HubProxy&, const engine::HubMessage& push) {
            calledHandlers.push_back(name + " " + push.arguments.at(0));
            if (name == "b") throw std::runtime_error("b fails");
        });
    };
    calledHandlers.clear();
    const OnPush a = recordingHandler("a"), b = recordingHandler("b"), c = recordingHandler("c");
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
