// What the local player does when keys, mouse buttons and buttons on the touch screen are pressed. Uses the
// layout and the weapons of the game.
#include <list>
#include <random>

#include "client/hud/nhud_mobile_input_ui.h"
#include "client/login/service_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/match_events.h"
#include "client/net/game_hub.h"
#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/drop_item.h"
#include "client/player/assist_collider.h"
#include "client/player/bomb_game_player.h"
#include "client/player/game_player_object.h"
#include "client/player/weapons/cross_hair_state.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "client/world/map/breakables.h"
#include "client/world/map/drop_item_element.h"
#include "client/world/map/trigger_volume.h"
#include "engine/input/keys.h"
#include "engine/physics/collider.h"
#include "tests/client/armed_player_test.h"
#include "tests/seeds.h"

using namespace engine;
using enum engine::Touch::Phase;

namespace {

struct PlayerInput : ArmedPlayerTest {
    double frameTime = 0.02;  // seconds

    void UpdateInput(double seconds) {
        for (double passed = 0; passed < seconds; passed += frameTime) {
            stage.RunFrames(1, frameTime);
            LocalPlayer().UpdateCheckInput();
        }
    }
    void UpdatePlayer(double seconds) {  // with movement
        for (double passed = 0; passed < seconds; passed += 0.02) {
            stage.RunFrames(1);
            LocalPlayer().FirstUpdate(), LocalPlayer().OnUpdate(0.02f);
        }
    }
    Ref<PlayerWeapon> Equip(const std::string& name) {
        const int item = items.at(name);
        const eEquipSlot slot = WeaponButeManager::GetWeaponInfo(item)->equipSlot;
        const auto held = PlayerAt(Me)->weaponSlotMgr->Replace(slot, item, 90, 30, 30);
        PlayerAt(Me)->weaponSlotMgr->SelectSlot(slot);
        WeaponButeManager::InitBuffs(item);
        PlayerAt(Me)->curWeaponInfo = WeaponButeManager::GetWeaponInfo(item);
        LocalPlayer().SetCurWeapon(held);
        UpdateInput(1);
        return held;
    }
    void EquipSniper() {
        QivData::GameData::SetWeaponInfo(
            R"([{"ID":110000009,"Class":4,"GunAttributeType_RightClick":"zoommode","GunAttributeType_Zoom":"fullzoom","ZoomAction":"3,5,5,1,3,6"}])");
        WeaponButeManager::Initialize();
        Equip("sniper");
    }
    void AddFloor() {
        for (const char* layer : {"WorldModel", "Character_Collider"}) {
            const auto floor = Create("floor");
            floor->layer = World::current->layers.IndexOf(layer);
            floor->SetPosition({0, -0.5f, 0});
            floor->Add<BoxCollider>()->size = {200, 1, 200};
        }
    }
    Ref<BombGamePlayer> PlaceTickingBomb() {
        AddFloor();
        auto* const bombs = BombGameMode::Current();
        bombs->dropedC4 = Create("C4")->Add<C4Script>();
        bombs->dropedC4->Init();
        ReceivePush("SYNC_FINISH_SETUP_C4", R"({"bombTime":40,"SI":1})");
        const auto player = bombs->GetBombPlayer();
        player->PlayerRule = BombGamePlayer::BombRule::Defense;
        return player;
    }
    void DropWeapon(const std::string& weapon, int itemUid) {  // by a player who dies
        ReceivePush("SYNC_DIE", Format(R"({"charIndex":2,"killerIndex":3,"dp":{"GUID":{0},"RM":20,"ID":{1},)",
                                       itemUid, items.at(weapon)) +
                                    R"("pos":{"vP":{"x":0,"y":1,"z":0}}}})");
    }
    void DropMachineGun() { DropWeapon("walrus", 7); }
    void TouchButton(const std::string& button, Touch::Phase phase) {
        stage.SendTouch(1, phase, TestApp::CentreInPixels(*FindObject(button)));
    }
    // How many shots a weapon fires while the button is held for so many seconds.
    int CountShots(const std::string& name, double seconds, bool byTouch) {
        const auto weapon = Equip(name);
        byTouch ? TouchButton("fire", Down) : stage.SendKey(keys::Mouse0, true);
        UpdateInput(seconds);
        byTouch ? TouchButton("fire", Up) : stage.SendKey(keys::Mouse0, false);
        UpdateInput(0.1);
        const int shots = 30 - weapon->CurAmmo;
        UpdateInput(1);
        EXPECT_EQ(30 - weapon->CurAmmo, shots) << name << " fires after the button was released";
        return shots;
    }
};

}  // namespace

TEST_F(PlayerInput, FiresByTheWeaponsRateAndMode) {
    StartMatch(ModeIndex_TeamDeath);
    for (const bool byTouch : {true, false}) {
        SCOPED_TRACE(byTouch ? "by touch" : "by mouse");
        EXPECT_NEAR(CountShots("rifle", 1, byTouch), 10, 2);
        EXPECT_EQ(CountShots("pistol", 1, byTouch), 1) << "it fires more than once for a press";
        EXPECT_EQ(CountShots("pelican", 1, byTouch), 1);
        EXPECT_EQ(CountShots("walrus", 0.2, byTouch), 0) << "it fires before its barrels have spun up";
        EXPECT_GT(CountShots("walrus", 1, byTouch), 3);
    }
}

TEST_F(PlayerInput, FiresAsFastAtLowFrameRates) {
    StartMatch(ModeIndex_TeamDeath);
    for (const double framesPerSecond : {15, 30, 60}) {
        SCOPED_TRACE(framesPerSecond);
        frameTime = 1 / framesPerSecond;
        EXPECT_NEAR(CountShots("rifle", 2, false), 20, 1);
        EXPECT_NEAR(MatchEvents::Instance().crossHair->m_fCircleRealSize, 0.77f, 0.1f)
            << "the cross-hair closes at another speed";
        constexpr int kTaps = 20;
        constexpr double kTapInterval = 0.15;  // seconds, a little longer than the gun needs
        const auto marten = Equip("marten");
        double passed = 0;
        for (int tap = 0; tap < kTaps; ++tap) {
            stage.SendKey(keys::Mouse0, true), stage.SendKey(keys::Mouse0, false);
            for (; passed < (tap + 1) * kTapInterval; passed += frameTime) UpdateInput(frameTime);
        }
        EXPECT_EQ(30 - marten->CurAmmo, kTaps);
    }
}

TEST_F(PlayerInput, KeepsItsRateOfFireWhenWeaponMessagesAreLate) {
    StartMatch(ModeIndex_TeamDeath);
    for (const char* before : {"knife", "sniper"}) {
        const auto rifle = Equip("rifle");
        ReceivePush("SYNC_WEAPON_INFO",
                    R"({"charIndex":0,"WS":1,"weaponIndex":)" + std::to_string(items.at(before)) + "}");
        stage.SendKey(keys::Mouse0, true), UpdateInput(1), stage.SendKey(keys::Mouse0, false), UpdateInput(1);
        EXPECT_NEAR(30 - rifle->CurAmmo, 10, 2)
            << "the late message about the " << before << " changed the rate of fire";
    }
}

