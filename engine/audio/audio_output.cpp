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

// OpenAL only mixes the sounds, and AudioDevice plays them. Without this setting OpenAL would look for a
// sound server, too, and one that hangs would delay the start of the program.
[[maybe_unused]] const bool kIsDriverDisabled = setenv("ALSOFT_DRIVERS", "null", true) == 0;

template <class Function>
Function FindFunction(const char* name) {
    return reinterpret_cast<Function>(alcGetProcAddress(nullptr, name));
}

// Returns the function that mixes the next samples.
LPALCRENDERSAMPLESSOFT FindRenderFunction() {
    static const auto render = FindFunction<LPALCRENDERSAMPLESSOFT>("alcRenderSamplesSOFT");
    return render;
}

// Returns whether the player's configuration of OpenAL enables surround sound for headphones (HRTF). OpenAL
// doesn't read that setting for a device that only mixes. So an ordinary device is opened for a moment to
// find out.
ALCint IsHrtfEnabled() {
    ALCdevice* const device = alcOpenDevice(nullptr);
    ALCcontext* const context = device ? alcCreateContext(device, nullptr) : nullptr;
    ALCint isEnabled = ALC_FALSE;
    if (context) alcGetIntegerv(device, ALC_HRTF_SOFT, 1, &isEnabled);
    alcDestroyContext(context);
    alcCloseDevice(device);
    return isEnabled;
}

using Clock = std::chrono::steady_clock;

struct Buffer {
    std::weak_ptr<const Sound> weakSound;
    ALuint id = 0;
};

}  // namespace

struct AudioOutput::Impl {
    ALCdevice* device = nullptr;
    ALCcontext* context = nullptr;
    std::optional<AudioDevice> speakers;  // empty if the output is Memory
    std::map<const Sound*, Buffer> buffers;
    std::vector<ALuint> voices;

    // Voices that have been stopped. They can be reused when they are silent.
    struct StoppedVoice {
        ALuint voice;
        Clock::time_point silentFrom;
    };
    std::vector<StoppedVoice> stoppedVoices;

    // The sounds of voices that play only the beginning of a long sound, because the rest is still being
    // decoded.
    struct PartlyDecodedSound {
        std::shared_ptr<const Sound> fullSound, beginning;
        bool loop;
    };
    std::map<ALuint, PartlyDecodedSound> partlyDecodedSounds;

    // For each voice whose sound has been too soft to be heard so far, for example music that fades in, the
    // sound's name. Only filled for tests.
    std::map<ALuint, std::string> inaudibleSoundNames;

    ALuint lowPassFilter = 0;  // each voice gets a copy of the filter's present settings
    LPALFILTERF setFilterValue = nullptr;

    // Lets a loopback device mix into stereo samples of 16 bits. Returns null if that fails.
    static ALCcontext* CreateStereoContext(ALCdevice* device, ALCint usesHrtf) {
        // clang-format off
        const ALCint attributes[] = {
            ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT,
            ALC_FORMAT_TYPE_SOFT, ALC_SHORT_SOFT,
            ALC_FREQUENCY, kSampleRate,
            ALC_HRTF_SOFT, usesHrtf,
            0};  // ends the list
        // clang-format on
        return alcCreateContext(device, attributes);
    }

    // Opens OpenAL's loopback device, which only mixes sounds, because AudioDevice plays them. Returns false
    // if that fails; the destructor then closes what was opened.
    bool OpenLoopbackDevice(Target target) {
        // Recordings don't use 3D sound for headphones (HRTF), so that they are the same for all players.
        const ALCint usesHrtf = target == Target::Speakers ? IsHrtfEnabled() : ALC_FALSE;
        static const auto openDevice = FindFunction<LPALCLOOPBACKOPENDEVICESOFT>("alcLoopbackOpenDeviceSOFT");
        const bool canMix =
            openDevice && FindRenderFunction() != nullptr;  // false for some versions of OpenAL
        if (!canMix) return false;
        device = openDevice(nullptr);
        if (!device) return false;
        context = CreateStereoContext(device, usesHrtf);
        return context && alcMakeContextCurrent(context);
    }

