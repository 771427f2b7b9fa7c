// The file format that clip sets and animation controllers share.
#pragma once

#include <map>

#include "engine/animation/clip.h"

namespace engine {

using SkeletonPose = std::map<std::string, AnimationClip::BonePose, std::less<>>;  // by the bones' names

struct ClipFile {
    std::map<std::string, SkeletonPose> poses;  // keys can use them by name
    std::vector<AnimationClip> clips;
    HAS_FIELDS(ClipFile)

    // Checks the clips and moves them out of this object. Throws JsonError if one is invalid.
    ClipList ExtractClips();
};

// Reads the JSON file of a clip set or a controller into the object `target`, whose fields `recordType`
// describes. Throws JsonError at unknown fields, because they are spelling mistakes.
void ReadAnimationFile(const RecordType& recordType, void* target, std::string_view text);

template <>
struct FieldTypeOf<std::map<std::string, SkeletonPose>> {
    static void Read(void* value, const JsonValue& json);
};

}  // namespace engine
