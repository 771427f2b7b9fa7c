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
    const auto* map = GameData::getResourcesTable();
    if (const auto* entry = map && !key.empty() ? map->GetData(key) : nullptr)
        SetTextureInBundle(entry->Name);
}

void UITextureLoader::SetTextureInBundle(const std::string& key) {
    const auto* map = GameData::getResourcesTable();
    const auto* entry = map && !key.empty() ? map->GetData(key) : nullptr;
    if (!entry) return;
    textureName = key;
    const bool shown = Show();
    ShowLoadingProgress(!shown);
    if (!shown)
        Define::TextureMgr().DownloadBundle(entry->QivABData, key, {this, [this, key] { OnLoadDone(key); }});
}

// Whatever was asked for later holds.
void UITextureLoader::OnLoadDone(const std::string& key) {
    if (key != textureName) return;
    Show();
    ShowLoadingProgress(false);
}

bool UITextureLoader::Show() {
    const auto texture = Define::TextureMgr().GetTexture(ToLower(textureName));
    if (texture && spriteRenderer) return spriteRenderer->texture = texture, true;
    if (!texture || !uiTexture) return false;
    if (basedOnHeightValue < 0) basedOnHeightValue = uiTexture->size.y;
    uiTexture->texture = texture;
    uiTexture->aspect = Picture::Aspect::Free;
    uiTexture->SizeToPicture();
    uiTexture->aspect = fitOption;
    if (fitOption == Picture::Aspect::BasedOnWidth && fitHeightWidthValue != -1)
        uiTexture->size.x = static_cast<float>(fitHeightWidthValue);
    if (fitOption == Picture::Aspect::BasedOnHeight)
        uiTexture->size.y =
            fitHeightWidthValue == -1 ? basedOnHeightValue : static_cast<float>(fitHeightWidthValue);
    uiTexture->SetEnabled(true);
    return true;
}

void UITextureLoader::ShowLoadingProgress(bool loading) {
    if (!root) return;
    root->from = root->Value();
    root->to = loading ? 1 : 0;
    root->Restart();
    if (!loadingMark) return;
    loadingMark->SetEnabled(loading);
    if (loading) loadingMark->Restart();
}
