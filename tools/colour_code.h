// Reads colours as sources write them.
#pragma once

#include <optional>
#include <string_view>

#include "engine/core/colour.h"

namespace tools {

// Reads "#rrggbb" or "#rrggbbaa". Returns null for any other text.
inline std::optional<engine::Colour> ParseColourCode(std::string_view text) {
    return text.starts_with('#') ? engine::ParseColour(text.substr(1)) : std::nullopt;
}

}  // namespace tools
