#include "client/social/clan/clan_hub.h"

#include "client/login/my_info.h"
#include "client/net/clan_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "client/social/clan/clan.h"
#include "client/social/clan/clan_interwork.h"
#include "client/social/clan/my_clan_info.h"

using namespace QivServerCommon::ClanProtocol;
using QivSignalR::eConnectAddressType;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

// Sends a request and blocks input until the answer arrives. `storeAnswer` runs before the caller's callback.
// `expectedError` is a result code that is handled like success, for example when a search finds nothing.
template <class Answer, class Message, class StoreAnswer>
void SendRequest(ClanHub& hub, const Message& request, StoreAnswer storeAnswer,
                 const ClanHub::OnRequestResult& callback, int expectedError = eRtn_Success) {
    const auto onAnswer = [&hub, storeAnswer, callback, expectedError](const Answer& answer) {
        const int resultCode = answer.ResultCode();
        const bool isAccepted = resultCode == eRtn_Success || resultCode == expectedError;
        if (!isAccepted) return Clan::Instance().OnErrorMessage(resultCode);
        storeAnswer(answer);
        hub._LobbyClanUiUpdate();  // the lobby also shows the clan
        callback();
    };
    Manager::Request<Answer>(eHubType::clan, request, {&hub, onAnswer}, Manager::kBlockInput);
}

// Like SendRequest(), but the clan page also shows a waiting sign.
template <class Answer, class Message, class StoreAnswer>
void SendRequestAndShowWaiting(ClanHub& hub, const Message& request, StoreAnswer storeAnswer,
                               const ClanHub::OnRequestResult& callback, int expectedError = eRtn_Success) {
    Clan::Instance().SetWaitPage(true);
    SendRequest<Answer>(hub, request, storeAnswer, callback, expectedError);
}

constexpr auto kStoreNothing = [](const auto&) {};
const ClanHub::OnRequestResult kNoCallback;

MyClanInfo& OwnClan() { return MyClanInfo::Instance(); }

// Which players REQ_CLAN_MEMBER_LIST asks for.
enum MemberListType : int {
    kPlayersWhoAskToJoin,
    kMembers,
};

// Returns whether the clan page has to be updated. An update closes the open window, so a changed number of
// members only counts while that window shows the members.
bool HasClanChanged(const ANS_CLAN_INFO& answer) {
    const int joinStatus = answer.JoinStatus(), grade = answer.Member().Grade();
    const int memberCount = answer.Clan().MemberCount();
    const bool isMember = OwnClan().IsMember();
    const bool hasOtherState = joinStatus != static_cast<int>(OwnClan().State);
    const bool hasOtherGrade = isMember && grade != static_cast<int>(OwnClan().Grade);
    const bool showsMembers = isMember && ClanUI::MenuState() == ClanUI::ClanInfo;
    const bool hasOtherMembers = showsMembers && memberCount != OwnClan().ClanMemberCount;
    return hasOtherState || hasOtherGrade || hasOtherMembers;
}

}  // namespace

// ---- the connection ----

bool ClanHub::Connect() {
    if (Manager::IsAlive(eConnectAddressType::clan)) return false;
    _isLoggedIn = false;
    QivSignalR::ClanHub::Connecting({this, &ClanHub::req_login}, {this, &ClanHub::OnClosed});
    return true;
}

bool ClanHub::IsLoggingIn() const { return !_isLoggedIn && Manager::IsAlive(eConnectAddressType::clan); }

// Reports that the connection was lost before the login. After the login, each pending request reports the
// lost connection itself.
void ClanHub::OnClosed(bool, QivSignalR::SignalR::Reason) {
    if (!_isLoggedIn) Clan::Instance().OnErrorMessage(QivSignalR::kNoAnswer);
}

// Logs in and then requests the player's clan, because the clan page waits for it.
void ClanHub::req_login() {
    REQ_LOGIN login;
    login.SetNickname(MyInfo::Instance().NickName);
    const auto onAnswer = [this](const ANS_LOGIN& answer) {
        if (answer.ResultCode() != eRtn_Success) return OnLoginRefused();
        _isLoggedIn = true;
        req_clan_info(Clan::Instance().OnReceiveClanState);
    };
    Manager::Request<ANS_LOGIN>(eHubType::clan, login, {this, onAnswer}, Manager::kBlockInput);
}

