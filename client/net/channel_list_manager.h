// The game's channels, and the one that the player has chosen. A channel is a group of lobby, game and chat
// servers.
#pragma once

#include <string>
#include <vector>

#include "client/net/protocol/auth_protocol.h"

class ChannelListManager {
public:
    using ChannelInfo = QivServerCommon::AuthProtocol::ChannelInfo;

    static ChannelListManager& Instance();

    void SetChannelList(const std::vector<ChannelInfo>& list);

    // Returns one page of the list, sorted by channel number, with up to `pageSize` channels.
    std::vector<ChannelInfo> GetChannelData(int pageIndex, int pageSize);

    // Chooses the servers of this channel for all later connections.
    void SetConnectionAddress(int channelNumber);

    // The channel's addresses. If there is no such channel, they are empty, and an error is logged.
    std::string GetGameServerURI(int channelNumber) const;
    std::string GetLobbyChatServerURL(int channelNumber) const;
    std::string GetGameLobbyURI(int channelNumber) const;

    std::vector<ChannelInfo> chList;
    int currChannelNum = 0;

private:
    std::string FindAddress(int channelNumber, std::string ChannelInfo::* address,
                            const char* callerName) const;
};
