// Whom the player knows: friends, those he played with, whom he has blocked, who asks and who is
// recommended. Each stands in one of the lists, by his nickname.
#pragma once

#include "client/core/server_data_manager.h"
#include "client/net/protocol/buddy_protocol.h"

class BuddyHub;

using QivServerCommon::BuddyProtocol::eBuddyState;
using QivServerCommon::BuddyProtocol::eUserState;
using QivServerCommon::BuddyProtocol::QivBuddyInfo;

class Buddy_Interwork {
public:
    using BuddyList = ServerDataManager<&QivBuddyInfo::NN>;

    static BuddyHub& buddyHub();
    static void ConnectBuddy();  // where the page isn't closed

    static BuddyList& GetList(eBuddyState state);
    static const QivBuddyInfo* Find(const std::string& nickName);  // none for strangers

    static void AddBuddyInfo(QivBuddyInfo info);  // into the list that it says, out of any other
    static void RemoveBuddyInfo(const std::string& nickName);
    static void MoveBuddy(const std::string& nickName, eBuddyState to);
    static void UpdateState(const std::string& nickName, eUserState userState);
    static void BuddyRemoveAll(eBuddyState type);

private:
    struct State;
};
