#include "tools/synthesiser.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <optional>

#include "tools/speech.h"
#include "tools/strict_json.h"

using namespace engine;

namespace tools {

namespace {

constexpr int kSampleRate = 32000;
constexpr float kSampleDuration = 1.0f / kSampleRate;  // seconds
constexpr float kMaxPhaseStep = 0.45f;  // oscillations per sample; from 0.5, a tone can't be represented
constexpr float kTwoPi = 6.2831853f;
constexpr float kMaxSeconds = 180;
constexpr float kFlatResonance = 0.7f;  // with this, a filter amplifies none of the frequencies
// The pitch of sounds without notes. This pitch only matters to layers without a pitch of their own.
constexpr float kDefaultHertz = 440;

// ---- descriptions, with the names that sources use ----

// A simple sound. An instrument or a noise consists of several layers, which are played at the same time.
struct Layer {
    enum class Wave : int { Sine, Triangle, Saw, Square, Noise, String, Speech };

    Wave wave = Wave::Sine;
    float delay = 0;  // seconds after the beginning of the note
    float volume = 1;
    float pan = 0;          // from -1 for left to 1 for right
    float attack = 0.002f;  // seconds from silence to full volume
    float decay = 0.2f;     // seconds from full volume to `sustain`
    float sustain = 0;      // volume until the note ends
    float duration = 0;     // seconds for which the layer holds each note; 0: as long as the note is
    float release = 0.05f;  // seconds to silence after the note

    float startHertz = 0;  // the pitch of all notes; 0: the pitch depends on the note
    float endHertz = 0;    // the pitch glides from `startHertz` to this; 0: it stays the same
    float glide = 0.05f;   // seconds until most of the way to `endHertz` is done
    float pitchRatio = 1;  // without `startHertz`: factor of the note's pitch

    float highPassHertz = 0;    // removes lower frequencies; 0: none
    float lowPassHertz = 0;     // removes higher frequencies; 0: none
    float lowPassEndHertz = 0;  // what `lowPassHertz` changes to; 0: it stays the same
    float lowPassGlide = 0.1f;  // seconds until most of the change to `lowPassEndHertz` is done
    float resonance = 0.7f;  // above 0.7, frequencies near `highPassHertz` and `lowPassHertz` are amplified

    float fmDepth = 0;                        // frequency modulation, for bells, metal and electric pianos
    float fmRatio = 1;                        // the modulating frequency, as a factor of the pitch
    float fmDecay = 0.3f;                     // seconds until the modulation has faded
    float vibratoDepth = 0, vibratoRate = 5;  // semitones, hertz
    float distortion = 0;

    int unisonVoices = 1;             // how often the layer is played at once, slightly out of tune
    float detune = 0.1f;              // semitones from the lowest of these voices to the highest
    int repetitions = 1;              // how often the layer is played for each note
    float repetitionInterval = 0.1f;  // seconds
    float variation = 0;              // fraction by which pitch, volume and time differ at random
    std::string vowels = {};          // filters the wave like a mouth that forms these one after another
    Speaker speaker = {};             // reads the text of "say"
    bool startsAtNoteEnd = false;     // instead of at the beginning of the note or the text
    std::vector<float> speech = {};   // the spoken text as samples; computed here, so sources can't set it
    HAS_FIELDS(Layer)
};
FIELDS_EXCEPT(1, Layer, void, wave, delay, volume, pan, attack, decay, sustain, duration, release, startHertz,
              endHertz, glide, pitchRatio, highPassHertz, lowPassHertz, lowPassEndHertz, lowPassGlide,
              resonance, fmDepth, fmRatio, fmDecay, vibratoDepth, vibratoRate, distortion, unisonVoices,
              detune, repetitions, repetitionInterval, variation, vowels, speaker, startsAtNoteEnd)

struct Instrument {
    std::string name;
    std::vector<Layer> layers;
    HAS_FIELDS(Instrument)
};
FIELDS(Instrument, void, name, layers)

// What one instrument plays in a piece of music.
struct MusicPart {
    std::string instrument;
    std::vector<std::string> notes{"x"};
    std::string say;      // a text to read aloud instead of notes
    float startBeat = 0;  // beats after the beginning
    int repetitions = 1;
    float volume = 1;
    HAS_FIELDS(MusicPart)
};
FIELDS(MusicPart, void, instrument, notes, say, startBeat, repetitions, volume)

// A gunshot. It begins with a sharp crack, followed by the blast, and ends with an echo that rolls away.
struct Gunshot {
    float weight = 0;            // the shot's power, see Power()
    float crackVolume = 0.5f;    // the louder the crack, the sharper the beginning
    float blastHertz = 700;      // pitch of the blast, by which players recognise a gun
    float blastSeconds = 0.12f;  // length of the blast
    float echoSeconds = 1.5f;    // length of the rolling echo
    float actionHertz = 2800;    // pitch of the moving metal parts; 0: there are none
    float actionVolume = 0.1f;   // volume of the moving metal parts
    float ringHertz = 0;         // pitch of a barrel that rings like a bell; 0: it doesn't
    float hollowVolume = 0;      // volume of a hollow sound, as from a launcher's tube

    // Returns 0.2 for a small pistol, and 1 for a gun that shakes the ground.
    float Power() const { return weight; }
    // Returns whether the sound has a shot at all. Without the key "shot", the power is 0.
    bool Exists() const { return Power() > 0; }
    HAS_FIELDS(Gunshot)
};
FIELDS(Gunshot, void, weight, crackVolume, blastHertz, blastSeconds, echoSeconds, actionHertz, actionVolume,
       ringHertz, hollowVolume)

struct SoundDescription {
    std::vector<std::string> names;
    std::vector<Layer> layers;
    Gunshot shot;
    std::vector<MusicPart> play;
    float tempo = 100;  // beats per minute
    float seconds = 0;  // length of the sound; 0: until everything has faded away
    bool stereo = false;
    bool loop = false;              // what is still heard at the end continues at the beginning
    float reverbVolume = 0;         // 0: no reverb
    float reverbSeconds = 0.5f;     // how long the reverb is heard
    std::vector<float> echoDelays;  // seconds after which distant walls echo the sound
    float level = -16;              // decibels of the loudest moment
    HAS_FIELDS(SoundDescription)
};
FIELDS(SoundDescription, void, names, layers, shot, play, tempo, seconds, stereo, loop, reverbVolume,
       reverbSeconds, echoDelays, level)

struct SoundFile {
    std::vector<Instrument> instruments;
    std::vector<SoundDescription> sounds;
    HAS_FIELDS(SoundFile)
};
FIELDS(SoundFile, void, instruments, sounds)

// ---- tools for signals ----

// An xorshift generator. The standard library's numbers could differ from machine to machine.
struct RandomGenerator {
    std::uint32_t state;  // must not be 0

