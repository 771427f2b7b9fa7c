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
#include "engine/core/global_objects.h"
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

constexpr int kRankNeededForClans = 100021;  // "Clans open to you at {0} {1}."
constexpr int kClanCreated = 100039;         // "Your clan has been founded."
constexpr int kMaxDeputies = 100078;         // "Most deputies at clan level {0}: {1}"
constexpr int kMemberChanged = 100079;       // "Done."
constexpr int kLeadersOnly = 111930;         // "Only the clan's leader can do this."
constexpr int kClanFull = 111932;            // "This clan is full."
constexpr int kNoSuchClan = 111933;          // "This clan no longer exists."
constexpr int kAlreadyInClan = 111934;       // "You are in a clan already."
constexpr int kNameTaken = 111935;           // "Another clan has this name. …"
constexpr int kTooManyRequests = 111937;     // "You have asked to join too often. Try again later."

constexpr int kMinLevel = 1;          // the level that a player needs to create a clan
constexpr float kPollSeconds = 5;     // seconds between two checks whether the clan has changed
constexpr float kResultDelay = 0.5f;  // seconds until the page shows the result of a request
constexpr int kFromStart = 0;         // index for req_memeber_list(), which then fetches the first members

struct OpenWindow {
    ClanUI::eClanSubMenu menu = ClanUI::Choice;
};

// The texts for the server's result codes. For codes without a text, the player sees only the number.
constexpr std::pair<int, int> kErrorTexts[] = {{eRtn_DB_Clan_Dont_Break, text_id::kClanStillHasMembers},
                                               {eRtn_DB_Clan_Dont_Have_Auth, kLeadersOnly},
                                               {eRtn_DB_Clan_User_Dont_Exist, text_id::kNoSuchClanMember},
                                               {eRtn_DB_Clan_User_Max, kClanFull},
                                               {eRtn_DB_Clan_Dont_Exist, kNoSuchClan},
                                               {eRtn_DB_Clan_Another_Join, kAlreadyInClan},
                                               {eRtn_DB_Clan_Dont_Leave, text_id::kClanLeaderCannotLeave},
                                               {eRtn_Clan_Another_Join, kAlreadyInClan},
                                               {eRtn_Clan_Name_Already_Use, kNameTaken},
                                               {eRtn_NameInvalid, text_id::kClanNameNotAllowed},
                                               {eRtn_DB_Too_Many_Request, kTooManyRequests},
                                               {eRtn_Server_Exception, text_id::kNotSaved},
                                               {QivSignalR::kNoAnswer, text_id::kConnectionFailed}};

// Result codes that mean that the page shows outdated data.
constexpr int kOutdatedCodes[] = {eRtn_DB_Clan_User_Dont_Exist, eRtn_DB_Clan_Dont_Exist,
                                  eRtn_DB_Clan_Another_Join,    eRtn_Clan_Another_Join,
                                  eRtn_DB_Clan_Dont_Break,      eRtn_DB_Clan_Dont_Leave};

// How many deputies a clan of this level can have.
int DeputyLimit(int clanLevel) {
    if (clanLevel < 3) return 2;
    return clanLevel < 7 ? 3 : 4;
}

// Returns the text for an error of the clan server, together with the error's number, so that players can
// report it. For an error without a text, that is only the number.
std::string ErrorText(int code) {
    if (code == eRtn_DB_Clan_SubReader_Count_Over) {
        const int clanLevel = MyClanInfo::Instance().ClanLevel;
        return Format(UILabelEx::GetString(kMaxDeputies), clanLevel, DeputyLimit(clanLevel));
    }
    const std::string number = std::to_string(code);
    const auto known = std::ranges::find(kErrorTexts, code, &std::pair<int, int>::first);
    if (known == std::end(kErrorTexts)) return number;
    return UILabelEx::GetString(known->second) + " (" + number + ")";
}

ClanHub& Hub() { return ClanData()._clanHub; }

}  // namespace

ClanUI::eClanSubMenu& ClanUI::MenuState() { return GlobalObjects::Get<OpenWindow>().menu; }