TEST_F(PlayerInput, StopsFiringWhenTheButtonIsReleased) {
    StartMatch(ModeIndex_TeamDeath);
    for (const auto& [before, then] : {std::pair("pistol", "sniper"), {"sniper", "rifle"}}) {
        Equip(before);
        TouchButton("fire", Down), UpdateInput(0.1);
        const auto weapon = Equip(then);
        TouchButton("fire", Up), UpdateInput(1);
        EXPECT_EQ(weapon->CurAmmo, 30) << then << " fires after the button was released";
    }
    const auto sniper = Equip("sniper");
    TouchButton("fire", Down), UpdateInput(0.1), TouchButton("fire", Up), UpdateInput(0.2);
    EXPECT_EQ(sniper->CurAmmo, 29) << "it has fired again after the button was released";
}

TEST_F(PlayerInput, FiresOnlyTheWeaponThatWasSelectedLast) {
    StartMatch(ModeIndex_TeamDeath);
    const auto rifle = Equip("rifle");
    for (const char* button : {"weapons/slot0", "live/swap"})
        for (const char* before : {"pistol", "frag"}) {
            SCOPED_TRACE(std::string(before) + ", then " + button);
            const auto change = [&](Touch::Phase phase) {
                stage.SendTouch(2, phase, TestApp::CentreInPixels(*FindObject(button)));
            };
            rifle->SetAmmo(90, 30, 30);
            Equip(before);
            TouchButton("fire", Down), UpdateInput(0.1);
            change(Down), change(Up), UpdateInput(1);
            EXPECT_EQ(LocalPlayer().GetCurWeapon(), rifle);
            EXPECT_EQ(rifle->CurAmmo, 30) << "a press for the previous weapon has fired it";
            TouchButton("fire", Up), UpdateInput(0.1);

            const auto other = Equip(before);
            change(Down), TouchButton("fire", Down), change(Up), UpdateInput(0.1);
            EXPECT_EQ(other->CurAmmo, 30) << "the weapon that was put away has fired";
            EXPECT_LT(rifle->CurAmmo, 30);
            TouchButton("fire", Up), UpdateInput(0.1);
        }
    TouchButton("jump", Down), stage.SendTouch(2, Down, TestApp::CentreInPixels(*FindObject("live/swap")));
    EXPECT_EQ(HudElement<NHUDMobileInputUI>()->ButtonKeyCode, ' ')
        << "the jump button is ignored during a weapon change";
}

TEST_F(PlayerInput, QueuesFireUntilTheRequestedWeaponIsRaised) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto frag = Equip("frag"), pistol = Equip("pistol"), sniper = Equip("sniper");
    const auto press = [&](const Ref<PlayerWeapon>& rising, const char* wanted) {
        LocalPlayer().SendChangeWeaponSlot(rising->weaponInfo->equipSlot);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Select;
        stage.SendTouch(2, Down, TestApp::CentreInPixels(*FindObject(wanted))),
            stage.SendTouch(2, Up, TestApp::CentreInPixels(*FindObject(wanted)));
        TouchButton("fire", Down), UpdateInput(0.1);
    };
    const auto finishRaising = [&] { PvSMB::_curAnimState() = PV_ANIM_STATE::Idle, UpdateInput(0.1); };
    press(sniper, "weapons/slot2"), finishRaising();
    EXPECT_EQ(pistol->CurAmmo, 29);
    TouchButton("fire", Up), UpdateInput(0.1);
    press(pistol, "weapons/slot0"), finishRaising();
    EXPECT_EQ(sniper->CurAmmo, 30) << "it fires before the button is released";
    TouchButton("fire", Up), UpdateInput(0.2);
    EXPECT_EQ(sniper->CurAmmo, 29);
    press(pistol, "weapons/slot4"), TouchButton("fire", Up), UpdateInput(0.1);
    const long before = CountRequests("UPDATE_SYNC_GV_ANIM_TYPE");
    finishRaising();
    EXPECT_GT(CountRequests("UPDATE_SYNC_GV_ANIM_TYPE"), before) << "a short press throws no grenade";
    EXPECT_EQ(pistol->CurAmmo, 29);
}

// Presses random buttons at random times. In the end the player has to hold the weapon that he requested
// last, and to have done the last thing that he wanted with it. SEEDS=5000 tries more.
TEST_F(PlayerInput, DoesTheLastActionWithTheLastRequestedWeapon) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    for (const char* weapon : {"pistol", "knife", "frag", "rifle"}) Equip(weapon);
    GameWeaponSlotMgr& slots = *PlayerAt(Me)->weaponSlotMgr;
    slots.Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("rifle"), 90, 30, 30);
    auto main = eEquipSlot::WEAPONSLOT_MAIN_1;  // the main weapon that was requested last
    int selected = 0;
    slots.OnSelectSlot.Add({this, [&](eEquipSlot) { ++selected; }});
    double raiseTimeLeft = 0;
    const auto wait = [&](double seconds) {  // while raising a weapon takes 0.3 seconds
        for (double passed = 0; passed < seconds; passed += frameTime, raiseTimeLeft -= frameTime) {
            PvSMB::_curAnimState() = raiseTimeLeft > 0 ? PV_ANIM_STATE::Select : PV_ANIM_STATE::Idle;
            UpdateInput(frameTime);
            if (std::exchange(selected, 0) > 0) raiseTimeLeft = 0.3;
        }
    };
    const auto countThrows = [&] {
        return std::ranges::count(servers.requests, R"({"UKey":"","animType":0})",
                                  &MockHubServer::Request::text);
    };
    for (const int seed : Seeds(300)) {
        std::minstd_rand random(static_cast<unsigned>(seed));
        const bool byTouch = seed % 2;
        frameTime = 1.0 / (seed % 3 ? 60 : 15);
        std::string story = "SEED=" + std::to_string(seed) + (byTouch ? ", by thumb:" : ", by keys:");
        for (const auto slot : {eEquipSlot::WEAPONSLOT_PISTOL, eEquipSlot::WEAPONSLOT_MAIN_1})
            LocalPlayer().SendChangeWeaponSlot(slot);
        wait(1);
        servers.requests.clear();
        const auto press = [&](int key, const std::string& button) {
            story += " " + button + ",";
            byTouch ? stage.SendTouch(2, Down, TestApp::CentreInPixels(*FindObject(button)))
                    : stage.SendKey(key, true);
            wait(frameTime);
            if (byTouch) return stage.SendTouch(2, Up, TestApp::CentreInPixels(*FindObject(button)));
            stage.SendKey(key, false), wait(frameTime);
        };
        const auto pause = [&] {
            const double seconds = 0.02 * (random() / 8 % 20);
            story += Format(" {0:F2} s,", seconds);
            wait(seconds);
        };
        enum { Nothing, Scope, Shot } then = Nothing;
        auto asked = eEquipSlot::None;
        long thrown = 0;
        for (auto presses = 1 + random() / 8 % 5; presses > 0; --presses) {
            const auto slot = random() / 8 % 6;
            const auto wanted = LocalPlayer().RequestedSlot();
            if (slot == 5 || slot == static_cast<unsigned>(wanted)) {
                press('q', "live/swap");
                asked = slots.curSlot;
            } else {
                asked = static_cast<eEquipSlot>(slot);
                if (IsMainWeaponSlot(asked))
                    main = byTouch ? asked : main == wanted ? OtherMainWeaponSlot(main) : main;
                if (IsMainWeaponSlot(asked)) asked = main;
                press("11234"[slot], "weapons/slot" + std::to_string(slot));
            }
            then = Nothing, thrown = countThrows();
            pause();
            if (random() / 8 % 2) {
                then = random() / 8 % 2 && (!byTouch || FindObject("live/zoom")->IsActive()) ? Scope : Shot;
                then == Scope ? press(keys::Mouse1, "live/zoom") : press(keys::Mouse0, "fire");
                pause();
            }
        }
        wait(1);
        SCOPED_TRACE(story);
        ASSERT_EQ(slots.curSlot, asked);
        ASSERT_EQ(LocalPlayer().GetZoomStep() > 0, IsMainWeaponSlot(asked) && then == Scope);
        ASSERT_EQ(countThrows() > thrown, asked == eEquipSlot::WEAPONSLOT_THROWN && then == Shot);
        LocalPlayer().GetCurWeapon()->SetAmmo(90, 30, 30);
        LocalPlayer().ExitZoom();
    }
}

