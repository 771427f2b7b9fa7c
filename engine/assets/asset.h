// Assets are what bundles contain: textures, fonts, templates and so on. Each kind is a
// class derived from Asset.
//
//     if (auto icon = FindAsset<Texture>("icon_gold")) picture->texture = icon;
//
// An asset lives as long as a shared pointer refers to it, even if its bundle has been closed. Layouts set
// such fields by the asset's name: "texture": "icon_gold".
#pragma once

#include <concepts>
#include <memory>
#include <string>
#include <string_view>

#include "engine/core/fields.h"

namespace engine {

class Asset {
public:
    Asset() = default;
    Asset& operator=(const Asset&) = delete;
    virtual ~Asset() = default;

protected:
    Asset(const Asset&) = default;
};

// Finds an asset in the open bundles. The case of the name doesn't matter. Returns null if there is no such
// asset, or if it isn't a T.
std::shared_ptr<Asset> FindAsset(std::string_view name);
template <std::derived_from<Asset> T>
std::shared_ptr<T> FindAsset(std::string_view name) {
    return std::dynamic_pointer_cast<T>(FindAsset(name));
}

template <std::derived_from<Asset> T>
struct FieldTypeOf<std::shared_ptr<T>> {
    static void Read(void* value, const JsonValue& json) {
        std::string name;
        ReadJsonString(json, name);
        auto& asset = *static_cast<std::shared_ptr<T>*>(value);
        asset = FindAsset<T>(name);
        if (!asset && !name.empty()) throw JsonError("no such asset: " + name);
    }
};

}  // namespace engine
