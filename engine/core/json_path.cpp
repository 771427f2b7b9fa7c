#include "engine/core/json_path.h"

#include <simdjson.h>

#include "engine/core/fields.h"

namespace engine {

// Finds a single value in a JSON text. `path` contains the keys that lead to the value, from object to
// object. Returns a string, number or bool as text, and null if the path leads to none of these. Throws
// JsonError if the text isn't valid JSON.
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
