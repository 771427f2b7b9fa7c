// The window in which a player creates a clan.
#pragma once

#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/clan_ui.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

class ClanCreateUI : public ClanUISubWindow {
public:
    engine::Ref<engine::TextInput> _clanName, _clanDes;  // name and description
    engine::Ref<ClanMarkSettingUI> _clanMarkSetUI;
    engine::Ref<engine::Toggle> _startToggle;  // the join type that is selected at first
    HAS_FIELDS(ClanCreateUI)

    void ShowSubMenu() override;
    void UpdateType(eClanJoinType type);  // called by the toggle of each join type
    void Confirm();
    void Close();

private:
    // Returns the text that says what is wrong with the input, or 0.
    int ValidationErrorTextID(const QivServerCommon::ClanProtocol::ClanInfo& info) const;

    eClanJoinType _type = eClanJoinType::eAuto;
};
