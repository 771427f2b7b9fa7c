// Icons and pictures that lie one by one in bundles, kept by name once they have come.
//
//     Define::TextureMgr().Download(icon, {this, &Cell::ShowIcon});   // then GetTexture(lower-case name)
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

    // These two compare the name as it is; the downloads keep it in lower case.
    bool IsExist(const std::string& _fileName) const { return TexturePool.contains(_fileName); }
    Texture GetTexture(const std::string& _fileName) const;

    // Take it out of an open bundle. None if it is there already, or no such texture is.
    Texture AddTexture(const std::string& _fileName);
    Texture AddTexture(const std::string& _fileName, const std::string& _bundleName);

    // The handler is called in the end, also when the texture can't be had; at once if it is here.
    void Download(const std::string& _key, engine::Handler<> _action);
    void DownloadBundle(const std::string& _bundleName, const std::string& _texName,
                        engine::Handler<> _action);

    void DisposePool() { TexturePool.clear(); }

    static Texture DuplicateTexture(const Texture& source);  // to be changed without changing the other

private:
    Texture Add(const std::string& name, const std::shared_ptr<engine::Asset>& asset);

    std::unordered_map<std::string, Texture> TexturePool;
};
