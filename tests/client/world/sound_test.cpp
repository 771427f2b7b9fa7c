// Sounds of the sound table, the music of the lobby, and the ambient sounds of maps.
#include "engine/audio/sound.h"

#include "client/core/define.h"
#include "client/core/layers.h"
#include "client/data/asset_bundle_manager.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/game_data.h"
#include "client/login/options/game_option.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/c4_script.h"
#include "client/net/manager.h"
#include "client/world/models/qiv_gv_grenade_object.h"
#include "client/world/sound/bullet_sounds.h"
#include "client/world/sound/footstep_sounds.h"
#include "client/world/sound/qiv_audio_mixer.h"
#include "client/world/sound/scene_sounds.h"
#include "client/world/sound/sound_mgr.h"
#include "client/world/sound/sound_object.h"
#include "engine/assets/bundle.h"
#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/physics/collider.h"
#include "tests/test_app.h"

using namespace engine;
using QivData::GameData;

namespace {

struct Sounds : testing::Test {
    TestApp stage;
    SoundMgr& sounds = Define::SoundMgr();

    Sounds() {
        GameData::SetSoundTableInfo(R"([
            {"CodeSoundName":"count","SoundName":"beep","BundleName":"sounds","volume":0.5,"preload":2},
            {"CodeSoundName":"shot","SoundName":"bang","BundleName":"sounds","Sound3D":"y","InnerRadius":2,"OuterRadius":40,"volume":1},
            {"CodeSoundName":"grenade_bounces","SoundName":"bang","BundleName":"sounds","Sound3D":"y","volume":1},
            {"CodeSoundName":"c4_diffusion","SoundName":"bang","BundleName":"sounds","Sound3D":"y","volume":1},
            {"CodeSoundName":"song","SoundName":"bang","BundleName":"sounds","volume":1,"Loop":1}])");
        GameData::SetDataInfoTable(
            R"([{"Name":"beep","QivABData":"sounds"},{"Name":"bang","QivABData":"sounds"}])");
        const auto bundle = std::make_shared<Bundle>("sounds");
        for (const char* name : {"beep", "bang"}) {
            const std::vector<std::int16_t> oneSecond(44100);
            bundle->Add(name, std::make_shared<Sound>(name, 44100, 1, oneSecond));
        }
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("sounds", 1, bundle);
        sounds.Initialize();
        sounds.PreloadUiSound();
        GameOption::ActiveSound(true);
    }
    static const AudioSource& SourceOf(const Ref<SoundObject>& sound) { return *sound->_audioSource; }
    // A source of the sound manager that plays now; null if there is none.
    static Ref<AudioSource> FindPlayingSource() {
        for (const auto& source : World::current->PersistentRoot()
                                      .Child("AudioSources")
                                      ->FindAllInDescendants<AudioSource>(ObjectFilter::Active))
            if (source->IsPlaying()) return source;
        return {};
    }
    static Ref<SceneObject> AddListener(const glm::vec3& position = {0, 0, 0}) {
        const auto listener = Create("listener");
        listener->SetPosition(position);
        listener->Add<AudioListener>();
        return listener;
    }
};

// ---- the sound manager ----

TEST_F(Sounds, FollowTheVolumeAndReleaseTheirSourceAtTheEnd) {
    GameOption::Current().EffectSound = 0.5f;
    const auto count = sounds.PlaySound("count", nullptr, false);
    EXPECT_TRUE(SourceOf(count).IsPlaying());
    EXPECT_EQ(SourceOf(count).volume, 0.25f);
    GameOption::Current().EffectSound = 1;
    sounds.UpdateSoundObj();
    EXPECT_EQ(SourceOf(count).volume, 0.5f);
    stage.Advance(1.1);
    EXPECT_FALSE(SourceOf(count).IsEnabled()) << "the source stays in use after the sound has ended";

    constexpr int kMoreThanInPool = 121;
    std::vector<Ref<SoundObject>> simultaneousSounds;
    for (int i = 0; i < kMoreThanInPool; ++i)
        simultaneousSounds.push_back(sounds.PlaySound("count", nullptr, false));
    for (std::size_t i = 1; i < simultaneousSounds.size(); ++i)
        EXPECT_NE(simultaneousSounds[0], simultaneousSounds[i]) << "a new sound has cut off the first one";

    EXPECT_FALSE(sounds.PlaySound("nothing", nullptr, false));
    GameOption::ActiveSound(false);
    EXPECT_FALSE(sounds.PlaySound("count", nullptr, false));
    const auto song = sounds.PlayBgm("song");
    EXPECT_EQ(SourceOf(song).volume, 0);
    GameOption::ActiveSound(true);
    EXPECT_EQ(SourceOf(song).volume, 1) << "music that started while sounds were off stays silent";
}

