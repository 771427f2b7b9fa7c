// The other players: where their figures go, and what they show.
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

constexpr int kRanger = 14, kRifle = 5, kKnife = 6;

struct OtherPlayers : testing::Test {
    struct Seen : Game3rdPlayer {
        using Game3rdPlayer::Game3rdPlayer;
        GvPlayerViewer& Viewer() { return *gv_Viewer; }
        Animator& Body() { return *gv_Viewer->gv_CharacterModel->GetAnimator(); }
    };

    TestApp stage;
    std::shared_ptr<Bundle> bundle = std::make_shared<Bundle>("models");
    std::string map;
    GameMode mode;
    Seen other{mode};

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
        const auto machine = StateMachine::Read(
            R"({"parameters":[{"name":"Move_X","type":"Float"},{"name":"Move_Z","type":"Float"},{"name":"sit","type":"Bool"},{"name":"walk","type":"Bool"}],
                "layers":[{"name":"Body","states":[{"name":"Stand Move BlendTree","clip":"stand"},{"name":"up_ladder","clip":"stand"},{"name":"GV_Death.Death_stand_Head_Front","clip":"stand"},
                                                   {"name":"GV_Death.Death_Crouch_Head_Front","clip":"stand"},{"name":"GV_Death.Death_Stand_Body_Front","clip":"stand"},
                                                   {"name":"GV_Death.Death_Stand_Body_Back","clip":"stand"},{"name":"GV_Death.Death_Stand_Under_Front","clip":"stand"}]},
                          {"name":"Upper","states":[{"name":"idle","clip":"stand"},{"name":"swap","clip":"stand"},
                              {"name":"GV_Hit.Hit_Body_Front","clip":"stand"},{"name":"GV_Hit.Hit_Body_Back","clip":"stand"},
                              {"name":"GV_Hit.Hit_Body_Left","clip":"stand"},{"name":"GV_Hit.Hit_Body_Right","clip":"stand"}]}],
                "clips":[{"name":"stand"}]})");
        AddAsset("gv_man_basecontroller", machine);
        AddAsset("gv_woman_basecontroller", machine);
        AddAsset("clips", R"({"AnimationContainer": {}})");
        for (const char* weapon : {"rifle", "knife"})
            AddAsset(weapon, R"({"children": [{"name": "weapon_root", "MeshRenderer": {}}]})");
        AddAsset(
            "figure",
            R"({"QivGVModelObject": {"_RightWeaponPoint": "right"}, "Animator": {}, "children": [{"name": "right"}]})");
        GameData::SetDataInfoTable(map + "]");
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        Define::QivGVModelFactory().Init();

        const auto floor = Create("floor");
        floor->layer = stage.world.layers.IndexOf("WorldModel");
        const auto slab = floor->Add<BoxCollider>();
        slab->size = {100, 1, 100};
        slab->centre = {0, -0.5f, 0};
        stage.Advance(1);
        other.Init("key", 3, 1, kRanger, "Nick", nullptr);
        other.CreateGvViewer();
    }
    void AddAsset(const std::string& name, std::shared_ptr<Asset> asset) {
        bundle->Add(name, std::move(asset));
        map += (map.empty() ? "[" : ",") + (R"({"Name":")" + name + R"(","QivABData":"models"})");
    }
    void AddAsset(const std::string& name, const std::string& layout) {
        AddAsset(name, Template::Read(name, [&](const std::string&) { return layout; }));
    }
    void Arrive() {  // what has to be fetched
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("models", 1, bundle);
        Define::QivGVModelFactory().DownloadBaseController();
        for (const int weapon : {kRifle, kKnife})
            Define::QivGVModelFactory().DownloadWeaponAssets(weapon, {});
    }
    void Appear() {
        Arrive();
        Define::QivGVModelFactory().DownloadCharacterAsset(kRanger);
        other.CreateModel(false);
        other.ChangeWeapon(kRifle);
        other.OnRespawn({0, 3, 0}, {1, 0, 0, 0});
    }
    void Advance(double seconds) {
        for (; seconds > 0.001; seconds -= 0.02) stage.RunFrames(1), other.Update(0.02f);
    }
    static void RaiseLadder() {
        const auto ladder = Create("ladder");
        ladder->SetPosition({0, 4, 0});
        const auto zone = ladder->Add<BoxCollider>();
        zone->size = {2, 8, 2}, zone->isTrigger = true;
        ladder->Add<LadderTrigger>();
    }
};