    float Between(float min, float max) {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        constexpr float kRange = 1 << 24;  // a float can hold the upper 24 bits exactly
        return min + (max - min) * (static_cast<float>(state >> 8) / kRange);
    }
};

// Like value - std::floor(value), which is slow without the help of newer processors.
float FractionalPart(float value) {
    const float fraction = value - static_cast<float>(static_cast<int>(value));
    return fraction < 0 ? fraction + 1 : fraction;
}

// Returns the sine of a phase from 0 to 1. The table makes it four times as fast as std::sin, and the
// synthesiser spends most of its time in this function.
float SineOfPhase(float phase) {
    constexpr std::size_t kTableSize = 2048;
    static const auto table = [] {
        std::array<float, kTableSize + 1> sines;
        for (std::size_t i = 0; i <= kTableSize; ++i)
            sines[i] = std::sin(kTwoPi * static_cast<float>(i) / kTableSize);
        return sines;
    }();
    const float position = FractionalPart(phase) * kTableSize;
    const std::size_t index = std::min(static_cast<std::size_t>(position), kTableSize - 1);
    return table[index] + (table[index + 1] - table[index]) * (position - static_cast<float>(index));
}

// Returns the factor by which a tone's frequency grows when it rises by so many semitones.
float SemitonesToFrequencyRatio(float semitones) { return std::exp2(semitones / 12); }

struct StereoBuffer {
    std::vector<float> left, right;  // equally long

    void GrowTo(std::size_t length) {
        if (length <= left.size()) return;
        left.resize(length);
        right.resize(length);
    }
    float Peak() const {
        float peak = 1e-9f;  // not 0, because callers divide by the peak
        for (const auto* channel : {&left, &right})
            for (const float sample : *channel) peak = std::max(peak, std::abs(sample));
        return peak;
    }
};

// A state-variable filter. It divides a signal into the frequencies below, around and above a limit, and
// stays stable while the limit changes.
struct Filter {
    float frequency = 0;           // the limit as the filter needs it: tan(pi * hertz / sample rate)
    float damping = 1;             // the smaller, the louder are the frequencies around `frequency`
    float scale = 0;               // follows from `frequency` and `damping`
    float state1 = 0, state2 = 0;  // what the filter remembers of earlier samples

    void Set(float hertz, float resonance) {
        frequency =
            std::tan(kTwoPi / 2 * std::clamp(hertz, 20.0f, kSampleRate * kMaxPhaseStep) / kSampleRate);
        damping = 1 / std::max(resonance, 0.1f);
        scale = 1 / (1 + frequency * (frequency + damping));
    }

    struct Bands {
        float low, middle, high;
    };
    // Splits the signal's next sample into low, middle and high frequencies. The two states carry over what
    // the filter needs from earlier samples, so each sample must be passed once and in order.
    Bands Split(float sample) {
        const float middle = scale * (state1 + frequency * (sample - state2));
        const float low = state2 + frequency * middle;
        state1 = 2 * middle - state1;
        state2 = 2 * low - state2;
        return {low, middle, sample - damping * middle - low};
    }
    float LowPass(float sample) { return Split(sample).low; }
    float HighPass(float sample) { return Split(sample).high; }
};

// ---- one layer ----

// Returns the hertz of the three formants by which a vowel is recognised.
constexpr std::array<float, 3> FormantFrequencies(char vowel) {
    switch (vowel) {
        case 'e':
            return {400, 1800, 2600};
        case 'i':
            return {290, 2250, 3000};
        case 'o':
            return {460, 850, 2700};
        case 'u':
            return {330, 750, 2500};
        default:  // 'a', and unknown letters
            return {780, 1200, 2700};
    }
}

// Returns what to add to a saw or square wave near its jump at phase 0, so that the jump becomes smooth. A
// hard jump would be heard as noise (aliasing), because it contains frequencies that are too high for the
// sample rate. The method is known as PolyBLEP.
float AntiAliasingCorrection(float phase, float phaseStep) {
    if (phase < phaseStep) {
        const float offset = phase / phaseStep;  // samples since the jump
        return offset + offset - offset * offset - 1;
    }
    if (phase > 1 - phaseStep) {
        const float offset = (phase - 1) / phaseStep;  // samples until the jump, below 0
        return offset * offset + offset + offset + 1;
    }
    return 0;
}

// Plays one note of a layer, sample by sample. A layer with several unison voices needs an object for each.
class Voice {
public:
    // Prepares the voice for a note. A note without a length lasts until the layer has faded. A layer with a
    // sustain volume would never fade, so its note ends after the decay.
    Voice(const Layer& layer, float hertz, float noteSeconds, RandomGenerator& random)
        : layer_(layer), hertz_(hertz), noteSeconds_(noteSeconds), random_(random) {
        if (!(noteSeconds > 0)) noteSeconds_ = layer.sustain > 0 ? layer.attack + layer.decay : kMaxSeconds;
        if (layer.unisonVoices > 1) phase_ = random.Between(0, 1);
        if (layer.wave == Layer::Wave::String) PluckString();
        if (layer.highPassHertz > 0) highPass_.Set(layer.highPassHertz, layer.resonance);
    }

    // Returns the next sample, or null when the sound has faded away. To save time, pitch and filters only
    // change once per control interval, and the volume is interpolated in between.
    std::optional<float> NextSample() {
        const bool isNewInterval = sampleIndex_ % kControlInterval == 0;
        if (isNewInterval) {
            const float time = static_cast<float>(sampleIndex_) * kSampleDuration;
            SetIntervalVolumes(time);
            if (HasFadedAway(time)) return std::nullopt;
            UpdatePitchAndFilters(time);
        }
        const float sample = ApplyFilters(NextWaveSample()) * InterpolatedVolume();
        ++sampleIndex_;
        return sample;
    }

private:
    static constexpr int kControlInterval = 16;  // samples after which volume, pitch and filters are updated
    static constexpr float kSilenceThreshold = 0.0007f;
    static constexpr float kDecayRate = 5;  // exp(-5) is 0.7 %, so a layer is silent when its decay ends

    // Computes the volumes at the beginning and at the end of the control interval that starts now.
    void SetIntervalVolumes(float time) {
        const bool isFirstInterval = sampleIndex_ == 0;
        intervalStartVolume_ = isFirstInterval ? VolumeAt(time) : intervalEndVolume_;
        intervalEndVolume_ = VolumeAt(time + kControlInterval * kSampleDuration);
    }

    // A layer is also silent when its attack begins, but then becomes louder.
    bool HasFadedAway(float time) const {
        return intervalStartVolume_ < kSilenceThreshold && time > layer_.attack;
    }

    // Returns the volume of the current sample. The volume changes evenly during a control interval, because
    // sudden changes would be heard.
    float InterpolatedVolume() const {
        const float fraction = static_cast<float>(sampleIndex_ % kControlInterval) / kControlInterval;
        return intervalStartVolume_ + (intervalEndVolume_ - intervalStartVolume_) * fraction;
    }

    // Returns the volume that the layer's attack, decay, sustain and release give at a time after the note's
    // start.
    float VolumeAt(float time) const {
        if (time < layer_.attack) return time / layer_.attack;
        const float decayed = (time - layer_.attack) / std::max(layer_.decay, 0.001f);
        float volume = layer_.sustain + (1 - layer_.sustain) * std::exp(-kDecayRate * decayed);
        if (time > noteSeconds_)
            volume *= std::exp(-kDecayRate * (time - noteSeconds_) / std::max(layer_.release, 0.001f));
        return volume;
    }

