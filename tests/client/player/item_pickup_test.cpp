// Weapons and medicine on the ground: when they are offered to the local player, and what happens when he
// picks them up.
#include "client/net/protocol/drop_item.h"
#include "client/world/map/drop_item_element.h"
#include "tests/client/player/player_input_fixture.h"

using namespace engine;
using enum engine::TouchEvent::Phase;

namespace {

constexpr glm::vec3 kBesideItem{0, 1, -1};  // dropped items land at the origin

struct ItemPickup : PlayerInputTest {
    bool IsGunOffered() { return FindObject("take")->IsActive(); }
    void PressPickupKey() { stage.SendKey('f', true), UpdatePlayer(0.1), stage.SendKey('f', false); }
    // Another player has taken the item, or its time is over.
    void RemoveItem(int uid) { ReceivePush("SYNC_REMOVE_DROP_ITEM", Format(R"({"GUID":{0}})", uid)); }
};

TEST_F(ItemPickup, AnotherItemCanBePickedUpAfterAFailedRequest) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto requestItem = [&](int uid) {
        return mode->SendGetDropItem(*PlayerAt(Me), uid, eEquipSlot::WEAPONSLOT_MAIN_1, true);
    };
    servers.failingMethods = {"FUNC_ANS_GET_DROP_ITEM"};
    EXPECT_TRUE(requestItem(7));
    EXPECT_FALSE(requestItem(8)) << "a second item is requested before the first answer";
    stage.RunFrames(3);
    EXPECT_TRUE(requestItem(8));
}

// The gun may have disappeared, or another player may have taken it, before the request arrived.
TEST_F(ItemPickup, ThePlayerKeepsHisWeaponIfTheRequestFails) {
    constexpr int kOldGunUid = 9;
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("knife");
    PlayerAt(Me)->weaponSlotMgr->Replace(eEquipSlot::WEAPONSLOT_MAIN_2, items.at("smg"), kReserveAmmo,
                                         kMagazine, kMagazine);
    AddFloor();
    PlacePlayer(kBesideItem);
    for (const bool selectsKnife : {false, true}) {  // while he waits for the answer
        const int oldGun = Equip("rifle")->weaponItemID;
        DropMachineGun(), UpdatePlayer(2);
        servers.failingMethods = {"FUNC_ANS_GET_DROP_ITEM"};
        InterruptConnection();
        PressPickupKey();  // which drops the old gun
        ReceivePush("SYNC_DROP_ITEM",
                    Format(R"({"dp":{"GUID":{2},"RM":20,"ID":{1}},"charIndex":{0},"NEWSI":1,"dropWSI":0})",
                           int{Me}, oldGun, kOldGunUid));
        if (selectsKnife) stage.SendKey('3', true), UpdatePlayer(0.1), stage.SendKey('3', false);
        UpdatePlayer(0.1);
        RemoveItem(kMachineGunUid);
        RestoreConnection();
        servers.failingMethods.clear();
        servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
            Format(R"({"GUID":{2},"WS":0,"ISCW":{0},"CA":12,"MA":34,"ID":{1}})",
                   selectsKnife ? "false" : "true", oldGun, kOldGunUid);
        UpdatePlayer(0.1);
        RemoveItem(kOldGunUid), UpdatePlayer(0.1);
        const auto weapon = PlayerAt(Me)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1);
        ASSERT_TRUE(weapon) << "the player has lost his gun";
        EXPECT_EQ(weapon->weaponItemID, oldGun);
        EXPECT_EQ(weapon->CurAmmo, 12);
        EXPECT_EQ(LocalPlayer().GetCurWeapon() == weapon, !selectsKnife);
        const auto lastRequest = std::ranges::find(servers.requests.rbegin(), servers.requests.rend(),
                                                   "FUNC_ANS_GET_DROP_ITEM", &MockHubServer::Request::method);
        ASSERT_NE(lastRequest, servers.requests.rend());
        EXPECT_NE(lastRequest->text.find(selectsKnife ? R"("ISCW":false)" : R"("ISCW":true)"),
                  std::string::npos)
            << lastRequest->text;
    }
}

