// Plays single clips by name, for doors, boxes and other objects that don't need an animator with states.
#pragma once

#include "engine/animation/animation_component.h"
#include "engine/animation/skeleton.h"

namespace engine {

class ClipPlayer : public AnimationComponent {
public:
    ClipList clips;
    std::string clip;  // the default clip's name; if it is empty, the first clip is the default
    bool playOnStart = false;
    float speed = 1;
    HAS_FIELDS(ClipPlayer)

    ClipPlayer();
    // Starts a clip, or the default clip if the name is empty. Returns false if there is no such clip.
    bool Play(const std::string& name = "");
    void Stop();

    void OnStart() override;
    void Update(double deltaTime) override;

private:
    std::vector<const AnimationClip::Event*> TakeDueEvents(double previousTime);
    void PoseBones(const AnimationClip& clip) const;
    void FireEvents(const std::vector<const AnimationClip::Event*>& events);

    std::shared_ptr<AnimationClip> currentClip_;  // null if no clip is playing
    double time_ = 0;  // seconds since the clip has started; a loop goes on beyond its duration
    bool mustFireEventsAtClipStart_ = false;  // until the first update of the current clip
    Skeleton skeleton_;
};

}  // namespace engine
