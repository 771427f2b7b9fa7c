// Shows a picture by its name, and a loading mark until it has come.
#pragma once

#include <string>

#include "engine/render/renderer.h"
#include "engine/ui/picture.h"
#include "engine/ui/tweens.h"

class UITextureLoader : public engine::Component {
public:
    engine::Ref<engine::Picture> uiTexture;
    engine::Ref<engine::SpriteRenderer> spriteRenderer;  // in the world; shows it instead if there is one
    engine::Ref<engine::AlphaTween> root;                // of the loading mark
    engine::Ref<engine::Tween> loadingMark;              // turns
    engine::Picture::Aspect fitOption = engine::Picture::Aspect::BasedOnHeight;
    int fitHeightWidthValue = -1;  // the width or height it gets; -1 keeps the one it has
    HAS_FIELDS(UITextureLoader)

    void SetTexture(const std::string& key);          // a name of the resources map
    void SetTextureInBundle(const std::string& key);  // the name of an asset

private:
    void OnLoadDone(const std::string& key);
    bool Show();
    void ShowLoadingProgress(bool loading);

    std::string textureName;  // what was asked for last
    float basedOnHeightValue = -1;
};