void ClanUI::ShowAlert(const std::string& text, Handler<> onClosed) {
    const auto dialogs = DialogPopup::Instance();
    if (!dialogs) return;
    dialogs->OpenPopup(DialogPopup::Alert, UILabelEx::GetString(text_id::kNotice), text, std::move(onClosed));
}

void ClanUI::AskConfirmation(int questionId, const std::string& clanName, Handler<> onConfirmed) {
    const auto dialogs = DialogPopup::Instance();
    if (!dialogs) return;
    const std::string question = Format(UILabelEx::GetString(questionId), EscapeMarkup(clanName));
    dialogs->OpenPopup(DialogPopup::Confirmation, UILabelEx::GetString(text_id::kNotice), question,
                       std::move(onConfirmed));
}

// ---- the page ----

// Opens the page and requests the player's clan. The members are fetched again, because they may have changed
// since the page was last open.
bool ClanUI::Show() {
    if (!UiContents::Show()) return false;
    ConnectWindows();
    constexpr int kClanServer = -1;               // ignored, because there is only one clan server
    Clan_Interwork::ConnectClanHub(kClanServer);  // in case the connection was lost
    ClanData().ClearMembers();
    SetWaitingPage(true);
    const bool isRequestedByLogin = Hub().IsLoggingIn();
    if (!isRequestedByLogin) RequestClanState();
    RunCoroutine(PollForChanges());
    return true;
}

// Lets this page react when the clan hub or one of the page's windows calls back.
void ClanUI::ConnectWindows() {
    Clan& callbacks = Clan::Instance();
    callbacks.SetWaitPage = {this, &ClanUI::SetWaitingPage};  // shows or hides the waiting sign
    callbacks.OpenSubMenu = {this, &ClanUI::OpenSubMenu};     // opens another window
    ConnectServerAnswers(callbacks);
    ConnectClicks(callbacks);
}

// Sets what happens when the server has answered a request.
void ClanUI::ConnectServerAnswers(Clan& callbacks) {
    callbacks.OnErrorMessage = {this, &ClanUI::OnErrorMessage};              // a request has failed
    callbacks.OnReceiveClanState = {this, &ClanUI::OnReceiveClanState};      // the clan was updated
    callbacks.OnReceiveCreateClan = {this, &ClanUI::OnReceiveCreateClan};    // the clan was created
    callbacks.OnReceiveBreakUpClan = {this, &ClanUI::OnReceiveBreakUpClan};  // the clan was disbanded
    callbacks.OnReceiveLeaveClan = {this, &ClanUI::OnReceiveLeaveClan};      // the player has left the clan
}

// Sets what happens when the player clicks something in one of the page's windows.
void ClanUI::ConnectClicks(Clan& callbacks) {
    callbacks.OnClickSignClan = {this, &ClanUI::OnClickSignClan};              // asks to join a clan
    callbacks.OnClickCancelSignClan = {this, &ClanUI::OnClickCancelSignClan};  // withdraws that request
    callbacks.OnClickWaitUserList = {this, &ClanUI::OnClickWaitUserList};      // shows who asks to join
    callbacks.OnClickMemberAppint = {this, &ClanUI::OnClickMemberAppint};      // promotes or expels a member
    callbacks.OnClickSearchClan = {this, &ClanUI::OnClickSearchClan};          // searches a clan by name
}

// Checks for changes every few seconds while the player's clan is shown, because the server doesn't announce
// when members join or leave.
Coroutine ClanUI::PollForChanges() {
    for (;;) {
        co_await Seconds(kPollSeconds);
        const bool showsClan = _subMenu[ClanInfo]->Owner().IsActive();
        if (showsClan && !_waitingPage->IsActive()) Hub().CheckForChanges();
    }
}

void ClanUI::RequestClanState() { Hub().req_clan_info({this, &ClanUI::OnReceiveClanState}); }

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
    const Handler<> goBack = Clan::Instance().CloseEvent;
    if (goBack.IsValid())
        goBack();
    else
        Close();
}

void ClanUI::OnFrame() {
    if (_backKeyToken.TryConsumeBackKey()) OnClose();
}

// ---- windows ----

