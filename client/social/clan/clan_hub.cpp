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

Clan_Interwork& Store() { return Clan_Interwork::Instance(); }
MyClanInfo& Mine() { return MyClanInfo::Instance(); }

// Asks, and hands on what comes of it. Nothing can be pressed meanwhile. One refusal may be an answer, too.
template <class Answer, class Message, class Take>
void Ask(ClanHub& hub, const Message& request, Take take, const ClanHub::OnRequestResult& callback,
         int alsoAnswers = eRtn_Success) {
    const auto answered = [&hub, take, callback, alsoAnswers](const Answer& answer) {
        if (answer.RS != eRtn_Success && answer.RS != alsoAnswers)
            return Clan::Instance().OnErrorMessage(answer.RS);
        take(answer);
        hub._LobbyClanUiUpdate();  // the page may have gone meanwhile
        callback();
    };
    Manager::Request<Answer>(eHubType::clan, request, {&hub, answered}, true);
}

// The same, for what takes long enough to say so on the clan page.
template <class Answer, class Message, class Take>
void AskAndWait(ClanHub& hub, const Message& request, Take take, const ClanHub::OnRequestResult& callback,
                int alsoAnswers = eRtn_Success) {
    Clan::Instance().SetWaitPage(true);
    Ask<Answer>(hub, request, take, callback, alsoAnswers);
}

constexpr auto kNothing = [](const auto&) {};

enum MemberList : int { kWaiting, kMembers };

}  // namespace

// ---- the connection ----

bool ClanHub::Connect() {
    if (Manager::IsAlive(eConnectAddressType::clan)) return false;
    _isLoggedIn = false;
    QivSignalR::ClanHub::Connecting({this, &ClanHub::req_login}, {this, &ClanHub::OnClosed});
    return true;
}

bool ClanHub::IsLoggingIn() const { return !_isLoggedIn && Manager::IsAlive(eConnectAddressType::clan); }

// Later requests end by themselves; before the login nobody has asked anything yet.
void ClanHub::OnClosed(bool, QivSignalR::SignalR::Reason) {
    if (!_isLoggedIn) Clan::Instance().OnErrorMessage(QivSignalR::kNoAnswer);
}

void ClanHub::req_login() {
    REQ_LOGIN login;
    login.NN = MyInfo::Instance().NickName;
    const auto answered = [this](const ANS_LOGIN& answer) {
        if (answer.RS != eRtn_Success) {
            Manager::Close(eConnectAddressType::clan);  // the next try begins anew
            return Clan::Instance().OnErrorMessage(QivSignalR::kNoAnswer);
        }
        _isLoggedIn = true;
        req_clan_info(Clan::Instance().OnReceiveClanState);
    };
    Manager::Request<ANS_LOGIN>(eHubType::clan, login, {this, answered}, true);
}

// ---- clans ----

void ClanHub::req_clan_info(OnRequestResult callback) {
    if (!Mine().Ukey.empty()) Mine().lastUkey = Mine().Ukey;
    REQ_CLAN_INFO request;
    request.CU = Mine().lastUkey;
    AskAndWait<ANS_CLAN_INFO>(
        *this, request, [this](const ANS_CLAN_INFO& answer) { ans_clan_state(answer); }, callback);
}

void ClanHub::CheckForChanges() {
    if (!_isLoggedIn || !Manager::IsAlive(eConnectAddressType::clan)) return;
    const auto answered = [this](const ANS_CLAN_INFO& answer) {
        const bool belongs = Mine().State == eClanJoinStatus::eJoinClan;
        const bool isKnown = answer.S == static_cast<int>(Mine().State) &&
                             (!belongs || answer.cm.G == static_cast<int>(Mine().Grade));
        const bool seesMembers = belongs && ClanUI::MenuState() == ClanUI::ClanInfo;
        const bool haveOthersCome = seesMembers && answer.ci.MC != Mine().ClanMemberCount;
        if (answer.RS != eRtn_Success || (isKnown && !haveOthersCome)) return;
        ans_clan_state(answer);
        Store().ClearMembers();  // whoever leads now, somebody else has led before
        _LobbyClanUiUpdate();
        Clan::Instance().SetWaitPage(true);  // he would be led back from wherever he goes now
        Clan::Instance().OnReceiveClanState();
    };
    REQ_CLAN_INFO request;
    request.CU = Mine().lastUkey;
    Manager::Request<ANS_CLAN_INFO>(eHubType::clan, request, {this, answered});
}

