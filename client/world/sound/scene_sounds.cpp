#include "client/world/sound/scene_sounds.h"

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_channel.h"
#include "engine/core/global_objects.h"
#include "engine/core/random.h"
#include "engine/scene/class_info.h"
#include "engine/scene/world.h"

using namespace engine;

FIELDS(BGMPlayer, void, bgmSource)
FIELDS(StayingSound, void)
FIELDS(SoundRandomPlayer, void, RandomAudios, MySource, RandomStartTime, RandomEndTime)
FIELDS(QivLoopSound, void, loopTime, audioList)
FIELDS(ButtonSound, void, sound)
REGISTER_COMPONENT(BGMPlayer)
REGISTER_COMPONENT(StayingSound)
REGISTER_COMPONENT(SoundRandomPlayer)
REGISTER_COMPONENT(QivLoopSound)
REGISTER_COMPONENT(ButtonSound)

// ---- music of the lobby ----

namespace {

constexpr float kMusicFadeSeconds = 2.5f;

struct MusicFade : Object {
    float fade = 1;    // what BGMPlayer::SetFadeVolume has set
    float fadeIn = 1;  // below 1 only in the first seconds of new music
};

// Sets how far new music has faded in, from 0 to 1. That changes the volume of the music's channel and not of
// its source, because the scene can change the volume of the source in each frame.
void SetFadeInVolume(float progress) {
    GlobalObjects::Get<MusicFade>().fadeIn = progress;
    // Applies the fade-in together with the volume that SetFadeVolume() has set.
    BGMPlayer::SetFadeVolume(BGMPlayer::FadeVolume());
}

// Decodes the music, and waits until it can be played. For long music, the decoded beginning is enough.
Coroutine WaitUntilPlayable(std::shared_ptr<Sound> music) {
    while (!music->TryDecode() && !music->Beginning()) co_await NextFrame();
}

// The ambient sound that plays on from the previous scenes, if there is one.
class AmbientSound {
public:
    static AmbientSound OfPreviousScenes() { return AmbientSound(World::current->Find<StayingSound>()); }

    void SetVolume(float fraction) {
        if (_source) _source->volume = _fullVolume * fraction;
    }
    void Remove() {
        if (_sound) Destroy(&_sound->Owner());
    }

private:
    explicit AmbientSound(const Ref<StayingSound>& sound)
        : _sound(sound),
          _source(sound ? sound->Owner().Get<AudioSource>() : nullptr),
          _fullVolume(_source ? _source->volume : 0) {}

    Ref<StayingSound> _sound;
    Ref<AudioSource> _source;
    float _fullVolume;
};

}  // namespace

// Starts the music, which fades in.
void BGMPlayer::OnCreated() {
    SetFadeVolume(1);
    RunCoroutine(CrossFadeFromAmbientSound());
    if (!bgmSource) return;
    bgmSource->channel = kChannel;
    bgmSource->fadeOutSeconds = kMusicFadeSeconds;
    bgmSource->SetEnabled(true);
    PlayBgm();
}

// Restores the volume of the music's channel, because the next scene uses the same channel. The player may
// have left this scene while its music was quieter.
void BGMPlayer::OnDestroyed() { SetFadeVolume(1); }

// Cross-fades from the ambient sound of the previous scenes to the music.
Coroutine BGMPlayer::CrossFadeFromAmbientSound() {
    SetFadeInVolume(0);
    if (bgmSource && bgmSource->clip) co_await WaitUntilPlayable(bgmSource->clip);
    AmbientSound ambientSound = AmbientSound::OfPreviousScenes();
    float progress = 0;
    while (progress < 1) {
        SetFadeInVolume(progress);
        ambientSound.SetVolume(1 - progress);
        co_await NextFrame();
        progress += static_cast<float>(World::current->clock.deltaTime) / kMusicFadeSeconds;
    }
    SetFadeInVolume(1);
    ambientSound.Remove();
}

void BGMPlayer::PlayBgm() {
    if (bgmSource && !bgmSource->IsPlaying()) bgmSource->Play();
}

void BGMPlayer::StopBgm() {
    if (bgmSource) bgmSource->Stop();
}

float BGMPlayer::FadeVolume() { return GlobalObjects::Get<MusicFade>().fade; }
void BGMPlayer::SetFadeVolume(float volume) {
    auto& music = GlobalObjects::Get<MusicFade>();
    music.fade = volume;
    AudioChannel::Get(kChannel).volume = volume * music.fadeIn * SoundMgr::MusicVolume();
}

// Each scene contains its own copy of this sound. If the copy of an earlier scene is still playing, it plays
// on and the new copy is removed. The playing copy gets its full volume back, because the music of a scene in
// between may have lowered it.
void StayingSound::OnStart() {
    const auto existing = World::current->PersistentRoot().Child(Owner().name);
    if (!existing) return KeepAcrossScenes(&Owner());
    const auto existingSource = existing->Get<AudioSource>(), newSource = Owner().Get<AudioSource>();
    if (existingSource && newSource) existingSource->volume = newSource->volume;
    Destroy(&Owner());
}

// ---- ambient sounds of maps ----

namespace {

// Chooses a random sound. Returns null if the list is empty.
Ref<AudioSource> RandomSound(const std::vector<Ref<AudioSource>>& sounds) {
    if (sounds.empty()) return nullptr;
    const int index = Random::Instance().NextInt(0, static_cast<int>(sounds.size()));
    return sounds[static_cast<std::size_t>(index)];
}

}  // namespace

void SoundRandomPlayer::OnStart() {
    if (MySource) RunCoroutine(PlayForever());
}

// Returns false if there is nothing to play.
bool SoundRandomPlayer::StartRandomSound() {
    const auto sound = RandomSound(RandomAudios);
    if (!sound || !sound->clip) return false;
    MySource->clip = sound->clip;
    MySource->Play();
    return true;
}

// Plays one random sound after the other, with a random pause after each.
Coroutine SoundRandomPlayer::PlayForever() {
    const float &shortestPause = RandomStartTime, &longestPause = RandomEndTime;  // seconds
    // The first pause is random, too, so that the sounds of a map don't all start together with the match.
    co_await Seconds(Random::Instance().NextFloat(0, longestPause));
    for (;;) {
        const bool isPlaying = StartRandomSound();
        if (isPlaying) co_await Seconds(MySource->clip->Seconds());
        co_await Seconds(Random::Instance().NextFloat(shortestPause, longestPause));
    }
}

void QivLoopSound::OnStart() { RunCoroutine(PlayForever()); }

// Plays a random sound after each interval.
Coroutine QivLoopSound::PlayForever() {
    for (;;) {
        co_await Seconds(loopTime);
        const auto sound = RandomSound(audioList);
        if (sound) sound->PlayOnce(sound->clip);
    }
}

// ---- buttons ----

void ButtonSound::OnPress(bool down) {
    if (down) Define::SoundMgr().PlaySound(sound, nullptr, false);
}
