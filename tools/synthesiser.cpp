#include "tools/synthesiser.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <tuple>

#include "engine/core/ref_field.h"
#include "tools/speech.h"

using namespace engine;

namespace tools {

namespace {

constexpr int kSampleRate = 32000;
constexpr float kSampleDuration = 1.0f / kSampleRate;  // seconds
constexpr float kTwoPi = 6.2831853f;
constexpr float kMaxSeconds = 180;
constexpr float kDrumPitch = 440;  // hertz of sounds without notes, which only matters to layers with "ratio"

// ---- descriptions, with the names that sources use ----

struct Layer {
    enum class Wave : int { Sine, Triangle, Saw, Square, Noise, String, Speech };

    Wave wave = Wave::Sine;
    float at = 0;  // seconds after the beginning of the note
    float volume = 1, pan = 0;
    float attack = 0.002f;                     // seconds from silence to full volume
    float fade = 0.2f;                         // seconds from full volume to `sustain`
    float sustain = 0;                         // volume until the note ends
    float hold = 0;                            // seconds that replace the note's length; 0: none
    float release = 0.05f;                     // seconds to silence after the note
    float from = 0, to = 0, glide = 0.05f;     // hertz at the beginning and the end, and seconds between them
    float ratio = 1;                           // without `from`: factor of the note's pitch
    float low = 0, high = 0;                   // hertz between which the layer is heard; 0: no limit
    float highTo = 0, sweep = 0.1f;            // what `high` changes to, and in how many seconds
    float sharp = 0.7f;                        // resonance at both limits
    float fm = 0, fmRatio = 1, fmFade = 0.3f;  // frequency modulation, for bells and electric pianos
    float vibrato = 0, vibratoRate = 5;        // semitones, hertz
    float drive = 0;                           // distortion
    int copies = 1;                            // played at once, slightly out of tune
    float detune = 0.1f;                       // semitones from the lowest copy to the highest
    int times = 1;
    float gap = 0.1f;                // seconds between repetitions
    float vary = 0;                  // fraction by which pitch, volume and time differ at random
    std::string vowels = {};         // filters the wave like a mouth that forms these one after another
    Speaker speaker = {};            // reads the text of "say"
    bool after = false;              // begins when the note or the text ends
    std::vector<float> speech = {};  // samples of the text; no key in sources
    HAS_FIELDS(Layer)
};
FIELDS_EXCEPT(1, Layer, void, wave, at, volume, pan, attack, fade, sustain, hold, release, from, to, glide,
              ratio, low, high, highTo, sweep, sharp, fm, fmRatio, fmFade, vibrato, vibratoRate, drive,
              copies, detune, times, gap, vary, vowels, speaker, after)

struct Instrument {
    std::string name;
    std::vector<Layer> layers;
    HAS_FIELDS(Instrument)
};
FIELDS(Instrument, void, name, layers)

// What one instrument plays in a piece of music.
struct Part {
    std::string instrument;
    std::vector<std::string> notes{"x"};
    std::string say;  // a text to read aloud instead of notes
    float at = 0;     // beats after the beginning
    int times = 1;
    float volume = 1;
    HAS_FIELDS(Part)
};
FIELDS(Part, void, instrument, notes, say, at, times, volume)

// A gunshot. It begins with a sharp crack, followed by the blast, and ends with an echo that rolls away.
struct Shot {
    float weight = 0;      // 0: this sound is no shot; 0.2: a small pistol; 1: shakes the ground
    float crack = 0.5f;    // how sharp the beginning is
    float bark = 700;      // hertz of the blast, by which players recognise a gun
    float length = 0.12f;  // seconds of the blast
    float tail = 1.5f;     // seconds of the rolling echo
    float action = 2800;   // hertz of the moving metal parts; 0: there are none
    float clatter = 0.1f;  // volume of the moving metal parts
    float ring = 0;        // hertz of a barrel that rings like a bell; 0: it doesn't
    float hollow = 0;      // volume of a hollow sound, as from a launcher's tube
    HAS_FIELDS(Shot)
};
FIELDS(Shot, void, weight, crack, bark, length, tail, action, clatter, ring, hollow)

struct SoundDescription {
    std::vector<std::string> names;
    std::vector<Layer> layers;
    Shot shot;
    std::vector<Part> play;
    float tempo = 100;  // beats per minute
    float seconds = 0;  // 0: until it is silent
    bool stereo = false;
    bool loop = false;          // what is still heard at the end continues at the beginning
    float room = 0;             // volume of the reverb
    float roomSeconds = 0.5f;   // length of the reverb
    std::vector<float> echoes;  // seconds after which distant walls echo the sound
    float level = -16;          // decibels of the loudest moment
    HAS_FIELDS(SoundDescription)
};
FIELDS(SoundDescription, void, names, layers, shot, play, tempo, seconds, stereo, loop, room, roomSeconds,
       echoes, level)

struct SoundFile {
    std::vector<Instrument> instruments;
    std::vector<SoundDescription> sounds;
    HAS_FIELDS(SoundFile)
};
FIELDS(SoundFile, void, instruments, sounds)

// ---- tools for signals ----

// An xorshift generator. The standard library's numbers could differ from machine to machine.
struct RandomNumbers {
    std::uint32_t state;  // must not be 0

