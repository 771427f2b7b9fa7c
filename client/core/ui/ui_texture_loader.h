// Downloads a texture by its name and shows it. A loading indicator is visible until then.
#pragma once

#include <string>

#include "engine/render/renderer.h"
#include "engine/ui/picture.h"
#include "engine/ui/tweens.h"

class UITextureLoader : public engine::Component {
public:
    // The texture is shown by the sprite renderer if there is one, otherwise by the picture.
    engine::Ref<engine::Picture> uiTexture;
    engine::Ref<engine::SpriteRenderer> spriteRenderer;
    engine::Ref<engine::AlphaTween> root;    // fades the loading indicator
    engine::Ref<engine::Tween> loadingMark;  // rotates the loading indicator
    engine::Picture::Aspect fitOption = engine::Picture::Aspect::BasedOnHeight;
    int fitHeightWidthValue = -1;  // width or height, depending on fitOption; -1 keeps the present one
    HAS_FIELDS(UITextureLoader)

    // Both do the same: they show the texture with this name in the resources table.
    void SetTexture(const std::string& key);
    void SetTextureInBundle(const std::string& key);

private:
    void OnLoadDone(const std::string& key);
    bool ShowTexture();
    void ShowOnPicture(const std::shared_ptr<engine::Texture>& texture);
    void FitToWidthOrHeight();
    void ShowLoadingProgress(bool isLoading);

    std::string textureName;        // the texture that was requested last
    float basedOnHeightValue = -1;  // height of uiTexture in the layout; -1 until the first texture is shown
};
