// Animation clips move objects along key poses, and call methods at certain times.
//
// Several clips form a clip set. This is its file format, in which bundles contain it, too:
//
//     { "poses": { "hold": { "arm_r": [-60, 20, 0] } },
//       "clips": [
//         { "name": "Fire", "seconds": 0.1, "events": [[0, "OnAnimKey", 9]],
//           "keys": [ { "at": 0, "pose": "hold" },
//                     { "at": 0.03, "pose": "hold", "spine": [-4, 0, 0, 0, 0, -0.02] } ] } ] }
//
// For each object, a key lists the rotation (three angles) and the translation (three lengths) relative to
// the object's rest pose, which it has before any clip moves it. If a key uses a named pose and also lists an
// object itself, the object's own numbers count. Smooth curves connect the keys of an object. Keys that don't
// mention the object have no effect on it.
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
    // Calls a method of the components on the animated object.
    struct Event {
        double time = 0;  // seconds
        std::string method;
        std::vector<Argument> arguments;
    };
    // The pose of a bone, which is an object that clips move. The pose is relative to the bone's rest pose:
    // the one that the bone has before any clip moves it.
    struct BonePose {
        glm::quat rotation{1, 0, 0, 0};
        glm::vec3 translation{0, 0, 0};
    };
    struct Key {
        float time = 0;  // seconds
        BonePose pose;
    };
    // The keys of one bone.
    struct BoneTrack {
        std::string object;     // the name of the bone's object
        std::vector<Key> keys;  // at least one, in the order of their times

        BonePose Sample(double seconds, const AnimationClip& clip) const;
    };

    std::string name;
    double seconds = 1;  // the clip's duration; named like the field in the file
    bool loop = false;
    std::vector<Event> events;    // in the order of their times
    std::vector<BoneTrack> keys;  // a track for each bone; named like the field in the file
    HAS_FIELDS(AnimationClip)

    const std::vector<BoneTrack>& Tracks() const { return keys; }  // a track for each moved bone
    double Duration() const { return seconds; }

    // Return the events until `to`, in seconds since the clip was started. EventsFrom() is for the first
    // update of a clip: it includes events at exactly `from`. EventsAfter() is for all later updates. If the
    // clip is a loop, the times can be greater than its duration, and its events are repeated.
    std::vector<const Event*> EventsFrom(double from, double to) const;
    std::vector<const Event*> EventsAfter(double from, double to) const;
    // Converts the seconds since the clip was started to a time from 0 to its duration: a loop begins again
    // at 0, and other clips stay at their end.
    double LoopOrClampTime(double seconds) const;
};

using ClipList = std::vector<std::shared_ptr<AnimationClip>>;

class ClipSet : public Asset {
public:
    ClipList clips;

    std::shared_ptr<AnimationClip> Find(std::string_view name) const;  // null if there is no such clip
    static std::shared_ptr<ClipSet> Read(std::string_view bytes);
};

// In a layout file, a list of clips is written as the name of a clip set, or as a list of such names:
// "Clips": "rifle_clips". The field gets all clips of these sets.
template <>
struct FieldTypeOf<ClipList> {
    static void Read(void* value, const JsonValue& json);
};

template <>
struct FieldTypeOf<AnimationClip::Event> {
    static void Read(void* value, const JsonValue& json);
};
template <>
struct FieldTypeOf<std::vector<AnimationClip::BoneTrack>> {
    static void Read(void* value, const JsonValue& json);
};

}  // namespace engine
