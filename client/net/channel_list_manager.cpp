#include "client/net/channel_list_manager.h"

#include <algorithm>

#include "client/core/qiv_log.h"
#include "client/net/manager.h"
#include "engine/core/process_state.h"

using QivSignalR::eConnectAddressType;

ChannelListManager& ChannelListManager::Instance() { return engine::ProcessState::Of<ChannelListManager>(); }

void ChannelListManager::SetChannelList(const std::vector<ChannelInfo>& list) { chList = list; }

std::vector<ChannelListManager::ChannelInfo> ChannelListManager::GetChannelData(int pageIndex, int getCount) {
    std::ranges::sort(chList, {}, &ChannelInfo::ChNum);
    const auto count = static_cast<long>(chList.size());
    const long from = std::clamp(static_cast<long>(pageIndex) * getCount, 0L, count);
    const long to = std::clamp(from + getCount, from, count);
    return {chList.begin() + from, chList.begin() + to};
}

void ChannelListManager::SetConnectionAddress(int chNum) {
    using QivSignalR::Manager;
    currChannelNum = chNum;
    Manager::AddConnectAddress(eConnectAddressType::game, "game_server", GetGameServerURI(chNum));
    Manager::AddConnectAddress(eConnectAddressType::chatLobby, "chat_lobby_server",
                               GetLobbyChatServerURL(chNum));
    const std::string lobby = GetGameLobbyURI(chNum);  // clans and friends are looked after there, too
    Manager::AddConnectAddress(eConnectAddressType::lobby, "lobby_server", lobby);
    Manager::AddConnectAddress(eConnectAddressType::clan, "clan_server", lobby);
    Manager::AddConnectAddress(eConnectAddressType::buddy, "buddy_server", lobby);
}

std::string ChannelListManager::GetGameServerURI(int chNum) const {
    return AddressOf(chNum, &ChannelInfo::GameURL, "GetGameServerURI");
}
std::string ChannelListManager::GetLobbyChatServerURL(int chNum) const {
    return AddressOf(chNum, &ChannelInfo::ChatURL, "GetLobbyChatServerURL");
}
std::string ChannelListManager::GetGameLobbyURI(int chNum) const {
    return AddressOf(chNum, &ChannelInfo::LobbyURL, "GetGameLobbyURI");
}

std::string ChannelListManager::AddressOf(int chNum, std::string ChannelInfo::* address,
                                          const char* asker) const {
    const auto channel = std::ranges::find(chList, chNum, &ChannelInfo::ChNum);
    if (channel != chList.end()) return (*channel).*address;
    QivLog::LogError(std::string("[ ") + asker + " ] invalid channel number " + std::to_string(chNum));
    return "";
}
