// Zones that know who is inside, and barrels that burn.
#include "client/core/define.h"
#include "client/core/layers.h"
#include "client/core/qiv_client.h"
#include "client/match/game_mode.h"
#include "client/match/game_mode_adapter.h"
#include "client/player/game_player_object.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/weapons/grenade.h"
#include "client/player/weapons/weapon_info.h"
#include "client/world/map/area_pos_name.h"
#include "client/world/map/map_events.h"
#include "client/world/map/map_props.h"
#include "client/world/map/mesh_combiner.h"
#include "client/world/map/qiv_world.h"
#include "client/world/map/rocket.h"
#include "client/world/models/qiv_out_line_object.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

struct Visitor : Component, ITriggerVoulmeEvent {
    int inside = 0;
    bool CheckTriggerCondition(TriggerVolume&) override { return true; }
    void _OnTriggerEnter(TriggerVolume&) override { ++inside; }
    void _OnTriggerExit(TriggerVolume&) override { --inside; }
};

struct MapTest : testing::Test {
    TestApp stage;
};

TEST_F(MapTest, WhoStandsInAZoneHearsWhenItGoesAway) {
    const auto object = Create("visitor");
    const auto body = object->Add<RigidBody>();
    body->hasGravity = false;
    object->Add<SphereCollider>();
    const auto visitor = object->Add<Visitor>();

    const auto zone = Create("zone")->Add<TriggerVolume>();
    zone->_collider = zone->Owner().Add<BoxCollider>().Get();
    zone->Active(true);
    stage.Advance(0.1);
    EXPECT_EQ(visitor->inside, 1);
    zone->Active(false);
    EXPECT_EQ(visitor->inside, 0);
    zone->Active(true);
    stage.Advance(0.1);
    object->SetPosition({9, 0, 0});
    stage.Advance(0.1);
    EXPECT_EQ(visitor->inside, 0);
}

TEST_F(MapTest, AHitBarrelBurnsUntilItBlowsUp) {
    const auto barrel = Create("barrel")->Add<QivExplosionObject>();
    barrel->isBreakable = barrel->UseTimeer = true;
    WEAPONINFO rifle;
    rifle.nWeaponClass = WEAPON_CLASS_RIFLE;
    barrel->GetHit(rifle, {0, 0, 0});
    barrel->GetHit(rifle, {0, 0, 0});
    stage.Advance(4.5);
    EXPECT_TRUE(barrel->Owner().IsActive());
    stage.Advance(1);
    EXPECT_FALSE(barrel->Owner().IsActive());
}

TEST_F(MapTest, ASwitchBlowsUpABarrelOnce) {
    struct Barrel : QivExplosionObject {
        int blasts = 0;
        void Breake() override { ++blasts, QivExplosionObject::Breake(); }
    };
    const auto barrel = Create("barrel")->Add<Barrel>();
    barrel->isBreakable = barrel->UseTimeer = true;
    const auto blast = Create("blast")->Add<ExplosionEvent>();
    blast->Bombs = {barrel};
    EXPECT_TRUE(blast->IsPossible());
    for (int press = 0; press < 9; ++press) blast->DoEvent(), stage.Advance(1);
    EXPECT_EQ(barrel->blasts, 1);
    EXPECT_FALSE(blast->IsPossible());
}

TEST_F(MapTest, RocketsEndAtAWallOrAfterFiveSeconds) {
    SetLayerNames(stage.world.layers);
    Create("GameMain")->Add<QivClient>();
    GameModeAdapter::Instance().CreateMode(ModeIndex_TeamDeath)->Create3rdPlayer("me", 0);
    const auto rocket = Create("rocket")->Add<QivRoketObject>();
    std::vector<float> ends;
    const auto fire = [&](double seconds) {
        rocket->Init(
            0, {rocket.Get(), [&](QivRoketObject& it) { ends.push_back(it.Owner().Global().position.z); }}, 0,
            false);
        rocket->MoveStraight({0, 2, 0}, 20, {0, 0, 1});
        stage.Advance(seconds);
    };
    fire(0.5);
    QivRoketObject::ExplodeRocketOf(0, {0, 2, 8});
    fire(5.2);
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    wall->SetPosition({0, 2, 30.5f});
    wall->Add<BoxCollider>()->size = {9, 9, 1};
    fire(5.2);
    ASSERT_EQ(ends.size(), 3u) << "each tells of its end once";
    EXPECT_EQ(ends[0], 8) << "where it has met somebody, says who fired it";
    EXPECT_NEAR(ends[1], 100, 1);
    EXPECT_NEAR(ends[2], 30, 0.1f);
    EXPECT_LT(ends[2], 30) << "from within the wall it would hurt who stands behind it";
}

