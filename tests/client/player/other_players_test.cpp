// The other players: how their character models follow the messages of the server, and what they show.
#include "client/core/define.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/match/camera/game_camera_manager.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"
#include "client/player/remote/gv_player_viewer.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "client/world/map/trigger_volume.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/assets/bundle.h"
#include "engine/audio/audio_source.h"
#include "engine/audio/sound.h"
#include "engine/physics/collider.h"
#include "tests/test_app.h"

using namespace engine;
using QivData::GameData;

namespace {

constexpr int kRanger = 14, kRifle = 5, kKnife = 6;            // item ids
constexpr int kBodyLayer = 0, kUpperBodyLayer = 1;             // layers of the animator
constexpr glm::vec3 kAttacker{0, 0, 5}, kSpawnPoint{0, 3, 0};  // the attacker stands in front of the player
constexpr float kRunSpeed = 7, kUpdateInterval = 0.1f;         // units per second, seconds

// Another player on a floor. His model is created by Appear().
struct OtherPlayers : testing::Test {
    struct TestedPlayer : Game3rdPlayer {
        using Game3rdPlayer::Game3rdPlayer;
        GvPlayerViewer& Viewer() { return *gv_Viewer; }
        Animator& CharacterAnimator() { return *gv_Viewer->gv_CharacterModel->GetAnimator(); }
        bool IsWeaponVisible() { return Viewer().gv_WeaponModel()->Renderers().at(0)->IsEnabled(); }
    };

    TestApp stage;
    std::shared_ptr<Bundle> bundle = std::make_shared<Bundle>("models");
    std::string resourceRows;  // JSON of the table that says which bundle an asset is in
    GameMode mode;
    TestedPlayer other{mode};

