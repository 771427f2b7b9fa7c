// Requests to the friends server. A request's callback runs on success. Those of friend requests and
// searches also run after some refusals. The player sees an error message for every refusal.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "client/net/protocol/buddy_protocol.h"
#include "client/net/signal_r.h"
#include "engine/net/hub_client.h"

class BuddyHub : public engine::Object {
public:
    using QivBuddyInfo = QivServerCommon::BuddyProtocol::QivBuddyInfo;
    using OnRequestResult = engine::Handler<const std::string& /*nickname*/>;
    using OnFindBuddy = engine::Handler<const QivBuddyInfo*>;  // null if no player has that name
    using OnRefreshList = engine::Handler<const std::vector<QivBuddyInfo>&>;

    static bool isAlive();
    bool Connect();  // also logs in and fetches the lists of players; returns false if already connected

    void req_request_buddy(const std::string& nickName, OnRequestResult callback);  // sends a friend request
    void req_process_buddy_request(const std::string& nickName, bool accept, OnRequestResult callback);
    void req_find_buddy(const std::string& nickName, OnFindBuddy callback);
    void req_delete_buddy(const std::string& nickName, OnRequestResult callback);
    void req_register_blocklist(const std::string& nickName, OnRequestResult callback);
    void req_invite_all_recommend_buddy(OnRequestResult callback);  // `callback` runs for each invited player
    // The callback gets the player's user key, with which Profile::sData() returns the profile.
    void req_buddy_profile_info(const std::string& nickName, OnRequestResult callback);
    void req_refresh_recommend_friend(OnRefreshList callback);

    static void UpdateRequestIndicator();  // marks the lobby's friends button if requests are unanswered

    static void FUNC_SYNC_CHANGE_USER_STATE(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_NEW_REQUEST_BUDDY(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DELETE_ALL_TEMP_BUDDY(engine::HubProxy& hub, const engine::HubMessage& push);

private:
    template <class Answer, class Message>
    void SendRequest(Message request, std::function<void(const Answer&)> callback,
                     std::vector<int> errorsForCallback = {});
    template <class Answer, class Message>
    void SendPlayerRequest(const std::string& nickName, Message request, OnRequestResult callback);

    void OnConnected();
    void OnClosed(bool byClient, QivSignalR::SignalR::Reason reason);
    void ans_login(const QivServerCommon::BuddyProtocol::ANS_LOGIN& answer);
    void ans_buddy_list(const QivServerCommon::BuddyProtocol::ANS_BUDDY_LIST& answer);
    void OnLoginRefused();
};
