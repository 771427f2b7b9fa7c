// Objects of maps: trigger zones, barrels, explosions, trains, gates and doors.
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

// Counts the trigger volumes in which its object is.
struct Visitor : Component, ITriggerVoulmeEvent {
    // An entry adds one and an exit takes one away, so 0 means that the calls came in pairs. A
    // missed exit would leave 1, and a doubled one would give -1.
    int volumeCount = 0;
    bool CheckTriggerCondition(TriggerVolume&) override { return true; }
    void _OnTriggerEnter(TriggerVolume&) override { ++volumeCount; }
    void _OnTriggerExit(TriggerVolume&) override { --volumeCount; }
};

// GoogleTest builds a new fixture for each test, so every test starts with its own stage. Objects
// react only as stage.Advance or stage.RunFrames moves time on, unless a test checks the effect of
// a direct call at once.
struct MapTest : testing::Test {
    TestApp stage;

    // Gives an object a zone around it that notices characters.
    static Ref<BoxCollider> AddZone(SceneObject& object) {
        const auto zone = object.Add<BoxCollider>();
        zone->isTrigger = true;
        // The size is the full edge length, so the zone reaches 2 units from its centre. A
        // character of radius 0.5 still touches it with his centre up to 2.5 away.
        zone->size = {4, 4, 4};
        return zone;
    }
    // A body that physics notices, but doesn't move.
    static Ref<SceneObject> CreateCharacter(float radius = 0.5f) {
        const auto character = Create("character");
        character->Add<SphereCollider>()->radius = radius;
        character->Add<RigidBody>()->isKinematic = true;
        return character;
    }
    // A wall or another obstacle of stone, which protects from explosions.
    static Ref<SceneObject> AddWall(const glm::vec3& centre, const glm::vec3& size) {
        const auto wall = Create("wall");
        // The layer is looked up by name, so a test has to call SetLayerNames before it adds a
        // wall.
        wall->layer = World::current->layers.IndexOf("WorldModel");
        wall->tag = "Stone";
        wall->SetPosition(centre);
        wall->Add<BoxCollider>()->size = size;
        return wall;
    }
    static Ref<Game3rdPlayer> CreateMatchWithPlayer(int characterIndex) {
        Create("GameMain")->Add<QivClient>();
        return GameModeAdapter::Instance()
            .CreateMode(ModeIndex_TeamDeath)
            ->Create3rdPlayer("player", characterIndex);
    }
};

TEST_F(MapTest, VisitorsAreNotifiedWhenTheirTriggerVolumeDisappears) {
    const auto object = Create("visitor");
    const auto body = object->Add<RigidBody>();
    // With gravity the body would fall while time advances and could leave the volume by itself.
    body->hasGravity = false;
    object->Add<SphereCollider>();
    const auto visitor = object->Add<Visitor>();

    const auto volume = Create("zone")->Add<TriggerVolume>();
    volume->_collider = volume->Owner().Add<BoxCollider>().Get();
    volume->Active(true);
    stage.Advance(0.1);
    EXPECT_EQ(visitor->volumeCount, 1);
    // The count is checked without advancing time, so Active(false) itself has to send the exit.
    volume->Active(false);
    EXPECT_EQ(visitor->volumeCount, 0);
    volume->Active(true);
    stage.Advance(0.1);
    // By now the volume has been entered a second time. This checks the ordinary exit, by moving
    // away, after the one caused by switching the volume off.
    object->SetPosition({9, 0, 0});
    stage.Advance(0.1);
    EXPECT_EQ(visitor->volumeCount, 0) << "the visitor wasn't notified when he left the volume";
}

// ---- barrels and explosions ----

TEST_F(MapTest, ABarrelExplodesFiveSecondsAfterAHit) {
    const auto barrel = Create("barrel")->Add<QivExplosionObject>();
    barrel->isBreakable = barrel->UseTimeer = true;
    WEAPONINFO rifle;
    rifle.nWeaponClass = WEAPON_CLASS_RIFLE;
    barrel->GetHit(rifle, {0, 0, 0});
    // Both hits come at the same moment and have to share one countdown: the barrel is still there
    // after 4.5 seconds and gone after 5.5.
    barrel->GetHit(rifle, {0, 0, 0});
    stage.Advance(4.5);
    EXPECT_TRUE(barrel->Owner().IsActive());
    stage.Advance(1);
    EXPECT_FALSE(barrel->Owner().IsActive());
}

