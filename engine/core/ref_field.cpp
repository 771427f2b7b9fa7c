#include "engine/core/ref_field.h"

namespace engine {

Object* ReferenceResolver::Named(const JsonValue& path, bool (*fits)(Object*)) {
    std::string text;
    ReadText(path, text);
    return text.empty() ? nullptr : now->find(text, fits);
}

Object* ReferenceResolver::CopyOf(const Object* original) {
    const auto copy = now->copies.find(original);
    return copy == now->copies.end() ? nullptr : copy->second;
}

}  // namespace engine