    // Returns how many seconds of its sound a voice has played. A voice that has ended has played all of it.
    static float PlayedSeconds(ALuint voice, const Sound& sound) {
        float seconds = static_cast<float>(sound.Seconds());
        if (IsPlaying(voice)) alGetSourcef(voice, AL_SEC_OFFSET, &seconds);
        return seconds;
    }

    // Creates the filter that makes distant sounds duller. Without support for filters, all sounds stay
    // clear.
    void CreateFilter() {
        const auto generate = reinterpret_cast<LPALGENFILTERS>(alGetProcAddress("alGenFilters"));
        const auto setType = reinterpret_cast<LPALFILTERI>(alGetProcAddress("alFilteri"));
        setFilterValue = reinterpret_cast<LPALFILTERF>(alGetProcAddress("alFilterf"));
        const bool isSupported = alcIsExtensionPresent(device, "ALC_EXT_EFX") && generate && setType;
        if (!isSupported || !setFilterValue) return;
        generate(1, &lowPassFilter);
        setType(lowPassFilter, AL_FILTER_TYPE, AL_FILTER_LOWPASS);
    }

    // Makes a voice duller by lowering its high frequencies.
    void ApplyLowPassFilter(ALuint voice, float highFrequencyGain) const {
        if (!lowPassFilter) return;  // OpenAL has no filters
        setFilterValue(lowPassFilter, AL_LOWPASS_GAINHF, std::clamp(highFrequencyGain, 0.0f, 1.0f));
        // All voices can share this filter, because each gets a copy of its present settings.
        alSourcei(voice, AL_DIRECT_FILTER, static_cast<ALint>(lowPassFilter));
    }

    ~Impl() {
        speakers.reset();  // first, because its thread uses the OpenAL device
        if (context) {
            for (const ALuint voice : voices) alDeleteSources(1, &voice);
            for (const auto& [sound, buffer] : buffers) alDeleteBuffers(1, &buffer.id);
            alcMakeContextCurrent(nullptr);
            alcDestroyContext(context);
        }
        if (device) alcCloseDevice(device);
    }

    bool HasBuffer(const std::shared_ptr<const Sound>& sound) const {
        const auto found = buffers.find(sound.get());
        return found != buffers.end() && found->second.id && !found->second.weakSound.expired();
    }

    // Returns the buffer with the sound's samples, and creates it if necessary.
    ALuint GetOrCreateBuffer(const std::shared_ptr<const Sound>& sound) {
        if (HasBuffer(sound)) return buffers[sound.get()].id;
        // Comes first, because the new sound can have the address of a destroyed one, whose buffer would be
        // lost.
        DeleteBuffersOfDestroyedSounds();
        ALuint id = 0;
        alGenBuffers(1, &id);
        const Sound::Samples16 samples = sound->Samples();
        const ALenum format = sound->channelCount == 1 ? AL_FORMAT_MONO16 : AL_FORMAT_STEREO16;
        const auto byteCount = static_cast<ALsizei>(samples.size() * sizeof(std::int16_t));
        alBufferData(id, format, samples.data(), byteCount, sound->rate);
        buffers[sound.get()] = {.weakSound = sound, .id = id};
        sound->ReleaseSamples();  // the buffer has a copy
        return id;
    }

    void DeleteBuffersOfDestroyedSounds() {
        std::erase_if(buffers, [](auto& entry) {
            const Buffer& buffer = entry.second;
            if (!buffer.weakSound.expired()) return false;
            alGetError();  // clears an earlier error
            if (buffer.id) alDeleteBuffers(1, &buffer.id);
            return alGetError() == AL_NO_ERROR;  // deleting fails while a voice plays the buffer
        });
    }

