#include "engine/audio/audio_output.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <AL/efx.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <map>
#include <optional>
#include <stdexcept>

#include "engine/audio/audio_device.h"

namespace engine {

namespace {

// OpenAL only mixes. Else it would look for a sound server, too, and one that hangs would hold up the start.
[[maybe_unused]] const bool kOnlyMixes = setenv("ALSOFT_DRIVERS", "null", true) == 0;

template <class Function>
Function Find(const char* name) {
    return reinterpret_cast<Function>(alcGetProcAddress(nullptr, name));
}

// Mixes what is to be heard next.
LPALCRENDERSAMPLESSOFT Render() {
    static const auto render = Find<LPALCRENDERSAMPLESSOFT>("alcRenderSamplesSOFT");
    return render;
}

// Whether the player's configuration of OpenAL wants all around him to be heard through headphones: a mixer
// alone doesn't read it.
ALCint WantsHeadphones() {
    ALCdevice* const silent = alcOpenDevice(nullptr);
    ALCcontext* const context = silent ? alcCreateContext(silent, nullptr) : nullptr;
    ALCint wants = ALC_FALSE;
    if (context) alcGetIntegerv(silent, ALC_HRTF_SOFT, 1, &wants);
    alcDestroyContext(context);
    alcCloseDevice(silent);
    return wants;
}

using Clock = std::chrono::steady_clock;
constexpr auto kFade = std::chrono::milliseconds(50);  // the device glides to silence in less

struct Buffer {
    std::weak_ptr<const Sound> sound;
    ALuint id = 0;
};

}  // namespace

struct AudioOutput::Impl {
    ALCdevice* device = nullptr;
    ALCcontext* context = nullptr;
    std::optional<AudioDevice> speakers;
    std::map<const Sound*, Buffer> buffers;
    std::vector<ALuint> voices;
    struct Leaving {
        ALuint voice;
        Clock::time_point silent;
    };
    std::vector<Leaving> leaving;  // nobody steers them any more
    struct Begun {
        std::shared_ptr<const Sound> whole, beginning;
        bool loop;
    };
    std::map<ALuint, Begun> begun;          // by voice: the rest of their sounds isn't there yet
    std::map<ALuint, std::string> unheard;  // by voice: sounds that began too softly, as music that comes up
    ALuint filter = 0;                      // voices copy what it says
    LPALFILTERF setFilter = nullptr;

    void MakeFilter() {
        const auto make = reinterpret_cast<LPALGENFILTERS>(alGetProcAddress("alGenFilters"));
        const auto choose = reinterpret_cast<LPALFILTERI>(alGetProcAddress("alFilteri"));
        setFilter = reinterpret_cast<LPALFILTERF>(alGetProcAddress("alFilterf"));
        if (!alcIsExtensionPresent(device, "ALC_EXT_EFX") || !make || !choose || !setFilter) return;
        make(1, &filter);
        choose(filter, AL_FILTER_TYPE, AL_FILTER_LOWPASS);
    }

    ~Impl() {
        speakers.reset();  // they ask the device
        if (context) {
            for (const ALuint voice : voices) alDeleteSources(1, &voice);
            for (const auto& [sound, buffer] : buffers) alDeleteBuffers(1, &buffer.id);
            alcMakeContextCurrent(nullptr);
            alcDestroyContext(context);
        }
        if (device) alcCloseDevice(device);
    }

    bool Knows(const std::shared_ptr<const Sound>& sound) const {
        const auto known = buffers.find(sound.get());
        return known != buffers.end() && known->second.id && !known->second.sound.expired();
    }

