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

constexpr int kRate = 32000;
constexpr float kStep = 1.0f / kRate;
constexpr float kTurn = 6.2831853f;
constexpr float kLongest = 180;  // seconds
constexpr int kControl = 16;     // slow things change every so many samples
constexpr float kSilent = 0.0007f;

struct Layer {
    enum class Wave : int { Sine, Triangle, Saw, Square, Noise, String, Speech };

    Wave wave = Wave::Sine;
    float at = 0;  // seconds
    float volume = 1, pan = 0;
    float attack = 0.002f, fade = 0.2f;     // up in the first, down to `sustain` in the second …
    float sustain = 0, hold = 0;            // … there until the note or `hold` is over …
    float release = 0.05f;                  // … then to silence
    float from = 0, to = 0, glide = 0.05f;  // hertz; without, a note's own pitch times `ratio`
    float ratio = 1;
    float low = 0, high = 0;                   // hertz that pass, if any
    float highTo = 0, sweep = 0.1f;            // where `high` goes, and how fast
    float sharp = 0.7f;                        // of both edges
    float fm = 0, fmRatio = 1, fmFade = 0.3f;  // a second wave that bends the first: bells, electric pianos
    float vibrato = 0, vibratoRate = 5;        // in semitones
    float drive = 0;
    int copies = 1;
    float detune = 0.1f;  // semitones from the lowest copy to the highest
    int times = 1;
    float gap = 0.1f;    // between them, in seconds
    float vary = 0;      // share by which pitch, volume and moment differ each time
    std::string vowels;  // formed like these by a mouth, from the first to the last
    Speaker speaker;     // of a text
    bool after = false;  // begins when the note or the text ends
    std::vector<float> speech;
    HAS_FIELDS(Layer)
};
FIELDS_BUT(1, Layer, void, wave, at, volume, pan, attack, fade, sustain, hold, release, from, to, glide,
           ratio, low, high, highTo, sweep, sharp, fm, fmRatio, fmFade, vibrato, vibratoRate, drive, copies,
           detune, times, gap, vary, vowels, speaker, after)

struct Instrument {
    std::string name;
    std::vector<Layer> layers;
    HAS_FIELDS(Instrument)
};
FIELDS(Instrument, void, name, layers)

struct Part {
    std::string instrument;
    std::vector<std::string> notes{"x"};
    std::string say;  // this text, in place of notes
    float at = 0;     // beats
    int times = 1;
    float volume = 1;
    HAS_FIELDS(Part)
};
FIELDS(Part, void, instrument, notes, say, at, times, volume)

// What tells one gun from another. All of them crack, bark, blow and roll away between walls.
struct Shot {
    float weight = 0;      // 0 is none, 0.2 a small pistol, 1 shakes the ground
    float crack = 0.5f;    // how sharp it begins
    float bark = 700;      // hertz: the vowel by which an ear knows it
    float length = 0.12f;  // seconds, before it rolls away
    float tail = 1.5f;     // seconds
    float action = 2800;   // hertz of the metal that moves, 45 ms later; 0: none does
    float clatter = 0.1f;  // how loud that is
    float ring = 0;        // hertz of a barrel like a bell
    float hollow = 0;      // like a tube
    HAS_FIELDS(Shot)
};
FIELDS(Shot, void, weight, crack, bark, length, tail, action, clatter, ring, hollow)

struct Description {
    std::vector<std::string> names;
    std::vector<Layer> layers;
    Shot shot;
    std::vector<Part> play;
    float tempo = 100;  // beats a minute
    float seconds = 0;  // 0: until it is silent
    bool stereo = false;
    bool loop = false;          // what still sounds at the end sounds on at the start
    float room = 0;             // how much of it comes back from the walls …
    float roomSeconds = 0.5f;   // … and how long
    std::vector<float> echoes;  // from far walls, each after so many seconds
    float level = -16;          // decibels of its loudest moment
    HAS_FIELDS(Description)
};
FIELDS(Description, void, names, layers, shot, play, tempo, seconds, stereo, loop, room, roomSeconds, echoes,
       level)

struct File {
    std::vector<Instrument> instruments;
    std::vector<Description> sounds;
    HAS_FIELDS(File)
};
FIELDS(File, void, instruments, sounds)

