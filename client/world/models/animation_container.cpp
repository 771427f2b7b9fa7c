#include "client/world/models/animation_container.h"

#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AnimationContainer, void, Clips, Moves)
REGISTER_COMPONENT(AnimationContainer)

// Creates a controller with the states of `base`. Clips of this container replace the clips of the same name.
// If both lists of the container have a clip for a name, the clip in `Clips` is used.
std::shared_ptr<OverrideController> AnimationContainer::CreateOverrideController(
    const std::shared_ptr<AnimationController>& base) const {
    const ClipList sharedClips = Moves ? Moves->clips : ClipList();
    auto controller = std::make_shared<OverrideController>(base);
    auto overrides = controller->Overrides();
    for (auto& pair : overrides)
        for (const ClipList* clips : {&sharedClips, &Clips})
            for (const auto& clip : *clips)
                if (clip && EqualIgnoringCase(clip->name, pair.base->name)) pair.replacement = clip;
    controller->SetOverrides(overrides);
    return controller;
}
