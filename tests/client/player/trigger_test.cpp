// What a finger and a key set off, through the layout and the weapons that ship.
#include <list>
#include <random>

#include "client/hud/nhud_mobile_input_ui.h"
#include "client/login/service_manager.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/match_view.h"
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
#include "tests/client/armed_kit.h"
#include "tests/seeds.h"

using namespace engine;
using enum engine::Touch::Phase;

namespace {

struct Triggers : Armed {
    double frame = 0.02;  // seconds
    void Frames(double seconds) {
        for (double passed = 0; passed < seconds; passed += frame) {
            stage.Frames(1, frame);
            Player().UpdateCheckInput();
        }
    }
    void Play(double seconds) {  // with his feet
        for (double passed = 0; passed < seconds; passed += 0.02) {
            stage.Frames(1);
            Player().FirstUpdate(), Player().OnUpdate(0.02f);
        }
    }
    Ref<PlayerWeapon> Hold(const std::string& name) {
        const int item = items.at(name);
        const eEquipSlot slot = WeaponButeManager::GetWeaponInfo(item)->equipSlot;
        const auto held = Who(Me)->weaponSlotMgr->Replace(slot, item, 90, 30, 30);
        Who(Me)->weaponSlotMgr->SelectSlot(slot);
        WeaponButeManager::InitBuffs(item);
        Who(Me)->curWeaponInfo = WeaponButeManager::GetWeaponInfo(item);
        Player().SetCurWeapon(held);
        Frames(1);
        return held;
    }
    void HoldScope() {
        QivData::GameData::SetWeaponInfo(
            R"([{"ID":110000009,"Class":4,"GunAttributeType_RightClick":"zoommode","GunAttributeType_Zoom":"fullzoom","ZoomAction":"3,5,5,1,3,6"}])");
        WeaponButeManager::Initialize();
        Hold("sniper");
    }
    void Floor() {
        for (const char* layer : {"WorldModel", "Character_Collider"}) {
            const auto floor = Create("floor");
            floor->layer = World::now->layers.Number(layer);
            floor->SetPosition({0, -0.5f, 0});
            floor->Add<BoxCollider>()->size = {200, 1, 200};
        }
    }
    Ref<BombGamePlayer> StandAtATickingBomb() {
        Floor();
        auto* const bombs = BombGameMode::Now();
        bombs->dropedC4 = Create("C4")->Add<C4Script>();
        bombs->dropedC4->Init();
        Push("SYNC_FINISH_SETUP_C4", R"({"bombTime":40,"SI":1})");
        const auto player = bombs->GetBombPlayer();
        player->PlayerRule = BombGamePlayer::BombRule::Defense;
        return player;
    }
    void SomebodyFallsWith(const std::string& weapon, int thing) {
        Push("SYNC_DIE", Format(R"({"charIndex":2,"killerIndex":3,"dp":{"GUID":{0},"RM":20,"ID":{1},)", thing,
                                items.at(weapon)) +
                             R"("pos":{"vP":{"x":0,"y":1,"z":0}}}})");
    }
    void SomebodyFallsWithHisGun() { SomebodyFallsWith("walrus", 7); }
    void Finger(const std::string& on, Touch::Phase phase) {
        stage.Touch(1, phase, Stage::PixelsOf(*At(on)));
    }
    // That many shots, with a finger on the button or on the mouse.
    int Shots(const std::string& name, double seconds, bool byThumb) {
        const auto weapon = Hold(name);
        byThumb ? Finger("fire", Down) : stage.Key(keys::Mouse0, true);
        Frames(seconds);
        byThumb ? Finger("fire", Up) : stage.Key(keys::Mouse0, false);
        Frames(0.1);
        const int shots = 30 - weapon->CurAmmo;
        Frames(1);
        EXPECT_EQ(30 - weapon->CurAmmo, shots) << name << " goes on without a finger";
        return shots;
    }
};

}  // namespace

TEST_F(Triggers, FireForAsLongAsTheWeaponAllows) {
    Begin(ModeIndex_TeamDeath);
    for (const bool byThumb : {true, false}) {
        SCOPED_TRACE(byThumb ? "by thumb" : "by mouse");
        EXPECT_NEAR(Shots("rifle", 1, byThumb), 10, 2);
        EXPECT_EQ(Shots("pistol", 1, byThumb), 1) << "it wants a pull for each shot";
        EXPECT_EQ(Shots("pelican", 1, byThumb), 1);
        EXPECT_EQ(Shots("walrus", 0.2, byThumb), 0) << "its barrels have to turn first";
        EXPECT_GT(Shots("walrus", 1, byThumb), 3);
    }
}

TEST_F(Triggers, ShootAsOftenOnASlowPhone) {
    Begin(ModeIndex_TeamDeath);
    for (const double framesASecond : {15, 30, 60}) {
        SCOPED_TRACE(framesASecond);
        frame = 1 / framesASecond;
        EXPECT_NEAR(Shots("rifle", 2, false), 20, 1);
        EXPECT_NEAR(MatchView::Now().crossHair->m_fCircleRealSize, 0.77f, 0.1f) << "it is as steady again";
        constexpr int kTaps = 20;
        constexpr double kQuick = 0.15;  // a little slower than the gun
        const auto marten = Hold("marten");
        double passed = 0;
        for (int tap = 0; tap < kTaps; ++tap) {
            stage.Key(keys::Mouse0, true), stage.Key(keys::Mouse0, false);
            for (; passed < (tap + 1) * kQuick; passed += frame) Frames(frame);
        }
        EXPECT_EQ(30 - marten->CurAmmo, kTaps);
    }
}

TEST_F(Triggers, FireAsFastAsTheWeaponInHisHandsOnASlowLineToo) {
    Begin(ModeIndex_TeamDeath);
    for (const char* before : {"knife", "sniper"}) {
        const auto rifle = Hold("rifle");
        Push("SYNC_WEAPON_INFO",
             R"({"charIndex":0,"WS":1,"weaponIndex":)" + std::to_string(items.at(before)) + "}");
        stage.Key(keys::Mouse0, true), Frames(1), stage.Key(keys::Mouse0, false), Frames(1);
        EXPECT_NEAR(30 - rifle->CurAmmo, 10, 2) << "news of the " << before << " was late";
    }
}

TEST_F(Triggers, EndWithTheFingerThatPulls) {
    Begin(ModeIndex_TeamDeath);
    for (const auto& [before, then] : {std::pair("pistol", "sniper"), {"sniper", "rifle"}}) {
        Hold(before);
        Finger("fire", Down), Frames(0.1);
        const auto weapon = Hold(then);
        Finger("fire", Up), Frames(1);
        EXPECT_EQ(weapon->CurAmmo, 30) << then << " fires without a finger";
    }
    const auto sniper = Hold("sniper");
    Finger("fire", Down), Frames(0.1), Finger("fire", Up), Frames(0.2);
    EXPECT_EQ(sniper->CurAmmo, 29) << "its next shot is lost";
}

