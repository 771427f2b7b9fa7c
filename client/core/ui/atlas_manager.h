// The downloaded atlases by name, for sprites whose atlas is chosen at run time. The list outlives scenes and
// needs no AtlasManager in the scene.
#pragma once

#include <string>

#include "engine/ui/atlas.h"
#include "engine/ui/sprite.h"

class AtlasManager : public engine::Component {
public:
    static constexpr const char* kRankAtlas = "atlas_rank_ko_obj";  // the images of the rank badges

    HAS_FIELDS(AtlasManager)

    static engine::Ref<engine::Atlas> GetAtlas(const std::string& key);  // null if there is no such atlas
    // Adds the atlases that were downloaded before the login. The atlas with the common images becomes the
    // default of all sprites.
    static void AddDownloadedAtlases();
    // Replaces an atlas that has the same key.
    static void Add(const std::string& atlasName, const engine::Ref<engine::Atlas>& atlas);

    // Gives a sprite another atlas, and another image if `spriteName` is given. Logs an error if the atlas or
    // the image doesn't exist.
    static void SetSprite(const std::string& atlasName, engine::Sprite& sprite);
    static void SetSprite(const std::string& atlas, const std::string& spriteName, engine::Sprite& sprite);
};

// Gives the sprite `uiSprite` the atlas with the common images, whatever `atlasName` says.
class UISpriteLoader : public engine::Component {
public:
    std::string atlasName = "Atlas_ver2";
    engine::Ref<engine::Sprite> uiSprite;
    HAS_FIELDS(UISpriteLoader)

    void UpdateSprite();

private:
    void OnCreated() override { UpdateSprite(); }
};