    OtherPlayers() {
        const char* layers[] = {"GVModel", "HitBox_BL", "HitBox_GR", "WorldModel", "Character_Collider"};
        for (std::size_t i = 0; i < std::size(layers); ++i) stage.world.layers[8 + i] = layers[i];
        GameData::SetItemInfoTable(
            R"([{"ID":14,"LinkID":130000014},{"ID":5,"LinkID":110000005},{"ID":6,"LinkID":110000006}])");
        GameData::SetCharacterInfoTable(R"([{"ID":130000014,"GVModel":"figure","Gender":"man"}])");
        GameData::SetWeaponInfo(
            R"([{"ID":110000005,"Class":3,"GVManAnimController":"clips","GVWomanAnimController":"clips","GVWeaponModel":"rifle","GvModelSacle":1,"sound_Reload":"reload"},
                {"ID":110000006,"Class":7,"GVManAnimController":"clips","GVWomanAnimController":"clips","GVWeaponModel":"knife","GvModelSacle":1}])");
        WeaponButeManager::Initialize();
        const auto stateMachine = StateMachine::Read(
            R"({"parameters":[{"name":"Move_X","type":"Float"},{"name":"Move_Z","type":"Float"},{"name":"sit","type":"Bool"},{"name":"walk","type":"Bool"}],
                "layers":[{"name":"Body","states":[{"name":"Stand Move BlendTree","clip":"stand"},{"name":"up_ladder","clip":"stand"},{"name":"GV_Death.Death_stand_Head_Front","clip":"stand"},
                                                   {"name":"GV_Death.Death_Crouch_Head_Front","clip":"stand"},{"name":"GV_Death.Death_Stand_Body_Front","clip":"stand"},
                                                   {"name":"GV_Death.Death_Stand_Body_Back","clip":"stand"},{"name":"GV_Death.Death_Stand_Under_Front","clip":"stand"}]},
                          {"name":"Upper","states":[{"name":"idle","clip":"stand"},{"name":"swap","clip":"stand"},
                              {"name":"GV_Hit.Hit_Body_Front","clip":"stand"},{"name":"GV_Hit.Hit_Body_Back","clip":"stand"},
                              {"name":"GV_Hit.Hit_Body_Left","clip":"stand"},{"name":"GV_Hit.Hit_Body_Right","clip":"stand"}]}],
                "clips":[{"name":"stand"}]})");
        AddAsset("gv_man_basecontroller", stateMachine);
        AddAsset("gv_woman_basecontroller", stateMachine);
        AddAsset("clips", R"({"AnimationContainer": {}})");
        for (const char* weapon : {"rifle", "knife"})
            AddAsset(weapon, R"({"children": [{"name": "weapon_root", "MeshRenderer": {}}]})");
        AddAsset(
            "figure",
            R"({"QivGVModelObject": {"_RightWeaponPoint": "right"}, "Animator": {}, "children": [{"name": "right"}]})");
        GameData::SetDataInfoTable(resourceRows + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        Define::QivGVModelFactory().Init();

        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        const auto floorCollider = floor->Add<BoxCollider>();
        floorCollider->size = {100, 1, 100};
        floorCollider->centre = {0, -0.5f, 0};
        stage.Advance(1);
        other.Init("key", 3, 1, kRanger, "Nick", nullptr);
        other.CreateGvViewer();
    }
    void AddAsset(const std::string& name, std::shared_ptr<Asset> asset) {
        bundle->Add(name, std::move(asset));
        resourceRows +=
            (resourceRows.empty() ? "[" : ",") + (R"({"Name":")" + name + R"(","QivABData":"models"})");
    }
    void AddAsset(const std::string& name, const std::string& layout) {
        AddAsset(name, Template::Read(name, [&](const std::string&) { return layout; }));
    }
    void LoadBundle() {
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        Define::QivGVModelFactory().DownloadBaseController();
        for (const int weapon : {kRifle, kKnife})
            Define::QivGVModelFactory().DownloadWeaponAssets(weapon, {});
    }
    // Creates the player's model, with a rifle in its hands, and spawns it at the origin.
    void Appear() {
        LoadBundle();
        Define::QivGVModelFactory().DownloadCharacterAsset(kRanger);
        other.CreateModel(false);
        other.ChangeWeapon(kRifle);
        other.OnRespawn(kSpawnPoint, {1, 0, 0, 0});
    }
    void Advance(double seconds) {
        for (; seconds > 0.001; seconds -= 0.02) stage.RunFrames(1), other.Update(0.02f);
    }
    static void AddLadder() {  // at the origin
        const auto ladder = Create("ladder");
        ladder->SetPosition({0, 4, 0});
        const auto zone = ladder->Add<BoxCollider>();
        zone->size = {2, 8, 2}, zone->isTrigger = true;
        ladder->Add<LadderTrigger>();
    }
    // How many sounds have been played so far.
    static long CountSounds() {
        return std::ranges::count_if(World::current->FindAll<AudioSource>(),
                                     [](const auto& source) { return bool(source->clip); });
    }
    static void AddBuiltInSound(const std::string& name) {  // takes a second to play
        const std::vector<std::int16_t> samples(44100);
        const_cast<Bundle&>(Bundle::BuiltIn()).Add(name, std::make_shared<Sound>(name, 44100, 1, samples));
    }
};

// ---- moving ----

TEST_F(OtherPlayers, FollowTheUpdatesOfTheServer) {
    Appear();
    EXPECT_NEAR(other.GetPos().y, 0, 1e-3) << "the player doesn't stand on the ground";
    Advance(0.1);
    other.SetGoalPos({5, 0, 0}, {kRunSpeed, 0, 0});
    Advance(0.2);
    EXPECT_NEAR(other.GetPos().x, 0, 1e-3) << "an update from before the respawn has moved the player";

    other.SetGoalPos({1, 0, 0}, {kRunSpeed, 0, 0});
    Advance(0.02);
    EXPECT_NEAR(other.GetPos().x, 0.06f, 1e-3);
    Advance(0.02);
    EXPECT_NEAR(other.GetPos().x, 0.06f + 0.102f, 1e-3);
    Advance(0.3);
    EXPECT_LE(other.GetPos().x, 1);

    other.OnDie(kAttacker, kRifle, 0);
    other.SetGoalPos({9, 0, 0}, {kRunSpeed, 0, 0});
    other.SetLookRot(FromEuler({0, 90, 0}), false);
    Advance(0.3);
    EXPECT_LE(other.GetPos().x, 1) << "a dead player moves";
    EXPECT_NEAR(AngleBetween(other.Gv_Rotation(), {1, 0, 0, 0}), 0, 0.1f) << "a dead player turns";
}

// After a reconnect, all updates that were delayed arrive at once.
TEST_F(OtherPlayers, ReachTheLastOfSeveralSimultaneousUpdates) {
    Appear();
    other.SetGoalPos({3, 0, 0}, {kRunSpeed, 0, 0});
    other.SetGoalPos({5, 0, 0}, {0, 0, 0});
    Advance(1);
    EXPECT_NEAR(other.GetPos().x, 5, 1e-3);
}