// If the server refuses the login, the player sees the message for a lost connection, because he can't do
// anything about a refusal.
void ClanHub::OnLoginRefused() {
    Manager::Close(eConnectAddressType::clan);  // otherwise the next Connect() wouldn't log in again
    Clan::Instance().OnErrorMessage(QivSignalR::kNoAnswer);
}

// ---- clans ----

// Asks for the clan that the player belongs to or has asked to join. Stores the answer before `callback`
// runs.
void ClanHub::req_clan_info(OnRequestResult callback) {
    if (!OwnClan().Ukey.empty()) OwnClan().clanKeyForRequests = OwnClan().Ukey;
    REQ_CLAN_INFO request;
    request.SetClanKey(OwnClan().clanKeyForRequests);
    const auto storeAnswer = [this](const ANS_CLAN_INFO& answer) { ans_clan_state(answer); };
    SendRequestAndShowWaiting<ANS_CLAN_INFO>(*this, request, storeAnswer, callback);
}

// Requests the player's clan without blocking input, and only updates the clan page if the clan has changed.
void ClanHub::CheckForChanges() {
    if (!_isLoggedIn || !Manager::IsAlive(eConnectAddressType::clan)) return;
    const auto onAnswer = [this](const ANS_CLAN_INFO& answer) {
        if (answer.ResultCode() == eRtn_Success && HasClanChanged(answer)) ShowChangedClan(answer);
    };
    REQ_CLAN_INFO request;
    request.SetClanKey(OwnClan().clanKeyForRequests);
    Manager::Request<ANS_CLAN_INFO>(eHubType::clan, request, {this, onAnswer});
}

// Stores the changed clan and updates the clan page. The update closes the window that the player has open,
// so the page takes no input until the update is complete.
void ClanHub::ShowChangedClan(const ANS_CLAN_INFO& answer) {
    ans_clan_state(answer);
    ClanData().ClearMembers();  // the members' grades may have changed, too
    _LobbyClanUiUpdate();
    Clan& clanPage = Clan::Instance();
    clanPage.SetWaitPage(true);
    clanPage.OnReceiveClanState();  // updates the page, and ends the waiting
}

void ClanHub::ans_clan_state(const ANS_CLAN_INFO& answer) {
    const auto joinStatus = static_cast<eClanJoinStatus>(answer.JoinStatus());
    const auto grade = static_cast<eClanMemberGrade>(answer.Member().Grade());
    StoreClan(answer.Clan(), joinStatus, grade);
}

static void ClearMembership() {
    OwnClan().SetClanUkey("");
    ClanData().ClearMembers();
}

// Stores the clan that the player belongs to, has asked to join, or has left. If there is no such clan,
// MyClanInfo keeps the name and other details of the last one.
void ClanHub::StoreClan(const ClanInfo& clan, eClanJoinStatus joinStatus, eClanMemberGrade grade) {
    OwnClan().State = joinStatus;
    if (!OwnClan().IsMember()) ClearMembership();
    if (joinStatus == eClanJoinStatus::eNoneState) return;

    const std::string& clanKey = clan.Key();
    OwnClan().SetInfo(clan);
    OwnClan().SetGrade(grade);
    OwnClan().clanKeyForRequests = clanKey;
    if (OwnClan().IsMember()) OwnClan().SetClanUkey(clanKey);
    if (OwnClan().HasAskedToJoin()) ClanData().sSignClanInfo = clan;
}

// Asks for clans that the player could join, and stores them.
void ClanHub::req_clan_list(OnRequestResult callback) {
    const auto storeClans = [](const ANS_RECOMMEND_CLAN_LIST& answer) {
        ClanData().sRecommandClanData = answer.Clans();
    };
    SendRequestAndShowWaiting<ANS_RECOMMEND_CLAN_LIST>(*this, REQ_RECOMMEND_CLAN_LIST(), storeClans,
                                                       callback);
}

// Searches a clan by its name or its leader's name. The result is stored in Clan_Interwork::sSearchClanInfo,
// which is empty if there is no such clan.
void ClanHub::req_clan_search(eClanSearchType type, const std::string& name, OnRequestResult callback) {
    REQ_CLAN_SEARCH request;
    request.SetSearchType(static_cast<std::uint8_t>(type));  // whether `name` is of a clan or of a leader
    request.SetSearchText(name);
    const auto storeResult = [](const ANS_CLAN_SEARCH& answer) {
        std::optional<ClanInfo>& result = ClanData().sSearchClanInfo;
        result.reset();
        if (answer.ResultCode() == eRtn_Success) result = answer.Clan();
    };
    SendRequestAndShowWaiting<ANS_CLAN_SEARCH>(*this, request, storeResult, callback,
                                               eRtn_DB_Clan_Dont_Exist);
}

