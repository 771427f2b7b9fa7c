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

namespace {

constexpr int kLeaveQuestion = 100071;    // "Leave {0}?"
constexpr int kDisbandQuestion = 100084;  // "Break up {0} for good?"

// Leaves the clan, and closes the clan page when the server has agreed.
void SendLeaveRequest() {
    const auto onLeft = [] { Clan::Instance().OnReceiveLeaveClan(); };
    ClanHub& hub = ClanData()._clanHub;
    const std::string& playerKey = MyInfo::Instance().UKey;
    hub.req_clan_leave(playerKey, {&hub, onLeft});
}

// Disbands the clan, and updates the clan page when the server has agreed.
void SendDisbandRequest() {
    const auto onDisbanded = [] { Clan::Instance().OnReceiveBreakUpClan(); };
    ClanHub& hub = ClanData()._clanHub;
    hub.req_break_up_clan({&hub, onDisbanded});
}

}  // namespace

// Shows what the player would leave: the clan with its mark, leader, members and record.
void ClanExitWindow::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    const MyClanInfo& clan = MyClanInfo::Instance();
    _name->text = clan.ClanName;
    _creatDate->text = ServiceManager::Instance().localizing.FormatDate(clan.ClanCreateDay);
    _master->text = clan.MasterName;
    _memberCount->text = Format("{0} / {1}", clan.ClanMemberCount, clan.MamberMaxCount);
    _record->text = clan.GetRecordString();
    _rank->text = std::to_string(clan.ClanRank);
    _markUI->SetClanMark(clan.MarkInfo);
    _breakBtn->SetActive(clan.IsLeaderOrDeputy());  // a click says if other members must leave first
}

void ClanExitWindow::OnBreakUpClan() {
    const bool hasOtherMembers = MyClanInfo::Instance().ClanMemberCount > 1;
    if (hasOtherMembers) return ClanUI::ShowAlert(UILabelEx::GetString(text_id::kClanStillHasMembers));
    AskBeforeDisbanding();
}

// The player has clicked "Leave".
void ClanExitWindow::OnWithDrawClan() { AskBeforeLeaving(); }

// Leaves the clan if the player confirms it. The leader can't leave while there are other members, because a
// clan needs a leader. If the leader is the only member, leaving disbands the clan.
void ClanExitWindow::AskBeforeLeaving() {
    const MyClanInfo& clan = MyClanInfo::Instance();
    const bool isLeader = clan.Grade == eClanMemberGrade::Leader;
    const bool hasOtherMembers = clan.ClanMemberCount > 1;
    if (isLeader && hasOtherMembers)
        return ClanUI::ShowAlert(UILabelEx::GetString(text_id::kClanLeaderCannotLeave));
    if (isLeader) return AskBeforeDisbanding();
    ClanUI::AskConfirmation(kLeaveQuestion, clan.ClanName, {this, &SendLeaveRequest});
}

// Disbands the clan if the player confirms it.
void ClanExitWindow::AskBeforeDisbanding() {
    const std::string& clanName = MyClanInfo::Instance().ClanName;
    ClanUI::AskConfirmation(kDisbandQuestion, clanName, {this, &SendDisbandRequest});
}