TEST_F(OtherPlayers, MoveSmoothlyWhenUpdatesAreDelayed) {
    constexpr float kFrameTime = 0.02f;
    constexpr double kDelays[] = {0, 0.08, 0.03, 0.1, 0.01, 0.06};  // seconds, of one update after the other
    Appear();
    Advance(0.3);
    const double startTime = stage.world.clock.realTime;
    double lastTime = 0;
    for (int frame = 0, update = 0; frame < 400; ++frame) {
        const double time = stage.world.clock.realTime - startTime;
        while (0.1 * update + kDelays[update % 6] <= time) {
            other.SetGoalPos({kRunSpeed * 0.1 * update, 0, 0}, {kRunSpeed, 0, 0});
            ++update;
        }
        const float previousX = other.GetPos().x;
        Advance(kFrameTime);
        const float speed = (other.GetPos().x - previousX) / kFrameTime;
        if (time > 1)
            EXPECT_TRUE(speed > 0.3f * kRunSpeed && speed < 2 * kRunSpeed) << speed << " after " << time;
        lastTime = time;
    }
    Advance(1);
    EXPECT_NEAR(other.GetPos().x, kRunSpeed * lastTime, 0.2f * kRunSpeed);
    EXPECT_EQ(other.CharacterAnimator().GetFloat("Move_X"), 0) << "the player runs on the spot";
}

TEST_F(OtherPlayers, CatchUpAfterAConnectionStall) {
    constexpr int kStallStart = 11, kStallEnd = 14, kUpdateCount = 22;  // the updates in between get lost
    Appear();
    Advance(0.3);
    const double startTime = stage.world.clock.realTime;
    float delayBeforeStall = 0;  // how far the model is behind the player, in units
    for (int update = 0; update < kUpdateCount; ++update) {
        const bool isLost = update >= kStallStart && update < kStallEnd;
        if (!isLost) other.SetGoalPos({kRunSpeed * kUpdateInterval * update, 0, 0}, {kRunSpeed, 0, 0});
        Advance(0.1);
        const float delay =
            kRunSpeed * static_cast<float>(stage.world.clock.realTime - startTime) - other.GetPos().x;
        if (update == kStallStart - 1) delayBeforeStall = delay;
        if (update > 18) EXPECT_NEAR(delay, delayBeforeStall, 0.2f) << update;
    }
}

// The player runs along the x axis all the time, and turns meanwhile.
TEST_F(OtherPlayers, LegsRunInTheDirectionOfMovement) {
    Appear();
    Advance(0.3);
    const auto legMovement = [&] {
        const Animator& animator = other.CharacterAnimator();
        return glm::vec2(animator.GetFloat("Move_X"), animator.GetFloat("Move_Z"));
    };
    float maxChange = 0;  // largest change of the leg movement in one frame
    const auto run = [&](float speed, float lookAngle) {
        for (int update = 0; update < 10; ++update) {
            other.SetGoalPos(other.GetPos() + glm::vec3(speed / 10, 0, 0), {speed, 0, 0});
            other.SetLookRot(FromEuler({0, lookAngle, 0}), false);
            for (int frame = 0; frame < 5; ++frame) {
                const glm::vec2 previousMovement = legMovement();
                Advance(0.02);
                maxChange = std::max(maxChange, glm::distance(previousMovement, legMovement()));
            }
        }
        return legMovement();
    };
    const std::tuple<float, float, glm::vec2> cases[] = {
        {7, 0, {1, 0}}, {7, 90, {0, 1}}, {1.5f, 90, {0, 0.5f}}, {7, 180, {-1, 0}}, {-7, 180, {1, 0}}};
    for (const auto& [speed, lookAngle, expectedMovement] : cases)
        EXPECT_LT(glm::distance(run(speed, lookAngle), expectedMovement), 0.06f) << speed << " " << lookAngle;
    EXPECT_LT(maxChange, 0.3f) << "the legs change their direction suddenly";
}

