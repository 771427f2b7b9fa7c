// The tab with the players who ask to join the clan.
#pragma once

#include "client/social/clan/clan_manage_ui.h"
#include "engine/ui/row_item.h"

class ClanWaitingPopup : public ClanManageSubWindow {
public:
    PagedList _list;
    engine::Ref<engine::SceneObject> _none;  // says that nobody asks to join
    HAS_FIELDS(ClanWaitingPopup)

    void ShowMenu() override;
    void UpdatePageView(int page);
};

// A row of the list, with the buttons for accepting and rejecting.
class ClanWaitingUserElement : public engine::Component {
public:
    using ClanMember = QivServerCommon::ClanProtocol::ClanMember;

    engine::Ref<engine::Label> _rank, _name, _signUpDay;
    HAS_FIELDS(ClanWaitingUserElement)

    void SetInfo(const ClanMember* info);
    void AllowClan() { SendDecision(true); }
    void ReJectClan() { SendDecision(false); }

private:
    void SendDecision(bool accept);
    void RemoveApplicant(const ClanMember& player, bool isAccepted);
    void ReloadApplicants(const std::string& withdrawnName);
    void ShowRequestWithdrawn(const std::string& name);
    void ShowFirstPage();

    engine::RowItem<ClanMember, &ClanMember::PlayerKey> _player;
};
