// The player's weapon slots with their ammunition, and how grenades fly and blind.
#include "client/data/tables/game_data.h"
#include "client/net/protocol/base_protocol.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/player/weapons/grenade.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/models/qiv_gv_grenade_object.h"
#include "engine/physics/collider.h"
#include "engine/physics/rigid_body.h"
#include "tests/test_app.h"

using namespace engine;
using QivData::GameData;
using enum eEquipSlot;

namespace {

constexpr int kRifle = 5, kShotgun = 6, kKnife = 7;  // item ids

// The slots of a player who starts each round with a rifle and a knife.
struct WeaponSlots : testing::Test, Object {
    TestApp stage;
    GameWeaponSlotMgr slots;

    WeaponSlots() {
        GameData::SetItemInfoTable(
            R"([{"ID":5,"LinkID":110000005},{"ID":6,"LinkID":110000006},{"ID":7,"LinkID":110000007}])");
        GameData::SetWeaponInfo(R"([
            {"ID":110000005,"Class":3,"TargetSlot":0,"MaxAmmo":90,"AmmoPerMagazine":30,"GunAttributeType_Reload":"norepeatreload"},
            {"ID":110000006,"Class":1,"TargetSlot":0,"MaxAmmo":16,"AmmoPerMagazine":8,"GunAttributeType_Reload":"hasprereload,halfreloadnoimage"},
            {"ID":110000007,"Class":7,"TargetSlot":3,"MaxAmmo":1,"AmmoPerMagazine":1}])");
        WeaponButeManager::Initialize();
        slots.InitByServerData(
            {MakeWeapon(WEAPONSLOT_MAIN_1, kRifle, 60, 30), MakeWeapon(WEAPONSLOT_MELEE, kKnife, 0, 1)});
        slots.RestoreToOriginal();
    }
    static QivServerCommon::BaseProtocol::EquipWeaponInfo MakeWeapon(eEquipSlot slot, int itemID,
                                                                     int reserveAmmo, int magazineSize) {
        QivServerCommon::BaseProtocol::EquipWeaponInfo weapon;
        weapon.ES = static_cast<int>(slot);
        weapon.WID = itemID;
        weapon.CMA = reserveAmmo;
        weapon.MG = magazineSize;
        return weapon;
    }
};

TEST_F(WeaponSlots, AreRestoredForEachRound) {
    const auto rifle = slots.GetPlayerWeapon(WEAPONSLOT_MAIN_1);
    std::pair<int, int> shownAmmo;  // in the magazine and in reserve, as the HUD shows it
    slots.OnAmmoChange.Add(
        {this, [&](eEquipSlot, int current, int reserve) { shownAmmo = {current, reserve}; }});
    for (int shot = 0; shot < 31; ++shot) rifle->ProcFire();
    EXPECT_EQ(rifle->CurAmmo, 0) << "firing goes on with an empty magazine";
    rifle->ProcReload();
    EXPECT_EQ(shownAmmo, std::pair(30, 30));
    EXPECT_FALSE(rifle->CanReload()) << "a full magazine can be reloaded";

    slots.SelectSlot(WEAPONSLOT_MELEE);
    slots.Remove(WEAPONSLOT_MAIN_1);
    EXPECT_FALSE(rifle) << "the weapon still exists after it was removed";
    EXPECT_FALSE(slots.IsEnableTargetSlot(WEAPONSLOT_MAIN_1));
    slots.RestoreToOriginal();
    EXPECT_EQ(slots.GetPlayerWeapon(WEAPONSLOT_MAIN_1)->CurMaxAmmo, 60);
    EXPECT_EQ(slots.curSlot, WEAPONSLOT_MAIN_1);
}

TEST_F(WeaponSlots, TakePickedUpWeapons) {
    EXPECT_EQ(slots.GetEmptySlotList(),
              (std::vector{WEAPONSLOT_MAIN_2, WEAPONSLOT_PISTOL, WEAPONSLOT_THROWN}));
    const auto shotgun = slots.Replace(WEAPONSLOT_MAIN_2, kShotgun, 8, 2, 8);
    shotgun->ProcReload();
    EXPECT_EQ(std::pair(shotgun->CurAmmo, shotgun->CurMaxAmmo), std::pair(3, 7))
        << "a shotgun has to load one shell at a time";
    EXPECT_TRUE(slots.IsEnableTargetSlot(WEAPONSLOT_MAIN_2));
    slots.SetEnable(false, WEAPONSLOT_MAIN_1);
    EXPECT_EQ(slots.GetFirstEquipSlot(), WEAPONSLOT_MAIN_2);
}

TEST(Grenades, BlindLongerWhenNearAndSeen) {
    constexpr float kRange = 10;
    for (const auto& [distance, secondsIfSeen, secondsIfUnseen] :
         std::initializer_list<std::array<float, 3>>{{10.1f, 0, 0},
                                                     {9.9f, 1, 1},
                                                     {8, 3.4f, 1.7f},
                                                     {7, 5.1f, 2.55f},
                                                     {5, 6.8f, 3.4f},
                                                     {1, 8.5f, 4.25f}}) {
        EXPECT_FLOAT_EQ(Grenade::GetBlindSeconds(distance * distance, kRange, true), secondsIfSeen)
            << distance;
        EXPECT_FLOAT_EQ(Grenade::GetBlindSeconds(distance * distance, kRange, false), secondsIfUnseen)
            << distance;
    }
}

TEST(Grenades, BounceAndComeToRest) {
    TestApp stage;
    stage.world.layers[8] = "WorldModel";
    const auto floor = Create("floor");
    floor->layer = 8;
    floor->Add<BoxCollider>()->size = {200, 1, 200};
    const auto grenade = Create("grenade")->Add<QivGVGrenadeObject>();
    grenade->Throw({0, 4, 0}, {0, 0, 1500});
    float bounceHeight = 0;
    bool hasLanded = false;
    for (int frame = 0; frame < 600; ++frame) {
        stage.RunFrames(1);
        const float height = grenade->Owner().WorldPose().position.y;
        hasLanded = hasLanded || height < 0.8f;
        if (hasLanded) bounceHeight = std::max(bounceHeight, height);
        ASSERT_GT(height, 0.4f) << "the grenade fell through the floor in frame " << frame;
    }
    EXPECT_GT(bounceHeight, 1) << "the grenade didn't bounce";
    const glm::vec3 position = grenade->Owner().WorldPose().position;
    EXPECT_GT(position.z, 3);
    stage.RunFrames(30);
    EXPECT_LT(glm::distance(grenade->Owner().WorldPose().position, position), 0.05f)
        << "the grenade still moves";
}

}  // namespace
