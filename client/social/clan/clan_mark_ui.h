// Clan marks consist of three layers: a symbol in a frame on a background. The textures of the layers are
// listed in the table of clan marks.
#pragma once

#include <array>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/net/protocol/clan_protocol.h"

// Shows a clan mark.
class ClanMarkUI : public engine::Component {
public:
    enum eMarkType : int { Symbol = 1, Frame, BackGround };

    engine::Ref<UITextureLoader> symbolTexture, frameTexture, backGroundTexture;
    HAS_FIELDS(ClanMarkUI)

    void SetClanMark(int symbolID, int frameID, int bgID);  // layers with unknown ids stay unchanged
    void SetClanMark(const QivServerCommon::ClanProtocol::ClanMarkInfo& mark) {
        SetClanMark(mark.Symbol(), mark.Frame(), mark.Background());
    }
    void Clear();
};

// A toggle that selects one texture for a layer.
class ClanMarkTextureToggle : public engine::Component {
public:
    int TextureID = 0;  // the texture's index in the table of clan marks
    engine::Ref<UITextureLoader> uiTextureLoader;
    HAS_FIELDS(ClanMarkTextureToggle)

    void Init(int tableIndex, bool isSelected);
};

// The editor for a clan mark. The player opens a tab for each layer and selects a texture.
class ClanMarkSettingUI : public engine::Component {
public:
    // The mark so far. A layer is 0 until its texture is selected.
    QivServerCommon::ClanProtocol::ClanMarkInfo _markInfo;

    engine::Ref<ClanMarkUI> _markUI;
    engine::Ref<engine::SceneObject> _clanMarkGrid;     // contains the toggles
    std::vector<engine::Ref<UIButtonContainer>> _tabs;  // a tab for each layer, in the order of eMarkType
    HAS_FIELDS(ClanMarkSettingUI)

    void ResetMark();                          // clears all layers
    void SetGrid(ClanMarkUI::eMarkType type);  // shows the textures for this layer
    void TextureId();                          // called by each toggle: selects its texture

private:
    void OnCreated() override { InitMarkTable(); }
    void InitMarkTable();
    void OpenLayerTab(int layer);
    void SelectTabOf(int layer);
    void ShowTexturesOf(int layer);
    std::uint8_t& SelectedId(int layer);

    // The textures that each layer can have, as indices in the table of clan marks. The array's
    // index is an eMarkType, so the first element is unused.
    std::array<std::vector<int>, 4> _tableIndicesOfLayer;
};
