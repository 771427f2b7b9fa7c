#include "client/lobby/channel_user_list.h"

#include <unordered_map>

#include "client/net/hub.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/push_handlers.h"
#include "engine/core/global_objects.h"

using QivServerCommon::LobbyProtocol::SYNC_CHANNEL_USERINFO;
using QivServerCommon::LobbyProtocol::SYNC_CHANNEL_USERLIST;
using QivSignalR::ReadPush;

REGISTER_PUSH_HANDLER("SYNC_CHANNEL_USERLIST", &ChannelUserList::FUNC_SYNC_CHANNEL_USERLIST, lobby)
REGISTER_PUSH_HANDLER("SYNC_CHANNEL_USERINFO", &ChannelUserList::FUNC_SYNC_CHANNEL_USERINFO, lobby)

namespace {

// The players in the channel, by their user keys.
std::unordered_map<std::string, ChannelUserList::QivUserInfo>& Users() {
    struct State {
        std::unordered_map<std::string, ChannelUserList::QivUserInfo> users;
    };
    return engine::GlobalObjects::Get<State>().users;
}

}  // namespace

void ChannelUserList::Add(const QivUserInfo& info) { Users()[info.UKey] = info; }
void ChannelUserList::Remove(const std::string& uid) { Users().erase(uid); }

const ChannelUserList::QivUserInfo* ChannelUserList::GetUser(const std::string& uid) {
    const auto found = Users().find(uid);
    return found == Users().end() ? nullptr : &found->second;
}

// The server has sent a list of players in the channel.
void ChannelUserList::FUNC_SYNC_CHANNEL_USERLIST(engine::HubProxy&, const engine::HubMessage& push) {
    const auto userList = ReadPush<SYNC_CHANNEL_USERLIST>(push);
    for (const auto& user : userList.Players()) Add(user);
}

// The server has sent one player of the channel, who is added or replaces his old entry.
void ChannelUserList::FUNC_SYNC_CHANNEL_USERINFO(engine::HubProxy&, const engine::HubMessage& push) {
    Add(ReadPush<SYNC_CHANNEL_USERINFO>(push).Player());
}
