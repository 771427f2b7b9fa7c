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

// The ids in ClanMarkInfo are bytes. Adding this number gives the index of the row in the table of clan
// marks.
constexpr int kTableOffset = 140000000;

int RowOf(int textureId) { return kTableOffset + textureId; }

const QivData::ClanMarkTable::Info* FindRow(int index) {
    const auto* marks = GameData::getClanMarkTable();
    return marks ? marks->GetItem(index) : nullptr;
}

}  // namespace

// Shows the three textures of a mark. A layer with an unknown id keeps its texture.
void ClanMarkUI::SetClanMark(int symbolID, int frameID, int bgID) {
    const auto showLayer = [](int id, const Ref<UITextureLoader>& layer) {
        if (const auto* row = FindRow(RowOf(id))) layer->SetTexture(row->Icon_Texture);
    };
    showLayer(symbolID, symbolTexture);
    showLayer(frameID, frameTexture);
    showLayer(bgID, backGroundTexture);
}

void ClanMarkUI::Clear() {
    for (const auto& layer : {symbolTexture, frameTexture, backGroundTexture}) layer->uiTexture->texture = {};
}

// ---- the editor ----

void ClanMarkTextureToggle::Init(int rowIndex, bool isSelected) {
    TextureID = rowIndex;
    if (const auto* row = FindRow(rowIndex)) uiTextureLoader->SetTextureInBundle(row->Icon_Texture);
    Owner().Get<Toggle>()->isOn = isSelected;
}

// Collects the rows of the table in one list for each layer.
void ClanMarkSettingUI::InitMarkTable() {
    constexpr int kFirstTexture = 1;
    for (int rowIndex = RowOf(kFirstTexture); const auto* row = FindRow(rowIndex); ++rowIndex) {
        const int layer = row->ValueType;
        const bool isKnownLayer = layer >= ClanMarkUI::Symbol && layer <= ClanMarkUI::BackGround;
        if (isKnownLayer) _textureRows[layer].push_back(rowIndex);
    }
}

// Returns the field of `_markInfo` with the texture that is selected for a layer of the mark.
std::uint8_t& ClanMarkSettingUI::SelectedId(int layer) {
    switch (layer) {
        case ClanMarkUI::Symbol:
            return _markInfo.M;  // symbol
        case ClanMarkUI::Frame:
            return _markInfo.F;  // frame
        default:
            return _markInfo.BG;  // background
    }
}

void ClanMarkSettingUI::ResetMark() {
    _markInfo = {};
    _markUI->Clear();
    SetGrid(ClanMarkUI::Symbol);
}

void ClanMarkSettingUI::SetGrid(ClanMarkUI::eMarkType type) { OpenLayerTab(type); }

// Shows a toggle for each texture that a layer of the mark can have. The layers are symbol, frame and
// background.
void ClanMarkSettingUI::OpenLayerTab(int layer) {
    for (std::size_t i = 0; i < _tabs.size(); ++i) {
        const int layerOfTab = static_cast<int>(i) + ClanMarkUI::Symbol;  // the first tab is for the symbol
        _tabs[i]->SetSelect(layerOfTab == layer);
    }
    const std::vector<int>& textureRows = _textureRows[layer];
    const int selectedRow = RowOf(SelectedId(layer));
    std::size_t next = 0;
    for (const auto& toggle : _clanMarkGrid->FindAllInDescendants<ClanMarkTextureToggle>()) {
        const bool hasTexture = next < textureRows.size();
        toggle->Owner().SetActive(hasTexture);
        if (hasTexture) toggle->Init(textureRows[next], textureRows[next] == selectedRow);
        ++next;
    }
}

// The player has selected a texture: puts it into the mark. `TextureID` is a row of the table; the mark
// stores it as a byte, without the offset that all rows have in common.
void ClanMarkSettingUI::TextureId() {
    const auto toggle = UiEvent::Sender<Toggle>();
    if (!toggle->isOn) return;
    const int rowIndex = toggle->Owner().Get<ClanMarkTextureToggle>()->TextureID;
    const auto* row = FindRow(rowIndex);
    if (!row) return;
    SelectedId(row->ValueType) = static_cast<std::uint8_t>(rowIndex - kTableOffset);
    _markUI->SetClanMark(_markInfo);
}
