#include "client/social/clan/clan_ui.h"

#include <algorithm>

#include "client/core/ui/dialog_popup.h"
#include "client/data/tables/game_data.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/clan_manage_ui.h"
#include "client/social/clan/clan_search_ui.h"
#include "client/social/clan/my_clan_info.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"
#include "engine/ui/markup.h"

using namespace engine;

FIELDS(ClanUISubWindow, void)
FIELDS(ClanUI, UiContents, _waitingPage, _subMenu)
METHODS(ClanUI, OnClose, OnClickClanCreate, OnClickClanSearch)
REGISTER_COMPONENT(ClanUISubWindow)
REGISTER_COMPONENT(ClanUI)

namespace {

ClanHub& Hub() { return Clan_Interwork::Instance()._clanHub; }

struct Menu {
    ClanUI::eClanSubMenu open = ClanUI::Choice;
};

// What a refusal means to the player. Others show as their number.
constexpr std::pair<int, int> kRefusals[] = {{eRtn_DB_Clan_Dont_Break, text_id::kClanStillHasMembers},
                                             {eRtn_DB_Clan_Dont_Have_Auth, 111930},
                                             {eRtn_DB_Clan_User_Dont_Exist, text_id::kNoSuchClanMember},
                                             {eRtn_DB_Clan_User_Max, 111932},
                                             {eRtn_DB_Clan_Dont_Exist, 111933},
                                             {eRtn_DB_Clan_Another_Join, 111934},
                                             {eRtn_DB_Clan_Dont_Leave, text_id::kClanLeaderCannotLeave},
                                             {eRtn_Clan_Another_Join, 111934},
                                             {eRtn_Clan_Name_Already_Use, 111935},
                                             {eRtn_NameInvalid, text_id::kClanNameNotAllowed},
                                             {eRtn_DB_Too_Many_Request, 111937},
                                             {eRtn_Server_Exception, text_id::kNotSaved},
                                             {QivSignalR::kNoAnswer, text_id::kConnectionFailed}};

constexpr int kOutdated[] = {eRtn_DB_Clan_User_Dont_Exist, eRtn_DB_Clan_Dont_Exist, eRtn_DB_Clan_Another_Join,
                             eRtn_Clan_Another_Join,       eRtn_DB_Clan_Dont_Break, eRtn_DB_Clan_Dont_Leave};

std::string TextOf(int code) {
    const std::string number = std::to_string(code);
    if (code == eRtn_DB_Clan_SubReader_Count_Over) {
        const int level = MyClanInfo::Instance().ClanLevel;
        return Format(UILabelEx::GetString(100078), level, level < 3 ? 2 : level < 7 ? 3 : 4);
    }
    const auto known = std::ranges::find(kRefusals, code, &std::pair<int, int>::first);
    return known == std::end(kRefusals) ? number : UILabelEx::GetString(known->second) + " (" + number + ")";
}

}  // namespace

ClanUI::eClanSubMenu& ClanUI::MenuState() { return ProcessState::Of<Menu>().open; }

void ClanUI::ShowAlert(const std::string& text, Handler<> done) {
    if (const auto dialogs = DialogPopup::Instance())
        dialogs->OpenPopup(DialogPopup::Alert, UILabelEx::GetString(text_id::kNotice), text, std::move(done));
}

void ClanUI::AskConfirmation(int question, const std::string& name, Handler<> yes) {
    if (const auto dialogs = DialogPopup::Instance())
        dialogs->OpenPopup(DialogPopup::Confirmation, UILabelEx::GetString(text_id::kNotice),
                           Format(UILabelEx::GetString(question), EscapeMarkup(name)), std::move(yes));
}

// ---- the page ----

