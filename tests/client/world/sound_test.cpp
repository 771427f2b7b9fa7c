// Sounds by the names of the sound table.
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
            const std::vector<std::int16_t> second(44100);
            bundle->Add(name, std::make_shared<Sound>(name, 44100, 1, second));
        }
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        AssetBundles::AssetBundleManager::AddLoadedAssetBundle("sounds", 1, bundle);
        sounds.Initialize();
        sounds.PreloadUiSound();
        GameOption::ActiveSound(true);
    }
    static const AudioSource& Of(const SoundMgr::PlayingSound& sound) { return *sound->_audioSource; }
    static Ref<AudioSource> Heard() {  // any of the effects
        for (const auto& source : World::current->PersistentRoot()
                                      .Child("AudioSources")
                                      ->FindAllInDescendants<AudioSource>(ObjectFilter::Active))
            if (source->IsPlaying()) return source;
        return {};
    }
};

TEST_F(Sounds, PlayUntilTheirEndAndGiveTheirSourceBack) {
    GameOption::Current().EffectSound = 0.5f;
    const auto count = sounds.PlaySound("count", nullptr, false);
    EXPECT_TRUE(Of(count).IsPlaying());
    EXPECT_EQ(Of(count).volume, 0.25f);
    GameOption::Current().EffectSound = 1;
    sounds.UpdateSoundObj();
    EXPECT_EQ(Of(count).volume, 0.5f);
    stage.Advance(1.1);
    EXPECT_FALSE(Of(count).IsEnabled());

    std::vector<SoundMgr::PlayingSound> all;
    for (int i = 0; i < 121; ++i) all.push_back(sounds.PlaySound("count", nullptr, false));
    for (std::size_t i = 1; i < all.size(); ++i) EXPECT_NE(all[0], all[i]) << "all play at once";

    EXPECT_FALSE(sounds.PlaySound("nothing", nullptr, false));
    GameOption::ActiveSound(false);
    EXPECT_FALSE(sounds.PlaySound("count", nullptr, false));
    const auto song = sounds.PlayBgm("song");
    EXPECT_EQ(Of(song).volume, 0);
    GameOption::ActiveSound(true);
    EXPECT_EQ(Of(song).volume, 1) << "music that began in silence";
}

TEST_F(Sounds, OfOthersComeFromWhereTheyAre) {
    sounds.Download("bang", false);
    const auto ears = Create("ears");
    ears->Add<AudioListener>();
    const auto other = Create("other");
    other->SetPosition({10, 2, 5});
    const auto shot = sounds.PlaySound("shot", other, true);
    EXPECT_EQ(shot->Owner().Global().position, glm::vec3(10, 2, 5));
    other->SetPosition({12, 2, 5});
    stage.RunFrames(2);
    EXPECT_EQ(shot->Owner().Global().position, glm::vec3(12, 2, 5));
    EXPECT_EQ(Of(shot).spatialBlend, 1);

    const auto song = sounds.PlayBgm("song");
    EXPECT_TRUE(Of(song).loop && Of(song).IsPlaying());
    sounds.DisposePool();
    EXPECT_FALSE(Of(song).IsPlaying());
    EXPECT_TRUE(sounds.IsExist("beep"));
    EXPECT_FALSE(sounds.IsExist("bang"));
}

TEST_F(Sounds, AHitIsAsLoudFromFarAndTellsItsSide) {
    sounds.Download("bang", false);
    const auto ears = Create("ears");
    ears->SetPosition({0, 4, 0});
    ears->Add<AudioListener>();
    PlayHitSound("shot", {40, 0, 0});
    ASSERT_TRUE(Heard());
    EXPECT_EQ(Heard()->Owner().Global().position, glm::vec3(3, 4, 0));
}

TEST_F(Sounds, OfManyAtOnceTheNearestAreHeard) {
    sounds.Download("bang", false);
    Create("ears")->Add<AudioListener>();
    std::vector<SoundMgr::PlayingSound> all;
    for (const float away : {30, 5, 20, 40, 10, 1}) all.push_back(sounds.PlaySound("shot", {away, 0, 0}));
    const auto heard = [&] {
        std::set<float> places;
        for (const auto& sound : all)
            if (sound && Of(sound).IsPlaying()) places.insert(sound->Owner().Global().position.x);
        return places;
    };
    EXPECT_EQ(heard(), std::set<float>({1, 5, 10}));
    stage.RunFrames(1);
    all.push_back(sounds.PlaySound("shot", {50, 0, 0}));
    EXPECT_EQ(heard().size(), 4u) << "another moment";
}

TEST_F(Sounds, DefusingIsHeardToItsEnd) {
    sounds.Download("bang", false);
    const auto bomb = Create("bomb")->Add<C4Script>();
    bomb->Init();
    bomb->PlayDiffuseSound();
    stage.Advance(7);
    EXPECT_TRUE(Heard());
    bomb->StopDiffuseSound();
    EXPECT_FALSE(Heard());

    bomb->PlayDiffuseSound();
    QivSignalR::Manager::Init();
    const Owned<BombGameMode> match(new BombGameMode);
    match->dropedC4 = bomb;
    match->ExitWorld();
    EXPECT_FALSE(Heard()) << "in the lobby";
}