TEST_F(PlayerInput, DragsTurnTheViewEquallyFromEveryButton) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle"), Equip("pistol");
    for (const char* button : {"live/look", "fire", "reload", "weapons/slot0"}) {
        const glm::vec2 from = TestApp::CentreInPixels(*FindObject(button));
        TouchButton(button, Down);
        for (float way = 8; way <= 40; way += 8) stage.SendTouch(1, Moved, from + glm::vec2(way, 0));
        EXPECT_NEAR(HudElement<NHUDMobileInputUI>()->AngleDelta.x, 40 / Screen::Instance().size.x * 120, 0.1f)
            << button;
        HudElement<NHUDMobileInputUI>()->ClearAimDelta();
        stage.SendTouch(1, Up, from + glm::vec2(40, 0));
    }
}

TEST_F(PlayerInput, AimAssistStaysWithTheFirstTarget) {
    StartMatch(ModeIndex_TeamDeath);
    AddFloor();
    Equip("rifle");
    using Cameras = GameCameraManager;
    Cameras::Instance().currentPlayer = Me;
    Cameras::Instance().SetCameraMode(Cameras::CameraState::PlayCam);
    const auto play = [&](double seconds) {
        for (double passed = 0; passed < seconds; passed += 0.02)
            UpdatePlayer(0.02), Cameras::Instance().Update();
        return ToEuler(LocalPlayer().cameraLookRotation);
    };
    const auto aside = [&] { return std::remainder(play(1).y, 360); };
    play(0.5);
    auto& config = ServiceManager::Instance().platformConfig;
    config.HeadAssistRadius = "2.6", config.BodyAssistRadius = "4.2";
    std::list<AssistColliderManager> help;
    std::map<int, Ref<SceneObject>> figures;
    for (const auto& [who, place] : {std::pair(Foe, glm::vec3(0, -0.12f, 30)), {Foe2, {2.5f, 1, 12}}}) {
        const auto figure = figures[who] = Create("figure");
        figure->SetPosition(Cameras::ViewPosition() + place);
        PlayerAt(who)->CreateGvViewer();
        PlayerAt(who)->GetTrans()->SetPosition(figure->Global().position);
        for (const auto& [type, high] : {std::pair(eHitBoxType::Body, 0), {eHitBoxType::Head, 1}}) {
            const auto part = Create("part", figure);
            part->SetLocalPosition({0, high, 0});
            part->Add<BoxCollider>();
            part->Add<HitBox>()->type = type;
        }
        HitBoxManager body;
        body.Init(figure, who, 1, 0);
        help.emplace_back().Init(who, body);
    }
    TouchButton("fire", Down);
    EXPECT_NEAR(aside(), 0, 2)
        << "the view has left the first target, though recoil moved it and another enemy is nearer";
    TouchButton("fire", Up);
    const glm::vec3 rests = play(1.5);
    EXPECT_NEAR(std::remainder(rests.x, 360), 0, 0.5f)
        << "after the burst the view doesn't return to where the player aims";

    const auto crate = Create("crate");
    crate->layer = World::current->layers.IndexOf("WorldModel");
    crate->SetPosition(Cameras::ViewPosition() + glm::vec3(0, -1.06f, 29));
    crate->Add<BoxCollider>()->size = {9, 2, 0.5f};
    const glm::vec3 stood = figures[Foe]->Global().position;
    TouchButton("fire", Down), play(0.02);
    figures[Foe]->SetPosition(stood - glm::vec3(1, 0, 0));
    EXPECT_NEAR(aside(), 0, 3) << "the view doesn't follow a target whose head shows above a crate";
    TouchButton("fire", Up);
    figures[Foe]->SetPosition(stood), Destroy(crate), play(1.5);

    glm::vec2 thumb = TestApp::CentreInPixels(*FindObject("fire"));
    TouchButton("fire", Down);
    while (std::remainder(play(0.02).y, 360) < 10) stage.SendTouch(1, Moved, thumb += glm::vec2(4, 0));
    EXPECT_NEAR(aside(), 12, 3) << "dragging the view to another enemy doesn't change the target";
    stage.SendTouch(1, Up, thumb);
}

TEST_F(PlayerInput, ViewTurnsSmoothlyWhenTheFrameRateDrops) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    glm::vec2 thumb = TestApp::CentreInPixels(*FindObject("live/look"));
    stage.SendTouch(1, Down, thumb);
    std::string turns;
    for (const auto& [frames, seconds] : {std::pair(10, 1 / 60.0f), {5, 1 / 15.0f}})
        for (int i = 0; i < frames; ++i) {
            const glm::quat before = LocalPlayer().cameraLookRotation;
            stage.SendTouch(1, Moved, thumb += glm::vec2(5, 0));
            stage.RunFrames(1, seconds);
            LocalPlayer().FirstUpdate(), LocalPlayer().OnUpdate(seconds);
            turns += LocalPlayer().cameraLookRotation == before ? '.' : '+';
        }
    EXPECT_EQ(turns, "++++++++++.++++");
}

TEST_F(PlayerInput, NoticesAReleaseDuringACutSceneOrWithAGrenade) {
    StartMatch(ModeIndex_TeamDeath);
    for (const bool isCutScene : {true, false}) {
        SCOPED_TRACE(isCutScene ? "a cut scene" : "a grenade");
        Equip("walrus");
        TouchButton("fire", Down), UpdateInput(0.2);
        if (isCutScene)
            mode->phase = GameMode::Phase::Ready;
        else
            Equip("frag");
        UpdateInput(0.1), TouchButton("fire", Up), UpdateInput(0.1);
        mode->phase = GameMode::Phase::Playing;
        const auto walrus = Equip("walrus");
        UpdateInput(0.1), TouchButton("fire", Down), UpdateInput(0.2);
        EXPECT_EQ(walrus->CurAmmo, 30) << "it fires before its barrels have spun up again";
        UpdateInput(0.4);
        EXPECT_LT(walrus->CurAmmo, 30);
        TouchButton("fire", Up), UpdateInput(0.1);
    }
}

TEST_F(PlayerInput, InterruptsShotgunReloadForOneShot) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    for (const bool byTouch : {true, false}) {
        SCOPED_TRACE(byTouch ? "by touch" : "by mouse");
        const auto touch = [&](bool down) {
            byTouch ? TouchButton("fire", down ? Down : Up) : stage.SendKey(keys::Mouse0, down);
            UpdateInput(0.02);
        };
        const auto gun = Equip("pelican");
        const auto brokenOff = CountRequests("UPDATE_RELOAD_FINISH");
        PvSMB::_curAnimState() = PV_ANIM_STATE::Reload;
        touch(true);
        EXPECT_EQ(CountRequests("UPDATE_RELOAD_FINISH"), brokenOff + 1);
        PvSMB::_curAnimState() = PV_ANIM_STATE::ReloadToIdle;
        touch(false);
        EXPECT_EQ(gun->CurAmmo, 30);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        UpdateInput(1);
        EXPECT_EQ(gun->CurAmmo, 29) << "a short press while reloading ends isn't queued";
        touch(true);
        EXPECT_EQ(gun->CurAmmo, 28);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Reload;
        UpdateInput(1);
        EXPECT_EQ(CountRequests("UPDATE_RELOAD_FINISH"), brokenOff + 1)
            << "a press that has fired interrupted the reload";
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        touch(false);
    }
}

