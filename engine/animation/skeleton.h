// The objects below one, as clips move them: by name, away from how they stood at first.
#pragma once

#include "engine/animation/clip.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Skeleton {
public:
    // Learns the objects that the clips name. Those below another player of clips are left to it. What it
    // knew stays known, with the pose it had before any clip moved it.
    void Bind(SceneObject& root, const ClipList& clips);

    bool IsBoundTo(const ClipList& clips) const { return clips_ == clips; }

    std::size_t Size() const { return bones_.size(); }
    // Which bones the tracks of a clip move, by its place in the list; kNone where there is no such object.
    static constexpr std::size_t kNone = -1;
    const std::vector<std::size_t>& TrackBones(std::size_t clip) const { return tracks_[clip]; }
    void SetBonePose(std::size_t bone, const AnimationClip::BonePose& turn) const;

private:
    struct Bone {
        Ref<SceneObject> object;
        Pose rest;
    };
    std::vector<Bone> bones_;
    ClipList clips_;
    std::vector<std::vector<std::size_t>> tracks_;
};

// The rotation that brings one direction to another, or as near as `most` degrees allow.
glm::quat RotationTowards(const glm::vec3& from, const glm::vec3& to, float most);

AnimationClip::BonePose Mix(const AnimationClip::BonePose& from, const AnimationClip::BonePose& to,
                            float share);

}  // namespace engine
