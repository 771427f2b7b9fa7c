// Zones that know who is inside, and barrels that burn.
#include "client/player/weapons/weapon_info.h"
#include "client/world/map/breakables.h"
#include "client/world/map/trigger_volume.h"
#include "engine/physics/rigid_body.h"
#include "engine/scene/class_info.h"
#include "tests/stage.h"

using namespace engine;

namespace {

struct Visitor : Component, ITriggerVoulmeEvent {
    int inside = 0;
    bool CheckTriggerCondition(TriggerVolume&) override { return true; }
    void _OnTriggerEnter(TriggerVolume&) override { ++inside; }
    void _OnTriggerExit(TriggerVolume&) override { --inside; }
};

struct MapTest : testing::Test {
    Stage stage;
};

TEST_F(MapTest, WhoStandsInAZoneHearsWhenItGoesAway) {
    const auto object = Create("visitor");
    const auto body = object->Add<RigidBody>();
    body->gravity = false;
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
    EXPECT_TRUE(barrel->Owner().Active());
    stage.Advance(1);
    EXPECT_FALSE(barrel->Owner().Active());
}

}  // namespace
