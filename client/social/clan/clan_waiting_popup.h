// Who asks to join the clan.
#pragma once

#include "client/social/clan/clan_manage_ui.h"
#include "engine/ui/row_item.h"

class ClanWaitingPopup : public ClanManageSubWindow {
public:
    ClanPages _list;
    engine::Ref<engine::SceneObject> _none;  // that there is nobody
    HAS_FIELDS(ClanWaitingPopup)

    void ShowMenu() override;
    void UpdatePageView(int page);
};

class ClanWaitingUserElement : public engine::Component {
public:
    using ClanMember = QivServerCommon::ClanProtocol::ClanMember;

    engine::Ref<engine::Label> _rank, _name, _signUpDay;
    HAS_FIELDS(ClanWaitingUserElement)

    void SetInfo(const ClanMember* info);
    void AllowClan() { SendDecision(true); }
    void ReJectClan() { SendDecision(false); }

private:
    void SendDecision(bool isAllow);
    void ShowRequestWithdrawn(const std::string& name);

    engine::RowItem<ClanMember, &ClanMember::UKey> _user;
};
