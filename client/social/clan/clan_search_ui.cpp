#include "client/social/clan/clan_search_ui.h"

#include "client/login/service_manager.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(ClanPages, void, _grid, _pageUiRoot)
FIELDS(ClanSearchBar, void, searchInput, _types)
FIELDS(ClanSearchElementUI, void, _markUI, _clanName, _clanMasterName, _clanRank, _clanLevel,
       _clanMemberCount, _clanCreateDay, _clanDescription, _SingUpBtn, _CancelBtn)
FIELDS(ClanSearchUI, ClanUISubWindow, _searchBar, _heading, _list, _one, _notice1)
METHODS(ClanSearchBar, UpdateType, OnClickSearchBtn)
METHODS(ClanSearchElementUI, SingUpClan, CancelSignUp)
REGISTER_COMPONENT(ClanSearchBar)
REGISTER_COMPONENT(ClanSearchElementUI)
REGISTER_COMPONENT(ClanSearchUI)

namespace {

constexpr int kToJoin = 111920, kAskedFor = 111921, kFound = 111922;  // headings
constexpr int kNoSuchClan = 111919, kNoClanToJoin = 111923;

}  // namespace

// ---- searching ----

void ClanSearchBar::Show(eClanSearchType type, const std::string& value) {
    _types.at(static_cast<std::size_t>(type))->Set(true);
    searchInput->text = value;
}

void ClanSearchBar::UpdateType(eClanSearchType type) {
    if (UiEvent::Sender<Toggle>()->on) _searchType = type;
}

void ClanSearchBar::OnClickSearchBtn() {
    if (IsBlank(searchInput->text)) return searchInput->Focus();
    searchInput->Focus(false);
    Clan::Instance().OnClickSearchClan(_searchType, Trim(searchInput->text));
}

// ---- a clan ----

void ClanSearchElementUI::SetInfo(const ClanInfo* info) {
    Owner().SetActive(info != nullptr);
    _info.Set(info);
    if (!info) return;
    const auto show = [](const Ref<Label>& label, const std::string& text) {
        if (label) label->text = text;
    };
    show(_clanName, info->CN);
    show(_clanMasterName, info->MN);
    show(_clanRank, std::to_string(info->CR));
    show(_clanLevel, std::to_string(info->L));
    show(_clanMemberCount, Format("{0} / {1}", info->MC, info->MMC));
    show(_clanCreateDay, ServiceManager::Instance().localizing.FormatDate(info->DD));
    show(_clanDescription, info->DSC);
    _markUI->SetClanMark(info->MI);

    const eClanJoinStatus state = MyClanInfo::Instance().State;
    const bool waits = state == eClanJoinStatus::eJoinWating;
    _SingUpBtn->SetActive(!waits && state != eClanJoinStatus::eJoinClan);
    _CancelBtn->SetActive(waits && info->CU == Clan_Interwork::Instance().sSignClanInfo.CU);
}

void ClanSearchElementUI::SingUpClan() {
    const auto meant = _info.TouchedItem();
    if (!meant) return;
    const bool atOnce = static_cast<eClanJoinType>(meant->JT) == eClanJoinType::eAuto;
    const auto join = [clan = meant->CU] { Clan::Instance().OnClickSignClan(clan); };
    ClanUI::AskConfirmation(atOnce ? 100048 : 100049, meant->CN, {this, join});
}

void ClanSearchElementUI::CancelSignUp() {
    const auto cancel = [] { Clan::Instance().OnClickCancelSignClan(); };
    if (const auto meant = _info.TouchedItem()) ClanUI::AskConfirmation(100052, meant->CN, {this, cancel});
}

// ---- the window ----

void ClanSearchUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    const auto back = [] { Clan::Instance().OpenSubMenu(ClanUI::Choice); };
    Clan::Instance().CloseEvent = {this, back};
    _list._pageUiRoot->onPage = {this, &ClanSearchUI::UpdatePageView};
    if (MyClanInfo::Instance().State == eClanJoinStatus::eJoinWating)
        return ShowSingleClan(kAskedFor, &Clan_Interwork::Instance().sSignClanInfo);
    ShowSingleClan(kToJoin, nullptr);
    _list._grid->SetActive(true);
    _list._pageUiRoot->Owner().SetActive(true);
    UpdatePageView(0);
}

void ClanSearchUI::UpdatePageView(int page) {
    const auto& clans = Clan_Interwork::Instance().sRecommandClanData;
    _notice1->SetStringID(kNoClanToJoin);
    _notice1->Owner().SetActive(clans.empty());
    _list.UpdatePageView<ClanSearchElementUI>(page, clans);
}

// He may have searched from another window.
void ClanSearchUI::ShowSearchResult(eClanSearchType type, const std::string& value) {
    _searchBar->Show(type, value);
    const auto& found = Clan_Interwork::Instance().sSearchClanInfo;
    ShowSingleClan(kFound, found ? &*found : nullptr);
}

void ClanSearchUI::ShowSingleClan(int heading, const ClanSearchElementUI::ClanInfo* info) {
    _heading->SetStringID(heading);
    _list._grid->SetActive(false);
    _list._pageUiRoot->Owner().SetActive(false);
    _one->SetInfo(info);
    _notice1->SetStringID(kNoSuchClan);
    _notice1->Owner().SetActive(!info);
}
