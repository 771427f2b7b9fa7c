// How assets of one kind stand in a bundle.
//
//     std::string Write() const;                                    // in the asset's class
//     static std::shared_ptr<Sound> Read(std::string_view bytes);   // throws on bytes that are no sound
//     REGISTER_ASSET("sound", Sound)                                // in its .cpp
//
// While one is read, FindAsset finds what stands before it in its bundle and in the bundles it needs.
#pragma once

#include <memory>
#include <string_view>

#include "engine/assets/asset.h"
#include "engine/scene/class_info.h"

namespace engine {

using ReadAsset = std::shared_ptr<Asset> (*)(std::string_view bytes);

bool AddAssetKind(std::string_view kind, ReadAsset read);
ReadAsset FindAssetKind(std::string_view kind);  // none if there is no such kind

}  // namespace engine

#define REGISTER_ASSET(kind, Self)          \
    ENGINE_AT_START(::engine::AddAssetKind( \
        kind, [](std::string_view bytes) -> std::shared_ptr<::engine::Asset> { return Self::Read(bytes); }))
