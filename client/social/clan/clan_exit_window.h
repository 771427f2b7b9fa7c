// The window in which a player leaves the clan or disbands it.
#pragma once

#include "client/social/clan/clan_manage_ui.h"

class ClanExitWindow : public ClanManageSubWindow {
public:
    engine::Ref<ClanMarkUI> _markUI;
    engine::Ref<engine::Label> _name, _creatDate, _master, _memberCount, _record, _rank;
    engine::Ref<engine::SceneObject> _breakBtn;  // hidden from normal members
    HAS_FIELDS(ClanExitWindow)

    void ShowMenu() override;
    void OnBreakUpClan();
    void OnWithDrawClan();

private:
    void AskBeforeLeaving();
    void AskBeforeDisbanding();
};