TEST_F(MapTest, ABlastReachesThingsButNotBehindWalls) {
    SetLayerNames(stage.world.layers);
    Create("GameMain")->Add<QivClient>();
    const auto map = Create("map")->Add<QivWorld>();
    std::vector<Ref<QivBreakableObject>> boxes;
    for (const float x : {-4.0f, 4.0f, 30.0f}) {
        const auto box = boxes.emplace_back(Create("box", &map->Owner())->Add<QivBreakableObject>());
        box->isBreakable = true, box->Health = 5;
        box->Owner().SetPosition({x, 0, 0});
    }
    const auto wall = Create("wall");
    wall->layer = stage.world.layers.IndexOf("WorldModel");
    wall->tag = "Stone";
    wall->SetPosition({2, 0, 0});
    wall->Add<BoxCollider>()->size = {1, 9, 9};
    WEAPONINFO rocket;
    rocket.nWeaponClass = WEAPON_CLASS_LAUNCHER, rocket.fRange = 20, rocket.fAmmoDamage = 100;
    QivBreakableObject::ApplyExplosion(rocket, {0, 1, 0});
    EXPECT_FALSE(boxes[0]->Owner().IsActive());
    EXPECT_TRUE(boxes[1]->Owner().IsActive()) << "it stands behind a wall";
    EXPECT_TRUE(boxes[2]->Owner().IsActive()) << "it is too far away";
}

TEST_F(MapTest, WhoDucksBehindLowCoverIsHiddenFromGrenades) {
    SetLayerNames(stage.world.layers);
    Create("GameMain")->Add<QivClient>();
    const auto player =
        GameModeAdapter::Instance().CreateMode(ModeIndex_TeamDeath)->Create3rdPlayer("foe", 5);
    const auto cover = Create("cover");
    cover->layer = stage.world.layers.IndexOf("WorldModel");
    cover->tag = "Stone";
    cover->SetPosition({0, 0, 2});
    cover->Add<BoxCollider>()->size = {9, 4.9f, 1};
    EXPECT_TRUE(Grenade::CanHitGrenade({0, 0.1f, 9}, *player));
    player->SetPoseState(CharPoseState::Pose_Sit);
    EXPECT_FALSE(Grenade::CanHitGrenade({0, 0.1f, 9}, *player)) << "though no camera has seen him duck";
}

TEST_F(MapTest, ABlastHitsWhoStandsThereAndNoneOfTheDead) {
    Create("GameMain")->Add<QivClient>();
    const auto player =
        GameModeAdapter::Instance().CreateMode(ModeIndex_TeamDeath)->Create3rdPlayer("foe", 5);
    WEAPONINFO rocket;
    rocket.fRange = 20, rocket.fAmmoDamage = 100;
    const auto hits = [&] { return QivExplosionObject::CheckBoom(rocket, {0, 0, 3}).size(); };
    EXPECT_EQ(hits(), 0u) << "he only watches";
    player->isParticipate = true;
    EXPECT_EQ(hits(), 1u);
    player->IsDead = true;
    EXPECT_EQ(hits(), 0u);
}

TEST_F(MapTest, TrainsTakeAlongWhoGetsOnAndLeaveHimBehindWhenTheyEnd) {
    const auto train = Create("train")->Add<Train_PA>();
    const auto zone = train->Owner().Add<BoxCollider>();
    zone->isTrigger = true;
    zone->size = {4, 4, 4};
    const auto rider = Create("rider");
    rider->Add<SphereCollider>();
    rider->Add<RigidBody>()->isKinematic = true;
    stage.Advance(0.1);
    train->Owner().SetPosition({0, 0, 50});
    stage.Advance(0.1);
    EXPECT_EQ(rider->Global().position, glm::vec3(0, 0, 50));
    Destroy(&train->Owner());
    stage.Advance(0.1);
    EXPECT_TRUE(rider->IsActive());
}

TEST_F(MapTest, AGateOpensForItsGuestsAndNotForItsOwnBars) {
    const auto gate = Create("gate")->Add<Gate>();
    const auto zone = gate->Owner().Add<BoxCollider>();
    zone->isTrigger = true;
    zone->size = {4, 4, 4};
    const auto arms = Create("arms", &gate->Owner());
    const auto bar = Create("bar", arms)->Add<BoxCollider>();
    bar->Owner().SetLocalPosition({0, 0, 1});
    arms->Add<RigidBody>()->isKinematic = true;
    gate->gates = {arms};
    const auto weapon = Create("weapon to take")->Add<SphereCollider>();
    weapon->isTrigger = true;
    stage.Advance(2);
    EXPECT_TRUE(bar->IsEnabled());
    const auto guest = Create("guest");
    guest->Add<SphereCollider>();
    guest->Add<RigidBody>()->isKinematic = true;
    stage.Advance(0.5);
    EXPECT_FALSE(bar->IsEnabled());
    stage.Advance(5);
    EXPECT_FALSE(bar->IsEnabled()) << "it doesn't close on whoever stands there";
    guest->SetPosition({0, 0, 50});
    stage.Advance(0.5);
    EXPECT_TRUE(bar->IsEnabled());
    EXPECT_NEAR(bar->Owner().Global().position.z, 1, 0.01f) << "it stands in the way again";
}