struct Chance {
    std::uint32_t state;  // not 0

    float Between(float least, float most) {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        return least + (most - least) * (static_cast<float>(state >> 8) / 16777216.0f);
    }
};

// What is left past the whole number below: std::floor is a slow call without newer processors' help.
float Past(float value) {
    const float past = value - static_cast<float>(static_cast<int>(value));
    return past < 0 ? past + 1 : past;
}

// Of a share of the full circle. Takes a quarter of the library's time, and most of ours goes here.
float Sine(float turn) {
    constexpr std::size_t kSteps = 2048;
    static const auto table = [] {
        std::array<float, kSteps + 1> sines;
        for (std::size_t i = 0; i <= kSteps; ++i) sines[i] = std::sin(kTurn * static_cast<float>(i) / kSteps);
        return sines;
    }();
    const float place = Past(turn) * kSteps;
    const std::size_t step = std::min(static_cast<std::size_t>(place), kSteps - 1);
    return table[step] + (table[step + 1] - table[step]) * (place - static_cast<float>(step));
}

float Semitones(float count) { return std::exp2(count / 12); }

struct Mix {
    std::vector<float> left, right;

    void Reach(std::size_t length) {
        if (length <= left.size()) return;
        left.resize(length);
        right.resize(length);
    }
};

// ---- one layer ----

// Lets low, middle or high through; stable under sweeps.
struct Filter {
    float g = 0, k = 1, a = 0, first = 0, second = 0;

    void Set(float hertz, float sharp) {
        g = std::tan(kTurn / 2 * std::clamp(hertz, 20.0f, kRate * 0.45f) / kRate);
        k = 1 / std::max(sharp, 0.1f);
        a = 1 / (1 + g * (g + k));
    }
    struct Bands {
        float low, middle, high;
    };
    Bands Pass(float value) {
        const float middle = a * (first + g * (value - second));
        const float low = second + g * middle;
        first = 2 * middle - first;
        second = 2 * low - second;
        return {low, middle, value - k * middle - low};
    }
};

// The three tones that make a vowel.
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

// Rounds the jump of a saw or square wave, which would ring otherwise.
float PolyBlep(float phase, float step) {
    if (phase < step) {
        const float t = phase / step;
        return t + t - t * t - 1;
    }
    if (phase > 1 - step) {
        const float t = (phase - 1) / step;
        return t * t + t + t + 1;
    }
    return 0;
}

// One sounding of one copy of a layer.
class Voice {
public:
    Voice(const Layer& layer, float hertz, float held, Chance& chance)
        : layer_(layer), hertz_(hertz), held_(held), chance_(chance) {
        if (!(held > 0)) held_ = layer.sustain > 0 ? layer.attack + layer.fade : kLongest;
        if (layer.copies > 1) phase_ = chance.Between(0, 1);
        if (layer.wave == Layer::Wave::String) {
            string_.resize(static_cast<std::size_t>(std::clamp(kRate / hertz, 4.0f, 4000.0f)));
            float last = 0;
            for (float& part : string_) part = last = last * 0.4f + chance.Between(-1, 1) * 0.6f;
        }
    }

    // Answers false when it has died away.
    bool Next(float& value) {
        if (count_ % kControl == 0) {
            const float time = static_cast<float>(count_) * kStep;
            loud_ = count_ ? nextLoud_ : Loudness(time);
            nextLoud_ = Loudness(time + kControl * kStep);
            if (loud_ < kSilent && time > layer_.attack) return false;
            Follow(time);
        }
        const float loud = loud_ + (nextLoud_ - loud_) * static_cast<float>(count_ % kControl) / kControl;
        float wave = Wave();
        if (layer_.drive > 0) wave = std::tanh(wave * (1 + layer_.drive)) / std::tanh(1 + layer_.drive);
        if (!layer_.vowels.empty()) {
            float formed = 0;
            for (std::size_t i = 0; i < 3; ++i) formed += mouth_[i].Pass(wave).middle * kFormantVolumes[i];
            wave = formed;
        }
        if (layer_.high > 0) wave = high_.Pass(wave).low;
        if (layer_.low > 0) wave = low_.Pass(wave).high;
        value = wave * loud;
        ++count_;
        return true;
    }

private:
    static constexpr std::array<float, 3> kFormantVolumes{1, 0.9f, 0.7f};