TEST_F(ItemPickup, AGunBesideAKnifeIsOffered) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("knife")->SetAmmo(0, 1, 1);
    AddFloor();
    PlacePlayer(kBesideItem);
    DropWeapon("knife", 6), UpdatePlayer(2);
    EXPECT_FALSE(IsGunOffered()) << "a second knife is offered";
    DropMachineGun(), UpdatePlayer(2);
    EXPECT_TRUE(IsGunOffered());
    PressPickupKey();
    ASSERT_EQ(CountRequests("ANS_GET_DROP_ITEM"), 1);
    EXPECT_NE(servers.requests.back().text.find(R"("GUID":7)"), std::string::npos)
        << servers.requests.back().text;
}

// The server refuses the request and removes the item at the same time.
TEST_F(ItemPickup, AnItemThatWasTakenIsNotOffered) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddFloor();
    PlacePlayer({0, 1, -6});
    DropMachineGun();
    UpdatePlayer(1.2);
    stage.SendKey('w', true), UpdatePlayer(1), stage.SendKey('w', false);
    ASSERT_TRUE(IsGunOffered());
    stage.SendKey('f', true), UpdatePlayer(0.5), stage.SendKey('f', false);
    EXPECT_FALSE(IsGunOffered());
    DropItemElement::AllowPickupAgain(kMachineGunUid);
    RemoveItem(kMachineGunUid);
    UpdatePlayer(0.5);
    EXPECT_FALSE(IsGunOffered());
}

TEST_F(ItemPickup, ALateAnswerKeepsTheWeaponSelectedMeanwhile) {
    constexpr int kSecondFinger = 2, kLoadedAmmo = 9;
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto knife = Equip("knife");
    AddFloor();
    PlacePlayer(kBesideItem);
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"WS":0,"ISCW":true,"CA":9,"ID":)" + std::to_string(items.at(kMachineGun)) + "}";
    for (const std::string pressedKeys : {"3", "32", "1", ""})  // before the answer arrives
        for (const auto armsState : {PV_ANIM_STATE::Idle, PV_ANIM_STATE::Select}) {
            SCOPED_TRACE("number keys: " + pressedKeys);
            const auto pistol = Equip("pistol");
            PlayerAt(Me)->weaponSlotMgr->Remove(eEquipSlot::WEAPONSLOT_MAIN_1);
            DropMachineGun(), UpdatePlayer(2);
            InterruptConnection();
            TouchButton("fire", Down), UpdatePlayer(0.1);
            TouchButton("take", Down, kSecondFinger), TouchButton("take", Up, kSecondFinger);
            SetArmsState(armsState);
            for (const char key : pressedKeys)
                stage.SendKey(key, true), UpdatePlayer(0.1), stage.SendKey(key, false);
            RestoreConnection(), UpdatePlayer(1);
            SetArmsState(PV_ANIM_STATE::Idle);
            RemoveItem(kMachineGunUid);
            TouchButton("fire", Up), UpdatePlayer(0.1);
            const auto newGun = PlayerAt(Me)->weaponSlotMgr->GetPlayerWeapon(eEquipSlot::WEAPONSLOT_MAIN_1);
            ASSERT_TRUE(newGun);
            EXPECT_EQ(newGun->CurAmmo, kLoadedAmmo) << "the press that fired the pistol fires the new gun";
            auto expectedWeapon = newGun;
            if (pressedKeys == "3") expectedWeapon = knife;
            if (pressedKeys == "32") expectedWeapon = pistol;
            EXPECT_EQ(LocalPlayer().GetCurWeapon(), expectedWeapon);
        }
}