void ClanUI::HideSubMenu() {
    Clan::Instance().CloseEvent = {};
    _backKeyToken.Release();
    for (const auto& window : _subMenu) window->HideSubMenu();
}

// Opens a window of the page, and closes the other windows. The back key then leaves this window instead of
// the whole page. A player who has asked to join a clan can't go back, because only the search window is
// available until the clan answers.
void ClanUI::OpenSubMenu(eClanSubMenu menu) {
    HideSubMenu();
    MenuState() = menu;
    _subMenu[menu]->ShowSubMenu();
    SetWaitingPage(false);
    const bool hasAskedToJoin = MyClanInfo::Instance().HasAskedToJoin();
    const bool isOnlyWindow = menu == FindClan && hasAskedToJoin;
    if (Clan::Instance().CloseEvent.IsValid() && !isOnlyWindow) _backKeyToken.Acquire();
}

void ClanUI::SetWaitingPage(bool flag) { _waitingPage->SetActive(flag); }

// Runs `callback` after a short delay, so that the player can see the waiting sign. Does nothing if the page
// was closed.
void ClanUI::CallDelayed(Handler<> callback) {
    if (Owner().IsActive()) RunCoroutine(WaitAndCall(std::move(callback)));
}

Coroutine ClanUI::WaitAndCall(Handler<> callback) {
    co_await Seconds(kResultDelay);
    callback();
}

// ---- the player's clan ----

void ClanUI::OnReceiveClanState() { RequestMembersOrShowClan(); }

// Opens the window that fits the player's state. For a clan whose members aren't known yet, requests them
// first.
void ClanUI::RequestMembersOrShowClan() {
    const bool lacksMembers = MyClanInfo::Instance().IsMember() && ClanData().sMemberData.empty();
    const bool canShowClan = !lacksMembers || _hasRequestedMembers;  // asks once, as the list may be empty
    if (canShowClan) return CallDelayed({this, &ClanUI::ShowClanState});
    _hasRequestedMembers = true;
    CallDelayed({this, &ClanUI::RequestMembers});
}

void ClanUI::RequestMembers() {
    Hub().req_memeber_list(kFromStart, {this, &ClanUI::RequestMembersOrShowClan});
}

// Opens the window that fits the player's state: his clan, the clan that he has asked to join, or the choice
// between searching a clan and creating one.
void ClanUI::ShowClanState() {
    _hasRequestedMembers = false;  // the next update may request the members again
    const MyClanInfo& clan = MyClanInfo::Instance();
    if (clan.IsMember())
        OpenSubMenu(ClanInfo);
    else if (clan.HasAskedToJoin())
        OpenSubMenu(FindClan);  // this page also lets the player withdraw the request
    else
        OpenSubMenu(Choice);
}

// ---- creating and finding a clan ----

// Opens the window for a new clan, unless the player's level is too low.
void ClanUI::OnClickClanCreate() {
    if (MyInfo::Instance().Level() >= kMinLevel)
        OpenSubMenu(Create);
    else
        ShowNeededRank();
}

// Tells the player which rank he needs to create a clan.
void ClanUI::ShowNeededRank() {
    std::string rankName, stepName;
    if (const auto* levels = QivData::GameData::getExpInfoTable()) {
        for (const auto& row : levels->Infos.Info) {
            if (row.Level != kMinLevel) continue;
            rankName = UILabelEx::GetString(row.RankStringID);
            stepName = UILabelEx::GetString(row.StepStringID);
        }
    }
    ShowAlert(Format(UILabelEx::GetString(kRankNeededForClans), rankName, stepName));
}

// Tells the player that the server has created the clan, and shows the clan afterwards.
void ClanUI::OnReceiveCreateClan() {
    const auto showSuccess = [this] {
        SetWaitingPage(false);
        HideSubMenu();
        ShowAlert(UILabelEx::GetString(kClanCreated), {this, &ClanUI::RequestClanState});
    };
    CallDelayed({this, showSuccess});
}

void ClanUI::OnClickClanSearch() { Hub().req_clan_list({this, &ClanUI::OnReceiveReCommanClan}); }

