#include <SDL.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/audio/audio_output.h"
#include "engine/audio/audio_source.h"
#include "engine/core/bytes.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

std::shared_ptr<Sound> Tone(double seconds) {
    constexpr int kRate = 44100;
    std::vector<std::int16_t> samples;
    for (int i = 0; i < seconds * kRate; ++i)
        samples.push_back(static_cast<std::int16_t>(8000 * std::sin(i * 0.1)));
    return std::make_shared<Sound>("tone", kRate, 1, samples);
}

struct Room {
    TestApp stage;
    Ref<SceneObject> object = Create("radio");
    Ref<AudioSource> source = object->Add<AudioSource>();

    Room() {
        Create("ears")->Add<AudioListener>();
        source->clip = Tone(1);
    }
};

// How loud it is on either side.
struct Loudness {
    double left = 0, right = 0;
    explicit Loudness(AudioOutput& output) {
        output.Record(0.05);  // it glides to new places
        const auto samples = output.Record(0.2);
        for (std::size_t i = 0; i < samples.size(); i += 2)
            left += std::abs(samples[i]), right += std::abs(samples[i + 1]);
        left /= static_cast<double>(samples.size() / 2), right /= static_cast<double>(samples.size() / 2);
    }
};

}  // namespace

TEST(AudioSource, EndsOnTimeWithoutADevice) {
    Room room;
    EXPECT_FALSE(room.source->IsPlaying());
    room.source->Play();
    EXPECT_TRUE(room.source->IsPlaying());
    room.stage.Advance(0.9);
    EXPECT_TRUE(room.source->IsPlaying());
    room.stage.Advance(0.2);
    EXPECT_FALSE(room.source->IsPlaying());

    room.source->pitch = 2;
    AudioChannel::Get(3).pitch = 0.5f;
    room.source->Play();
    room.stage.Advance(0.55);
    EXPECT_FALSE(room.source->IsPlaying());
    room.source->channel = 3;
    room.source->Play();
    room.stage.Advance(0.9);
    EXPECT_TRUE(room.source->IsPlaying());
    room.stage.Advance(0.2);
    EXPECT_FALSE(room.source->IsPlaying());

    room.source->loop = true;
    room.source->Play();
    room.stage.Advance(5);
    EXPECT_TRUE(room.source->IsPlaying());
    room.source->SetEnabled(false);
    EXPECT_FALSE(room.source->IsPlaying());
    room.source->clip = nullptr;
    room.source->SetEnabled(true);
    room.source->Play();
    EXPECT_FALSE(room.source->IsPlaying());
}

TEST(AudioSource, SoundsAtAPlaceCleanUpBehindThem) {
    Room room;
    room.source->PlayOnce(Tone(0.5));
    room.source->PlayOnce(Tone(0.2));
    PlaySoundAt(Tone(0.3), {1, 2, 3});
    const auto there = room.stage.world.Find("sound of tone");
    ASSERT_TRUE(there);
    room.stage.Advance(0.4);
    EXPECT_FALSE(there);
    EXPECT_TRUE(room.source->IsPlaying());
    room.stage.Advance(0.2);
    EXPECT_FALSE(room.source->IsPlaying());
}

TEST(AudioSource, IsHeardFromItsPlace) {
    AudioOutput output(AudioOutput::Memory);
    ASSERT_TRUE(output.IsAvailable());
    Room room;
    room.source->loop = true;
    room.source->spatialBlend = 1;
    room.source->maxDistance = 21;
    room.source->minDistance = 1.6f;
    room.object->SetPosition({1.6f, 0, 0});
    const auto heard = [&](auto change) {
        change();
        room.stage.RunFrames(1);
        return Loudness(output);
    };
    const Loudness right = heard([&] { room.source->Play(); });
    EXPECT_GT(right.right, 2000);
    EXPECT_GT(right.right, 3 * right.left);

    const Loudness around = heard([&] { room.source->spread = 360; });
    EXPECT_NEAR(around.left, around.right, around.left * 0.05);

    const Loudness half = heard([&] { room.object->SetPosition({11, 0, 0}); });
    EXPECT_NEAR(half.left, around.left / 4, around.left * 0.05);
    EXPECT_LT(heard([&] { room.source->occlusion = 1; }).left, half.left * 0.7);
    EXPECT_LT(heard([&] { room.object->SetPosition({30, 0, 0}); }).left, 1);

    const Loudness flat = heard([&] { room.source->spatialBlend = 0; });
    EXPECT_NEAR(flat.left, flat.right, 10);
    EXPECT_GT(flat.left, 2000);
    EXPECT_LT(heard([&] { AudioChannel::Get(0).volume = 0; }).left, 1);
    AudioChannel::Get(0).volume = 1;
    EXPECT_LT(heard([&] { room.source->Stop(); }).left, 1);
}

TEST(AudioSource, MusicFadesAlsoWhenItsSceneGoes) {
    AudioOutput output(AudioOutput::Memory);
    Room room;
    room.source->loop = true;
    room.source->fadeOutSeconds = 1;
    room.source->Play();
    room.stage.RunFrames(1);
    const Loudness before = Loudness(output);
    Destroy(room.object);
    room.stage.Advance(0.5);
    EXPECT_NEAR(Loudness(output).left, before.left / 2, before.left * 0.1);
    room.stage.Advance(0.6);
    Loudness last(output);  // it glides to silence
    EXPECT_LT(Loudness(output).left, 1);
}

