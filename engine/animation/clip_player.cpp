#include "engine/animation/clip_player.h"

#include <algorithm>

#include "engine/scene/world.h"

namespace engine {

FIELDS(ClipPlayer, void, clips, clip, playOnStart, speed)
METHODS(ClipPlayer, Play, Stop)
REGISTER_COMPONENT(ClipPlayer)

ClipPlayer::ClipPlayer() : AnimationComponent(Phase::PlayClips) {}

void ClipPlayer::OnStart() {
    if (playOnStart) Play();
}

bool ClipPlayer::Play(const std::string& name) {
    const std::string& wanted = name.empty() ? clip : name;
    const auto found = std::find_if(clips.begin(), clips.end(),
                                    [&](auto& other) { return wanted.empty() || other->name == wanted; });
    if (found == clips.end()) return false;
    playing_ = *found;
    at_ = 0;
    fresh_ = true;
    skeleton_.Bind(Owner(), {playing_});
    return true;
}

void ClipPlayer::Stop() { playing_ = nullptr; }

void ClipPlayer::Step(double seconds) {
    if (!playing_) return;
    const auto clip = playing_;
    const double from = at_;
    at_ += std::max(seconds * speed, 0.0);
    const auto due = clip->EventsBetween(from, at_, std::exchange(fresh_, false));
    const double at = clip->TimeInClip(at_);
    const auto& bones = skeleton_.TrackBones(0);
    for (std::size_t track = 0; track < bones.size(); ++track)
        if (bones[track] != Skeleton::kNone)
            skeleton_.SetBonePose(bones[track], clip->keys[track].Sample(at, *clip));
    if (!clip->loop && at_ >= clip->seconds) playing_ = nullptr;

    const Ref<ClipPlayer> self = this;
    for (const auto* event : due)
        if (self) CallMethod(Owner(), event->method, event->arguments);
}

}  // namespace engine
