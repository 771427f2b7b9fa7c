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

const QivData::ClanMarkTable::Info* FindRow(int index) {
    const auto* marks = GameData::getClanMarkTable();
    return marks ? marks->GetItem(index) : nullptr;
}

}  // namespace

// Shows the three textures of a mark. A layer with an unknown id keeps its texture.
void ClanMarkUI::SetClanMark(int symbolID, int frameID, int bgID) {
    const auto showLayer = [](int id, const Ref<UITextureLoader>& layer) {
        if (const auto* row = FindRow(kTableOffset + id)) layer->SetTexture(row->Icon_Texture);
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

// Sorts the rows of the table by the layer that they belong to.
void ClanMarkSettingUI::InitMarkTable() {
    for (int index = kTableOffset + 1; const auto* row = FindRow(index); ++index) {
        const int layer = row->ValueType;
        if (layer >= ClanMarkUI::Symbol && layer <= ClanMarkUI::BackGround) _idLists[layer].push_back(index);
    }
}

// Returns the field of `_markInfo` with the texture that is selected for a layer of the mark.
std::uint8_t& ClanMarkSettingUI::SelectedId(int type) {
    switch (type) {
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

// Opens the tab of a layer: shows a toggle for each texture that the layer can have. A clan's mark has three
// layers: symbol, frame and background.
void ClanMarkSettingUI::SetGrid(ClanMarkUI::eMarkType type) {
    for (std::size_t i = 0; i < _tabs.size(); ++i) {
        const int tabType = static_cast<int>(i) + ClanMarkUI::Symbol;
        _tabs[i]->SetSelect(tabType == type);
    }
    const std::vector<int>& rowIndices = _idLists[type];
    const int selectedRow = kTableOffset + SelectedId(type);
    std::size_t next = 0;
    for (const auto& toggle : _clanMarkGrid->FindAllInDescendants<ClanMarkTextureToggle>()) {
        const bool hasTexture = next < rowIndices.size();
        toggle->Owner().SetActive(hasTexture);
        if (hasTexture) toggle->Init(rowIndices[next], rowIndices[next] == selectedRow);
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
