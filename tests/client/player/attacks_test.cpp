// Attacks of the local player with knives, grenades and rocket launchers, and what the servers are told.
#include "client/net/game_hub.h"
#include "client/net/protocol/action_protocol.h"
#include "client/world/map/breakables.h"
#include "tests/client/player/player_input_fixture.h"

using namespace engine;
using enum engine::TouchEvent::Phase;
using Cameras = GameCameraManager;

namespace {

// Gives tests access to the attacks that animation clips of the player's arms start.
struct AttackAccess : GamePlayer {
    using GamePlayer::ProcessClientShootingKnife;
    using GamePlayer::ProcessShooting;
    using GamePlayer::QivOnModelKey;
    using GamePlayer::ShootLauncher;
    using GamePlayer::ThrowGrenade;
};
using Attack = void (GamePlayer::*)();
constexpr Attack kStrike = &AttackAccess::ProcessClientShootingKnife, kFire = &AttackAccess::ProcessShooting,
                 kThrow = &AttackAccess::ThrowGrenade, kLaunch = &AttackAccess::ShootLauncher;

struct Attacks : PlayerInputTest {
    void Run(Attack attack) { (LocalPlayer().*attack)(); }
};

TEST_F(Attacks, AnimationEventsAreIgnoredAfterDeath) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto arms = Create("arms")->Add<QivModelObject>();
    Equip("pistol");
    for (const auto& [name, event] : {std::pair("rocket", KeyType::DoneFire),
                                      {"frag", KeyType::ThrowGrenade},
                                      {"frag", KeyType::ThrowGrenadeEnd},
                                      {"rifle", KeyType::Reload}}) {
        const auto weapon = Equip(name);
        const int reserveAmmo = event == KeyType::Reload ? 30 : 0,
                  ammo = event == KeyType::ThrowGrenade ? 1 : 0;
        weapon->SetAmmo(reserveAmmo, ammo, kMagazine);
        for (const bool isDead : {true, false}) {
            LocalPlayer().SetDeadState(isDead);
            servers.requests.clear();
            (LocalPlayer().*(&AttackAccess::QivOnModelKey))(*arms, event);
            stage.RunFrames(1);
            EXPECT_EQ(servers.requests.empty(), isDead) << name;
        }
    }
}

TEST_F(Attacks, AKnifeIsChargedWhileTheButtonIsHeld) {
    StartMatch(ModeIndex_TeamDeath);
    QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::game, "game_server",
                                           "http://game_server");
    QivSignalR::GameHub::Connecting({}, {});
    QivData::GameData::SetWeaponInfo(
        R"([{"ID":110000214,"TargetSlot":3,"KnifeAttributeType_RightClick":"knifechargeattack"}])");
    WeaponButeManager::Initialize();
    Equip("boathook");
    const auto takeSentAnimations = [&] {  // the messages that let other players see the attack
        std::string animations;
        for (const auto& request : std::exchange(servers.requests, {}))
            if (request.method == "FUNC_UPDATE_SYNC_GV_ANIM_TYPE") animations += request.text;
        return animations;
    };
    const auto message = [](GamePlayer::GVSyncIndex animation) {
        return "{\"UKey\":\"\",\"animType\":" + std::to_string(animation) + "}";
    };
    const std::string chargeBegins = message(GamePlayer::GVSync_ChargeBegin),
                      chargeIsCancelled = message(GamePlayer::GVSync_ChargeCancel),
                      strike = message(GamePlayer::GVSync_KnifeBitShot);
    takeSentAnimations();
    TouchButton("zoom", Down), TouchButton("zoom", Up), UpdateInput(0.1);
    EXPECT_EQ(takeSentAnimations(), chargeBegins + chargeIsCancelled)
        << "after a press and a release in one frame the attack stays charged";
    TouchButton("zoom", Down), UpdateInput(0.1);
    SetArmsState(PV_ANIM_STATE::ChargeReady);
    TouchButton("zoom", Up), UpdateInput(0.1);
    EXPECT_EQ(takeSentAnimations(), chargeBegins + strike);
    SetArmsState(PV_ANIM_STATE::Idle);
    TouchButton("zoom", Down), UpdateInput(0.1);
    LocalPlayer().SetDeadState(true);
    TouchButton("zoom", Up), UpdateInput(0.1);
    EXPECT_EQ(takeSentAnimations(), chargeBegins) << "a dead player attacks";
}

TEST_F(Attacks, AQueuedThrowEndsWithTheMatch) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("frag");
    SetArmsState(PV_ANIM_STATE::Select);
    TouchButton("fire", Down), UpdateInput(0.04), TouchButton("fire", Up), UpdateInput(0.04);
    mode->ExitWorld();
    stage.TakeLog();
    stage.Advance(1);
    EXPECT_EQ(stage.TakeLog(), "");
}