    ALuint BufferOf(const std::shared_ptr<const Sound>& sound) {
        if (Knows(sound)) return buffers[sound.get()].id;
        std::erase_if(buffers, [&](auto& other) {  // also one whose sound stood where this one stands now
            if (!other.second.sound.expired()) return false;
            alGetError();
            if (other.second.id) alDeleteBuffers(1, &other.second.id);
            return alGetError() == AL_NO_ERROR;  // a voice may still play its end
        });
        ALuint id = 0;
        alGenBuffers(1, &id);
        const auto samples = sound->Samples();
        alBufferData(id, sound->channels == 1 ? AL_FORMAT_MONO16 : AL_FORMAT_STEREO16, samples.data(),
                     static_cast<ALsizei>(samples.size() * 2), sound->rate);
        buffers[sound.get()] = {sound, id};
        sound->ReleaseSamples();
        return id;
    }

    static bool Playing(ALuint voice) {
        ALint state = 0;
        alGetSourcei(voice, AL_SOURCE_STATE, &state);
        return state == AL_PLAYING || state == AL_PAUSED;
    }

    ALuint FreeVoice() {
        const auto now = Clock::now();
        for (auto one = leaving.begin(); one != leaving.end(); ++one) {
            if (Playing(one->voice) && now < one->silent) continue;
            const ALuint free = one->voice;
            leaving.erase(one);
            alSourceStop(free);
            alSourcei(free, AL_BUFFER, 0);
            return free;
        }
        ALuint made = 0;
        alGetError();
        alGenSources(1, &made);
        if (alGetError() != AL_NO_ERROR) return 0;  // more at once than the device can play
        alSourcei(made, AL_SOURCE_RELATIVE, AL_TRUE);
        alSourcef(made, AL_ROLLOFF_FACTOR, 0);
        constexpr float kBothEars = 0.87f;  // of the way to it: what comes from one side reaches the other
        alSourcef(made, AL_SOURCE_RADIUS, kBothEars);
        voices.push_back(made);
        return made;
    }
};

AudioOutput::AudioOutput(Where where) : where_(where), impl_(std::make_unique<Impl>()) {
    instance = this;
    const ALCint form[] = {ALC_FORMAT_CHANNELS_SOFT,
                           ALC_STEREO_SOFT,
                           ALC_FORMAT_TYPE_SOFT,
                           ALC_SHORT_SOFT,
                           ALC_FREQUENCY,
                           kRate,
                           ALC_HRTF_SOFT,
                           where == Device ? WantsHeadphones() : ALC_FALSE,
                           0};
    static const auto open = Find<LPALCLOOPBACKOPENDEVICESOFT>("alcLoopbackOpenDeviceSOFT");
    if (open && Render()) impl_->device = open(nullptr);
    if (impl_->device) impl_->context = alcCreateContext(impl_->device, form);
    if (!impl_->context || !alcMakeContextCurrent(impl_->context)) {
        impl_ = nullptr;
        return;
    }
    constexpr float kRoom = 0.7f;  // for several loud sounds at once
    alListenerf(AL_GAIN, kRoom);
    impl_->MakeFilter();
    if (where != Device) return;
    // A process whose display goes ends in the middle of a frame. Nothing may be mixed after OpenAL's end.
    static const struct Last {
        ~Last() {
            if (instance) instance->impl_ = nullptr;
        }
    } last;
    impl_->speakers.emplace(kRate, [device = impl_->device](std::int16_t* samples, int frames) {
        Render()(device, samples, frames);
    });
}

AudioOutput::~AudioOutput() { instance = nullptr; }

bool AudioOutput::IsAvailable() const { return impl_ && (where_ == Memory || impl_->speakers->IsOpen()); }

std::vector<std::int16_t> AudioOutput::Record(double seconds) {
    if (where_ != Memory) throw std::logic_error("what a device plays can't be recorded");
    const auto frames = static_cast<std::size_t>(seconds * kRate);
    std::vector<std::int16_t> samples(frames * 2);
    if (impl_) Render()(impl_->device, samples.data(), static_cast<ALCsizei>(frames));
    return samples;
}

bool AudioOutput::CanStart(const std::shared_ptr<const Sound>& sound) const {
    return impl_->Knows(sound) || sound->TryUnpack() || sound->Beginning();
}

unsigned AudioOutput::Start(const std::shared_ptr<const Sound>& sound, bool loop, double at,
                            const VoiceSettings& tone) {
    if (!IsAvailable()) return 0;
    const bool isThere = impl_->Knows(sound) || sound->TryUnpack();
    const auto beginning = isThere || at > 0 ? nullptr : sound->Beginning();  // no use in the middle
    const ALuint voice = isThere || beginning ? impl_->FreeVoice() : 0;
    if (!voice) return 0;
    if (beginning) impl_->begun[voice] = {sound, beginning, loop};
    alSourcei(voice, AL_BUFFER, static_cast<ALint>(impl_->BufferOf(beginning ? beginning : sound)));
    alSourcei(voice, AL_LOOPING, loop && !beginning);
    alSourcef(voice, AL_SEC_OFFSET, static_cast<float>(at));
    impl_->unheard.erase(voice);
    if (where_ == Memory && at == 0) impl_->unheard[voice] = sound->name;
    UpdateVoice(voice, tone);
    alSourcePlay(voice);
    return voice;
}

void AudioOutput::UpdateVoice(unsigned voice, const VoiceSettings& tone) {
    if (!impl_ || !voice) return;
    constexpr float kFaint = 0.01f;
    if (tone.volume > kFaint)
        if (const auto heard = impl_->unheard.extract(voice)) startedSounds.push_back(heard.mapped());
    alSourcef(voice, AL_GAIN, std::clamp(tone.volume, 0.0f, 1.0f));
    alSourcef(voice, AL_PITCH, tone.pitch);
    alSource3f(voice, AL_POSITION, tone.direction.x, tone.direction.y, -tone.direction.z);
    if (!impl_->filter) return;
    impl_->setFilter(impl_->filter, AL_LOWPASS_GAINHF, std::clamp(tone.highFrequencyGain, 0.0f, 1.0f));
    alSourcei(voice, AL_DIRECT_FILTER, static_cast<ALint>(impl_->filter));
}

// The whole takes over where its beginning is. One fades in as the other fades out.
unsigned AudioOutput::ContinueVoice(unsigned voice, const VoiceSettings& tone) {
    const auto found = impl_ ? impl_->begun.find(voice) : std::map<ALuint, Impl::Begun>::iterator();
    if (!impl_ || found == impl_->begun.end() || !found->second.whole->TryUnpack()) {
        UpdateVoice(voice, tone);
        return voice;
    }
    const auto [whole, beginning, loop] = found->second;
    impl_->BufferOf(whole);
    float at = static_cast<float>(beginning->Seconds());
    if (Impl::Playing(voice)) alGetSourcef(voice, AL_SEC_OFFSET, &at);
    const unsigned next = Start(whole, loop, at, tone);
    if (!next) return voice;
    if (auto heard = impl_->unheard.extract(voice)) {
        heard.key() = next;
        impl_->unheard.insert(std::move(heard));
    }
    StopVoice(voice);
    return next;
}

bool AudioOutput::IsPlaying(unsigned voice) const {
    return impl_ && voice && (Impl::Playing(voice) || impl_->begun.contains(voice));
}

void AudioOutput::ScaleVolume(unsigned voice, float part) {
    if (!impl_ || !voice) return;
    ALfloat volume = 0;
    alGetSourcef(voice, AL_GAIN, &volume);
    alSourcef(voice, AL_GAIN, volume * part);
}

void AudioOutput::StopVoice(unsigned voice) {
    if (!impl_ || !voice) return;
    if (const auto found = impl_->begun.find(voice); found != impl_->begun.end()) {
        found->second.whole->ReleaseSamples();  // nobody will take its samples
        impl_->begun.erase(found);
    }
    impl_->unheard.erase(voice);
    alSourcef(voice, AL_GAIN, 0);
    impl_->leaving.push_back({voice, Clock::now() + kFade});
}

void AudioOutput::SetPaused(bool paused) {
    if (impl_ && impl_->speakers) impl_->speakers->SetPaused(paused);
}

}  // namespace engine