TEST_F(Sounds, OfOtherPlayersMoveWithThem) {
    sounds.Download("bang", false);
    AddListener();
    const auto otherPlayer = Create("other player");
    otherPlayer->SetPosition({10, 2, 5});
    const auto shot = sounds.PlaySound("shot", otherPlayer, true);
    EXPECT_EQ(shot->Owner().WorldPose().position, glm::vec3(10, 2, 5));
    otherPlayer->SetPosition({12, 2, 5});
    stage.RunFrames(2);
    EXPECT_EQ(shot->Owner().WorldPose().position, glm::vec3(12, 2, 5));
    EXPECT_EQ(SourceOf(shot).spatialBlend, 1);

    const auto song = sounds.PlayBgm("song");
    EXPECT_TRUE(SourceOf(song).loop && SourceOf(song).IsPlaying());
    sounds.DisposePool();
    EXPECT_FALSE(SourceOf(song).IsPlaying());
    EXPECT_TRUE(sounds.IsExist("beep")) << "a preloaded clip was released";
    EXPECT_FALSE(sounds.IsExist("bang"));
}

TEST_F(Sounds, HitsTellTheDirectionOfADistantShooter) {
    sounds.Download("bang", false);
    AddListener({0, 4, 0});
    PlayHitSound("shot", {40, 0, 0});
    ASSERT_TRUE(FindPlayingSource());
    EXPECT_EQ(FindPlayingSource()->Owner().WorldPose().position, glm::vec3(3, 4, 0));
}

TEST_F(Sounds, OfManySimultaneousOnesTheNearestPlay) {
    sounds.Download("bang", false);
    AddListener();
    std::vector<Ref<SoundObject>> shots;
    for (const float distance : {30, 5, 20, 40, 10, 1})
        shots.push_back(sounds.PlaySound("shot", {distance, 0, 0}));
    const auto playingDistances = [&] {
        std::set<float> distances;
        for (const auto& shot : shots)
            if (shot && SourceOf(shot).IsPlaying()) distances.insert(shot->Owner().WorldPose().position.x);
        return distances;
    };
    EXPECT_EQ(playingDistances(), std::set<float>({1, 5, 10}));
    stage.RunFrames(1);
    shots.push_back(sounds.PlaySound("shot", {50, 0, 0}));
    EXPECT_EQ(playingDistances().size(), 4u) << "the limit also counts sounds of earlier frames";
}

// ---- sounds of a match ----

TEST_F(Sounds, DefusingIsAudibleUntilItEnds) {
    sounds.Download("bang", false);
    const auto bomb = Create("bomb")->Add<C4Script>();
    bomb->Init();
    bomb->PlayDiffuseSound();
    stage.Advance(7);
    EXPECT_TRUE(FindPlayingSource());
    bomb->StopDiffuseSound();
    EXPECT_FALSE(FindPlayingSource());

    bomb->PlayDiffuseSound();
    QivSignalR::Manager::Init();
    const Owned<BombGameMode> match(new BombGameMode);
    match->dropedC4 = bomb;
    match->ExitWorld();
    EXPECT_FALSE(FindPlayingSource()) << "the sound goes on in the lobby";
}

// The collider that stops characters lies just above the ground that bullets hit, and has no material.
TEST_F(Sounds, FootstepsDependOnTheGround) {
    SetLayerNames(stage.world.layers);
    const auto addGround = [](const char* layer, const char* material, float height) {
        const auto ground = Create("ground");
        ground->layer = World::current->layers.IndexOf(layer);
        ground->tag = material;
        ground->SetPosition({0, height - 0.5f, 0});
        ground->Add<BoxCollider>()->isStatic = true;
    };
    addGround("WorldModel", "Wood", 0);
    addGround("Character_Collider", "", 0.02f);
    stage.RunFrames(2);
    EXPECT_TRUE(FootstepSoundAt({0, 0.1f, 0}, true).starts_with("sound_footstep_wood_run_left0"));
}