    // Moves the name of a sound that has been inaudible so far to the voice that continues the sound. So
    // tests notice if the sound becomes audible there.
    void MoveSoundNameForTests(ALuint fromVoice, ALuint toVoice) {
        auto entry = inaudibleSoundNames.extract(fromVoice);
        if (!entry) return;
        entry.key() = toVoice;
        inaudibleSoundNames.insert(std::move(entry));
    }

    static bool IsPlaying(ALuint voice) {
        ALint state = 0;
        alGetSourcei(voice, AL_SOURCE_STATE, &state);
        return state == AL_PLAYING || state == AL_PAUSED;
    }

    // Returns a voice for a new sound, or 0 if the maximum number of voices is playing.
    ALuint GetFreeVoice() {
        const ALuint reused = ReuseStoppedVoice();
        return reused ? reused : CreateVoice();
    }

    // Returns a stopped voice that has become silent, or 0 if there is none.
    ALuint ReuseStoppedVoice() {
        const auto isSilent = [now = Clock::now()](const StoppedVoice& stopped) {
            return now >= stopped.silentFrom || !IsPlaying(stopped.voice);
        };
        const auto found = std::ranges::find_if(stoppedVoices, isSilent);
        if (found == stoppedVoices.end()) return 0;
        const ALuint voice = found->voice;
        stoppedVoices.erase(found);
        alSourceStop(voice);
        alSourcei(voice, AL_BUFFER, 0);
        return voice;
    }

    // Returns a new voice, or 0 if OpenAL has no more.
    ALuint CreateVoice() {
        ALuint voice = 0;
        alGetError();  // clears an earlier error
        alGenSources(1, &voice);
        if (alGetError() != AL_NO_ERROR) return 0;
        alSourcei(voice, AL_SOURCE_RELATIVE, AL_TRUE);  // positions are relative to the listener
        alSourcef(voice, AL_ROLLOFF_FACTOR, 0);         // AudioMixer calculates the volume
        // Sounds are placed at distance 1 from the listener, or nearer. With a radius of nearly 1, a sound
        // from one side is also heard with the other ear.
        constexpr float kRadius = 0.87f;
        alSourcef(voice, AL_SOURCE_RADIUS, kRadius);
        voices.push_back(voice);
        return voice;
    }
};

// Opens OpenAL, which mixes the sounds and, if the target is Speakers, also the speakers that play them. If
// OpenAL isn't available, the output stays silent.
AudioOutput::AudioOutput(Target target) : target_(target), impl_(std::make_unique<Impl>()) {
    instance = this;
    if (!impl_->OpenLoopbackDevice(target)) {
        impl_ = nullptr;
        return;
    }
    constexpr float kMasterVolume = 0.7f;  // several loud sounds at once mustn't be distorted
    alListenerf(AL_GAIN, kMasterVolume);
    impl_->CreateFilter();
    if (target != Target::Speakers) return;
    StopSpeakersAtProcessExit();
    impl_->speakers.emplace(kSampleRate, [device = impl_->device](std::int16_t* samples, int frames) {
        FindRenderFunction()(device, samples, frames);
    });
}

AudioOutput::~AudioOutput() { instance = nullptr; }

// Makes sure that the speakers' thread ends before OpenAL is unloaded, even if the process ends without
// destroying the AudioOutput. The display's library does that when its connection breaks.
void AudioOutput::StopSpeakersAtProcessExit() {
    static const struct StopAtExit {
        ~StopAtExit() {
            if (instance) instance->impl_ = nullptr;
        }
    } stopAtExit;
}

bool AudioOutput::IsAvailable() const {
    return impl_ && (target_ == Target::Memory || impl_->speakers->IsOpen());
}

std::vector<std::int16_t> AudioOutput::Record(double seconds) {
    if (target_ != Target::Memory) throw std::logic_error("the output of a device can't be recorded");
    const auto frames = static_cast<std::size_t>(seconds * kSampleRate);
    std::vector<std::int16_t> samples(frames * 2);
    if (impl_) FindRenderFunction()(impl_->device, samples.data(), static_cast<ALCsizei>(frames));
    return samples;
}

