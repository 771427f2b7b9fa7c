// Blends the ambient sounds of a map when the player enters or leaves a building: the wind becomes quieter
// inside.
//
// The sounds are assigned to channels. A snapshot holds the settings of all channels.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "client/world/map/trigger_volume.h"
#include "client/world/sound/audio_mixer_manager.h"
#include "engine/audio/audio_source.h"

enum class MixerChannel : int { Ch1, Ch2, Ch3, Ch4, Max };
enum class MixerValue : int { None, Pitch, Volume };

// A setting of one channel.
struct SnapShotColum {
    MixerChannel Channel = MixerChannel::Ch1;
    MixerValue Target = MixerValue::None;
    float Value = 1;
    HAS_FIELDS(SnapShotColum)
};

struct SnapShot {
    std::string SnapshotName;
    std::vector<SnapShotColum> Colums;  // all snapshots list the same channels and targets
    HAS_FIELDS(SnapShot)
};

class QivAudioMixer : public engine::Component {
public:
    using Source = engine::Ref<engine::AudioSource>;

    std::vector<SnapShot> SnapShotsList;  // the first one is active at the start
    HAS_FIELDS(QivAudioMixer)

    void Init();  // removes all sources from the channels, and starts with the settings of the first snapshot
    void SetAudioChannel(MixerChannel chan, const Source& source);
    std::vector<Source>& getChannel(MixerChannel chan);
    // Changes to the settings of another snapshot, one setting after the other. Each setting takes `perTime`
    // seconds.
    void DoSmoothTransition(const std::string& snapName, float perTime);

private:
    void OnCreated() override { Init(); }
    bool HasSources() const;
    void AddToSetting(std::size_t index, const SnapShotColum& setting, float change);
    engine::Coroutine BlendTo(SnapShot target, float secondsPerSetting);
    engine::Coroutine BlendSetting(std::size_t index, SnapShotColum target, int steps);

    std::array<std::vector<Source>, 4> _channels;
    SnapShot _currentSettings;  // between two snapshots during a transition
    engine::CoroutineHandle _blend;
};

// Assigns a sound of the map to a channel of the mixer.
class ManagedAudio : public engine::Component {
public:
    MixerChannel TargetChannel = MixerChannel::Max;
    engine::Ref<engine::AudioSource> MySocrse;
    HAS_FIELDS(ManagedAudio)

private:
    void OnCreated() override;
};

// A zone at the entrance of a building. The mixer changes its snapshot when the local player enters the zone.
class AudioTrigger : public engine::Component {
public:
    SoundState ChangeState = SoundState::Master;
    float blendtime = 0.5f;
    bool UseHarfTransition = false;  // if true, the trigger does nothing
    HAS_FIELDS(AudioTrigger)

private:
    void OnTriggerEnter(engine::Collider& other) override;
};

// Plays a sound when the local player enters its zone.
class SoundEffectTrigger : public TriggerVolume {
public:
    engine::Ref<engine::AudioSource> Audio;
    bool UseCoolDown = false;  // if false, the sound plays only once in a match
    float CoolDown = 0;        // seconds
    // While one of these triggers cools down, this trigger plays nothing.
    std::vector<engine::Ref<SoundEffectTrigger>> relativeEffect;
    bool UseRandomSound = false;
    std::vector<engine::Ref<engine::AudioSource>> SoundList;  // with UseRandomSound, one of these plays
    HAS_FIELDS(SoundEffectTrigger)

private:
    void OnTriggerEnter(engine::Collider& other) override;
    bool IsBlocked() const;
    void PlaySound();
    engine::Coroutine WaitForCooldown();

    bool IsCoolDown = false;
};
