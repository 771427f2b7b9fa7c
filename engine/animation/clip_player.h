// Plays single clips by name, without states: gates, boxes and other things of a map.
#pragma once

#include "engine/animation/animation_component.h"
#include "engine/animation/skeleton.h"

namespace engine {

class ClipPlayer : public AnimationComponent {
public:
    ClipList clips;
    std::string clip;  // what Play plays without a name; empty: the first
    bool playOnStart = false;
    float speed = 1;
    HAS_FIELDS(ClipPlayer)

    ClipPlayer();
    bool Play(const std::string& name = "");  // from its start; answers false if there is no such clip
    void Stop();

    void OnStart() override;
    void Step(double seconds) override;

private:
    std::shared_ptr<AnimationClip> playing_;
    double at_ = 0;
    bool fresh_ = false;
    Skeleton skeleton_;
};

}  // namespace engine