// Without a clan what was known of the last one stays, but for its key: that would keep it in the lobby.
void ClanHub::ans_clan_state(const ANS_CLAN_INFO& answer) {
    MyClanInfo& mine = Mine();
    mine.State = static_cast<eClanJoinStatus>(answer.S);
    const bool belongs = mine.State == eClanJoinStatus::eJoinClan;
    mine.SetClanUkey(belongs ? answer.ci.CU : "");
    if (!belongs) Store().ClearMembers();
    if (mine.State == eClanJoinStatus::eNoneState) return;
    mine.SetInfo(answer.ci);
    mine.SetGrade(static_cast<eClanMemberGrade>(answer.cm.G));
    mine.lastUkey = answer.ci.CU;
    if (mine.State == eClanJoinStatus::eJoinWating) Store().sSignClanInfo = answer.ci;
}

void ClanHub::req_clan_list(OnRequestResult callback) {
    AskAndWait<ANS_RECOMMEND_CLAN_LIST>(
        *this, REQ_RECOMMEND_CLAN_LIST(),
        [](const ANS_RECOMMEND_CLAN_LIST& answer) { Store().sRecommandClanData = answer.cl; }, callback);
}

void ClanHub::req_clan_search(eClanSearchType type, const std::string& name, OnRequestResult callback) {
    REQ_CLAN_SEARCH request;
    request.ST = static_cast<std::uint8_t>(type);
    request.SS = name;
    const auto searched = [](const ANS_CLAN_SEARCH& answer) {
        auto& found = Store().sSearchClanInfo;
        found = answer.RS == eRtn_Success ? std::optional(answer.ci) : std::nullopt;
    };
    AskAndWait<ANS_CLAN_SEARCH>(*this, request, searched, callback, eRtn_DB_Clan_Dont_Exist);
}

// ---- coming and going ----

void ClanHub::req_create_clan(const ClanInfo& info, OnRequestResult callback) {
    REQ_CLAN_CREATE request;
    request.CN = info.CN;
    request.DSC = info.DSC;
    request.JT = info.JT;
    request.MI = info.MI;
    const auto founded = [info](const ANS_CLAN_CREATE& answer) {
        Mine().SetInfo(info);
        Mine().lastUkey = answer.CU;
        Mine().SetClanUkey(Mine().lastUkey);
    };
    AskAndWait<ANS_CLAN_CREATE>(*this, request, founded, callback);
}

void ClanHub::req_clan_join(const std::string& CU, OnRequestResult callback) {
    REQ_CLAN_JOIN request;
    request.CU = CU;
    const auto joined = [this, CU, callback](const ANS_CLAN_JOIN& answer) {
        Mine().lastUkey = CU;
        if (answer.JT != static_cast<int>(eClanJoinType::eAuto)) return callback();
        Mine().State = eClanJoinStatus::eJoinClan;
        req_clan_info(Clan::Instance().OnReceiveClanState);
    };
    AskAndWait<ANS_CLAN_JOIN>(*this, request, joined, {});
}

void ClanHub::req_join_cancel_clan(OnRequestResult callback) {
    const auto cancelled = [](const ANS_CLAN_JOIN_CANCEL&) { Mine().State = eClanJoinStatus::eNoneState; };
    Ask<ANS_CLAN_JOIN_CANCEL>(*this, REQ_CLAN_JOIN_CANCEL(), cancelled, callback);
}

