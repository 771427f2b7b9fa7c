// The atlases of the content by key, for sprites that learn at run time which one they show. They stay known
// from scene to scene, whether a scene holds an AtlasManager or not.
#pragma once

#include <string>

#include "engine/ui/atlas.h"
#include "engine/ui/sprite.h"

class AtlasManager : public engine::Component {
public:
    HAS_FIELDS(AtlasManager)

    static engine::Ref<engine::Atlas> GetAtlas(const std::string& key);  // none if there is no such atlas
    static void
    AddDownloadedAtlases();  // those that were downloaded; sprites that name none use the common one
    static void Add(const std::string& _key, const engine::Ref<engine::Atlas>& _atlas);  // the last one holds

    // Leaves the sprite's picture as it is, with a line in the log, when the atlas lacks what it shows.
    static void SetSprite(const std::string& atlasName, engine::Sprite& sprite);
    static void SetSprite(const std::string& atlas, const std::string& spriteName, engine::Sprite& sprite);
};

// Gives its sprite the common atlas, whichever the layout names.
class UISpriteLoader : public engine::Component {
public:
    std::string atlasName = "Atlas_ver2";
    engine::Ref<engine::Sprite> uiSprite;
    HAS_FIELDS(UISpriteLoader)

    void UpdateSprite();

private:
    void OnCreated() override { UpdateSprite(); }
};