// ---- joining and leaving ----

// Creates a clan with the player as its leader, and stores it as the player's clan.
void ClanHub::req_create_clan(const ClanInfo& info, OnRequestResult onCreated) {
    REQ_CLAN_CREATE request;
    request.SetClan(info);
    const auto storeClan = [info](const ANS_CLAN_CREATE& answer) {
        OwnClan().SetInfo(info);
        OwnClan().SetKey(answer.ClanKey());
    };
    SendRequestAndShowWaiting<ANS_CLAN_CREATE>(*this, request, storeClan, onCreated);
}

// Joins a clan (`CU` is its key). If the clan takes everybody, the page shows the clan at once. If the clan's
// leaders have to accept the player first, `callback` runs.
void ClanHub::req_clan_join(const std::string& CU, OnRequestResult callback) {
    REQ_CLAN_JOIN request;
    request.SetClanKey(CU);
    const auto onAnswer = [this, clanKey = CU, callback](const ANS_CLAN_JOIN& answer) {
        const auto joinType = static_cast<eClanJoinType>(answer.JoinType());
        OwnClan().clanKeyForRequests = clanKey;
        if (joinType != eClanJoinType::eAuto) return callback();
        OwnClan().State = eClanJoinStatus::eJoinClan;
        req_clan_info(Clan::Instance().OnReceiveClanState);
    };
    SendRequestAndShowWaiting<ANS_CLAN_JOIN>(*this, request, onAnswer, kNoCallback);
}

// Withdraws the player's request to join a clan.
void ClanHub::req_join_cancel_clan(OnRequestResult callback) {
    const auto storeState = [](const ANS_CLAN_JOIN_CANCEL&) {
        OwnClan().State = eClanJoinStatus::eNoneState;
    };
    SendRequest<ANS_CLAN_JOIN_CANCEL>(*this, REQ_CLAN_JOIN_CANCEL(), storeState, callback);
}

// Leaves the clan. `targetUKey` is the player's own key.
void ClanHub::req_clan_leave(const std::string& targetUKey, OnRequestResult callback) {
    REQ_CLAN_LEAVE request;
    request.SetMember(OwnClan().clanKeyForRequests, targetUKey);
    const auto storeState = [](const ANS_CLAN_LEAVE&) {
        OwnClan().State = eClanJoinStatus::eLeave;
        OwnClan().SetClanUkey("");
    };
    SendRequestAndShowWaiting<ANS_CLAN_LEAVE>(*this, request, storeState, callback);
}

// Disbands the player's clan. The server refuses if the clan has other members.
void ClanHub::req_break_up_clan(OnRequestResult callback) {
    REQ_BREAK_CLAN request;
    request.SetClanKey(OwnClan().clanKeyForRequests);
    const auto clearKey = [](const ANS_BREAK_CLAN&) { OwnClan().SetClanUkey(""); };
    SendRequestAndShowWaiting<ANS_BREAK_CLAN>(*this, request, clearKey, callback);
}

// ---- members ----

// Fetches the next members of the player's clan: those after the member with this index.
void ClanHub::req_memeber_list(std::int64_t index, OnRequestResult callback) {
    REQ_CLAN_MEMBER_LIST request;
    request.SetListType(kMembers);
    request.SetClanKey(OwnClan().clanKeyForRequests);
    request.SetLastListNumber(index);
    const auto storeMembers = [](const ANS_CLAN_MEMBER_LIST& answer) {
        for (const ClanMember& member : answer.Members()) ClanData().AddClanMember(member);
    };
    SendRequest<ANS_CLAN_MEMBER_LIST>(*this, request, storeMembers, callback);
}

// Searches a member of the player's clan by nickname. The result is stored in Clan_Interwork::sMemberInfo,
// which is empty if no member has that name.
void ClanHub::req_clan_member_search(const std::string& name, OnRequestResult callback) {
    ClanData().sMemberInfo.reset();
    REQ_CLAN_FIND_MEMBER request;
    request.SetClanKey(OwnClan().clanKeyForRequests);
    request.SetNickname(name);
    const auto storeResult = [](const ANS_CLAN_FIND_MEMBER& answer) {
        const bool isFound = !answer.Member().PlayerKey().empty();
        if (isFound) ClanData().sMemberInfo = answer.Member();
    };
    SendRequestAndShowWaiting<ANS_CLAN_FIND_MEMBER>(*this, request, storeResult, callback);
}

