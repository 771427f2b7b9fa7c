#include "client/social/clan/clan_mark_ui.h"

#include "client/data/tables/game_data.h"
#include "engine/scene/class_info.h"
#include "engine/ui/toggle.h"
#include "engine/ui/ui_event.h"

using namespace engine;
using QivData::GameData;

FIELDS(ClanMarkUI, void, symbolTexture, frameTexture, backGroundTexture)
FIELDS(ClanMarkTextureToggle, void, TextureID, uiTextureLoader)
FIELDS(ClanMarkSettingUI, void, _markUI, _clanMarkGrid, _tabs)
METHODS(ClanMarkSettingUI, SetGrid, TextureId)
REGISTER_COMPONENT(ClanMarkUI)
REGISTER_COMPONENT(ClanMarkTextureToggle)
REGISTER_COMPONENT(ClanMarkSettingUI)

namespace {

// The ids in ClanMarkInfo are bytes. Adding this number gives the texture's index in the table of clan marks.
constexpr int kTableOffset = 140000000;

int TableIndexOf(int textureId) { return kTableOffset + textureId; }

const QivData::ClanMarkTable::Info* FindTexture(int index) {
    const auto* marks = GameData::getClanMarkTable();
    return marks ? marks->GetItem(index) : nullptr;
}

}  // namespace

// Shows the three textures of a mark. A layer with an unknown id keeps its texture.
void ClanMarkUI::SetClanMark(int symbolID, int frameID, int bgID) {
    const auto showLayer = [](int id, const Ref<UITextureLoader>& layer) {
        if (const auto* texture = FindTexture(TableIndexOf(id))) layer->SetTexture(texture->Icon_Texture);
    };
    showLayer(symbolID, symbolTexture);
    showLayer(frameID, frameTexture);
    showLayer(bgID, backGroundTexture);
}

void ClanMarkUI::Clear() {
    for (const auto& layer : {symbolTexture, frameTexture, backGroundTexture}) layer->uiTexture->texture = {};
}

// ---- the editor ----

void ClanMarkTextureToggle::Init(int tableIndex, bool isSelected) {
    TextureID = tableIndex;
    if (const auto* texture = FindTexture(tableIndex))
        uiTextureLoader->SetTextureInBundle(texture->Icon_Texture);
    Owner().Get<Toggle>()->isOn = isSelected;
}

// Collects the textures of each layer from the table.
void ClanMarkSettingUI::InitMarkTable() {
    constexpr int kFirstTexture = 1;
    for (int tableIndex = TableIndexOf(kFirstTexture); const auto* texture = FindTexture(tableIndex);
         ++tableIndex) {
        const int layer = texture->ValueType;
        const bool isKnownLayer = layer >= ClanMarkUI::Symbol && layer <= ClanMarkUI::BackGround;
        if (isKnownLayer) _tableIndicesOfLayer[layer].push_back(tableIndex);
    }
}

// Returns the field of `_markInfo` with the texture that is selected for a layer of the mark.
std::uint8_t& ClanMarkSettingUI::SelectedId(int layer) {
    switch (layer) {
        case ClanMarkUI::Symbol:
            return _markInfo.Symbol();
        case ClanMarkUI::Frame:
            return _markInfo.Frame();
        default:
            return _markInfo.Background();
    }
}

void ClanMarkSettingUI::ResetMark() {
    _markInfo = {};
    _markUI->Clear();
    SetGrid(ClanMarkUI::Symbol);
}

void ClanMarkSettingUI::SetGrid(ClanMarkUI::eMarkType type) { OpenLayerTab(type); }

// Opens the tab of a layer of the mark: symbol, frame or background.
void ClanMarkSettingUI::OpenLayerTab(int layer) {
    SelectTabOf(layer);
    ShowTexturesOf(layer);
}

void ClanMarkSettingUI::SelectTabOf(int layer) {
    const int selectedTab = layer - ClanMarkUI::Symbol;  // the first tab is for the symbol
    for (std::size_t i = 0; i < _tabs.size(); ++i) _tabs[i]->SetSelect(static_cast<int>(i) == selectedTab);
}

// Shows a toggle for each texture that the layer can have. Toggles that aren't needed are hidden.
void ClanMarkSettingUI::ShowTexturesOf(int layer) {
    const std::vector<int>& tableIndices = _tableIndicesOfLayer[layer];
    const int selectedIndex = TableIndexOf(SelectedId(layer));
    std::size_t next = 0;
    for (const auto& toggle : _clanMarkGrid->FindAllInDescendants<ClanMarkTextureToggle>()) {
        const bool hasTexture = next < tableIndices.size();
        toggle->Owner().SetActive(hasTexture);
        if (hasTexture) toggle->Init(tableIndices[next], tableIndices[next] == selectedIndex);
        ++next;
    }
}

// Puts the texture that the player has selected into the mark. `TextureID` is the texture's index in the
// table. The mark stores the index as a byte, without the offset that all indices have in common.
void ClanMarkSettingUI::TextureId() {
    const auto toggle = UiEvent::Sender<Toggle>();
    if (!toggle->isOn) return;
    const int tableIndex = toggle->Owner().Get<ClanMarkTextureToggle>()->TextureID;
    const auto* texture = FindTexture(tableIndex);
    if (!texture) return;
    SelectedId(texture->ValueType) = static_cast<std::uint8_t>(tableIndex - kTableOffset);
    _markUI->SetClanMark(_markInfo);
}
