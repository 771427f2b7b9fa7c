// Creates the tags that colour a part of a label's text. Not used yet.
//
//     label->text = UiColorManager::C2Hex(colour) + name + UiColorManager::End;
#pragma once

#include <algorithm>
#include <string>

#include "engine/core/colour.h"

struct UiColorManager {
    static constexpr const char* End = "[-]";

    static std::string C2Hex(const engine::Colour& colour) {  // a tag like "[FF8000]"
        constexpr const char* kHexDigits = "0123456789ABCDEF";
        std::string tag = "[";
        for (const float channel : {colour.r, colour.g, colour.b}) {
            const auto value = static_cast<unsigned>(std::clamp(channel, 0.0f, 1.0f) * 255 + 0.5f);
            tag += {kHexDigits[value / 16], kHexDigits[value % 16]};
        }
        return tag + "]";
    }
};