TEST_F(OtherPlayers, FollowWhatTheServerTells) {
    Appear();
    EXPECT_NEAR(other.GetPos().y, 0, 1e-3) << "on the ground";
    Advance(0.1);
    other.SetGoalPos({5, 0, 0}, {7, 0, 0});
    Advance(0.2);
    EXPECT_NEAR(other.GetPos().x, 0, 1e-3) << "sent before the respawn";

    other.SetGoalPos({1, 0, 0}, {7, 0, 0});
    Advance(0.02);
    EXPECT_NEAR(other.GetPos().x, 0.06f, 1e-3);
    Advance(0.02);
    EXPECT_NEAR(other.GetPos().x, 0.06f + 0.102f, 1e-3);
    Advance(0.3);
    EXPECT_LE(other.GetPos().x, 1);

    other.OnDie({0, 0, 5}, kRifle, 0);
    other.SetGoalPos({9, 0, 0}, {7, 0, 0});
    other.SetLookRot(FromEuler({0, 90, 0}), false);
    Advance(0.3);
    EXPECT_LE(other.GetPos().x, 1) << "the dead stay";
    EXPECT_NEAR(AngleBetween(other.Gv_Rotation(), {1, 0, 0, 0}), 0, 0.1f) << "and lie still";
}

// A broken line brings all that he did meanwhile at once.
TEST_F(OtherPlayers, StandWhereTheyWentAtOnceAfterTheyCameBack) {
    Appear();
    other.SetGoalPos({3, 0, 0}, {7, 0, 0});
    other.SetGoalPos({5, 0, 0}, {0, 0, 0});
    Advance(1);
    EXPECT_NEAR(other.GetPos().x, 5, 1e-3);
}

// Somebody runs along, and each word of him comes so much later than the first one of all.
TEST_F(OtherPlayers, GlideOverABadLine) {
    constexpr float kSpeed = 7, kFrame = 0.02f;
    Appear();
    Advance(0.3);
    const double start = stage.world.clock.realTime;
    constexpr double kLate[] = {0, 0.08, 0.03, 0.1, 0.01, 0.06};
    double last = 0;
    for (int frame = 0, word = 0; frame < 400; ++frame) {
        const double now = stage.world.clock.realTime - start;
        while (0.1 * word + kLate[word % 6] <= now) {
            other.SetGoalPos({kSpeed * 0.1 * word, 0, 0}, {kSpeed, 0, 0});
            ++word;
        }
        const float before = other.GetPos().x;
        Advance(kFrame);
        const float speed = (other.GetPos().x - before) / kFrame;
        if (now > 1) EXPECT_TRUE(speed > 0.3f * kSpeed && speed < 2 * kSpeed) << speed << " after " << now;
        last = now;
    }
    Advance(1);
    EXPECT_NEAR(other.GetPos().x, kSpeed * last, 0.2f * kSpeed);
    EXPECT_EQ(other.Body().GetFloat("Move_X"), 0) << "nobody runs on the spot";
}

TEST_F(OtherPlayers, AreWhereTheyWereAgainSoonAfterALineHasHungOnce) {
    constexpr float kSpeed = 7;
    Appear();
    Advance(0.3);
    const double start = stage.world.clock.realTime;
    float before = 0;
    for (int word = 0; word < 22; ++word) {
        const bool hangs = word >= 11 && word < 14;
        if (!hangs) other.SetGoalPos({kSpeed * 0.1f * word, 0, 0}, {kSpeed, 0, 0});
        Advance(0.1);
        const float behind =
            kSpeed * static_cast<float>(stage.world.clock.realTime - start) - other.GetPos().x;
        if (word == 10) before = behind;
        if (word > 18) EXPECT_NEAR(behind, before, 0.2f) << word;
    }
}

// He runs to the east all the time, and turns meanwhile.
TEST_F(OtherPlayers, MoveTheirLegsWhereTheyGo) {
    Appear();
    Advance(0.3);
    Animator& body = other.Body();
    float most = 0;
    const auto run = [&](float speed, float look) {
        for (int word = 0; word < 10; ++word) {
            other.SetGoalPos(other.GetPos() + glm::vec3(speed / 10, 0, 0), {speed, 0, 0});
            other.SetLookRot(FromEuler({0, look, 0}), false);
            for (int frame = 0; frame < 5; ++frame) {
                const glm::vec2 last(body.GetFloat("Move_X"), body.GetFloat("Move_Z"));
                Advance(0.02);
                most =
                    std::max(most, glm::distance(last, {body.GetFloat("Move_X"), body.GetFloat("Move_Z")}));
            }
        }
        return glm::vec2(body.GetFloat("Move_X"), body.GetFloat("Move_Z"));
    };
    const std::tuple<float, float, glm::vec2> cases[] = {
        {7, 0, {1, 0}}, {7, 90, {0, 1}}, {1.5f, 90, {0, 0.5f}}, {7, 180, {-1, 0}}, {-7, 180, {1, 0}}};
    for (const auto& [speed, look, legs] : cases)
        EXPECT_LT(glm::distance(run(speed, look), legs), 0.06f) << speed << " " << look;
    EXPECT_LT(most, 0.3f) << "no foot leaps";
}

