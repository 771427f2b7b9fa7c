// The game's channels, each a group of lobby, game and chat servers, and the one the player chose.
#pragma once

#include <string>
#include <vector>

#include "client/net/protocol/auth_protocol.h"

class ChannelListManager {
public:
    using ChannelInfo = QivServerCommon::AuthProtocol::ChannelInfo;

    static ChannelListManager& Instance();

    void SetChannelList(const std::vector<ChannelInfo>& list);
    std::vector<ChannelInfo> GetChannelData(int pageIndex, int getCount);  // one page, by channel number

    // From the next connect on, the hubs go to this channel's servers.
    void SetConnectionAddress(int chNum);

    std::string GetGameServerURI(int chNum) const;
    std::string GetLobbyChatServerURL(int chNum) const;
    std::string GetGameLobbyURI(int chNum) const;

    std::vector<ChannelInfo> chList;
    int currChannelNum = 0;

private:
    std::string AddressOf(int chNum, std::string ChannelInfo::* address, const char* asker) const;
};
