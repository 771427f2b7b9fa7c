#include "client/social/clan/clan_exit_window.h"

#include "client/data/text_ids.h"
#include "client/login/my_info.h"
#include "client/login/service_manager.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(ClanExitWindow, ClanManageSubWindow, _markUI, _name, _creatDate, _master, _memberCount, _record, _rank,
       _breakBtn)
METHODS(ClanExitWindow, OnBreakUpClan, OnWithDrawClan)
REGISTER_COMPONENT(ClanExitWindow)

void ClanExitWindow::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    const MyClanInfo& mine = MyClanInfo::Instance();
    _name->text = mine.ClanName;
    _creatDate->text = ServiceManager::Instance().localizing.FormatDate(mine.ClanCreateDay);
    _master->text = mine.MasterName;
    _memberCount->text = Format("{0} / {1}", mine.ClanMemberCount, mine.MamberMaxCount);
    _record->text = mine.GetRecordString();
    _rank->text = std::to_string(mine.ClanRank);
    _markUI->SetClanMark(mine.MarkInfo);
    _breakBtn->SetActive(mine.Grade != eClanMemberGrade::NormalMember);
}

void ClanExitWindow::OnBreakUpClan() {
    if (MyClanInfo::Instance().ClanMemberCount > 1)
        return ClanUI::ShowAlert(UILabelEx::GetString(text_id::kClanStillHasMembers));
    ConfirmBreakUp();
}

// A clan needs a leader: the last one can only break it up.
void ClanExitWindow::OnWithDrawClan() {
    const MyClanInfo& mine = MyClanInfo::Instance();
    if (mine.Grade == eClanMemberGrade::Leader) {
        if (mine.ClanMemberCount > 1)
            return ClanUI::ShowAlert(UILabelEx::GetString(text_id::kClanLeaderCannotLeave));
        return ConfirmBreakUp();
    }
    const auto leave = [] {
        const auto left = [] { Clan::Instance().OnReceiveLeaveClan(); };
        auto& hub = Clan_Interwork::Instance()._clanHub;
        hub.req_clan_leave(MyInfo::Instance().UKey, {&hub, left});
    };
    ClanUI::AskConfirmation(100071, mine.ClanName, {this, leave});
}

void ClanExitWindow::ConfirmBreakUp() {
    const auto breakUp = [] {
        const auto broken = [] { Clan::Instance().OnReceiveBreakUpClan(); };
        auto& hub = Clan_Interwork::Instance()._clanHub;
        hub.req_break_up_clan({&hub, broken});
    };
    ClanUI::AskConfirmation(100084, MyClanInfo::Instance().ClanName, {this, breakUp});
}