TEST_F(Triggers, BelongToTheWeaponThatAThumbAskedForLast) {
    Begin(ModeIndex_TeamDeath);
    const auto rifle = Hold("rifle");
    for (const char* button : {"weapons/slot0", "live/swap"})
        for (const char* before : {"pistol", "frag"}) {
            SCOPED_TRACE(std::string(before) + ", then " + button);
            const auto change = [&](Touch::Phase phase) {
                stage.Touch(2, phase, Stage::PixelsOf(*At(button)));
            };
            rifle->SetAmmo(90, 30, 30);
            Hold(before);
            Finger("fire", Down), Frames(0.1);
            change(Down), change(Up), Frames(1);
            EXPECT_EQ(Player().GetCurWeapon(), rifle);
            EXPECT_EQ(rifle->CurAmmo, 30) << "that was for the one before";
            Finger("fire", Up), Frames(0.1);

            const auto other = Hold(before);
            change(Down), Finger("fire", Down), change(Up), Frames(0.1);
            EXPECT_EQ(other->CurAmmo, 30) << "it has been put away";
            EXPECT_LT(rifle->CurAmmo, 30);
            Finger("fire", Up), Frames(0.1);
        }
    Finger("jump", Down), stage.Touch(2, Down, Stage::PixelsOf(*At("live/swap")));
    EXPECT_EQ(Hud<NHUDMobileInputUI>()->ButtonKeyCode, ' ') << "he jumps whatever he holds";
}

TEST_F(Triggers, WaitForTheWeaponThatComesAfterTheNext) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    const auto frag = Hold("frag"), pistol = Hold("pistol"), sniper = Hold("sniper");
    const auto press = [&](const Ref<PlayerWeapon>& rising, const char* wanted) {
        Player().SendChangeWeaponSlot(rising->weaponInfo->equipSlot);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Select;
        stage.Touch(2, Down, Stage::PixelsOf(*At(wanted))), stage.Touch(2, Up, Stage::PixelsOf(*At(wanted)));
        Finger("fire", Down), Frames(0.1);
    };
    const auto rises = [&] { PvSMB::_curAnimState() = PV_ANIM_STATE::Idle, Frames(0.1); };
    press(sniper, "weapons/slot2"), rises();
    EXPECT_EQ(pistol->CurAmmo, 29);
    Finger("fire", Up), Frames(0.1);
    press(pistol, "weapons/slot0"), rises();
    EXPECT_EQ(sniper->CurAmmo, 30) << "it shoots as the finger leaves";
    Finger("fire", Up), Frames(0.2);
    EXPECT_EQ(sniper->CurAmmo, 29);
    press(pistol, "weapons/slot4"), Finger("fire", Up), Frames(0.1);
    const long before = Times("UPDATE_SYNC_GV_ANIM_TYPE");
    rises();
    EXPECT_GT(Times("UPDATE_SYNC_GV_ANIM_TYPE"), before) << "a short tap throws";
    EXPECT_EQ(pistol->CurAmmo, 29);
}

// Whatever is pressed, and when: the weapon that was asked for last comes up, and then does what was asked of
// it. SEEDS=5000 presses more.
TEST_F(Triggers, FulfilTheLastWish) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    for (const char* weapon : {"pistol", "knife", "frag", "rifle"}) Hold(weapon);
    GameWeaponSlotMgr& slots = *Who(Me)->weaponSlotMgr;
    slots.Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("rifle"), 90, 30, 30);
    auto main = eEquipSlot::WEAPONSLOT_MAIN_1;  // that he asked for last
    int selected = 0;
    slots.OnSelectSlot.Add({this, [&](eEquipSlot) { ++selected; }});
    double rises = 0;
    const auto wait = [&](double seconds) {  // with arms that take their time
        for (double passed = 0; passed < seconds; passed += frame, rises -= frame) {
            PvSMB::_curAnimState() = rises > 0 ? PV_ANIM_STATE::Select : PV_ANIM_STATE::Idle;
            Frames(frame);
            if (std::exchange(selected, 0) > 0) rises = 0.3;
        }
    };
    const auto throws = [&] {
        return std::ranges::count(servers.sent, R"({"UKey":"","animType":0})", &HubStandIn::Sent::text);
    };
    for (const int seed : Seeds(300)) {
        std::minstd_rand random(static_cast<unsigned>(seed));
        const bool byThumb = seed % 2;
        frame = 1.0 / (seed % 3 ? 60 : 15);
        std::string story = "SEED=" + std::to_string(seed) + (byThumb ? ", by thumb:" : ", by keys:");
        for (const auto slot : {eEquipSlot::WEAPONSLOT_PISTOL, eEquipSlot::WEAPONSLOT_MAIN_1})
            Player().SendChangeWeaponSlot(slot);
        wait(1);
        servers.sent.clear();
        const auto press = [&](int key, const std::string& button) {
            story += " " + button + ",";
            byThumb ? stage.Touch(2, Down, Stage::PixelsOf(*At(button))) : stage.Key(key, true);
            wait(frame);
            if (byThumb) return stage.Touch(2, Up, Stage::PixelsOf(*At(button)));
            stage.Key(key, false), wait(frame);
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
            const auto wanted = Player().RequestedSlot();
            if (slot == 5 || slot == static_cast<unsigned>(wanted)) {
                press('q', "live/swap");
                asked = slots.curSlot;
            } else {
                asked = static_cast<eEquipSlot>(slot);
                if (IsMain(asked)) main = byThumb ? asked : main == wanted ? OtherMain(main) : main;
                if (IsMain(asked)) asked = main;
                press("11234"[slot], "weapons/slot" + std::to_string(slot));
            }
            then = Nothing, thrown = throws();
            pause();
            if (random() / 8 % 2) {
                then = random() / 8 % 2 && (!byThumb || At("live/zoom")->Active()) ? Scope : Shot;
                then == Scope ? press(keys::Mouse1, "live/zoom") : press(keys::Mouse0, "fire");
                pause();
            }
        }
        wait(1);
        SCOPED_TRACE(story);
        ASSERT_EQ(slots.curSlot, asked);
        ASSERT_EQ(Player().GetZoomStep() > 0, IsMain(asked) && then == Scope);
        ASSERT_EQ(throws() > thrown, asked == eEquipSlot::WEAPONSLOT_THROWN && then == Shot);
        Player().GetCurWeapon()->SetAmmo(90, 30, 30);
        Player().ExitZoom();
    }
}