// The player may change his weapon before the throw animation has ended.
TEST_F(Attacks, AThrownGrenadeCannotBeSelectedAgain) {
    StartMatch(ModeIndex_TeamDeath);
    Equip("rifle");
    const auto throwGrenade = [&](int grenadesInReserve) {
        const auto grenade = Equip("frag");
        grenade->SetAmmo(grenadesInReserve, 1, 1);
        Run(kThrow);
        LocalPlayer().ChangeWeaponSlot(eEquipSlot::WEAPONSLOT_MAIN_1);
        return grenade;
    };
    EXPECT_TRUE(throwGrenade(1)->IsExistAmmo()) << "the next grenade isn't loaded";
    EXPECT_FALSE(throwGrenade(0)->enable) << "the grenade can be selected after it was thrown";
}

// Rockets and grenades must not pass a wall that the muzzle or the player himself is inside of.
TEST_F(Attacks, ProjectilesStartInFrontOfWalls) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    AddBox("WorldModel", {0, 1, 0}, {3, 0.1f, 3});
    PlacePlayer({0, 0, 0.5f});  // below the box
    Equip("rocket");
    Run(kLaunch);
    Equip("frag");
    Run(kThrow);
    const std::string eyes = engine::ToJson(QivServerCommon::BaseProtocol::float3(Cameras::ViewPosition()));
    for (const std::string& start :
         {"\"SP\":" + eyes, "\"shotPos\":" + eyes})  // the fields of rocket and grenade
        EXPECT_TRUE(std::ranges::any_of(
            servers.requests,
            [&](const auto& request) { return request.text.find(start) != std::string::npos; }))
            << "no projectile starts at " << start;
}

// The servers use the position to check whom the player can have hit.
TEST_F(Attacks, ThePositionIsSentBeforeEachAttack) {
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    const auto enemy = AddBox("HitBox_BL", Cameras::ViewPosition() + glm::vec3(0, 0, 2), {20, 1, 1});
    enemy->Add<HitBox>();
    const std::tuple<const char*, Attack, const char*> attacks[] = {
        {"rifle", kFire, "FUNC_UPDATE_FIRE"},
        {"knife", kStrike, "FUNC_UPDATE_KNIFE_ATTACK"},
        {"frag", kThrow, "FUNC_UPDATE_THROW_GRENADE"},
        {"rocket", kLaunch, "FUNC_UPDATE_FIRE_LAUNCHER"}};
    for (int x = 1; const auto& [weapon, attack, method] : attacks) {
        Equip(weapon);
        PlacePlayer({x, 0, 0});
        Run(attack);
        const auto attackMessage =
            std::ranges::find(servers.requests, method, &MockHubServer::Request::method);
        ASSERT_TRUE(attackMessage != servers.requests.begin() && attackMessage != servers.requests.end())
            << weapon;
        const std::string& previousMessage = std::prev(attackMessage)->text;
        EXPECT_NE(previousMessage.find(Format(R"("vPos":{"x":{0},)", x)), std::string::npos)
            << weapon << ": " << previousMessage;
        ++x;
    }
}

// Rockets fly through team mates, so those don't count. Monsters have nothing but hit boxes.
TEST_F(Attacks, RocketsAimAtTheFirstObstacle) {
    constexpr float kFarAway = 100;
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("rocket");
    for (const auto& [layer, isIgnored] : {std::pair("GVModel", true), {"HitBox_BL", false}}) {
        const auto body = AddBox(layer, Cameras::ViewPosition() + glm::vec3(0, 0, 2), {1, 1, 1});
        Run(kLaunch);
        const auto message =
            FromJson<QivServerCommon::GameProtocol::UPDATE_FIRE_LAUNCHER>(servers.requests.back().text);
        const glm::vec3 target(message.DP);
        EXPECT_EQ(glm::distance(target, body->WorldPose().position) > kFarAway, isIgnored) << layer;
        DestroyNow(body);
    }
}

TEST_F(Attacks, AKnifeBreaksABoxForAllPlayers) {
    constexpr int kStrikes = 2;  // the last one breaks the box
    ConnectToGameServer();
    StartMatch(ModeIndex_TeamDeath);
    Equip("knife");
    const auto box = AddBox(
        "WorldModel", Cameras::ViewPosition() + Cameras::ViewRotation() * glm::vec3(0, 0, 4), {3, 3, 3});
    box->Add<QivBreakableObject>()->isBreakable = true;
    stage.Advance(0.1);
    for (int strike = 0; strike < kStrikes; ++strike) {
        EXPECT_TRUE(box->IsActive());
        Run(kStrike);
        stage.Advance(0.1);
    }
    EXPECT_FALSE(box->IsActive());
    EXPECT_EQ(CountRequests("UPDATE_KNIFE_ATTACK"), kStrikes);
}

}  // namespace
