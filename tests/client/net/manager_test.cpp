#include "client/net/manager.h"

#include "client/core/qiv_client.h"
#include "client/core/ui/ignore_ui_event_manager.h"
#include "client/login/my_info.h"
#include "client/net/protocol/mail_protocol.h"
#include "engine/assets/bundle.h"
#include "engine/assets/template.h"
#include "tests/hub_stand_in.h"
#include "tests/stage.h"

using namespace QivSignalR;
using namespace QivServerCommon::LobbyProtocol;
using EventType = engine::HubTransport::EventType;
using Lines = std::vector<std::string>;

namespace {

struct Hubs : testing::Test, engine::Object {
    engine::HubStandIn servers;
    engine::Stage stage;
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    Lines heard;

    Hubs() {
        MyInfo::Instance().UKey = "me";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        Manager::AddConnectAddress(eConnectAddressType::chatLobby, "chat_lobby_server", "http://chat");
    }
    void Connect() {
        Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, Hears("connected"), {},
                         {this, [this](bool, SignalR::Reason reason) {
                              heard.push_back("closed " + std::to_string(static_cast<int>(reason)));
                          }});
        stage.Frames(1);
    }
    engine::Handler<> Hears(const std::string& what) {
        return {this, [this, what] { heard.push_back(what); }};
    }
    bool AskMails(bool ignoreUiEvent = true, eHubType hub = eHubType::lobby) {
        const auto answered = [this](const ANS_MAILBOX_LIST& answer) {
            heard.push_back("mails " + std::to_string(answer.RS) + (InputBlocked() ? " blocked" : ""));
        };
        return Manager::Request<ANS_MAILBOX_LIST>(hub, REQ_MAILBOX_LIST(), {this, answered}, ignoreUiEvent);
    }
    bool InputBlocked() const { return stage.ui.blocked; }
};

TEST_F(Hubs, ARequestCarriesTheAccountAndIsAnsweredInALaterFrame) {
    servers.answers["FUNC_ANS_MAILBOX_LIST"] = R"({"RS":0})";
    Connect();
    EXPECT_TRUE(AskMails());
    EXPECT_EQ(servers.sent.back().hub, "LobbyHub");
    EXPECT_EQ(servers.sent.back().method, "FUNC_ANS_MAILBOX_LIST");
    EXPECT_EQ(servers.sent.back().text, R"({"UKey":"me","H":0,"LUID":0,"MT":0})");
    EXPECT_EQ(heard, Lines{"connected"});
    EXPECT_TRUE(InputBlocked());
    stage.Frames(1);
    EXPECT_EQ(heard.back(), "mails 0 blocked");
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
        {"failed call", [&] { servers.failing.insert(method); }, nothing, 0.1, "mails 10000"},
        {"lost", nothing, [&] { servers.Say("LobbyHub", EventType::Closed); }, 0.1, "mails 10000"},
        {"silence", nothing, nothing, 30.1, "mails 10000"},
        {"not connected", [&] { Manager::CloseAll(); }, nothing, 0.1, "mails 10000"},
    };
    for (const Case& now : cases) {
        SCOPED_TRACE(now.name);
        Connect();
        now.before();
        heard.clear();
        AskMails();
        EXPECT_TRUE(heard.empty());
        now.after();
        stage.Advance(now.seconds);
        std::erase_if(heard, [](const auto& line) { return !line.starts_with("mails"); });
        EXPECT_EQ(heard, Lines{now.result + " blocked"});
        EXPECT_FALSE(InputBlocked());
        stage.TakeLog();
        servers.answers.clear();
        servers.failing.clear();
        Manager::CloseAll();
    }
}

struct Veil : Hubs {
    engine::Ref<engine::SceneObject> screens;

    Veil() {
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
    ~Veil() override { stage.TakeLog(); }

    void EnterScene(QivClient::USER_STAYS_SCENE scene) {
        client->UserSceneStays = scene;
        if (screens) engine::DestroyNow(screens);
        screens = engine::Create("UI Root");
    }
    std::string Says() {
        stage.Advance(0.2);
        const auto shown = screens->Child("subloading");
        return shown && shown->IsActive() ? shown->FindInDescendants<engine::Label>()->text : "";
    }
};

TEST_F(Veil, TellsWhoseTouchesWait) {
    AskMails();
    stage.Advance(0.7);
    EXPECT_EQ(Says(), "");
    stage.Advance(0.1);
    EXPECT_NE(Says(), "");
    servers.Say("LobbyHub", EventType::Closed);
    EXPECT_EQ(Says(), "");
}

TEST_F(Veil, FreesWhoeverWaitsForWhatHeCanDoWithout) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, {});
    stage.Frames(1);
    AskMails(true, eHubType::chatLobby);
    servers.Say("LobbyChatHub", EventType::Interrupted);
    stage.Advance(1);
    EXPECT_NE(Says(), "");
    heard.clear();
    stage.Advance(3);
    EXPECT_EQ(Says(), "");
    EXPECT_FALSE(InputBlocked());
    EXPECT_EQ(heard, Lines()) << "the line may still bring it";
    servers.Say("LobbyChatHub", EventType::Closed);
    stage.Frames(1);
    EXPECT_EQ(heard, Lines{"mails 10000"});
}

