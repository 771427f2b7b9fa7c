// Clan marks: a symbol in a frame on a background. Each layer is a row of the table of clan marks.
#pragma once

#include <array>
#include <vector>

#include "client/core/ui/ui_button_container.h"
#include "client/core/ui/ui_texture_loader.h"
#include "client/net/protocol/clan_protocol.h"

// Shows a mark. A layer that the table doesn't know stays as it was.
class ClanMarkUI : public engine::Component {
public:
    enum eMarkType : int { Symbol = 1, Frame, BackGround };

    engine::Ref<UITextureLoader> symbolTexture, frameTexture, backGroundTexture;
    HAS_FIELDS(ClanMarkUI)

    void SetClanMark(int symbolID, int frameID, int bgID);
    void SetClanMark(const QivServerCommon::ClanProtocol::ClanMarkInfo& mark) {
        SetClanMark(mark.M, mark.F, mark.BG);
    }
    void Clear();
};

// One layer to choose, beside its toggle.
class ClanMarkTextureToggle : public engine::Component {
public:
    int TextureID = 0;  // its row in the table
    engine::Ref<UITextureLoader> uiTextureLoader;
    HAS_FIELDS(ClanMarkTextureToggle)

    void Init(int id, bool isChosen);
};

// Puts a mark together, layer by layer.
class ClanMarkSettingUI : public engine::Component {
public:
    QivServerCommon::ClanProtocol::ClanMarkInfo _markInfo;  // as it stands now; 0 is no layer

    engine::Ref<ClanMarkUI> _markUI;
    engine::Ref<engine::SceneObject> _clanMarkGrid;     // holds a toggle for each choice
    std::vector<engine::Ref<UIButtonContainer>> _tabs;  // by eMarkType, from the symbol on
    HAS_FIELDS(ClanMarkSettingUI)

    void ResetMark();  // without any layer
    void SetGrid(ClanMarkUI::eMarkType type);
    void TextureId();  // a toggle has changed

private:
    void OnCreated() override { InitMarkTable(); }
    void InitMarkTable();
    std::uint8_t& LayerID(int type);

    std::array<std::vector<int>, 4> _idLists;  // rows of the table, by eMarkType
};