    // Distorts a sample of the bare wave, and removes the frequencies that the layer shouldn't have.
    float ApplyFilters(float wave) {
        const float distortion = layer_.distortion;
        if (distortion > 0) wave = std::tanh(wave * (1 + distortion)) / std::tanh(1 + distortion);
        if (!layer_.vowels.empty()) wave = FormVowel(wave);
        if (layer_.lowPassHertz > 0) wave = lowPass_.LowPass(wave);
        if (layer_.highPassHertz > 0) wave = highPass_.HighPass(wave);
        return wave;
    }

    // Updates what changes slowly: the pitch, the strength of the frequency modulation, and the filters.
    void UpdatePitchAndFilters(float time) {
        if (layer_.fmDepth > 0)
            currentFmDepth_ = layer_.fmDepth * std::exp(-kDecayRate * time / layer_.fmDecay);
        currentHertz_ = hertz_ * GlideFactor(time) * VibratoFactor(time);
        if (layer_.lowPassHertz > 0) {
            const float endHertz = layer_.lowPassEndHertz > 0 ? layer_.lowPassEndHertz : layer_.lowPassHertz;
            const float remaining = std::exp(-time / layer_.lowPassGlide);  // fraction of the way
            lowPass_.Set(endHertz + (layer_.lowPassHertz - endHertz) * remaining, layer_.resonance);
        }
        if (!layer_.vowels.empty()) UpdateVowel(time);
    }

    // Returns the factor by which the pitch has changed on its way from `startHertz` to `endHertz`.
    float GlideFactor(float time) const {
        const bool glides = layer_.startHertz > 0 && layer_.endHertz > 0;
        if (!glides) return 1;
        return 1 + (layer_.endHertz / layer_.startHertz - 1) * (1 - std::exp(-time / layer_.glide));
    }

    // Returns the factor by which the vibrato changes the pitch.
    float VibratoFactor(float time) const {
        if (!(layer_.vibratoDepth > 0)) return 1;
        const float strength = std::min(time * 4, 1.0f);  // grows during the first quarter of a second
        return SemitonesToFrequencyRatio(layer_.vibratoDepth * SineOfPhase(layer_.vibratoRate * time) *
                                         strength);
    }

    // Moves the formants from one vowel to the next, evenly over the length of the note.
    void UpdateVowel(float time) {
        constexpr float kResonance = 9;
        const std::size_t last = layer_.vowels.size() - 1;
        // Between 0 for the first vowel and `last` for the last one, which is never quite reached.
        const float position =
            std::min(time / std::max(noteSeconds_, 0.01f), 0.999f) * static_cast<float>(last);
        const auto index = static_cast<std::size_t>(position);
        const auto current = FormantFrequencies(layer_.vowels[index]);
        const auto next = FormantFrequencies(layer_.vowels[std::min(index + 1, last)]);
        for (std::size_t i = 0; i < formants_.size(); ++i)
            formants_[i].Set(std::lerp(current[i], next[i], FractionalPart(position)), kResonance);
    }

    // Removes all frequencies from the wave except those around the vowel's three formants, so that the wave
    // sounds like that vowel.
    float FormVowel(float wave) {
        constexpr std::array<float, 3> kVolumes{1, 0.9f, 0.7f};
        float vowel = 0;
        for (std::size_t i = 0; i < formants_.size(); ++i)
            vowel += formants_[i].Split(wave).middle * kVolumes[i];
        return vowel;
    }

    // Returns the next sample of the bare wave, without filters and volume. The phase is the position within
    // an oscillation, from 0 to 1.
    float NextWaveSample() {
        // A higher pitch than kMaxPhaseStep allows would be heard as a wrong, lower one.
        const float phaseStep = std::min(currentHertz_ * kSampleDuration, kMaxPhaseStep);
        phase_ = FractionalPart(phase_ + phaseStep);
        switch (layer_.wave) {
            case Layer::Wave::Noise:
                return random_.Between(-1, 1);
            case Layer::Wave::Saw:
                return SawSample(phaseStep);
            case Layer::Wave::Square:
                return SquareSample(phaseStep);
            case Layer::Wave::Triangle:
                return TriangleSample();
            case Layer::Wave::String:
                return NextStringSample(phaseStep);
            case Layer::Wave::Speech:
                return SpeechSample();
            case Layer::Wave::Sine:
            default:
                return NextSineSample(phaseStep);
        }
    }

    // Returns a sample of a saw wave, which rises evenly, and jumps down at phase 0.
    float SawSample(float phaseStep) const {
        return 2 * phase_ - 1 - AntiAliasingCorrection(phase_, phaseStep);
    }

    float TriangleSample() const { return 4 * std::abs(phase_ - 0.5f) - 1; }

    // Returns a sample of a square wave, which jumps up at phase 0, and down half an oscillation later.
    float SquareSample(float phaseStep) const {
        const bool isUpperHalf = phase_ < 0.5f;
        const float phaseSinceJumpDown = isUpperHalf ? phase_ + 0.5f : phase_ - 0.5f;
        return (isUpperHalf ? 1.0f : -1.0f) + AntiAliasingCorrection(phase_, phaseStep) -
               AntiAliasingCorrection(phaseSinceJumpDown, phaseStep);
    }

    // Returns the current sample of the text that the layer speaks, or silence after the text.
    float SpeechSample() const {
        const auto index = static_cast<std::size_t>(sampleIndex_);
        return index < layer_.speech.size() ? layer_.speech[index] : 0;
    }

    // Returns a sample of a sine wave. With frequency modulation, a second, unheard wave moves the phase back
    // and forth, which adds overtones like those of a bell.
    float NextSineSample(float phaseStep) {
        float phaseOffset = 0;  // radians
        if (layer_.fmDepth > 0) {
            modulatorPhase_ = FractionalPart(modulatorPhase_ + phaseStep * layer_.fmRatio);
            phaseOffset = currentFmDepth_ * SineOfPhase(modulatorPhase_);
        }
        return SineOfPhase(phase_ + phaseOffset / kTwoPi);
    }

    // Starts the sound of a plucked string, like a guitar's, by filling the string's buffer with noise. In
    // the Karplus-Strong method, noise runs round a buffer that is as long as one oscillation. Each round
    // smooths the noise a little, so that it turns into a fading tone.
    void PluckString() {
        string_.resize(static_cast<std::size_t>(std::clamp(kSampleRate / hertz_, 4.0f, 4000.0f)));
        float previous = 0;
        for (float& sample : string_) {
            sample = previous * 0.4f + random_.Between(-1, 1) * 0.6f;  // softer than plain noise
            previous = sample;
        }
    }

    // Returns the next sample of a plucked string, and moves on in the string's buffer. Each sample that is
    // passed becomes the average of itself and the next sample, and a little softer, so that the tone fades.
    float NextStringSample(float phaseStep) {
        constexpr float kLoudness = 0.996f;  // what is left of the volume after each oscillation
        stringFraction_ += phaseStep * static_cast<float>(string_.size());
        while (stringFraction_ >= 1) {
            stringFraction_ -= 1;
            const std::size_t next = (stringIndex_ + 1) % string_.size();
            string_[stringIndex_] = kLoudness * (0.5f * string_[stringIndex_] + 0.5f * string_[next]);
            stringIndex_ = next;
        }
        const std::size_t next = (stringIndex_ + 1) % string_.size();
        return std::lerp(string_[stringIndex_], string_[next], stringFraction_);
    }

