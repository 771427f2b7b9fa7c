#include "client/world/models/animation_container.h"

#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AnimationContainer, void, Clips, Moves)
REGISTER_COMPONENT(AnimationContainer)

std::shared_ptr<OverrideController> AnimationContainer::Over(
    const std::shared_ptr<AnimationController>& base) const {
    auto controller = std::make_shared<OverrideController>(base);
    auto pairs = controller->Overrides();
    for (auto& pair : pairs)
        for (const ClipList& clips : {Moves ? Moves->clips : ClipList(), Clips})
            for (const auto& clip : clips)
                if (clip && EqualIgnoringCase(clip->name, pair.base->name)) pair.other = clip;
    controller->SetOverrides(pairs);
    return controller;
}