void ClanUI::OnReceiveReCommanClan() {
    CallDelayed({this, [this] { OpenSubMenu(FindClan); }});
}

// Searches a clan by its name or its leader's name, and shows the result in the search window.
void ClanUI::OnClickSearchClan(eClanSearchType type, const std::string& value) {
    if (type == eClanSearchType::None) return;
    const auto showResult = [this, type, value] {
        OpenSubMenu(FindClan);
        if (const auto window = dynamic_cast<ClanSearchUI*>(_subMenu[FindClan].Get()))
            window->ShowSearchResult(type, value);
    };
    const auto onAnswer = [this, showResult] { CallDelayed({this, showResult}); };
    Hub().req_clan_search(type, value, {this, onAnswer});
}

// ---- joining and leaving ----

void ClanUI::OnClickSignClan(const std::string& cu) {
    Hub().req_clan_join(cu, {this, &ClanUI::RequestClanState});
}

void ClanUI::OnClickCancelSignClan() {
    const auto onAnswer = [this] { CallDelayed({this, &ClanUI::OnClickClanSearch}); };
    Hub().req_join_cancel_clan({this, onAnswer});
}

void ClanUI::OnReceiveBreakUpClan() { CallDelayed({this, &ClanUI::RequestClanState}); }

void ClanUI::OnReceiveLeaveClan() {
    const auto closePage = [this] {
        SetWaitingPage(false);
        Close();
    };
    CallDelayed({this, closePage});
}

// ---- managing members ----

void ClanUI::OnClickMemberAppint(const std::string& uKey, eClanCommandType cmd) {
    Hub().req_appoint_member(uKey, cmd, {this, &ClanUI::OnReceiveMemeberState});
}

void ClanUI::OnReceiveMemeberState() {
    const auto showSuccess = [this] {
        SetWaitingPage(false);
        ShowAlert(UILabelEx::GetString(kMemberChanged), {this, &ClanUI::ReloadClan});
    };
    CallDelayed({this, showSuccess});
}

// Fetches the clan again after a change. Its members are fetched afterwards.
void ClanUI::ReloadClan() {
    ClanData().ClearMembers();
    Hub().req_clan_info({this, &ClanUI::OnClanReloaded});
}

// Fetches the members, and returns to the window for managing them. If the player is no longer a member, or
// wasn't managing members, the page shows the player's clan state instead.
void ClanUI::OnClanReloaded() {
    const bool isMember = MyClanInfo::Instance().IsMember();
    const bool wasManaging = MenuState() == ClanManage;
    const auto openManageWindow = [this] { OpenSubMenu(ClanManage); };
    if (isMember && wasManaging)
        Hub().req_memeber_list(kFromStart, {this, openManageWindow});
    else
        OnReceiveClanState();
}

// Fetches the players who ask to join, and shows them after a moment unless the page was closed.
void ClanUI::OnClickWaitUserList() {
    const auto onAnswer = [this] { CallDelayed({this, &ClanUI::ShowApplicants}); };
    Hub().req_wait_sign_user({this, onAnswer});
}

// Opens the tab with the players who ask to join.
void ClanUI::ShowApplicants() {
    SetWaitingPage(false);
    if (const auto window = dynamic_cast<ClanManageUI*>(_subMenu[ClanManage].Get()))
        window->PopupWaitingUserList();
}

// Tells the player why a request has failed. Afterwards the page is updated if the error means that its data
// is outdated. The page closes if the error came before any window was opened, because it would be empty.
void ClanUI::OnErrorMessage(int code) {
    const auto onAlertClosed = [this, code] {
        SetWaitingPage(false);
        const bool isOutdated = std::ranges::count(kOutdatedCodes, code) > 0;
        if (isOutdated) return ReloadClan();
        const bool hasOpenWindow =
            std::ranges::any_of(_subMenu, [](const auto& window) { return window->Owner().IsActive(); });
        if (!hasOpenWindow) Close();
    };
    const auto showError = [this, code, onAlertClosed] { ShowAlert(ErrorText(code), {this, onAlertClosed}); };
    CallDelayed({this, showError});
}
