// Fills and strokes paths.
#pragma once

#include <glm/vec4.hpp>
#include <string_view>
#include <vector>

#include "engine/assets/texture.h"
#include "engine/core/colour.h"

namespace tools {

// A picture to draw on. Units are scaled up to its pixels.
class VectorCanvas {
public:
    VectorCanvas(const glm::ivec2& size, int scale);

    // Commands as in SVG; throws if it has others. `width` 0 fills the area, lines have round ends and
    // corners.
    void Draw(std::string_view path, const engine::Colour& colour, float width = 0, bool evenOdd = false);

    std::shared_ptr<engine::Texture> Picture() const;

private:
    const glm::ivec2 size_;
    const int scale_;
    std::vector<glm::vec4> pixels_;  // colours not multiplied by alpha
};

}  // namespace tools
