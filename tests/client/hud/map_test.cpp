// The minimap, and the marks on the screen over objects of the world.
#include "client/hud/hud_helpers.h"
#include "client/hud/nhud_map.h"
#include "client/hud/nhud_object_marke_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/world/map/area_pos_name.h"
#include "client/world/map/map_props.h"
#include "engine/assets/texture.h"
#include "engine/core/text.h"
#include "engine/physics/collider.h"
#include "tests/client/match_fixtures.h"

using namespace engine;

namespace {

// Counts what the minimap draws. CreateMap() supplies the scene, StartMatch() builds the HUD on
// it, and the tests then push server messages and compare VisibleIcons() with the expected counts.
// Most comparisons take the whole map of counts, so a surplus icon fails a test just as a missing
// one does.
struct HudMap : HudTest {
    using IconCounts = std::map<std::string, int>;  // by sprite, like "ping_icon" or "ping_icon, red"

    // Gives the world what the minimap needs: a picture of the map, and both bomb sites. Called before
    // StartMatch().
    static void CreateMap() {
        const auto map = Create("map")->Add<MinimapPlane>();
        map->texture = std::make_shared<Texture>(glm::ivec2(8, 8));
        map->size = {100, 100};
        for (const char* site : {"BombSite1", "BombSite2"}) Create(site);
    }
    static IconCounts VisibleIcons() {
        // Reading the icons runs a frame of this length. Each call thus moves the world on by 0.1
        // s, and two calls in one expression see two different moments.
        constexpr double kSecondsUntilUpdate = 0.1;
        World::current->RunFrame(World::current->clock.realTime + kSecondsUntilUpdate);
        IconCounts counts;
        // Hidden icons get no entry at all, not an entry of 0. Comparing whole maps relies on
        // this.
        for (const auto& icon :
             NHUDManager::Find<NHUDMinimap>()->Owner().FindAllInDescendants<NHUDMinimapProps>())
            if (icon->Owner().IsActive())
                ++counts[icon->Icon->name + (icon->Icon->colour == hud::kRed ? ", red" : "")];
        return counts;
    }
};

TEST_F(HudMap, NamesTheAreaOfTheWatchedPlayer) {
    const auto area = Create("area");
    area->Add<AreaPosName>()->areaName = 590;  // "Red"
    area->Add<BoxCollider>()->size = {20, 20, 20};
    StartMatch(ModeIndex_TeamDeath);
    PlayerAt(Mate)->CreateGvViewer();
    PlayerAt(Mate)->GetTrans()->SetPosition({30, 0, 0});
    stage.RunFrames(1);
    EXPECT_EQ(VisibleText("minimap/area"), "Red");
    // The area is that of the watched player, not of the local one. The box reaches 10 units from
    // its centre, so the teammate at x = 30 stands outside it and the name has to disappear.
    GameCameraManager::Instance().currentPlayer = Mate;
    stage.RunFrames(1);
    EXPECT_EQ(VisibleText("minimap/area"), "");
}

TEST_F(HudMap, ShowsObserversTheBombAndBothSites) {
    CreateMap();
    StartMatch(ModeIndex_BombMatch, Game3rdPlayer::OBSERVER_TEAM);
    const auto bombMode = BombGameMode::Current();
    // The push below carries only a position, so the mode gets its bomb object here.
    bombMode->dropedC4 = Create("C4")->Add<C4Script>();
    bombMode->dropedC4->Init();
    const IconCounts everything{{"blasting_A", 1}, {"blasting_B", 1}, {"icon_c4, red", 1}};
    ReceivePush("SYNC_DROP_C4_POS", R"({"CI":0,"Pos":{"vP":{"x":0,"y":1,"z":0}}})");
    EXPECT_EQ(VisibleIcons(), everything);
    // Planting and finding the bomb change nothing for observers, whereas the same two pushes hide
    // both sites from a defender in the next test.
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"CI":0,"SI":2,"bombTime":40,"Pos":{"x":5,"y":1,"z":7}})");
    ReceivePush("SYNC_FIND_OUT_C4", "{}");
    EXPECT_EQ(VisibleIcons(), everything);
}