    float Loudness(float time) const {
        if (time < layer_.attack) return time / layer_.attack;
        const float since = (time - layer_.attack) / std::max(layer_.fade, 0.001f);
        float loud = layer_.sustain + (1 - layer_.sustain) * std::exp(-5 * since);
        if (time > held_) loud *= std::exp(-5 * (time - held_) / std::max(layer_.release, 0.001f));
        return loud;
    }

    void Follow(float time) {
        if (layer_.fm > 0) fm_ = layer_.fm * std::exp(-5 * time / layer_.fmFade);
        pitch_ = hertz_;
        if (layer_.to > 0 && layer_.from > 0)
            pitch_ *= 1 + (layer_.to / layer_.from - 1) * (1 - std::exp(-time / layer_.glide));
        if (layer_.vibrato > 0)
            pitch_ *= Semitones(layer_.vibrato * Sine(layer_.vibratoRate * time) * std::min(time * 4, 1.0f));
        if (layer_.high > 0) {
            const float to = layer_.highTo > 0 ? layer_.highTo : layer_.high;
            high_.Set(to + (layer_.high - to) * std::exp(-time / layer_.sweep), layer_.sharp);
        }
        if (layer_.low > 0 && count_ == 0) low_.Set(layer_.low, layer_.sharp);
        if (!layer_.vowels.empty()) {
            const float place = std::min(time / std::max(held_, 0.01f), 0.999f) *
                                static_cast<float>(layer_.vowels.size() - 1);
            const auto first = static_cast<std::size_t>(place);
            const auto from = Formants(layer_.vowels[first]);
            const auto to = Formants(layer_.vowels[std::min(first + 1, layer_.vowels.size() - 1)]);
            for (std::size_t i = 0; i < 3; ++i) mouth_[i].Set(std::lerp(from[i], to[i], Past(place)), 9);
        }
    }

    float Wave() {
        const float step = std::min(pitch_ * kStep, 0.45f);
        phase_ = Past(phase_ + step);
        switch (layer_.wave) {
            case Layer::Wave::Noise:
                return chance_.Between(-1, 1);
            case Layer::Wave::Saw:
                return 2 * phase_ - 1 - PolyBlep(phase_, step);
            case Layer::Wave::Square: {
                const float half = phase_ < 0.5f ? phase_ + 0.5f : phase_ - 0.5f;
                return (phase_ < 0.5f ? 1.0f : -1.0f) + PolyBlep(phase_, step) - PolyBlep(half, step);
            }
            case Layer::Wave::Triangle:
                return 4 * std::abs(phase_ - 0.5f) - 1;
            case Layer::Wave::String:
                return Pluck(step);
            case Layer::Wave::Speech:
                return static_cast<std::size_t>(count_) < layer_.speech.size()
                           ? layer_.speech[static_cast<std::size_t>(count_)]
                           : 0;
            case Layer::Wave::Sine:
                break;
        }
        float bend = 0;
        if (layer_.fm > 0) {
            fmPhase_ = Past(fmPhase_ + step * layer_.fmRatio);
            bend = fm_ * Sine(fmPhase_);
        }
        return Sine(phase_ + bend / kTurn);
    }

    // A ring of samples that grows softer each time round.
    float Pluck(float step) {
        const auto size = static_cast<float>(string_.size());
        place_ += step * size;
        while (place_ >= 1) {
            place_ -= 1;
            const std::size_t next = (bead_ + 1) % string_.size();
            string_[bead_] = 0.996f * (0.5f * string_[bead_] + 0.5f * string_[next]);
            bead_ = next;
        }
        const std::size_t next = (bead_ + 1) % string_.size();
        return std::lerp(string_[bead_], string_[next], place_);
    }

    const Layer& layer_;
    const float hertz_;
    float held_;
    Chance& chance_;
    int count_ = 0;
    float loud_ = 0, nextLoud_ = 0;
    float pitch_ = 0, phase_ = 0, fm_ = 0, fmPhase_ = 0;
    Filter high_, low_;
    std::array<Filter, 3> mouth_;
    std::vector<float> string_;
    std::size_t bead_ = 0;
    float place_ = 0;
};

