// One value out of a text nobody has a record for.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

namespace engine {

// ValueAt(config, {"AOS", "US", "production", "Host"}): a text or number as text. None if there is no such
// value; throws JsonError for what is no JSON.
std::optional<std::string> ValueAt(std::string_view json, std::initializer_list<std::string_view> path);

}  // namespace engine