// At 7 frames a second a step is shorter than a frame.
TEST(AudioSource, SlowFramesSwallowNothing) {
    AudioOutput output(AudioOutput::Memory);
    Room room;
    room.source->clip = Tone(0.1);
    double time = room.stage.world.clock.realTime, loud = 0;
    for (int i = 0; i < 5; ++i) {
        room.source->Play();
        room.stage.world.onDraw.Set({room.source.Get(), [&] {
                                         for (const int sample : output.Record(0.14))
                                             loud += std::abs(sample);
                                     }});
        room.stage.world.RunFrame(time += 0.14);
    }
    EXPECT_GT(loud / (5 * 0.1 * AudioOutput::kRate * 2), 2000);
    EXPECT_FALSE(room.source->IsPlaying());
}

TEST(AudioSource, AHundredAndTwentyPlayAtOnceAndAgain) {
    AudioOutput output(AudioOutput::Memory);
    Room room;
    std::vector<Ref<AudioSource>> sources;
    for (int i = 0; i < 120; ++i) sources.push_back(Create("source")->Add<AudioSource>());
    const auto sound = Tone(0.1);
    for (int round = 0; round < 4; ++round) {
        for (const auto& source : sources) {
            source->clip = sound;
            source->volume = 0.01f;
            source->Play();
        }
        room.stage.RunFrames(1);
        EXPECT_GT(Loudness(output).left, 500) << round;
        room.stage.RunFrames(6);
        for (const auto& source : sources) ASSERT_FALSE(source->IsPlaying());
    }
}

TEST(AudioOutput, FindsADeviceThatComesLater) {
    const auto choose = [](const char* driver) {
        SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, driver, SDL_HINT_OVERRIDE);
    };
    choose("none");
    AudioOutput output;
    EXPECT_FALSE(output.IsAvailable());
    choose("dummy");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!output.IsAvailable() && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(output.IsAvailable());
    EXPECT_THROW(output.Record(0.1), std::logic_error) << "it would take what the device is to play";
    SDL_ResetHint(SDL_HINT_AUDIODRIVER);
}

// As when the display goes, whose library then ends the process.
TEST(AudioOutput, IsSilentBeforeItsLibraryEnds) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto leave = [] {
        AudioOutput output;
        std::exit(output.IsAvailable() ? 0 : 1);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "^$") << "it says when a device is still open";
}

// Unpacking a minute of music takes longer than a player should wait for it.
TEST(AudioSource, LongMusicBeginsBeforeAllOfItIsThereAndNobodyHearsTheRestCome) {
    constexpr int kFrame = AudioOutput::kRate / 50;
    AudioOutput output(AudioOutput::Memory);
    Room room;
    room.source->clip = Sound::Read(Tone(60)->Write());
    room.source->Play();
    std::vector<double> loud;  // in each frame, once it has begun
    double time = room.stage.world.clock.realTime;
    while (loud.size() < 150) {
        if (loud.size() == 100) room.source->clip->Samples();  // all is there
        room.stage.world.RunFrame(time += 0.02);
        double sum = 0;
        for (const int sample : output.Record(1.0 * kFrame / AudioOutput::kRate)) sum += std::abs(sample);
        if (sum > 100 * kFrame || !loud.empty())
            loud.push_back(sum / kFrame);
        else
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    const auto [least, most] = std::minmax_element(loud.begin() + 2, loud.end());
    EXPECT_GT(*least, 0.9 * *most) << least - loud.begin() << " " << most - loud.begin();
}

// A tone that plays on at its end, and one that fades: neither the seam nor what comes after is heard.
TEST(Sound, ComesOutOfItsPackageAsTheEarKnowsIt) {
    for (const int channels : {1, 2})
        for (const bool fades : {false, true}) {
            constexpr int kRate = 32000, kCycles = 440;
            std::vector<std::int16_t> samples;
            for (int i = 0; i < kRate * channels; ++i) {
                const double at = static_cast<double>(i / channels) / kRate;
                samples.push_back(static_cast<std::int16_t>((fades ? 8000 * std::exp(-12 * at) : 8000) *
                                                            std::sin(at * kCycles * 6.283185307)));
            }
            const std::string bytes = Sound("beep", kRate, channels, samples).Write();
            EXPECT_LT(bytes.size(), samples.size() / 3);
            const auto read = Sound::Read(bytes);
            EXPECT_EQ(read->name, "beep");
            EXPECT_EQ(read->channels, channels);
            EXPECT_NEAR(read->Seconds(), 1, 1e-3);
            const auto heard = read->Samples();
            ASSERT_EQ(heard.size(), static_cast<std::size_t>(read->rate * channels));
            double off = 0;
            for (std::size_t i = 0; i < heard.size(); ++i) {
                const double at = static_cast<double>(i / static_cast<std::size_t>(channels)) / read->rate;
                off = std::max(off, std::abs(heard[i] - (fades ? 8000 * std::exp(-12 * at) : 8000) *
                                                            std::sin(at * kCycles * 6.283185307)));
            }
            EXPECT_LT(off, 800) << channels << fades;
            if (fades) EXPECT_LT(std::abs(heard.back()), 30);
            for (std::size_t length = 0; length < bytes.size(); length += 997)
                EXPECT_THROW(Sound::Read(std::string_view(bytes).substr(0, length)), CorruptDataError);
        }
}
