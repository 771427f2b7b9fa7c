#include <SDL.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <numbers>
#include <thread>

#include "engine/audio/audio_channel.h"
#include "engine/audio/audio_listener.h"
#include "engine/audio/audio_output.h"
#include "engine/audio/audio_source.h"
#include "engine/core/bytes.h"
#include "tests/test_app.h"

using namespace engine;

namespace {

std::shared_ptr<Sound> MakeTone(double seconds) {
    constexpr int kRate = 44100;
    std::vector<std::int16_t> samples;
    for (int i = 0; i < seconds * kRate; ++i)
        samples.push_back(static_cast<std::int16_t>(8000 * std::sin(i * 0.1)));
    return std::make_shared<Sound>("tone", kRate, 1, samples);
}

// A source with a tone of one second, and a listener. Both are in the centre of the world.
struct AudioSourceTest : testing::Test {
    TestApp app;
    Ref<SceneObject> object = Create("radio");
    Ref<AudioSource> source = object->Add<AudioSource>();

    AudioSourceTest() {
        Create("listener")->Add<AudioListener>();
        source->clip = MakeTone(1);
    }
};

// The average of the next samples on the left and on the right.
struct Loudness {
    double left = 0, right = 0;

    explicit Loudness(AudioOutput& output) {
        output.Record(0.05);  // OpenAL changes volumes and directions gradually
        const auto samples = output.Record(0.2);
        for (std::size_t i = 0; i < samples.size(); i += 2) {
            left += std::abs(samples[i]);
            right += std::abs(samples[i + 1]);
        }
        const auto frames = static_cast<double>(samples.size() / 2);
        left /= frames;
        right /= frames;
    }
};

}  // namespace

// ---- audio sources ----

TEST_F(AudioSourceTest, SoundsTakeTheirTimeWithoutADevice) {
    EXPECT_FALSE(source->IsPlaying());
    source->Play();
    EXPECT_TRUE(source->IsPlaying());
    app.Advance(0.9);
    EXPECT_TRUE(source->IsPlaying());
    app.Advance(0.2);
    EXPECT_FALSE(source->IsPlaying());

    constexpr int kSlowChannel = 3;
    AudioChannel::Get(kSlowChannel).pitch = 0.5f;
    source->pitch = 2;
    source->Play();
    app.Advance(0.55);
    EXPECT_FALSE(source->IsPlaying()) << "a higher pitch doesn't shorten the sound";
    source->channel = kSlowChannel;
    source->Play();
    app.Advance(0.9);
    EXPECT_TRUE(source->IsPlaying()) << "the pitch of the channel has no effect";
    app.Advance(0.2);
    EXPECT_FALSE(source->IsPlaying());

    source->loop = true;
    source->Play();
    app.Advance(5);
    EXPECT_TRUE(source->IsPlaying());
    source->SetEnabled(false);
    EXPECT_FALSE(source->IsPlaying());
    source->clip = nullptr;
    source->SetEnabled(true);
    source->Play();
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioSourceTest, ObjectsOfPlaySoundAtAreDestroyedAfterTheirSound) {
    source->PlayOnce(MakeTone(0.5));
    source->PlayOnce(MakeTone(0.2));
    PlaySoundAt(MakeTone(0.3), {1, 2, 3});
    const auto soundObject = app.world.Find("sound of tone");
    ASSERT_TRUE(soundObject);
    app.Advance(0.4);
    EXPECT_FALSE(soundObject);
    EXPECT_TRUE(source->IsPlaying()) << "the end of the shorter sound stops the longer one";
    app.Advance(0.2);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioSourceTest, LoudnessDependsOnPositionWallsAndChannel) {
    AudioOutput output(AudioOutput::Target::Memory);
    ASSERT_TRUE(output.IsAvailable());
    source->loop = true;
    source->spatialBlend = 1;
    source->maxDistance = 21;
    source->minDistance = 1.6f;
    object->SetPosition({1.6f, 0, 0});
    const auto loudnessAfter = [&](auto change) {
        change();
        app.RunFrames(1);
        return Loudness(output);
    };
    const Loudness fromTheRight = loudnessAfter([&] { source->Play(); });
    EXPECT_GT(fromTheRight.right, 2000);
    EXPECT_GT(fromTheRight.right, 3 * fromTheRight.left);

    const Loudness fromAllSides = loudnessAfter([&] { source->spread = 360; });
    EXPECT_NEAR(fromAllSides.left, fromAllSides.right, fromAllSides.left * 0.05);

    const Loudness halfway = loudnessAfter([&] { object->SetPosition({11, 0, 0}); });
    EXPECT_NEAR(halfway.left, fromAllSides.left / 4, fromAllSides.left * 0.05);
    EXPECT_LT(loudnessAfter([&] { source->occlusion = 1; }).left, halfway.left * 0.7);
    EXPECT_LT(loudnessAfter([&] { object->SetPosition({30, 0, 0}); }).left, 1)
        << "heard beyond the maximum distance";

    const Loudness everywhere = loudnessAfter([&] { source->spatialBlend = 0; });
    EXPECT_NEAR(everywhere.left, everywhere.right, 10);
    EXPECT_GT(everywhere.left, 2000);
    EXPECT_LT(loudnessAfter([&] { AudioChannel::Get(0).volume = 0; }).left, 1);
    AudioChannel::Get(0).volume = 1;
    EXPECT_LT(loudnessAfter([&] { source->Stop(); }).left, 1);
}