    const Layer& layer_;
    const float hertz_;  // the pitch at the beginning
    float noteSeconds_;
    RandomGenerator& random_;
    int sampleIndex_ = 0;                                    // index of the sample to compute next
    float intervalStartVolume_ = 0, intervalEndVolume_ = 0;  // volumes in this control interval
    float currentHertz_ = 0;                                 // the pitch with glide and vibrato
    float phase_ = 0;                                        // position within an oscillation, from 0 to 1
    float currentFmDepth_ = 0, modulatorPhase_ = 0;
    Filter lowPass_, highPass_;
    std::array<Filter, 3> formants_;
    std::vector<float> string_;    // samples of a string's oscillation
    std::size_t stringIndex_ = 0;  // the sample of `string_` that is played now
    float stringFraction_ = 0;     // from 0 to 1, how far the playback is on its way to the next sample
};

struct LayerLimits {
    float Layer::* member;
    float min, max;
};

// Limits the numbers of a layer to ranges in which the synthesiser neither hangs nor divides by zero.
Layer ClampValues(Layer layer) {
    constexpr float kMaxHertz = 15000;
    constexpr LayerLimits kLimits[] = {
        // seconds
        {&Layer::delay, 0, kMaxSeconds},
        {&Layer::attack, 0.0002f, 60},
        {&Layer::decay, 0.001f, kMaxSeconds},
        {&Layer::glide, 0.001f, 60},
        {&Layer::lowPassGlide, 0.001f, 60},
        {&Layer::fmDecay, 0.001f, kMaxSeconds},
        {&Layer::repetitionInterval, 0, kMaxSeconds},
        // hertz
        {&Layer::startHertz, 0, kMaxHertz},
        {&Layer::endHertz, 0, kMaxHertz},
        {&Layer::vibratoRate, 0, 100},
        // semitones
        {&Layer::vibratoDepth, 0, 24},
        {&Layer::detune, -24, 24},
        // factors
        {&Layer::volume, 0, 100},
        {&Layer::sustain, 0, 1},
        {&Layer::pitchRatio, 0.01f, 64},
        {&Layer::fmDepth, 0, 100},
        {&Layer::fmRatio, 0, 100},
        {&Layer::distortion, 0, 100},
        {&Layer::variation, 0, 0.9f},
        {&Layer::resonance, 0.1f, 50},
    };
    for (const auto& [member, min, max] : kLimits) layer.*member = std::clamp(layer.*member, min, max);
    return layer;
}

struct Note {
    float start = 0;  // seconds
    float hertz = kDefaultHertz;
    float seconds = 0;  // 0: until the layer has faded
    float volume = 1;
};

// Adds the samples of a voice to the mix, until the voice is silent.
void MixVoice(Voice voice, float start, float leftVolume, float rightVolume, StereoBuffer& mix) {
    constexpr std::size_t kGrowth = kSampleRate / 4;  // the buffer grows in large steps, not with each sample
    auto position = static_cast<std::size_t>(std::clamp(start, 0.0f, kMaxSeconds) * kSampleRate);
    for (; position < kMaxSeconds * kSampleRate; ++position) {
        const std::optional<float> sample = voice.NextSample();
        if (!sample) return;
        if (position >= mix.left.size()) mix.GrowTo(position + kGrowth);
        mix.left[position] += *sample * leftVolume;
        mix.right[position] += *sample * rightVolume;
    }
}

// Returns for how many seconds a layer plays a note, or 0 if the layer plays until it has faded.
float NoteLength(const Layer& layer, const Note& note) {
    if (layer.duration > 0) return layer.duration;
    return layer.startsAtNoteEnd ? 0 : note.seconds;
}

// Returns where a voice is between the first one, at -1, and the last one, at 1. A single voice is at 0.
float SpreadPosition(int voice, int voiceCount) {
    if (voiceCount == 1) return 0;
    return 2 * static_cast<float>(voice) / static_cast<float>(voiceCount - 1) - 1;
}

// Adds a note to the mix, played by all unison voices of a layer at once. The voices sound like several
// instruments, because they are slightly out of tune, and spread from left to right.
void RenderUnisonVoices(const Layer& layer, const Note& note, RandomGenerator& random, StereoBuffer& mix) {
    constexpr float kPanSpread = 0.6f;
    constexpr int kMaxVoices = 9;
    const int voiceCount = std::clamp(layer.unisonVoices, 1, kMaxVoices);
    // The square root makes all voices together as loud as a single one. The voices are out of tune, so their
    // powers add up, and not their amplitudes.
    const float volume = note.volume / std::sqrt(static_cast<float>(voiceCount));
    for (int i = 0; i < voiceCount; ++i) {
        // From -1 for the first voice to 1 for the last one.
        const float spreadPosition = SpreadPosition(i, voiceCount);
        const float pan = std::clamp(layer.pan + spreadPosition * kPanSpread, -1.0f, 1.0f);  // -1: left
        const float leftVolume = volume * std::min(1 - pan, 1.0f);
        const float rightVolume = volume * std::min(1 + pan, 1.0f);
        // `detune` is the distance between the lowest and the highest voice.
        const float hertz = note.hertz * SemitonesToFrequencyRatio(layer.detune / 2 * spreadPosition);
        MixVoice(Voice(layer, hertz, note.seconds, random), note.start, leftVolume, rightVolume, mix);
    }
}

// A layer can play each note several times. Returns the note for one of these times, where `repetition` 0 is
// the first. Start, pitch and volume vary a little, so that the repetitions sound natural.
Note MakeRepetition(const Layer& layer, const Note& note, int repetition, RandomGenerator& random) {
    // Calls in another order would change all sounds, because each call takes the next random number.
    const auto nextRandomFactor = [&] { return 1 + random.Between(-layer.variation, layer.variation); };
    const float undelayedStart = note.start + (layer.startsAtNoteEnd ? note.seconds : 0);
    const float delay = layer.delay * nextRandomFactor();
    const float repetitionDelay =
        static_cast<float>(repetition) * layer.repetitionInterval * nextRandomFactor();
    const bool hasOwnPitch = layer.startHertz > 0;
    const float hertz = hasOwnPitch ? layer.startHertz : note.hertz * layer.pitchRatio;
    Note repeatedNote;
    repeatedNote.start = undelayedStart + delay + repetitionDelay;
    repeatedNote.hertz = hertz * nextRandomFactor();
    repeatedNote.seconds = NoteLength(layer, note);
    repeatedNote.volume = note.volume * layer.volume * nextRandomFactor();
    return repeatedNote;
}

// Adds a note to the mix, played by one layer of an instrument. The layer can repeat the note, for sounds
// like rattling.
void RenderLayer(const Layer& unclampedLayer, const Note& note, RandomGenerator& random, StereoBuffer& mix) {
    const Layer layer = ClampValues(unclampedLayer);
    const int repetitions = std::clamp(layer.repetitions, 1, 200);
    for (int repetition = 0; repetition < repetitions; ++repetition)
        RenderUnisonVoices(layer, MakeRepetition(layer, note, repetition, random), random, mix);
}

// ---- music and speech ----

// Returns how many semitones a note without an accidental is above the C of its octave, or null if the letter
// is no note.
std::optional<int> SemitonesAboveC(char letter) {
    switch (letter) {
        case 'C':
            return 0;
        case 'D':
            return 2;
        case 'E':
            return 4;
        case 'F':
            return 5;
        case 'G':
            return 7;
        case 'A':
            return 9;
        case 'B':
            return 11;
        default:
            return std::nullopt;
    }
}

// Returns how many semitones a note like "A4", "F#3" or "Eb5" is above A4. The note consists of a letter,
// perhaps an accidental ("#" or "b"), and the octave.
int SemitonesAboveA4(std::string_view note) {
    const auto letterSemitones = note.empty() ? std::nullopt : SemitonesAboveC(note[0]);
    std::string_view octave = note.substr(std::min<std::size_t>(1, note.size()));
    const int accidental = octave.starts_with('#') ? 1 : octave.starts_with('b') ? -1 : 0;  // semitones
    if (accidental != 0) octave.remove_prefix(1);
    const bool hasOctave = octave.size() == 1 && octave[0] >= '0' && octave[0] <= '8';
    if (!letterSemitones || !hasOctave)
        throw JsonError('"' + std::string(note) + "\" is no note: write it like A4, F#3 or Eb5");
    constexpr int kSemitonesPerOctave = 12, kSemitonesOfA = 9;
    return (octave[0] - '4') * kSemitonesPerOctave + *letterSemitones + accidental - kSemitonesOfA;
}

// Returns the frequency of a pitch like "A4". Drums have no pitch, and play the note "x".
float PitchToHertz(std::string_view pitch) {
    constexpr float kHertzOfA4 = 440;
    if (pitch == "x") return kDefaultHertz;
    return kHertzOfA4 * SemitonesToFrequencyRatio(static_cast<float>(SemitonesAboveA4(pitch)));
}

// Returns the parts of a text between the separators, without empty parts.
std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    while (!text.empty()) {
        const auto end = std::min(text.find(separator), text.size());
        if (end > 0) parts.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parts;
}

// Adds a spoken text to the mix. Those layers of the instrument that are voices read the text aloud. The
// other layers, like the noise of a radio, play a note that is as long as the text.
void RenderSpeech(const MusicPart& part, std::vector<Layer> layers, float start, RandomGenerator& random,
                  StereoBuffer& mix) {
    float seconds = 0;
    for (Layer& layer : layers) {
        if (layer.wave != Layer::Wave::Speech) continue;
        layer.speech = SynthesiseSpeech(part.say, layer.speaker, kSampleRate);
        seconds = std::max(seconds, static_cast<float>(layer.speech.size()) * kSampleDuration);
    }
    for (const Layer& layer : layers)
        RenderLayer(layer, {.start = start, .seconds = seconds, .volume = part.volume}, random, mix);
}

struct ParsedNote {
    std::string_view pitch, vowels;
};

// Divides a note like "C4:ao" into the pitch and the vowels to sing it with. Most notes have no vowels.
ParsedNote ParseNote(std::string_view text) {
    const std::size_t colon = text.find(':');
    if (colon == text.npos) return {.pitch = text, .vowels = {}};
    return {.pitch = text.substr(0, colon), .vowels = text.substr(colon + 1)};
}

// Adds notes like "C4+E4" to the mix, all at once. "-" is a rest. In a note like "C4:ao", the vowels after
// the colon replace the vowels of layers that sing. `noteWithoutPitch` has the start, length and volume of
// all notes.
void RenderChord(std::string_view chord, const Instrument& instrument, const Note& noteWithoutPitch,
                 RandomGenerator& random, StereoBuffer& mix) {
    for (const std::string_view noteText : Split(chord, '+')) {
        const bool isRest = noteText == "-";
        if (isRest) continue;
        const auto [pitch, vowels] = ParseNote(noteText);
        for (Layer layer : instrument.layers) {
            const bool isSinging = !layer.vowels.empty();
            if (isSinging && !vowels.empty()) layer.vowels = vowels;
            Note note = noteWithoutPitch;
            note.hertz = PitchToHertz(pitch);
            RenderLayer(layer, note, random, mix);
        }
    }
}

struct Chord {
    std::string_view notes;  // like "C4+E4"
    float lengthInBeats;
};

// Reads a chord like "C4+E4/2", which lasts for two beats. A chord without a slash has the previous length.
Chord ReadChord(std::string_view text, float previousLengthInBeats) {
    const auto slash = text.find('/');
    if (slash == text.npos) return {text, previousLengthInBeats};
    const std::string_view lengthText = text.substr(slash + 1);
    float lengthInBeats = 0;
    std::from_chars(lengthText.data(), lengthText.data() + lengthText.size(), lengthInBeats);
    if (!(lengthInBeats > 0))
        throw JsonError('"' + std::string(text) + "\" needs a length above 0 after the slash");
    return {text.substr(0, slash), lengthInBeats};
}

// Returns the texts of a part's chords, like "C4/2", "E4+G4" and "-". Each text in the part's `notes` has
// several of them, with spaces in between.
std::vector<std::string_view> SplitIntoChords(const MusicPart& part) {
    std::vector<std::string_view> chords;
    for (const std::string& text : part.notes)
        std::ranges::copy(Split(text, ' '), std::back_inserter(chords));
    return chords;
}

// Adds the chords of a part to the mix one after the other, as often as the part says. "C4+E4/2 G4" plays C4
// and E4 together for two beats, and then G4 for two beats as well, because a chord without a length is as
// long as the chord before.
void RenderNotes(const MusicPart& part, const Instrument& instrument, float secondsPerBeat,
                 RandomGenerator& random, StereoBuffer& mix) {
    constexpr int kMaxRepetitions = 1000;
    const std::vector<std::string_view> chordTexts = SplitIntoChords(part);
    const int repetitions = std::clamp(part.repetitions, 1, kMaxRepetitions);
    float startSeconds = part.startBeat * secondsPerBeat;
    float previousLengthInBeats = 1;  // also kept from one repetition to the next
    for (int repetition = 0; repetition < repetitions; ++repetition)
        for (const std::string_view chordText : chordTexts) {
            const Chord chord = ReadChord(chordText, previousLengthInBeats);
            previousLengthInBeats = chord.lengthInBeats;
            const float seconds = chord.lengthInBeats * secondsPerBeat;
            RenderChord(chord.notes, instrument,
                        {.start = startSeconds, .seconds = seconds, .volume = part.volume}, random, mix);
            startSeconds += seconds;
            if (startSeconds > kMaxSeconds) throw JsonError("the music is too long");
        }
}

// Adds what one instrument plays or says to the mix.
void RenderMusicPart(const MusicPart& part, const std::vector<Instrument>& instruments, float secondsPerBeat,
                     RandomGenerator& random, StereoBuffer& mix) {
    const auto instrument = std::ranges::find(instruments, part.instrument, &Instrument::name);
    if (instrument == instruments.end()) throw JsonError("there is no instrument \"" + part.instrument + '"');
    if (part.say.empty())
        RenderNotes(part, *instrument, secondsPerBeat, random, mix);
    else
        RenderSpeech(part, instrument->layers, part.startBeat * secondsPerBeat, random, mix);
}

// ---- gunshots ----

// The sharp beginning of a shot: a very short noise of high frequencies.
Layer CrackLayer(const Gunshot& shot) {
    return {.wave = Layer::Wave::Noise,
            .volume = 2 * shot.crackVolume,
            .attack = 0.0002f,
            .decay = 0.02f,
            .highPassHertz = 2500,
            .distortion = 2};
}

// The blast after the crack: a noise that begins bright and quickly becomes dull.
Layer BlastLayer(const Gunshot& shot) {
    return {.wave = Layer::Wave::Noise,
            .volume = 0.8f,
            .attack = 0.0008f,
            .decay = 1.6f * shot.blastSeconds,
            .lowPassHertz = std::min(10 * shot.blastHertz, 12000.0f),
            .lowPassEndHertz = 1.6f * shot.blastHertz,
            .lowPassGlide = shot.blastSeconds / 2,
            .distortion = 2};
}

struct BlastTone {
    float pitchRatio;  // factor of the blast's pitch
    float volume;
};

// A narrow band of noise within the blast, which sounds like a tone. Players tell guns apart by its pitch.
// Higher tones are shorter.
Layer BlastToneLayer(const Gunshot& shot, const BlastTone& tone) {
    const float hertz = shot.blastHertz * tone.pitchRatio;
    return {.wave = Layer::Wave::Noise,
            .volume = tone.volume,
            .attack = 0.001f,
            .decay = shot.blastSeconds / tone.pitchRatio * 1.2f,
            .highPassHertz = hertz,
            .lowPassHertz = hertz,
            .resonance = 2.3f,
            .distortion = 1};
}

// The thump of a shot, which is felt more than heard: a falling deep tone. Powerful shots have a louder,
// deeper and longer thump.
Layer ThumpLayer(const Gunshot& shot) {
    const float power = shot.Power();
    return {.wave = Layer::Wave::Sine,
            .volume = 0.3f + 1.7f * power,
            .decay = std::lerp(0.05f, 0.34f, power),
            .startHertz = std::lerp(300.0f, 150.0f, power),
            .endHertz = std::lerp(120.0f, 38.0f, power),
            .glide = std::lerp(0.015f, 0.05f, power),
            .distortion = 1 + power};
}

// The echo that rolls away after a shot: a soft noise that begins a moment later and slowly becomes dull.
Layer RollingEchoLayer(const Gunshot& shot) {
    const float power = shot.Power();
    return {.wave = Layer::Wave::Noise,
            .delay = 0.025f,
            .volume = std::lerp(0.2f, 0.5f, power),
            .attack = 0.03f,
            .decay = shot.echoSeconds,
            .highPassHertz = 160,
            .lowPassHertz = 4 * shot.blastHertz,
            .lowPassEndHertz = std::lerp(1300.0f, 400.0f, power),
            .lowPassGlide = shot.echoSeconds / 3};
}

// Adds the sounds of the metal parts that move in a gun a moment after the shot: a metallic tone and a click.
void AddGunMechanismLayers(const Gunshot& shot, std::vector<Layer>& layers) {
    constexpr float kDelaySeconds = 0.045f;
    layers.push_back({.wave = Layer::Wave::Sine,
                      .delay = kDelaySeconds,
                      .volume = shot.actionVolume,
                      .decay = 0.05f,
                      .startHertz = shot.actionHertz,
                      .fmDepth = 2,
                      .fmRatio = 1.41f});  // not a whole number, so the tone sounds metallic
    layers.push_back({.wave = Layer::Wave::Noise,
                      .delay = kDelaySeconds,
                      .volume = 2 * shot.actionVolume,
                      .decay = 0.018f,
                      .highPassHertz = shot.actionHertz * 0.6f});
}

// Adds the sound of a barrel that rings like a bell.
void AddRingLayers(const Gunshot& shot, std::vector<Layer>& layers) {
    for (const float overtone : {1.0f, 1.59f, 2.41f})  // factors of the pitch, as in a bell
        layers.push_back({.wave = Layer::Wave::Sine,
                          .volume = 0.22f / overtone,
                          .attack = 0.002f,
                          .decay = 0.3f / overtone,
                          .startHertz = shot.ringHertz * overtone});
}

// The hollow sound of a launcher's tube: a falling tone.
Layer TubeResonanceLayer(const Gunshot& shot) {
    return {.wave = Layer::Wave::Triangle,
            .volume = shot.hollowVolume,
            .decay = 0.16f,
            .startHertz = shot.blastHertz,
            .endHertz = shot.blastHertz * 0.45f,
            .glide = 0.03f,
            .distortion = 1};
}

Gunshot ClampValues(Gunshot shot) {
    shot.weight = std::clamp(shot.weight, 0.05f, 1.5f);
    shot.blastHertz = std::clamp(shot.blastHertz, 100.0f, 6000.0f);
    shot.blastSeconds = std::clamp(shot.blastSeconds, 0.01f, 2.0f);
    return shot;
}

// Turns the few numbers that describe a gunshot into layers, which are the simple sounds that the synthesiser
// plays at once. Only some guns have moving metal parts, a barrel that rings or a hollow tube.
std::vector<Layer> GunshotLayers(const Gunshot& shot) {
    // The blast has a second, higher tone, which makes it brighter.
    std::vector<Layer> layers{CrackLayer(shot),
                              BlastLayer(shot),
                              BlastToneLayer(shot, {.pitchRatio = 1, .volume = 2.2f}),
                              BlastToneLayer(shot, {.pitchRatio = 2.7f, .volume = 1}),
                              ThumpLayer(shot),
                              RollingEchoLayer(shot)};
    if (shot.actionHertz > 0) AddGunMechanismLayers(shot, layers);
    if (shot.ringHertz > 0) AddRingLayers(shot, layers);
    if (shot.hollowVolume > 0) layers.push_back(TubeResonanceLayer(shot));
    return layers;
}

// Limits loud parts to about the same volume, as a microphone beside a gun does, so that the blast is as loud
// as the crack.
void CompressVolume(StereoBuffer& mix) {
    constexpr float kStrength = 4;
    const float peak = mix.Peak();
    for (auto* channel : {&mix.left, &mix.right})
        for (float& sample : *channel) sample = peak * std::tanh(kStrength * sample / peak);
}

// Adds the gunshot to the mix, if the sound has one. Then compresses the volume of the whole mix.
void RenderGunshot(const Gunshot& shot, RandomGenerator& random, StereoBuffer& mix) {
    if (!shot.Exists()) return;
    for (const Layer& layer : GunshotLayers(ClampValues(shot))) RenderLayer(layer, {}, random, mix);
    CompressVolume(mix);
}

// ---- echoes and volume ----

// Adds an echo for each delay, which is the time between the original sound and the echo. The delays should
// be in ascending order, because each echo is softer and duller than the one before, as if it came from
// farther away.
void AddEchoes(StereoBuffer& mix, const std::vector<float>& delaysInSeconds) {
    constexpr float kVolumeFactorPerEcho = 0.65f, kLowPassFactorPerEcho = 0.7f;
    constexpr float kResonance = 0.6f, kMaxDelaySeconds = 5;
    const StereoBuffer original = mix;
    float volume = 0.3f, lowPassHertz = 2400;  // volume and filter of the first echo
    for (const float delay : delaysInSeconds) {
        const auto delayInSamples =
            static_cast<std::size_t>(std::clamp(delay, 0.0f, kMaxDelaySeconds) * kSampleRate);
        mix.GrowTo(original.left.size() + delayInSamples);
        Filter leftFilter, rightFilter;
        leftFilter.Set(lowPassHertz, kResonance);
        rightFilter.Set(lowPassHertz, kResonance);
        for (std::size_t i = 0; i < original.left.size(); ++i) {
            mix.left[delayInSamples + i] += volume * leftFilter.LowPass(original.left[i]);
            mix.right[delayInSamples + i] += volume * rightFilter.LowPass(original.right[i]);
        }
        volume *= kVolumeFactorPerEcho;
        lowPassHertz *= kLowPassFactorPerEcho;
    }
}

// Delays a signal by the length of its buffer. In a reverb, that is the time in which sound crosses the room.
// For each sample, call ReadOldestSample() first and then Write().
struct DelayLine {
    std::vector<float> samples;  // a ring buffer
    std::size_t position = 0;    // index of the oldest sample, which comes out next
    float lastOutput = 0;        // the result of the last ReadOldestSample()
    float feedback = 0;          // what is left of a sound's volume after each round through the line

