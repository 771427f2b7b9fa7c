// Keeps the textures of icons and other images that have been loaded from asset bundles, by their names.
//
//     Define::TextureMgr().Download(icon, {this, &Cell::ShowIcon});
//     // In ShowIcon():
//     texture = Define::TextureMgr().GetTexture(engine::ToLower(icon));
#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "engine/core/signal.h"

namespace engine {
class Asset;
class Texture;
}  // namespace engine

class TextureManager : public engine::Object {
public:
    using Texture = std::shared_ptr<engine::Texture>;

    // Textures that Download() or DownloadBundle() has loaded are found by their names in lower case.
    bool IsExist(const std::string& name) const { return TexturePool.contains(name); }
    Texture GetTexture(const std::string& name) const;

    // Loads a texture from an open bundle. Returns null if the texture is loaded already or doesn't exist.
    Texture AddTexture(const std::string& name);
    Texture AddTexture(const std::string& name, const std::string& bundleName);

    // Opens the texture's bundle, downloading it if necessary, and loads the texture. The handler always
    // runs: at once if the texture is loaded already, otherwise when loading has ended, even if it has
    // failed.
    void Download(const std::string& textureName, engine::Handler<> onFinished);
    void DownloadBundle(const std::string& bundleName, const std::string& textureName,
                        engine::Handler<> onFinished);

    void DisposePool() { TexturePool.clear(); }

    static Texture DuplicateTexture(const Texture& source);  // a copy that can be modified

private:
    Texture AddAsset(const std::string& name, const std::shared_ptr<engine::Asset>& asset);

    std::unordered_map<std::string, Texture> TexturePool;
};
