// Joins the clan page, its windows and the clan hub, which don't know each other: the page binds these while
// it shows. Unbound ones do nothing.
#pragma once

#include <string>

#include "client/social/clan/clan_types.h"
#include "client/social/clan/clan_ui.h"
#include "engine/core/process_state.h"

struct Clan {
    template <class... Args>
    using Hook = engine::Handler<Args...>;

    static Clan& Instance() { return engine::ProcessState::Of<Clan>(); }

    Hook<bool> SetWaitPage;
    Hook<int> OnErrorMessage;  // a result code
    Hook<> OnReceiveClanState;
    Hook<> CloseEvent;  // the way back from the open window, if it has one
    Hook<ClanUI::eClanSubMenu> OpenSubMenu;
    Hook<> OnReceiveCreateClan, OnReceiveBreakUpClan, OnReceiveLeaveClan;
    Hook<const std::string& /*whom*/, eClanCommandType> OnClickMemberAppint;
    Hook<> OnClickWaitUserList;
    Hook<eClanSearchType, const std::string&> OnClickSearchClan;
    Hook<const std::string& /*the clan's key*/> OnClickSignClan;
    Hook<> OnClickCancelSignClan;
};