TEST_F(Triggers, TurnAsFarWhateverTheyPressAtFirst) {
    Begin(ModeIndex_TeamDeath);
    Hold("rifle"), Hold("pistol");
    for (const char* button : {"live/look", "fire", "reload", "weapons/slot0"}) {
        const glm::vec2 from = Stage::PixelsOf(*At(button));
        Finger(button, Down);
        for (float way = 8; way <= 40; way += 8) stage.Touch(1, Moved, from + glm::vec2(way, 0));
        EXPECT_NEAR(Hud<NHUDMobileInputUI>()->AngleDelta.x, 40 / Screen::Now().size.x * 120, 0.1f) << button;
        Hud<NHUDMobileInputUI>()->ClearAimDelta();
        stage.Touch(1, Up, from + glm::vec2(40, 0));
    }
}

TEST_F(Triggers, AThumbThatFiresIsHelpedToStayWithWhomItBegan) {
    Begin(ModeIndex_TeamDeath);
    Floor();
    Hold("rifle");
    using Cameras = GameCameraManager;
    Cameras::Instance().currentPlayer = Me;
    Cameras::Instance().SetCameraMode(Cameras::CameraState::PlayCam);
    const auto play = [&](double seconds) {
        for (double passed = 0; passed < seconds; passed += 0.02) Play(0.02), Cameras::Instance().Update();
        return ToAngles(Player().cameraLookRotation);
    };
    const auto aside = [&] { return std::remainder(play(1).y, 360); };
    play(0.5);
    auto& config = ServiceManager::Instance().platformConfig;
    config.HeadAssistRadius = "2.6", config.BodyAssistRadius = "4.2";
    std::list<AssistColliderManager> help;
    std::map<int, Ref<SceneObject>> figures;
    for (const auto& [who, place] : {std::pair(Foe, glm::vec3(0, -0.12f, 30)), {Foe2, {2.5f, 1, 12}}}) {
        const auto figure = figures[who] = Create("figure");
        figure->SetPosition(Cameras::Eye() + place);
        Who(who)->CreateGvViewer();
        Who(who)->GetTrans()->SetPosition(figure->Global().position);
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
    Finger("fire", Down);
    EXPECT_NEAR(aside(), 0, 2) << "recoil has lifted the view off him, and the other is nearer";
    Finger("fire", Up);
    const glm::vec3 rests = play(1.5);
    EXPECT_NEAR(std::remainder(rests.x, 360), 0, 0.5f)
        << "what was turned against the recoil goes back with it";

    const auto crate = Create("crate");
    crate->layer = World::now->layers.Number("WorldModel");
    crate->SetPosition(Cameras::Eye() + glm::vec3(0, -1.06f, 29));
    crate->Add<BoxCollider>()->size = {9, 2, 0.5f};
    const glm::vec3 stood = figures[Foe]->Global().position;
    Finger("fire", Down), play(0.02);
    figures[Foe]->SetPosition(stood - glm::vec3(1, 0, 0));
    EXPECT_NEAR(aside(), 0, 3) << "he runs behind it, and is still seen above";
    Finger("fire", Up);
    figures[Foe]->SetPosition(stood), Destroy(crate), play(1.5);

    glm::vec2 thumb = Stage::PixelsOf(*At("fire"));
    Finger("fire", Down);
    while (std::remainder(play(0.02).y, 360) < 10) stage.Touch(1, Moved, thumb += glm::vec2(4, 0));
    EXPECT_NEAR(aside(), 12, 3) << "his own drag takes him to the other";
    stage.Touch(1, Up, thumb);
}

TEST_F(Triggers, TheViewStopsForNoTwoFramesWhenThePhoneBecomesSlow) {
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    glm::vec2 thumb = Stage::PixelsOf(*At("live/look"));
    stage.Touch(1, Down, thumb);
    std::string turns;
    for (const auto& [frames, seconds] : {std::pair(10, 1 / 60.0f), {5, 1 / 15.0f}})
        for (int i = 0; i < frames; ++i) {
            const glm::quat before = Player().cameraLookRotation;
            stage.Touch(1, Moved, thumb += glm::vec2(5, 0));
            stage.Frames(1, seconds);
            Player().FirstUpdate(), Player().OnUpdate(seconds);
            turns += Player().cameraLookRotation == before ? '.' : '+';
        }
    EXPECT_EQ(turns, "++++++++++.++++");
}

TEST_F(Triggers, AFingerThatLeavesInACutSceneOrWithAGrenadeHasLeft) {
    Begin(ModeIndex_TeamDeath);
    for (const bool isCutScene : {true, false}) {
        SCOPED_TRACE(isCutScene ? "a cut scene" : "a grenade");
        Hold("walrus");
        Finger("fire", Down), Frames(0.2);
        if (isCutScene)
            mode->phase = GameMode::Phase::Ready;
        else
            Hold("frag");
        Frames(0.1), Finger("fire", Up), Frames(0.1);
        mode->phase = GameMode::Phase::Playing;
        const auto walrus = Hold("walrus");
        Frames(0.1), Finger("fire", Down), Frames(0.2);
        EXPECT_EQ(walrus->CurAmmo, 30) << "its barrels have to turn anew";
        Frames(0.4);
        EXPECT_LT(walrus->CurAmmo, 30);
        Finger("fire", Up), Frames(0.1);
    }
}

TEST_F(Triggers, BreakOffTheLoadingOfAShotgunToShootOnce) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    for (const bool byThumb : {true, false}) {
        SCOPED_TRACE(byThumb ? "by thumb" : "by mouse");
        const auto touch = [&](bool down) {
            byThumb ? Finger("fire", down ? Down : Up) : stage.Key(keys::Mouse0, down);
            Frames(0.02);
        };
        const auto gun = Hold("pelican");
        const auto brokenOff = Times("UPDATE_RELOAD_FINISH");
        PvSMB::_curAnimState() = PV_ANIM_STATE::Reload;
        touch(true);
        EXPECT_EQ(Times("UPDATE_RELOAD_FINISH"), brokenOff + 1);
        PvSMB::_curAnimState() = PV_ANIM_STATE::ReloadToIdle;
        touch(false);
        EXPECT_EQ(gun->CurAmmo, 30);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        Frames(1);
        EXPECT_EQ(gun->CurAmmo, 29) << "a short tap is forgotten";
        touch(true);
        EXPECT_EQ(gun->CurAmmo, 28);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Reload;
        Frames(1);
        EXPECT_EQ(Times("UPDATE_RELOAD_FINISH"), brokenOff + 1) << "this finger has fired already";
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        touch(false);
    }
}

TEST_F(Triggers, TheDeadDoNothingThatTheirArmsHadBegun) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    struct Arms : GamePlayer {
        using GamePlayer::QivOnModelKey;
    };
    const auto model = Create("arms")->Add<QivModelObject>();
    Hold("pistol");
    for (const auto& [name, key] : {std::pair("rocket", KeyType::DoneFire),
                                    {"frag", KeyType::ThrowGrenade},
                                    {"frag", KeyType::ThrowGrenadeEnd},
                                    {"rifle", KeyType::Reload}}) {
        const auto weapon = Hold(name);
        weapon->SetAmmo(key == KeyType::Reload ? 30 : 0, key == KeyType::ThrowGrenade ? 1 : 0, 30);
        for (const bool isDead : {true, false}) {
            Player().SetDeadState(isDead);
            servers.sent.clear();
            (Player().*(&Arms::QivOnModelKey))(*model, key);
            stage.Frames(1);
            EXPECT_EQ(servers.sent.empty(), isDead) << name;
        }
    }
}

