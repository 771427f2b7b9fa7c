/*
 * Resolves references by a JSON path or from originals to their copies; an empty path or an
 * uncopied original gives null.
 */
#include "engine/core/ref_field.h"

namespace engine {

Object* FieldContext::FindByPath(const JsonValue& path, bool (*fits)(Object*)) {
    std::string text;
    ReadJsonString(path, text);
    return text.empty() ? nullptr : current->find(text, fits);
}

Object* FieldContext::FindCopy(const Object* original) {
    const auto copy = current->copies.find(original);
    return copy == current->copies.end() ? nullptr : copy->second;
}

}  // namespace engine
