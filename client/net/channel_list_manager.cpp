#include "client/net/channel_list_manager.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "client/net/manager.h"
#include "engine/core/process_state.h"

using QivSignalR::eConnectAddressType;

ChannelListManager& ChannelListManager::Instance() { return engine::ProcessState::Get<ChannelListManager>(); }

void ChannelListManager::SetChannelList(const std::vector<ChannelInfo>& list) { chList = list; }

// Sorts the channels by number, and returns those of one page. A full page has `pageSize` channels; the last
// page can have fewer.
std::vector<ChannelListManager::ChannelInfo> ChannelListManager::GetChannelData(int pageIndex, int pageSize) {
    auto& channels = chList;
    std::ranges::sort(channels, {}, &ChannelInfo::ChNum);  // channel number
    const auto channelCount = static_cast<long>(channels.size());
    const long firstIndex = std::clamp(static_cast<long>(pageIndex) * pageSize, 0L, channelCount);
    const long endIndex = std::clamp(firstIndex + pageSize, firstIndex, channelCount);
    return {channels.begin() + firstIndex, channels.begin() + endIndex};
}

// Makes all later connections use the servers of this channel. The list of channels says where they are.
void ChannelListManager::SetConnectionAddress(int channelNumber) {
    constexpr auto setServerAddress = &QivSignalR::Manager::AddConnectAddress;
    currChannelNum = channelNumber;
    const std::string gameAddress = GetGameServerURI(channelNumber);
    const std::string chatAddress = GetLobbyChatServerURL(channelNumber);
    const std::string lobbyAddress = GetGameLobbyURI(channelNumber);
    setServerAddress(eConnectAddressType::game, "game_server", gameAddress);
    setServerAddress(eConnectAddressType::chatLobby, "chat_lobby_server", chatAddress);
    setServerAddress(eConnectAddressType::lobby, "lobby_server", lobbyAddress);
    // The lobby server also serves clans and friends.
    setServerAddress(eConnectAddressType::clan, "clan_server", lobbyAddress);
    setServerAddress(eConnectAddressType::buddy, "buddy_server", lobbyAddress);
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
    const auto channel = std::ranges::find(chList, channelNumber, &ChannelInfo::ChNum);
    if (channel != chList.end()) return (*channel).*address;
    QivLog::LogError(std::string("[ ") + callerName + " ] invalid channel number " +
                     std::to_string(channelNumber));
    return "";
}
