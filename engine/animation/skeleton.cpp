#include "engine/animation/skeleton.h"

#include <algorithm>
#include <map>

#include "engine/animation/animation_component.h"

namespace engine {

namespace {

using Objects = std::map<std::string_view, SceneObject*>;

void Collect(SceneObject& object, Objects& objects) {
    for (const auto& child : object.Children()) {
        const auto other = child->Get<AnimationComponent>();
        if (other && other->PlaysClips()) continue;
        objects.emplace(child->name, child.Get());
        Collect(*child, objects);
    }
}

}  // namespace

void Skeleton::Bind(SceneObject& root, const ClipList& clips) {
    std::erase_if(bones_, [](auto& bone) { return !bone.object; });
    Objects objects;
    Collect(root, objects);
    const auto place = [&](const std::string& name) {
        const auto found = objects.find(name);
        if (found == objects.end()) return kNone;
        const auto known =
            std::ranges::find_if(bones_, [&](auto& bone) { return bone.object == found->second; });
        if (known != bones_.end()) return static_cast<std::size_t>(known - bones_.begin());
        bones_.push_back({found->second, found->second->Local()});
        return bones_.size() - 1;
    };
    clips_ = clips;
    tracks_.clear();
    for (const auto& clip : clips)
        for (auto& places = tracks_.emplace_back(); const auto& track : clip->keys)
            places.push_back(place(track.object));
}

void Skeleton::SetBonePose(std::size_t bone, const AnimationClip::BonePose& turn) const {
    const auto& [object, rest] = bones_[bone];
    if (SceneObject* shown = object.Get())
        shown->SetLocal({rest.position + turn.translation, rest.rotation * turn.rotation, rest.scale});
}

glm::quat RotationTowards(const glm::vec3& from, const glm::vec3& to, float most) {
    const glm::vec3 axis = glm::cross(from, to);
    const float length = glm::length(axis);
    if (!(length > 1e-5f)) return {1, 0, 0, 0};
    const float angle = std::min(std::atan2(length, glm::dot(from, to)), glm::radians(most));
    return glm::angleAxis(angle, axis / length);
}

AnimationClip::BonePose Mix(const AnimationClip::BonePose& from, const AnimationClip::BonePose& to,
                            float share) {
    const float side = glm::dot(from.rotation, to.rotation) < 0 ? -share : share;
    return {glm::normalize(from.rotation * (1 - share) + to.rotation * side),
            glm::mix(from.translation, to.translation, share)};
}

}  // namespace engine
