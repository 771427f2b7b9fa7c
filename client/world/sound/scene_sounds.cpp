#include "client/world/sound/scene_sounds.h"

#include "client/core/define.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/audio/audio_channel.h"
#include "engine/core/process_state.h"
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

// ---- the lobby's music ----

namespace {
struct Music : Object {
    float fade = 1, risen = 1;
};

// Beside the source's own volume, which its scene may set in each frame.
void Rise(float part) {
    ProcessState::Of<Music>().risen = part;
    BGMPlayer::SetFade(BGMPlayer::Fade());
}

}  // namespace

constexpr float kMusicChanges = 2.5f;  // seconds

void BGMPlayer::OnCreated() {
    SetFade(1);
    RunCoroutine(FadeIn());
    if (!bgmSource) return;
    bgmSource->channel = kChannel;
    bgmSource->fadeOutSeconds = kMusicChanges;
    bgmSource->SetEnabled(true);
    PlayBgm();
}

void BGMPlayer::OnDestroyed() { SetFade(1); }

// Music comes up as what was heard before goes: a scene that is there for a second cuts nothing in pieces.
// Long music takes a moment before it can be heard.
Coroutine BGMPlayer::FadeIn() {
    Rise(0);
    const auto clip = bgmSource ? bgmSource->clip : nullptr;
    while (clip && !clip->TryUnpack() && !clip->Beginning()) co_await NextFrame();
    const auto before = World::current->Find<StayingSound>();
    const auto old = before ? before->Owner().Get<AudioSource>() : nullptr;
    const float was = old ? old->volume : 0;
    for (float part = 0; part < 1; part += static_cast<float>(World::current->clock.delta) / kMusicChanges) {
        Rise(part);
        if (old) old->volume = was * (1 - part);
        co_await NextFrame();
    }
    Rise(1);
    if (before) Destroy(&before->Owner());
}

void BGMPlayer::PlayBgm() {
    if (bgmSource && !bgmSource->IsPlaying()) bgmSource->Play();
}

void BGMPlayer::StopBgm() {
    if (bgmSource) bgmSource->Stop();
}

float BGMPlayer::Fade() { return ProcessState::Of<Music>().fade; }
void BGMPlayer::SetFade(float part) {
    auto& music = ProcessState::Of<Music>();
    music.fade = part;
    AudioChannel::Of(kChannel).volume = part * music.risen * SoundMgr::MusicVolume();
}

void StayingSound::OnStart() {
    const auto before = World::current->PersistentRoot().Child(Owner().name);
    if (!before) return KeepAcrossScenes(&Owner());
    const auto known = before->Get<AudioSource>(), own = Owner().Get<AudioSource>();
    if (known && own) known->volume = own->volume;  // music may have begun to take its place
    Destroy(&Owner());
}

// ---- sounds of a map ----

namespace {

Ref<AudioSource> AnyOf(const std::vector<Ref<AudioSource>>& sources) {
    return sources.empty() ? nullptr
                           : sources[Random::Instance().NextInt(0, static_cast<int>(sources.size()))];
}

}  // namespace

void SoundRandomPlayer::OnStart() {
    if (MySource) RunCoroutine(PlayOn());
}

Coroutine SoundRandomPlayer::PlayOn() {
    co_await Seconds(Random::Instance().NextFloat(0, RandomEndTime));  // not all at once when a match begins
    for (;;) {
        if (const auto one = AnyOf(RandomAudios); one && one->clip) {
            MySource->clip = one->clip;
            MySource->Play();
            co_await Seconds(MySource->clip->Seconds());
        }
        co_await Seconds(Random::Instance().NextFloat(RandomStartTime, RandomEndTime));
    }
}

void QivLoopSound::OnStart() { RunCoroutine(PlayOn()); }

Coroutine QivLoopSound::PlayOn() {
    for (;;) {
        co_await Seconds(loopTime);
        if (const auto one = AnyOf(audioList)) one->PlayOnce(one->clip);
    }
}

// ---- buttons ----

void ButtonSound::OnPress(bool down) {
    if (down) Define::SoundMgr().PlaySound(sound, nullptr, false);
}
