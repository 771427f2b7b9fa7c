#include "client/social/clan/clan_search_ui.h"

#include "client/login/service_manager.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/ui_event.h"

using namespace engine;

FIELDS(PagedList, void, _grid, _pageUiRoot)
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

// Headings.
constexpr int kClansToJoin = 111920;    // "Clans to join"
constexpr int kRequestedClan = 111921;  // "You have asked to join"
constexpr int kSearchResults = 111922;  // "Results"
// Notices in place of an empty list.
constexpr int kNoClanFound = 111919;   // "No clan found. Type the whole name."
constexpr int kNoClanToJoin = 111923;  // "No clan takes new players now. …"
// Questions.
constexpr int kJoinQuestion = 100048;       // "Join {0}?"
constexpr int kAskToJoinQuestion = 100049;  // "Ask to join {0}?"
constexpr int kWithdrawQuestion = 100052;   // "Withdraw your request to {0}?"

}  // namespace

// ---- searching ----

void ClanSearchBar::Show(eClanSearchType type, const std::string& value) {
    _types.at(static_cast<std::size_t>(type))->Set(true);
    searchInput->text = value;
}

void ClanSearchBar::UpdateType(eClanSearchType type) {
    const bool isSelected = UiEvent::Sender<Toggle>()->isOn;
    if (isSelected) _searchType = type;
}

void ClanSearchBar::OnClickSearchBtn() {
    if (IsBlank(searchInput->text)) return searchInput->Focus();
    searchInput->Focus(false);
    Clan::Instance().OnClickSearchClan(_searchType, Trim(searchInput->text));
}

// ---- a clan ----

// Shows a clan in this row, or hides the row if `info` is null.
void ClanSearchElementUI::SetInfo(const ClanInfo* info) {
    Owner().SetActive(info != nullptr);
    _shownClan.Set(info);  // the clan to which the row's buttons refer
    if (info) ShowClan(*info);
}

void ClanSearchElementUI::ShowClan(const ClanInfo& clan) {
    const auto setText = [](const Ref<Label>& label, const std::string& text) {
        if (label) label->text = text;  // the short view of a clan has fewer labels
    };
    setText(_clanName, clan.Name());
    setText(_clanMasterName, clan.LeaderName());
    setText(_clanRank, std::to_string(clan.Rank()));
    setText(_clanLevel, std::to_string(clan.Level()));
    setText(_clanMemberCount, Format("{0} / {1}", clan.MemberCount(), clan.MaxMembers()));
    setText(_clanCreateDay, ServiceManager::Instance().localizing.FormatDate(clan.FoundingDay()));
    setText(_clanDescription, clan.Description());
    _markUI->SetClanMark(clan.Mark());
    ShowJoinButtons(clan);
}

// Shows the button for joining this clan to players without a clan, and the button for withdrawing the
// request to players who have asked this clan.
void ClanSearchElementUI::ShowJoinButtons(const ClanInfo& clan) {
    const bool isMember = MyClanInfo::Instance().IsMember();
    const bool hasAskedToJoin = MyClanInfo::Instance().HasAskedToJoin();
    const ClanInfo& requestedClan = ClanData().sSignClanInfo;
    const bool hasAskedThisClan = hasAskedToJoin && clan.Key() == requestedClan.Key();
    _SingUpBtn->SetActive(!hasAskedToJoin && !isMember);
    _CancelBtn->SetActive(hasAskedThisClan);
}

// Asks the player for confirmation. Then joins the clan or, if the clan has to accept new members, asks to
// join.
void ClanSearchElementUI::SingUpClan() {
    const auto touched = _shownClan.TouchedItem();  // even if the row shows another clan by now
    if (!touched) return;
    const auto joinType = static_cast<eClanJoinType>(touched->JoinType());
    const bool acceptsEverybody = joinType == eClanJoinType::eAuto;
    const auto join = [clanKey = touched->Key()] { Clan::Instance().OnClickSignClan(clanKey); };
    ClanUI::AskConfirmation(acceptsEverybody ? kJoinQuestion : kAskToJoinQuestion, touched->Name(),
                            {this, join});
}

void ClanSearchElementUI::CancelSignUp() {
    const auto touched = _shownClan.TouchedItem();
    if (!touched) return;
    const auto withdrawRequest = [] { Clan::Instance().OnClickCancelSignClan(); };
    ClanUI::AskConfirmation(kWithdrawQuestion, touched->Name(), {this, withdrawRequest});
}

// ---- the window ----

// Shows the clan that the player has asked to join, otherwise the clans that can be joined.
void ClanSearchUI::ShowSubMenu() {
    ClanUISubWindow::ShowSubMenu();
    const auto goBack = [] { Clan::Instance().OpenSubMenu(ClanUI::Choice); };
    Clan::Instance().CloseEvent = {this, goBack};  // runs when the player goes back
    _list._pageUiRoot->onPage = {this, &ClanSearchUI::UpdatePageView};
    const bool hasAskedToJoin = MyClanInfo::Instance().HasAskedToJoin();
    if (hasAskedToJoin) return ShowSingleClan(kRequestedClan, &ClanData().sSignClanInfo);
    ShowSingleClan(kClansToJoin, nullptr);
    _list._grid->SetActive(true);
    _list._pageUiRoot->Owner().SetActive(true);
    UpdatePageView(0);
}

void ClanSearchUI::UpdatePageView(int page) {
    const auto& clans = ClanData().sRecommandClanData;
    const auto& emptyNotice = _notice1;
    emptyNotice->SetStringID(kNoClanToJoin);
    emptyNotice->Owner().SetActive(clans.empty());
    _list.UpdatePageView<ClanSearchElementUI>(page, clans);
}

// Shows the result of a search. The search bar gets the search text, too, because the player may have
// searched in another window.
void ClanSearchUI::ShowSearchResult(eClanSearchType type, const std::string& value) {
    _searchBar->Show(type, value);
    const auto& foundClan = ClanData().sSearchClanInfo;
    ShowSingleClan(kSearchResults, foundClan ? &*foundClan : nullptr);
}

// Shows a single clan in place of the list. Null shows the notice that no clan was found.
void ClanSearchUI::ShowSingleClan(int headingText, const ClanSearchElementUI::ClanInfo* info) {
    _heading->SetStringID(headingText);
    _list._grid->SetActive(false);
    _list._pageUiRoot->Owner().SetActive(false);
    const auto& singleClanView = _one;
    const auto& notFoundNotice = _notice1;
    singleClanView->SetInfo(info);
    notFoundNotice->SetStringID(kNoClanFound);
    notFoundNotice->Owner().SetActive(!info);
}