TEST_F(OtherPlayers, ArriveAlsoAtLowFrameRates) {
    Appear();
    Advance(0.3);
    other.SetGoalPos({20, 0, 0}, {0, 0, 0});
    stage.Advance(0.5);
    other.Update(0.3f);
    EXPECT_NEAR(other.GetPos().x, 20, 1e-3) << "monsters would search for the player at another position";
}

TEST_F(OtherPlayers, PutTheirGunAwayOnALadder) {
    Appear();
    Advance(0.3);
    AddLadder();
    EXPECT_TRUE(other.IsWeaponVisible());
    other.SetGoalPos({0, 1, 0}, {0, 6, 0}), Advance(0.1);
    EXPECT_FALSE(other.IsWeaponVisible());
    other.SetGoalPos({0, 2, 0}, {0, 0, 0}), Advance(0.3);
    EXPECT_FALSE(other.IsWeaponVisible()) << "the player rests on the ladder with a gun in his hands";
    other.SetLookRot(FromEuler({0, 80, 0}), false), Advance(0.4);
    EXPECT_LT((other.Gv_Rotation() * glm::vec3(0, 0, 1)).z, -0.99f)
        << "the body turns away from the ladder when the player looks around";
    other.SetGoalPos({0, 1.5f, 0}, {0, -9, 0}), Advance(0.1);
    EXPECT_TRUE(other.IsWeaponVisible()) << "the gun is missing after the player has let go of the ladder";
    other.SetGoalPos({0, 2, 0}, {0, 6, 0}), Advance(0.1);
    EXPECT_FALSE(other.IsWeaponVisible());
    other.SetGoalPos({3, 2, 0}, {6, 0, 0}), Advance(0.3);
    EXPECT_TRUE(other.IsWeaponVisible()) << "the gun is missing after the player has left the ladder";
    other.SetGoalPos({0, 1, 0}, {7, -5, 0}), Advance(0.2);
    EXPECT_TRUE(other.IsWeaponVisible()) << "a player who runs down past a ladder counts as climbing";
}

// ---- being hit and dying ----

TEST_F(OtherPlayers, FlinchInTheDirectionOfTheHit) {
    Appear();
    Advance(0.6);
    const std::tuple<float, const char*> cases[] = {{0, "Front"},   {44, "Front"}, {46, "Right"},
                                                    {134, "Right"}, {180, "Back"}, {270, "Left"},
                                                    {316, "Front"}};
    for (const auto& [degrees, side] : cases) {
        const std::string animation = "GV_Hit.Hit_Body_" + std::string(side);
        const glm::vec3 attacker{10 * std::sin(glm::radians(degrees)), 4,
                                 10 * std::cos(glm::radians(degrees))};
        other.OnHit(attacker, 1);
        Advance(0.04);
        EXPECT_TRUE(other.CharacterAnimator().CurrentState(kUpperBodyLayer).Is(animation)) << degrees;
        other.OnHit(-attacker, 1);
        Advance(0.04);
        EXPECT_TRUE(other.CharacterAnimator().CurrentState(kUpperBodyLayer).Is(animation))
            << "a second hit interrupts the animation of the first one";
        Advance(0.6);
    }
    other.SetPoseState(CharPoseState::Pose_Sit);
    EXPECT_TRUE(other.CharacterAnimator().GetBool("sit"));
    other.OnDie(kAttacker, kRifle, 0);
    Advance(0.04);
    stage.RunFrames(2);
    EXPECT_TRUE(other.CharacterAnimator().CurrentState(kBodyLayer).Is("GV_Death.Death_Crouch_Head_Front"));
}

TEST_F(OtherPlayers, FallToTheGroundWhenTheyDieInTheAir) {
    Appear();
    Advance(0.3);
    other.SetGoalPos({0, 3, 0}, {0, 7, 0}), Advance(0.1);
    EXPECT_GT(other.GetPos().y, 1);
    other.OnDie(kAttacker, kRifle, 0);
    other.SetGoalPos({0, 4, 0}, {0, 7, 0});  // a late message
    Advance(1);
    EXPECT_NEAR(other.GetPos().y, 0, 1e-3);
}

