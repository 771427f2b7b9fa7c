// The lists of players that the local player has to do with: friends, recent fellow players, blocked players,
// friend requests and suggestions. Each player is in one list at most. Players are found by nickname.
#pragma once

#include "client/core/server_data_manager.h"
#include "client/net/protocol/buddy_protocol.h"

class BuddyHub;

using QivServerCommon::BuddyProtocol::eBuddyState;
using QivServerCommon::BuddyProtocol::eUserState;
using QivServerCommon::BuddyProtocol::QivBuddyInfo;

class Buddy_Interwork {
public:
    using BuddyList = ServerDataManager<QivBuddyInfo, &QivBuddyInfo::Nickname>;

    static BuddyHub& buddyHub();
    static void ConnectBuddy();  // does nothing if the servers have disabled the friends page

    static BuddyList& GetList(eBuddyState state);
    static const QivBuddyInfo* Find(const std::string& nickName);  // null for unknown players

    // Adds or updates a player. The player is removed from all lists except `info.List()`.
    static void AddBuddyInfo(QivBuddyInfo info);
    static void RemoveBuddyInfo(const std::string& nickName);
    static void MoveBuddy(const std::string& nickName, eBuddyState to);
    static void UpdateState(const std::string& nickName, eUserState userState);
    static void BuddyRemoveAll(eBuddyState type);

private:
    struct State;

    static void RemoveOldNickname(const QivBuddyInfo& info);
};