    float Between(float min, float max) {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        return min + (max - min) * (static_cast<float>(state >> 8) / 16777216.0f);
    }
};

// Like value - std::floor(value), which is slow without the help of newer processors.
float FractionalPart(float value) {
    const float fraction = value - static_cast<float>(static_cast<int>(value));
    return fraction < 0 ? fraction + 1 : fraction;
}

// Returns the sine of a phase from 0 to 1. The table makes it four times as fast as std::sin, and most of the
// synthesiser's time is spent here.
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
float SemitonesToRatio(float semitones) { return std::exp2(semitones / 12); }

struct StereoBuffer {
    std::vector<float> left, right;  // equally long

    void GrowTo(std::size_t length) {
        if (length <= left.size()) return;
        left.resize(length);
        right.resize(length);
    }
    float Peak() const {
        float peak = 1e-9f;  // not 0, because callers divide by it
        for (const auto* channel : {&left, &right})
            for (const float sample : *channel) peak = std::max(peak, std::abs(sample));
        return peak;
    }
};

// A state-variable filter. It divides a signal into what is below, around and above a frequency, and stays
// stable while the frequency changes.
struct Filter {
    float g = 0, k = 1, a = 0;  // coefficients of the frequency, the damping, and both together
    float state1 = 0, state2 = 0;

    void Set(float hertz, float resonance) {
        g = std::tan(kTwoPi / 2 * std::clamp(hertz, 20.0f, kSampleRate * 0.45f) / kSampleRate);
        k = 1 / std::max(resonance, 0.1f);
        a = 1 / (1 + g * (g + k));
    }

