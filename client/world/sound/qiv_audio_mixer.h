// Channels of a map's sounds, and the blends between their settings: the wind fades when one goes inside.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "client/world/map/trigger_volume.h"
#include "client/world/sound/audio_mixer_manager.h"
#include "engine/audio/audio_source.h"

enum class MixerChannel : int { Ch1, Ch2, Ch3, Ch4, Max };
enum class MixerValue : int { None, Pitch, Volume };

struct SnapShotColum {
    MixerChannel Channel = MixerChannel::Ch1;
    MixerValue Target = MixerValue::None;
    float Value = 1;
    HAS_FIELDS(SnapShotColum)
};

struct SnapShot {
    std::string SnapshotName;
    std::vector<SnapShotColum> Colums;  // all snapshots list the same ones
    HAS_FIELDS(SnapShot)
};

class QivAudioMixer : public engine::Component {
public:
    using Source = engine::Ref<engine::AudioSource>;

    std::vector<SnapShot> SnapShotsList;  // it begins with the first
    HAS_FIELDS(QivAudioMixer)

    void Init();  // forgets all sources
    void SetAudioChannel(MixerChannel chan, const Source& source);
    std::vector<Source>& getChannel(MixerChannel chan);
    void DoSmoothTransition(const std::string& snapName, float perTime);  // in seconds, for each column

private:
    void OnCreated() override { Init(); }
    engine::Coroutine Blend(SnapShot to, float perTime);

    std::array<std::vector<Source>, 4> _channels;
    SnapShot reached_;  // somewhere between two, while it blends
    engine::CoroutineHandle _blend;
};

// Puts the sound beside it into a channel.
class ManagedAudio : public engine::Component {
public:
    MixerChannel TargetChannel = MixerChannel::Max;
    engine::Ref<engine::AudioSource> MySocrse;
    HAS_FIELDS(ManagedAudio)

private:
    void OnCreated() override;
};

// Where the local player comes into or out of a building.
class AudioTrigger : public engine::Component {
public:
    SoundState ChangeState = SoundState::Master;
    float blendtime = 0.5f;
    bool UseHarfTransition = false;  // nothing changes here
    HAS_FIELDS(AudioTrigger)

private:
    void OnTriggerEnter(engine::Collider& other) override;
};

// Heard when the local player comes by.
class SoundEffectTrigger : public TriggerVolume {
public:
    engine::Ref<engine::AudioSource> Audio;
    bool UseCoolDown = false;  // else it is heard once
    float CoolDown = 0;
    std::vector<engine::Ref<SoundEffectTrigger>> relativeEffect;  // while they rest, so does this
    bool UseRandomSound = false;
    std::vector<engine::Ref<engine::AudioSource>> SoundList;
    HAS_FIELDS(SoundEffectTrigger)

private:
    void OnTriggerEnter(engine::Collider& other) override;
    engine::Coroutine WaitForCooldown();

    bool IsCoolDown = false;
};
