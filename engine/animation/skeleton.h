// The objects below an animated object that its clips move. Clips refer to these objects by their names.
#pragma once

#include <map>

#include "engine/animation/clip.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Skeleton {
public:
    // Finds the objects that the clips name. Objects below another clip player or animator are left to that
    // one. A bone that was found earlier keeps its rest pose, because clips may have moved it since.
    void Bind(SceneObject& root, const ClipList& clips);

    bool IsBoundTo(const ClipList& clips) const { return clips_ == clips; }

    std::size_t Size() const { return bones_.size(); }
    // The index of the bone that each track of a clip moves, or kNoBone if there is no such object. `clip` is
    // an index into the list that was passed to Bind().
    static constexpr std::size_t kNoBone = -1;
    const std::vector<std::size_t>& BoneIndices(std::size_t clip) const { return boneIndicesByClip_[clip]; }
    void SetBonePose(std::size_t bone, const AnimationClip::BonePose& pose) const;

private:
    using ObjectsByName = std::map<std::string_view, SceneObject*>;
    static void CollectDescendants(SceneObject& object, ObjectsByName& objectsByName);
    std::vector<std::size_t> FindBones(const AnimationClip& clip, const ObjectsByName& objectsByName);
    std::size_t FindOrAddBone(SceneObject& object);

    struct Bone {
        Ref<SceneObject> object;
        Pose restPose;  // to which clips add their rotation and translation
    };
    std::vector<Bone> bones_;
    ClipList clips_;
    // For each clip, the indices in bones_ of the bones that its tracks move.
    std::vector<std::vector<std::size_t>> boneIndicesByClip_;
};

// The rotation that turns the first direction towards the second, by at most `maxDegrees`.
glm::quat RotationTowards(const glm::vec3& from, const glm::vec3& to, float maxDegrees);

AnimationClip::BonePose BlendPoses(const AnimationClip::BonePose& from, const AnimationClip::BonePose& to,
                                   float weight);

}  // namespace engine