TEST_F(MapTest, ASwitchBlowsUpABarrelOnlyOnce) {
    struct CountingBarrel : QivExplosionObject {
        int explosionCount = 0;
        // Counts before calling the base method, so every call is recorded, whatever the base
        // method does with the barrel.
        void Breake() override { ++explosionCount, QivExplosionObject::Breake(); }
    };
    const auto barrel = Create("barrel")->Add<CountingBarrel>();
    barrel->isBreakable = barrel->UseTimeer = true;
    const auto explosion = Create("switch")->Add<ExplosionEvent>();
    explosion->Bombs = {barrel};
    EXPECT_TRUE(explosion->IsPossible());
    // The presses come at seconds 0 to 8, so with the delay of five seconds some fall into the
    // countdown and others come after the explosion. Neither kind may cause another one.
    for (int press = 0; press < 9; ++press) explosion->DoEvent(), stage.Advance(1);
    EXPECT_EQ(barrel->explosionCount, 1);
    EXPECT_FALSE(explosion->IsPossible()) << "the switch can be used without a barrel";
}

TEST_F(MapTest, RocketsExplodeAtAWallOrAfterFiveSeconds) {
    constexpr float kSpeed = 20;
    SetLayerNames(stage.world.layers);
    CreateMatchWithPlayer(0);
    const auto rocket = Create("rocket")->Add<QivRoketObject>();
    std::vector<float> distances;  // from the start to each explosion
    const auto onExploded = [&](QivRoketObject& exploded) {
        // The rockets start at z = 0 and fly along z, so the z of the explosion is the distance
        // flown.
        distances.push_back(exploded.Owner().WorldPose().position.z);
    };
    const auto fire = [&](double seconds) {
        // The same rocket object is used for all three shots, so Init has to make an exploded
        // rocket ready to fly again.
        rocket->Init(0, {rocket.Get(), onExploded}, 0, false);
        rocket->MoveStraight({0, 2, 0}, kSpeed, {0, 0, 1});
        stage.Advance(seconds);
    };
    fire(0.5);
    // After 0.5 seconds at speed 20 the rocket is at about z = 10. The explosion has to happen at
    // the given 8, not where the rocket is now.
    QivRoketObject::ExplodeRocketOf(0, {0, 2, 8});
    fire(5.2);
    // The wall is 1 thick around z = 30.5, so its near face is at 30. It is added only now because
    // the second rocket needs a free path of 5 * 20 = 100 units.
    AddWall({0, 2, 30.5f}, {9, 9, 1});
    fire(5.2);
    // The third rocket reaches the wall after 1.5 seconds, but time runs on to 5.2. If its time
    // limit still counted after the impact, there would be a fourth entry. The assertion also
    // protects the indexing below.
    ASSERT_EQ(distances.size(), 3u) << "each rocket has to explode exactly once";
    EXPECT_EQ(distances[0], 8) << "the rocket didn't explode where its shooter's client says";
    EXPECT_NEAR(distances[1], 5 * kSpeed, 1);
    EXPECT_NEAR(distances[2], 30, 0.1f);
    EXPECT_LT(distances[2], 30) << "an explosion inside the wall would hurt players behind it";
}

TEST_F(MapTest, ExplosionsBreakObjectsButNotBehindWalls) {
    SetLayerNames(stage.world.layers);
    Create("GameMain")->Add<QivClient>();
    const auto map = Create("map")->Add<QivWorld>();
    const auto addBox = [&](float x) {
        const auto box = Create("box", &map->Owner())->Add<QivBreakableObject>();
        box->isBreakable = true, box->Health = 5;
        box->Owner().SetPosition({x, 0, 0});
        return box;
    };
    // The first two boxes are equally far from the explosion, about 4.1 units, so only the wall
    // can make a difference between them. The third, at 30, is beyond the range of 20.
    const auto freeBox = addBox(-4), boxBehindWall = addBox(4), distantBox = addBox(30);
    AddWall({2, 0, 0}, {1, 9, 9});
    WEAPONINFO rocket;
    // The damage of 100 is far above the boxes' health of 5, so the outcome depends on range and
    // cover.
    rocket.nWeaponClass = WEAPON_CLASS_LAUNCHER, rocket.fRange = 20, rocket.fAmmoDamage = 100;
    QivBreakableObject::ApplyExplosion(rocket, {0, 1, 0});
    EXPECT_FALSE(freeBox->Owner().IsActive());
    EXPECT_TRUE(boxBehindWall->Owner().IsActive()) << "the explosion went through a wall";
    EXPECT_TRUE(distantBox->Owner().IsActive()) << "the explosion reached farther than its range";
}