TEST_F(PlayerInput, IgnoresAnimationEventsAfterDeath) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    struct Arms : GamePlayer {
        using GamePlayer::QivOnModelKey;
    };
    const auto model = Create("arms")->Add<QivModelObject>();
    Equip("pistol");
    for (const auto& [name, key] : {std::pair("rocket", KeyType::DoneFire),
                                    {"frag", KeyType::ThrowGrenade},
                                    {"frag", KeyType::ThrowGrenadeEnd},
                                    {"rifle", KeyType::Reload}}) {
        const auto weapon = Equip(name);
        weapon->SetAmmo(key == KeyType::Reload ? 30 : 0, key == KeyType::ThrowGrenade ? 1 : 0, 30);
        for (const bool isDead : {true, false}) {
            LocalPlayer().SetDeadState(isDead);
            servers.requests.clear();
            (LocalPlayer().*(&Arms::QivOnModelKey))(*model, key);
            stage.RunFrames(1);
            EXPECT_EQ(servers.requests.empty(), isDead) << name;
        }
    }
}

TEST_F(PlayerInput, FiresAfterReloadingIfTheButtonIsHeld) {
    StartMatch(ModeIndex_TeamDeath);
    for (const char* name : {"pistol", "marten", "pelican", "rocket", "rifle", "walrus"}) {
        const auto weapon = Equip(name);
        weapon->SetAmmo(30, 0, 30);
        stage.SendKey(keys::Mouse0, true), UpdateInput(0.1);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Reload;
        weapon->ProcReload(), UpdateInput(2);
        const int loaded = weapon->CurAmmo;
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        UpdateInput(0.1);
        EXPECT_EQ(weapon->CurAmmo == loaded, name == std::string("walrus")) << name;
        UpdateInput(0.6);
        EXPECT_LT(weapon->CurAmmo, loaded) << name;
        stage.SendKey(keys::Mouse0, false), UpdateInput(0.1);
    }
}

TEST_F(PlayerInput, ChangesToAnotherGunWithoutAmmo) {
    StartMatch(ModeIndex_TeamDeath);
    const auto pistol = Equip("pistol"), rifle = Equip("rifle");
    for (const bool byTouch : {true, false})
        for (const auto& [empty, next] : {std::pair(pistol, rifle), {rifle, pistol}}) {
            SCOPED_TRACE(byTouch ? "by touch" : "by mouse");
            empty->SetAmmo(0, 1, 30), next->SetAmmo(90, 30, 30);
            LocalPlayer().ChangeWeaponSlot(empty->weaponInfo->equipSlot);
            byTouch ? TouchButton("fire", Down) : stage.SendKey(keys::Mouse0, true);
            UpdateInput(1);
            EXPECT_EQ(LocalPlayer().GetCurWeapon(), next);
            EXPECT_EQ(next->CurAmmo < 30, next == rifle)
                << "only an automatic gun may fire with the same press";
            byTouch ? TouchButton("fire", Up) : stage.SendKey(keys::Mouse0, false);
            UpdateInput(0.1);
        }
}

TEST_F(PlayerInput, RateOfFireDoesNotDelayAnotherWeapon) {
    StartMatch(ModeIndex_TeamDeath);
    for (const char* name : {"pistol", "sniper", "pistol", "rocket"}) {
        const auto weapon = Equip(name);
        stage.SendKey(keys::Mouse0, true), UpdateInput(0.1);
        stage.SendKey(keys::Mouse0, false), UpdateInput(0.1);
        EXPECT_EQ(weapon->CurAmmo, 29) << name;
    }
}

TEST_F(PlayerInput, QuickPressContinuesTheBurst) {
    StartMatch(ModeIndex_TeamDeath);
    const auto weapon = Equip("rifle");
    const auto shoot = [&](int shots) {
        stage.SendKey(keys::Mouse0, true);
        for (const int left = weapon->CurAmmo - shots; weapon->CurAmmo > left;) UpdateInput(0.02);
        const int counted = LocalPlayer().GetShotRepeatCount();
        stage.SendKey(keys::Mouse0, false), UpdateInput(0.02);
        return counted;
    };
    EXPECT_EQ(shoot(7), 7);
    EXPECT_EQ(shoot(1), 8);
    UpdateInput(0.5);
    EXPECT_EQ(shoot(1), 1);
}

TEST_F(PlayerInput, SwitchesTheMagnificationOfAScope) {
    StartMatch(ModeIndex_TeamDeath);
    EquipSniper();
    std::string steps;
    const auto press = [&](const char* button) {
        TouchButton(button, Down), TouchButton(button, Up), UpdateInput(0.1);
        steps += std::to_string(LocalPlayer().GetZoomStep());
    };
    for (const char* button : {"live/zoom", "live/scoped/zoom", "live/scoped/zoom"}) press(button);
    Controls::Instance().isCursorLocked = false;
    for (const char* button : {"live/scoped/zoom", "live/unzoom"}) press(button);
    Controls::Instance().isCursorLocked = true;
    press("live/unzoom");
    EXPECT_EQ(steps, "121110") << "the zoom changes while a menu is open";
}

TEST_F(PlayerInput, QueuesZoomUntilTheRifleIsReady) {
    StartMatch(ModeIndex_TeamDeath);
    const auto step = [&](PV_ANIM_STATE arms) {
        PvSMB::_curAnimState() = arms;
        UpdateInput(0.1);
        return LocalPlayer().GetZoomStep();
    };
    for (const auto busy : {PV_ANIM_STATE::Select, PV_ANIM_STATE::Attack_Semi}) {
        for (const bool byTouch : {true, false}) {
            EquipSniper();
            LocalPlayer().ExitZoom();
            step(busy);
            for (const bool isDown : {true, false, true, false}) {  // a second press changes nothing
                byTouch ? TouchButton("live/zoom", isDown ? Down : Up) : stage.SendKey(keys::Mouse1, isDown);
                UpdateInput(0.1);
            }
            EXPECT_EQ(step(busy), 0);
            EXPECT_EQ(step(PV_ANIM_STATE::Idle), 1);
            EXPECT_EQ(step(PV_ANIM_STATE::Idle), 1);
        }
        LocalPlayer().ExitZoom();
        step(busy);
        TouchButton("live/zoom", Down), TouchButton("live/zoom", Up), UpdateInput(0.1);
        TouchButton("fire", Down), UpdateInput(0.5);
        EXPECT_EQ(step(PV_ANIM_STATE::Idle), 1) << "firing has cancelled the queued zoom";
        TouchButton("fire", Up), UpdateInput(0.5);
        LocalPlayer().ExitZoom();
        PvSMB::_curAnimState() = busy;
        TouchButton("fire", Down), UpdateInput(0.5), TouchButton("fire", Up), UpdateInput(0.5);
        EXPECT_EQ(step(PV_ANIM_STATE::Idle), 0) << "the fire button has zoomed";
    }
}

TEST_F(PlayerInput, IgnoresWeaponButtonsWhileAMenuIsOpen) {
    StartMatch(ModeIndex_TeamDeath);
    const auto rifle = Equip("rifle"), pistol = Equip("pistol");
    for (const bool isOpen : {true, false}) {
        Controls::Instance().isCursorLocked = !isOpen;
        TouchButton("weapons/slot0", Down), TouchButton("weapons/slot0", Up), UpdateInput(0.1);
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), isOpen ? pistol : rifle);
    }
}