void ClanHub::req_appoint_member(const std::string& uKey, eClanCommandType cmd, OnRequestResult callback) {
    ApplyMemberCommand(uKey, cmd, callback);
}

// Carries out what a leader has chosen for a member: another grade, or to be expelled from the clan. The
// commands call the leader "master" and a deputy "sub-master".
void ClanHub::ApplyMemberCommand(const std::string& memberKey, eClanCommandType command,
                                 const OnRequestResult& callback) {
    switch (command) {
        case eClanCommandType::ToExile:
            return ExpelMember(memberKey, callback);
        case eClanCommandType::ToClanMaster:  // the server makes the old leader a normal member
            return ChangeGrade(memberKey, eClanMemberGrade::Leader, callback);
        case eClanCommandType::ToClanSubMaster:
            return ChangeGrade(memberKey, eClanMemberGrade::SubLeader, callback);
        case eClanCommandType::ToNormalMember:
        case eClanCommandType::None:  // the page never sends this
            return ChangeGrade(memberKey, eClanMemberGrade::NormalMember, callback);
    }
}

// Expels a member. That is the same request as for leaving the clan, but with the key of another member.
void ClanHub::ExpelMember(const std::string& memberKey, const OnRequestResult& callback) {
    REQ_CLAN_LEAVE request;
    request.SetMember(OwnClan().clanKeyForRequests, memberKey);
    SendRequestAndShowWaiting<ANS_CLAN_LEAVE>(*this, request, kStoreNothing, callback);
}

void ClanHub::ChangeGrade(const std::string& memberKey, eClanMemberGrade grade,
                          const OnRequestResult& callback) {
    REQ_CLAN_CHANGE_MEMBER_GRADE request;
    request.SetMemberKey(memberKey);
    request.SetGrade(static_cast<std::uint8_t>(grade));
    request.SetClanKey(OwnClan().clanKeyForRequests);
    SendRequestAndShowWaiting<ANS_CLAN_CHANGE_MEMBER_GRADE>(*this, request, kStoreNothing, callback);
}

// Fetches the players who ask to join the clan.
void ClanHub::req_wait_sign_user(OnRequestResult callback) {
    ClanData().sWaitingUserData.clear();
    REQ_CLAN_MEMBER_LIST request;
    request.SetListType(kPlayersWhoAskToJoin);
    request.SetClanKey(OwnClan().clanKeyForRequests);
    const auto storePlayers = [](const ANS_CLAN_MEMBER_LIST& answer) {
        for (const ClanMember& player : answer.Members()) ClanData().AddSignUser(player);
    };
    SendRequestAndShowWaiting<ANS_CLAN_MEMBER_LIST>(*this, request, storePlayers, callback);
}

void ClanHub::req_allow_sign_user(const std::string& playerKey, bool isAccepted, OnRequestResult onDone,
                                  OnRequestResult onWithdrawn) {
    AnswerJoinRequest(playerKey, isAccepted, onDone, onWithdrawn);
}

// Accepts or rejects a player who asks to join the clan. If the player has withdrawn the request meanwhile,
// `onWithdrawn` runs instead of `onDone`. After any other error, neither runs.
void ClanHub::AnswerJoinRequest(const std::string& applicantKey, bool isAccepted,
                                const OnRequestResult& onDone, const OnRequestResult& onWithdrawn) {
    constexpr int kRequestWithdrawn = eRtn_DB_Clan_User_Dont_Exist;
    REQ_CLAN_JOIN_ACCEPT request;
    request.SetDecision(OwnClan().clanKeyForRequests, applicantKey, isAccepted);
    const auto onAnswer = [onDone, onWithdrawn](const ANS_CLAN_JOIN_ACCEPT& answer) {
        if (answer.ResultCode() == kRequestWithdrawn) return onWithdrawn();
        onDone();
    };
    SendRequest<ANS_CLAN_JOIN_ACCEPT>(*this, request, onAnswer, /*callback=*/kNoCallback,
                                      /*expectedError=*/kRequestWithdrawn);
}