TEST_F(Triggers, ShootOnceAnEmptyGunIsLoadedIfTheFingerStays) {
    Begin(ModeIndex_TeamDeath);
    for (const char* name : {"pistol", "marten", "pelican", "rocket", "rifle", "walrus"}) {
        const auto weapon = Hold(name);
        weapon->SetAmmo(30, 0, 30);
        stage.Key(keys::Mouse0, true), Frames(0.1);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Reload;
        weapon->ProcReload(), Frames(2);
        const int loaded = weapon->CurAmmo;
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        Frames(0.1);
        EXPECT_EQ(weapon->CurAmmo == loaded, name == std::string("walrus")) << name;
        Frames(0.6);
        EXPECT_LT(weapon->CurAmmo, loaded) << name;
        stage.Key(keys::Mouse0, false), Frames(0.1);
    }
}

TEST_F(Triggers, GoOnWithTheGunThatComesUpWhereNothingIsLeft) {
    Begin(ModeIndex_TeamDeath);
    const auto pistol = Hold("pistol"), rifle = Hold("rifle");
    for (const bool byThumb : {true, false})
        for (const auto& [empty, next] : {std::pair(pistol, rifle), {rifle, pistol}}) {
            SCOPED_TRACE(byThumb ? "by thumb" : "by mouse");
            empty->SetAmmo(0, 1, 30), next->SetAmmo(90, 30, 30);
            Player().ChangeWeaponSlot(empty->weaponInfo->equipSlot);
            byThumb ? Finger("fire", Down) : stage.Key(keys::Mouse0, true);
            Frames(1);
            EXPECT_EQ(Player().GetCurWeapon(), next);
            EXPECT_EQ(next->CurAmmo < 30, next == rifle) << "a pistol wants a pull for each shot";
            byThumb ? Finger("fire", Up) : stage.Key(keys::Mouse0, false);
            Frames(0.1);
        }
}

TEST_F(Triggers, WaitForNoOtherWeapon) {
    Begin(ModeIndex_TeamDeath);
    for (const char* name : {"pistol", "sniper", "pistol", "rocket"}) {
        const auto weapon = Hold(name);
        stage.Key(keys::Mouse0, true), Frames(0.1);
        stage.Key(keys::Mouse0, false), Frames(0.1);
        EXPECT_EQ(weapon->CurAmmo, 29) << name;
    }
}

TEST_F(Triggers, GoOnWithTheBurstBeforeIfPulledAgainAtOnce) {
    Begin(ModeIndex_TeamDeath);
    const auto weapon = Hold("rifle");
    const auto shoot = [&](int shots) {
        stage.Key(keys::Mouse0, true);
        for (const int left = weapon->CurAmmo - shots; weapon->CurAmmo > left;) Frames(0.02);
        const int counted = Player().GetShotRepeatCount();
        stage.Key(keys::Mouse0, false), Frames(0.02);
        return counted;
    };
    EXPECT_EQ(shoot(7), 7);
    EXPECT_EQ(shoot(1), 8);
    Frames(0.5);
    EXPECT_EQ(shoot(1), 1);
}

TEST_F(Triggers, ChangeWhatAScopeMagnifies) {
    Begin(ModeIndex_TeamDeath);
    HoldScope();
    std::string steps;
    const auto press = [&](const char* button) {
        Finger(button, Down), Finger(button, Up), Frames(0.1);
        steps += std::to_string(Player().GetZoomStep());
    };
    for (const char* button : {"live/zoom", "live/scoped/zoom", "live/scoped/zoom"}) press(button);
    Controls::Now().locked = false;
    for (const char* button : {"live/scoped/zoom", "live/unzoom"}) press(button);
    Controls::Now().locked = true;
    press("live/unzoom");
    EXPECT_EQ(steps, "121110") << "and nothing beside an open menu";
}

TEST_F(Triggers, RaiseTheScopeOnceItIsUpAndItsBoltIsWorked) {
    Begin(ModeIndex_TeamDeath);
    const auto step = [&](PV_ANIM_STATE arms) {
        PvSMB::_curAnimState() = arms;
        Frames(0.1);
        return Player().GetZoomStep();
    };
    for (const auto busy : {PV_ANIM_STATE::Select, PV_ANIM_STATE::Attack_Semi}) {
        for (const bool byThumb : {true, false}) {
            HoldScope();
            Player().ExitZoom();
            step(busy);
            for (const bool isDown : {true, false, true, false}) {  // one gets impatient
                byThumb ? Finger("live/zoom", isDown ? Down : Up) : stage.Key(keys::Mouse1, isDown);
                Frames(0.1);
            }
            EXPECT_EQ(step(busy), 0);
            EXPECT_EQ(step(PV_ANIM_STATE::Idle), 1);
            EXPECT_EQ(step(PV_ANIM_STATE::Idle), 1);
        }
        Player().ExitZoom();
        step(busy);
        Finger("live/zoom", Down), Finger("live/zoom", Up), Frames(0.1);
        Finger("fire", Down), Frames(0.5);
        EXPECT_EQ(step(PV_ANIM_STATE::Idle), 1) << "he has wished for it twice";
        Finger("fire", Up), Frames(0.5);
        Player().ExitZoom();
        PvSMB::_curAnimState() = busy;
        Finger("fire", Down), Frames(0.5), Finger("fire", Up), Frames(0.5);
        EXPECT_EQ(step(PV_ANIM_STATE::Idle), 0) << "that was for a shot";
    }
}

TEST_F(Triggers, ChangeNoWeaponBesideAnOpenMenu) {
    Begin(ModeIndex_TeamDeath);
    const auto rifle = Hold("rifle"), pistol = Hold("pistol");
    for (const bool isOpen : {true, false}) {
        Controls::Now().locked = !isOpen;
        Finger("weapons/slot0", Down), Finger("weapons/slot0", Up), Frames(0.1);
        EXPECT_EQ(Player().GetCurWeapon(), isOpen ? pistol : rifle);
    }
}