TEST_F(MapTest, LowCoverProtectsDuckingPlayersFromGrenades) {
    constexpr glm::vec3 kGrenade{0, 0.1f, 9};
    SetLayerNames(stage.world.layers);
    const auto player = CreateMatchWithPlayer(5);
    // The wall is centred at y = 0, so its top is at 2.45, and it spans z from 1.5 to 2.5. The
    // grenade lies low behind it, so it can only reach what rises high enough above that edge.
    AddWall({0, 0, 2}, {9, 4.9f, 1});
    EXPECT_TRUE(Grenade::CanHitGrenade(kGrenade, *player));
    player->SetPoseState(CharPoseState::Pose_Sit);
    EXPECT_FALSE(Grenade::CanHitGrenade(kGrenade, *player))
        << "the pose of a player doesn't count before his model has been drawn";
}

TEST_F(MapTest, ExplosionsHitOnlyLivingParticipants) {
    const auto player = CreateMatchWithPlayer(5);
    WEAPONINFO rocket;
    rocket.fRange = 20, rocket.fAmmoDamage = 100;
    // The explosion stays the same for each count, so only the player's flags can change the
    // result. A new player doesn't participate yet.
    const auto countVictims = [&] { return QivExplosionObject::CheckBoom(rocket, {0, 0, 3}).size(); };
    EXPECT_EQ(countVictims(), 0u) << "a spectator is hit";
    player->isParticipate = true;
    EXPECT_EQ(countVictims(), 1u);
    player->IsDead = true;
    EXPECT_EQ(countVictims(), 0u) << "a dead player is hit";
}

// ---- trains, gates and doors ----

TEST_F(MapTest, TrainsCarryPassengersAndLeaveThemBehindWhenTheyDisappear) {
    const auto train = Create("train")->Add<Train_PA>();
    AddZone(train->Owner());
    const auto passenger = CreateCharacter();
    // The train has to notice the passenger in its zone before it moves, otherwise it would leave
    // without him.
    stage.Advance(0.1);
    train->Owner().SetPosition({0, 0, 50});
    stage.Advance(0.1);
    EXPECT_EQ(passenger->WorldPose().position, glm::vec3(0, 0, 50));
    // The passenger is still in the train's zone here, so he hasn't got off before the train is
    // destroyed.
    Destroy(&train->Owner());
    stage.Advance(0.1);
    EXPECT_TRUE(passenger->IsActive()) << "the passenger disappeared with the train";
}

TEST_F(MapTest, AGateOpensForCharactersButNotForItsOwnArms) {
    const auto gate = Create("gate")->Add<Gate>();
    AddZone(gate->Owner());
    const auto arms = Create("arms", &gate->Owner());
    const auto arm = Create("arm", arms)->Add<BoxCollider>();
    // One unit from the centre is inside the gate's own zone, which reaches 2. The arm therefore
    // touches the zone all the time and must not count as a visitor.
    arm->Owner().SetLocalPosition({0, 0, 1});
    arms->Add<RigidBody>()->isKinematic = true;
    gate->gates = {arms};
    // A trigger without a RigidBody, also lying in the zone, must not open the gate either.
    const auto droppedWeapon = Create("dropped weapon")->Add<SphereCollider>();
    droppedWeapon->isTrigger = true;
    stage.Advance(2);
    EXPECT_TRUE(arm->IsEnabled()) << "the gate opened without a character";
    const auto character = CreateCharacter();
    stage.Advance(0.5);
    EXPECT_FALSE(arm->IsEnabled());
    stage.Advance(5);
    EXPECT_FALSE(arm->IsEnabled()) << "the gate closed while a character stood in it";
    character->SetPosition({0, 0, 50});
    stage.Advance(0.5);
    EXPECT_TRUE(arm->IsEnabled());
    EXPECT_NEAR(arm->Owner().WorldPose().position.z, 1, 0.01f) << "the arm isn't back in its place";
}

TEST_F(MapTest, ADoorOpensAwayFromACharacterAndClosesBehindHim) {
    const auto door = Create("door")->Add<ServiceDoor>();
    AddZone(door->Owner());
    const auto panel = Create("panel", &door->Owner());
    panel->Add<BoxCollider>()->size = {1, 2, 0.1f};
    // The panel is 1 wide, so this offset puts one edge at the door's origin. When the panel
    // swings around that edge, its centre moves up to 0.5 along z.
    panel->SetLocalPosition({0.5f, 0, 0});
    const auto character = CreateCharacter();
    for (const float side : {1.0f, -1.0f}) {
        // In the second round this also gives the door, still open from the first, two seconds to
        // close.
        character->SetPosition({0, 0, 50}), stage.Advance(2);
        EXPECT_NEAR(panel->WorldPose().position.z, 0, 0.05)
            << "the door is open without a character, perhaps because of its own panel";
        character->SetPosition({0.5f, 0, 2 * side}), stage.Advance(1);
        // Multiplying by side lets one check serve both directions: a character at z = 2 needs the
        // panel below -0.4, one at z = -2 needs it above 0.4. With a radius of 0.5 that is a turn
        // of more than 53 degrees.
        EXPECT_LT(panel->WorldPose().position.z * side, -0.4f)
            << "the door didn't open away from the character";
    }
}

