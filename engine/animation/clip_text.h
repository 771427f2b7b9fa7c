// The readable form that files of clips and controllers share.
#pragma once

#include <map>

#include "engine/animation/clip.h"

namespace engine {

using Turns = std::map<std::string, AnimationClip::Turn, std::less<>>;  // by object

struct ClipText {
    std::map<std::string, Turns> poses;  // for keys to name
    std::vector<AnimationClip> clips;
    HAS_FIELDS(ClipText)

    ClipList Share();  // checked and moved out of here

    // Unlike messages, these files may hold nothing unknown: it would be a slip of the pen.
    static void Read(const Record& record, void* file, std::string_view text);
};

template <>
struct FieldTypeOf<std::map<std::string, Turns>> {
    static void Read(void* value, const JsonValue& json);
};

}  // namespace engine