// Brings wild numbers to where the sums above hold.
Layer Tame(Layer layer) {
    constexpr float kHighest = 15000;
    const std::tuple<float Layer::*, float, float> bounds[] = {{&Layer::at, 0, kLongest},
                                                               {&Layer::volume, 0, 100},
                                                               {&Layer::attack, 0.0002f, 60},
                                                               {&Layer::fade, 0.001f, kLongest},
                                                               {&Layer::sustain, 0, 1},
                                                               {&Layer::from, 0, kHighest},
                                                               {&Layer::to, 0, kHighest},
                                                               {&Layer::glide, 0.001f, 60},
                                                               {&Layer::ratio, 0.01f, 64},
                                                               {&Layer::sweep, 0.001f, 60},
                                                               {&Layer::fm, 0, 100},
                                                               {&Layer::fmRatio, 0, 100},
                                                               {&Layer::fmFade, 0.001f, kLongest},
                                                               {&Layer::vibrato, 0, 24},
                                                               {&Layer::vibratoRate, 0, 100},
                                                               {&Layer::drive, 0, 100},
                                                               {&Layer::gap, 0, kLongest},
                                                               {&Layer::vary, 0, 0.9f},
                                                               {&Layer::detune, -24, 24},
                                                               {&Layer::sharp, 0.1f, 50}};
    for (const auto& [field, least, most] : bounds) layer.*field = std::clamp(layer.*field, least, most);
    return layer;
}

void Draw(const Layer& wild, float at, float hertz, float held, float volume, Chance& chance, Mix& mix) {
    const Layer layer = Tame(wild);
    for (int time = 0; time < std::clamp(layer.times, 1, 200); ++time) {
        const auto vary = [&] { return 1 + chance.Between(-layer.vary, layer.vary); };
        const float start =
            at + (layer.after ? held : 0) + layer.at * vary() + static_cast<float>(time) * layer.gap * vary();
        const float pitch = (layer.from > 0 ? layer.from : hertz * layer.ratio) * vary();
        const float loud = volume * layer.volume * vary();
        const int copies = std::clamp(layer.copies, 1, 9);
        for (int copy = 0; copy < copies; ++copy) {
            const float side =
                copies > 1 ? 2 * static_cast<float>(copy) / static_cast<float>(copies - 1) - 1 : 0;
            const float length = layer.hold > 0 ? layer.hold : layer.after ? 0 : held;
            Voice voice(layer, pitch * Semitones(layer.detune / 2 * side), length, chance);
            const float pan = std::clamp(layer.pan + side * 0.6f, -1.0f, 1.0f);
            const float share = loud / std::sqrt(static_cast<float>(copies));
            const float left = share * std::min(1 - pan, 1.0f), right = share * std::min(1 + pan, 1.0f);
            auto place = static_cast<std::size_t>(std::clamp(start, 0.0f, kLongest) * kRate);
            for (float value; place < kLongest * kRate && voice.Next(value); ++place) {
                if (place >= mix.left.size()) mix.Reach(place + kRate / 4);
                mix.left[place] += value * left;
                mix.right[place] += value * right;
            }
        }
    }
}

// ---- notes ----

float HertzOf(std::string_view note) {
    if (note == "x") return 440;
    constexpr std::string_view kLetters = "C D EF G A B";
    const auto letter = note.empty() || note[0] == ' ' ? kLetters.npos : kLetters.find(note[0]);
    std::size_t next = 1;
    int half = 0;
    if (note.size() > 1 && (note[1] == '#' || note[1] == 'b')) half = note[next++] == '#' ? 1 : -1;
    if (letter == kLetters.npos || next + 1 != note.size() || note[next] < '0' || note[next] > '8')
        throw JsonError("no note: " + std::string(note));
    return 440 * Semitones(static_cast<float>((note[next] - '4') * 12 + static_cast<int>(letter) + half - 9));
}

