// The minimap picture of a map, with marks on it.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <filesystem>
#include <glm/vec3.hpp>
#include <memory>
#include <stdexcept>
#include <string>

#include "app/packed_content.h"
#include "client/hud/nhud_map.h"
#include "engine/assets/scene.h"
#include "engine/assets/texture.h"
#include "engine/core/files.h"
#include "engine/scene/world.h"

namespace maps {

class MapPicture {
public:
    using Colour = std::array<std::uint8_t, 3>;

    // `packedContent` is the folder that the packer has written. Throws if the folder lacks the map or the
    // map's minimap picture.
    MapPicture(const std::filesystem::path& packedContent, const std::string& map);

    // Draws a disc around a position of the map. The radius is in the map's units; an opacity of 1 hides the
    // picture below.
    void Mark(const glm::vec3& position, const Colour& colour, float radius, float opacity = 1);
    void Save(const std::filesystem::path& file) const;

private:
    void BlendPixel(const glm::ivec2& pixel, const Colour& colour, float opacity);

    std::shared_ptr<engine::Texture> texture_;
    glm::vec2 mapCentre_{0, 0};  // the position in the map that is at the picture's centre
    glm::vec2 pixelsPerUnit_{1, 1};
};

// Copies the minimap's picture from the map, and finds out which part of the map it shows.
inline MapPicture::MapPicture(const std::filesystem::path& packedContent, const std::string& map) {
    engine::World world([](const std::string&) {});
    const auto textures = OpenPackedBundle(packedContent, "textures"),
               bundle = OpenPackedBundle(packedContent, map);
    const auto scene = bundle->Find<engine::Scene>(map);
    const auto plane = scene ? scene->root->FindInDescendants<MinimapPlane>() : nullptr;
    if (!plane || !plane->texture) throw std::runtime_error(map + " has no minimap picture");
    const engine::Texture& minimap = *plane->texture;
    // Mark() draws on this copy.
    texture_ = std::make_shared<engine::Texture>(minimap.Size());
    texture_->WritePixels({0, 0}, minimap.Size(), minimap.Pixels());
    const glm::vec3 centre = plane->Owner().WorldPose().position;
    mapCentre_ = {centre.x, centre.z};
    pixelsPerUnit_ = glm::vec2(minimap.Size()) / plane->size;
}

// Converts the position to a pixel of the picture, whose y points down while the map's z points up, and
// colours the disc around that pixel.
inline void MapPicture::Mark(const glm::vec3& position, const Colour& colour, float radius, float opacity) {
    const glm::ivec2 size = texture_->Size();
    const glm::vec2 offset = (glm::vec2(position.x, position.z) - mapCentre_) * pixelsPerUnit_;
    const glm::ivec2 centre(offset.x + static_cast<float>(size.x) / 2,
                            static_cast<float>(size.y) / 2 - offset.y);
    const int pixelRadius = static_cast<int>(std::ceil(radius * pixelsPerUnit_.x));
    for (int y = -pixelRadius; y <= pixelRadius; ++y)
        for (int x = -pixelRadius; x <= pixelRadius; ++x) {
            const glm::ivec2 pixel = centre + glm::ivec2(x, y);
            const bool isInDisc = x * x + y * y <= pixelRadius * pixelRadius;
            const bool isInPicture = pixel.x >= 0 && pixel.y >= 0 && pixel.x < size.x && pixel.y < size.y;
            if (isInDisc && isInPicture) BlendPixel(pixel, colour, opacity);
        }
}

inline void MapPicture::BlendPixel(const glm::ivec2& pixel, const Colour& colour, float opacity) {
    const std::uint8_t* const old = texture_->Pixels().data() + 4 * (pixel.y * texture_->Size().x + pixel.x);
    std::array<std::uint8_t, 4> blended{0, 0, 0, 255};
    for (std::size_t i = 0; i < colour.size(); ++i)
        blended[i] = static_cast<std::uint8_t>(static_cast<float>(old[i]) * (1 - opacity) +
                                               static_cast<float>(colour[i]) * opacity);
    texture_->WritePixels(pixel, {1, 1}, blended);
}

inline void MapPicture::Save(const std::filesystem::path& file) const {
    if (!engine::WriteFile(file, texture_->ToPng())) throw std::runtime_error("can't write " + file.string());
}

}  // namespace maps
