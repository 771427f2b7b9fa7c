// Reads a single value from a JSON text, without a struct for the whole text.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

// Returns the string, number or bool at a path of keys like {"AOS", "US", "production", "Host"}, as text.
// Returns null if there is none, and throws a JsonError if the text isn't valid JSON.
std::optional<std::string> FindJsonValue(std::string_view json, std::initializer_list<std::string_view> path);

}  // namespace engine
