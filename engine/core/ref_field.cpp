#include "engine/core/ref_field.h"

namespace engine {

Object* References::Named(const JsonValue& path, bool (*fits)(Object*)) {
    std::string text;
    ReadText(path, text);
    return text.empty() ? nullptr : now->find(text, fits);
}

Object* References::CopyOf(const Object* original) {
    const auto copy = now->copies.find(original);
    return copy == now->copies.end() ? nullptr : copy->second;
}

}  // namespace engine
