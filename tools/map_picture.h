// A map from above, to put marks on.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <glm/vec3.hpp>
#include <memory>
#include <string>

#include "engine/assets/texture.h"

namespace tools {

class MapPicture {
public:
    using Colour = std::array<std::uint8_t, 3>;

    // `packed`: the packer's folder. Throws if it has no such map, or none with a picture.
    MapPicture(const std::filesystem::path& packed, const std::string& map);

    void Mark(const glm::vec3& place, const Colour& colour, float radius, float strength = 1);  // in units
    void Save(const std::filesystem::path& file) const;

private:
    std::shared_ptr<engine::Texture> picture_;
    glm::vec2 middle_{0, 0}, scale_{1, 1};  // of the world; pixels a unit
};

}  // namespace tools