// Members may have come and gone since the page was open last.
bool ClanUI::Show() {
    if (!UiContents::Show()) return false;
    Clan& clan = Clan::Instance();
    clan.SetWaitPage = {this, &ClanUI::SetWaitingPage};
    clan.OnErrorMessage = {this, &ClanUI::OnErrorMessage};
    clan.OnReceiveClanState = {this, &ClanUI::OnReceiveClanState};
    clan.OpenSubMenu = {this, &ClanUI::OpenSubMenu};
    clan.OnReceiveCreateClan = {this, &ClanUI::OnReceiveCreateClan};
    clan.OnClickMemberAppint = {this, &ClanUI::OnClickMemberAppint};
    clan.OnClickWaitUserList = {this, &ClanUI::OnClickWaitUserList};
    clan.OnReceiveBreakUpClan = {this, &ClanUI::OnReceiveBreakUpClan};
    clan.OnReceiveLeaveClan = {this, &ClanUI::OnReceiveLeaveClan};
    clan.OnClickSearchClan = {this, &ClanUI::OnClickSearchClan};
    clan.OnClickSignClan = {this, &ClanUI::OnClickSignClan};
    clan.OnClickCancelSignClan = {this, &ClanUI::OnClickCancelSignClan};

    Clan_Interwork::ConnectClanHub(-1);  // it may have been lost
    Clan_Interwork::Instance().ClearMembers();
    SetWaitingPage(true);
    if (!Hub().IsLoggingIn()) RequestClanState();
    RunCoroutine(PollForChanges());
    return true;
}

// Nobody says when others come and go.
Coroutine ClanUI::PollForChanges() {
    for (;;) {
        co_await Seconds(5);
        if (_subMenu[ClanInfo]->Owner().IsActive() && !_waitingPage->IsActive()) Hub().CheckForChanges();
    }
}

void ClanUI::Hide() {
    UiContents::Hide();
    StopCoroutines();
    Clan::Instance() = {};
    HideSubMenu();
}

void ClanUI::Close() {
    if (const auto lobby = LobbyScene::instance()) lobby->CloseContentsByContentsKey(contentsKey);
}

void ClanUI::OnClose() {
    const Handler<> back = Clan::Instance().CloseEvent;
    back.Alive() ? back() : Close();
}

// Who waits for an answer has no other window to go back to: there the key closes the page.
void ClanUI::OnFrame() {
    if (_backKeyToken.TryConsumeBackKey()) OnClose();
}

// ---- windows ----

void ClanUI::HideSubMenu() {
    Clan::Instance().CloseEvent = {};
    _backKeyToken.Release();
    for (const auto& window : _subMenu) window->HideSubMenu();
}

void ClanUI::OpenSubMenu(eClanSubMenu menu) {
    HideSubMenu();
    MenuState() = menu;
    _subMenu[menu]->ShowSubMenu();
    SetWaitingPage(false);
    const bool waits = menu == FindClan && MyClanInfo::Instance().State == eClanJoinStatus::eJoinWating;
    if (Clan::Instance().CloseEvent.Alive() && !waits) _backKeyToken.Acquire();
}

void ClanUI::SetWaitingPage(bool flag) { _waitingPage->SetActive(flag); }

void ClanUI::CallDelayed(Handler<> next) {
    if (Owner().IsActive()) RunCoroutine(WaitAndCall(std::move(next)));
}

Coroutine ClanUI::WaitAndCall(Handler<> next) {
    co_await Seconds(0.5f);
    next();
}

// ---- the player's clan ----

void ClanUI::RequestClanState() { Hub().req_clan_info({this, &ClanUI::OnReceiveClanState}); }

// A list that stays empty is not asked for again.
void ClanUI::OnReceiveClanState() {
    const bool belongs = MyClanInfo::Instance().State == eClanJoinStatus::eJoinClan;
    const bool needsMembers = belongs && Clan_Interwork::Instance().sMemberData.empty();
    if (!needsMembers || std::exchange(_hasRequestedMembers, true))
        return CallDelayed({this, &ClanUI::ShowClanState});
    const auto askMembers = [this] { Hub().req_memeber_list(0, {this, &ClanUI::OnReceiveClanState}); };
    CallDelayed({this, askMembers});
}

void ClanUI::ShowClanState() {
    _hasRequestedMembers = false;
    const eClanJoinStatus state = MyClanInfo::Instance().State;
    OpenSubMenu(state == eClanJoinStatus::eJoinClan     ? ClanInfo
                : state == eClanJoinStatus::eJoinWating ? FindClan
                                                        : Choice);
}

// ---- founding and finding one ----

