// Whatever ends the player's session or match: a popup tells the player why, its button leads to the next
// screen, and nothing of the match stays there.
#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/scene_switcher.h"
#include "client/core/ui/common_popup.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/items/events/reward_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/match/in_game_loading_scene.h"
#include "client/net/game_hub.h"
#include "client/net/latency_listener.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/return_type.h"
#include "engine/assets/bundle.h"
#include "engine/input/controls.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using QivSignalR::Manager;

namespace {

// Texts have no table here, so popups show the text's number.
constexpr const char* kMatchEndsSoon = "101117";
constexpr const char* kMatchIsOver = "300432";
constexpr const char* kConnectionFailed = "100459";
constexpr const char* kAwayTooLong = "200173";
constexpr const char* kServerClosedConnection = "100915";
constexpr const char* kReconnectFailed = "100954";
constexpr const char* kLoggedInElsewhere = "100458";

// A client in a match. The scenes that it loads are missing, so tests find their names in the log.
struct LeavingMatch : testing::Test {
    // Members are destroyed in reverse order, so the servers outlive the app that talks to them.
    // The client comes last because it is created in the world of the stage.
    MockHubServer servers;
    engine::TestApp stage;
    std::shared_ptr<Bundle> sources = tools::MakeSourceBundle("content");
    Ref<QivClient> client = Create("GameMain")->Add<QivClient>();

    LeavingMatch() {
        stage.world.layers[5] = "UI";
        stage.RunFrames(1);
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        // LoadMatch() puts this map's ID, 3, into the room.
        QivData::GameData::SetMapInfoTable(R"([{"ID":3,"LoadingImageName":"yard","MapData":"map_yard"}])");
        auto popup = std::make_shared<Template>();
        popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
        // BuiltIn() gives only const access, but the popup's layout has to be added to that bundle
        // for the tests.
        const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", popup);
        // The rewards that a test sends are addressed to this key, so both have to agree.
        MyInfo::Instance().UKey = "a1";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game");
    }
    // Takes what is left in the log, such as the messages about missing scenes. The body runs
    // before the members are destroyed, so the stage still exists.
    ~LeavingMatch() override { stage.TakeLog(); }

    // Removes the objects of the current scene, as loading another one does.
    void EnterEmptyScene() {
        // The new scene takes over during the next frame, not at once.
        stage.world.SetNextScene(std::make_shared<SceneObject>("next"));
        stage.RunFrames(1);
    }
    // Tests with several cases call this again for each, because the end of a session or match can
    // close the connections.
    void Connect() {
        QivSignalR::LobbyHub::Connecting({});
        QivSignalR::GameHub::Connecting({}, {});
        stage.RunFrames(3);
    }

    // ---- the phases of a match: each function also goes through those before ----

    void LoadMatch() {
        GameRoom::currentRoomInfo().MI = 3;
        // Marks the match as one that is joined while it runs. Tests check that this is gone after
        // leaving, as it would affect the next match.
        GameRoom::ans_intrusion_start() = std::make_unique<GameRoom::IntrusionStart>();
        client->SceneSwitcher()->SwitchScene(eSceneName::ingameloadingscene);
        // The switch above can't load the scene, so its layout is copied into the world by hand.
        Copy(tools::ReadSourceLayout("content", "scenes/ingameloadingscene").get());
        stage.RunFrames(2);
        stage.world.Find<InGameLoadingScene>()->StopCoroutines();  // the map that it would load is missing
        GameModeAdapter::Instance().SetMode(Owned<GameMode>(new GameMode));
        GameModeAdapter::Instance().GameMode()->RegisterPacketMessages();
    }
    void WaitForOtherPlayers() {
        LoadMatch();
        // The loading screen survives this change of scene: PlayMatch() still finds it afterwards.
        // That is why tests also check that it is gone after leaving.
        EnterEmptyScene();
        // Sets by hand the state of a client in a match, since no map is loaded here that could
        // lead to it.
        client->UserSceneStays = QivClient::eGame;
        client->IsStart = true;
    }
    void PlayMatch() {
        WaitForOtherPlayers();
        stage.world.Find<InGameLoadingScene>()->RemoveLoadingUI({});
        stage.Advance(1);
        // Makes sure that the cursor is locked to begin with. Otherwise the tests that expect it
        // to be released would pass without proving anything.
        EXPECT_TRUE(Controls::Instance().isCursorLocked);
    }
    void OpenResult() {
        PlayMatch();
        client->OnExitWorld(QivClient::eReasonExit_Result);
        EnterEmptyScene();
    }

