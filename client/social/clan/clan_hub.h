// Requests to the clan server. An answer is stored in Clan_Interwork and MyClanInfo before the request's
// callback runs. If the server refuses a request, Clan::OnErrorMessage is called instead.
#pragma once

#include <string>

#include "client/net/protocol/clan_protocol.h"
#include "client/net/signal_r.h"
#include "client/social/clan/clan_types.h"
#include "engine/core/signal.h"

class ClanHub : public engine::Object {
public:
    using OnRequestResult = engine::Handler<>;
    using ClanInfo = QivServerCommon::ClanProtocol::ClanInfo;

    OnRequestResult _LobbyClanUiUpdate;  // called when the player's clan may have changed

    bool Connect();  // also logs in; returns false if already connected
    // Whether the login is running. The login also requests the player's clan, and then calls
    // Clan::OnReceiveClanState.
    bool IsLoggingIn() const;

    // ---- clans ----

    void req_clan_info(OnRequestResult callback);  // the local player's clan
    void CheckForChanges();                        // updates the player's clan without blocking input
    void req_clan_list(OnRequestResult callback);  // clans that the player could join
    void req_clan_search(eClanSearchType type, const std::string& name, OnRequestResult callback);

    // ---- joining and leaving ----

    void req_create_clan(const ClanInfo& info, OnRequestResult onCreated);
    // `callback` runs if the clan has to accept the player first. If the player becomes a member at once,
    // Clan::OnReceiveClanState is called instead.
    void req_clan_join(const std::string& CU, OnRequestResult callback);
    void req_join_cancel_clan(OnRequestResult callback);
    void req_clan_leave(const std::string& targetUKey, OnRequestResult callback);
    void req_break_up_clan(OnRequestResult callback);

    // ---- members ----

    // Fetches the next members of the clan, after the one whose Idx is `index`. 0 fetches the first ones.
    void req_memeber_list(std::int64_t index, OnRequestResult callback);
    void req_clan_member_search(const std::string& name, OnRequestResult callback);
    void req_appoint_member(const std::string& uKey, eClanCommandType cmd, OnRequestResult callback);
    void req_wait_sign_user(OnRequestResult callback);  // players who ask to join
    // Accepts or rejects a player who asks to join. `onWithdrawn` runs if the player doesn't ask any more.
    void req_allow_sign_user(const std::string& playerKey, bool isAccepted, OnRequestResult onDone,
                             OnRequestResult onWithdrawn);

private:
    void req_login();
    void OnClosed(bool byClient, QivSignalR::SignalR::Reason reason);
    void OnLoginRefused();
    void ans_clan_state(const QivServerCommon::ClanProtocol::ANS_CLAN_INFO& answer);
    void StoreClan(const ClanInfo& clan, eClanJoinStatus joinStatus, eClanMemberGrade grade);
    void ShowChangedClan(const QivServerCommon::ClanProtocol::ANS_CLAN_INFO& answer);
    void AnswerJoinRequest(const std::string& applicantKey, bool isAccepted, const OnRequestResult& onDone,
                           const OnRequestResult& onWithdrawn);
    void ApplyMemberCommand(const std::string& memberKey, eClanCommandType command,
                            const OnRequestResult& callback);
    void ExpelMember(const std::string& memberKey, const OnRequestResult& callback);
    void ChangeGrade(const std::string& memberKey, eClanMemberGrade grade, const OnRequestResult& callback);

    bool _isLoggedIn = false;
};
