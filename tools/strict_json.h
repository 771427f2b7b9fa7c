// Parses files that people write, in which an unknown key is probably misspelt.
#pragma once

#include <functional>
#include <string_view>

#include "engine/core/ref_field.h"

namespace tools {

// Parses JSON like engine::FromJson(), but calls `onUnknownKey` for each key that T has no field for.
template <class T>
T FromJsonStrictly(std::string_view json, std::function<void(std::string_view key)> onUnknownKey) {
    engine::FieldContext context;
    context.onUnknownKey = std::move(onUnknownKey);
    const engine::FieldContext::Scope scope(context);  // FromJson() uses the context while `scope` exists
    return engine::FromJson<T>(json);
}

}  // namespace tools