    // Whether the client has tried to load this scene since the log was taken last.
    bool HasSwitchedTo(const std::string& scene) {
        // Taking the log empties it, so asking twice about the same switch gives false the second
        // time.
        return stage.TakeLog().find("scene name : " + scene) != std::string::npos;
    }
    std::string PopupText() {
        // Without an active popup the text is empty, so comparing it with "" checks that no popup
        // is shown.
        const auto popup = stage.world.Find<CommonPopup>(ObjectFilter::Active);
        return popup ? popup->_contentLabel->text : "";
    }
    bool DoesPopupShow(const std::string& text) { return PopupText().find(text) != std::string::npos; }
    void ClosePopup() {
        stage.Advance(0.3);
        const auto popup = stage.world.Find<CommonPopup>();
        // A failure leaves only this function, and the calling test goes on with its next line.
        ASSERT_TRUE(popup);
        const auto& button = popup->_oneBtnSet._confirmBtn;
        // A tap reaches whatever is on top at that point. Checking this first tells a covered
        // button from one that doesn't work.
        EXPECT_EQ(stage.ui.TouchAreaAt(engine::TestApp::CentreInPixels(button->Owner())), button.Get())
            << "something covers the popup's button";
        stage.Tap(button);
        stage.RunFrames(2);
    }
};

using EventType = HubTransport::EventType;

TEST_F(LeavingMatch, TheEndOfTheSessionAlwaysLeadsToTheLogin) {
    // Each phase is combined with each end of the session below, which makes 4 x 4 = 16 cases. The
    // phases are member functions, so that a case can enter its phase after connecting.
    const std::pair<const char*, void (LeavingMatch::*)()> phases[] = {
        {"loading", &LeavingMatch::LoadMatch},
        {"waiting for others", &LeavingMatch::WaitForOtherPlayers},
        {"playing", &LeavingMatch::PlayMatch},
        {"result", &LeavingMatch::OpenResult}};
    struct SessionEnd {
        const char *name, *popupText;
        std::function<void()> happen;
    };
    const SessionEnd sessionEnds[] = {
        {"lobby connection lost", kServerClosedConnection,
         [&] { servers.SendEvent("LobbyHub", EventType::Closed); }},
        {"match connection lost", kServerClosedConnection,
         [&] { servers.SendEvent("GameHub", EventType::Closed); }},
        {"reconnect refused", kReconnectFailed,
         [&] {
             // A connection that is closed after an interruption means that reconnecting has
             // failed, which has a text of its own. Closed alone, as in the cases above, gives the
             // general one.
             servers.SendEvent("GameHub", EventType::Interrupted);
             servers.SendEvent("GameHub", EventType::Closed);
         }},
        {"login on another device", kLoggedInElsewhere,
         [&] { servers.Push("LobbyHub", "SYNC_DUPLICATE_LOGIN", "{}"); }},
    };
    for (const auto& [phaseName, enterPhase] : phases)
        for (const SessionEnd& sessionEnd : sessionEnds) {
            SCOPED_TRACE(std::string(phaseName) + ", " + sessionEnd.name);
            Connect();
            (this->*enterPhase)();
            // Entering the phase has logged scene changes too, and they must not count as a
            // reaction to the end of the session.
            stage.TakeLog();
            sessionEnd.happen();
            stage.RunFrames(3);
            EXPECT_TRUE(DoesPopupShow(sessionEnd.popupText)) << PopupText();
            EXPECT_FALSE(Controls::Instance().isCursorLocked);
            EXPECT_FALSE(client->IsStart);
            // While the popup is open, other requests to change the scene have to be ignored, or
            // the player would miss the reason and land in the lobby without a session.
            client->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new);  // as the result screen does
            EXPECT_FALSE(HasSwitchedTo("lobbyscene_new")) << "the screen changed before the popup was closed";
            ClosePopup();
            EXPECT_TRUE(HasSwitchedTo("mobileloginscene_new"));
            // Closing the popup must not lock the cursor again, as it does in a match that goes
            // on, because the login needs the mouse.
            EXPECT_FALSE(Controls::Instance().isCursorLocked);
            EXPECT_FALSE(GameRoom::ans_intrusion_start());
            // The loading screen isn't removed along with a scene, so it is looked for only after
            // the next one has been entered.
            EnterEmptyScene();
            EXPECT_FALSE(stage.world.Find("picture")) << "the loading screen covers the next scene";
        }
}

