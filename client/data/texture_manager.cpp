#include "client/data/texture_manager.h"

#include "client/core/define.h"
#include "client/data/qiv_data_loader.h"
#include "engine/assets/texture.h"
#include "engine/core/text.h"

namespace {
constexpr int kContentPriority = 256;  // the streaming loader closes bundles of this priority after use
}

TextureManager::Texture TextureManager::GetTexture(const std::string& name) const {
    const auto found = TexturePool.find(name);
    return found == TexturePool.end() ? nullptr : found->second;
}

// Keeps an asset if it is a texture. Returns null otherwise.
TextureManager::Texture TextureManager::AddAsset(const std::string& name,
                                                 const std::shared_ptr<engine::Asset>& asset) {
    auto texture = std::dynamic_pointer_cast<engine::Texture>(asset);
    if (texture) TexturePool[name] = texture;
    return texture;
}

TextureManager::Texture TextureManager::AddTexture(const std::string& name) {
    if (IsExist(name)) return nullptr;
    return AddAsset(name, Define::QivDataLoader()->GetAsset(name));
}

TextureManager::Texture TextureManager::AddTexture(const std::string& name, const std::string& bundleName) {
    if (IsExist(name)) return nullptr;
    return AddAsset(name, Define::QivDataLoader()->GetAsset(name, bundleName));
}

// Loads a texture by its name in the list of assets, and then calls the handler.
void TextureManager::Download(const std::string& textureName, engine::Handler<> onFinished) {
    const std::string name = engine::ToLower(textureName);
    if (name.empty() || IsExist(name)) return onFinished();
    const auto onBundleOpened = [this, name, onFinished] {
        AddTexture(name);
        onFinished();
    };
    Define::QivDataLoader()->LoadResourceBundle(name, {this, onBundleOpened}, kContentPriority);
}

// Loads a texture from a certain bundle, and then calls the handler.
void TextureManager::DownloadBundle(const std::string& bundleName, const std::string& textureName,
                                    engine::Handler<> onFinished) {
    const std::string name = engine::ToLower(textureName);
    if (bundleName.empty() || IsExist(name)) return onFinished();
    const auto onBundleOpened = [this, name, bundleName, onFinished] {
        AddTexture(name, bundleName);
        onFinished();
    };
    Define::QivDataLoader()->LoadResourceBundle(bundleName, {this, onBundleOpened}, kContentPriority);
}

TextureManager::Texture TextureManager::DuplicateTexture(const Texture& source) {
    return source ? std::make_shared<engine::Texture>(*source) : nullptr;
}