TEST_F(OtherPlayers, DeadBodiesFallWhereThereIsRoom) {
    Appear();
    const auto addCrate = [&] {
        const auto crate = Create("crate");
        crate->layer = stage.world.layers.IndexOf("WorldModel");
        crate->Add<BoxCollider>()->size = {2, 2, 2};
        return crate;
    };
    const auto crateBehind = addCrate(), crateAhead = addCrate();
    const std::tuple<bool, bool, CharPoseState, const char*> cases[] = {
        {false, false, CharPoseState::Pose_Stand, "Stand_Body_Front"},
        {false, true, CharPoseState::Pose_Stand, "Stand_Body_Front"},
        {true, false, CharPoseState::Pose_Stand, "Stand_Body_Back"},
        {true, true, CharPoseState::Pose_Stand, "Stand_Under_Front"},
        {true, false, CharPoseState::Pose_Sit, "Crouch_Head_Front"},
        {false, true, CharPoseState::Pose_Sit, "Stand_Under_Front"}};
    for (const float distance : {3.0f, 1.3f})  // at the second distance the player touches the crates
        for (const auto& [isBlockedBehind, isBlockedAhead, pose, animation] : cases) {
            crateBehind->SetPosition({0, 1, -distance}), crateAhead->SetPosition({0, 1, distance});
            crateBehind->SetActive(isBlockedBehind), crateAhead->SetActive(isBlockedAhead);
            other.OnRespawn(kSpawnPoint, {1, 0, 0, 0});
            other.SetPoseState(pose);
            other.OnDie(kAttacker, kRifle, static_cast<int>(eHitBoxType::Body));
            Advance(0.04);
            EXPECT_TRUE(other.CharacterAnimator()
                            .CurrentState(kBodyLayer)
                            .Is(std::string("GV_Death.Death_") + animation))
                << distance << " " << animation;
        }
}

TEST_F(OtherPlayers, StandAfterARespawn) {
    Appear();
    other.SetPoseState(CharPoseState::Pose_Sit);
    other.OnDie(kAttacker, kRifle, 0);
    // The player stood up in the moment of his death. His client sends that only once.
    other.SetPoseState(CharPoseState::Pose_Stand);
    other.OnRespawn(kSpawnPoint, {1, 0, 0, 0});
    EXPECT_EQ(other.PoseState, CharPoseState::Pose_Stand);
    EXPECT_FALSE(other.CharacterAnimator().GetBool("sit"));
}

TEST_F(OtherPlayers, AreTransparentInFrontOfTheCameraUntilTheyDie) {
    Appear();
    mode.Create3rdPlayer("me", 0)->team = other.team;
    GameCameraManager::Instance().currentPlayer = 0;
    auto& materials = other.Viewer().gv_WeaponModel()->Owner().FindInDescendants<Renderer>()->materials;
    materials = {std::make_shared<Material>()};
    Advance(0.02);
    EXPECT_LT(materials[0]->colour.a, 1);
    other.OnDie(kAttacker, kRifle, 0);
    Advance(0.02);
    EXPECT_EQ(materials[0]->colour.a, 1) << "the dead body is transparent";
}

// A spectator looks through the player's eyes until he dies, and sees his body after that.
TEST_F(OtherPlayers, DeadBodiesHoldNoWeapon) {
    Appear();
    mode.OnVisibleGVModel(&other, false);
    mode.OnVisibleGVModel(&other, true);
    EXPECT_TRUE(other.IsWeaponVisible());
    mode.OnVisibleGVModel(&other, false);
    other.OnDie(kAttacker, kRifle, 0);
    mode.OnVisibleGVModel(&other, true);
    EXPECT_FALSE(other.IsWeaponVisible());
}

// ---- sounds ----