    // Returns the oldest sample, with softer high frequencies.
    float ReadOldestSample() {
        constexpr float kBrightness = 0.55f;  // 1: no high frequencies are lost
        lastOutput += kBrightness * (samples[position] - lastOutput);
        return lastOutput;
    }
    // Replaces the oldest sample by a new one.
    void Write(float sample) {
        samples[position] = sample;
        ++position;
        if (position == samples.size()) position = 0;
    }
};

constexpr std::size_t kDelayLineCount = 8;

// Creates the delay lines for a reverb that is heard for `reverbSeconds`.
std::array<DelayLine, kDelayLineCount> MakeDelayLines(float reverbSeconds) {
    // The lengths are primes, so that the echoes of different lines rarely coincide.
    constexpr std::array<std::size_t, kDelayLineCount> kLengthsInSamples{743,  887,  1031, 1187,
                                                                         1361, 1523, 1693, 1877};
    constexpr float kFinalVolume = 0.001f;  // what is left of a sound at the end of the reverb
    std::array<DelayLine, kDelayLineCount> delayLines;
    for (std::size_t i = 0; i < kDelayLineCount; ++i) {
        delayLines[i].samples.resize(kLengthsInSamples[i]);
        const float delaySeconds = static_cast<float>(kLengthsInSamples[i]) * kSampleDuration;
        // After `reverbSeconds`, the volume has fallen to kFinalVolume.
        delayLines[i].feedback = std::pow(kFinalVolume, delaySeconds / reverbSeconds);
    }
    return delayLines;
}

using DelayLineOutputs = std::array<float, kDelayLineCount>;

DelayLineOutputs ReadOldestSamples(std::array<DelayLine, kDelayLineCount>& delayLines) {
    DelayLineOutputs outputs;
    std::ranges::transform(delayLines, outputs.begin(), &DelayLine::ReadOldestSample);
    return outputs;
}

struct StereoSample {
    float left = 0, right = 0;
};

// Mixes the outputs of the delay lines to a stereo signal. The even lines go to the left channel, and the odd
// ones to the right.
StereoSample MixToStereo(const DelayLineOutputs& outputs) {
    // Half of each channel's lines are inverted, so that a sound that all lines repeat at once cancels out.
    constexpr std::array<bool, kDelayLineCount> kIsInverted{false, false, true, true,
                                                            false, false, true, true};
    StereoSample mixed;
    for (std::size_t i = 0; i < kDelayLineCount; ++i) {
        const bool isRight = i % 2 == 1;
        float& channel = isRight ? mixed.right : mixed.left;
        channel += kIsInverted[i] ? -outputs[i] : outputs[i];
    }
    return mixed;
}

// Writes the next sample of the input into all delay lines, together with what comes out of them. Each line
// gets a mixture of all outputs, so that every echo causes eight new ones, and the echoes soon are as dense
// as in a room.
void FeedDelayLines(std::array<DelayLine, kDelayLineCount>& delayLines, const DelayLineOutputs& outputs,
                    float input) {
    float outputSum = 0;
    for (const float output : outputs) outputSum += output;
    for (std::size_t i = 0; i < kDelayLineCount; ++i) {
        // This mixture (a Householder matrix) keeps the total energy, so that the reverb fades evenly.
        const float mixedOutput = outputs[i] - 2 * outputSum / kDelayLineCount;
        delayLines[i].Write(input + mixedOutput * delayLines[i].feedback);
    }
}

// Adds the reverb of a room, if the sound has one. Uses a feedback delay network: eight delay lines, which
// are the paths of sound through the room, feed back into each other and lose high frequencies each time.
void AddReverb(const SoundDescription& description, StereoBuffer& mix) {
    const bool hasReverb = description.reverbVolume > 0;
    if (!hasReverb) return;
    constexpr float kBassHertz = 180;
    const float reverbSeconds = std::clamp(description.reverbSeconds, 0.05f, 8.0f);
    auto delayLines = MakeDelayLines(reverbSeconds);
    const auto reverbLengthInSamples = static_cast<std::size_t>(reverbSeconds * kSampleRate);
    mix.GrowTo(mix.left.size() + reverbLengthInSamples);
    Filter highPassFilter;  // removes the bass, because its reverb sounds muddy
    highPassFilter.Set(kBassHertz, kFlatResonance);
    for (std::size_t i = 0; i < mix.left.size(); ++i) {
        const float input = highPassFilter.HighPass((mix.left[i] + mix.right[i]) * 0.5f);
        const DelayLineOutputs outputs = ReadOldestSamples(delayLines);
        FeedDelayLines(delayLines, outputs, input);
        const StereoSample reverb = MixToStereo(outputs);
        mix.left[i] += description.reverbVolume * reverb.left;
        mix.right[i] += description.reverbVolume * reverb.right;
    }
}

// Returns the average volume (RMS) of the loudest time window, which says how loud a sound seems. Leaves out
// the lowest tones, because people hardly hear them.
float MaxWindowLoudness(const StereoBuffer& mix, std::size_t windowLengthInSamples) {
    constexpr float kBassHertz = 200;
    Filter highPassFilter;
    highPassFilter.Set(kBassHertz, kFlatResonance);
    double windowSumOfSquares = 0;  // sum over the window that ends at sample i
    double maxWindowSumOfSquares = 0;
    std::vector<float> squares(mix.left.size());
    for (std::size_t i = 0; i < squares.size(); ++i) {
        const float sample = highPassFilter.HighPass((mix.left[i] + mix.right[i]) * 0.5f);
        squares[i] = sample * sample;
        windowSumOfSquares += squares[i];
        if (i >= windowLengthInSamples)
            windowSumOfSquares -= squares[i - windowLengthInSamples];  // has left the window
        maxWindowSumOfSquares = std::max(maxWindowSumOfSquares, windowSumOfSquares);
    }
    return static_cast<float>(std::sqrt(maxWindowSumOfSquares / static_cast<double>(windowLengthInSamples)));
}

// Gives the loudest moment the volume that the description asks for in decibels, so that sounds of the same
// level seem equally loud. Stereo sounds are music and ambience, so their loudness is measured over a longer
// time than the loudness of short noises.
void SetVolume(const SoundDescription& description, StereoBuffer& mix) {
    // Limits the gain, because deep sounds seem soft, and would be amplified until their peaks rattle.
    constexpr float kMaxPeak = 1.2f;
    const int windowLengthInSamples = kSampleRate / (description.stereo ? 3 : 20);  // 1/3 or 1/20 of a second
    const float loudness = MaxWindowLoudness(mix, windowLengthInSamples);
    const float wantedLoudness = std::pow(10.0f, description.level / 20);  // converted from decibels
    const float maxGain = kMaxPeak / mix.Peak();
    const float gain = loudness > 0 ? std::min(wantedLoudness / loudness, maxGain) : 0;
    for (auto* channel : {&mix.left, &mix.right})
        for (float& sample : *channel) sample *= gain;
}

// Adds what is heard after the end of a loop to its beginning.
void WrapLoop(StereoBuffer& mix, std::size_t length) {
    for (std::size_t i = length; i < mix.left.size(); ++i) {
        mix.left[i % length] += mix.left[i];
        mix.right[i % length] += mix.right[i];
    }
}

// Returns the number of samples up to the last one that can be heard.
std::size_t LengthWithoutSilence(const StereoBuffer& mix) {
    constexpr float kSilenceThreshold = 0.001f;
    const auto isSilent = [&](std::size_t i) {
        return std::max(std::abs(mix.left[i]), std::abs(mix.right[i])) <= kSilenceThreshold;
    };
    std::size_t length = mix.left.size();
    while (length > 1 && isSilent(length - 1)) --length;
    return length;
}

// Fades the last hundredth of a second, because a sound that is cut off ends with a click.
void FadeOut(StereoBuffer& mix) {
    const std::size_t length = mix.left.size();
    const std::size_t fadeLength = std::min<std::size_t>(length, kSampleRate / 100);
    for (std::size_t i = 0; i < fadeLength; ++i) {
        const float volume = static_cast<float>(i) / static_cast<float>(fadeLength);
        mix.left[length - 1 - i] *= volume;
        mix.right[length - 1 - i] *= volume;
    }
}

// ---- whole sounds ----

// Converts a sample to 16 bits. Loud samples, whose absolute value is above 0.7, are compressed to the range
// from 0.7 to 0.97, so that they don't clip.
std::int16_t ToInt16(float sample) {
    constexpr float kUnchanged = 0.7f, kRange = 0.27f;
    const float size = std::abs(sample);
    const float limited =
        size <= kUnchanged ? size : kUnchanged + kRange * std::tanh((size - kUnchanged) / kRange);
    return static_cast<std::int16_t>(std::copysign(limited, sample) * 32767);
}

// Converts the mix to the samples of a sound file, with 16 bits each. In a stereo sound, left and right
// samples alternate. A mono sound has the average of both channels.
std::vector<std::int16_t> ToSamples(const StereoBuffer& mix, bool isStereo) {
    std::vector<std::int16_t> samples;
    for (std::size_t i = 0; i < mix.left.size(); ++i) {
        if (isStereo) {
            samples.push_back(ToInt16(mix.left[i]));
            samples.push_back(ToInt16(mix.right[i]));
        } else {
            samples.push_back(ToInt16((mix.left[i] + mix.right[i]) * 0.5f));
        }
    }
    return samples;
}

// Returns a generator of random numbers for the sound with this name. The same name always gets the same
// numbers, so that the sound stays the same when it is made again.
RandomGenerator CreateRandomGenerator(const std::string& name) {
    RandomGenerator random{7};
    for (const char letter : name) random.state = random.state * 31 + static_cast<std::uint8_t>(letter) + 1;
    if (random.state == 0) random.state = 1;  // with 0, all random numbers would be equal
    // Skips the first numbers, because they are similar for similar names.
    for (int i = 0; i < 8; ++i) random.Between(0, 1);
    return random;
}

// Gives a sound its length and volume. Without a given length, the sound ends with its last audible sample.
void SetLengthAndVolume(const SoundDescription& description, StereoBuffer& mix) {
    auto length = static_cast<std::size_t>(std::clamp(description.seconds, 0.0f, kMaxSeconds) * kSampleRate);
    // Before the volume is measured, because the beginning of a loop gets louder here.
    if (description.loop && length > 0) WrapLoop(mix, length);
    SetVolume(description, mix);
    if (length == 0) length = LengthWithoutSilence(mix);
    mix.left.resize(length);
    mix.right.resize(length);
    if (!description.loop) FadeOut(mix);
}

// Adds the sound's own layers to the mix, which play no note of a melody. A layer without a pitch of its own
// is based on kDefaultHertz.
void RenderLayers(const std::vector<Layer>& layers, RandomGenerator& random, StereoBuffer& mix) {
    for (const Layer& layer : layers) RenderLayer(layer, {.seconds = layer.duration}, random, mix);
}

// Adds a sound's music to the mix: what each instrument plays or says.
void RenderMusic(const SoundDescription& description, const std::vector<Instrument>& instruments,
                 RandomGenerator& random, StereoBuffer& mix) {
    const float secondsPerBeat = 60 / std::clamp(description.tempo, 20.0f, 400.0f);
    for (const MusicPart& part : description.play)
        RenderMusicPart(part, instruments, secondsPerBeat, random, mix);
}

// Mixes a sound from the parts in its description: layers of tones and noise, a gunshot, and music. A missing
// part adds nothing. The name decides the random details of the sound.
std::shared_ptr<Sound> SynthesiseSound(const std::string& name, const SoundDescription& description,
                                       const std::vector<Instrument>& instruments) {
    RandomGenerator random = CreateRandomGenerator(name);
    StereoBuffer mix;
    RenderLayers(description.layers, random, mix);
    RenderGunshot(description.shot, random, mix);
    RenderMusic(description, instruments, random, mix);
    AddEchoes(mix, description.echoDelays);
    AddReverb(description, mix);
    SetLengthAndVolume(description, mix);
    const int channelCount = description.stereo ? 2 : 1;
    return std::make_shared<Sound>(name, kSampleRate, channelCount, ToSamples(mix, description.stereo));
}

// Parses the descriptions of instruments and sounds. An unknown key is an error, because it is probably
// misspelt.
SoundFile ParseSoundFile(std::string_view json) {
    return FromJsonStrictly<SoundFile>(json, [](std::string_view key) {
        throw JsonError("unknown key \"" + std::string(key) + "\": check its spelling");
    });
}

}  // namespace

// Makes all sounds that the JSON describes. A description with several names gives a sound for each name.
// These differ a little, because SynthesiseSound() takes its random details from the name.
std::vector<std::shared_ptr<Sound>> SynthesiseSounds(std::string_view json) {
    const SoundFile file = ParseSoundFile(json);
    std::vector<std::shared_ptr<Sound>> sounds;
    for (const SoundDescription& description : file.sounds)
        for (const std::string& name : description.names) {
            try {
                sounds.push_back(SynthesiseSound(name, description, file.instruments));
            } catch (const JsonError& error) {
                throw JsonError(name + ": " + error.what());
            }
        }
    return sounds;
}

}  // namespace tools