    struct Bands {
        float low, middle, high;
    };
    // Divides the next sample of the signal. The two states remember what the filter needs of the samples
    // before.
    Bands Split(float sample) {
        const float middle = a * (state1 + g * (sample - state2));
        const float low = state2 + g * middle;
        state1 = 2 * middle - state1;
        state2 = 2 * low - state2;
        return {low, middle, sample - k * middle - low};
    }
};

// ---- one layer ----

// Returns the hertz of the three formants by which a vowel is recognised.
constexpr std::array<float, 3> Formants(char vowel) {
    switch (vowel) {
        case 'e':
            return {400, 1800, 2600};
        case 'i':
            return {290, 2250, 3000};
        case 'o':
            return {460, 850, 2700};
        case 'u':
            return {330, 750, 2500};
        default:
            return {780, 1200, 2700};
    }
}

// Returns what rounds the jump of a saw or square wave at phase 0. A hard jump would contain frequencies that
// are too high for the sample rate, and would be heard as noise. PolyBLEP is the usual name of this
// polynomial.
float PolyBlep(float phase, float phaseStep) {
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

// Plays one note of one copy of a layer, sample by sample.
class Voice {
public:
    // A note without a length lasts until the layer has faded.
    Voice(const Layer& layer, float hertz, float noteSeconds, RandomNumbers& random)
        : layer_(layer), hertz_(hertz), noteSeconds_(noteSeconds), random_(random) {
        if (!(noteSeconds > 0)) noteSeconds_ = layer.sustain > 0 ? layer.attack + layer.fade : kMaxSeconds;
        if (layer.copies > 1) phase_ = random.Between(0, 1);
        if (layer.wave == Layer::Wave::String) PluckString();
    }

    // Computes the next sample, and returns false when the sound has faded away. Pitch and filters only
    // change every few samples, to save time. The volume is interpolated in between, because steps would be
    // heard.
    bool NextSample(float& sample) {
        if (sampleCount_ % kControlInterval == 0) {
            const float time = static_cast<float>(sampleCount_) * kSampleDuration;
            volume_ = sampleCount_ ? nextVolume_ : VolumeAt(time);
            nextVolume_ = VolumeAt(time + kControlInterval * kSampleDuration);
            if (volume_ < kSilence && time > layer_.attack) return false;
            UpdateControls(time);
        }
        const float fraction = static_cast<float>(sampleCount_ % kControlInterval) / kControlInterval;
        const float volume = volume_ + (nextVolume_ - volume_) * fraction;
        float wave = NextWaveSample();
        if (layer_.drive > 0) wave = std::tanh(wave * (1 + layer_.drive)) / std::tanh(1 + layer_.drive);
        if (!layer_.vowels.empty()) wave = FormVowel(wave);
        if (layer_.high > 0) wave = highLimit_.Split(wave).low;
        if (layer_.low > 0) wave = lowLimit_.Split(wave).high;
        sample = wave * volume;
        ++sampleCount_;
        return true;
    }

private:
    static constexpr int kControlInterval = 16;  // samples after which volume, pitch and filters are updated
    static constexpr float kSilence = 0.0007f;
    static constexpr float kDecay = 5;  // exp(-5) is 0.7 %, so a layer is silent when its fade ends

    // Returns the volume that the layer's attack, fade, sustain and release give at a time after the note's
    // start.
    float VolumeAt(float time) const {
        if (time < layer_.attack) return time / layer_.attack;
        const float faded = (time - layer_.attack) / std::max(layer_.fade, 0.001f);
        float volume = layer_.sustain + (1 - layer_.sustain) * std::exp(-kDecay * faded);
        if (time > noteSeconds_)
            volume *= std::exp(-kDecay * (time - noteSeconds_) / std::max(layer_.release, 0.001f));
        return volume;
    }

    // Updates what changes slowly: frequency modulation, pitch and filters. The pitch glides from the layer's
    // `from` to its `to`, and the upper limit of the frequencies from `high` to `highTo`.
    void UpdateControls(float time) {
        if (layer_.fm > 0) modulation_ = layer_.fm * std::exp(-kDecay * time / layer_.fmFade);
        currentHertz_ = hertz_;
        if (layer_.to > 0 && layer_.from > 0)
            currentHertz_ *= 1 + (layer_.to / layer_.from - 1) * (1 - std::exp(-time / layer_.glide));
        if (layer_.vibrato > 0)  // grows during the first quarter of a second
            currentHertz_ *= SemitonesToRatio(layer_.vibrato * SineOfPhase(layer_.vibratoRate * time) *
                                              std::min(time * 4, 1.0f));
        if (layer_.high > 0) {
            const float finalHertz = layer_.highTo > 0 ? layer_.highTo : layer_.high;
            highLimit_.Set(finalHertz + (layer_.high - finalHertz) * std::exp(-time / layer_.sweep),
                           layer_.sharp);
        }
        if (layer_.low > 0 && sampleCount_ == 0) lowLimit_.Set(layer_.low, layer_.sharp);
        if (!layer_.vowels.empty()) UpdateVowel(time);
    }

    // Moves the formants from one vowel to the next, evenly over the length of the note.
    void UpdateVowel(float time) {
        constexpr float kResonance = 9;
        const std::size_t last = layer_.vowels.size() - 1;
        const float position =
            std::min(time / std::max(noteSeconds_, 0.01f), 0.999f) * static_cast<float>(last);
        const auto index = static_cast<std::size_t>(position);
        const auto from = Formants(layer_.vowels[index]);
        const auto to = Formants(layer_.vowels[std::min(index + 1, last)]);
        for (std::size_t i = 0; i < formants_.size(); ++i)
            formants_[i].Set(std::lerp(from[i], to[i], FractionalPart(position)), kResonance);
    }

    // Keeps the frequencies around the three formants, so that the wave sounds like a vowel.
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
        const float phaseStep = std::min(currentHertz_ * kSampleDuration, 0.45f);
        phase_ = FractionalPart(phase_ + phaseStep);
        switch (layer_.wave) {
            case Layer::Wave::Noise:
                return random_.Between(-1, 1);
            case Layer::Wave::Saw:
                return 2 * phase_ - 1 - PolyBlep(phase_, phaseStep);
            case Layer::Wave::Square: {
                const float oppositePhase = phase_ < 0.5f ? phase_ + 0.5f : phase_ - 0.5f;
                return (phase_ < 0.5f ? 1.0f : -1.0f) + PolyBlep(phase_, phaseStep) -
                       PolyBlep(oppositePhase, phaseStep);
            }
            case Layer::Wave::Triangle:
                return 4 * std::abs(phase_ - 0.5f) - 1;
            case Layer::Wave::String:
                return NextStringSample(phaseStep);
            case Layer::Wave::Speech: {
                const auto index = static_cast<std::size_t>(sampleCount_);
                return index < layer_.speech.size() ? layer_.speech[index] : 0;
            }
            case Layer::Wave::Sine:
                break;
        }
        return NextSineSample(phaseStep);
    }

    // Returns a sample of a sine wave. With frequency modulation, a second, unheard wave moves the phase back
    // and forth, which adds overtones like those of a bell.
    float NextSineSample(float phaseStep) {
        float phaseOffset = 0;  // radians
        if (layer_.fm > 0) {
            modulatorPhase_ = FractionalPart(modulatorPhase_ + phaseStep * layer_.fmRatio);
            phaseOffset = modulation_ * SineOfPhase(modulatorPhase_);
        }
        return SineOfPhase(phase_ + phaseOffset / kTwoPi);
    }

    // Fills the string's buffer with noise. Strings use the Karplus-Strong method: noise runs round a buffer
    // that is as long as one oscillation, and is smoothed a little each time, so that it turns into a fading
    // tone.
    void PluckString() {
        string_.resize(static_cast<std::size_t>(std::clamp(kSampleRate / hertz_, 4.0f, 4000.0f)));
        float previous = 0;
        for (float& sample : string_) {
            sample = previous * 0.4f + random_.Between(-1, 1) * 0.6f;
            previous = sample;
        }
    }

    // Moves on in the string's buffer, and smooths each sample that is passed: the sample becomes the average
    // of itself and the next one, a little softer.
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
    const float hertz_;
    float noteSeconds_;
    RandomNumbers& random_;
    int sampleCount_ = 0;                 // samples played
    float volume_ = 0, nextVolume_ = 0;   // at the last control update, and at the next one
    float currentHertz_ = 0, phase_ = 0;  // with glide and vibrato
    float modulation_ = 0, modulatorPhase_ = 0;
    Filter highLimit_, lowLimit_;
    std::array<Filter, 3> formants_;
    std::vector<float> string_;    // samples of a string's oscillation
    std::size_t stringIndex_ = 0;  // the sample of `string_` that is played now
    float stringFraction_ = 0;     // from 0 to 1, how far the playback is on its way to the next sample
};

// Limits the numbers of a source to ranges in which the synthesiser neither hangs nor divides by zero.
Layer ClampValues(Layer layer) {
    constexpr float kMaxHertz = 15000;
    const std::tuple<float Layer::*, float, float> ranges[] = {{&Layer::at, 0, kMaxSeconds},
                                                               {&Layer::volume, 0, 100},
                                                               {&Layer::attack, 0.0002f, 60},
                                                               {&Layer::fade, 0.001f, kMaxSeconds},
                                                               {&Layer::sustain, 0, 1},
                                                               {&Layer::from, 0, kMaxHertz},
                                                               {&Layer::to, 0, kMaxHertz},
                                                               {&Layer::glide, 0.001f, 60},
                                                               {&Layer::ratio, 0.01f, 64},
                                                               {&Layer::sweep, 0.001f, 60},
                                                               {&Layer::fm, 0, 100},
                                                               {&Layer::fmRatio, 0, 100},
                                                               {&Layer::fmFade, 0.001f, kMaxSeconds},
                                                               {&Layer::vibrato, 0, 24},
                                                               {&Layer::vibratoRate, 0, 100},
                                                               {&Layer::drive, 0, 100},
                                                               {&Layer::gap, 0, kMaxSeconds},
                                                               {&Layer::vary, 0, 0.9f},
                                                               {&Layer::detune, -24, 24},
                                                               {&Layer::sharp, 0.1f, 50}};
    for (const auto& [field, min, max] : ranges) layer.*field = std::clamp(layer.*field, min, max);
    return layer;
}

struct Note {
    float start = 0;  // seconds
    float hertz = kDrumPitch;
    float seconds = 0;  // 0: until the layer has faded
    float volume = 1;
};

// Adds everything that a voice plays to the mix, until the voice is silent.
void AddVoice(Voice voice, float start, float leftVolume, float rightVolume, StereoBuffer& mix) {
    constexpr std::size_t kGrowth = kSampleRate / 4;  // the buffer grows in large steps, not with each sample
    auto position = static_cast<std::size_t>(std::clamp(start, 0.0f, kMaxSeconds) * kSampleRate);
    float sample = 0;
    while (position < kMaxSeconds * kSampleRate && voice.NextSample(sample)) {
        if (position >= mix.left.size()) mix.GrowTo(position + kGrowth);
        mix.left[position] += sample * leftVolume;
        mix.right[position] += sample * rightVolume;
        ++position;
    }
}

// Returns how long a layer plays a note, in seconds. 0 stands for as long as the layer needs to fade.
float NoteLength(const Layer& layer, const Note& note) {
    const float ownLength = layer.hold;
    if (ownLength > 0) return ownLength;
    const bool beginsAfterNote = layer.after;
    return beginsAfterNote ? 0 : note.seconds;
}

// Plays a note with all copies of a layer at once. Several copies sound like several instruments: they are
// slightly out of tune, and spread from left to right.
void AddCopies(const Layer& layer, const Note& note, RandomNumbers& random, StereoBuffer& mix) {
    const int copies = std::clamp(layer.copies, 1, 9);
    for (int copy = 0; copy < copies; ++copy) {
        const float side =  // from -1 for the first copy to 1 for the last
            copies > 1 ? 2 * static_cast<float>(copy) / static_cast<float>(copies - 1) - 1 : 0;
        constexpr float kSpread = 0.6f;
        const float pan = std::clamp(layer.pan + side * kSpread, -1.0f, 1.0f);  // -1: left, 1: right
        // Together, the copies are as loud as a single one.
        const float volume = note.volume / std::sqrt(static_cast<float>(copies));
        const float hertz = note.hertz * SemitonesToRatio(layer.detune / 2 * side);
        AddVoice(Voice(layer, hertz, note.seconds, random), note.start, volume * std::min(1 - pan, 1.0f),
                 volume * std::min(1 + pan, 1.0f), mix);
    }
}

// Plays a note with one layer of an instrument, and repeats it as often as the layer says. Each repetition
// differs a little at random, so that it sounds natural.
void AddLayer(const Layer& source, const Note& note, RandomNumbers& random, StereoBuffer& mix) {
    const Layer layer = ClampValues(source);
    const float fixedHertz = layer.from;  // 0: the layer follows the note's pitch
    const float maxDeviation = layer.vary;
    const float delay = layer.after ? note.seconds : 0;  // some layers begin when the note ends
    const auto variation = [&] { return 1 + random.Between(-maxDeviation, maxDeviation); };  // a factor
    const int repetitions = std::clamp(layer.times, 1, 200);
    for (int repetition = 0; repetition < repetitions; ++repetition) {
        const float offset = layer.at * variation();
        const float repetitionDelay = static_cast<float>(repetition) * layer.gap * variation();
        Note played;
        played.start = note.start + delay + offset + repetitionDelay;
        played.hertz = (fixedHertz > 0 ? fixedHertz : note.hertz * layer.ratio) * variation();
        played.seconds = NoteLength(layer, note);
        played.volume = note.volume * layer.volume * variation();
        AddCopies(layer, played, random, mix);
    }
}

// ---- music and speech ----

// Returns the frequency of a note like "A4", "F#3" or "Eb5": a letter, perhaps an accidental, and the octave.
float NoteToHertz(std::string_view note) {
    if (note == "x") return kDrumPitch;                      // what drums play
    constexpr std::string_view kSemitones = "C D EF G A B";  // black keys are spaces
    const auto semitone = note.empty() || note[0] == ' ' ? kSemitones.npos : kSemitones.find(note[0]);
    std::size_t octaveIndex = 1;
    int accidental = 0;
    if (note.size() > 1 && (note[1] == '#' || note[1] == 'b')) {
        accidental = note[1] == '#' ? 1 : -1;
        octaveIndex = 2;
    }
    const bool hasOctave =
        octaveIndex + 1 == note.size() && note[octaveIndex] >= '0' && note[octaveIndex] <= '8';
    if (semitone == kSemitones.npos || !hasOctave)
        throw JsonError('"' + std::string(note) + "\" is no note: write it like A4, F#3 or Eb5");
    constexpr int kA = 9;  // 440 hertz is the A of octave 4
    const int distance = (note[octaveIndex] - '4') * 12 + static_cast<int>(semitone) + accidental - kA;
    return 440 * SemitonesToRatio(static_cast<float>(distance));
}

// Returns the parts of a text between the separators, without empty ones.
std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    while (!text.empty()) {
        const auto end = std::min(text.find(separator), text.size());
        if (end > 0) parts.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parts;
}

// Reads a text aloud. The instrument's other layers last as long as the text.
void AddSpeech(const Part& part, std::vector<Layer> layers, float start, RandomNumbers& random,
               StereoBuffer& mix) {
    float seconds = 0;
    for (Layer& layer : layers) {
        if (layer.wave != Layer::Wave::Speech) continue;
        layer.speech = SynthesiseSpeech(part.say, layer.speaker, kSampleRate);
        seconds = std::max(seconds, static_cast<float>(layer.speech.size()) * kSampleDuration);
    }
    for (const Layer& layer : layers)
        AddLayer(layer, {.start = start, .seconds = seconds, .volume = part.volume}, random, mix);
}

// Plays notes like "C4+E4" at once. "-" is a rest. In a note like "C4:ao", the vowels after the colon replace
// those of layers that sing.
void AddChord(std::string_view chord, const Instrument& instrument, Note note, RandomNumbers& random,
              StereoBuffer& mix) {
    for (const std::string_view text : Split(chord, '+')) {
        const bool isRest = text == "-";
        if (isRest) continue;
        const auto colon = std::min(text.find(':'), text.size());
        const std::string_view vowels = text.substr(std::min(colon + 1, text.size()));
        for (Layer layer : instrument.layers) {
            if (!vowels.empty() && !layer.vowels.empty()) layer.vowels = vowels;
            note.hertz = NoteToHertz(text.substr(0, colon));
            AddLayer(layer, note, random, mix);
        }
    }
}

float ReadBeats(std::string_view text, std::string_view chord) {
    float beats = 0;
    std::from_chars(text.data(), text.data() + text.size(), beats);
    if (!(beats > 0)) throw JsonError('"' + std::string(chord) + "\" needs a length above 0 after the slash");
    return beats;
}

// Plays one instrument's notes, or lets it speak. Its lines look like "C4/2 E4+G4 -": chords, and after a
// slash the length in beats, which also counts for the chords after it.
void AddPart(const Part& part, const std::vector<Instrument>& instruments, float secondsPerBeat,
             RandomNumbers& random, StereoBuffer& mix) {
    const auto instrument = std::ranges::find(instruments, part.instrument, &Instrument::name);
    if (instrument == instruments.end()) throw JsonError("there is no instrument \"" + part.instrument + '"');
    Note note{.start = part.at * secondsPerBeat, .seconds = secondsPerBeat, .volume = part.volume};
    if (!part.say.empty()) return AddSpeech(part, instrument->layers, note.start, random, mix);
    for (int repetition = 0; repetition < std::clamp(part.times, 1, 1000); ++repetition)
        for (const std::string& line : part.notes)
            for (const std::string_view chord : Split(line, ' ')) {
                const auto slash = chord.find('/');
                if (slash != chord.npos)
                    note.seconds = ReadBeats(chord.substr(slash + 1), chord) * secondsPerBeat;
                AddChord(chord.substr(0, slash), *instrument, note, random, mix);
                note.start += note.seconds;
                if (note.start > kMaxSeconds) throw JsonError("the music is too long");
            }
}

// ---- gunshots ----

// Returns the layers of a gunshot that every gun has. A heavy gun (`weight` up to 1.5) sounds deeper and
// longer than a light one. `bark` is the pitch of the blast in hertz, and `length` its duration in seconds.
// In a layer, `low` and `high` limit the frequencies, `sharp` makes these limits ring, and `drive` distorts.
std::vector<Layer> BlastLayers(const Shot& shot, float weight, float bark, float length) {
    using enum Layer::Wave;
    std::vector<Layer> layers;
    layers.push_back({.wave = Noise,  // the crack
                      .volume = 2 * shot.crack,
                      .attack = 0.0002f,
                      .fade = 0.02f,
                      .low = 2500,
                      .drive = 2});
    layers.push_back({.wave = Noise,  // the blast
                      .volume = 0.8f,
                      .attack = 0.0008f,
                      .fade = 1.6f * length,
                      .high = std::min(10 * bark, 12000.0f),
                      .highTo = 1.6f * bark,
                      .sweep = length / 2,
                      .drive = 2});
    for (const auto& [ratio, volume] : {std::pair(1.0f, 2.2f), {2.7f, 1.0f}})
        layers.push_back({.wave = Noise,  // the frequencies that tell one gun from another
                          .volume = volume,
                          .attack = 0.001f,
                          .fade = length / ratio * 1.2f,
                          .low = bark * ratio,
                          .high = bark * ratio,
                          .sharp = 2.3f,
                          .drive = 1});
    layers.push_back({.wave = Sine,  // the pressure that is felt more than heard
                      .volume = 0.3f + 1.7f * weight,
                      .fade = std::lerp(0.05f, 0.34f, weight),
                      .from = std::lerp(300.0f, 150.0f, weight),
                      .to = std::lerp(120.0f, 38.0f, weight),
                      .glide = std::lerp(0.015f, 0.05f, weight),
                      .drive = 1 + weight});
    layers.push_back({.wave = Noise,  // the rolling echo
                      .at = 0.025f,
                      .volume = std::lerp(0.2f, 0.5f, weight),
                      .attack = 0.03f,
                      .fade = shot.tail,
                      .low = 160,
                      .high = 4 * bark,
                      .highTo = std::lerp(1300.0f, 400.0f, weight),
                      .sweep = shot.tail / 3});
    return layers;
}

// Appends the sounds of a gun's metal parts, which move a moment after the shot. Frequency modulation (`fm`)
// makes the tone sound like metal.
void AddActionLayers(const Shot& shot, std::vector<Layer>& layers) {
    constexpr float kDelay = 0.045f;  // seconds
    const float hertz = shot.action, volume = shot.clatter;
    layers.push_back({.wave = Layer::Wave::Sine,
                      .at = kDelay,
                      .volume = volume,
                      .fade = 0.05f,
                      .from = hertz,
                      .fm = 2,
                      .fmRatio = 1.41f});
    layers.push_back({.wave = Layer::Wave::Noise,
                      .at = kDelay,
                      .volume = 2 * volume,
                      .fade = 0.018f,
                      .low = hertz * 0.6f});
}

// Turns the few numbers that describe a gunshot into layers, which are the simple sounds that the synthesiser
// plays at once. Only some guns have moving metal parts, a barrel that rings or a hollow tube.
std::vector<Layer> ShotLayers(const Shot& shot) {
    const float weight = std::clamp(shot.weight, 0.05f, 1.5f);
    const float bark = std::clamp(shot.bark, 100.0f, 6000.0f);  // hertz of the blast
    const float length = std::clamp(shot.length, 0.01f, 2.0f);
    std::vector<Layer> layers = BlastLayers(shot, weight, bark, length);
    const bool hasMovingParts = shot.action > 0;
    const float ringHertz = shot.ring, hollowVolume = shot.hollow;
    if (hasMovingParts) AddActionLayers(shot, layers);
    if (ringHertz > 0)
        for (const float ratio : {1.0f, 1.59f, 2.41f})  // the overtones of a bell
            layers.push_back({.wave = Layer::Wave::Sine,
                              .volume = 0.22f / ratio,
                              .attack = 0.002f,
                              .fade = 0.3f / ratio,
                              .from = ringHertz * ratio});
    if (hollowVolume > 0)
        layers.push_back({.wave = Layer::Wave::Triangle,
                          .volume = hollowVolume,
                          .fade = 0.16f,
                          .from = bark,
                          .to = bark * 0.45f,
                          .glide = 0.03f,
                          .drive = 1});
    return layers;
}

// Makes everything loud equally loud, as a microphone beside a gun does: the blast isn't softer than the
// crack.
void Compress(StereoBuffer& mix) {
    constexpr float kStrength = 4;
    const float peak = mix.Peak();
    for (auto* channel : {&mix.left, &mix.right})
        for (float& sample : *channel) sample = peak * std::tanh(kStrength * sample / peak);
}

// ---- echoes and volume ----

// Adds echoes after so many seconds each. Every echo comes from farther away, so it is softer and duller than
// the one before.
void AddEchoes(StereoBuffer& mix, const std::vector<float>& delays) {
    constexpr float kVolumeFactor = 0.65f, kHertzFactor = 0.7f;  // from one echo to the next
    const StereoBuffer original = mix;
    float volume = 0.3f, maxHertz = 2400;  // volume and highest frequency of the first echo
    for (const float delay : delays) {
        const auto offset = static_cast<std::size_t>(std::clamp(delay, 0.0f, 5.0f) * kSampleRate);
        mix.GrowTo(original.left.size() + offset);
        Filter left, right;
        left.Set(maxHertz, 0.6f);
        right.Set(maxHertz, 0.6f);
        for (std::size_t i = 0; i < original.left.size(); ++i) {
            mix.left[offset + i] += volume * left.Split(original.left[i]).low;
            mix.right[offset + i] += volume * right.Split(original.right[i]).low;
        }
        volume *= kVolumeFactor;
        maxHertz *= kHertzFactor;
    }
}

// Gives back each sample after some time. In a reverb, that is the time in which sound crosses the room.
struct DelayLine {
    std::vector<float> samples;  // a ring buffer
    std::size_t position = 0;    // index of the oldest sample, which comes out next
    float output = 0;            // the last sample that came out, without high frequencies
    float feedback = 0;          // how much of a sound is left after one round through the line