void ClanUI::OnClickClanCreate() {
    if (MyInfo::Instance().Level() > 0) return OpenSubMenu(Create);
    std::string rank, step;
    if (const auto* levels = QivData::GameData::getExpInfoTable())
        for (const auto& row : levels->Infos.Info)
            if (row.Level == 1) {
                rank = UILabelEx::GetString(row.RankStringID);
                step = UILabelEx::GetString(row.StepStringID);
            }
    ShowAlert(Format(UILabelEx::GetString(100021), rank, step));
}

void ClanUI::OnReceiveCreateClan() {
    const auto founded = [this] {
        SetWaitingPage(false);
        HideSubMenu();  // nothing is left to fill in
        ShowAlert(UILabelEx::GetString(100039), {this, &ClanUI::RequestClanState});
    };
    CallDelayed({this, founded});
}

void ClanUI::OnClickClanSearch() { Hub().req_clan_list({this, &ClanUI::OnReceiveReCommanClan}); }

void ClanUI::OnReceiveReCommanClan() {
    CallDelayed({this, [this] { OpenSubMenu(FindClan); }});
}

void ClanUI::OnClickSearchClan(eClanSearchType type, const std::string& value) {
    if (type == eClanSearchType::None) return;
    const auto show = [this, type, value] {
        OpenSubMenu(FindClan);
        if (const auto window = dynamic_cast<ClanSearchUI*>(_subMenu[FindClan].Get()))
            window->ShowSearchResult(type, value);
    };
    const auto found = [this, show] { CallDelayed({this, show}); };
    Hub().req_clan_search(type, value, {this, found});
}

// ---- joining and leaving ----

void ClanUI::OnClickSignClan(const std::string& cu) {
    Hub().req_clan_join(cu, {this, &ClanUI::RequestClanState});
}

void ClanUI::OnClickCancelSignClan() {
    const auto cancelled = [this] { CallDelayed({this, &ClanUI::OnClickClanSearch}); };
    Hub().req_join_cancel_clan({this, cancelled});
}

void ClanUI::OnReceiveBreakUpClan() { CallDelayed({this, &ClanUI::RequestClanState}); }

void ClanUI::OnReceiveLeaveClan() {
    const auto left = [this] {
        SetWaitingPage(false);
        Close();
    };
    CallDelayed({this, left});
}

// ---- leading one ----

void ClanUI::OnClickMemberAppint(const std::string& uKey, eClanCommandType cmd) {
    Hub().req_appoint_member(uKey, cmd, {this, &ClanUI::OnReceiveMemeberState});
}

void ClanUI::OnReceiveMemeberState() {
    const auto tell = [this] {
        SetWaitingPage(false);
        ShowAlert(UILabelEx::GetString(100079), {this, &ClanUI::ReloadClan});
    };
    CallDelayed({this, tell});
}

// The player himself may lead no longer, or be gone, as others may.
void ClanUI::ReloadClan() {
    const auto show = [this] { OpenSubMenu(ClanManage); };
    const auto known = [this, show] {
        const bool belongs = MyClanInfo::Instance().State == eClanJoinStatus::eJoinClan;
        if (!belongs || MenuState() != ClanManage) return OnReceiveClanState();
        Hub().req_memeber_list(0, {this, show});
    };
    Clan_Interwork::Instance().ClearMembers();
    Hub().req_clan_info({this, known});
}

void ClanUI::OnClickWaitUserList() {
    const auto show = [this] {
        SetWaitingPage(false);
        if (const auto window = dynamic_cast<ClanManageUI*>(_subMenu[ClanManage].Get()))
            window->PopupWaitingUserList();
    };
    const auto listed = [this, show] { CallDelayed({this, show}); };
    Hub().req_wait_sign_user({this, listed});
}

// Without any window there is nothing to go on with. Some refusals mean that what the page shows is over.
void ClanUI::OnErrorMessage(int code) {
    const auto seen = [this, code] {
        SetWaitingPage(false);
        if (std::ranges::count(kOutdated, code)) return ReloadClan();
        const bool hasWindow =
            std::ranges::any_of(_subMenu, [](const auto& window) { return window->Owner().IsActive(); });
        if (!hasWindow) Close();
    };
    const auto tell = [this, code, seen] { ShowAlert(TextOf(code), {this, seen}); };
    CallDelayed({this, tell});
}
