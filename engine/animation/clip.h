// Key poses of named objects over some seconds, and the moments at which methods are called.
//
// Clips lie together in sets. In readable form, which is also how bundles hold them:
//
//     { "poses": { "hold": { "arm_r": [-60, 20, 0] } },
//       "clips": [
//         { "name": "Fire", "seconds": 0.1, "loop": false,
//           "events": [ [0, "OnAnimKey", 9] ],
//           "keys": [ { "at": 0, "pose": "hold" },
//                     { "at": 0.03, "pose": "hold", "arm_r": [-64, 20, 0], "spine": [0, 0, 0, 0, 0, -0.02] }
//                     ] } ] }
//
// A key says for each object how it is turned (three angles) and moved (three lengths) away from how it
// stands in its template. Keys are joined by smooth curves; an object left out of a key passes it by.
#pragma once

#include <glm/gtc/quaternion.hpp>
#include <glm/vec3.hpp>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/assets/asset.h"
#include "engine/scene/class_info.h"

namespace engine {

struct AnimationClip {
    struct Event {
        double at = 0;  // seconds
        std::string method;
        std::vector<Argument> arguments;
    };
    struct Key {
        float at = 0;
        glm::vec3 angles{0, 0, 0};
        glm::vec3 moved{0, 0, 0};
    };
    struct Track {
        std::string object;
        std::vector<Key> keys;
    };

    std::string name;
    double seconds = 1;
    bool loop = false;
    std::vector<Event> events;  // by time
    std::vector<Track> tracks;

    struct Turn {
        glm::quat rotation{1, 0, 0, 0};
        glm::vec3 moved{0, 0, 0};
    };
    Turn At(const Track& track, double seconds) const;
};

using ClipList = std::vector<std::shared_ptr<AnimationClip>>;

class ClipSet : public Asset {
public:
    ClipList clips;

    std::shared_ptr<AnimationClip> Find(std::string_view name) const;  // none if there is no such clip
    std::string Write() const;
    static std::shared_ptr<ClipSet> Read(std::string_view bytes);
};

// A list of clips as a field takes all clips of a set, or of several: "Clips": "rifle_clips".
template <>
struct FieldTypeOf<ClipList> {
    static void Read(void* value, const JsonValue& json);
};

}  // namespace engine
