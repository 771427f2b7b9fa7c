#include "client/world/sound/qiv_audio_mixer.h"

#include <algorithm>

#include "client/core/define.h"
#include "client/player/game_player.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/random.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(SnapShotColum, void, Channel, Target, Value)
FIELDS(SnapShot, void, SnapshotName, Colums)
FIELDS(QivAudioMixer, void, SnapShotsList)
FIELDS(ManagedAudio, void, TargetChannel, MySocrse)
FIELDS(AudioTrigger, void, ChangeState, blendtime, UseHarfTransition)
FIELDS(SoundEffectTrigger, TriggerVolume, Audio, UseCoolDown, CoolDown, relativeEffect, UseRandomSound,
       SoundList)
REGISTER_COMPONENT(QivAudioMixer)
REGISTER_COMPONENT(ManagedAudio)
REGISTER_COMPONENT(AudioTrigger)
REGISTER_COMPONENT(SoundEffectTrigger)

// ---- channels ----

void QivAudioMixer::Init() {
    for (auto& channel : _channels) channel.clear();
    if (!SnapShotsList.empty()) _currentSettings = SnapShotsList.front();
}

std::vector<QivAudioMixer::Source>& QivAudioMixer::getChannel(MixerChannel chan) {
    const auto index = static_cast<std::size_t>(chan);
    const bool isValid = index < _channels.size();
    return _channels[isValid ? index : 0];
}

bool QivAudioMixer::HasSources() const {
    for (const auto& channel : _channels)
        for (const Source& source : channel)
            if (source) return true;
    return false;
}

void QivAudioMixer::SetAudioChannel(MixerChannel chan, const Source& source) {
    const bool isNewMap = !HasSources();
    if (isNewMap) Init();  // players start outside buildings, even if the last match has ended inside one
    getChannel(chan).push_back(source);
}

void QivAudioMixer::DoSmoothTransition(const std::string& snapName, float perTime) {
    const auto snapshot = std::ranges::find(SnapShotsList, snapName, &SnapShot::SnapshotName);
    if (snapshot == SnapShotsList.end()) return;
    _blend.Stop();
    _blend = RunCoroutine(BlendTo(*snapshot, perTime));
}

static constexpr float kStepsPerSecond = 10;
static constexpr double kSecondsPerStep = 1 / double{kStepsPerSecond};

// Changes to another snapshot step by step, one setting after the other. A snapshot is a set of volumes and
// pitches for the mixer's channels, for example for the inside of a building.
Coroutine QivAudioMixer::BlendTo(SnapShot target, float secondsPerSetting) {
    const int steps = static_cast<int>(secondsPerSetting * kStepsPerSecond);
    if (steps <= 0) co_return;
    const auto& currentSettings = _currentSettings.Colums;
    const auto& targetSettings = target.Colums;
    // The number of settings is checked each time, because Init() can replace them during the transition.
    for (std::size_t i = 0; i < std::min(currentSettings.size(), targetSettings.size()); ++i)
        co_await BlendSetting(i, targetSettings[i], steps);
}

// Changes one setting to `target`, in equal steps.
Coroutine QivAudioMixer::BlendSetting(std::size_t index, SnapShotColum target, int steps) {
    const float difference = target.Value - _currentSettings.Colums[index].Value;
    const float changePerStep = difference / static_cast<float>(steps);
    for (int step = 0; step < steps; ++step) {
        AddToSetting(index, target, changePerStep);
        co_await Seconds(kSecondsPerStep);
    }
}

// Adds `change` to the volume or pitch of all sources in a channel. `setting` says which channel, and whether
// its volume or its pitch changes. Adding keeps louder sources louder than others, even if the player turns
// around in a doorway and interrupts the transition.
void QivAudioMixer::AddToSetting(std::size_t index, const SnapShotColum& setting, float change) {
    _currentSettings.Colums[index].Value += change;
    const MixerValue property = setting.Target;
    auto& sources = getChannel(setting.Channel);
    std::erase_if(sources, [](const Source& source) { return !source; });  // destroyed with their map
    for (const Source& source : sources) {
        if (property == MixerValue::Volume) source->volume += change;
        if (property == MixerValue::Pitch) source->pitch += change;
    }
}

// ---- components of maps ----

// Applies the volume in the options to the sound, and adds the sound to its mixer channel.
void ManagedAudio::OnCreated() {
    const auto& source = MySocrse;
    const auto mixer = Define::AudioMixer();
    if (source) source->channel = SoundMgr::AMBIENCE_CHANNEL;
    Define::SoundMgr().UpdateSoundObj();  // sets the channel's volume to that in the options
    if (mixer && source && TargetChannel != MixerChannel::Max) mixer->SetAudioChannel(TargetChannel, source);
}

// The local player has come to the entrance of a building. Blends to the sounds inside the building or to
// those outside, whichever this trigger is for.
void AudioTrigger::OnTriggerEnter(Collider& other) {
    constexpr SoundState kInside = SoundState::FocusCh2, kOutside = SoundState::FocusCh1;
    const bool isSwitchedOff = UseHarfTransition;  // in spite of the name
    const auto localPlayer = other.Owner().Get<GamePlayer>();
    if (!localPlayer || isSwitchedOff) return;
    const auto mixer = Define::AudioMixer();
    if (!mixer) return;
    if (ChangeState == kInside) mixer->DoSmoothTransition("FocusSoundIn", blendtime);
    if (ChangeState == kOutside) mixer->DoSmoothTransition("FocusSoundOut", blendtime);
}

bool SoundEffectTrigger::IsBlocked() const {
    const auto isCoolingDown = [](const auto& trigger) { return trigger && trigger->IsCoolDown; };
    return IsCoolDown || std::ranges::any_of(relativeEffect, isCoolingDown);
}

// Plays the sound when the local player enters the zone, unless a cooldown blocks the trigger.
void SoundEffectTrigger::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    const auto localPlayer = other.Owner().Get<GamePlayer>();
    if (!localPlayer || !Audio || IsBlocked()) return;
    IsCoolDown = true;  // for the rest of the match, unless WaitForCooldown() ends it
    if (UseCoolDown) RunCoroutine(WaitForCooldown());
    PlaySound();
}

// Plays the trigger's own sound, or a random sound of its list.
void SoundEffectTrigger::PlaySound() {
    const auto& speaker = Audio;  // plays the sounds of the list, too
    auto sound = Audio;
    if (UseRandomSound && !SoundList.empty()) {
        const int index = Random::Instance().NextInt(0, static_cast<int>(SoundList.size()));
        sound = SoundList[static_cast<std::size_t>(index)];
    }
    if (sound) speaker->PlayOnce(sound->clip);
}

Coroutine SoundEffectTrigger::WaitForCooldown() {
    for (float remaining = CoolDown; remaining >= 0; --remaining) co_await Seconds(1);
    IsCoolDown = false;
}