TEST_F(LeavingMatch, MaintenanceEndsAMatch) {
    Connect();
    PlayMatch();
    client->latencyListener->ResetLatencyListener();
    // The answer changes only once the match is running. The next latency check falls within the
    // four seconds below and receives it.
    servers.answers["FUNC_ANS_LATENCY_CHECK"] = R"({"RS":1006})";
    stage.Advance(4);
    EXPECT_EQ(client->UserSceneStays, QivClient::eNone);
    EXPECT_FALSE(client->IsStart);
    EXPECT_FALSE(Controls::Instance().isCursorLocked);
    EXPECT_FALSE(servers.IsConnected("GameHub"));
}

TEST_F(LeavingMatch, JoiningTooLateLeadsBackToTheLobby) {
    constexpr int kSuccess = 0;  // but the local player is missing among the players of the match
    const std::pair<int, const char*> answers[] = {{eRtn_Room_End_Game_Soon, kMatchEndsSoon},
                                                   {eRtn_User_Game_Not_Found, kMatchIsOver},
                                                   {kSuccess, kConnectionFailed}};
    for (const auto& [resultCode, popupText] : answers) {
        SCOPED_TRACE(resultCode);
        Connect();
        WaitForOtherPlayers();
        // The answer has a result code but no list of players, so even the successful one doesn't
        // contain the local player.
        GameModeAdapter::Instance().GameMode()->OnReceiveIntrusionLoadingEnd(
            "{\"RS\":" + std::to_string(resultCode) + "}");
        EXPECT_TRUE(DoesPopupShow(popupText)) << PopupText();
        EXPECT_FALSE(GameRoom::ans_intrusion_start()) << "the next match would be joined as a running one";
        ClosePopup();
        // The way back to the lobby leads through this scene.
        EXPECT_TRUE(HasSwitchedTo("endgamescene_new"));
        EnterEmptyScene();
        EXPECT_FALSE(stage.world.Find("picture"));
    }
}

TEST_F(LeavingMatch, ARefusedLateJoinIsIgnoredAfterLeaving) {
    Connect();
    WaitForOtherPlayers();
    servers.answers["FUNC_ANS_INTRUSION_LOADING_END"] = R"({"RS":2012})";
    // The request is under way when the player leaves on the next line. Its refusal arrives during
    // the frames after that, when there is no longer a match that a popup could be about.
    GameModeAdapter::Instance().GameMode()->SendIntrusionLoadingEnd();
    client->OnExitWorld(QivClient::eReasonExit_Btn);
    stage.RunFrames(3);
    EXPECT_EQ(PopupText(), "");
}

