// Waits for callers; others write "[ff0000]" themselves.
//
// Colours a part of a label's text.
//
//     label->text = UiColorManager::C2Hex(colour) + name + UiColorManager::End;
#pragma once

#include <algorithm>
#include <string>

#include "engine/core/colour.h"

struct UiColorManager {
    static constexpr const char* End = "[-]";

    static std::string C2Hex(const engine::Colour& colour) {
        constexpr const char* kDigits = "0123456789ABCDEF";
        std::string text = "[";
        for (const float part : {colour.r, colour.g, colour.b}) {
            const auto value = static_cast<unsigned>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f);
            text += {kDigits[value / 16], kDigits[value % 16]};
        }
        return text + "]";
    }
};
