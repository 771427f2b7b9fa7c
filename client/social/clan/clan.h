// Callbacks that connect the clan page with its windows and the clan hub, so that the windows and the hub
// don't depend on the page. The page sets the callbacks while it is open. A callback that isn't set does
// nothing.
#pragma once

#include <string>

#include "client/social/clan/clan_types.h"
#include "client/social/clan/clan_ui.h"
#include "engine/core/global_objects.h"

struct Clan {
    template <class... Args>
    using Callback = engine::Handler<Args...>;

    static Clan& Instance() { return engine::GlobalObjects::Get<Clan>(); }

    Callback<bool> SetWaitPage;     // shows or hides the sign that the page is waiting
    Callback<int> OnErrorMessage;   // a request has failed; the argument is the server's result code
    Callback<> OnReceiveClanState;  // MyClanInfo was updated
    Callback<> CloseEvent;          // closes the open window of the page; if empty, the whole page closes
    Callback<ClanUI::eClanSubMenu> OpenSubMenu;
    Callback<> OnReceiveCreateClan, OnReceiveBreakUpClan, OnReceiveLeaveClan;
    Callback<const std::string& /*the member's user key*/, eClanCommandType> OnClickMemberAppint;
    Callback<> OnClickWaitUserList;
    Callback<eClanSearchType, const std::string&> OnClickSearchClan;
    Callback<const std::string& /*the clan's key*/> OnClickSignClan;
    Callback<> OnClickCancelSignClan;
};
