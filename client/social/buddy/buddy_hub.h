// What the client tells and asks the friends' server. The answers come back as they are understood: where
// something went wrong the player has been told, and nobody else hears of it.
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
    using OnFindBuddy = engine::Handler<const QivBuddyInfo*>;  // none: there is nobody of that name
    using OnRefreshList = engine::Handler<const std::vector<QivBuddyInfo>&>;

    static bool isAlive();
    bool Connect();  // logs in and fetches the lists; false if it is connected already

    void req_request_buddy(const std::string& nickName, OnRequestResult callback);
    void req_process_buddy_request(const std::string& nickName, bool accept, OnRequestResult callback);
    void req_find_buddy(const std::string& nickName, OnFindBuddy callback);
    void req_delete_buddy(const std::string& nickName, OnRequestResult callback);
    void req_register_blocklist(const std::string& nickName, OnRequestResult callback);
    void req_invite_all_recommend_buddy(OnRequestResult callback);  // called for each who was asked
    void req_buddy_profile_info(const std::string& nickName, OnRequestResult callback);  // with his key
    void req_refresh_recommend_friend(OnRefreshList callback);

    static void UpdateRequestIndicator();  // at the lobby's button, while somebody waits for an answer

    static void FUNC_SYNC_CHANGE_USER_STATE(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_NEW_REQUEST_BUDDY(engine::HubProxy& hub, const engine::HubMessage& push);
    static void FUNC_SYNC_DELETE_ALL_TEMP_BUDDY(engine::HubProxy& hub, const engine::HubMessage& push);

private:
    template <class Answer, class Message>
    void SendRequest(Message request, std::function<void(const Answer&)> done);
    template <class Answer, class Message>
    void SendPlayerRequest(const std::string& nickName, Message request, OnRequestResult callback);

    void OnConnected();
    void OnClosed(bool byClient, QivSignalR::SignalR::Reason reason);
    void ans_login(const QivServerCommon::BuddyProtocol::ANS_LOGIN& answer);
    void ans_buddy_list(const QivServerCommon::BuddyProtocol::ANS_BUDDY_LIST& answer);
    void OnLoginRefused();
};