bool AudioOutput::CanStart(const std::shared_ptr<const Sound>& sound) const {
    return impl_->HasBuffer(sound) || sound->TryDecode() || sound->Beginning();
}

// Returns the sound, or only its beginning while the rest is still being decoded in the background. Returns
// null if neither can be played yet, or if only the beginning can, but `startSeconds` isn't 0.
std::shared_ptr<const Sound> AudioOutput::DecodedPart(const std::shared_ptr<const Sound>& sound,
                                                      double startSeconds) const {
    const bool isDecoded = impl_->HasBuffer(sound) || sound->TryDecode();
    if (isDecoded) return sound;
    return startSeconds <= 0 ? sound->Beginning() : nullptr;
}

// Plays the sound or, if most of it isn't decoded yet, its beginning. Returns the number of the new voice, or
// 0 if the sound can't be played now.
unsigned AudioOutput::StartVoice(const std::shared_ptr<const Sound>& sound, bool loop, double startSeconds,
                                 const VoiceSettings& settings) {
    if (!IsAvailable()) return 0;
    const std::shared_ptr<const Sound> decodedPart = DecodedPart(sound, startSeconds);
    if (!decodedPart) return 0;  // not decoded yet
    const ALuint voice = impl_->GetFreeVoice();
    if (!voice) return 0;

    const bool isOnlyBeginning = decodedPart != sound;
    if (isOnlyBeginning)  // UpdateOrReplaceVoice() switches to the full sound later
        impl_->partlyDecodedSounds[voice] = {.fullSound = sound, .beginning = decodedPart, .loop = loop};
    alSourcei(voice, AL_BUFFER, static_cast<ALint>(impl_->GetOrCreateBuffer(decodedPart)));
    // The beginning alone never loops, because the rest of the sound has to follow it.
    alSourcei(voice, AL_LOOPING, loop && !isOnlyBeginning);
    alSourcef(voice, AL_SEC_OFFSET, static_cast<float>(startSeconds));
    RememberSoundForTests(voice, *sound, startSeconds);
    UpdateVoice(voice, settings);
    alSourcePlay(voice);
    return voice;
}

// Remembers the name of a voice's new sound, until RecordSoundOnceAudible() adds it to the list of sounds
// that were heard. Only tests need that list. A sound that goes on with another voice isn't new.
void AudioOutput::RememberSoundForTests(unsigned voice, const Sound& sound, double startSeconds) {
    impl_->inaudibleSoundNames.erase(voice);  // the name of the voice's previous sound
    const bool isNewSound = startSeconds == 0;
    if (target_ == Target::Memory && isNewSound) impl_->inaudibleSoundNames[voice] = sound.name;
}

// Sets volume, pitch, direction and filter of a voice. Also records for tests when its sound becomes audible.
void AudioOutput::UpdateVoice(unsigned voice, const VoiceSettings& settings) {
    if (!impl_ || !voice) return;
    RecordSoundOnceAudible(voice, settings.volume);
    alSourcef(voice, AL_GAIN, std::clamp(settings.volume, 0.0f, 1.0f));
    alSourcef(voice, AL_PITCH, settings.pitch);
    // Positions are relative to the listener, and the volume already depends on the distance. So the sound is
    // placed near the listener, in its direction. OpenAL is right-handed, so the z axis is negated.
    const glm::vec3& direction = settings.direction;
    alSource3f(voice, AL_POSITION, direction.x, direction.y, -direction.z);
    impl_->ApplyLowPassFilter(voice, settings.highFrequencyGain);
}

