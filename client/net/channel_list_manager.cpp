#include "client/net/channel_list_manager.h"

#include <algorithm>
#include <ranges>

#include "client/core/qiv_log.h"
#include "client/net/manager.h"
#include "engine/core/global_objects.h"

using QivSignalR::eConnectAddressType;
using QivSignalR::Manager;

ChannelListManager& ChannelListManager::Instance() {
    return engine::GlobalObjects::Get<ChannelListManager>();
}

void ChannelListManager::SetChannelList(const std::vector<ChannelInfo>& list) { chList = list; }

// Returns the channels of one page, sorted by number. The last page can have fewer than `pageSize` channels.
std::vector<ChannelListManager::ChannelInfo> ChannelListManager::GetChannelData(int pageIndex, int pageSize) {
    std::ranges::sort(chList, {}, &ChannelInfo::Number);
    const long firstIndex = std::max(static_cast<long>(pageIndex) * pageSize, 0L);
    const auto page = chList | std::views::drop(firstIndex) | std::views::take(pageSize);
    return {page.begin(), page.end()};
}

// Makes all later connections use the servers of this channel. The list of channels says where they are.
void ChannelListManager::SetConnectionAddress(int channelNumber) {
    currChannelNum = channelNumber;
    const std::string gameAddress = GetGameServerURI(channelNumber);
    const std::string chatAddress = GetLobbyChatServerURL(channelNumber);
    const std::string lobbyAddress = GetGameLobbyURI(channelNumber);
    Manager::AddConnectAddress(eConnectAddressType::game, "game_server", gameAddress);
    Manager::AddConnectAddress(eConnectAddressType::chatLobby, "chat_lobby_server", chatAddress);
    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", lobbyAddress);
    // The lobby server also serves clans and friends.
    Manager::AddConnectAddress(eConnectAddressType::clan, "clan_server", lobbyAddress);
    Manager::AddConnectAddress(eConnectAddressType::buddy, "buddy_server", lobbyAddress);
}

std::string ChannelListManager::GetGameServerURI(int channelNumber) const {
    return FindAddress(channelNumber, &ChannelInfo::GameURL, "GetGameServerURI");
}
std::string ChannelListManager::GetLobbyChatServerURL(int channelNumber) const {
    return FindAddress(channelNumber, &ChannelInfo::ChatURL, "GetLobbyChatServerURL");
}
std::string ChannelListManager::GetGameLobbyURI(int channelNumber) const {
    return FindAddress(channelNumber, &ChannelInfo::LobbyURL, "GetGameLobbyURI");
}

// Returns one of the channel's addresses, for example &ChannelInfo::GameURL. `callerName` stands in the error
// message.
std::string ChannelListManager::FindAddress(int channelNumber, std::string ChannelInfo::* address,
                                            const char* callerName) const {
    const auto channel = std::ranges::find(chList, channelNumber, &ChannelInfo::Number);
    if (channel != chList.end()) return (*channel).*address;
    QivLog::LogError(std::string("[ ") + callerName + " ] invalid channel number " +
                     std::to_string(channelNumber));
    return "";
}
