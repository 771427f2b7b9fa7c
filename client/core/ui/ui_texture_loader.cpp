#include "client/core/ui/ui_texture_loader.h"

#include "client/core/define.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

FIELDS(UITextureLoader, void, uiTexture, spriteRenderer, root, loadingMark, fitOption, fitHeightWidthValue)
REGISTER_COMPONENT(UITextureLoader)

void UITextureLoader::SetTexture(const std::string& key) {
    const auto* resources = GameData::getResourcesTable();
    const auto* resource = resources && !key.empty() ? resources->GetData(key) : nullptr;
    if (resource) SetTextureInBundle(resource->Name);
}

// Shows the texture at once if it is loaded already, otherwise when its bundle has been downloaded.
void UITextureLoader::SetTextureInBundle(const std::string& key) {
    const auto* resources = GameData::getResourcesTable();
    const auto* resource = resources && !key.empty() ? resources->GetData(key) : nullptr;
    if (!resource) return;
    textureName = key;
    const bool isLoaded = ShowTexture();
    ShowLoadingProgress(!isLoaded);
    if (isLoaded) return;
    const auto onDownloaded = [this, key] { OnLoadDone(key); };
    Define::TextureMgr().DownloadBundle(resource->BundleName(), key, {this, onDownloaded});
}

void UITextureLoader::OnLoadDone(const std::string& key) {
    const bool isLastRequest = key == textureName;
    if (!isLastRequest) return;
    ShowTexture();
    ShowLoadingProgress(false);
}

// Shows the requested texture on the sprite renderer or, if there is none, on the picture. Returns false if
// the texture isn't loaded yet, or if there is neither a sprite renderer nor a picture.
bool UITextureLoader::ShowTexture() {
    // The names of textures are stored in lower case.
    const auto texture = Define::TextureMgr().GetTexture(ToLower(textureName));
    if (!texture) return false;
    if (spriteRenderer)
        spriteRenderer->texture = texture;
    else if (uiTexture)
        ShowOnPicture(texture);
    return spriteRenderer || uiTexture;
}

// Each texture changes the picture's size, so the height in the layout is stored before the first one.
void UITextureLoader::ShowOnPicture(const std::shared_ptr<Texture>& texture) {
    auto& heightInLayout = basedOnHeightValue;
    const bool isFirstTexture = heightInLayout < 0;
    if (isFirstTexture) heightInLayout = uiTexture->size.y;
    uiTexture->texture = texture;
    FitToWidthOrHeight();
    uiTexture->SetEnabled(true);
}

// Gives the widget the width or the height that the layout asks for. The other side follows from the
// texture's proportions.
void UITextureLoader::FitToWidthOrHeight() {
    const auto& heightInLayout = basedOnHeightValue;
    uiTexture->aspect = Picture::Aspect::Free;
    uiTexture->SizeToTexture();
    uiTexture->aspect = fitOption;
    const bool hasFixedSize = fitHeightWidthValue != -1;
    const auto fixedSize = static_cast<float>(fitHeightWidthValue);
    if (fitOption == Picture::Aspect::BasedOnWidth && hasFixedSize) uiTexture->size.x = fixedSize;
    if (fitOption == Picture::Aspect::BasedOnHeight)
        uiTexture->size.y = hasFixedSize ? fixedSize : heightInLayout;
}

// Fades the loading indicator in or out. It rotates while it is visible.
void UITextureLoader::ShowLoadingProgress(bool isLoading) {
    const auto& fadeTween = root;
    if (!fadeTween) return;
    fadeTween->from = fadeTween->Value();
    fadeTween->to = isLoading ? 1 : 0;
    fadeTween->Restart();
    if (!loadingMark) return;
    loadingMark->SetEnabled(isLoading);
    if (isLoading) loadingMark->Restart();
}
