// The names over the players' heads: who sees whose name, and where no name may show.
#include "client/hud/nhud_object_marke_manager.h"
#include "client/hud/nhud_player_hp_bar.h"
#include "client/match/match_events.h"
#include "client/social/chat/chatting_manager.h"
#include "client/world/map/area_pos_name.h"
#include "engine/physics/collider.h"
#include "engine/ui/drawing/visible_widget.h"
#include "tests/client/hud/hud_fixtures.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

using PlayerNames = HudTest;

// Both players stand in view at a distance of 20, side by side because their index serves as x.
// Nobody aims at the enemy, so only the teammate may have a name.
TEST_F(PlayerNames, EnemiesAreNamedOnlyWhileThePlayerAimsAtThem) {
    StartMatch(ModeIndex_TeamDeath);
    const auto names = HudElement<NHUDPlayerHpBar>();
    PlayerAt(Me)->CreateGvViewer();
    for (const int player : {Mate, Foe}) {
        PlayerAt(player)->CreateGvViewer();
        PlayerAt(player)->GetTrans()->SetPosition({player, 0, 20});
        names->OnPlayerIn(player);
    }
    stage.Advance(0.3);
    // Joins the names on all active plates. A second visible plate would lengthen the text, so one
    // comparison checks both who is named and that nobody else is.
    std::string visibleNames;
    for (const auto& plate : names->UiRoot->FindAllInDescendants<NHUDHpBarProp>())
        if (plate->Owner().IsActive()) visibleNames += plate->PlayerName->text;
    EXPECT_EQ(visibleNames, "Rail_Rat");
}

TEST_F(PlayerNames, TheWatchedTeammateHasNone) {
    StartMatch(ModeIndex_BombMatch);
    for (const int player : {Me, Mate}) PlayerAt(player)->CreateGvViewer();
    const auto names = HudElement<NHUDPlayerHpBar>();
    names->OnPlayerIn(Mate);
    const auto isTeammateNamed = [&] {
        stage.Advance(0.3);
        // Only the teammate was passed to OnPlayerIn(), so the last plate is taken for theirs.
        return names->UiRoot->FindAllInDescendants<NHUDHpBarProp>().back()->Owner().IsActive();
    };
    EXPECT_TRUE(isTeammateNamed());
    // Watching the teammate is enough to hide the name. The check before it shows that the plate
    // was visible under otherwise equal conditions.
    GameCameraManager::Instance().currentPlayer = Mate;
    EXPECT_FALSE(isTeammateNamed());
}

TEST_F(PlayerNames, AreInvisibleOverTheMinimapAndTheAreaNameBelowIt) {
    // Without an area around the watched player, the label below the minimap would be empty, and
    // the test needs it as something for the name to overlap.
    const auto area = Create("area");
    area->Add<AreaPosName>()->areaName = 590;  // "Red"
    area->Add<BoxCollider>()->size = {90, 90, 90};
    StartMatch(ModeIndex_TeamDeath);
    for (const int player : {Me, Mate}) PlayerAt(player)->CreateGvViewer();
    const auto names = HudElement<NHUDPlayerHpBar>();
    names->OnPlayerIn(Mate);
    const auto isVisibleOver = [&](const char* widget) {
        // Moves the teammate to where the camera sees them behind this widget.
        constexpr float kDistance = 20;
        // Goes backwards from the screen to the world: the widget's centre in pixels plus a depth
        // of 20 gives the point that the camera projects onto this widget.
        const glm::vec2 pixels = TestApp::CentreInPixels(*FindObject(widget));
        PlayerAt(Mate)->GetTrans()->SetPosition(GameCameraManager::Instance().GetScreenToWorldPoint(
            GameCameraManager::CameraType::GameCamera, {pixels, kDistance}));
        stage.Advance(0.3);
        // Checks the transparency of the name, not whether its plate is active as in the tests
        // above. An active plate with an alpha of 0 counts as invisible.
        return names->UiRoot->FindAllInDescendants<NHUDHpBarProp>().back()->PlayerName->alpha > 0;
    };
    // Names may cover other parts of the HUD. This also proves that the plate shows at all,
    // without which the two checks below would pass for the wrong reason.
    EXPECT_TRUE(isVisibleOver("health/panel"));
    EXPECT_FALSE(isVisibleOver("minimap/area"));
    EXPECT_FALSE(isVisibleOver("minimap/mask"));
}

TEST_F(PlayerNames, ObserversSeeThoseOfAllPlayersInView) {
    StartMatch(ModeIndex_TeamDeath, Game3rdPlayer::OBSERVER_TEAM);
    JoinRoomAsObserver();
    NHUDManager::instance()->SetObserveHUD();
    GameCameraManager::Instance().currentPlayer = Me;
    // Has to come before the loop below, whose last index, Mate + 3, is this player.
    AddPlayer("Briar")->team = 1;
    // The distances from the origin are 10, 20, 10 behind the camera, and about 25.6 (the root of
    // 16² + 20²). That gives the drawing order Briar, Mira, Rail_Rat, and the third player never
    // appears.
    const glm::vec3 positions[] = {{0, 0, 10}, {0, 0, 20}, {0, 0, -10}, {16, 0, 20}};
    for (int i = 0; i < 4; ++i) {
        PlayerAt(Mate + i)->CreateGvViewer();
        PlayerAt(Mate + i)->GetTrans()->SetPosition(positions[i]);
    }
    // The names in the order in which they are drawn: the farthest first. "_" stands for the plate behind a
    // name.
    const auto drawnNames = [&] {
        stage.Advance(0.5);
        std::string names;
        for (const VisibleWidget& visible : VisibleWidget::Find(~0u))
            if (visible.widget->Owner().FindInAncestors<NHUDObjectMark>()) {
                // The cast gives null for a widget that isn't a label, which then adds "_". A
                // plate drawn before its name thus reads "_Mira", and a wrong order within a pair
                // would show as well.
                const auto* label = dynamic_cast<const Label*>(visible.widget);
                names += label ? label->text : "_";
            }
        return names;
    };
    EXPECT_EQ(drawnNames(), "_Mira_Rail_Rat") << "Briar's name shows although the list of players covers it";
    Tap("watching/corner/close");
    EXPECT_EQ(drawnNames(), "_Briar_Mira_Rail_Rat");
}

TEST_F(PlayerNames, NothingCoversTheListsOfObservers) {
    StartMatch(ModeIndex_DeathMatch, Game3rdPlayer::OBSERVER_TEAM);
    NHUDManager::instance()->SetObserveHUD();
    MatchEvents::Instance().chatMessageAdded("Mira has left the match.", ChattingType::SystemMessage);
    // The chat message and the Return key would each bring up a part of the chat. The key needs a
    // frame to arrive before the input manager is updated by hand.
    stage.SendKey(keys::Return, true);
    stage.RunFrames(1);
    QivInputManager::OnUpdate();
    stage.Advance(0.3);
    // Makes sure that the observers' HUD is there, since otherwise the elements below might be
    // hidden merely because everything is.
    EXPECT_TRUE(FindObject("lists/reds")->IsActive());
    for (const char* element : {"order/side", "line0", "writing"})  // the ranking, a chat line and the chat
        EXPECT_FALSE(FindObject(element)->IsActive()) << element;
}