template <class Visit>
void Split(std::string_view text, char by, Visit visit) {
    while (!text.empty()) {
        const auto end = std::min(text.find(by), text.size());
        if (end > 0) visit(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

void Say(const Part& part, std::vector<Layer> layers, float at, Chance& chance, Mix& mix) {
    float length = 0;
    for (Layer& layer : layers) {
        if (layer.wave != Layer::Wave::Speech) continue;
        layer.speech = Speak(part.say, layer.speaker, kRate);
        length = std::max(length, static_cast<float>(layer.speech.size()) * kStep);
    }
    for (const Layer& layer : layers) Draw(layer, at, 440, length, part.volume, chance, mix);
}

void Play(const Part& part, const std::vector<Instrument>& instruments, float beat, Chance& chance,
          Mix& mix) {
    const auto instrument = std::find_if(instruments.begin(), instruments.end(),
                                         [&](auto& other) { return other.name == part.instrument; });
    if (instrument == instruments.end()) throw JsonError("no instrument called " + part.instrument);
    if (!part.say.empty()) return Say(part, instrument->layers, part.at * beat, chance, mix);
    float at = part.at * beat, length = beat;
    for (int time = 0; time < std::clamp(part.times, 1, 1000); ++time) {
        for (const std::string& line : part.notes) {
            Split(line, ' ', [&](std::string_view chord) {
                if (const auto slash = chord.find('/'); slash != chord.npos) {
                    float beats = 0;
                    const auto number = chord.substr(slash + 1);
                    std::from_chars(number.data(), number.data() + number.size(), beats);
                    if (!(beats > 0)) throw JsonError("no length: " + std::string(chord));
                    length = beats * beat;
                    chord = chord.substr(0, slash);
                }
                Split(chord, '+', [&](std::string_view note) {
                    if (note == "-") return;
                    const auto colon = std::min(note.find(':'), note.size());
                    const std::string_view vowels = note.substr(std::min(colon + 1, note.size()));
                    for (Layer layer : instrument->layers) {
                        if (!vowels.empty() && !layer.vowels.empty()) layer.vowels = vowels;
                        Draw(layer, at, HertzOf(note.substr(0, colon)), length, part.volume, chance, mix);
                    }
                });
                at += length;
                if (at > kLongest) throw JsonError("the music is too long");
            });
        }
    }
}

// ---- the whole ----

std::vector<Layer> LayersOf(const Shot& shot) {
    using enum Layer::Wave;
    const float weight = std::clamp(shot.weight, 0.05f, 1.5f), bark = std::clamp(shot.bark, 100.0f, 6000.0f),
                length = std::clamp(shot.length, 0.01f, 2.0f);
    std::vector<Layer> layers;
    const auto add = [&](Layer::Wave wave, float volume) -> Layer& {
        layers.emplace_back().wave = wave;
        layers.back().volume = volume;
        return layers.back();
    };
    Layer& crack = add(Noise, 2 * shot.crack);
    crack.attack = 0.0002f, crack.fade = 0.02f, crack.low = 2500, crack.drive = 2;
    Layer& blast = add(Noise, 0.8f);
    blast.attack = 0.0008f, blast.fade = 1.6f * length, blast.drive = 2;
    blast.high = std::min(10 * bark, 12000.0f), blast.highTo = 1.6f * bark, blast.sweep = length / 2;
    for (const auto& [ratio, volume] : {std::pair(1.0f, 2.2f), {2.7f, 1.0f}}) {
        Layer& voice = add(Noise, volume);
        voice.attack = 0.001f, voice.fade = length / ratio * 1.2f, voice.drive = 1;
        voice.low = voice.high = bark * ratio, voice.sharp = 2.3f;
    }
    Layer& blow = add(Sine, 0.3f + 1.7f * weight);
    blow.from = std::lerp(300.0f, 150.0f, weight), blow.to = std::lerp(120.0f, 38.0f, weight);
    blow.glide = std::lerp(0.015f, 0.05f, weight), blow.fade = std::lerp(0.05f, 0.34f, weight);
    blow.drive = 1 + weight;
    Layer& tail = add(Noise, std::lerp(0.2f, 0.5f, weight));
    tail.at = 0.025f, tail.attack = 0.03f, tail.fade = shot.tail, tail.low = 160;
    tail.high = 4 * bark, tail.highTo = std::lerp(1300.0f, 400.0f, weight), tail.sweep = shot.tail / 3;
    if (shot.action > 0) {
        Layer& action = add(Sine, shot.clatter);
        action.at = 0.045f, action.from = shot.action, action.fm = 2, action.fmRatio = 1.41f,
        action.fade = 0.05f;
        Layer& slap = add(Noise, 2 * shot.clatter);
        slap.at = 0.045f, slap.fade = 0.018f, slap.low = shot.action * 0.6f;
    }
    if (shot.ring > 0)
        for (const float ratio : {1.0f, 1.59f, 2.41f}) {
            Layer& bell = add(Sine, 0.22f / ratio);
            bell.from = shot.ring * ratio, bell.attack = 0.002f, bell.fade = 0.3f / ratio;
        }
    if (shot.hollow > 0) {
        Layer& tube = add(Triangle, shot.hollow);
        tube.from = bark, tube.to = bark * 0.45f, tube.glide = 0.03f, tube.fade = 0.16f, tube.drive = 1;
    }
    return layers;
}

// A microphone beside a gun bends all that is loud to one height: what follows the crack is as loud as it.
void Press(Mix& mix) {
    constexpr float kHard = 4;
    float peak = 1e-9f;
    for (const auto* side : {&mix.left, &mix.right})
        for (const float value : *side) peak = std::max(peak, std::abs(value));
    for (auto* side : {&mix.left, &mix.right})
        for (float& value : *side) value = peak * std::tanh(kHard * value / peak);
}

// Each comes from farther away, softer and duller.
void AddEchoes(Mix& mix, const std::vector<float>& echoes) {
    const Mix dry = mix;
    float loud = 0.3f, high = 2400;
    for (const float after : echoes) {
        const auto from = static_cast<std::size_t>(std::clamp(after, 0.0f, 5.0f) * kRate);
        mix.Reach(dry.left.size() + from);
        Filter left, right;
        left.Set(high, 0.6f), right.Set(high, 0.6f);
        for (std::size_t i = 0; i < dry.left.size(); ++i) {
            mix.left[from + i] += loud * left.Pass(dry.left[i]).low;
            mix.right[from + i] += loud * right.Pass(dry.right[i]).low;
        }
        loud *= 0.65f, high *= 0.7f;
    }
}

// Echoes between eight walls, growing dull on their way.
void AddRoom(Mix& mix, float amount, float seconds) {
    constexpr std::array<std::size_t, 8> kWalls{743, 887, 1031, 1187, 1361, 1523, 1693, 1877};
    std::array<std::vector<float>, 8> lines;
    std::array<float, 8> dull{}, back{};
    for (std::size_t i = 0; i < 8; ++i) {
        lines[i].resize(kWalls[i]);
        back[i] = std::pow(0.001f, static_cast<float>(kWalls[i]) * kStep / seconds);
    }
    mix.Reach(mix.left.size() + static_cast<std::size_t>(seconds * kRate));
    Filter clear;
    clear.Set(180, 0.7f);
    std::array<std::size_t, 8> places{};
    for (std::size_t at = 0; at < mix.left.size(); ++at) {
        const float in = clear.Pass((mix.left[at] + mix.right[at]) * 0.5f).high;
        float all = 0, left = 0, right = 0;
        for (std::size_t i = 0; i < 8; ++i) {
            dull[i] += 0.55f * (lines[i][places[i]] - dull[i]);
            all += dull[i];
            (i % 2 ? right : left) += i % 4 < 2 ? dull[i] : -dull[i];
        }
        for (std::size_t i = 0; i < 8; ++i) {
            lines[i][places[i]] = in + (dull[i] - all / 4) * back[i];
            if (++places[i] == kWalls[i]) places[i] = 0;
        }
        mix.left[at] += amount * left;
        mix.right[at] += amount * right;
    }
}

// How loud the loudest moment is to an ear, which hears little of the lowest tones.
float Loudest(const Mix& mix, std::size_t window) {
    Filter ear;
    ear.Set(200, 0.7f);
    double sum = 0, most = 0;
    std::vector<float> squares(mix.left.size());
    for (std::size_t i = 0; i < squares.size(); ++i) {
        const float heard = ear.Pass((mix.left[i] + mix.right[i]) * 0.5f).high;
        sum += squares[i] = heard * heard;
        if (i >= window) sum -= squares[i - window];
        most = std::max(most, sum);
    }
    return static_cast<float>(std::sqrt(most / static_cast<double>(window)));
}

// Leaves what is soft as it is and bends what would clip.
std::int16_t Sample(float value) {
    constexpr float kSoft = 0.7f, kRest = 0.27f;
    const float size = std::abs(value);
    const float held = size <= kSoft ? size : kSoft + kRest * std::tanh((size - kSoft) / kRest);
    return static_cast<std::int16_t>(std::copysign(held, value) * 32767);
}

void Finish(const Description& description, Mix& mix) {
    auto length = static_cast<std::size_t>(std::clamp(description.seconds, 0.0f, kLongest) * kRate);
    if (description.loop && length > 0) {
        for (std::size_t i = length; i < mix.left.size(); ++i) {
            mix.left[i % length] += mix.left[i];
            mix.right[i % length] += mix.right[i];
        }
    }
    const float loudest = Loudest(mix, kRate / (description.stereo ? 3 : 20));
    float peak = 1e-9f;
    for (const auto* side : {&mix.left, &mix.right})
        for (const float value : *side) peak = std::max(peak, std::abs(value));
    constexpr float kHighest = 1.2f;  // what is mostly bass would be bent until it rattles
    const float gain =
        loudest > 0 ? std::min(std::pow(10.0f, description.level / 20) / loudest, kHighest / peak) : 0;
    for (auto* side : {&mix.left, &mix.right})
        for (float& value : *side) value *= gain;
    if (length == 0) {
        for (length = mix.left.size(); length > 1; --length)
            if (std::max(std::abs(mix.left[length - 1]), std::abs(mix.right[length - 1])) > 0.001f) break;
    }
    mix.left.resize(length);
    mix.right.resize(length);
    if (description.loop) return;
    const std::size_t out = std::min<std::size_t>(length, kRate / 100);
    for (std::size_t i = 0; i < out; ++i) {
        const float loud = static_cast<float>(i) / static_cast<float>(out);
        mix.left[length - 1 - i] *= loud;
        mix.right[length - 1 - i] *= loud;
    }
}

std::shared_ptr<Sound> Make(const std::string& name, const Description& description,
                            const std::vector<Instrument>& instruments) {
    Chance chance{7};  // the same name always gives the same sound
    for (const char letter : name) chance.state = chance.state * 31 + static_cast<std::uint8_t>(letter) + 1;
    if (chance.state == 0) chance.state = 1;
    for (int i = 0; i < 8; ++i) chance.Between(0, 1);  // names alike begin alike
    Mix mix;
    for (const Layer& layer : description.layers) Draw(layer, 0, 440, layer.hold, 1, chance, mix);
    if (description.shot.weight > 0) {
        for (const Layer& layer : LayersOf(description.shot)) Draw(layer, 0, 440, 0, 1, chance, mix);
        Press(mix);
    }
    for (const Part& part : description.play)
        Play(part, instruments, 60 / std::clamp(description.tempo, 20.0f, 400.0f), chance, mix);
    AddEchoes(mix, description.echoes);
    if (description.room > 0)
        AddRoom(mix, description.room, std::clamp(description.roomSeconds, 0.05f, 8.0f));
    Finish(description, mix);

    std::vector<std::int16_t> samples;
    for (std::size_t i = 0; i < mix.left.size(); ++i) {
        if (description.stereo) {
            samples.push_back(Sample(mix.left[i]));
            samples.push_back(Sample(mix.right[i]));
        } else {
            samples.push_back(Sample((mix.left[i] + mix.right[i]) * 0.5f));
        }
    }
    return std::make_shared<Sound>(name, kRate, description.stereo ? 2 : 1, samples);
}

}  // namespace

std::vector<std::shared_ptr<Sound>> MakeSounds(std::string_view description) {
    ReferenceResolver strict;
    strict.unknownKey = [](std::string_view key) { throw JsonError("unknown: " + std::string(key)); };
    const ReferenceResolver::Use use(strict);
    const auto file = FromJson<File>(description);
    std::vector<std::shared_ptr<Sound>> sounds;
    for (const Description& sound : file.sounds) {
        for (const std::string& name : sound.names) {
            try {
                sounds.push_back(Make(name, sound, file.instruments));
            } catch (const JsonError& error) {
                throw JsonError(name + ": " + error.what());
            }
        }
    }
    return sounds;
}

}  // namespace tools