    void ReadNext() {
        constexpr float kBrightness = 0.55f;  // 1: no high frequencies are lost
        output += kBrightness * (samples[position] - output);
    }
    void ReplaceOldest(float sample) {
        samples[position] = sample;
        ++position;
        if (position == samples.size()) position = 0;
    }
};

constexpr std::size_t kDelayLines = 8;

// Creates the delay lines for a reverb that is heard for so many seconds.
std::array<DelayLine, kDelayLines> MakeDelayLines(float seconds) {
    // In samples. These are primes, so that the echoes of different lines rarely coincide.
    constexpr std::array<std::size_t, kDelayLines> kLengths{743, 887, 1031, 1187, 1361, 1523, 1693, 1877};
    constexpr float kFinalVolume = 0.001f;  // what is left of a sound at the end of the reverb
    std::array<DelayLine, kDelayLines> lines;
    for (std::size_t i = 0; i < kDelayLines; ++i) {
        lines[i].samples.resize(kLengths[i]);
        lines[i].feedback =
            std::pow(kFinalVolume, static_cast<float>(kLengths[i]) * kSampleDuration / seconds);
    }
    return lines;
}

// Adds the reverb of a room, with a feedback delay network: eight delay lines of different lengths feed back
// into each other, and lose high frequencies each time.
void AddReverb(StereoBuffer& mix, float volume, float seconds) {
    auto lines = MakeDelayLines(seconds);
    mix.GrowTo(mix.left.size() + static_cast<std::size_t>(seconds * kSampleRate));
    Filter bassFilter;  // reverb of low frequencies sounds muddy
    bassFilter.Set(180, 0.7f);
    for (std::size_t sample = 0; sample < mix.left.size(); ++sample) {
        const float input = bassFilter.Split((mix.left[sample] + mix.right[sample]) * 0.5f).high;
        float sum = 0, left = 0, right = 0;
        for (std::size_t i = 0; i < kDelayLines; ++i) {
            lines[i].ReadNext();
            const float output = lines[i].output;
            sum += output;
            float& channel = i % 2 ? right : left;
            const bool isInverted = i % 4 >= 2;  // every second line of a channel
            channel += isInverted ? -output : output;
        }
        for (DelayLine& line : lines) {
            // Mixes the lines without changing their total energy: a Householder matrix, for eight lines.
            const float mixed = line.output - sum / 4;
            line.ReplaceOldest(input + mixed * line.feedback);
        }
        mix.left[sample] += volume * left;
        mix.right[sample] += volume * right;
    }
}

// Returns the highest average volume within a window of so many samples, which says how loud a sound seems.
// The lowest tones are left out, because people hardly hear them. The sum moves along with the window: each
// new sample is added, and the one that the window leaves is subtracted.
float LoudestMoment(const StereoBuffer& mix, std::size_t window) {
    Filter bassFilter;
    bassFilter.Set(200, 0.7f);
    double sum = 0, highestSum = 0;
    std::vector<float> squares(mix.left.size());
    for (std::size_t i = 0; i < squares.size(); ++i) {
        const float sample = bassFilter.Split((mix.left[i] + mix.right[i]) * 0.5f).high;
        squares[i] = sample * sample;
        sum += squares[i];
        if (i >= window) sum -= squares[i - window];
        highestSum = std::max(highestSum, sum);
    }
    return static_cast<float>(std::sqrt(highestSum / static_cast<double>(window)));
}

// Gives the loudest moment the volume that the description asks for in decibels, so that sounds of the same
// level seem equally loud. Stereo sounds are music and ambience, whose loudness is measured over a longer
// time than that of short noises.
void SetLevel(const SoundDescription& description, StereoBuffer& mix) {
    constexpr float kMaxPeak = 1.2f;  // higher peaks, which deep sounds would get, would be heard as rattling
    const int window = kSampleRate / (description.stereo ? 3 : 20);  // a third or a twentieth of a second
    const float loudness = LoudestMoment(mix, window);
    const float peak = mix.Peak();
    const float gain =
        loudness > 0 ? std::min(std::pow(10.0f, description.level / 20) / loudness, kMaxPeak / peak) : 0;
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
    constexpr float kSilence = 0.001f;
    const auto isSilent = [&](std::size_t i) {
        return std::max(std::abs(mix.left[i]), std::abs(mix.right[i])) <= kSilence;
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

// Converts to 16 bits. Samples above 0.7 are compressed to the range from there to 0.97, so that they don't
// clip.
std::int16_t ToInt16(float sample) {
    constexpr float kUnchanged = 0.7f, kRange = 0.27f;
    const float size = std::abs(sample);
    const float limited =
        size <= kUnchanged ? size : kUnchanged + kRange * std::tanh((size - kUnchanged) / kRange);
    return static_cast<std::int16_t>(std::copysign(limited, sample) * 32767);
}

// Converts to the format of sound files: 16 bits, with both channels in turn. A mono sound is their average.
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

// Returns random numbers that are always the same for the same name. So a sound stays the same when it is
// made again.
RandomNumbers SeedFromName(const std::string& name) {
    RandomNumbers random{7};
    for (const char letter : name) random.state = random.state * 31 + static_cast<std::uint8_t>(letter) + 1;
    if (random.state == 0) random.state = 1;
    for (int i = 0; i < 8; ++i) random.Between(0, 1);  // the first numbers of similar names are similar
    return random;
}

// Makes a sound: first its layers, its gunshot and its music, then echoes and reverb, then the right length
// and volume.
std::shared_ptr<Sound> MakeSound(const std::string& name, const SoundDescription& description,
                                 const std::vector<Instrument>& instruments) {
    RandomNumbers random = SeedFromName(name);
    StereoBuffer mix;
    for (const Layer& layer : description.layers) AddLayer(layer, {.seconds = layer.hold}, random, mix);
    if (description.shot.weight > 0) {
        for (const Layer& layer : ShotLayers(description.shot)) AddLayer(layer, {}, random, mix);
        Compress(mix);
    }
    const float secondsPerBeat = 60 / std::clamp(description.tempo, 20.0f, 400.0f);
    for (const Part& part : description.play) AddPart(part, instruments, secondsPerBeat, random, mix);
    AddEchoes(mix, description.echoes);
    const float reverbVolume = description.room;
    if (reverbVolume > 0) AddReverb(mix, reverbVolume, std::clamp(description.roomSeconds, 0.05f, 8.0f));

    auto length = static_cast<std::size_t>(std::clamp(description.seconds, 0.0f, kMaxSeconds) * kSampleRate);
    if (description.loop && length > 0) WrapLoop(mix, length);
    SetLevel(description, mix);
    if (length == 0) length = LengthWithoutSilence(mix);
    mix.left.resize(length);
    mix.right.resize(length);
    if (!description.loop) FadeOut(mix);
    return std::make_shared<Sound>(name, kSampleRate, description.stereo ? 2 : 1,
                                   ToSamples(mix, description.stereo));
}

}  // namespace

// Makes all sounds of a description. Unknown keys are errors, because they are probably misspelt.
std::vector<std::shared_ptr<Sound>> MakeSounds(std::string_view description) {
    ReferenceResolver strict;
    strict.onUnknownKey = [](std::string_view key) {
        throw JsonError("unknown key \"" + std::string(key) + "\": check its spelling");
    };
    const ReferenceResolver::Use use(strict);
    const auto file = FromJson<SoundFile>(description);
    std::vector<std::shared_ptr<Sound>> sounds;
    for (const SoundDescription& sound : file.sounds)
        for (const std::string& name : sound.names) {
            try {
                sounds.push_back(MakeSound(name, sound, file.instruments));
            } catch (const JsonError& error) {
                throw JsonError(name + ": " + error.what());
            }
        }
    return sounds;
}

}  // namespace tools