TEST_F(HudMap, ShowsBothBombSitesAgainAfterTheRound) {
    constexpr int kDefenders = 1;
    CreateMap();
    StartMatch(ModeIndex_BombMatch, kDefenders);
    // Looks twice, so each count takes two updates or 0.2 s. A site without an icon adds 0,
    // because operator[] creates the missing entry with that value.
    const auto visibleSites = [] { return VisibleIcons()["blasting_A"] + VisibleIcons()["blasting_B"]; };
    EXPECT_EQ(visibleSites(), 2);
    ReceivePush("SYNC_FINISH_SETUP_C4", R"({"SI":2,"bombTime":40})");
    ReceivePush("SYNC_FIND_OUT_C4", "{}");
    EXPECT_EQ(visibleSites(), 0);
    ReceivePush("SYNC_ROUND_END", R"({"winTeam":0,"teamAScore":1})");
    EXPECT_EQ(visibleSites(), 2);
    // The same push that hid the sites above must have no effect once the round has ended.
    ReceivePush("SYNC_FIND_OUT_C4", "{}");
    EXPECT_EQ(visibleSites(), 2) << "a delayed message about the bomb hid the sites";
}

// Observers see what the watched player's team knows.
TEST_F(HudMap, ShowsOnlyEnemiesWhomTheWatchedTeamHasDiscovered) {
    CreateMap();
    for (const int myTeam : {0, Game3rdPlayer::OBSERVER_TEAM}) {
        SCOPED_TRACE(myTeam);
        StartMatch(ModeIndex_TeamDeath, myTeam);
        const IconCounts teamOnly{{"icon_updown", 1}, {"ping_icon", 1}};
        const IconCounts teamAndEnemy{{"icon_updown", 1}, {"ping_icon", 1}, {"ping_icon, red", 1}};
        const auto receiveDamage = [&](int victim, int attacker) {
            ReceivePush("SYNC_DAMAGE", Format(R"({"victimCharIndex":{0},"attackerIndex":{1},"health":50})",
                                              victim, attacker));
        };
        // Observers have no team of their own, so in the second pass this choice decides whose
        // knowledge the minimap shows. In the first pass it is the local player anyway.
        GameCameraManager::Instance().currentPlayer = Me;
        EXPECT_EQ(VisibleIcons(), teamOnly);
        receiveDamage(Foe, Mate);
        EXPECT_EQ(VisibleIcons(), teamAndEnemy);
        PlayerAt(Foe)->OnRespawn({5, 0, 5}, {1, 0, 0, 0});
        EXPECT_EQ(VisibleIcons(), teamOnly) << "the enemy is still discovered after a respawn";
        // Damage discovers an enemy in both directions: above as the victim, here as the attacker.
        // The single red icon must be Foe2, for if Foe were still discovered after the respawn,
        // the count would be 2.
        receiveDamage(Me, Foe2);
        EXPECT_EQ(VisibleIcons(), teamAndEnemy);
        // Removes the HUD with what it has discovered, so that the second StartMatch() begins
        // without the icons of the first pass. The map from CreateMap() stays for both.
        DestroyNow(&NHUDManager::instance()->Owner());
    }
}

TEST_F(HudMap, MarksOnTheScreenFollowItemsUntilTheyAreRemoved) {
    StartMatch(ModeIndex_TeamDeath);
    const auto marks = HudElement<NHUDObjectMarkeManager>();
    const auto itemAhead = Create("ahead"), itemBehind = Create("behind");
    itemAhead->SetPosition({0, 0, 10});
    itemBehind->SetPosition({0, 0, -10});
    const int markAhead = marks->AddTraceDropItem("HUD_C4", itemAhead);
    marks->AddTraceDropItem("HUD_B", itemBehind);
    stage.Advance(0.3);
    EXPECT_TRUE(FindObject("marks/HUD_C4")->IsActive());
    EXPECT_FALSE(FindObject("marks/HUD_B")->IsActive()) << "an item behind the camera is marked";

    const float previousX = FindObject("marks/HUD_C4")->WorldPose().position.x;
    itemAhead->SetPosition({1, 0, 10});
    // Much shorter than the 0.3 s that the test grants for marks to appear or vanish: a mark has
    // to follow its item almost at once.
    stage.Advance(0.04);
    EXPECT_GT(FindObject("marks/HUD_C4")->WorldPose().position.x, previousX)
        << "the mark lags behind its item";
    // Takes the number that AddTraceDropItem() returned for this item. Afterwards the object
    // itself has to be gone, not just inactive.
    marks->RemoveMark(markAhead);
    stage.Advance(0.3);
    EXPECT_FALSE(FindObject("marks/HUD_C4"));
}

}  // namespace