// A grenade that hits a player just loses its speed, while a wall throws it back.
TEST_F(Sounds, GrenadesAreAudibleWhenTheyHitAPlayer) {
    SetLayerNames(stage.world.layers);
    sounds.Download("bang", false);
    const auto player = Create("player");
    player->layer = stage.world.layers.IndexOf("HitBox_BL");
    player->SetPosition({0, 4, 6});
    player->Add<BoxCollider>()->size = {2, 4, 1};
    const auto grenade = Create("grenade")->Add<QivGVGrenadeObject>();
    grenade->Throw({0, 4, 0}, {0, 0, 9000});
    for (int frame = 0; frame < 30 && !FindPlayingSource(); ++frame) stage.RunFrames(1);
    EXPECT_TRUE(FindPlayingSource());
    EXPECT_NEAR(grenade->Owner().WorldPose().position.z, 5.3f, 1) << "the sound came before or after the hit";
}

// ---- music and ambient sounds ----

TEST_F(Sounds, AmbientSoundsStayUntilMusicBegins) {
    const auto sea = Create("sea"), seaOfNextScene = Create("sea");
    sea->Add<StayingSound>();
    stage.RunFrames(2);
    seaOfNextScene->Add<StayingSound>();
    stage.RunFrames(2);
    EXPECT_TRUE(sea);
    EXPECT_FALSE(seaOfNextScene) << "the same sound plays twice";
    Create("music")->Add<BGMPlayer>();
    stage.Advance(3);
    EXPECT_FALSE(sea) << "the ambient sound goes on under the music";
}

TEST_F(Sounds, MusicFadesInAndAmbientSoundsRecoverWithoutIt) {
    constexpr int kMusicChannel = 100;
    const auto addSea = [] {
        const auto sea = Create("sea");
        sea->Add<AudioSource>()->volume = 0.9f;
        sea->Add<StayingSound>();
        return sea;
    };
    const auto sea = addSea(), music = Create("music");
    stage.RunFrames(2);
    const auto musicSource = music->Add<AudioSource>();
    musicSource->volume = 0.5f;
    const auto player = music->Add<BGMPlayer>();
    player->bgmSource = musicSource;
    const auto musicVolume = [&] { return musicSource->volume * AudioChannel::Get(kMusicChannel).volume; };
    stage.Advance(1);
    const float volumeAfterASecond = musicVolume();
    EXPECT_LT(sea->Get<AudioSource>()->volume, 0.7f) << "the ambient sound doesn't fade out";
    Destroy(music);  // the player has left the scene with the music
    stage.RunFrames(2);
    addSea();
    stage.RunFrames(2);
    EXPECT_EQ(sea->Get<AudioSource>()->volume, 0.9f);
    EXPECT_GT(volumeAfterASecond, 0);
    EXPECT_LT(volumeAfterASecond, 0.5f * SoundMgr::MusicVolume());
}

// The player turns around in the door of a building several times before he enters it.
TEST_F(Sounds, InterruptedMixerTransitionsReachTheRightVolumes) {
    const auto mixer = Create("mixer")->Add<QivAudioMixer>();
    const auto makeSnapshot = [](const char* name, float windVolume, float hallVolume) {
        return SnapShot{name,
                        {{MixerChannel::Ch1, MixerValue::Volume, windVolume},
                         {MixerChannel::Ch2, MixerValue::Volume, hallVolume}}};
    };
    mixer->SnapShotsList = {makeSnapshot("outside", 0.4f, 0), makeSnapshot("inside", 0.1f, 0.5f)};
    const auto addSource = [&](MixerChannel channel, float volume) {
        const auto source = Create("source")->Add<AudioSource>();
        source->volume = volume;
        mixer->SetAudioChannel(channel, source);
        return source;
    };
    const auto wind = addSource(MixerChannel::Ch1, 0.4f), horn = addSource(MixerChannel::Ch1, 0.7f),
               hall = addSource(MixerChannel::Ch2, 0);
    constexpr int kTransitions = 7;
    for (int i = 0; i < kTransitions; ++i) {
        const bool isLast = i == kTransitions - 1;
        mixer->DoSmoothTransition(i % 2 ? "outside" : "inside", 0.5f);
        stage.Advance(isLast ? 1.2 : 0.25);
    }
    EXPECT_NEAR(wind->volume, 0.1f, 1e-4f);
    EXPECT_NEAR(horn->volume, 0.4f, 1e-4f);
    EXPECT_NEAR(hall->volume, 0.5f, 1e-4f);
}

}  // namespace
