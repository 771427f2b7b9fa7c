/*
 * Synthesises sounds from short JSON descriptions and measures the samples that come out, instead
 * of comparing them with recorded files. Pitch() and Peak() reduce a sound to one number, which
 * the tests compare with limits wide enough for envelopes and random noise. Wrong descriptions
 * must end in a JsonError whose message names the mistake, while extreme but valid numbers must
 * still give a result.
 */
#include "tools/synthesiser.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace engine;

namespace {

// The pitch of a simple tone in hertz: how often it rises above zero in a second.
double Pitch(const Sound& sound) {
    int crossings = 0;
    const auto samples = sound.Samples();
    // A crossing is a negative sample followed by one that is zero or above. A sample of exactly 0
    // counts once, because the next step no longer starts below zero.
    for (std::size_t i = 1; i < samples.size(); ++i) crossings += samples[i - 1] < 0 && samples[i] >= 0;
    // Divides by the whole length, so a quiet end lowers the result: 440 crossings in 1.02 seconds
    // give about 431 hertz. The tolerances of the callers allow for this.
    return crossings / sound.Seconds();
}

// Returns the largest distance from zero in either direction, or 0 for a sound without samples.
int Peak(const Sound& sound) {
    int peak = 0;
    for (const int sample : sound.Samples()) peak = std::max(peak, std::abs(sample));
    return peak;
}

}  // namespace

TEST(Synthesiser, PlaysNotesWithTheirPitchAndLength) {
    // At a tempo of 60, a note of one beat lasts one second. A4 is 440 hertz, and Eb5 is six
    // semitones higher: 440 * 2^(6/12) is about 622.
    const auto sounds = tools::SynthesiseSounds(R"({
        "instruments": [{"name": "tone", "layers": [{"attack": 0.01, "decay": 1, "sustain": 1, "release": 0.01}]}],
        "sounds": [{"names": ["a4"], "tempo": 60, "play": [{"instrument": "tone", "notes": ["A4/1"]}]},
                   {"names": ["eb5"], "tempo": 60, "play": [{"instrument": "tone", "notes": ["Eb5/1"]}]},
                   {"names": ["loop"], "tempo": 120, "loop": true, "stereo": true, "seconds": 2,
                    "reverbVolume": 0.3,
                    "play": [{"instrument": "tone", "notes": ["C4+E4/1 -"], "repetitions": 2}]}]})");
    // The lines below use fixed indices, so the test must stop here if a sound is missing.
    ASSERT_EQ(sounds.size(), 3u);
    EXPECT_EQ(sounds[0]->name, "a4");
    EXPECT_NEAR(sounds[0]->Seconds(), 1, 0.03);
    EXPECT_NEAR(Pitch(*sounds[0]), 440, 10);
    EXPECT_NEAR(Pitch(*sounds[1]), 622, 15);
    EXPECT_EQ(sounds[2]->channelCount, 2);
    // The loop has a much smaller tolerance than the single note: reverb must not make it longer,
    // or its repetitions would drift out of time.
    EXPECT_NEAR(sounds[2]->Seconds(), 2, 1e-3);
}

TEST(Synthesiser, DoesNotClipAtAnyLevel) {
    for (const int level : {-30, -12, 0, 20}) {
        // Two names for one description give two sounds, which are compared below.
        const auto sounds = tools::SynthesiseSounds(
            R"({"sounds": [{"names": ["shot", "shot2"], "level": )" + std::to_string(level) +
            R"(, "layers": [{"wave": "Noise", "decay": 0.1, "variation": 0.2}]}]})");
        constexpr int kClippedPeak = 32500;
        EXPECT_LT(Peak(*sounds[0]), kClippedPeak) << level;
        // The lower limit keeps the synthesiser from avoiding clipping by making everything nearly
        // silent. Only the level of -30 may be as quiet as 1000.
        EXPECT_GT(Peak(*sounds[0]), level < -20 ? 1000 : 8000) << "too quiet at level " << level;
        EXPECT_NE(sounds[0]->Samples(), sounds[1]->Samples()) << "both variants of the sound are the same";
        // A sound that stops far from zero jumps to silence, which is heard as a click.
        EXPECT_LT(std::abs(sounds[0]->Samples().back()), 100) << "the sound ends with a click";
    }
}

TEST(Synthesiser, ReportsMistakesInDescriptions) {
    // Each case is a description and a part of the message that it must cause.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"sounds": [{"names": ["a"], "play": [{"instrument": "tuba"}]}]})",
         "a: there is no instrument \"tuba\""},
        {R"({"instruments": [{"name": "i", "layers": [{}]}],
             "sounds": [{"names": ["a"], "play": [{"instrument": "i", "notes": ["H4"]}]}]})",
         "\"H4\" is no note"},
        {R"({"instruments": [{"name": "i", "layers": [{}]}],
             "sounds": [{"names": ["a"], "play": [{"instrument": "i", "notes": ["C4/0"]}]}]})",
         "\"C4/0\" needs a length above 0"},
        {R"({"instruments": [{"name": "i"}],
             "sounds": [{"names": ["a"], "play": [{"instrument": "i", "notes": ["C4/1e30 C4"], "repetitions": 999999}]}]})",
         "too long"},
        {R"({"sounds": [{"names": ["a"], "layers": [{"volum": 1}]}]})", "unknown key \"volum\""},
    };
    for (const auto& [description, message] : cases) {
        try {
            tools::SynthesiseSounds(description);
            // Only reached if nothing was thrown. It doesn't end the test, so the other cases are
            // still tried.
            ADD_FAILURE() << "no mistake was found in " << description;
        } catch (const JsonError& error) {
            // Searches for a part of the message, so that the error may also say where the mistake
            // is.
            EXPECT_NE(std::string(error.what()).find(message), std::string::npos) << error.what();
        }
    }
    // Extreme numbers may lead to a strange sound, but the synthesiser must not hang.
    tools::SynthesiseSounds(
        R"({"sounds": [{"names": ["a"], "seconds": 0.2, "layers": [{"startHertz": 1e9, "endHertz": 1,
        "glide": 0, "decay": 0, "lowPassHertz": -5, "highPassHertz": 1e9, "resonance": 0, "fmDepth": 1e9,
        "repetitions": 3, "repetitionInterval": -1, "delay": -3, "variation": 9}]}]})");
}
