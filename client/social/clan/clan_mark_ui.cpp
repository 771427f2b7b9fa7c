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

constexpr int kFirstRow = 140000000;  // marks are a byte: the number of a row above this one

const QivData::ClanMarkTable::Info* RowOf(int id) {
    const auto* marks = GameData::getClanMarkTable();
    return marks ? marks->GetItem(id) : nullptr;
}

}  // namespace

void ClanMarkUI::SetClanMark(int symbolID, int frameID, int bgID) {
    const auto show = [](int id, const Ref<UITextureLoader>& layer) {
        if (const auto* row = RowOf(kFirstRow + id)) layer->SetTexture(row->Icon_Texture);
    };
    show(symbolID, symbolTexture);
    show(frameID, frameTexture);
    show(bgID, backGroundTexture);
}

void ClanMarkUI::Clear() {
    for (const auto& layer : {symbolTexture, frameTexture, backGroundTexture}) layer->uiTexture->texture = {};
}

// ---- choosing one ----

void ClanMarkTextureToggle::Init(int id, bool isChosen) {
    TextureID = id;
    if (const auto* row = RowOf(id)) uiTextureLoader->SetTextureInBundle(row->Icon_Texture);
    Owner().Get<Toggle>()->on = isChosen;
}

void ClanMarkSettingUI::InitMarkTable() {
    for (int id = kFirstRow + 1; const auto* row = RowOf(id); ++id)
        if (row->ValueType > 0 && row->ValueType < 4) _idLists[row->ValueType].push_back(id);
}

std::uint8_t& ClanMarkSettingUI::LayerID(int type) {
    return type == ClanMarkUI::Symbol ? _markInfo.M : type == ClanMarkUI::Frame ? _markInfo.F : _markInfo.BG;
}

void ClanMarkSettingUI::ResetMark() {
    _markInfo = {};
    _markUI->Clear();
    SetGrid(ClanMarkUI::Symbol);
}

void ClanMarkSettingUI::SetGrid(ClanMarkUI::eMarkType type) {
    for (std::size_t i = 0; i < _tabs.size(); ++i)
        _tabs[i]->SetSelect(static_cast<int>(i) + ClanMarkUI::Symbol == type);
    const auto& ids = _idLists[type];
    std::size_t next = 0;
    for (const auto& cell : _clanMarkGrid->FindAllInDescendants<ClanMarkTextureToggle>()) {
        cell->Owner().SetActive(next < ids.size());
        if (next < ids.size()) cell->Init(ids[next], ids[next] == kFirstRow + LayerID(type));
        ++next;
    }
}

void ClanMarkSettingUI::TextureId() {
    const auto toggle = UiEvent::Sender<Toggle>();
    if (!toggle->on) return;
    const int id = toggle->Owner().Get<ClanMarkTextureToggle>()->TextureID;
    const auto* row = RowOf(id);
    if (!row) return;
    LayerID(row->ValueType) = static_cast<std::uint8_t>(id - kFirstRow);
    _markUI->SetClanMark(_markInfo);
}
