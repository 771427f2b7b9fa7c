/*
 * Looks up atlases in a map that belongs to the global objects, so the methods of AtlasManager
 * work without an instance. AddDownloadedAtlases fills the map through Add, and both forms of
 * SetSprite read it through GetAtlas, so a sprite can only get an atlas that was added before.
 * UISpriteLoader asks for the common atlas as soon as it is created.
 */
#include "client/core/ui/atlas_manager.h"

#include <unordered_map>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "engine/assets/template.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(AtlasManager, void)
FIELDS(UISpriteLoader, void, atlasName, uiSprite)
METHODS(UISpriteLoader, UpdateSprite)
REGISTER_COMPONENT(AtlasManager)
REGISTER_COMPONENT(UISpriteLoader)

namespace {

constexpr const char* kCommonAtlas = "atlas_ver2";

struct State {
    std::unordered_map<std::string, Ref<Atlas>> dic;  // by name, in lower case
};

}  // namespace

// Compares the key as it is: "atlas_ver2" finds the common atlas, but "Atlas_ver2" finds nothing.
Ref<Atlas> AtlasManager::GetAtlas(const std::string& key) {
    const auto& dic = GlobalObjects::Get<State>().dic;
    const auto found = dic.find(key);
    return found == dic.end() ? nullptr : found->second;
}

void AtlasManager::Add(const std::string& atlasName, const Ref<Atlas>& atlas) {
    // A null atlas is dropped, so it can't overwrite an entry that is already there.
    if (atlas) GlobalObjects::Get<State>().dic[atlasName] = atlas;
}

void AtlasManager::AddDownloadedAtlases() {
    for (const char* name : {kCommonAtlas, kRankAtlas})
        if (const auto atlasTemplate = Define::QivDataLoader()->GetAsset<Template>(name))
            Add(name, atlasTemplate->root->Get<Atlas>());
    // Asks the map, not the loop above, so the default stays unchanged if the common atlas was
    // never added.
    if (const auto commonAtlas = GetAtlas(kCommonAtlas)) Atlas::defaultAtlas = commonAtlas;
}

// Gives the sprite another atlas. The sprite keeps the name of its image, so the new atlas must have an
// image of that name.
void AtlasManager::SetSprite(const std::string& atlasName, Sprite& sprite) {
    const std::string key = ToLower(atlasName);
    const auto atlas = GetAtlas(key);
    if (!atlas) return QivLog::LogError("not found atlas " + key);
    // Both checks come before the assignment, so a failed call leaves the sprite as it was.
    if (!atlas->Find(sprite.name)) return QivLog::LogError("not found sprite name " + sprite.name);
    sprite.atlas = atlas;
}

void AtlasManager::SetSprite(const std::string& atlas, const std::string& spriteName, Sprite& sprite) {
    const auto newAtlas = GetAtlas(atlas);
    if (!newAtlas) return QivLog::LogError("not found atlas " + atlas);
    sprite.atlas = newAtlas;
    if (!newAtlas->Find(spriteName)) return QivLog::LogError("not found sprite name " + spriteName);
    sprite.name = spriteName;
}

void UISpriteLoader::UpdateSprite() {
    if (uiSprite) AtlasManager::SetSprite(kCommonAtlas, *uiSprite);
}
