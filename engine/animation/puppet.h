// The objects below one, as clips move them: by name, away from how they stood at first.
#pragma once

#include "engine/animation/clip.h"
#include "engine/scene/scene_object.h"

namespace engine {

class Puppet {
public:
    struct Bone {
        std::string name;
        Ref<SceneObject> object;
        Pose rest;
    };

    // Learns the objects that the clips name. Those of another player of clips further below are left to it.
    void Bind(SceneObject& root, const ClipList& clips);

    std::size_t Size() const { return bones_.size(); }
    std::size_t Find(std::string_view name) const;  // Size() if there is none
    void Show(std::size_t bone, const AnimationClip::Turn& turn) const;

private:
    std::vector<Bone> bones_;
};

}  // namespace engine
