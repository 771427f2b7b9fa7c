// Textured rectangles of the user interface that are drawn together.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/assets/texture.h"
#include "engine/core/rect.h"

namespace engine {

struct UiVertex {
    glm::vec2 position;      // pixels from the lower left corner of the screen
    glm::vec2 texturePixel;  // pixels from the upper left corner of the texture
    std::uint32_t colour;    // 0xaabbggrr, with premultiplied alpha
    friend bool operator==(const UiVertex&, const UiVertex&) = default;
};

struct UiBatch {
    std::shared_ptr<const Texture> texture;
    Rect clip;                       // in pixels; nothing outside is drawn
    std::vector<UiVertex> vertices;  // the four corners of each rectangle, in order around it
    friend bool operator==(const UiBatch&, const UiBatch&) = default;
};

}  // namespace engine