TEST_F(Veil, StaysUntilTheLastLineIsBack) {
    for (const char* hub : {"LobbyHub", "GameHub"}) servers.Say(hub, EventType::Interrupted);
    EXPECT_EQ(Says(), "Reconnecting!!!");
    servers.Say("LobbyHub", EventType::Connected);
    EXPECT_EQ(Says(), "Reconnecting!!!") << "the other one isn't";
    EnterScene(QivClient::eChannel);
    EXPECT_EQ(Says(), "Reconnecting!!!");
    servers.Say("GameHub", EventType::Connected);
    EXPECT_EQ(Says(), "");
}

TEST_F(Veil, LeavesAMatchThatGoesOnWithoutTheLobby) {
    servers.Say("LobbyHub", EventType::Interrupted);
    EXPECT_EQ(Says(), "Reconnecting!!!");
    for (const auto scene : {QivClient::eLoading, QivClient::eGame}) {
        EnterScene(scene);
        EXPECT_EQ(Says(), "");
    }
    EnterScene(QivClient::eResult);
    EXPECT_EQ(Says(), "Reconnecting!!!");
    Manager::CloseAll();
    EXPECT_EQ(Says(), "");
}

// What was bought over a line that broke is not to be bought again.
TEST_F(Hubs, NobodyGivesUpWhileTheLineIsMended) {
    Connect();
    heard.clear();
    AskMails();
    stage.Advance(20);
    servers.Say("LobbyHub", EventType::Interrupted);
    stage.Advance(1);
    AskMails();
    stage.Advance(31);
    EXPECT_EQ(heard, Lines());
    servers.Say("LobbyHub", EventType::Connected);
    stage.Advance(29);
    EXPECT_EQ(heard, Lines());
    stage.Advance(2);
    EXPECT_EQ(heard, (Lines{"mails 10000 blocked", "mails 10000 blocked"}));
    stage.TakeLog();
}

TEST_F(Hubs, WhoClosesTheConnectionHearsNothingMore) {
    Connect();
    heard.clear();
    AskMails();
    Manager::Close(eConnectAddressType::lobby);
    EXPECT_FALSE(InputBlocked());
    stage.Advance(31);
    EXPECT_TRUE(heard.empty());
    EXPECT_FALSE(servers.Connected("LobbyHub"));
}

TEST_F(Hubs, ConnectingToAnOpenServerKeepsTheConnection) {
    Connect();
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, Hears("again"));
    stage.Frames(2);
    EXPECT_EQ(heard, Lines{"connected"});
    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://other");
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, Hears("moved"));
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, Hears("moved, asked last"));
    stage.Frames(1);
    EXPECT_EQ(heard, (Lines{"connected", "moved, asked last"}));
    EXPECT_EQ(servers.dialled, (Lines{"http://lobby", "http://other"}));

    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "");
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, Hears("nowhere"));
    EXPECT_FALSE(servers.Connected("LobbyHub"));
    EXPECT_TRUE(Manager::IsClosed(eConnectAddressType::lobby));
    stage.TakeLog();
}

TEST_F(Hubs, ALostConnectionSaysWhy) {
    servers.reachable = false;
    Connect();
    servers.reachable = true;
    Connect();
    servers.Say("LobbyHub", EventType::Interrupted);
    stage.Frames(1);
    servers.Say("LobbyHub", EventType::Closed);
    stage.Frames(1);
    Connect();
    servers.Say("LobbyHub", EventType::Closed);
    stage.Frames(1);
    EXPECT_EQ(heard, (Lines{"closed 3", "connected", "closed 1", "connected", "closed 3"}));
    EXPECT_NE(stage.TakeLog().find("subloading"), std::string::npos) << "a veil tells it; there is none here";
}

TEST_F(Hubs, TheChatCountsAsClosedEvenWhenItIsOpen) {
    Manager::Connect(eConnectAddressType::chatLobby, {eHubType::chatLobby}, {});
    stage.Frames(1);
    EXPECT_TRUE(Manager::IsClosed(eConnectAddressType::chatLobby));
    Manager::Close(eConnectAddressType::chatLobby);
    EXPECT_TRUE(servers.Connected("LobbyChatHub"));
}

TEST_F(Hubs, APushReachesEachHandlerOnceInOrderAlsoWhenOneFails) {
    Connect();
    const auto hear = [this](const std::string& who) {
        return OnPush(this, [this, who](engine::HubProxy&, const engine::HubMessage& push) {
            heard.push_back(who + " " + push.arguments.at(0));
            if (who == "b") throw std::runtime_error("b fails");
        });
    };
    heard.clear();
    const OnPush a = hear("a"), b = hear("b"), c = hear("c");
    for (const auto& handler : {a, b, c, a}) Manager::OnSyncAdd(eHubType::lobby, "SYNC_X", handler);
    servers.Push("LobbyHub", "SYNC_X", "1");
    stage.Frames(1);
    EXPECT_EQ(heard, (Lines{"a 1", "b 1", "c 1"}));
    EXPECT_NE(stage.TakeErrors().find("b fails"), std::string::npos);

    Manager::OnSyncRemove(eHubType::lobby, "SYNC_X", b);
    heard.clear();
    Manager::PushFakeMessage(eHubType::lobby, "SYNC_X", "2");
    EXPECT_EQ(heard, (Lines{"a 2", "c 2"}));

    Manager::OffAll(eHubType::lobby);
    servers.Push("LobbyHub", "SYNC_X", "3");
    stage.Frames(1);
    EXPECT_EQ(heard.size(), 2u);
}

}  // namespace
