// Where a clan is founded.
#pragma once

#include "client/social/clan/clan_mark_ui.h"
#include "client/social/clan/clan_ui.h"
#include "engine/ui/text_input.h"
#include "engine/ui/toggle.h"

class ClanCreateUI : public ClanUISubWindow {
public:
    engine::Ref<engine::TextInput> _clanName, _clanDes;
    engine::Ref<ClanMarkSettingUI> _clanMarkSetUI;
    engine::Ref<engine::Toggle> _startToggle;  // the way to join that is chosen at first
    HAS_FIELDS(ClanCreateUI)

    void ShowSubMenu() override;
    void UpdateType(eClanJoinType type);  // a toggle has changed
    void Confirm();
    void Close();

private:
    int ValidationErrorTextID(
        const QivServerCommon::ClanProtocol::ClanInfo& info) const;  // the text that says it, or 0

    eClanJoinType _type = eClanJoinType::eAuto;
};