TEST_F(OtherPlayers, ArriveHoweverSlowTheFramesAre) {
    Appear();
    Advance(0.3);
    other.SetGoalPos({20, 0, 0}, {0, 0, 0});
    stage.Advance(0.5);
    other.Update(0.3f);
    EXPECT_NEAR(other.GetPos().x, 20, 1e-3) << "monsters would look for him elsewhere";
}

TEST_F(OtherPlayers, PutTheirGunAwayOnALadder) {
    Appear();
    Advance(0.3);
    RaiseLadder();
    const auto shows = [&] { return other.Viewer().gv_WeaponModel()->Renderers().at(0)->IsEnabled(); };
    EXPECT_TRUE(shows());
    other.SetGoalPos({0, 1, 0}, {0, 6, 0}), Advance(0.1);
    EXPECT_FALSE(shows());
    other.SetGoalPos({0, 2, 0}, {0, 0, 0}), Advance(0.3);
    EXPECT_FALSE(shows()) << "he rests on it";
    other.SetLookRot(FromEuler({0, 80, 0}), false), Advance(0.4);
    EXPECT_LT((other.Gv_Rotation() * glm::vec3(0, 0, 1)).z, -0.99f)
        << "he faces the rungs, wherever he looks";
    other.SetGoalPos({0, 1.5f, 0}, {0, -9, 0}), Advance(0.1);
    EXPECT_TRUE(shows()) << "he has let go";
    other.SetGoalPos({0, 2, 0}, {0, 6, 0}), Advance(0.1);
    EXPECT_FALSE(shows());
    other.SetGoalPos({3, 2, 0}, {6, 0, 0}), Advance(0.3);
    EXPECT_TRUE(shows()) << "he has got off";
    other.SetGoalPos({0, 1, 0}, {7, -5, 0}), Advance(0.2);
    EXPECT_TRUE(shows()) << "he runs down past it";
}