TEST_F(MapTest, ADoorSwingsAwayFromWhoeverComesAndShutsBehindHim) {
    const auto door = Create("door")->Add<ServiceDoor>();
    const auto zone = door->Owner().Add<BoxCollider>();
    zone->isTrigger = true;
    zone->size = {4, 4, 4};
    const auto leaf = Create("leaf", &door->Owner());
    leaf->Add<BoxCollider>()->size = {1, 2, 0.1f};
    leaf->SetLocalPosition({0.5f, 0, 0});
    const auto guest = Create("guest");
    guest->Add<SphereCollider>();
    guest->Add<RigidBody>()->isKinematic = true;
    for (const float side : {1.0f, -1.0f}) {
        guest->SetPosition({0, 0, 50}), stage.Advance(2);
        EXPECT_NEAR(leaf->Global().position.z, 0, 0.05) << "shut, though its own leaf is in reach";
        guest->SetPosition({0.5f, 0, 2 * side}), stage.Advance(1);
        EXPECT_LT(leaf->Global().position.z * side, -0.4f);
    }
}

TEST_F(MapTest, ThingsHaveAnOutlineUntilTheLastOfTheirAreasIsLeft) {
    const auto thing = Create("thing")->Add<MeshRenderer>();
    thing->materials = {std::make_shared<Material>()};
    const auto outline = thing->Owner().Add<QivOutLineObject>();
    outline->_outLineMaterial = std::make_shared<Material>();
    for (const float x : {0.0f, 3.0f}) {
        const auto area = Create("area")->Add<AreaPosName>();
        area->Owner().SetPosition({x, 0, 0});
        const auto zone = area->Owner().Add<BoxCollider>();
        zone->isTrigger = true;
        zone->size = {4, 4, 4};
        outline->_areaPosName.push_back(area);
    }
    const auto player = Create("player");
    player->Add<SphereCollider>()->radius = 0.1f;
    player->Add<RigidBody>()->isKinematic = true;
    player->Add<GamePlayerObject>();
    const auto hasOutline = [&](float x) {
        player->SetPosition({x, 0, 0});
        stage.Advance(0.1);
        return thing->materials.back() == outline->_outLineMaterial;
    };
    EXPECT_FALSE(hasOutline(9));
    EXPECT_TRUE(hasOutline(1.5f));
    EXPECT_TRUE(hasOutline(4));
    EXPECT_FALSE(hasOutline(9));
}

TEST_F(MapTest, AlikeThingsBecomeOneSurface) {
    const auto tile = std::make_shared<Mesh>();
    tile->vertices = {{{0, 0, 0}}, {{0, 0, 1}}, {{1, 0, 0}}};
    tile->triangles = {0, 1, 2};
    const auto stone = std::make_shared<Material>(), wood = std::make_shared<Material>();
    const auto floor = Create("floor");
    floor->SetPosition({10, 0, 0});
    std::vector<Ref<MeshRenderer>> pieces;
    for (const auto& material : {stone, stone, wood}) {
        const auto piece = Create("piece", floor);
        piece->SetLocal({{static_cast<float>(pieces.size()) * -2, 0, 0}, {1, 0, 0, 0}, {-1, 1, 1}});
        pieces.push_back(piece->Add<MeshRenderer>());
        pieces.back()->mesh = tile;
        pieces.back()->materials = {material};
    }
    const auto whole = floor->Add<MeshRenderer>();
    floor->Add<MeshCombiner>();
    stage.RunFrames(1);
    EXPECT_TRUE(!pieces[0]->IsEnabled() && !pieces[1]->IsEnabled() && !pieces[2]->IsEnabled());
    const auto other = floor->FindDescendant("combined");
    ASSERT_TRUE(other) << "each material has a surface of its own";
    EXPECT_EQ(other->Get<MeshRenderer>()->materials.front(), wood);
    ASSERT_TRUE(whole->mesh);
    EXPECT_EQ(whole->mesh->Bounds().min, glm::vec3(-3, 0, 0));
    EXPECT_EQ(whole->mesh->Bounds().max, glm::vec3(0, 0, 1));
    const auto& t = whole->mesh->triangles;
    const auto at = [&](std::size_t i) { return whole->mesh->vertices[t[i]].position; };
    EXPECT_GT(glm::cross(at(1) - at(0), at(2) - at(0)).y, 0) << "mirrored, and still to be seen from above";
}

}  // namespace