TEST_F(Triggers, AimWithTheWeaponInHisHandsWhateverHePicksUp) {
    Begin(ModeIndex_Eliminate);
    const int sniper = items.at("sniper"), pistol = items.at("pistol");
    mode->OnRecevieSetGetDropItem(0, 7, sniper, 0, 20, 5, 5, true);
    EXPECT_TRUE(At("zoom")->Active());
    mode->OnRecevieSetGetDropItem(0, 8, pistol, 2, 24, 12, 12, false);
    EXPECT_TRUE(At("zoom")->Active()) << "the pistol has no sight";
    Player().SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_PISTOL);
    EXPECT_FALSE(At("zoom")->Active());
    Push("SYNC_WEAPON_INFO", R"({"charIndex":0,"WS":0,"weaponIndex":)" + std::to_string(sniper) + "}");
    EXPECT_FALSE(At("zoom")->Active()) << "he held that one before";
}

// Some matches leave him the second one alone.
TEST_F(Triggers, TheFirstNumberTakesWhicheverMainWeaponIsThere) {
    Begin(ModeIndex_TeamDeath);
    const auto second =
        Who(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("rifle"), 90, 30, 30);
    Hold("pistol");
    stage.Key('1', true), Frames(0.04), stage.Key('1', false);
    EXPECT_EQ(Player().GetCurWeapon(), second);
}

TEST_F(Triggers, KickHigherWithEachShotAndComeBack) {
    Begin(ModeIndex_TeamDeath);
    const auto floor = Create("floor");
    floor->layer = World::now->layers.Number("Character_Collider");
    floor->SetPosition({0, -1, 0});
    floor->Add<BoxCollider>()->size = {40, 2, 40};
    Player().GetPlayerObject()->Owner().SetPosition({0, 0.1f, 0});
    const auto weapon = Hold("rifle");
    const auto rise = [&] {  // degrees above where the mouse points
        Play(0.02);
        return -std::remainder(ToAngles(Player().cameraLookRotation).x, 360.0f);
    };
    const auto riseAfter = [&](int shots) {
        for (int frame = 0; frame < 100 && weapon->CurAmmo > 30 - shots; ++frame) rise();
        return rise();
    };
    stage.Key(keys::Mouse0, true);
    const float first = riseAfter(1), third = riseAfter(3);
    stage.Key(keys::Mouse0, false);
    EXPECT_GT(first, 0.2f);
    EXPECT_GT(third, first + 1);
    EXPECT_LT(third, 10) << "a thumb can hold it";
    Play(0.6);
    EXPECT_NEAR(rise(), 0, 0.1f);
}

TEST_F(Triggers, PlantTheBombForAsLongAsAFingerStays) {
    Begin(ModeIndex_BombMatch);
    const auto floor = Create("floor");
    floor->layer = World::now->layers.Number("WorldModel");
    floor->Add<BoxCollider>()->size = {100, 1, 100};
    floor->SetPosition({0, -0.5f, 0});
    const auto player = BombGameMode::Now()->GetBombPlayer();
    player->SetPlayerInBombsite(true, 0), player->SetCanInterectC4(true);
    Hold("c4");
    Push("SYNC_GET_DROP_C4", R"({"CI":0})");  // he stands there already
    Frames(1);
    for (const bool byThumb : {true, false}) {
        SCOPED_TRACE(byThumb ? "by thumb" : "by key");
        const auto touch = [&](bool down) {
            byThumb ? Finger("bomb/plant", down ? Down : Up) : stage.Key('e', down);
        };
        touch(true), Frames(2);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_SETUP);
        touch(false), Frames(0.1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_NONE) << "a tap doesn't do it";
        touch(true), Frames(1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_SETUP) << "the next try does";
        if (byThumb)
            player->SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        else
            mode->OnRecevieSetGetDropItem(0, 7, items.at("rifle"), 0, 90, 30, 30, true);
        Frames(1);
        EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_NONE)
            << "what breaks it off wants another pull";
        touch(false), Frames(0.1);
    }
}

// Also if he had just taken it up.
TEST_F(Triggers, ABombThatIsGoneIsInNoHand) {
    Begin(ModeIndex_BombMatch);
    const auto rifle = Hold("rifle");
    Hold("c4");
    for (const auto arms : {PV_ANIM_STATE::Idle, PV_ANIM_STATE::Select}) {
        Push("SYNC_GET_DROP_C4", R"({"CI":0})");
        PvSMB::_curAnimState() = arms;
        stage.Key('g', true), Frames(0.04), stage.Key('g', false), Frames(0.04);
        EXPECT_EQ(Player().GetCurWeapon(), rifle);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        stage.Key('q', true), Frames(0.04), stage.Key('q', false), Frames(0.04);
        EXPECT_EQ(Player().GetCurWeapon(), rifle) << "the one before is no longer his";
    }
}

TEST_F(Triggers, WhoDefusesAfterAThrowNeedsOnePull) {
    Begin(ModeIndex_BombMatch);
    const auto player = StandAtATickingBomb();
    Hold("rifle");
    Hold("frag")->SetAmmo(0, 0, 1);
    PvSMB::_curAnimState() = PV_ANIM_STATE::GrenadeReadyEnd;
    stage.Key('e', true), Frames(0.1);
    struct Thrower : GamePlayer {
        using GamePlayer::CheckGrenadeAmmo;
    };
    (Player().*(&Thrower::CheckGrenadeAmmo))();
    PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
    Frames(0.1);
    EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_DEFUSE);
}

TEST_F(Triggers, WhoDefusesWhileAGunIsOnItsWayToHimNeedsOnePull) {
    Connect();
    Begin(ModeIndex_BombMatch);
    const auto player = StandAtATickingBomb();
    Hold("pistol");
    SomebodyFallsWithHisGun(), Play(2);
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"ISCW":true,"ID":)" + std::to_string(items.at("walrus")) + "}";
    servers.Say("GameHub", HubLink::News::Dropped);
    stage.Key('f', true), Play(0.1), stage.Key('f', false);
    stage.Key('e', true), Play(0.1);
    servers.Say("GameHub", HubLink::News::Up), Play(0.1);
    EXPECT_EQ(player->playerBombState, BombGamePlayer::PLAYER_BOMB_DEFUSE);
}

TEST_F(Triggers, OfWeaponsThatAreAskedForFastTheLastOneComes) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    for (const char* weapon : {"rifle", "pistol", "knife", "frag"}) Hold(weapon);
    frame = 1.0 / 15;
    for (const int seed : Seeds(200)) {
        std::minstd_rand random(static_cast<unsigned>(seed));
        std::string keys;
        for (auto left = 1 + random() % 8; left > 0; --left) {
            keys += static_cast<char>('1' + random() % 4);
            stage.Key(keys.back(), true);
            if (random() % 4 == 0) Frames(frame);
            stage.Key(keys.back(), false);
            if (random() % 4 == 0) Frames(frame);
        }
        Frames(1);
        const int slot = keys.back() == '1' ? 0 : keys.back() - '0';
        EXPECT_EQ(static_cast<int>(Who(Me)->weaponSlotMgr->curSlot), slot) << "SEED=" << seed << " " << keys;
    }
}

