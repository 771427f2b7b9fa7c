// The readable form that files of clips and controllers share.
#pragma once

#include <map>

#include "engine/animation/clip.h"

namespace engine {

using SkeletonPose = std::map<std::string, AnimationClip::BonePose, std::less<>>;  // by object

struct ClipFile {
    std::map<std::string, SkeletonPose> poses;  // for keys to name
    std::vector<AnimationClip> clips;
    HAS_FIELDS(ClipFile)

    ClipList ExtractClips();  // checked and moved out of here

    // Unlike messages, these files may hold nothing unknown: it would be a slip of the pen.
    static void Read(const RecordType& record, void* file, std::string_view text);
};

template <>
struct FieldTypeOf<std::map<std::string, SkeletonPose>> {
    static void Read(void* value, const JsonValue& json);
};

}  // namespace engine
