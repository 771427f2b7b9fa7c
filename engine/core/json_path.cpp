#include "engine/core/json_path.h"

#include <simdjson.h>

#include "engine/core/fields.h"

namespace engine {

// Follows the keys of `path` from object to object. Returns the string, number or bool at the end of the path
// as text, or null if there is none. Throws JsonError if the text isn't valid JSON.
std::optional<std::string> FindJsonValue(std::string_view json,
                                         std::initializer_list<std::string_view> path) {
    simdjson::dom::parser parser;
    simdjson::dom::element value;
    if (const auto error = parser.parse(json.data(), json.size()).get(value))
        throw JsonError(simdjson::error_message(error));
    for (const std::string_view key : path)
        if (value.at_key(key).get(value) != simdjson::SUCCESS) return std::nullopt;
    std::string_view text;
    if (value.get(text) == simdjson::SUCCESS) return std::string(text);
    if (value.is_object() || value.is_array() || value.is_null()) return std::nullopt;
    return simdjson::minify(value);
}

}  // namespace engine
