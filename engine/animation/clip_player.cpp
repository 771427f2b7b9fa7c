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

// Starts the clip with this name from its beginning. If the name is empty, starts the default clip, or the
// first clip if there is no default. Returns false if there is no such clip.
bool ClipPlayer::Play(const std::string& name) {
    const std::string& clipName = name.empty() ? clip : name;
    const auto found = std::find_if(clips.begin(), clips.end(), [&](const auto& candidate) {
        return clipName.empty() || candidate->name == clipName;
    });
    if (found == clips.end()) return false;
    currentClip_ = *found;
    time_ = 0;
    mustFireEventsAtClipStart_ = true;
    skeleton_.Bind(Owner(), {currentClip_});
    return true;
}

// Stops the current clip. The bones stay in their present pose, because Update() only moves them while there
// is a current clip.
void ClipPlayer::Stop() { currentClip_ = nullptr; }

// Advances the clip, poses the bones for the new time, and then calls the events that have become due.
void ClipPlayer::Update(double deltaTime) {
    if (!currentClip_) return;
    // Keeps the clip's events alive, even if one of them starts another clip.
    const std::shared_ptr<AnimationClip> clip = currentClip_;
    const double previousTime = time_;
    time_ += std::max(deltaTime * speed, 0.0);  // clips never run backwards
    const auto dueEvents = TakeDueEvents(previousTime);
    PoseBones(*clip);
    const bool hasEnded = !clip->loop && time_ >= clip->Duration();
    if (hasEnded) currentClip_ = nullptr;
    FireEvents(dueEvents);  // last, because an event may start the next clip
}

// Returns the events that the clip has reached in this update. An event exactly at `previousTime` was called
// by the previous update, unless the clip has just started.
std::vector<const AnimationClip::Event*> ClipPlayer::TakeDueEvents(double previousTime) {
    if (!mustFireEventsAtClipStart_) return currentClip_->EventsAfter(previousTime, time_);
    mustFireEventsAtClipStart_ = false;
    return currentClip_->EventsFrom(previousTime, time_);
}

void ClipPlayer::FireEvents(const std::vector<const AnimationClip::Event*>& events) {
    const Ref<ClipPlayer> self = this;  // becomes null if an event destroys the player
    for (const auto* event : events)
        if (self) CallMethod(Owner(), event->method, event->arguments);
}

// Moves each bone to its pose at the current time of the clip.
void ClipPlayer::PoseBones(const AnimationClip& clip) const {
    constexpr std::size_t kOnlyClip = 0;  // the skeleton is bound to this clip alone
    const double timeInClip = clip.LoopOrClampTime(time_);
    const std::vector<AnimationClip::BoneTrack>& tracks = clip.Tracks();
    const std::vector<std::size_t>& boneIndicesByTrack = skeleton_.BoneIndices(kOnlyClip);
    for (std::size_t i = 0; i < boneIndicesByTrack.size(); ++i)
        if (boneIndicesByTrack[i] != Skeleton::kNoBone)
            skeleton_.SetBonePose(boneIndicesByTrack[i], tracks[i].Sample(timeInClip, clip));
}

}  // namespace engine
