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

std::string NameOf(eClanMemberGrade grade) {
    const int text = grade == eClanMemberGrade::NormalMember ? 200026
                     : grade == eClanMemberGrade::SubLeader  ? 200025
                     : grade == eClanMemberGrade::Leader     ? 200024
                                                             : 0;
    return text ? UILabelEx::GetString(text) : "";
}

}  // namespace

// ---- members ----

void ClanMemeberSimpleElement::SetInfo(const ClanMember* info) {
    Owner().SetActive(info != nullptr);
    if (!info) return;
    _rank->text = RankName(info->P);
    _name->text = info->NN;
    _point->text = Format("{0:n0}", info->P);
    _grade->text = NameOf(static_cast<eClanMemberGrade>(info->G));
    _visitDay->text = ServiceManager::Instance().localizing.FormatDate(info->VD);
}

std::string ClanMemeberSimpleElement::RankName(int experience) {
    const auto* levels = QivData::GameData::getExpInfoTable();
    const auto* level = levels ? levels->LevelOf(experience) : nullptr;
    return level ? UILabelEx::GetString(level->RankStringID) : "";
}

void ClanMemberListSimpleViewUI::Init() {
    _list._pageUiRoot->onPage = {this, &ClanMemberListSimpleViewUI::UpdatePageView};
    _lastRequestedIndex = kNever;
    UpdatePageView(0);
}

// What brought nobody new is not asked again.
void ClanMemberListSimpleViewUI::UpdatePageView(int page) {
    _currnetPage = page;
    const auto& store = Clan_Interwork::Instance();
    const auto known = store.sMemberData.size();
    const auto all = static_cast<std::size_t>(std::max(MyClanInfo::Instance().ClanMemberCount, 0));
    const auto needed = _list._grid->FindAllInDescendants<ClanMemeberSimpleElement>().size() * (page + 1);
    if (known < std::min(all, needed) &&
        std::exchange(_lastRequestedIndex, store.sLastIndex) != store.sLastIndex)
        return Clan_Interwork::Instance()._clanHub.req_memeber_list(
            store.sLastIndex, {this, &ClanMemberListSimpleViewUI::ReUpdatePage});
    _list.UpdatePageView<ClanMemeberSimpleElement>(page, store.sMemberData, all);
}

void ClanMemberListSimpleViewUI::ReUpdatePage() { UpdatePageView(_currnetPage); }

// ---- the clan ----

void ClanInfoUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    const MyClanInfo& mine = MyClanInfo::Instance();
    const auto& record = mine.CombatResult;
    _clanName->text = mine.ClanName;
    _clanLevel->text = std::to_string(mine.ClanLevel);
    _clanMasterName->text = mine.MasterName;
    _clanPoint->text = Format("{0:n0}", mine.ClanPoint);
    _clanCreateDay->text = ServiceManager::Instance().localizing.FormatDate(mine.ClanCreateDay);
    _clanMemberCount->text = Format("{0} / {1}", mine.ClanMemberCount, mine.MamberMaxCount);
    _clanDescription->text = mine.ClanDescription;
    _clanRank->text = std::to_string(mine.ClanRank);
    _record->text = mine.GetRecordString();
    _winningRate->text = Format("{0}%", record.CC > 0 ? record.WC * std::int64_t{100} / record.CC : 0);
    _markUI->SetClanMark(mine.MarkInfo);
    clanMemberList->Init();
    _clanSettingBtn->SetSelect(true);
    _clanManageBtn->SetText(mine.Grade == eClanMemberGrade::NormalMember ? 100064 : 100063);
}

void ClanInfoUI::OpenClanMember() { Clan::Instance().OpenSubMenu(ClanUI::MemberListView); }

// Who leads nothing may not see who asks to join.
void ClanInfoUI::OpenClanManage() {
    const auto open = [] { Clan::Instance().OpenSubMenu(ClanUI::ClanManage); };
    if (MyClanInfo::Instance().Grade == eClanMemberGrade::NormalMember) return open();
    Clan_Interwork::Instance()._clanHub.req_wait_sign_user({this, open});
}