TEST_F(PlayerInput, ZoomButtonBelongsToTheHeldWeapon) {
    StartMatch(ModeIndex_Eliminate);
    const int sniper = items.at("sniper"), pistol = items.at("pistol");
    mode->OnRecevieSetGetDropItem(0, 7, sniper, 0, 20, 5, 5, true);
    EXPECT_TRUE(FindObject("zoom")->IsActive());
    mode->OnRecevieSetGetDropItem(0, 8, pistol, 2, 24, 12, 12, false);
    EXPECT_TRUE(FindObject("zoom")->IsActive()) << "the button is that of a pistol which he doesn't hold";
    LocalPlayer().SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_PISTOL);
    EXPECT_FALSE(FindObject("zoom")->IsActive());
    ReceivePush("SYNC_WEAPON_INFO", R"({"charIndex":0,"WS":0,"weaponIndex":)" + std::to_string(sniper) + "}");
    EXPECT_FALSE(FindObject("zoom")->IsActive())
        << "a late message about the previous weapon shows its button";
}

// Some matches give the player only the second main weapon.
TEST_F(PlayerInput, FirstNumberKeySelectsTheOnlyMainWeapon) {
    StartMatch(ModeIndex_TeamDeath);
    const auto second =
        PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("rifle"), 90, 30, 30);
    Equip("pistol");
    stage.SendKey('1', true), UpdateInput(0.04), stage.SendKey('1', false);
    EXPECT_EQ(LocalPlayer().GetCurWeapon(), second);
}

TEST_F(PlayerInput, RecoilGrowsWithEachShotAndFades) {
    StartMatch(ModeIndex_TeamDeath);
    const auto floor = Create("floor");
    floor->layer = World::current->layers.IndexOf("Character_Collider");
    floor->SetPosition({0, -1, 0});
    floor->Add<BoxCollider>()->size = {40, 2, 40};
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 0.1f, 0});
    const auto weapon = Equip("rifle");
    const auto rise = [&] {  // degrees between the view and where the mouse aims
        UpdatePlayer(0.02);
        return -std::remainder(ToEuler(LocalPlayer().cameraLookRotation).x, 360.0f);
    };
    const auto riseAfter = [&](int shots) {
        for (int frame = 0; frame < 100 && weapon->CurAmmo > 30 - shots; ++frame) rise();
        return rise();
    };
    stage.SendKey(keys::Mouse0, true);
    const float first = riseAfter(1), third = riseAfter(3);
    stage.SendKey(keys::Mouse0, false);
    EXPECT_GT(first, 0.2f);
    EXPECT_GT(third, first + 1);
    EXPECT_LT(third, 10) << "too much to be compensated by the player";
    UpdatePlayer(0.6);
    EXPECT_NEAR(rise(), 0, 0.1f);
}

TEST_F(PlayerInput, PlantsTheBombWhileTheButtonIsHeld) {
    StartMatch(ModeIndex_BombMatch);
    const auto floor = Create("floor");
    floor->layer = World::current->layers.IndexOf("WorldModel");
    floor->Add<BoxCollider>()->size = {100, 1, 100};
    floor->SetPosition({0, -0.5f, 0});
    const auto player = BombGameMode::Current()->GetBombPlayer();
    player->SetPlayerInBombsite(true, 0), player->SetCanInterectC4(true);
    Equip("c4");
    ReceivePush("SYNC_GET_DROP_C4", R"({"CI":0})");  // while the player stands at the bomb site
    UpdateInput(1);
    for (const bool byTouch : {true, false}) {
        SCOPED_TRACE(byTouch ? "by touch" : "by key");
        const auto touch = [&](bool down) {
            byTouch ? TouchButton("bomb/plant", down ? Down : Up) : stage.SendKey('e', down);
        };
        touch(true), UpdateInput(2);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_SETUP);
        touch(false), UpdateInput(0.1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_NONE)
            << "a short press plants the bomb";
        touch(true), UpdateInput(1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_SETUP)
            << "the next press doesn't start planting";
        if (byTouch)
            player->SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        else
            mode->OnRecevieSetGetDropItem(0, 7, items.at("rifle"), 0, 90, 30, 30, true);
        UpdateInput(1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_NONE)
            << "planting continues after it was interrupted, without a new press";
        touch(false), UpdateInput(0.1);
    }
}

// Also if the player was just raising it.
TEST_F(PlayerInput, DroppingTheBombTakesItOutOfHisHands) {
    StartMatch(ModeIndex_BombMatch);
    const auto rifle = Equip("rifle");
    Equip("c4");
    for (const auto arms : {PV_ANIM_STATE::Idle, PV_ANIM_STATE::Select}) {
        ReceivePush("SYNC_GET_DROP_C4", R"({"CI":0})");
        PvSMB::_curAnimState() = arms;
        stage.SendKey('g', true), UpdateInput(0.04), stage.SendKey('g', false), UpdateInput(0.04);
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), rifle);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        stage.SendKey('q', true), UpdateInput(0.04), stage.SendKey('q', false), UpdateInput(0.04);
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), rifle)
            << "the bomb can still be selected as the previous weapon";
    }
}

TEST_F(PlayerInput, DefusesWithOnePressAfterThrowingAGrenade) {
    StartMatch(ModeIndex_BombMatch);
    const auto player = PlaceTickingBomb();
    Equip("rifle");
    Equip("frag")->SetAmmo(0, 0, 1);
    PvSMB::_curAnimState() = PV_ANIM_STATE::GrenadeReadyEnd;
    stage.SendKey('e', true), UpdateInput(0.1);
    struct Thrower : GamePlayer {
        using GamePlayer::CheckGrenadeAmmo;
    };
    (LocalPlayer().*(&Thrower::CheckGrenadeAmmo))();
    PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
    UpdateInput(0.1);
    EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_DEFUSE);
}

TEST_F(PlayerInput, DefusesWithOnePressWhilePickingUpAGun) {
    ConnectToGameServer();
    StartMatch(ModeIndex_BombMatch);
    const auto player = PlaceTickingBomb();
    Equip("pistol");
    DropMachineGun(), UpdatePlayer(2);
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"ISCW":true,"ID":)" + std::to_string(items.at("walrus")) + "}";
    servers.SendEvent("GameHub", HubTransport::EventType::Interrupted);
    stage.SendKey('f', true), UpdatePlayer(0.1), stage.SendKey('f', false);
    stage.SendKey('e', true), UpdatePlayer(0.1);
    servers.SendEvent("GameHub", HubTransport::EventType::Connected), UpdatePlayer(0.1);
    EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_DEFUSE);
}

TEST_F(PlayerInput, FastKeyPressesSelectTheLastWeapon) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    for (const char* weapon : {"rifle", "pistol", "knife", "frag"}) Equip(weapon);
    frameTime = 1.0 / 15;
    for (const int seed : Seeds(200)) {
        std::minstd_rand random(static_cast<unsigned>(seed));
        std::string keys;
        for (auto left = 1 + random() % 8; left > 0; --left) {
            keys += static_cast<char>('1' + random() % 4);
            stage.SendKey(keys.back(), true);
            if (random() % 4 == 0) UpdateInput(frameTime);
            stage.SendKey(keys.back(), false);
            if (random() % 4 == 0) UpdateInput(frameTime);
        }
        UpdateInput(1);
        const int slot = keys.back() == '1' ? 0 : keys.back() - '0';
        EXPECT_EQ(static_cast<int>(PlayerAt(Me)->weaponSlotMgr->curSlot), slot)
            << "SEED=" << seed << " " << keys;
    }
}