TEST_F(OtherPlayers, HaveNoVoiceForNumbersThatMeanNone) {
    Appear();
    stage.Advance(10);
    for (const int wild : {-1, 6, 2'000'000'000}) other.PlayVoice(static_cast<PlayerVoiceType>(wild));
}

TEST_F(OtherPlayers, FlinchFromWhereTheyAreHit) {
    Appear();
    Advance(0.6);
    const std::tuple<float, const char*> cases[] = {{0, "Front"},   {44, "Front"}, {46, "Right"},
                                                    {134, "Right"}, {180, "Back"}, {270, "Left"},
                                                    {316, "Front"}};
    for (const auto& [degrees, side] : cases) {
        const glm::vec3 from{10 * std::sin(glm::radians(degrees)), 4, 10 * std::cos(glm::radians(degrees))};
        other.OnHit(from, 1);
        Advance(0.04);
        EXPECT_TRUE(other.Body().CurrentState(1).Is("GV_Hit.Hit_Body_" + std::string(side))) << degrees;
        other.OnHit(-from, 1);
        Advance(0.04);
        EXPECT_TRUE(other.Body().CurrentState(1).Is("GV_Hit.Hit_Body_" + std::string(side)))
            << "too soon for another one";
        Advance(0.6);
    }
    other.SetPoseState(CharPoseState::Pose_Sit);
    EXPECT_TRUE(other.Body().GetBool("sit"));
    other.OnDie({0, 0, 5}, kRifle, 0);
    Advance(0.04);
    stage.RunFrames(2);
    EXPECT_TRUE(other.Body().CurrentState(0).Is("GV_Death.Death_Crouch_Head_Front"));
}

TEST_F(OtherPlayers, ComeDownWhenTheyDieInTheAir) {
    Appear();
    Advance(0.3);
    other.SetGoalPos({0, 3, 0}, {0, 7, 0}), Advance(0.1);
    EXPECT_GT(other.GetPos().y, 1);
    other.OnDie({0, 0, 5}, kRifle, 0);
    other.SetGoalPos({0, 4, 0}, {0, 7, 0});  // it was on its way
    Advance(1);
    EXPECT_NEAR(other.GetPos().y, 0, 1e-3);
}

TEST_F(OtherPlayers, FallWhereThereIsRoom) {
    Appear();
    const auto crate = [&] {
        const auto object = Create("crate");
        object->layer = stage.world.layers.IndexOf("WorldModel");
        object->Add<BoxCollider>()->size = {2, 2, 2};
        return object;
    };
    const auto behind = crate(), ahead = crate();
    const std::tuple<bool, bool, CharPoseState, const char*> cases[] = {
        {false, false, CharPoseState::Pose_Stand, "Stand_Body_Front"},
        {false, true, CharPoseState::Pose_Stand, "Stand_Body_Front"},
        {true, false, CharPoseState::Pose_Stand, "Stand_Body_Back"},
        {true, true, CharPoseState::Pose_Stand, "Stand_Under_Front"},
        {true, false, CharPoseState::Pose_Sit, "Crouch_Head_Front"},
        {false, true, CharPoseState::Pose_Sit, "Stand_Under_Front"}};
    for (const float away : {3.0f, 1.3f})  // at the second he touches it
        for (const auto& [isBehind, isAhead, pose, fall] : cases) {
            behind->SetPosition({0, 1, -away}), ahead->SetPosition({0, 1, away});
            behind->SetActive(isBehind), ahead->SetActive(isAhead);
            other.OnRespawn({0, 3, 0}, {1, 0, 0, 0});
            other.SetPoseState(pose);
            other.OnDie({0, 0, 5}, kRifle, static_cast<int>(eHitBoxType::Body));
            Advance(0.04);
            EXPECT_TRUE(other.Body().CurrentState(0).Is(std::string("GV_Death.Death_") + fall))
                << away << " " << fall;
        }
}

TEST_F(OtherPlayers, ComeBackOnTheirFeet) {
    Appear();
    other.SetPoseState(CharPoseState::Pose_Sit);
    other.OnDie({0, 0, 5}, kRifle, 0);
    other.SetPoseState(CharPoseState::Pose_Stand);  // he got up in the moment he died, and says so only once
    other.OnRespawn({0, 3, 0}, {1, 0, 0, 0});
    EXPECT_EQ(other.PoseState, CharPoseState::Pose_Stand);
    EXPECT_FALSE(other.Body().GetBool("sit"));
}

TEST_F(OtherPlayers, HideNothingWhileTheyStandBeforeOnesEyes) {
    Appear();
    mode.Create3rdPlayer("me", 0)->team = other.team;
    GameCameraManager::Instance().currentPlayer = 0;
    auto& materials = other.Viewer().gv_WeaponModel()->Owner().FindInDescendants<Renderer>()->materials;
    materials = {std::make_shared<Material>()};
    Advance(0.02);
    EXPECT_LT(materials[0]->colour.a, 1);
    other.OnDie({0, 0, 5}, kRifle, 0);
    Advance(0.02);
    EXPECT_EQ(materials[0]->colour.a, 1) << "he lies there for all to see";
}

// Who watches sees the fight through his eyes until he dies, and then him.
TEST_F(OtherPlayers, HoldNothingWhereTheyFell) {
    Appear();
    mode.OnVisibleGVModel(&other, false);
    const auto shows = [&] { return other.Viewer().gv_WeaponModel()->Renderers().at(0)->IsEnabled(); };
    mode.OnVisibleGVModel(&other, true);
    EXPECT_TRUE(shows());
    mode.OnVisibleGVModel(&other, false);
    other.OnDie({0, 0, 5}, kRifle, 0);
    mode.OnVisibleGVModel(&other, true);
    EXPECT_FALSE(shows());
}

TEST_F(OtherPlayers, AreHeardToReloadOnlyAsLongAsTheyDo) {
    GameData::SetSoundTableInfo(
        R"([{"CodeSoundName":"reload","SoundName":"reload","BundleName":"models","volume":1}])");
    AddAsset("reload", std::make_shared<Sound>("reload", 44100, 1, std::vector<std::int16_t>(2 * 44100)));
    GameData::SetDataInfoTable(map + "]");
    Appear();
    SoundMgr& sounds = Define::SoundMgr();
    sounds.Initialize();
    sounds.Download("reload", false);
    const auto isHeard = [] {
        const auto sources = World::current->PersistentRoot()
                                 .Child("AudioSources")
                                 ->FindAllInDescendants<AudioSource>(ObjectFilter::Active);
        return std::ranges::any_of(sources, [](const auto& source) { return source->IsPlaying(); });
    };
    const auto reload = [&] {
        const auto figure = other.Viewer().gv_CharacterModel;
        figure->_onAnimationSoundEvent(*figure, eAnimationSoundEvent::Reload0);
        Advance(1);
        EXPECT_TRUE(isHeard());
    };
    reload();
    other.ChangeWeapon(kKnife);
    Advance(0.1);
    EXPECT_FALSE(isHeard());

    other.ChangeWeapon(kRifle);
    reload();
    other.OnDie({0, 0, 5}, kRifle, 0);
    Advance(0.1);
    EXPECT_FALSE(isHeard());
}

// His own rungs are silent, too, while he ducks or aims.
TEST_F(OtherPlayers, AreHeardOnALadderWhileTheyClimbAndDontSneak) {
    Appear();
    Advance(0.3);
    RaiseLadder();
    for (const char* rung : {"left01", "left02", "left03"})
        const_cast<Bundle&>(Bundle::BuiltIn())
            .Add(std::string("sound_footstep_metal_run_") + rung,
                 std::make_shared<Sound>(rung, 44100, 1, std::vector<std::int16_t>(44100)));
    QivModelObject& figure = *other.Viewer().gv_CharacterModel;
    using enum CharPoseState;
    int heard = 0;
    for (const auto& [pose, steps] : {std::pair(Pose_Sit, 0), {Pose_Walk, 0}, {Pose_Stand, 1}}) {
        other.SetPoseState(pose);
        other.SetGoalPos(other.GetPos() + glm::vec3(0, 0.6f, 0), {0, 6, 0}), Advance(0.1);
        figure._OnModelKeyFunc(figure, KeyType::GV_FootL);
        heard += steps;
        EXPECT_EQ(std::ranges::count_if(World::current->FindAll<AudioSource>(),
                                        [](const auto& source) { return bool(source->clip); }),
                  heard)
            << static_cast<int>(pose);
    }
    EXPECT_EQ(other.Body().speed, 1);
    Advance(1);
    EXPECT_EQ(other.Body().speed, 0) << "his line has broken: he hangs there, and steps no more";
}

TEST_F(OtherPlayers, AreHeardOnceByWhoLooksThroughTheirEyes) {
    using State = GameCameraManager::CameraState;
    Appear();
    const std::vector<std::int16_t> second(44100);
    const_cast<Bundle&>(Bundle::BuiltIn()).Add("bang", std::make_shared<Sound>("bang", 44100, 1, second));
    const_cast<WEAPONINFO&>(*other.curWeaponInfo)._GVGunSoundName[0] = "bang";
    GameCameraManager::Instance().currentPlayer = other.playerIndex;
    QivModelObject& figure = *other.Viewer().gv_CharacterModel;
    for (const auto& [view, shots] : {std::pair(State::ObservePV, 0), {State::ObserveGV, 1}}) {
        GameCameraManager::Instance().currentState = view;
        figure._OnModelKeyFunc(figure, KeyType::GunFireSound);
        EXPECT_EQ(std::ranges::count_if(World::current->FindAll<AudioSource>(),
                                        [](const auto& source) { return bool(source->clip); }),
                  shots)
            << "his arms have sounds of their own";
    }
}

TEST_F(OtherPlayers, AreDressedWhenTheirFigureArrives) {
    Define::QivGVModelFactory().DownloadBaseController();
    EXPECT_FALSE(other.Viewer().CreateModel(kRanger, 1, 3, {}, {}));
    other.ChangeWeapon(kKnife);
    other.ChangeWeapon(kRifle);
    other.SetGVWeaponRender(true);
    other.SetHitBoxActiveCollider(false);
    EXPECT_FALSE(other.Viewer().gv_CharacterModel);
    Arrive();
    stage.Advance(0.5);
    stage.TakeLog();  // its bundle came by another way
    ASSERT_TRUE(other.Viewer().gv_CharacterModel);
    ASSERT_TRUE(other.Viewer().gv_WeaponModel());
    EXPECT_EQ(other.Viewer().gv_CharacterModel->_weaponName, "rifle") << "the last one asked for";
    EXPECT_FALSE(other.Viewer().gv_CharacterModel->Owner().Get<BoxCollider>()->IsEnabled());

    const auto figure = other.Viewer().gv_CharacterModel;
    other.ExitWorld();
    EXPECT_FALSE(figure->Owner().IsActive()) << "back in its pool";
    EXPECT_FALSE(figure->weaponObj);
}

}  // namespace