TEST_F(Sounds, TheSeaGoesOnUntilThereIsMusic) {
    const auto sea = Create("sea"), sameSea = Create("sea");
    sea->Add<StayingSound>();
    stage.RunFrames(2);
    sameSea->Add<StayingSound>();  // the next scene brings it along, too
    stage.RunFrames(2);
    EXPECT_TRUE(sea);
    EXPECT_FALSE(sameSea);
    Create("music")->Add<BGMPlayer>();
    stage.Advance(3);
    EXPECT_FALSE(sea);
}

TEST_F(Sounds, MusicComesUpToWhatItsSceneWantsAndWhoTurnsRoundHearsTheSeaAsBefore) {
    const auto sea = [] {
        const auto made = Create("sea");
        made->Add<AudioSource>()->volume = 0.9f;
        made->Add<StayingSound>();
        return made;
    };
    const auto first = sea(), music = Create("music");
    stage.RunFrames(2);
    const auto source = music->Add<AudioSource>();
    source->volume = 0.5f;
    const auto player = music->Add<BGMPlayer>();
    player->bgmSource = source;
    const auto loud = [&] { return source->volume * AudioChannel::Get(100).volume; };
    stage.Advance(1);
    const float soon = loud();
    EXPECT_LT(first->Get<AudioSource>()->volume, 0.7f);
    Destroy(music);
    stage.RunFrames(2);
    sea();
    stage.RunFrames(2);
    EXPECT_EQ(first->Get<AudioSource>()->volume, 0.9f);
    EXPECT_GT(soon, 0);
    EXPECT_LT(soon, 0.5f * SoundMgr::MusicVolume());
}

// Where characters bump into something else than bullets do, both lie on the same spot.
TEST_F(Sounds, EveryStepIsHeardOnItsGround) {
    SetLayerNames(stage.world.layers);
    const auto ground = [](const char* layer, const char* tag, float height) {
        const auto made = Create("ground");
        made->layer = World::current->layers.IndexOf(layer);
        made->tag = tag;
        made->SetPosition({0, height - 0.5f, 0});
        made->Add<BoxCollider>()->isStatic = true;
    };
    ground("WorldModel", "Wood", 0);
    ground("Character_Collider", "", 0.02f);
    stage.RunFrames(2);
    EXPECT_TRUE(FootstepSoundAt({0, 0.1f, 0}, true).starts_with("sound_footstep_wood_run_left0"));
}

// Whoever stands in its way takes its speed at once, a wall sends it back.
TEST_F(Sounds, WhateverAGrenadeStrikesIsHeard) {
    SetLayerNames(stage.world.layers);
    sounds.Download("bang", false);
    const auto body = Create("body");
    body->layer = stage.world.layers.IndexOf("HitBox_BL");
    body->SetPosition({0, 4, 6});
    body->Add<BoxCollider>()->size = {2, 4, 1};
    const auto grenade = Create("grenade")->Add<QivGVGrenadeObject>();
    grenade->Throw({0, 4, 0}, {0, 0, 9000});
    for (int frame = 0; frame < 30 && !Heard(); ++frame) stage.RunFrames(1);
    EXPECT_TRUE(Heard());
    EXPECT_NEAR(grenade->Owner().Global().position.z, 5.3f, 1) << "where it struck";
}

TEST_F(Sounds, WhoeverTurnsRoundInADoorLeavesNothingBehind) {
    const auto mixer = Create("mixer")->Add<QivAudioMixer>();
    const auto snap = [](const char* name, float wind, float hall) {
        return SnapShot{
            name,
            {{MixerChannel::Ch1, MixerValue::Volume, wind}, {MixerChannel::Ch2, MixerValue::Volume, hall}}};
    };
    mixer->SnapShotsList = {snap("out", 0.4f, 0), snap("in", 0.1f, 0.5f)};
    const auto source = [&](MixerChannel channel, float volume) {
        const auto made = Create("source")->Add<AudioSource>();
        made->volume = volume;
        mixer->SetAudioChannel(channel, made);
        return made;
    };
    const auto wind = source(MixerChannel::Ch1, 0.4f), horn = source(MixerChannel::Ch1, 0.7f),
               hall = source(MixerChannel::Ch2, 0);
    for (int step = 0; step < 7; ++step) {
        mixer->DoSmoothTransition(step % 2 ? "out" : "in", 0.5f);
        stage.Advance(step == 6 ? 1.2 : 0.25);
    }
    EXPECT_NEAR(wind->volume, 0.1f, 1e-4f);
    EXPECT_NEAR(horn->volume, 0.4f, 1e-4f);
    EXPECT_NEAR(hall->volume, 0.5f, 1e-4f);
}

}  // namespace
