// Joins the clan page, its windows and the clan hub, which don't know each other: the page binds these while
// it shows. Unbound ones do nothing.
#pragma once

#include <string>

#include "client/social/clan/clan_types.h"
#include "client/social/clan/clan_ui.h"
#include "engine/core/process_state.h"

struct Clan {
    template <class... Args>
    using Callback = engine::Handler<Args...>;

    static Clan& Instance() { return engine::ProcessState::Of<Clan>(); }

    Callback<bool> SetWaitPage;
    Callback<int> OnErrorMessage;  // a result code
    Callback<> OnReceiveClanState;
    Callback<> CloseEvent;  // the way back from the open window, if it has one
    Callback<ClanUI::eClanSubMenu> OpenSubMenu;
    Callback<> OnReceiveCreateClan, OnReceiveBreakUpClan, OnReceiveLeaveClan;
    Callback<const std::string& /*whom*/, eClanCommandType> OnClickMemberAppint;
    Callback<> OnClickWaitUserList;
    Callback<eClanSearchType, const std::string&> OnClickSearchClan;
    Callback<const std::string& /*the clan's key*/> OnClickSignClan;
    Callback<> OnClickCancelSignClan;
};
