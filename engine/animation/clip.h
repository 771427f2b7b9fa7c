// Key poses of named objects over some seconds, and the moments at which methods are called.
//
// Clips lie together in sets. In readable form, which is also how bundles hold them:
//
//     { "poses": { "hold": { "arm_r": [-60, 20, 0] } },
//       "clips": [
//         { "name": "Fire", "seconds": 0.1, "events": [[0, "OnAnimKey", 9]],
//           "keys": [ { "at": 0, "pose": "hold" },
//                     { "at": 0.03, "pose": "hold", "spine": [-4, 0, 0, 0, 0, -0.02] } ] } ] }
//
// A key says of each object how far it is turned (three angles) and moved (three lengths) from how it
// stands in its template; what it says itself goes before its poses. Smooth curves join the keys; an object
// that a key leaves out passes it by.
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
    struct BonePose {
        glm::quat rotation{1, 0, 0, 0};
        glm::vec3 translation{0, 0, 0};
    };
    struct Key {
        float at = 0;
        BonePose pose;
    };
    struct Track {
        std::string object;
        std::vector<Key> keys;  // at least one, by time

        BonePose Sample(double seconds, const AnimationClip& clip) const;
    };

    std::string name;
    double seconds = 1;
    bool loop = false;
    std::vector<Event> events;  // by time
    std::vector<Track> keys;    // one for each object that it moves
    HAS_FIELDS(AnimationClip)

    // What happens after `from` and up to `to`, in seconds since it began; loops count on. `first`: what
    // happens right at `from` as well.
    std::vector<const Event*> EventsBetween(double from, double to, bool first) const;
    double TimeInClip(double seconds) const;  // where that is in the clip
};

using ClipList = std::vector<std::shared_ptr<AnimationClip>>;

class ClipSet : public Asset {
public:
    ClipList clips;

    std::shared_ptr<AnimationClip> Find(std::string_view name) const;  // none if there is no such clip
    static std::shared_ptr<ClipSet> Read(std::string_view bytes);
};

// A list of clips as a field takes all clips of a set, or of several: "Clips": "rifle_clips".
template <>
struct FieldTypeOf<ClipList> {
    static void Read(void* value, const JsonValue& json);
};

template <>
struct FieldTypeOf<AnimationClip::Event> {
    static void Read(void* value, const JsonValue& json);
};
template <>
struct FieldTypeOf<std::vector<AnimationClip::Track>> {
    static void Read(void* value, const JsonValue& json);
};

}  // namespace engine
