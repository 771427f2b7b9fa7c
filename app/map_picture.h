// A map from above, to put marks on.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <filesystem>
#include <glm/vec3.hpp>
#include <memory>
#include <stdexcept>
#include <string>

#include "client/hud/nhud_map.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene.h"
#include "engine/assets/texture.h"
#include "engine/core/files.h"
#include "engine/scene/world.h"

namespace maps {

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

inline MapPicture::MapPicture(const std::filesystem::path& packed, const std::string& map) {
    engine::World world([](const std::string&) {});
    const auto open = [&](const std::string& name) {
        const auto bytes = engine::ReadFile(packed / "files" / name);
        auto bundle = bytes ? engine::Bundle::Open(name, *bytes) : nullptr;
        if (!bundle) throw std::runtime_error("nothing is called " + name);
        return bundle;
    };
    const auto pictures = open("textures"), bundle = open(map);
    const auto scene = bundle->Find<engine::Scene>(map);
    const auto plane = scene ? scene->root->FindInDescendants<MinimapPlane>() : nullptr;
    if (!plane || !plane->texture) throw std::runtime_error(map + " has no picture");
    const engine::Texture& seen = *plane->texture;
    picture_ = std::make_shared<engine::Texture>(seen.Size());
    picture_->Write({0, 0}, seen.Size(), seen.Pixels());
    const glm::vec3 middle = plane->Owner().Global().position;
    middle_ = {middle.x, middle.z};
    scale_ = glm::vec2(seen.Size()) / plane->size;
}

inline void MapPicture::Mark(const glm::vec3& place, const Colour& colour, float radius, float strength) {
    const glm::vec2 off = (glm::vec2(place.x, place.z) - middle_) * scale_;
    const glm::vec2 at(off.x + static_cast<float>(picture_->Size().x) / 2,
                       static_cast<float>(picture_->Size().y) / 2 - off.y);
    const int far = static_cast<int>(std::ceil(radius * scale_.x));
    for (int y = -far; y <= far; ++y)
        for (int x = -far; x <= far; ++x) {
            const glm::ivec2 pixel = glm::ivec2(at) + glm::ivec2(x, y);
            if (x * x + y * y > far * far || pixel.x < 0 || pixel.y < 0 || pixel.x >= picture_->Size().x ||
                pixel.y >= picture_->Size().y)
                continue;
            const auto under = picture_->Pixels().data() + 4 * (pixel.y * picture_->Size().x + pixel.x);
            std::array<std::uint8_t, 4> mixed{0, 0, 0, 255};
            for (std::size_t i = 0; i < 3; ++i)
                mixed[i] = static_cast<std::uint8_t>(static_cast<float>(under[i]) * (1 - strength) +
                                                     static_cast<float>(colour[i]) * strength);
            picture_->Write(pixel, {1, 1}, mixed);
        }
}

inline void MapPicture::Save(const std::filesystem::path& file) const {
    if (!engine::WriteFile(file, picture_->ToPng())) throw std::runtime_error("can't write " + file.string());
}

}  // namespace maps