// The player may have selected the bomb again before the server confirmed that it is planted, and have
// requested another weapon since.
TEST_F(PlayerInput, PlantingTheBombTakesItOutOfHisHands) {
    StartMatch(ModeIndex_BombMatch);
    const auto pistol = Equip("pistol"), rifle = Equip("rifle");
    Equip("c4");
    for (const bool asks : {false, true}) {
        ReceivePush("SYNC_GET_DROP_C4", R"({"CI":0})");
        LocalPlayer().SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        stage.SendKey('q', true), UpdateInput(0.04), stage.SendKey('q', false), UpdateInput(0.04);
        EXPECT_NE(LocalPlayer().GetCurWeapon(), rifle);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Select;
        if (asks) stage.SendKey('2', true), UpdateInput(0.04), stage.SendKey('2', false), UpdateInput(0.04);
        ReceivePush("SYNC_FINISH_SETUP_C4", R"({"bombTime":40,"SI":1})");
        EXPECT_EQ(LocalPlayer().GetCurWeapon(), asks ? pistol : rifle);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
    }
}

TEST_F(PlayerInput, ChargesAKnifeAttackWhileTheButtonIsHeld) {
    StartMatch(ModeIndex_TeamDeath);
    QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::game, "game_server",
                                           "http://game_server");
    QivSignalR::GameHub::Connecting({}, {});
    QivData::GameData::SetWeaponInfo(
        R"([{"ID":110000214,"TargetSlot":3,"KnifeAttributeType_RightClick":"knifechargeattack"}])");
    WeaponButeManager::Initialize();
    Equip("boathook");
    const auto blows = [&] {  // the animations that the other players are sent
        std::string all;
        for (const auto& sent : std::exchange(servers.requests, {}))
            if (sent.method == "FUNC_UPDATE_SYNC_GV_ANIM_TYPE") all += sent.text;
        return all;
    };
    const auto type = [](int sync) { return "{\"UKey\":\"\",\"animType\":" + std::to_string(sync) + "}"; };
    blows();
    TouchButton("zoom", Down), TouchButton("zoom", Up), UpdateInput(0.1);
    EXPECT_EQ(blows(), type(GamePlayer::GVSync_ChargeBegin) + type(GamePlayer::GVSync_ChargeCancel))
        << "after a press and a release in one frame the attack stays charged";
    TouchButton("zoom", Down), UpdateInput(0.1);
    PvSMB::_curAnimState() = PV_ANIM_STATE::ChargeReady;
    TouchButton("zoom", Up), UpdateInput(0.1);
    EXPECT_EQ(blows(), type(GamePlayer::GVSync_ChargeBegin) + type(GamePlayer::GVSync_KnifeBitShot));
    PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
    TouchButton("zoom", Down), UpdateInput(0.1);
    LocalPlayer().SetDeadState(true);
    TouchButton("zoom", Up), UpdateInput(0.1);
    EXPECT_EQ(blows(), type(GamePlayer::GVSync_ChargeBegin)) << "a dead player attacks";
}

TEST_F(PlayerInput, ClimbsALadderAfterJumpingAtIt) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    const auto put = [](const char* layer, const glm::vec3& place, const glm::vec3& size) {
        const auto thing = Create("thing");
        thing->layer = World::current->layers.IndexOf(layer);
        thing->SetPosition(place);
        thing->Add<BoxCollider>()->size = size;
        return thing;
    };
    put("Character_Collider", {0, -1, 0}, {40, 2, 40});
    put("Character_Collider", {0, 2.8f, 12}, {6, 5.6f, 20});
    const auto ladder = put("Character_Trigger", {0, 4.3f, 0.8f}, {2.2f, 8.6f, 2.5f});
    ladder->Get<BoxCollider>()->isTrigger = true;
    ladder->SetRotation(FromEuler({0, 180, 0}));
    ladder->Add<LadderTrigger>();
    const auto body = LocalPlayer().GetPlayerObject();
    body->Owner().SetPosition({0, 0.5f, 0.2f});
    LocalPlayer().movement.SetLadderState(PLAYER_LADDER_ESCAPE);  // he jumped before the ladder was in reach
    stage.SendKey('w', true);
    UpdatePlayer(2.5);
    EXPECT_GT(body->Position().y, 5.5f) << body->Position().z;
}

TEST_F(PlayerInput, JumpsOutOfAGapThatHeIsStuckIn) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    const auto put = [](float x, const glm::vec3& size) {
        const auto thing = Create("thing");
        thing->layer = World::current->layers.IndexOf("Character_Collider");
        thing->Add<BoxCollider>()->size = size;
        thing->SetPosition({x, 0, 0});
    };
    put(-2, {4, 10, 20}), put(2.5f, {2, 60, 20});  // the gap is too narrow to reach the ground
    const auto body = LocalPlayer().GetPlayerObject();
    body->Owner().SetPosition({0.7f, 7, 0});
    UpdatePlayer(1.5);
    EXPECT_LT(body->Position().y, 5);
    stage.SendKey('a', true), UpdatePlayer(0.1);
    stage.SendKey(keys::Space, true), UpdatePlayer(1);
    EXPECT_LT(body->Position().x, -0.5f) << "he hasn't reached the lower box";
}

// Positions that are lost with the connection aren't sent again, so the last one has to be.
TEST_F(PlayerInput, SendsHisPositionAfterReconnecting) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddFloor();
    UpdatePlayer(1);
    const auto told = CountRequests("UPDATE_VELOCITY_ROTATION");
    UpdatePlayer(1);
    EXPECT_EQ(CountRequests("UPDATE_VELOCITY_ROTATION"), told) << "he stands";
    servers.SendEvent("GameHub", HubTransport::EventType::Interrupted);
    UpdatePlayer(0.1);
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({5, 0, 5});
    UpdatePlayer(1);
    EXPECT_EQ(CountRequests("UPDATE_VELOCITY_ROTATION"), told);
    servers.SendEvent("GameHub", HubTransport::EventType::Connected);
    UpdatePlayer(1);
    EXPECT_EQ(CountRequests("UPDATE_VELOCITY_ROTATION"), told + 1);
    EXPECT_NE(servers.requests.back().text.find("\"x\":5,"), std::string::npos)
        << servers.requests.back().text;
}

TEST_F(PlayerInput, QueuedThrowEndsWithTheMatch) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("frag");
    PvSMB::_curAnimState() = PV_ANIM_STATE::Select;
    TouchButton("fire", Down), UpdateInput(0.04), TouchButton("fire", Up), UpdateInput(0.04);
    mode->ExitWorld();
    stage.TakeLog();
    stage.Advance(1);
    EXPECT_EQ(stage.TakeLog(), "");
}

// Also if the player changes his weapon before the throw animation has ended.
TEST_F(PlayerInput, ThrownGrenadeCannotBeSelectedAgain) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    struct Thrower : GamePlayer {
        using GamePlayer::ThrowGrenade;
    };
    const auto throwOne = [&](int spare) {
        const auto grenade = Equip("frag");
        grenade->SetAmmo(spare, 1, 1);
        (LocalPlayer().*(&Thrower::ThrowGrenade))();
        LocalPlayer().ChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        return grenade;
    };
    EXPECT_TRUE(throwOne(1)->IsExistAmmo()) << "the next grenade isn't loaded";
    EXPECT_FALSE(throwOne(0)->enable);
}