// He may have taken it up again before the server said so, and have asked for another weapon since.
TEST_F(Triggers, ABombThatTicksIsInNoHand) {
    Begin(ModeIndex_BombMatch);
    const auto pistol = Hold("pistol"), rifle = Hold("rifle");
    Hold("c4");
    for (const bool asks : {false, true}) {
        Push("SYNC_GET_DROP_C4", R"({"CI":0})");
        Player().SendChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        stage.Key('q', true), Frames(0.04), stage.Key('q', false), Frames(0.04);
        EXPECT_NE(Player().GetCurWeapon(), rifle);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Select;
        if (asks) stage.Key('2', true), Frames(0.04), stage.Key('2', false), Frames(0.04);
        Push("SYNC_FINISH_SETUP_C4", R"({"bombTime":40,"SI":1})");
        EXPECT_EQ(Player().GetCurWeapon(), asks ? pistol : rifle);
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
    }
}

TEST_F(Triggers, HoldABlowBackForAsLongAsAFingerStays) {
    Begin(ModeIndex_TeamDeath);
    QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::game, "game_server",
                                           "http://game_server");
    QivSignalR::GameHub::Connecting({}, {});
    QivData::GameData::SetWeaponInfo(
        R"([{"ID":110000214,"TargetSlot":3,"KnifeAttributeType_RightClick":"knifechargeattack"}])");
    WeaponButeManager::Initialize();
    Hold("boathook");
    const auto blows = [&] {  // as the others see them
        std::string all;
        for (const auto& sent : std::exchange(servers.sent, {}))
            if (sent.method == "FUNC_UPDATE_SYNC_GV_ANIM_TYPE") all += sent.text;
        return all;
    };
    const auto type = [](int sync) { return "{\"UKey\":\"\",\"animType\":" + std::to_string(sync) + "}"; };
    blows();
    Finger("zoom", Down), Finger("zoom", Up), Frames(0.1);
    EXPECT_EQ(blows(), type(GamePlayer::GVSync_ChargeBegin) + type(GamePlayer::GVSync_ChargeCancel))
        << "a tap within one frame leaves it pulled back";
    Finger("zoom", Down), Frames(0.1);
    PvSMB::_curAnimState() = PV_ANIM_STATE::ChargeReady;
    Finger("zoom", Up), Frames(0.1);
    EXPECT_EQ(blows(), type(GamePlayer::GVSync_ChargeBegin) + type(GamePlayer::GVSync_KnifeBitShot));
    PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
    Finger("zoom", Down), Frames(0.1);
    Player().SetDeadState(true);
    Finger("zoom", Up), Frames(0.1);
    EXPECT_EQ(blows(), type(GamePlayer::GVSync_ChargeBegin)) << "it goes down with him";
}

TEST_F(Triggers, WhoJumpsAtALadderClimbsIt) {
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    const auto put = [](const char* layer, const glm::vec3& place, const glm::vec3& size) {
        const auto thing = Create("thing");
        thing->layer = World::now->layers.Number(layer);
        thing->SetPosition(place);
        thing->Add<BoxCollider>()->size = size;
        return thing;
    };
    put("Character_Collider", {0, -1, 0}, {40, 2, 40});
    put("Character_Collider", {0, 2.8f, 12}, {6, 5.6f, 20});
    const auto ladder = put("Character_Trigger", {0, 4.3f, 0.8f}, {2.2f, 8.6f, 2.5f});
    ladder->Get<BoxCollider>()->trigger = true;
    ladder->SetRotation(FromAngles({0, 180, 0}));
    ladder->Add<LadderTrigger>();
    const auto body = Player().GetPlayerObject();
    body->Owner().SetPosition({0, 0.5f, 0.2f});
    Player().feet.SetLadderState(
        PLAYER_LADDER_ESCAPE);  // he came to it in the air, and it wasn't in reach yet
    stage.Key('w', true);
    Play(2.5);
    EXPECT_GT(body->Position().y, 5.5f) << body->Position().z;
}

TEST_F(Triggers, WhoFallsBetweenTwoThingsJumpsOutAgain) {
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    const auto put = [](float x, const glm::vec3& size) {
        const auto thing = Create("thing");
        thing->layer = World::now->layers.Number("Character_Collider");
        thing->Add<BoxCollider>()->size = size;
        thing->SetPosition({x, 0, 0});
    };
    put(-2, {4, 10, 20}), put(2.5f, {2, 60, 20});  // too near to each other for him to reach the ground
    const auto body = Player().GetPlayerObject();
    body->Owner().SetPosition({0.7f, 7, 0});
    Play(1.5);
    EXPECT_LT(body->Position().y, 5);
    stage.Key('a', true), Play(0.1);
    stage.Key(keys::Space, true), Play(1);
    EXPECT_LT(body->Position().x, -0.5f) << "he stands on the lower one";
}

// What a broken line swallows of his way isn't sent again.
TEST_F(Triggers, WhoStandsStillOnceHisLineIsBackStandsThereForAll) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    Floor();
    Play(1);
    const auto told = Times("UPDATE_VELOCITY_ROTATION");
    Play(1);
    EXPECT_EQ(Times("UPDATE_VELOCITY_ROTATION"), told) << "he stands";
    servers.Say("GameHub", HubLink::News::Dropped);
    Play(0.1);
    Player().GetPlayerObject()->Owner().SetPosition({5, 0, 5});
    Play(1);
    EXPECT_EQ(Times("UPDATE_VELOCITY_ROTATION"), told);
    servers.Say("GameHub", HubLink::News::Up);
    Play(1);
    EXPECT_EQ(Times("UPDATE_VELOCITY_ROTATION"), told + 1);
    EXPECT_NE(servers.sent.back().text.find("\"x\":5,"), std::string::npos) << servers.sent.back().text;
}

TEST_F(Triggers, AThrowThatIsStillToComeEndsWithTheMatch) {
    Begin(ModeIndex_TeamDeath);
    Hold("frag");
    PvSMB::_curAnimState() = PV_ANIM_STATE::Select;
    Finger("fire", Down), Frames(0.04), Finger("fire", Up), Frames(0.04);
    mode->ExitWorld();
    stage.TakeLog();
    stage.Advance(1);
    EXPECT_EQ(stage.TakeLog(), "");
}

// Also if he takes up something else before his arm is down.
TEST_F(Triggers, AGrenadeThatFliesIsInNoHand) {
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    struct Thrower : GamePlayer {
        using GamePlayer::ThrowGrenade;
    };
    const auto throwOne = [&](int spare) {
        const auto grenade = Hold("frag");
        grenade->SetAmmo(spare, 1, 1);
        (Player().*(&Thrower::ThrowGrenade))();
        Player().ChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        return grenade;
    };
    EXPECT_TRUE(throwOne(1)->IsExistAmmo()) << "the next one can't be taken";
    EXPECT_FALSE(throwOne(0)->enable);
}

