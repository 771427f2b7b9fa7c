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
constexpr int kBreakUpQuestion = 100084;  // "Break up {0} for good?"
}  // namespace

// Shows what the player would leave: the clan with its mark, leader, members and record.
void ClanExitWindow::ShowMenu() {
    ClanManageSubWindow::ShowMenu();
    const MyClanInfo& clan = MyClanInfo::Instance();
    const auto &foundingDate = _creatDate, &leaderName = _master;
    const auto& disbandButton = _breakBtn;
    _name->text = clan.ClanName;
    foundingDate->text = ServiceManager::Instance().localizing.FormatDate(clan.ClanCreateDay);
    leaderName->text = clan.MasterName;
    _memberCount->text = Format("{0} / {1}", clan.ClanMemberCount, clan.MamberMaxCount);
    _record->text = clan.GetRecordString();
    _rank->text = std::to_string(clan.ClanRank);
    _markUI->SetClanMark(clan.MarkInfo);
    const bool isLeaderOrDeputy = clan.IsLeaderOrDeputy();
    disbandButton->SetActive(isLeaderOrDeputy);
}

void ClanExitWindow::OnBreakUpClan() {
    const bool hasOtherMembers = MyClanInfo::Instance().ClanMemberCount > 1;
    if (hasOtherMembers) return ClanUI::ShowAlert(UILabelEx::GetString(text_id::kClanStillHasMembers));
    ConfirmBreakUp();
}

// The player has clicked "Leave".
void ClanExitWindow::OnWithDrawClan() { ConfirmLeaving(); }

// Leaves the clan if the player confirms it. The leader can't leave while there are other members, because a
// clan needs a leader. If the leader is the only member, leaving breaks the clan up.
void ClanExitWindow::ConfirmLeaving() {
    const MyClanInfo& clan = MyClanInfo::Instance();
    const bool isLeader = clan.Grade == eClanMemberGrade::Leader;
    const bool hasOtherMembers = clan.ClanMemberCount > 1;
    if (isLeader && hasOtherMembers)
        return ClanUI::ShowAlert(UILabelEx::GetString(text_id::kClanLeaderCannotLeave));
    if (isLeader) return ConfirmBreakUp();

    const auto leave = [] {
        const auto onLeft = [] { Clan::Instance().OnReceiveLeaveClan(); };
        auto& hub = ClanData()._clanHub;
        hub.req_clan_leave(MyInfo::Instance().UKey, {&hub, onLeft});
    };
    ClanUI::AskConfirmation(kLeaveQuestion, clan.ClanName, {this, leave});
}

// Breaks the clan up if the player confirms it.
void ClanExitWindow::ConfirmBreakUp() {
    const auto breakUp = [] {
        const auto onBrokenUp = [] { Clan::Instance().OnReceiveBreakUpClan(); };
        auto& hub = ClanData()._clanHub;
        hub.req_break_up_clan({&hub, onBrokenUp});
    };
    ClanUI::AskConfirmation(kBreakUpQuestion, MyClanInfo::Instance().ClanName, {this, breakUp});
}
