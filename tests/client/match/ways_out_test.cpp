// Whatever happens to the player's session, and whatever a match is doing then: he reads why, presses the
// button, and nothing of the match is left over the next screen.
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
#include "engine/assets/bundle.h"
#include "engine/input/controls.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"
#include "tools/sources.h"

using namespace engine;
using QivSignalR::eConnectAddressType;
using QivSignalR::Manager;

namespace {

// Takes a client through the stages of a match against a mock server, ends the session or the
// match there, and checks what he reads, where he is led and what is left behind. The stages build
// on one another: SeeResult() runs Play(), which runs Wait(), which runs Load(). Tests that need
// the servers call Connect() first. After an end, Said() gives the popup's text and PressOkay()
// closes it. WentTo() looks for a scene switch in the log and empties it, so one check uses the
// switch up.
struct LeavingMatch : testing::Test {
    MockHubServer servers;
    engine::TestApp stage;
    std::shared_ptr<Bundle> sources = tools::OpenSources("content");
    Ref<QivClient> client = Create("GameMain")->Add<QivClient>();

    LeavingMatch() {
        stage.world.layers[5] = "UI";
        stage.RunFrames(1);
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        QivData::GameData::SetMapInfoTable(R"([{"ID":3,"LoadingImageName":"yard","MapData":"map_yard"}])");
        auto popup = std::make_shared<Template>();
        popup->root = tools::ReadSourceLayout("content", "ui_core/commonpopup");
        const_cast<Bundle&>(Bundle::BuiltIn()).Add("commonpopup", popup);
        MyInfo::Instance().UKey = "a1";
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", "http://lobby");
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game");
    }
    ~LeavingMatch() override { stage.TakeLog(); }

    // The program does it by loading a scene; here it only has to go.
    void EnterEmptyScene() {
        stage.world.SetNextScene(std::make_shared<SceneObject>("next"));
        stage.RunFrames(1);
    }
    void Connect() {
        QivSignalR::LobbyHub::Connecting({});
        QivSignalR::GameHub::Connecting({}, {});
        stage.RunFrames(3);
    }
    void Load() {
        GameRoom::currentRoomInfo().MI = 3;
        // While this is set, a match counts as joined late. Tests look for it after the way out,
        // since it would otherwise pass over to the next match.
        GameRoom::ans_intrusion_start() = std::make_unique<GameRoom::IntrusionStart>();
        client->SceneSwitcher()->SwitchScene(eSceneName::ingameloadingscene);
        // Switching only asks for the scene, and there is none to load here, so its layout is
        // copied in by hand.
        Copy(tools::ReadSourceLayout("content", "scenes/ingameloadingscene").get());
        stage.RunFrames(2);
        stage.world.Find<InGameLoadingScene>()->StopCoroutines();  // the map that it leads to isn't here
        GameModeAdapter::Instance().SetMode(Owned<GameMode>(new GameMode));
        GameModeAdapter::Instance().GameMode()->RegisterPacketMessages();
    }
    void Wait() {  // for the others
        Load();
        EnterEmptyScene();
        client->UserSceneStays = QivClient::eGame;
        client->IsStart = true;
    }
    void Play() {
        Wait();
        // The loading screen has outlived the scene change in Wait(), so it is still found here.
        // The mouse is locked within the second after it has gone.
        stage.world.Find<InGameLoadingScene>()->RemoveLoadingUI({});
        stage.Advance(1);
        EXPECT_TRUE(Controls::Instance().isCursorLocked);
    }
    void SeeResult() {
        Play();
        client->OnExitWorld(QivClient::eReasonExit_Result);
        EnterEmptyScene();
    }