// Neither the muzzle, which is under a board here, nor his own step takes it through a wall.
TEST_F(Triggers, WhatIsFiredOrThrownStartsBeforeWhatOneSees) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    struct Hands : GamePlayer {
        using GamePlayer::ShootLauncher;
        using GamePlayer::ThrowGrenade;
    };
    const auto board = Create("board");
    board->layer = World::now->layers.Number("WorldModel");
    board->SetPosition({0, 1, 0});
    board->Add<BoxCollider>()->size = {3, 0.1f, 3};
    Player().GetPlayerObject()->Owner().SetPosition({0, 0, 0.5f});  // in one long frame
    Hold("rocket");
    (Player().*(&Hands::ShootLauncher))();
    Hold("frag");
    (Player().*(&Hands::ThrowGrenade))();
    const std::string eye = engine::ToJson(QivServerCommon::BaseProtocol::float3(GameCameraManager::Eye()));
    for (const std::string& start : {"\"SP\":" + eye, "\"shotPos\":" + eye})
        EXPECT_TRUE(std::ranges::any_of(servers.sent, [&](const auto& one) {
            return one.text.find(start) != std::string::npos;
        })) << start;
}

// The servers judge by that whom he can have hit.
TEST_F(Triggers, WhoAttacksSaysFirstWhereHeIs) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    struct Hands : GamePlayer {
        using GamePlayer::ProcessClientShootingKnife;
        using GamePlayer::ProcessShooting;
        using GamePlayer::ShootLauncher;
        using GamePlayer::ThrowGrenade;
    };
    const auto foe = Create("foe");
    foe->layer = World::now->layers.Number("HitBox_BL");
    foe->SetPosition(GameCameraManager::Eye() + glm::vec3(0, 0, 2));
    foe->Add<BoxCollider>()->size = {20, 1, 1};
    foe->Add<HitBox>();
    const std::tuple<const char*, void (GamePlayer::*)(), const char*> attacks[] = {
        {"rifle", &Hands::ProcessShooting, "FUNC_UPDATE_FIRE"},
        {"knife", &Hands::ProcessClientShootingKnife, "FUNC_UPDATE_KNIFE_ATTACK"},
        {"frag", &Hands::ThrowGrenade, "FUNC_UPDATE_THROW_GRENADE"},
        {"rocket", &Hands::ShootLauncher, "FUNC_UPDATE_FIRE_LAUNCHER"}};
    for (int x = 1; const auto& [weapon, attack, notice] : attacks) {
        Hold(weapon);
        Player().GetPlayerObject()->Owner().SetPosition({x, 0, 0});
        (Player().*attack)();
        const auto told = std::ranges::find(servers.sent, notice, &HubStandIn::Sent::method);
        ASSERT_TRUE(told != servers.sent.begin() && told != servers.sent.end()) << weapon;
        EXPECT_NE(std::prev(told)->text.find(Format(R"("vPos":{"x":{0},)", x++)), std::string::npos)
            << weapon << ": " << std::prev(told)->text;
    }
}

// Mates neither stop a rocket nor turn it aside. Of a monster only the hit boxes are there.
TEST_F(Triggers, ARocketIsAimedAtWhatStopsIt) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    struct Hands : GamePlayer {
        using GamePlayer::ShootLauncher;
    };
    Hold("rocket");
    for (const auto& [layer, isFar] : {std::pair("GVModel", true), {"HitBox_BL", false}}) {
        const auto body = Create("body");
        body->layer = World::now->layers.Number(layer);
        body->SetPosition(GameCameraManager::Eye() + glm::vec3(0, 0, 2));
        body->Add<BoxCollider>();
        (Player().*(&Hands::ShootLauncher))();
        const auto notice =
            FromJson<QivServerCommon::GameProtocol::UPDATE_FIRE_LAUNCHER>(servers.sent.back().text);
        EXPECT_EQ(glm::distance(glm::vec3(notice.DP), body->Global().position) > 100, isFar) << layer;
        DestroyNow(body);
    }
}

TEST_F(Triggers, ABladeBreaksABoxForEverybody) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    Hold("knife");
    const auto box = Create("box");
    box->layer = World::now->layers.Number("WorldModel");
    box->SetPosition(GameCameraManager::Eye() + GameCameraManager::Look() * glm::vec3(0, 0, 4));
    box->Add<BoxCollider>()->size = {3, 3, 3};
    box->Add<QivBreakableObject>()->isBreakable = true;
    stage.Advance(0.1);
    struct Swing : GamePlayer {
        using GamePlayer::ProcessClientShootingKnife;
    };
    constexpr int kBlows = 2;
    for (int blow = 0; blow < kBlows; ++blow) {
        EXPECT_TRUE(box->Active());
        (Player().*(&Swing::ProcessClientShootingKnife))();
        stage.Advance(0.1);
    }
    EXPECT_FALSE(box->Active());
    EXPECT_EQ(Times("UPDATE_KNIFE_ATTACK"), kBlows);
}

TEST_F(Triggers, WhoDidntGetAThingCanTakeTheNext) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    const auto take = [&](int thing) {
        return mode->SendGetDropItem(*Who(Me), thing, eEquipSlot::WEAPONSLOT_MAIN_1, true);
    };
    servers.failing = {"FUNC_ANS_GET_DROP_ITEM"};
    EXPECT_TRUE(take(7));
    EXPECT_FALSE(take(8)) << "one at a time";
    stage.Frames(3);
    EXPECT_TRUE(take(8));
}

// It may have vanished, or be another one's, while his wish was on its way.
TEST_F(Triggers, WhoDidntGetAGunKeepsHisOwn) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    Hold("knife");
    Who(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("smg"), 90, 30, 30);
    Floor();
    Player().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    for (const bool changesHisMind : {false, true}) {
        const int own = Hold("rifle")->weaponItemID;
        SomebodyFallsWithHisGun(), Play(2);
        servers.failing = {"FUNC_ANS_GET_DROP_ITEM"};
        servers.Say("GameHub", HubLink::News::Dropped);
        stage.Key('f', true), Play(0.1), stage.Key('f', false);
        Push("SYNC_DROP_ITEM",
             Format(R"({"dp":{"GUID":9,"RM":20,"ID":{1}},"charIndex":{0},"NEWSI":1,"dropWSI":0})", int{Me},
                    own));
        if (changesHisMind) stage.Key('3', true), Play(0.1), stage.Key('3', false);
        Play(0.1);
        Push("SYNC_REMOVE_DROP_ITEM", R"({"GUID":7})");
        servers.Say("GameHub", HubLink::News::Up);
        servers.failing.clear();
        servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
            Format(R"({"GUID":9,"WS":0,"ISCW":{0},"CA":12,"MA":34,"ID":{1}})",
                   changesHisMind ? "false" : "true", own);
        Play(0.1);
        Push("SYNC_REMOVE_DROP_ITEM", R"({"GUID":9})"), Play(0.1);
        const auto kept = Who(Me)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1);
        ASSERT_TRUE(kept);
        EXPECT_EQ(kept->weaponItemID, own);
        EXPECT_EQ(kept->CurAmmo, 12);
        EXPECT_EQ(Player().GetCurWeapon() == kept, !changesHisMind);
        const auto asked = std::ranges::find(servers.sent.rbegin(), servers.sent.rend(),
                                             "FUNC_ANS_GET_DROP_ITEM", &HubStandIn::Sent::method);
        ASSERT_NE(asked, servers.sent.rend());
        EXPECT_NE(asked->text.find(changesHisMind ? R"("ISCW":false)" : R"("ISCW":true)"), std::string::npos)
            << asked->text;
    }
}

