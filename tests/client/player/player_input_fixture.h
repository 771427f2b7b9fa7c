// Lets tests press keys, mouse buttons and buttons on the touch screen for the local player. The layout and
// the weapons are those of the game.
//
//     StartMatch(ModeIndex_TeamDeath);
//     const auto rifle = Equip("rifle");
//     TouchButton("fire", Down), UpdateInput(0.1), TouchButton("fire", Up);
//     EXPECT_LT(rifle->CurAmmo, kMagazine);
#pragma once

#include "client/player/game_player_object.h"
#include "client/player/weapons/game_weapon_slot_mgr.h"
#include "engine/input/keys.h"
#include "engine/physics/collider.h"
#include "tests/client/armed_player_test.h"

struct PlayerInputTest : ArmedPlayerTest {
    // Names of weapon files that don't say what they are.
    static constexpr const char *kShotgun = "pelican", *kMachineGun = "walrus",
                                *kSemiAutomaticRifle = "marten";
    static constexpr int kMagazine = 30, kReserveAmmo = 90;  // the ammunition of each weapon from Equip

    double frameTime = 0.02;  // seconds

    // Runs frames in which the player reacts to input, but doesn't move.
    void UpdateInput(double seconds) {
        for (double passed = 0; passed < seconds; passed += frameTime) {
            stage.RunFrames(1, frameTime);
            LocalPlayer().UpdateCheckInput();
        }
    }
    // Runs frames in which the player also moves.
    void UpdatePlayer(double seconds) {
        for (double passed = 0; passed < seconds; passed += 0.02) {
            stage.RunFrames(1);
            LocalPlayer().FirstUpdate(), LocalPlayer().OnUpdate(0.02f);
        }
    }

    void TouchButton(const std::string& button, engine::TouchEvent::Phase phase, int finger = 1) {
        stage.SendTouch(finger, phase, engine::TestApp::CentreInPixels(*FindObject(button)));
    }
    void HoldKey(int key, double seconds) {
        stage.SendKey(key, true), UpdateInput(seconds), stage.SendKey(key, false);
    }

    // Puts a weapon with full ammunition into the player's hands. `name` is that of its file.
    engine::Ref<PlayerWeapon> Equip(const std::string& name) {
        const int itemID = items.at(name);
        const eEquipSlot slot = WeaponButeManager::GetWeaponInfo(itemID)->equipSlot;
        const auto weapon =
            PlayerAt(Me)->weaponSlotMgr->Replace(slot, itemID, kReserveAmmo, kMagazine, kMagazine);
        PlayerAt(Me)->weaponSlotMgr->SelectSlot(slot);
        WeaponButeManager::InitBuffs(itemID);
        PlayerAt(Me)->curWeaponInfo = WeaponButeManager::GetWeaponInfo(itemID);
        LocalPlayer().SetCurWeapon(weapon);
        UpdateInput(1);
        return weapon;
    }
    // What the player's arms are doing now. While they raise a weapon, for example, the player can't use it.
    static void SetArmsState(PV_ANIM_STATE state) { PvSMB::_curAnimState() = state; }

    void PlacePlayer(const glm::vec3& position) {
        LocalPlayer().GetPlayerObject()->Owner().SetPosition(position);
    }
    static engine::Ref<engine::SceneObject> AddBox(const char* layer, const glm::vec3& centre,
                                                   const glm::vec3& size) {
        const auto box = engine::Create("box");
        box->layer = engine::World::current->layers.IndexOf(layer);
        box->SetPosition(centre);
        box->Add<engine::BoxCollider>()->size = size;
        return box;
    }
    static void AddFloor() {
        for (const char* layer : {"WorldModel", "Character_Collider"})
            AddBox(layer, {0, -0.5f, 0}, {200, 1, 200});
    }

    // Another player dies, and drops a weapon at the origin. `uid` identifies it in messages.
    void DropWeapon(const std::string& name, int uid) {
        ReceivePush("SYNC_DIE",
                    engine::Format(R"({"charIndex":2,"killerIndex":3,"dp":{"GUID":{0},"RM":20,"ID":{1},)",
                                   uid, items.at(name)) +
                        R"("pos":{"vP":{"x":0,"y":1,"z":0}}}})");
    }
    static constexpr int kMachineGunUid = 7;
    void DropMachineGun() { DropWeapon(kMachineGun, kMachineGunUid); }

    // Messages to the game server and its answers wait until the connection is restored.
    void InterruptConnection() { servers.SendEvent("GameHub", engine::HubTransport::EventType::Interrupted); }
    void RestoreConnection() { servers.SendEvent("GameHub", engine::HubTransport::EventType::Connected); }
};
