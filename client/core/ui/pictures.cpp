// Widgets that show downloaded pictures, and the notch.
#include "client/core/define.h"
#include "client/core/ui/anchor_safe_area.h"
#include "client/core/ui/atlas_manager.h"
#include "client/core/ui/rank_ui.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/data/tables/game_data.h"
#include "client/data/texture_manager.h"
#include "engine/assets/texture.h"
#include "engine/core/text.h"
#include "engine/render/screen.h"
#include "engine/scene/class_info.h"

using namespace engine;
using QivData::GameData;

// Rank badges and pictures both start from a row in a GameData table, and a missing table or row
// leaves the widget as it was. A picture that can't be shown at once goes through a bundle
// download, whose callback tries again; textureName holds the latest request and links the two
// steps. The notch component works separately: it shifts a ScreenAnchor sideways, and only when
// the safe area has changed.
FIELDS(RankUI, void, RankImage, RankStepImage)
FIELDS(UITextureLoader, void, uiTexture, spriteRenderer, root, loadingMark, fitOption, fitHeightWidthValue)
FIELDS(AnchorSafeArea, void)
REGISTER_COMPONENT(RankUI)
REGISTER_COMPONENT(UITextureLoader)
REGISTER_COMPONENT(AnchorSafeArea)

// ---- the rank badge ----

void RankUI::Init() {
    RankImage->name.clear();
    RankStepImage->name.clear();
}

void RankUI::UpdateUI(int exp) {
    const auto* table = GameData::getExpInfoTable();
    Show(table ? table->LevelOf(exp) : nullptr);
}

void RankUI::ShowLevel(int level) {
    const auto* table = GameData::getExpInfoTable();
    Show(table ? table->Level(level) : nullptr);
}

void RankUI::Show(const QivData::ExpInfoTable::Info* row) {
    if (!row) return;
    // Without the atlas, the names below are still set and the images keep the atlas they had.
    if (const auto badges = AtlasManager::GetAtlas("atlas_rank_ko_obj"))
        RankImage->atlas = RankStepImage->atlas = badges;
    RankImage->name = row->Rank_Icon;
    RankStepImage->name = row->Step_Icon;
}

// ---- pictures ----

void UITextureLoader::SetTexture(const std::string& key) {
    const auto* map = GameData::getResourcesTable();
    // The row's Name serves as a key into the same table again, so it needs a row of its own.
    if (const auto* entry = map && !key.empty() ? map->GetData(key) : nullptr)
        SetTextureInBundle(entry->Name);
}

void UITextureLoader::SetTextureInBundle(const std::string& key) {
    const auto* map = GameData::getResourcesTable();
    const auto* entry = map && !key.empty() ? map->GetData(key) : nullptr;
    if (!entry) return;
    // Must be set before Show, which reads it, and before the download, whose callback compares it
    // with its own key.
    textureName = key;
    const bool shown = Show();
    ShowLoadingProgress(!shown);
    if (!shown)
        Define::TextureMgr().DownloadBundle(entry->QivABData, key, {this, [this, key] { OnLoadDone(key); }});
}

// Whatever was asked for later holds.
void UITextureLoader::OnLoadDone(const std::string& key) {
    // If A and then B are requested, the end of A's download changes nothing, and the loading
    // display stays until B is done.
    if (key != textureName) return;
    Show();
    ShowLoadingProgress(false);
}

// Returns false if the texture isn't loaded or no widget can take it. A sprite renderer takes
// precedence over uiTexture.
bool UITextureLoader::Show() {
    const auto texture = Define::TextureMgr().GetTexture(ToLower(textureName));
    if (texture && spriteRenderer) return spriteRenderer->texture = texture, true;
    if (!texture || !uiTexture) return false;
    // Keeps the height from before the first resize; a negative value means that none is stored
    // yet.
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
    // Starting at the current value avoids a jump when the direction changes midway.
    root->from = root->Value();
    root->to = loading ? 1 : 0;
    root->Restart();
    if (!loadingMark) return;
    loadingMark->SetEnabled(loading);
    if (loading) loadingMark->Restart();
}

// ---- the notch ----

void AnchorSafeArea::OnCreated() {
    _anchor = Owner().Get<ScreenAnchor>();
    if (!_anchor) Owner().SetActive(false);
}

void AnchorSafeArea::UpdateAnchorSafeArea() {
    using Side = ScreenAnchor::Side;
    const Screen& screen = Screen::Now();
    if (!_anchor || safeArea == screen.safe) return;
    safeArea = screen.safe;
    // Insets below the limit count as no notch.
    const auto clear = [](float notch) { return notch < PIXEL_OVER_LIMIT ? 0 : notch; };
    switch (_anchor->side) {
        case Side::BottomLeft:
        case Side::Left:
        case Side::TopLeft:
            _anchor->offset.x = clear(safeArea.low.x);
            break;
        case Side::TopRight:
        case Side::Right:
        case Side::BottomRight:
            // With a width of 2400 and a safe area ending at 2320, the inset is 80 and the offset
            // -80, if 80 reaches the limit.
            _anchor->offset.x = -clear(screen.size.x - safeArea.high.x);
            break;
        default:
            break;
    }
    _anchor->Apply();
}
