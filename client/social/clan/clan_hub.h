// The client's side of the clan server. What it answers goes into Clan_Interwork and MyClanInfo first; then
// whoever asked is called.
// A refusal goes to the clan page instead (Clan::OnErrorMessage).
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

    OnRequestResult _LobbyClanUiUpdate;  // called when the player's clan may be another one

    bool Connect();            // and logs in; false while there is a connection
    bool IsLoggingIn() const;  // Clan::OnReceiveClanState comes right after

    // ---- clans ----

    void req_clan_info(OnRequestResult callback);  // the player's own
    void CheckForChanges();                        // the same, unseen: only a change is told
    void req_clan_list(OnRequestResult callback);  // some that he could join
    void req_clan_search(eClanSearchType type, const std::string& name, OnRequestResult callback);

    // ---- coming and going ----

    void req_create_clan(const ClanInfo& info, OnRequestResult callback);
    // Called back if the clan has yet to answer. Who is in at once hears of it by Clan::OnReceiveClanState.
    void req_clan_join(const std::string& CU, OnRequestResult callback);
    void req_join_cancel_clan(OnRequestResult callback);
    void req_clan_leave(const std::string& targetUKey, OnRequestResult callback);
    void req_break_up_clan(OnRequestResult callback);

    // ---- members ----

    void req_memeber_list(std::int64_t index, OnRequestResult callback);  // those after this one
    void req_clan_member_search(const std::string& name, OnRequestResult callback);
    void req_appoint_member(const std::string& uKey, eClanCommandType cmd, OnRequestResult callback);
    void req_wait_sign_user(OnRequestResult callback);  // who asks to join
    void req_allow_sign_user(const std::string& ukey, bool isAllow, OnRequestResult callback,
                             OnRequestResult gone);  // if he doesn't ask any more

private:
    void req_login();
    void OnClosed(bool byClient, QivSignalR::SignalR::Reason reason);
    void ans_clan_state(const QivServerCommon::ClanProtocol::ANS_CLAN_INFO& answer);

    bool _isLoggedIn = false;
};