// ---- appearance ----

TEST_F(MapTest, ObjectsAreOutlinedWhileThePlayerIsInAnyOfTheirAreas) {
    const auto object = Create("object")->Add<MeshRenderer>();
    object->materials = {std::make_shared<Material>()};
    const auto outline = object->Owner().Add<QivOutLineObject>();
    outline->_outLineMaterial = std::make_shared<Material>();
    // The zones cover x from -2 to 2 and from 1 to 5. At 1.5 the player is in both, at 4 only in
    // the second, and at 9 in neither.
    for (const float x : {0.0f, 3.0f}) {  // the two areas overlap
        const auto area = Create("area")->Add<AreaPosName>();
        area->Owner().SetPosition({x, 0, 0});
        AddZone(area->Owner());
        outline->_areaPosName.push_back(area);
    }
    const auto player = CreateCharacter(0.1f);
    player->Add<GamePlayerObject>();
    const auto hasOutlineAt = [&](float playerX) {
        player->SetPosition({playerX, 0, 0});
        stage.Advance(0.1);
        // The object starts with one material of its own, so the outline counts as shown when its
        // material is the last in the list.
        return object->materials.back() == outline->_outLineMaterial;
    };
    EXPECT_FALSE(hasOutlineAt(9));
    EXPECT_TRUE(hasOutlineAt(1.5f));
    EXPECT_TRUE(hasOutlineAt(4)) << "the outline disappeared with the first of two areas";
    EXPECT_FALSE(hasOutlineAt(9));
}

TEST_F(MapTest, MeshesWithTheSameMaterialAreMerged) {
    const auto triangle = std::make_shared<Mesh>();
    // In this order the cross product of the edges points along +y, so the triangle faces up.
    triangle->vertices = {{{0, 0, 0}}, {{0, 0, 1}}, {{1, 0, 0}}};
    triangle->indices = {0, 1, 2};
    const auto stone = std::make_shared<Material>(), wood = std::make_shared<Material>();
    const auto floor = Create("floor");
    // The offset shows whether merged vertices are relative to the floor: in world space the
    // bounds below would be shifted by 10.
    floor->SetPosition({10, 0, 0});
    std::vector<Ref<MeshRenderer>> pieces;
    for (const auto& material : {stone, stone, wood}) {
        const auto piece = Create("piece", floor);
        // The pieces are at x = 0, -2 and -4. The cast comes before the multiplication because
        // size() is unsigned and would wrap around when multiplied by -2.
        const glm::vec3 position(static_cast<float>(pieces.size()) * -2, 0, 0), mirrored(-1, 1, 1);
        piece->SetLocalPose({position, {1, 0, 0, 0}, mirrored});
        pieces.push_back(piece->Add<MeshRenderer>());
        pieces.back()->mesh = triangle;
        pieces.back()->materials = {material};
    }
    // The floor's own renderer receives the mesh of the first material, stone. The mesh for wood
    // goes to a descendant named "combined".
    const auto stoneRenderer = floor->Add<MeshRenderer>();
    floor->Add<MeshCombiner>();
    stage.RunFrames(1);
    EXPECT_TRUE(!pieces[0]->IsEnabled() && !pieces[1]->IsEnabled() && !pieces[2]->IsEnabled())
        << "a merged mesh is drawn twice";
    const auto woodObject = floor->FindDescendant("combined");
    ASSERT_TRUE(woodObject) << "the second material has no mesh";
    EXPECT_EQ(woodObject->Get<MeshRenderer>()->materials.front(), wood);
    const auto& merged = stoneRenderer->mesh;
    ASSERT_TRUE(merged);
    // Mirrored, the stone pieces cover x from -1 to 0 and from -3 to -2, together -3 to 0. The
    // wooden piece, from -5 to -4, must not be included.
    EXPECT_EQ(merged->Bounds().min, glm::vec3(-3, 0, 0));
    EXPECT_EQ(merged->Bounds().max, glm::vec3(0, 0, 1));
    const auto corner = [&](std::size_t i) { return merged->vertices[merged->indices[i]].position; };
    // Mirroring along x alone would turn the y of this product from 1 to -1, so merging has to
    // reverse the order of the indices as well.
    EXPECT_GT(glm::cross(corner(1) - corner(0), corner(2) - corner(0)).y, 0)
        << "mirroring has turned the triangles upside down";
}

}  // namespace