// Otherwise rockets and grenades could pass a wall that the muzzle or the player himself is inside of.
TEST_F(PlayerInput, ProjectilesStartInFrontOfWalls) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    struct Hands : GamePlayer {
        using GamePlayer::ShootLauncher;
        using GamePlayer::ThrowGrenade;
    };
    const auto board = Create("board");
    board->layer = World::current->layers.IndexOf("WorldModel");
    board->SetPosition({0, 1, 0});
    board->Add<BoxCollider>()->size = {3, 0.1f, 3};
    LocalPlayer().GetPlayerObject()->Owner().SetPosition(
        {0, 0, 0.5f});  // a step that takes him under the board
    Equip("rocket");
    (LocalPlayer().*(&Hands::ShootLauncher))();
    Equip("frag");
    (LocalPlayer().*(&Hands::ThrowGrenade))();
    const std::string eye =
        engine::ToJson(QivServerCommon::BaseProtocol::float3(GameCameraManager::ViewPosition()));
    for (const std::string& start : {"\"SP\":" + eye, "\"shotPos\":" + eye})
        EXPECT_TRUE(std::ranges::any_of(servers.requests, [&](const auto& one) {
            return one.text.find(start) != std::string::npos;
        })) << start;
}

// The servers use the position to check whom the player can have hit.
TEST_F(PlayerInput, SendsHisPositionBeforeEachAttack) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    struct Hands : GamePlayer {
        using GamePlayer::ProcessClientShootingKnife;
        using GamePlayer::ProcessShooting;
        using GamePlayer::ShootLauncher;
        using GamePlayer::ThrowGrenade;
    };
    const auto foe = Create("foe");
    foe->layer = World::current->layers.IndexOf("HitBox_BL");
    foe->SetPosition(GameCameraManager::ViewPosition() + glm::vec3(0, 0, 2));
    foe->Add<BoxCollider>()->size = {20, 1, 1};
    foe->Add<HitBox>();
    const std::tuple<const char*, void (GamePlayer::*)(), const char*> attacks[] = {
        {"rifle", &Hands::ProcessShooting, "FUNC_UPDATE_FIRE"},
        {"knife", &Hands::ProcessClientShootingKnife, "FUNC_UPDATE_KNIFE_ATTACK"},
        {"frag", &Hands::ThrowGrenade, "FUNC_UPDATE_THROW_GRENADE"},
        {"rocket", &Hands::ShootLauncher, "FUNC_UPDATE_FIRE_LAUNCHER"}};
    for (int x = 1; const auto& [weapon, attack, notice] : attacks) {
        Equip(weapon);
        LocalPlayer().GetPlayerObject()->Owner().SetPosition({x, 0, 0});
        (LocalPlayer().*attack)();
        const auto told = std::ranges::find(servers.requests, notice, &MockHubServer::Request::method);
        ASSERT_TRUE(told != servers.requests.begin() && told != servers.requests.end()) << weapon;
        EXPECT_NE(std::prev(told)->text.find(Format(R"("vPos":{"x":{0},)", x++)), std::string::npos)
            << weapon << ": " << std::prev(told)->text;
    }
}

// Rockets fly through team mates, so those don't count. Monsters have nothing but hit boxes.
TEST_F(PlayerInput, RocketsAimAtTheFirstObstacle) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    struct Hands : GamePlayer {
        using GamePlayer::ShootLauncher;
    };
    Equip("rocket");
    for (const auto& [layer, isFar] : {std::pair("GVModel", true), {"HitBox_BL", false}}) {
        const auto body = Create("body");
        body->layer = World::current->layers.IndexOf(layer);
        body->SetPosition(GameCameraManager::ViewPosition() + glm::vec3(0, 0, 2));
        body->Add<BoxCollider>();
        (LocalPlayer().*(&Hands::ShootLauncher))();
        const auto notice =
            FromJson<QivServerCommon::GameProtocol::UPDATE_FIRE_LAUNCHER>(servers.requests.back().text);
        EXPECT_EQ(glm::distance(glm::vec3(notice.DP), body->Global().position) > 100, isFar) << layer;
        DestroyNow(body);
    }
}

TEST_F(PlayerInput, KnifeBreaksABoxForAllPlayers) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("knife");
    const auto box = Create("box");
    box->layer = World::current->layers.IndexOf("WorldModel");
    box->SetPosition(GameCameraManager::ViewPosition() +
                     GameCameraManager::ViewRotation() * glm::vec3(0, 0, 4));
    box->Add<BoxCollider>()->size = {3, 3, 3};
    box->Add<QivBreakableObject>()->isBreakable = true;
    stage.Advance(0.1);
    struct Swing : GamePlayer {
        using GamePlayer::ProcessClientShootingKnife;
    };
    constexpr int kBlows = 2;
    for (int blow = 0; blow < kBlows; ++blow) {
        EXPECT_TRUE(box->IsActive());
        (LocalPlayer().*(&Swing::ProcessClientShootingKnife))();
        stage.Advance(0.1);
    }
    EXPECT_FALSE(box->IsActive());
    EXPECT_EQ(CountRequests("UPDATE_KNIFE_ATTACK"), kBlows);
}

TEST_F(PlayerInput, CanPickUpAnotherItemAfterAFailedRequest) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto take = [&](int thing) {
        return mode->SendGetDropItem(*PlayerAt(Me), thing, eEquipSlot::WEAPONSLOT_MAIN_1, true);
    };
    servers.failingMethods = {"FUNC_ANS_GET_DROP_ITEM"};
    EXPECT_TRUE(take(7));
    EXPECT_FALSE(take(8)) << "a second item is requested before the first answer";
    stage.RunFrames(3);
    EXPECT_TRUE(take(8));
}

// The gun may have disappeared, or another player may have taken it, before the request arrived.
TEST_F(PlayerInput, KeepsHisWeaponIfThePickUpFails) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("knife");
    PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("smg"), 90, 30, 30);
    AddFloor();
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    for (const bool changesHisMind : {false, true}) {
        const int own = Equip("rifle")->weaponItemID;
        DropMachineGun(), UpdatePlayer(2);
        servers.failingMethods = {"FUNC_ANS_GET_DROP_ITEM"};
        servers.SendEvent("GameHub", HubTransport::EventType::Interrupted);
        stage.SendKey('f', true), UpdatePlayer(0.1), stage.SendKey('f', false);
        ReceivePush("SYNC_DROP_ITEM",
                    Format(R"({"dp":{"GUID":9,"RM":20,"ID":{1}},"charIndex":{0},"NEWSI":1,"dropWSI":0})",
                           int{Me}, own));
        if (changesHisMind) stage.SendKey('3', true), UpdatePlayer(0.1), stage.SendKey('3', false);
        UpdatePlayer(0.1);
        ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":7})");
        servers.SendEvent("GameHub", HubTransport::EventType::Connected);
        servers.failingMethods.clear();
        servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
            Format(R"({"GUID":9,"WS":0,"ISCW":{0},"CA":12,"MA":34,"ID":{1}})",
                   changesHisMind ? "false" : "true", own);
        UpdatePlayer(0.1);
        ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":9})"), UpdatePlayer(0.1);
        const auto kept = PlayerAt(Me)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1);
        ASSERT_TRUE(kept);
        EXPECT_EQ(kept->weaponItemID, own);
        EXPECT_EQ(kept->CurAmmo, 12);
        EXPECT_EQ(LocalPlayer().GetCurWeapon() == kept, !changesHisMind);
        const auto asked = std::ranges::find(servers.requests.rbegin(), servers.requests.rend(),
                                             "FUNC_ANS_GET_DROP_ITEM", &MockHubServer::Request::method);
        ASSERT_NE(asked, servers.requests.rend());
        EXPECT_NE(asked->text.find(changesHisMind ? R"("ISCW":false)" : R"("ISCW":true)"), std::string::npos)
            << asked->text;
    }
}