TEST_F(LeavingMatch, AMatchThatBeganWhileThePlayerLoadedIsJoinedLate) {
    // Counts all requests since the start of the test. The first case below adds none, so the 1
    // expected in the second is its own.
    const auto countLateJoins = [&] {
        return std::ranges::count(servers.requests, "FUNC_ANS_INTRUSION_LOADING_END",
                                  &MockHubServer::Request::method);
    };
    Connect();
    for (const auto& [enterPhase, expectedLateJoins] :
         {std::pair(&LeavingMatch::LoadMatch, 0), {&LeavingMatch::WaitForOtherPlayers, 1}}) {
        (this->*enterPhase)();
        // The player has entered as for a match that hasn't begun. The server's message has to
        // turn this into a late join.
        GameRoom::ans_intrusion_start() = nullptr;
        // The message comes twice, but the second one must not send another request.
        for (int i = 0; i < 2; ++i) servers.Push("GameHub", "SYNC_FORCED_EXIT_WORLD", "{}");
        stage.RunFrames(1);
        EXPECT_TRUE(GameRoom::ans_intrusion_start());
        EXPECT_EQ(countLateJoins(), expectedLateJoins) << "the player joins before the map is loaded";
        EXPECT_EQ(PopupText(), "");
    }
    // The same message means something else to a player who is already in the match: it ends the
    // match for that player, with a popup.
    GameModeAdapter::Instance().GameMode()->phase = GameMode::Phase::Playing;
    servers.Push("GameHub", "SYNC_FORCED_EXIT_WORLD", "{}");
    stage.RunFrames(2);
    EXPECT_TRUE(DoesPopupShow(kAwayTooLong)) << PopupText();
}

// The result can arrive at any time between leaving the match and entering the lobby.
TEST_F(LeavingMatch, RewardsAreAppliedIfTheMatchEndsWhileThePlayerLeaves) {
    Connect();
    PlayMatch();
    client->OnExitWorld(QivClient::eReasonExit_Btn);
    int experience = 0;
    const Handler<> doNothing;
    // The three steps are the moments at which a result can come: right after leaving, after the
    // room has been left, and after the change to the lobby. The list is built once, after
    // OnExitWorld(), so it holds the handler that onExitRoom() has by then.
    for (const auto& continueToLobby :
         {doNothing, GameRoom::onExitRoom(), Handler<>(&QivSignalR::GameHub::SetSyncLobby)}) {
        continueToLobby();
        ++experience;
        // TE rises from 1 to 3 with the steps, so a message that is ignored leaves the previous
        // number and fails the check below.
        servers.Push("GameHub", "SYNC_GAME_END",
                     R"({"ugrl":[{"ukey":"a1","ISLVUP":true,"TE":)" + std::to_string(experience) + "}]}");
        stage.RunFrames(2);
        EXPECT_EQ(MyInfo::Instance().CurExp, experience);
    }
    EXPECT_TRUE(RewardManager::Instance().isLevelUpReward);
}

TEST_F(LeavingMatch, ThePlayerCanLeaveEvenIfTheGameModeThrows) {
    struct ThrowingMode : GameMode {
        void ExitWorld() override { throw std::runtime_error("no such player"); }
    };
    PlayMatch();
    // Replaces the mode only now, because LoadMatch() sets one of its own and the match has to run
    // normally until the player leaves.
    GameModeAdapter::Instance().SetMode(Owned<GameMode>(new ThrowingMode));
    client->OnExitWorld(QivClient::eReasonExit_Btn);
    // The exception is reported as an error instead of reaching the test, and the change of scene
    // still has to follow.
    EXPECT_NE(stage.TakeErrors().find("no such player"), std::string::npos);
    EXPECT_TRUE(HasSwitchedTo("endgamescene_new"));
}

TEST_F(LeavingMatch, APopupReleasesTheMouseOfARunningMatch) {
    PlayMatch();
    PopupManager::ShowCommonPopup(ePopupType::OneButton, "Notice", "News", {}, {});
    stage.RunFrames(1);
    EXPECT_FALSE(Controls::Instance().isCursorLocked);
    ClosePopup();
    // The match is still running, so the cursor is locked again once the popup is gone.
    EXPECT_TRUE(Controls::Instance().isCursorLocked);
}

}  // namespace