    bool WentTo(const std::string& scene) {  // of which there is none here
        return stage.TakeLog().find("scene name : " + scene) != std::string::npos;
    }
    // Gives the text of the popup that is open, or nothing. This fixture sets up no table of
    // texts, and the tests recognise a message by its number.
    std::string Said() {
        const auto popup = stage.world.Find<CommonPopup>(ObjectFilter::Active);
        return popup ? popup->_contentLabel->text : "";
    }
    void PressOkay() {
        stage.Advance(0.3);
        const auto popup = stage.world.Find<CommonPopup>();
        // A failed assertion leaves this helper only; the test that called it goes on.
        ASSERT_TRUE(popup);
        const auto& okay = popup->_oneBtnSet._confirmBtn;
        // A loading picture left over the popup would take the tap, so the topmost touch area at
        // the button's centre has to be the button itself.
        EXPECT_EQ(stage.ui.TouchAreaAt(engine::TestApp::CentreInPixels(okay->Owner())), okay.Get())
            << "something lies over it";
        stage.Tap(okay);
        stage.RunFrames(2);
    }
};

using EventType = HubTransport::EventType;

TEST_F(LeavingMatch, LeadToTheLoginWheneverTheSessionEnds) {
    const std::pair<const char*, void (LeavingMatch::*)()> stages[] = {
        {"loading", &LeavingMatch::Load},
        {"waiting for others", &LeavingMatch::Wait},
        {"playing", &LeavingMatch::Play},
        {"result", &LeavingMatch::SeeResult}};
    struct End {
        const char *name, *says;
        std::function<void()> comes;
    };
    const End ends[] = {
        {"lobby lost", "100915", [&] { servers.SendEvent("LobbyHub", EventType::Closed); }},
        {"match lost", "100915", [&] { servers.SendEvent("GameHub", EventType::Closed); }},
        {"not taken up again", "100954",
         [&] {
             // An interruption before the close makes the difference: a plain close says 100915,
             // one that follows an interruption 100954.
             servers.SendEvent("GameHub", EventType::Interrupted),
                 servers.SendEvent("GameHub", EventType::Closed);
         }},
        {"signed in elsewhere", "100458", [&] { servers.Push("LobbyHub", "SYNC_DUPLICATE_LOGIN", "{}"); }},
    };
    for (const auto& [when, reach] : stages)
        for (const End& end : ends) {
            SCOPED_TRACE(std::string(when) + ", " + end.name);
            Connect();
            (this->*reach)();
            // Drops the scene names logged on the way here, so that WentTo() sees only what
            // happens from the end on.
            stage.TakeLog();
            end.comes();
            stage.RunFrames(3);
            EXPECT_NE(Said().find(end.says), std::string::npos) << Said();
            EXPECT_FALSE(Controls::Instance().isCursorLocked);
            EXPECT_FALSE(client->IsStart);
            // The popup has to hold this switch back. If it went through, the player would be in
            // the lobby without a session.
            client->SceneSwitcher()->SwitchScene(eSceneName::lobbyscene_new);  // the result screen does so
            EXPECT_FALSE(WentTo("lobbyscene_new")) << "before he has read it";
            PressOkay();
            EXPECT_TRUE(WentTo("mobileloginscene_new"));
            // Closing a popup gives the mouse back to a running match. Here the match is over, so
            // the mouse has to stay free even after the popup has gone.
            EXPECT_FALSE(Controls::Instance().isCursorLocked);
            EXPECT_FALSE(GameRoom::ans_intrusion_start());
            EnterEmptyScene();
            EXPECT_FALSE(stage.world.Find("picture")) << "the loading picture is still there";
        }
}

TEST_F(LeavingMatch, MaintenanceEndsAMatch) {
    Connect();
    Play();
    client->latencyListener->ResetLatencyListener();
    servers.answers["FUNC_ANS_LATENCY_CHECK"] = R"({"RS":1006})";
    // A new latency check goes out about three seconds after the last answer, so four seconds are
    // enough to fetch the one with 1006.
    stage.Advance(4);
    EXPECT_EQ(client->UserSceneStays, QivClient::eNone);
    EXPECT_FALSE(client->IsStart);
    EXPECT_FALSE(Controls::Instance().isCursorLocked);
    EXPECT_FALSE(servers.IsConnected("GameHub"));
}

TEST_F(LeavingMatch, WhoComesTooLateGoesBackToTheLobby) {
    // Even an RS of 0 sends him back when the answer holds nothing else.
    const std::pair<const char*, const char*> answers[] = {
        {R"({"RS":2049})", "101117"}, {R"({"RS":2012})", "300432"}, {R"({"RS":0})", "100459"}};
    for (const auto& [answer, says] : answers) {
        SCOPED_TRACE(answer);
        Connect();
        Wait();
        GameModeAdapter::Instance().GameMode()->OnReceiveIntrusionLoadingEnd(answer);
        EXPECT_NE(Said().find(says), std::string::npos) << Said();
        EXPECT_FALSE(GameRoom::ans_intrusion_start()) << "the next match would begin as a late one";
        PressOkay();
        EXPECT_TRUE(WentTo("endgamescene_new"));
        EnterEmptyScene();
        EXPECT_FALSE(stage.world.Find("picture"));
    }
}

TEST_F(LeavingMatch, WhoHasLeftHearsNoMoreOfHisComingLate) {
    Connect();
    Wait();
    servers.answers["FUNC_ANS_INTRUSION_LOADING_END"] = R"({"RS":2012})";
    // The request is still unanswered when he leaves. Its refusal, 2012, arrives in the frames
    // after that and would open a popup with 300432 if it were still handled.
    GameModeAdapter::Instance().GameMode()->SendIntrusionLoadingEnd();
    client->OnExitWorld(QivClient::eReasonExit_Btn);
    stage.RunFrames(3);
    EXPECT_EQ(Said(), "");
}

TEST_F(LeavingMatch, AMatchThatHasBegunWhileHeLoadedTakesHimLate) {
    const auto comesIn = [&] {
        return std::ranges::count(servers.requests, "FUNC_ANS_INTRUSION_LOADING_END",
                                  &MockHubServer::Request::method);
    };
    Connect();
    // While he loads, the message is only remembered and no request goes out. Once he waits, the
    // first message sends one request and the repeated one adds none, so the count goes from 0 to
    // 1 and not to 2.
    for (const auto& [reach, asks] : {std::pair(&LeavingMatch::Load, 0), {&LeavingMatch::Wait, 1}}) {
        (this->*reach)();
        // Load() has set this, so it is cleared to show that the message sets it again.
        GameRoom::ans_intrusion_start() = nullptr;
        for (int again = 0; again < 2; ++again) servers.Push("GameHub", "SYNC_FORCED_EXIT_WORLD", "{}");
        stage.RunFrames(1);
        EXPECT_TRUE(GameRoom::ans_intrusion_start());
        EXPECT_EQ(comesIn(), asks) << "not before he has loaded";
        EXPECT_EQ(Said(), "");
    }
    // Once the match is being played, the same message no longer makes him a late entry: he gets a
    // popup with 200173.
    GameModeAdapter::Instance().GameMode()->phase = GameMode::Phase::Playing;
    servers.Push("GameHub", "SYNC_FORCED_EXIT_WORLD", "{}");
    stage.RunFrames(2);
    EXPECT_NE(Said().find("200173"), std::string::npos) << Said();
}

// Its end may reach him anywhere on the way to the lobby.
TEST_F(LeavingMatch, WhoLeavesAMatchAsItEndsHasWhatHeGained) {
    Connect();
    Play();
    client->OnExitWorld(QivClient::eReasonExit_Btn);
    int gained = 0;
    // The end arrives right after he has left, then after the room's exit handler has run, then
    // after SetSyncLobby(). The empty handler stands for the first case, in which nothing more
    // happens.
    for (const auto& goOn :
         {Handler<>(), GameRoom::onExitRoom(), Handler<>(&QivSignalR::GameHub::SetSyncLobby)}) {
        goOn();
        // TE is 1, 2 and 3 in turn, so an end that was missed would leave the number of the round
        // before.
        servers.Push("GameHub", "SYNC_GAME_END",
                     R"({"ugrl":[{"ukey":"a1","ISLVUP":true,"TE":)" + std::to_string(++gained) + "}]}");
        stage.RunFrames(2);
        EXPECT_EQ(MyInfo::Instance().CurExp, gained);
    }
    EXPECT_TRUE(RewardManager::Instance().isLevelUpReward);
}

TEST_F(LeavingMatch, AreOpenEvenIfTheMatchFailsAtItsEnd) {
    struct Failing : GameMode {
        // The exception has to end up among the errors without stopping the switch of scenes, or
        // the player would be stuck in the match.
        void ExitWorld() override { throw std::runtime_error("no such player"); }
    };
    Play();
    GameModeAdapter::Instance().SetMode(Owned<GameMode>(new Failing));
    client->OnExitWorld(QivClient::eReasonExit_Btn);
    EXPECT_NE(stage.TakeErrors().find("no such player"), std::string::npos);
    EXPECT_TRUE(WentTo("endgamescene_new"));
}

TEST_F(LeavingMatch, APopupBorrowsTheMouseOfARunningMatch) {
    Play();
    PopupManager::ShowCommonPopup(ePopupType::OneButton, "Notice", "News", {}, {});
    stage.RunFrames(1);
    EXPECT_FALSE(Controls::Instance().isCursorLocked);
    PressOkay();
    EXPECT_TRUE(Controls::Instance().isCursorLocked);
}

}  // namespace
