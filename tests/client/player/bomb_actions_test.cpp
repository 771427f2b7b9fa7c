// How the local player plants, drops and defuses the bomb.
#include "client/match/bomb_game_mode.h"
#include "client/player/bomb_game_player.h"
#include "tests/client/player/player_input_fixture.h"

using namespace engine;
using enum engine::TouchEvent::Phase;

namespace {

struct BombActions : PlayerInputTest {
    // Plants the bomb next to the local player, who is a defender then.
    Ref<BombGamePlayer> PlaceTickingBomb() {
        AddFloor();
        auto* const match = BombGameMode::Current();
        match->dropedC4 = Create("C4")->Add<C4Script>();
        match->dropedC4->Init();
        ReceivePush("SYNC_FINISH_SETUP_C4", R"({"bombTime":40,"SI":1})");
        const auto player = match->LocalBombPlayer();
        player->PlayerRule = BombGamePlayer::BombRule::Defense;
        return player;
    }
    void GiveBombToPlayer() { ReceivePush("SYNC_GET_DROP_C4", R"({"CI":0})"); }  // CI: character index
};

TEST_F(BombActions, ThePlayerPlantsTheBombWhileTheButtonIsHeld) {
    StartMatch(ModeIndex_BombMatch);
    AddBox("WorldModel", {0, -0.5f, 0}, {100, 1, 100});
    const auto player = BombGameMode::Current()->LocalBombPlayer();
    player->SetPlayerInBombsite(true, 0), player->SetCanInterectC4(true);
    Equip("c4");
    GiveBombToPlayer();  // while he stands at the bomb site
    UpdateInput(1);
    for (const bool byTouch : {true, false}) {
        SCOPED_TRACE(byTouch ? "by touch" : "by key");
        const auto setButton = [&](bool isDown) {
            byTouch ? TouchButton("bomb/plant", isDown ? Down : Up) : stage.SendKey('e', isDown);
        };
        setButton(true), UpdateInput(2);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_SETUP);
        setButton(false), UpdateInput(0.1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_NONE)
            << "a short press plants the bomb";
        setButton(true), UpdateInput(1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_SETUP)
            << "the next press doesn't start planting";
        if (byTouch)
            player->SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        else
            mode->OnRecevieSetGetDropItem(0, 7, items.at("rifle"), 0, kReserveAmmo, kMagazine, kMagazine,
                                          true);
        UpdateInput(1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_NONE)
            << "planting continues after it was interrupted, without a new press";
        setButton(false), UpdateInput(0.1);
    }
}

// The player may drop the bomb while he is still raising it.
TEST_F(BombActions, DroppingTheBombChangesToAnotherWeapon) {
    StartMatch(ModeIndex_BombMatch);
    const auto rifle = Equip("rifle");
    Equip("c4");
    for (const auto armsState : {PV_ANIM_STATE::Idle, PV_ANIM_STATE::Select}) {
        GiveBombToPlayer();
        SetArmsState(armsState);
        HoldKey('g', 0.04), UpdateInput(0.04);
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), rifle);
        SetArmsState(PV_ANIM_STATE::Idle);
        HoldKey('q', 0.04), UpdateInput(0.04);
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), rifle)
            << "the bomb can still be selected as the previous weapon";
    }
}

// The player may have selected the bomb again before the server confirmed that it is planted, and have
// requested another weapon since.
TEST_F(BombActions, PlantingTheBombChangesToAnotherWeapon) {
    StartMatch(ModeIndex_BombMatch);
    const auto pistol = Equip("pistol"), rifle = Equip("rifle");
    Equip("c4");
    for (const bool requestsPistol : {false, true}) {
        GiveBombToPlayer();
        LocalPlayer().SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        HoldKey('q', 0.04), UpdateInput(0.04);
        EXPECT_NE(LocalPlayer().GetCurWeapon(), rifle);
        SetArmsState(PV_ANIM_STATE::Select);
        if (requestsPistol) HoldKey('2', 0.04), UpdateInput(0.04);
        ReceivePush("SYNC_FINISH_SETUP_C4", R"({"bombTime":40,"SI":1})");
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), requestsPistol ? pistol : rifle);
        SetArmsState(PV_ANIM_STATE::Idle);
    }
}

TEST_F(BombActions, OnePressDefusesAfterThrowingAGrenade) {
    StartMatch(ModeIndex_BombMatch);
    const auto player = PlaceTickingBomb();
    Equip("rifle");
    Equip("frag")->SetAmmo(0, 0, 1);
    SetArmsState(PV_ANIM_STATE::GrenadeReadyEnd);
    stage.SendKey('e', true), UpdateInput(0.1);
    struct GrenadeAccess : GamePlayer {
        using GamePlayer::CheckGrenadeAmmo;  // called by the clip of the throw
    };
    (LocalPlayer().*(&GrenadeAccess::CheckGrenadeAmmo))();
    SetArmsState(PV_ANIM_STATE::Idle);
    UpdateInput(0.1);
    EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_DEFUSE);
}

TEST_F(BombActions, OnePressDefusesWhilePickingUpAGun) {
    ConnectToGameServer();
    StartMatch(ModeIndex_BombMatch);
    const auto player = PlaceTickingBomb();
    Equip("pistol");
    DropMachineGun(), UpdatePlayer(2);
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"ISCW":true,"ID":)" + std::to_string(items.at(kMachineGun)) + "}";
    InterruptConnection();
    stage.SendKey('f', true), UpdatePlayer(0.1), stage.SendKey('f', false);
    stage.SendKey('e', true), UpdatePlayer(0.1);
    RestoreConnection(), UpdatePlayer(0.1);
    EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_DEFUSE);
}

}  // namespace
