// Draws SVG paths into textures.
#pragma once

#include <glm/vec4.hpp>
#include <string_view>
#include <vector>

#include "engine/assets/texture.h"
#include "engine/core/colour.h"

namespace tools {

class VectorCanvas {
public:
    VectorCanvas(const glm::ivec2& sizeInUnits, int pixelsPerUnit);

    // Draws a path of SVG. With a line width, strokes the path with round ends and corners. With the width 0,
    // fills the area that the path encloses. Throws if the path has a command that isn't supported.
    void Draw(std::string_view path, const engine::Colour& colour, float lineWidth = 0,
              bool usesEvenOddRule = false);

    std::shared_ptr<engine::Texture> ToTexture() const;

private:
    void Blend(const std::vector<unsigned char>& coverage, const engine::Colour& colour);

    const glm::ivec2 size_;  // in pixels
    const int pixelsPerUnit_;
    std::vector<glm::vec4> pixels_;  // colours not multiplied by alpha
};

}  // namespace tools