void ClanHub::req_clan_leave(const std::string& targetUKey, OnRequestResult callback) {
    REQ_CLAN_LEAVE request;
    request.CU = Mine().lastUkey;
    request.MU = targetUKey;
    const auto left = [](const ANS_CLAN_LEAVE&) {
        Mine().State = eClanJoinStatus::eLeave;
        Mine().SetClanUkey("");
    };
    AskAndWait<ANS_CLAN_LEAVE>(*this, request, left, callback);
}

void ClanHub::req_break_up_clan(OnRequestResult callback) {
    REQ_BREAK_CLAN request;
    request.CU = Mine().lastUkey;
    const auto broken = [](const ANS_BREAK_CLAN&) { Mine().SetClanUkey(""); };
    AskAndWait<ANS_BREAK_CLAN>(*this, request, broken, callback);
}

// ---- members ----

void ClanHub::req_memeber_list(std::int64_t index, OnRequestResult callback) {
    REQ_CLAN_MEMBER_LIST request;
    request.T = kMembers;
    request.CU = Mine().lastUkey;
    request.LI = index;
    const auto listed = [](const ANS_CLAN_MEMBER_LIST& answer) {
        for (const ClanMember& member : answer.ml) Store().AddClanMember(member);
    };
    Ask<ANS_CLAN_MEMBER_LIST>(*this, request, listed, callback);
}

void ClanHub::req_clan_member_search(const std::string& name, OnRequestResult callback) {
    Store().sMemberInfo.reset();
    REQ_CLAN_FIND_MEMBER request;
    request.CU = Mine().lastUkey;
    request.NN = name;
    const auto found = [](const ANS_CLAN_FIND_MEMBER& answer) {
        if (!answer.mu.UKey.empty()) Store().sMemberInfo = answer.mu;
    };
    AskAndWait<ANS_CLAN_FIND_MEMBER>(*this, request, found, callback);
}

// Who is sent away leaves, as far as the server is concerned.
void ClanHub::req_appoint_member(const std::string& uKey, eClanCommandType cmd, OnRequestResult callback) {
    if (cmd == eClanCommandType::ToExile) {
        REQ_CLAN_LEAVE request;
        request.CU = Mine().lastUkey;
        request.MU = uKey;
        return AskAndWait<ANS_CLAN_LEAVE>(*this, request, kNothing, callback);
    }
    const auto grade = cmd == eClanCommandType::ToClanMaster      ? eClanMemberGrade::Leader
                       : cmd == eClanCommandType::ToClanSubMaster ? eClanMemberGrade::SubLeader
                                                                  : eClanMemberGrade::NormalMember;
    REQ_CLAN_CHANGE_MEMBER_GRADE request;
    request.MU = uKey;
    request.MG = static_cast<std::uint8_t>(grade);
    request.CU = Mine().lastUkey;
    AskAndWait<ANS_CLAN_CHANGE_MEMBER_GRADE>(*this, request, kNothing, callback);
}

void ClanHub::req_wait_sign_user(OnRequestResult callback) {
    Store().sWaitingUserData.clear();
    REQ_CLAN_MEMBER_LIST request;
    request.T = kWaiting;
    request.CU = Mine().lastUkey;
    const auto listed = [](const ANS_CLAN_MEMBER_LIST& answer) {
        for (const ClanMember& user : answer.ml) Store().AddSignUser(user);
    };
    AskAndWait<ANS_CLAN_MEMBER_LIST>(*this, request, listed, callback);
}

void ClanHub::req_allow_sign_user(const std::string& ukey, bool isAllow, OnRequestResult callback,
                                  OnRequestResult gone) {
    REQ_CLAN_JOIN_ACCEPT request;
    request.CU = Mine().lastUkey;
    request.MU = ukey;
    request.T = isAllow;
    const auto answered = [callback, gone](const ANS_CLAN_JOIN_ACCEPT& answer) {
        answer.RS == eRtn_Success ? callback() : gone();
    };
    Ask<ANS_CLAN_JOIN_ACCEPT>(*this, request, answered, {}, eRtn_DB_Clan_User_Dont_Exist);
}
