// Defines how bundles store a kind of asset.
//
//     std::string Write() const;                                    // in the asset's class
//     static std::shared_ptr<Sound> Read(std::string_view bytes);   // throws if the bytes are no sound
//     REGISTER_ASSET("sound", Sound)                                // in its .cpp
//
// Read() can get other assets by FindAsset(), which searches the asset's own bundle first.
#pragma once

#include <memory>
#include <string_view>

#include "engine/assets/asset.h"
#include "engine/scene/class_info.h"

namespace engine {

using AssetReader = std::shared_ptr<Asset> (*)(std::string_view bytes);

bool AddAssetKind(std::string_view kind, AssetReader reader);
AssetReader FindAssetReader(std::string_view kind);  // null if there is no such kind

}  // namespace engine

#define REGISTER_ASSET(kind, Self)          \
    ENGINE_AT_START(::engine::AddAssetKind( \
        kind, [](std::string_view bytes) -> std::shared_ptr<::engine::Asset> { return Self::Read(bytes); }))
