#include "client/data/texture_manager.h"

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "engine/assets/texture.h"
#include "engine/core/text.h"

namespace {
constexpr int kContentPriority = 256;  // the loader may close the bundles after use
}

TextureManager::Texture TextureManager::GetTexture(const std::string& _fileName) const {
    const auto found = TexturePool.find(_fileName);
    return found == TexturePool.end() ? nullptr : found->second;
}

// Keeps an asset if it is a texture. Returns null otherwise.
TextureManager::Texture TextureManager::AddAsset(const std::string& name,
                                                 const std::shared_ptr<engine::Asset>& asset) {
    auto texture = std::dynamic_pointer_cast<engine::Texture>(asset);
    if (texture) TexturePool[name] = texture;
    return texture;
}

TextureManager::Texture TextureManager::AddTexture(const std::string& _fileName) {
    if (IsExist(_fileName)) return nullptr;
    return AddAsset(_fileName, Define::QivDataLoader()->GetAsset(_fileName));
}

TextureManager::Texture TextureManager::AddTexture(const std::string& _fileName,
                                                   const std::string& _bundleName) {
    if (IsExist(_fileName)) return nullptr;
    return AddAsset(_fileName, Define::QivDataLoader()->GetAsset(_fileName, _bundleName));
}

// Loads a texture by its name in the list of assets, and then calls the handler.
void TextureManager::Download(const std::string& _key, engine::Handler<> _action) {
    const std::string name = engine::ToLower(_key);
    if (name.empty() || IsExist(name)) return _action();
    const auto onBundleOpened = [this, name, _action] {
        AddTexture(name);
        _action();
    };
    Define::QivDataLoader()->LoadResourceBundle(name, {this, onBundleOpened}, kContentPriority);
}

// Loads a texture from a certain bundle, and then calls the handler.
void TextureManager::DownloadBundle(const std::string& _bundleName, const std::string& _texName,
                                    engine::Handler<> _action) {
    const std::string name = engine::ToLower(_texName);
    if (_bundleName.empty() || IsExist(name)) return _action();
    const auto onBundleOpened = [this, name, _bundleName, _action] {
        AddTexture(name, _bundleName);
        _action();
    };
    Define::QivDataLoader()->LoadResourceBundle(_bundleName, {this, onBundleOpened}, kContentPriority);
}

TextureManager::Texture TextureManager::DuplicateTexture(const Texture& source) {
    return source ? std::make_shared<engine::Texture>(*source) : nullptr;
}