TEST_F(AudioSourceTest, MusicFadesOutWhenItsObjectIsDestroyed) {
    AudioOutput output(AudioOutput::Target::Memory);
    source->loop = true;
    source->fadeOutSeconds = 1;
    source->Play();
    app.RunFrames(1);
    const Loudness before = Loudness(output);
    Destroy(object);
    app.Advance(0.5);
    EXPECT_NEAR(Loudness(output).left, before.left / 2, before.left * 0.1);
    app.Advance(0.6);
    const Loudness last(output);  // OpenAL fades the rest out
    EXPECT_LT(Loudness(output).left, 1);
}

// At 7 frames per second, the sound of a footstep is shorter than a frame.
TEST_F(AudioSourceTest, SoundsThatAreShorterThanAFrameAreHeard) {
    constexpr double kFrameTime = 0.14, kSoundTime = 0.1;  // seconds
    constexpr int kSounds = 5;
    AudioOutput output(AudioOutput::Target::Memory);
    source->clip = MakeTone(kSoundTime);
    double time = app.world.clock.realTime, sum = 0;
    for (int i = 0; i < kSounds; ++i) {
        source->Play();
        app.world.onDraw.Set({source.Get(), [&] {
                                  for (const int sample : output.Record(kFrameTime)) sum += std::abs(sample);
                              }});
        app.world.RunFrame(time += kFrameTime);
    }
    EXPECT_GT(sum / (kSounds * kSoundTime * AudioOutput::kSampleRate * 2), 2000);
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(AudioSourceTest, AHundredAndTwentySourcesCanPlayAtOnceRepeatedly) {
    AudioOutput output(AudioOutput::Target::Memory);
    std::vector<Ref<AudioSource>> sources;
    for (int i = 0; i < 120; ++i) sources.push_back(Create("source")->Add<AudioSource>());
    const auto sound = MakeTone(0.1);
    for (int repetition = 0; repetition < 4; ++repetition) {
        for (const auto& each : sources) {
            each->clip = sound;
            each->volume = 0.01f;
            each->Play();
        }
        app.RunFrames(1);
        EXPECT_GT(Loudness(output).left, 500) << "in repetition " << repetition;
        app.RunFrames(6);
        for (const auto& each : sources) ASSERT_FALSE(each->IsPlaying());
    }
}

// Decoding a minute of music takes longer than a player should wait for it.
TEST_F(AudioSourceTest, LongMusicStartsBeforeItIsDecodedAndContinuesWithoutAGap) {
    constexpr double kFrameTime = 0.02;
    constexpr int kSamplesPerFrame = AudioOutput::kSampleRate / 50;
    constexpr std::size_t kFrames = 150, kDecodedFrame = 100;
    AudioOutput output(AudioOutput::Target::Memory);
    source->clip = Sound::Read(MakeTone(60)->Write());
    source->Play();
    std::vector<double> loudness;  // in each frame since the music has started
    double time = app.world.clock.realTime;
    while (loudness.size() < kFrames) {
        if (loudness.size() == kDecodedFrame) source->clip->Samples();  // waits until all is decoded
        app.world.RunFrame(time += kFrameTime);
        double sum = 0;
        for (const int sample : output.Record(1.0 * kSamplesPerFrame / AudioOutput::kSampleRate))
            sum += std::abs(sample);
        const bool hasStarted = sum > 100 * kSamplesPerFrame || !loudness.empty();
        if (hasStarted)
            loudness.push_back(sum / kSamplesPerFrame);
        else
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    const auto [softest, loudest] = std::minmax_element(loudness.begin() + 2, loudness.end());
    EXPECT_GT(*softest, 0.9 * *loudest) << "the softest frame is " << softest - loudness.begin()
                                        << ", the loudest " << loudest - loudness.begin();
}

// ---- the output ----

TEST(AudioOutputTest, ADeviceThatAppearsLaterIsFound) {
    const auto chooseDriver = [](const char* driver) {
        SDL_SetHintWithPriority(SDL_HINT_AUDIODRIVER, driver, SDL_HINT_OVERRIDE);
    };
    chooseDriver("none");
    AudioOutput output;
    EXPECT_FALSE(output.IsAvailable());
    chooseDriver("dummy");
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!output.IsAvailable() && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(output.IsAvailable());
    EXPECT_THROW(output.Record(0.1), std::logic_error) << "recording takes samples away from the device";
    SDL_ResetHint(SDL_HINT_AUDIODRIVER);
}

// When the connection to the display breaks, its library ends the process without destroying the output.
TEST(AudioOutputTest, TheDeviceIsClosedBeforeTheProcessExits) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto exitWithOpenDevice = [] {
        AudioOutput output;
        std::exit(output.IsAvailable() ? 0 : 1);
    };
    // OpenAL prints a warning if a device is still open.
    EXPECT_EXIT(exitWithOpenDevice(), testing::ExitedWithCode(0), "^$");
}

// ---- compression ----

// Compares two kinds of tones with their compressed copies: one that continues at its end, so that it can be
// played in a loop, and one that fades out.
TEST(SoundTest, CompressionIsInaudible) {
    constexpr int kRate = 32000, kFrequency = 440;
    for (const int channelCount : {1, 2})
        for (const bool fadesOut : {false, true}) {
            const auto sampleAt = [&](double seconds) {
                const double amplitude = fadesOut ? 8000 * std::exp(-12 * seconds) : 8000;
                return amplitude * std::sin(seconds * kFrequency * 2 * std::numbers::pi);
            };
            std::vector<std::int16_t> samples;
            for (int i = 0; i < kRate * channelCount; ++i)
                samples.push_back(
                    static_cast<std::int16_t>(sampleAt(static_cast<double>(i / channelCount) / kRate)));
            const std::string bytes = Sound("beep", kRate, channelCount, samples).Write();
            EXPECT_LT(bytes.size(), samples.size() / 3);
            const auto sound = Sound::Read(bytes);
            EXPECT_EQ(sound->name, "beep");
            EXPECT_EQ(sound->channelCount, channelCount);
            EXPECT_NEAR(sound->Seconds(), 1, 1e-3);
            const auto decoded = sound->Samples();
            ASSERT_EQ(decoded.size(), static_cast<std::size_t>(sound->rate * channelCount));
            double largestError = 0;
            for (std::size_t i = 0; i < decoded.size(); ++i) {
                const double seconds =
                    static_cast<double>(i / static_cast<std::size_t>(channelCount)) / sound->rate;
                largestError = std::max(largestError, std::abs(decoded[i] - sampleAt(seconds)));
            }
            EXPECT_LT(largestError, 800) << channelCount << " channels, fades out: " << fadesOut;
            if (fadesOut) EXPECT_LT(std::abs(decoded.back()), 30);
            for (std::size_t length = 0; length < bytes.size(); length += 997)
                EXPECT_THROW(Sound::Read(std::string_view(bytes).substr(0, length)), CorruptDataError);
        }
}