TEST_F(OtherPlayers, UnknownVoicesAreIgnored) {
    Appear();
    stage.Advance(10);
    for (const int voice : {-1, 6, 2'000'000'000}) other.PlayVoice(static_cast<PlayerVoiceType>(voice));
}

TEST_F(OtherPlayers, TheSoundOfReloadingEndsWithAWeaponChangeOrDeath) {
    GameData::SetSoundTableInfo(
        R"([{"CodeSoundName":"reload","SoundName":"reload","BundleName":"models","volume":1}])");
    const std::vector<std::int16_t> twoSeconds(2 * 44100);
    AddAsset("reload", std::make_shared<Sound>("reload", 44100, 1, twoSeconds));
    GameData::SetDataInfoTable(resourceRows + "]");
    Appear();
    SoundMgr& sounds = Define::SoundMgr();
    sounds.Initialize();
    sounds.Download("reload", false);
    const auto isAnySoundPlaying = [] {
        const auto sources = World::current->PersistentRoot()
                                 .Child("AudioSources")
                                 ->FindAllInDescendants<AudioSource>(ObjectFilter::Active);
        return std::ranges::any_of(sources, [](const auto& source) { return source->IsPlaying(); });
    };
    const auto startReload = [&] {
        const auto model = other.Viewer().gv_CharacterModel;
        model->_onAnimationSoundEvent(*model, eAnimationSoundEvent::Reload0);
        Advance(1);
        EXPECT_TRUE(isAnySoundPlaying());
    };
    startReload();
    other.ChangeWeapon(kKnife);
    Advance(0.1);
    EXPECT_FALSE(isAnySoundPlaying()) << "the sound goes on after a weapon change";

    other.ChangeWeapon(kRifle);
    startReload();
    other.OnDie(kAttacker, kRifle, 0);
    Advance(0.1);
    EXPECT_FALSE(isAnySoundPlaying()) << "the sound goes on after the player's death";
}

// The local player's own steps on a ladder are silent in the same poses.
TEST_F(OtherPlayers, StepsOnALadderAreSilentWhileDuckingOrAiming) {
    Appear();
    Advance(0.3);
    AddLadder();
    for (const char* variant : {"left01", "left02", "left03"})
        AddBuiltInSound(std::string("sound_footstep_metal_run_") + variant);
    QivModelObject& model = *other.Viewer().gv_CharacterModel;
    using enum CharPoseState;
    int expectedSounds = 0;
    for (const auto& [pose, newSounds] : {std::pair(Pose_Sit, 0), {Pose_Walk, 0}, {Pose_Stand, 1}}) {
        other.SetPoseState(pose);
        other.SetGoalPos(other.GetPos() + glm::vec3(0, 0.6f, 0), {0, 6, 0}), Advance(0.1);
        model._OnModelKeyFunc(model, KeyType::GV_FootL);
        expectedSounds += newSounds;
        EXPECT_EQ(CountSounds(), expectedSounds) << "pose " << static_cast<int>(pose);
    }
    EXPECT_EQ(other.CharacterAnimator().speed, 1);
    Advance(1);
    EXPECT_EQ(other.CharacterAnimator().speed, 0)
        << "the player climbs on the spot after his connection has broken";
}

TEST_F(OtherPlayers, ShotsAreSilentInTheFirstPersonView) {
    using State = GameCameraManager::CameraState;
    Appear();
    AddBuiltInSound("bang");
    const_cast<WEAPONINFO&>(*other.curWeaponInfo)._GVGunSoundName[0] = "bang";
    GameCameraManager::Instance().currentPlayer = other.playerIndex;
    QivModelObject& model = *other.Viewer().gv_CharacterModel;
    for (const auto& [view, expectedSounds] : {std::pair(State::ObservePV, 0), {State::ObserveGV, 1}}) {
        GameCameraManager::Instance().currentState = view;
        model._OnModelKeyFunc(model, KeyType::GunFireSound);
        EXPECT_EQ(CountSounds(), expectedSounds) << "the shot is heard twice, or not at all";
    }
}

// ---- loading the model ----

TEST_F(OtherPlayers, CallsBeforeTheModelIsLoadedTakeEffectLater) {
    Define::QivGVModelFactory().DownloadBaseController();
    EXPECT_FALSE(other.Viewer().CreateModel(kRanger, 1, 3, {}, {}));
    other.ChangeWeapon(kKnife);
    other.ChangeWeapon(kRifle);
    other.SetGVWeaponRender(true);
    other.SetHitBoxActiveCollider(false);
    EXPECT_FALSE(other.Viewer().gv_CharacterModel);
    LoadBundle();
    stage.Advance(0.5);
    stage.TakeLog();  // drops complaints about the bundle, which wasn't downloaded
    const auto model = other.Viewer().gv_CharacterModel;
    ASSERT_TRUE(model);
    ASSERT_TRUE(other.Viewer().gv_WeaponModel());
    EXPECT_EQ(model->_weaponName, "rifle") << "the model holds a weapon that was replaced";
    EXPECT_FALSE(model->Owner().Get<BoxCollider>()->IsEnabled());

    other.ExitWorld();
    EXPECT_FALSE(model->Owner().IsActive()) << "the model isn't back in its pool";
    EXPECT_FALSE(model->weaponObj);
}

}  // namespace
