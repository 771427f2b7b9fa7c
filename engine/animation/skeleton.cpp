#include "engine/animation/skeleton.h"

#include <algorithm>

#include "engine/animation/animation_component.h"

namespace engine {

// Adds all objects below `object`, except those that other animators move. If several objects have the same
// name, the first one is used.
void Skeleton::CollectDescendants(SceneObject& object, ObjectsByName& objectsByName) {
    for (const auto& child : object.Children()) {
        const auto animation = child->Get<AnimationComponent>();
        const bool isAnimatedItself = animation && animation->PlaysClips();
        if (isAnimatedItself) continue;
        objectsByName.emplace(child->name, child.Get());
        CollectDescendants(*child, objectsByName);
    }
}

// Looks up the object of each track once, so that no names are compared while clips play.
void Skeleton::Bind(SceneObject& root, const ClipList& clips) {
    std::erase_if(bones_, [](const Bone& bone) { return !bone.object; });
    ObjectsByName objectsByName;
    CollectDescendants(root, objectsByName);
    clips_ = clips;
    boneIndicesByClip_.clear();
    for (const auto& clip : clips) boneIndicesByClip_.push_back(FindBones(*clip, objectsByName));
}

// Returns the index of the bone that each track of the clip moves, or kNoBone if there is no such object.
std::vector<std::size_t> Skeleton::FindBones(const AnimationClip& clip, const ObjectsByName& objectsByName) {
    std::vector<std::size_t> boneIndices;
    for (const AnimationClip::BoneTrack& track : clip.Tracks()) {
        const auto found = objectsByName.find(track.object);
        boneIndices.push_back(found == objectsByName.end() ? kNoBone : FindOrAddBone(*found->second));
    }
    return boneIndices;
}

// Returns the index of the object's bone. The present pose of a new bone becomes its rest pose. Other bones
// keep theirs, because clips may have moved them since.
std::size_t Skeleton::FindOrAddBone(SceneObject& object) {
    const auto found = std::ranges::find_if(bones_, [&](const Bone& bone) { return bone.object == &object; });
    if (found != bones_.end()) return static_cast<std::size_t>(found - bones_.begin());
    bones_.push_back({&object, object.LocalPose()});
    return bones_.size() - 1;
}

void Skeleton::SetBonePose(std::size_t bone, const AnimationClip::BonePose& pose) const {
    const auto& [object, restPose] = bones_[bone];
    if (!object) return;
    object->SetLocalPose(
        {restPose.position + pose.translation, restPose.rotation * pose.rotation, restPose.scale});
}

glm::quat RotationTowards(const glm::vec3& from, const glm::vec3& to, float maxDegrees) {
    const glm::vec3 axis = glm::cross(from, to);
    const float length = glm::length(axis);
    const bool hasAxis = length > 1e-5f;  // not if the directions are parallel
    if (!hasAxis) return {1, 0, 0, 0};    // no rotation
    const float angle = std::min(std::atan2(length, glm::dot(from, to)), glm::radians(maxDegrees));
    return glm::angleAxis(angle, axis / length);
}

AnimationClip::BonePose BlendPoses(const AnimationClip::BonePose& from, const AnimationClip::BonePose& to,
                                   float weight) {
    // A quaternion and its negative are the same rotation. The sign is chosen so that the
    // bone turns the short way.
    const float toWeight = glm::dot(from.rotation, to.rotation) < 0 ? -weight : weight;
    return {glm::normalize(from.rotation * (1 - weight) + to.rotation * toWeight),
            glm::mix(from.translation, to.translation, weight)};
}

}  // namespace engine
