#include "client/social/clan/clan_info_ui.h"

#include "client/data/tables/game_data.h"
#include "client/login/service_manager.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;

FIELDS(ClanMemeberSimpleElement, void, _rank, _name, _point, _grade, _visitDay)
FIELDS(ClanMemberListSimpleViewUI, void, _list)
FIELDS(ClanInfoUI, ClanUISubWindow, _markUI, _clanName, _clanLevel, _clanMasterName, _clanPoint,
       _clanMemberCount, _clanDescription, _clanCreateDay, _clanRank, _record, _winningRate, clanMemberList,
       _clanSettingBtn, _clanManageBtn)
METHODS(ClanInfoUI, OpenClanMember, OpenClanManage)
REGISTER_COMPONENT(ClanMemeberSimpleElement)
REGISTER_COMPONENT(ClanMemberListSimpleViewUI)
REGISTER_COMPONENT(ClanInfoUI)

namespace {

constexpr int kLeader = 200024, kDeputy = 200025, kMember = 200026;
constexpr int kManageButton = 100063, kLeaveButton = 100064;

// The name of a grade in the list of members. Empty for a grade that this version of the game doesn't know.
std::string GradeName(eClanMemberGrade grade) {
    switch (grade) {
        case eClanMemberGrade::NormalMember:
            return UILabelEx::GetString(kMember);
        case eClanMemberGrade::SubLeader:
            return UILabelEx::GetString(kDeputy);
        case eClanMemberGrade::Leader:
            return UILabelEx::GetString(kLeader);
        default:
            return "";
    }
}

}  // namespace

// ---- members ----

// Shows a member in this row. Null hides the row.
void ClanMemeberSimpleElement::SetInfo(const ClanMember* info) {
    Owner().SetActive(info != nullptr);
    if (!info) return;
    _rank->text = RankName(info->Experience());
    _name->text = info->Nickname();
    _point->text = Format("{0:n0}", info->Experience());
    _grade->text = GradeName(static_cast<eClanMemberGrade>(info->Grade()));
    _visitDay->text = ServiceManager::Instance().localizing.FormatDate(info->LastVisitDay());
}

std::string ClanMemeberSimpleElement::RankName(int experience) {
    const auto* levels = QivData::GameData::getExpInfoTable();
    const auto* level = levels ? levels->FindLevelByExp(experience) : nullptr;
    return level ? UILabelEx::GetString(level->RankStringID) : "";
}

void ClanMemberListSimpleViewUI::ReUpdatePage() { UpdatePageView(_currnetPage); }

void ClanMemberListSimpleViewUI::Init() {
    _list._pageUiRoot->onPage = {this, &ClanMemberListSimpleViewUI::UpdatePageView};
    _lastRequestedIndex = kNever;
    UpdatePageView(0);
}

// Shows a page of members. If the page needs members that aren't known yet, they are requested first, and the
// page is shown when they have arrived. A request that brought no new members isn't repeated.
void ClanMemberListSimpleViewUI::UpdatePageView(int page) {
    _currnetPage = page;
    const auto& knownMembers = ClanData().sMemberData;
    const auto memberCount = static_cast<std::size_t>(std::max(MyClanInfo::Instance().ClanMemberCount, 0));
    const std::size_t rowCount = _list._grid->FindAllInDescendants<ClanMemeberSimpleElement>().size();
    const std::size_t neededMembers = std::min(memberCount, rowCount * (page + 1));
    const bool needsMore = knownMembers.size() < neededMembers;
    if (needsMore && !HasRequestedNextMembers())
        RequestNextMembers();
    else
        _list.UpdatePageView<ClanMemeberSimpleElement>(page, knownMembers, memberCount);
}

// Whether the members after the last known member were requested already. The same request would get the same
// answer.
bool ClanMemberListSimpleViewUI::HasRequestedNextMembers() const {
    const std::int64_t lastMemberIndex = ClanData().sLastIndex;
    return _lastRequestedIndex == lastMemberIndex;
}

// Fetches the members after the last known member, and shows the current page again when they have arrived.
void ClanMemberListSimpleViewUI::RequestNextMembers() {
    Clan_Interwork& clanData = ClanData();
    const std::int64_t lastMemberIndex = clanData.sLastIndex;
    _lastRequestedIndex = lastMemberIndex;
    clanData._clanHub.req_memeber_list(lastMemberIndex, {this, &ClanMemberListSimpleViewUI::ReUpdatePage});
}

// ---- the clan ----

// Shows the player's clan with its record and its members. Normal members can't manage the clan, so the
// second tab only lets them leave it.
void ClanInfoUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    const MyClanInfo& clan = MyClanInfo::Instance();
    const auto &infoTab = _clanSettingBtn, &manageTab = _clanManageBtn;
    ShowDetails(clan);
    ShowRecord(clan);
    clanMemberList->Init();  // shows the first page of members
    infoTab->SetSelect(true);
    const bool canManage = clan.IsLeaderOrDeputy();
    manageTab->SetText(canManage ? kManageButton : kLeaveButton);
}

// Shows the clan's name, level, leader, founding date, size, description and badge.
void ClanInfoUI::ShowDetails(const MyClanInfo& clan) {
    const auto &leaderName = _clanMasterName, &foundingDate = _clanCreateDay;
    const int maxMembers = clan.MamberMaxCount;
    _clanName->text = clan.ClanName;
    _clanLevel->text = std::to_string(clan.ClanLevel);
    leaderName->text = clan.MasterName;
    foundingDate->text = ServiceManager::Instance().localizing.FormatDate(clan.ClanCreateDay);
    _clanMemberCount->text = Format("{0} / {1}", clan.ClanMemberCount, maxMembers);
    _clanDescription->text = clan.ClanDescription;
    _markUI->SetClanMark(clan.MarkInfo);
}

// Shows how the clan's members have done in matches.
void ClanInfoUI::ShowRecord(const MyClanInfo& clan) {
    const int wins = clan.CombatResult.Wins(), matches = clan.CombatResult.MatchCount();
    const std::int64_t winPercentage = matches > 0 ? wins * std::int64_t{100} / matches : 0;
    _clanPoint->text = Format("{0:n0}", clan.ClanPoint);
    _clanRank->text = std::to_string(clan.ClanRank);
    _record->text = clan.GetRecordString();
    _winningRate->text = Format("{0}%", winPercentage);
}

void ClanInfoUI::OpenClanMember() { Clan::Instance().OpenSubMenu(ClanUI::MemberListView); }

// Opens the window for managing the clan. For leaders, the players who ask to join are fetched first; normal
// members may not see them.
void ClanInfoUI::OpenClanManage() {
    const auto openWindow = [] { Clan::Instance().OpenSubMenu(ClanUI::ClanManage); };
    const bool canManage = MyClanInfo::Instance().IsLeaderOrDeputy();
    if (canManage)
        ClanData()._clanHub.req_wait_sign_user({this, openWindow});
    else
        openWindow();
}