// Adds the voice's sound to the list of sounds that were heard, as soon as the sound is loud enough. In that
// list, tests find what a player would have heard.
void AudioOutput::RecordSoundOnceAudible(unsigned voice, float volume) {
    constexpr float kMinAudibleVolume = 0.01f;
    const auto inaudibleSound = impl_->inaudibleSoundNames.find(voice);
    if (inaudibleSound == impl_->inaudibleSoundNames.end() || !(volume > kMinAudibleVolume)) return;
    heardSounds.push_back(inaudibleSound->second);
    impl_->inaudibleSoundNames.erase(inaudibleSound);
}

// Updates a voice. If it plays only the beginning of a long sound, and the rest has been decoded by now, a
// new voice continues the sound. Returns the voice that plays the sound from now on.
unsigned AudioOutput::UpdateOrReplaceVoice(unsigned voice, const VoiceSettings& settings) {
    if (!impl_) return voice;
    const auto partlyDecoded = impl_->partlyDecodedSounds.find(voice);
    const bool isOnlyBeginning = partlyDecoded != impl_->partlyDecodedSounds.end();
    const bool canPlayFullSound = isOnlyBeginning && partlyDecoded->second.fullSound->TryDecode();
    if (canPlayFullSound) return SwitchToFullSound(voice, settings);
    UpdateVoice(voice, settings);
    return voice;
}

// Replaces a voice that plays only the beginning of a long sound. A new voice continues the full sound where
// the old one is now. OpenAL fades the new voice in and the old one out, so that the change can't be heard.
// Returns the new voice, or the old one if there is no free voice.
unsigned AudioOutput::SwitchToFullSound(unsigned oldVoice, const VoiceSettings& settings) {
    const Impl::PartlyDecodedSound& sound = impl_->partlyDecodedSounds.at(oldVoice);
    // Creating the buffer takes a while, in which the old voice goes on. So its position is read afterwards.
    impl_->GetOrCreateBuffer(sound.fullSound);
    const float startSeconds = Impl::PlayedSeconds(oldVoice, *sound.beginning);
    const unsigned newVoice = StartVoice(sound.fullSound, sound.loop, startSeconds, settings);
    if (!newVoice) return oldVoice;
    impl_->MoveSoundNameForTests(oldVoice, newVoice);
    StopVoice(oldVoice);  // also removes `sound`
    return newVoice;
}

bool AudioOutput::IsPlaying(unsigned voice) const {
    return impl_ && voice && (Impl::IsPlaying(voice) || impl_->partlyDecodedSounds.contains(voice));
}

void AudioOutput::ScaleVolume(unsigned voice, float factor) {
    if (!impl_ || !voice) return;
    ALfloat volume = 0;
    alGetSourcef(voice, AL_GAIN, &volume);
    alSourcef(voice, AL_GAIN, volume * factor);
}

// Fades the voice out. ReuseStoppedVoice() makes it available for other sounds once it is silent.
void AudioOutput::StopVoice(unsigned voice) {
    if (!impl_ || !voice) return;
    ForgetSound(voice);
    // OpenAL changes the volume gradually. Stopping the voice at once would be heard as a click.
    constexpr auto kFadeTime = std::chrono::milliseconds(50);
    alSourcef(voice, AL_GAIN, 0);
    impl_->stoppedVoices.push_back({voice, Clock::now() + kFadeTime});
}

// Removes what is only needed while the voice plays its sound: the sound's name for tests, and the decoded
// samples of a long sound, which were kept for UpdateOrReplaceVoice().
void AudioOutput::ForgetSound(unsigned voice) {
    impl_->inaudibleSoundNames.erase(voice);
    const auto partlyDecoded = impl_->partlyDecodedSounds.find(voice);
    if (partlyDecoded == impl_->partlyDecodedSounds.end()) return;
    partlyDecoded->second.fullSound->ReleaseSamples();
    impl_->partlyDecodedSounds.erase(partlyDecoded);
}

void AudioOutput::SetPaused(bool isPaused) {
    if (impl_ && impl_->speakers) impl_->speakers->SetPaused(isPaused);
}

}  // namespace engine