TEST_F(PlayerInput, OffersAGunThatLiesBesideAKnife) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("knife")->SetAmmo(0, 1, 1);
    AddFloor();
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    DropWeapon("knife", 6), UpdatePlayer(2);
    EXPECT_FALSE(FindObject("take")->IsActive());
    DropMachineGun(), UpdatePlayer(2);
    EXPECT_TRUE(FindObject("take")->IsActive());
    stage.SendKey('f', true), UpdatePlayer(0.1), stage.SendKey('f', false);
    ASSERT_EQ(CountRequests("ANS_GET_DROP_ITEM"), 1);
    EXPECT_NE(servers.requests.back().text.find(R"("GUID":7)"), std::string::npos)
        << servers.requests.back().text;
}

// The server refuses the request and removes the item at the same time.
TEST_F(PlayerInput, DoesNotOfferAnItemThatWasTaken) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddFloor();
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 1, -6});
    DropMachineGun();
    UpdatePlayer(1.2);
    stage.SendKey('w', true), UpdatePlayer(1), stage.SendKey('w', false);
    ASSERT_TRUE(FindObject("take")->IsActive());
    stage.SendKey('f', true), UpdatePlayer(0.5), stage.SendKey('f', false);
    EXPECT_FALSE(FindObject("take")->IsActive());
    DropItemElement::AllowPickupAgain(7);
    ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":7})");
    UpdatePlayer(0.5);
    EXPECT_FALSE(FindObject("take")->IsActive());
}

TEST_F(PlayerInput, LatePickUpKeepsTheWeaponSelectedMeanwhile) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto knife = Equip("knife");
    AddFloor();
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"WS":0,"ISCW":true,"CA":9,"ID":)" + std::to_string(items.at("walrus")) + "}";
    for (const std::string changes :
         {"3", "32", "1", ""})  // number keys that are pressed before the answer arrives
        for (const auto arms : {PV_ANIM_STATE::Idle, PV_ANIM_STATE::Select}) {
            const auto pistol = Equip("pistol");
            PlayerAt(Me)->weaponSlotMgr->Remove(eEquipSlot::WEAPONSLOT_MAIN_1);
            DropMachineGun(), UpdatePlayer(2);
            servers.SendEvent("GameHub", HubTransport::EventType::Interrupted);
            TouchButton("fire", Down), UpdatePlayer(0.1);
            stage.SendTouch(2, Down, TestApp::CentreInPixels(*FindObject("take"))),
                stage.SendTouch(2, Up, TestApp::CentreInPixels(*FindObject("take")));
            PvSMB::_curAnimState() = arms;
            for (const char key : changes)
                stage.SendKey(key, true), UpdatePlayer(0.1), stage.SendKey(key, false);
            servers.SendEvent("GameHub", HubTransport::EventType::Connected), UpdatePlayer(1);
            PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
            ReceivePush("SYNC_REMOVE_DROP_ITEM", R"({"GUID":7})");
            TouchButton("fire", Up), UpdatePlayer(0.1);
            const auto found = PlayerAt(Me)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1);
            ASSERT_TRUE(found);
            EXPECT_EQ(found->CurAmmo, 9) << "the press that fired the pistol fires the new gun";
            EXPECT_EQ(LocalPlayer().GetCurWeapon(), changes == "3"    ? knife
                                                    : changes == "32" ? pistol
                                                                      : found);
        }
}

// A gun from a box replaces another one, which the player may have selected again before the answer arrives.
TEST_F(PlayerInput, LatePickUpShowsTheRightModel) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle"), Equip("pistol");
    const int gun = items.at("walrus");
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"WS":0,"ISCW":true,"ID":)" + std::to_string(gun) + "}";
    servers.SendEvent("GameHub", HubTransport::EventType::Interrupted);
    mode->SendGetDropItem(*PlayerAt(Me), 7, eEquipSlot::WEAPONSLOT_MAIN_1, true);
    stage.SendKey('1', true), UpdateInput(0.1), stage.SendKey('1', false);
    servers.SendEvent("GameHub", HubTransport::EventType::Connected), UpdateInput(0.1);
    EXPECT_EQ(LocalPlayer().GetCurWeapon()->weaponItemID, gun);
    EXPECT_EQ(PlayerAt(Me)->curWeaponInfo, WeaponButeManager::GetWeaponInfo(gun));
}

// Guns are only offered, but medicine is picked up at once.
TEST_F(PlayerInput, PicksUpMedicineWhileAGunIsOffered) {
    constexpr int kMedicine = 1210000001;
    ConnectToGameServer();
    StartMatch(ModeIndex_AIRaid);
    Equip("rifle");
    QivData::GameData::SetConsumableInfo(R"([{"ID":210000001}])");
    const int gun = items.at("walrus");
    const int link = QivData::GameData::getItemInfoTable()->GetItem(gun)->LinkID;
    QivData::GameData::SetItemInfoTable(
        Format(R"([{"ID":{0},"LinkID":{1}},{"ID":{2},"LinkID":210000001}])", gun, link, kMedicine));
    const auto lies = [&](int number, int item) {
        QivServerCommon::GameProtocol::DropItem thing;
        thing.GUID = number, thing.ID = item, thing.RM = 99;
        thing.pos.vP = glm::vec3(0, 1, 0);
        DropItemElement::Create(thing);
        UpdatePlayer(2);
    };
    AddFloor();
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    lies(7, gun);
    EXPECT_TRUE(FindObject("take")->IsActive());
    servers.failingMethods = {"FUNC_ANS_GET_DROP_ITEM"};
    servers.SendEvent("GameHub", HubTransport::EventType::Interrupted);  // delays the answer
    stage.SendKey('f', true), UpdatePlayer(0.1), stage.SendKey('f', false);
    lies(8, kMedicine), lies(9, kMedicine);
    EXPECT_FALSE(FindObject("take")->IsActive());
    servers.SendEvent("GameHub", HubTransport::EventType::Connected);
    UpdatePlayer(0.2);
    EXPECT_EQ(CountRequests("UPDATE_STAGE_GET_ITEM"), 1);
    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":8,"CI":0,"FT":1,"TV":80})");
    UpdatePlayer(0.1);
    EXPECT_EQ(CountRequests("UPDATE_STAGE_GET_ITEM"), 2);
    ReceivePush("SYNC_STAGE_GET_ITEM", R"({"UID":9,"CI":0,"FT":1,"TV":80})");
    UpdatePlayer(0.1);
    EXPECT_TRUE(FindObject("take")->IsActive()) << "the gun that still lies there isn't offered";
}

TEST_F(PlayerInput, OffersAGunAgainAfterRespawn) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddFloor();
    LocalPlayer().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    DropMachineGun();
    UpdatePlayer(2);
    EXPECT_TRUE(FindObject("take")->IsActive());
    LocalPlayer().OnDie(), UpdatePlayer(0.5);
    EXPECT_FALSE(FindObject("take")->IsActive());
    LocalPlayer().SetDeadState(false), UpdatePlayer(0.5);
    EXPECT_TRUE(FindObject("take")->IsActive());
}
