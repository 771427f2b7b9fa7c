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
    if (!SnapShotsList.empty()) reached_ = SnapShotsList.front();
}

std::vector<QivAudioMixer::Source>& QivAudioMixer::getChannel(MixerChannel chan) {
    const auto index = static_cast<std::size_t>(chan);
    return _channels[index < _channels.size() ? index : 0];
}

void QivAudioMixer::SetAudioChannel(MixerChannel chan, const Source& source) {
    const auto isGone = [](const Source& one) { return !one; };
    if (std::ranges::all_of(_channels, [&](auto& all) { return std::ranges::all_of(all, isGone); }))
        Init();  // another map begins outside, too
    getChannel(chan).push_back(source);
}

void QivAudioMixer::DoSmoothTransition(const std::string& snapName, float perTime) {
    const auto wanted = std::ranges::find(SnapShotsList, snapName, &SnapShot::SnapshotName);
    if (wanted == SnapShotsList.end()) return;
    _blend.Stop();
    _blend = RunCoroutine(Blend(*wanted, perTime));
}

// One column after the other. Each sound keeps its own loudness beside the others, however often somebody
// turns round in a door.
Coroutine QivAudioMixer::Blend(SnapShot to, float perTime) {
    constexpr double kStep = 0.1;
    const int steps = static_cast<int>(perTime * 10);
    for (std::size_t i = 0; i < std::min(reached_.Colums.size(), to.Colums.size()); ++i) {
        const SnapShotColum& column = to.Colums[i];
        const float change =
            (column.Value - reached_.Colums[i].Value) / static_cast<float>(std::max(steps, 1));
        for (int step = 0; step < steps; ++step) {
            reached_.Colums[i].Value += change;
            auto& sources = getChannel(column.Channel);
            std::erase_if(sources, [](const Source& source) { return !source; });  // of maps that are gone
            for (const Source& source : sources) {
                if (column.Target == MixerValue::Volume) source->volume += change;
                if (column.Target == MixerValue::Pitch) source->pitch += change;
            }
            co_await Seconds(kStep);
        }
    }
}

// ---- in maps ----

void ManagedAudio::OnCreated() {
    const auto mixer = Define::AudioMixer();
    if (MySocrse) MySocrse->channel = SoundMgr::AMBIENCE_CHANNEL;
    Define::SoundMgr().UpdateSoundObj();  // as loud as the options say
    if (mixer && MySocrse && TargetChannel != MixerChannel::Max)
        mixer->SetAudioChannel(TargetChannel, MySocrse);
}

void AudioTrigger::OnTriggerEnter(Collider& other) {
    const auto mixer = other.Owner().Get<GamePlayer>() && !UseHarfTransition ? Define::AudioMixer() : nullptr;
    if (!mixer) return;
    if (ChangeState == SoundState::FocusCh2) mixer->DoSmoothTransition("FocusSoundIn", blendtime);
    if (ChangeState == SoundState::FocusCh1) mixer->DoSmoothTransition("FocusSoundOut", blendtime);
}

void SoundEffectTrigger::OnTriggerEnter(Collider& other) {
    TriggerVolume::OnTriggerEnter(other);
    const auto rests = [](const auto& effect) { return effect && effect->IsCoolDown; };
    if (!other.Owner().Get<GamePlayer>() || !Audio || IsCoolDown ||
        std::ranges::any_of(relativeEffect, rests))
        return;
    IsCoolDown = true;
    if (UseCoolDown) RunCoroutine(WaitForCooldown());
    auto source = Audio;
    if (UseRandomSound && !SoundList.empty())
        source = SoundList[static_cast<std::size_t>(
            Random::Instance().NextInt(0, static_cast<int>(SoundList.size())))];
    if (source) Audio->PlayOnce(source->clip);
}

Coroutine SoundEffectTrigger::WaitForCooldown() {
    for (float count = CoolDown; count >= 0; --count) co_await Seconds(1);
    IsCoolDown = false;
}