// A gun from a box replaces another one, which the player may have selected again before the answer arrives.
TEST_F(ItemPickup, ALateAnswerShowsTheRightModel) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle"), Equip("pistol");
    const int machineGun = items.at(kMachineGun);
    servers.answers["FUNC_ANS_GET_DROP_ITEM"] =
        R"({"GUID":7,"WS":0,"ISCW":true,"ID":)" + std::to_string(machineGun) + "}";
    InterruptConnection();
    mode->SendGetDropItem(*PlayerAt(Me), kMachineGunUid, eEquipSlot::WEAPONSLOT_MAIN_1, true);
    HoldKey('1', 0.1);
    RestoreConnection(), UpdateInput(0.1);
    EXPECT_EQ(LocalPlayer().GetCurWeapon()->weaponItemID, machineGun);
    EXPECT_EQ(PlayerAt(Me)->curWeaponInfo, WeaponButeManager::GetWeaponInfo(machineGun));
}

// Guns are only offered, but medicine is picked up at once.
TEST_F(ItemPickup, MedicineIsPickedUpWhileAGunIsOffered) {
    constexpr int kMedicine = 1210000001, kFirstMedicineUid = 8, kSecondMedicineUid = 9;
    ConnectToGameServer();
    StartMatch(ModeIndex_AIRaid);
    Equip("rifle");
    QivData::GameData::SetConsumableInfo(R"([{"ID":210000001}])");
    const int machineGun = items.at(kMachineGun);
    const int machineGunRow = QivData::GameData::getItemInfoTable()->GetItem(machineGun)->LinkID;
    QivData::GameData::SetItemInfoTable(Format(R"([{"ID":{0},"LinkID":{1}},{"ID":{2},"LinkID":210000001}])",
                                               machineGun, machineGunRow, kMedicine));
    const auto dropItem = [&](int uid, int itemID) {
        QivServerCommon::GameProtocol::DropItem item;
        item.GUID = uid, item.ID = itemID, item.RM = 99;  // RM: seconds until it disappears
        item.pos.vP = glm::vec3(0, 1, 0);
        DropItemElement::Create(item);
        UpdatePlayer(2);
    };
    const auto confirmPickup = [&](int uid) {  // the player is healed, see SYNC_STAGE_GET_ITEM
        ReceivePush("SYNC_STAGE_GET_ITEM", Format(R"({"UID":{0},"CI":0,"FT":1,"TV":80})", uid));
        UpdatePlayer(0.1);
    };
    AddFloor();
    PlacePlayer(kBesideItem);
    dropItem(kMachineGunUid, machineGun);
    EXPECT_TRUE(IsGunOffered());
    servers.failingMethods = {"FUNC_ANS_GET_DROP_ITEM"};
    InterruptConnection();  // delays the answer
    PressPickupKey();
    dropItem(kFirstMedicineUid, kMedicine), dropItem(kSecondMedicineUid, kMedicine);
    EXPECT_FALSE(IsGunOffered());
    RestoreConnection();
    UpdatePlayer(0.2);
    EXPECT_EQ(CountRequests("UPDATE_STAGE_GET_ITEM"), 1);
    confirmPickup(kFirstMedicineUid);
    EXPECT_EQ(CountRequests("UPDATE_STAGE_GET_ITEM"), 2);
    confirmPickup(kSecondMedicineUid);
    EXPECT_TRUE(IsGunOffered()) << "the gun that still lies there isn't offered";
}

TEST_F(ItemPickup, AGunIsOfferedAgainAfterARespawn) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    AddFloor();
    PlacePlayer(kBesideItem);
    DropMachineGun();
    UpdatePlayer(2);
    EXPECT_TRUE(IsGunOffered());
    LocalPlayer().OnDie(), UpdatePlayer(0.5);
    EXPECT_FALSE(IsGunOffered()) << "a dead player is offered a gun";
    LocalPlayer().SetDeadState(false), UpdatePlayer(0.5);
    EXPECT_TRUE(IsGunOffered());
}

}  // namespace