TEST_F(Triggers, AKnifeThatNobodyCanExchangeHidesNoGun) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    Hold("knife")->SetAmmo(0, 1, 1);
    Floor();
    Player().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    SomebodyFallsWith("knife", 6), Play(2);
    EXPECT_FALSE(At("take")->Active());
    SomebodyFallsWithHisGun(), Play(2);
    EXPECT_TRUE(At("take")->Active());
    stage.Key('f', true), Play(0.1), stage.Key('f', false);
    ASSERT_EQ(Times("ANS_GET_DROP_ITEM"), 1);
    EXPECT_NE(servers.sent.back().text.find(R"("GUID":7)"), std::string::npos) << servers.sent.back().text;
}

// The host says both at once: he doesn't get it, and it is gone.
TEST_F(Triggers, NothingIsOfferedThatSomebodyElseHasTaken) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    Floor();
    Player().GetPlayerObject()->Owner().SetPosition({0, 1, -6});
    SomebodyFallsWithHisGun();
    Play(1.2);
    stage.Key('w', true), Play(1), stage.Key('w', false);
    ASSERT_TRUE(At("take")->Active());
    stage.Key('f', true), Play(0.5), stage.Key('f', false);
    EXPECT_FALSE(At("take")->Active());
    DropItemElement::OfferAgain(7);
    Push("SYNC_REMOVE_DROP_ITEM", R"({"GUID":7})");
    Play(0.5);
    EXPECT_FALSE(At("take")->Active());
}

TEST_F(Triggers, AFindThatComesLateTakesNothingOutOfHisHands) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    const auto knife = Hold("knife");
    Floor();
    Player().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"WS":0,"ISCW":true,"CA":9,"ID":)" + std::to_string(items.at("walrus")) + "}";
    for (const std::string changes : {"3", "32", "1", ""})  // his mind, while the answer takes its time
        for (const auto arms : {PV_ANIM_STATE::Idle, PV_ANIM_STATE::Select}) {
            const auto pistol = Hold("pistol");
            Who(Me)->weaponSlotMgr->Remove(eEquipSlot::WEAPONSLOT_MAIN_1);
            SomebodyFallsWithHisGun(), Play(2);
            servers.Say("GameHub", HubLink::News::Dropped);
            Finger("fire", Down), Play(0.1);
            stage.Touch(2, Down, Stage::PixelsOf(*At("take"))),
                stage.Touch(2, Up, Stage::PixelsOf(*At("take")));
            PvSMB::_curAnimState() = arms;
            for (const char key : changes) stage.Key(key, true), Play(0.1), stage.Key(key, false);
            servers.Say("GameHub", HubLink::News::Up), Play(1);
            PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
            Push("SYNC_REMOVE_DROP_ITEM", R"({"GUID":7})");
            Finger("fire", Up), Play(0.1);
            const auto found = Who(Me)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1);
            ASSERT_TRUE(found);
            EXPECT_EQ(found->CurAmmo, 9) << "it shoots for the thumb that shot with the pistol";
            EXPECT_EQ(Player().GetCurWeapon(), changes == "3" ? knife : changes == "32" ? pistol : found);
        }
}

// Boxes lay it into the place of another one, which he may have taken up again by then.
TEST_F(Triggers, AGunThatComesLateLooksLikeItself) {
    Connect();
    Begin(ModeIndex_TeamDeath);
    Hold("rifle"), Hold("pistol");
    const int gun = items.at("walrus");
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"WS":0,"ISCW":true,"ID":)" + std::to_string(gun) + "}";
    servers.Say("GameHub", HubLink::News::Dropped);
    mode->SendGetDropItem(*Who(Me), 7, eEquipSlot::WEAPONSLOT_MAIN_1, true);
    stage.Key('1', true), Frames(0.1), stage.Key('1', false);
    servers.Say("GameHub", HubLink::News::Up), Frames(0.1);
    EXPECT_EQ(Player().GetCurWeapon()->weaponItemID, gun);
    EXPECT_EQ(Who(Me)->curWeaponInfo, WeaponButeManager::GetWeaponInfo(gun));
}

// A gun waits until he wants it; medicine that falls beside it is his at once.
TEST_F(Triggers, MedicineIsTakenBesideAGunThatIsOnOffer) {
    constexpr int kMedicine = 1210000001;
    Connect();
    Begin(ModeIndex_AIRaid);
    Hold("rifle");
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
        Play(2);
    };
    Floor();
    Player().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    lies(7, gun);
    EXPECT_TRUE(At("take")->Active());
    servers.failing = {"FUNC_ANS_GET_DROP_ITEM"};
    servers.Say("GameHub", HubLink::News::Dropped);  // the answer takes its time
    stage.Key('f', true), Play(0.1), stage.Key('f', false);
    lies(8, kMedicine), lies(9, kMedicine);
    EXPECT_FALSE(At("take")->Active());
    servers.Say("GameHub", HubLink::News::Up);
    Play(0.2);
    EXPECT_EQ(Times("UPDATE_STAGE_GET_ITEM"), 1);
    Push("SYNC_STAGE_GET_ITEM", R"({"UID":8,"CI":0,"FT":1,"TV":80})");
    Play(0.1);
    EXPECT_EQ(Times("UPDATE_STAGE_GET_ITEM"), 2);
    Push("SYNC_STAGE_GET_ITEM", R"({"UID":9,"CI":0,"FT":1,"TV":80})");
    Play(0.1);
    EXPECT_TRUE(At("take")->Active()) << "he hasn't got it yet";
}

TEST_F(Triggers, WhoGetsUpBesideAGunIsOfferedItAnew) {
    Begin(ModeIndex_TeamDeath);
    Hold("rifle");
    Floor();
    Player().GetPlayerObject()->Owner().SetPosition({0, 1, -1});
    SomebodyFallsWithHisGun();
    Play(2);
    EXPECT_TRUE(At("take")->Active());
    Player().OnDie(), Play(0.5);
    EXPECT_FALSE(At("take")->Active());
    Player().SetDeadState(false), Play(0.5);
    EXPECT_TRUE(At("take")->Active());
}
