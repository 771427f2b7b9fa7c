#include "client/social/buddy/buddy_hub.h"

#include <algorithm>

#include "client/core/ui/message_manager.h"
#include "client/data/text_ids.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/buddy_hub.h"
#include "client/net/connection_popups.h"
#include "client/net/manager.h"
#include "client/net/protocol/return_type.h"
#include "client/net/push_handlers.h"
#include "client/social/buddy/buddy_interwork.h"
#include "client/social/buddy/buddy_menu_ui.h"
#include "client/social/profile/profile.h"

using namespace QivServerCommon::BuddyProtocol;
using QivSignalR::eConnectAddressType;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using QivSignalR::ReadPush;
using eState = BuddyMenuUi::eState;

namespace {

constexpr int kOnItsWay = 110353;

// Tells the player why not. Whoever accepts somebody asks for nothing: it is a matter of whose list is full.
void Explain(int code, bool accepts) {
    static constexpr std::pair<int, int> kTexts[] = {{eRtn_DB_Friend_Dont_Find, 110350},
                                                     {eRtn_DB_Already_Exists_Friend, 110351},
                                                     {eRtn_DB_Too_Many_Request, 944},
                                                     {eRtn_DB_Max_Request_Buddy, 945},
                                                     {eRtn_Buddy_Unknown_User_NickName, 100369},
                                                     {eRtn_My_Buddy_Max, 944},
                                                     {eRtn_Buddy_Dont_Find_My_NickName, 110352}};
    if (code == eRtn_Success) return;
    constexpr int kFull = 110372, kOthersFull = 110373;
    if (accepts && (code == eRtn_My_Buddy_Max || code == eRtn_DB_Max_Request_Buddy)) {
        MessageManager::ShowError(code == eRtn_My_Buddy_Max ? kFull : kOthersFull, 2);
        return;
    }
    const auto text = std::ranges::find(kTexts, code, &std::pair<int, int>::first);
    MessageManager::ShowError(
        text == std::end(kTexts) ? QivSignalR::ErrorTextId(code, text_id::kConnectionFailed) : text->second,
        1);
}

// Whether whoever asked goes on. Players who can't take more requests are dealt with like those who were
// asked, and a search that finds nobody has come to its end, too.
template <class Answer>
bool IsDone(const Answer& answer) {
    if (std::is_same_v<Answer, ANS_REQUEST_BUDDY> || std::is_same_v<Answer, ANS_INVITE_ALL_RECOMMEND_BUDDY>)
        if (answer.RS == eRtn_DB_Too_Many_Request || answer.RS == eRtn_DB_Max_Request_Buddy) return true;
    if (std::is_same_v<Answer, ANS_FIND_BUDDY> && answer.RS == eRtn_Buddy_Unknown_User_NickName) return true;
    return answer.RS == eRtn_Success;
}

}  // namespace

// ---- the connection ----

bool BuddyHub::isAlive() { return Manager::IsAlive(eConnectAddressType::buddy); }

bool BuddyHub::Connect() {
    if (isAlive()) return false;
    const auto* server = Manager::GetConnectAddressInfo(eConnectAddressType::buddy);
    BuddyMenuUi::SetState(server && !server->address.empty() ? eState::init : eState::errorHub);
    QivSignalR::BuddyHub::Connecting({this, &BuddyHub::OnConnected}, {this, &BuddyHub::OnClosed});
    return true;
}

void BuddyHub::OnClosed(bool, QivSignalR::SignalR::Reason) { BuddyMenuUi::SetState(eState::errorHub); }

void BuddyHub::OnConnected() {
    BuddyMenuUi::SetState(eState::connected);
    REQ_LOGIN request;
    request.NN = MyInfo::Instance().NickName;
    Manager::Request<ANS_LOGIN>(eHubType::buddy, request, {this, &BuddyHub::ans_login});
}

void BuddyHub::ans_login(const ANS_LOGIN& answer) {
    if (answer.RS != 0) return OnLoginRefused();
    BuddyMenuUi::SetState(eState::init);
    Manager::Request<ANS_BUDDY_LIST>(eHubType::buddy, REQ_BUDDY_LIST(), {this, &BuddyHub::ans_buddy_list});
}

// The same account has its lists filled anew, too: who has gone from them meanwhile isn't named.
void BuddyHub::ans_buddy_list(const ANS_BUDDY_LIST& answer) {
    if (answer.RS != 0) return OnLoginRefused();
    for (const auto type : {eBuddyState::Friend, eBuddyState::Temp, eBuddyState::Recommend,
                            eBuddyState::Request, eBuddyState::BlockList})
        Buddy_Interwork::BuddyRemoveAll(type);
    for (const QivBuddyInfo& info : answer.bi) Buddy_Interwork::AddBuddyInfo(info);
    BuddyMenuUi::SetState(eState::setupUi);
    UpdateRequestIndicator();
}

void BuddyHub::OnLoginRefused() {
    Manager::Close(eConnectAddressType::buddy);  // the next try begins anew
    BuddyMenuUi::SetState(eState::errorRS);
}

void BuddyHub::UpdateRequestIndicator() {
    Buddy_Interwork::GetList(eBuddyState::Request).list().empty()
        ? LobbyScene::RemoveNewEventIndicator("friend")
        : LobbyScene::AddNewEventIndicator("friend");
}

// ---- requests ----

template <class Answer, class Message>
void BuddyHub::SendRequest(Message request, std::function<void(const Answer&)> done) {
    if (!isAlive()) return;
    BuddyMenuUi::SetState(eState::request);
    const auto answered = [done = std::move(done)](const Answer& answer) {
        BuddyMenuUi::SetState(eState::requestDone);
        Explain(answer.RS, std::is_same_v<Answer, ANS_PROCESS_BUDDY_REQUEST>);
        if (IsDone(answer)) done(answer);
    };
    Manager::Request<Answer>(eHubType::buddy, std::move(request), {this, answered}, true);
}

template <class Answer, class Message>
void BuddyHub::SendPlayerRequest(const std::string& nickName, Message request, OnRequestResult callback) {
    request.NN = nickName;
    SendRequest<Answer>(std::move(request), [nickName, callback](const Answer&) { callback(nickName); });
}

void BuddyHub::req_request_buddy(const std::string& nickName, OnRequestResult callback) {
    REQ_REQUEST_BUDDY request;
    request.NN = nickName;
    SendRequest<ANS_REQUEST_BUDDY>(request, [nickName, callback](const ANS_REQUEST_BUDDY& answer) {
        constexpr int kAreFriends = 110374;
        const QivBuddyInfo* known = Buddy_Interwork::Find(nickName);
        const bool hadAsked = known && known->BS == eBuddyState::Request;  // so this is a yes
        if (answer.RS == eRtn_Success) MessageManager::AddMessage(hadAsked ? kAreFriends : kOnItsWay, 1);
        callback(nickName);
    });
}

void BuddyHub::req_process_buddy_request(const std::string& nickName, bool accept, OnRequestResult callback) {
    REQ_PROCESS_BUDDY_REQUEST request;
    request.R = accept;
    SendPlayerRequest<ANS_PROCESS_BUDDY_REQUEST>(nickName, request, std::move(callback));
}

void BuddyHub::req_delete_buddy(const std::string& nickName, OnRequestResult callback) {
    SendPlayerRequest<ANS_DELETE_BUDDY>(nickName, REQ_DELETE_BUDDY(), std::move(callback));
}

void BuddyHub::req_register_blocklist(const std::string& nickName, OnRequestResult callback) {
    SendPlayerRequest<ANS_REGISTER_BLOCKLIST>(nickName, REQ_REGISTER_BLOCKLIST(), std::move(callback));
}

void BuddyHub::req_find_buddy(const std::string& nickName, OnFindBuddy callback) {
    REQ_FIND_BUDDY request;
    request.NN = nickName;
    SendRequest<ANS_FIND_BUDDY>(request, [callback](const ANS_FIND_BUDDY& answer) {
        callback(answer.RS == eRtn_Success ? &answer.bi : nullptr);
    });
}

void BuddyHub::req_invite_all_recommend_buddy(OnRequestResult callback) {
    SendRequest<ANS_INVITE_ALL_RECOMMEND_BUDDY>(REQ_INVITE_ALL_RECOMMEND_BUDDY(),
                                                [callback](const ANS_INVITE_ALL_RECOMMEND_BUDDY& answer) {
                                                    if (answer.RS == eRtn_Success && !answer.isn.empty())
                                                        MessageManager::AddMessage(kOnItsWay, 1);
                                                    for (const auto& nickName : answer.isn)
                                                        callback(nickName);
                                                });
}

void BuddyHub::req_buddy_profile_info(const std::string& nickName, OnRequestResult callback) {
    REQ_BUDDY_PROFILE_INFO request;
    request.NN = nickName;
    SendRequest<ANS_BUDDY_PROFILE_INFO>(request, [callback](const ANS_BUDDY_PROFILE_INFO& answer) {
        Profile::sData().Set(answer.userlog.UKey, answer.userlog);
        callback(answer.userlog.UKey);
    });
}

void BuddyHub::req_refresh_recommend_friend(OnRefreshList callback) {
    SendRequest<ANS_REFRESH_RECOMMEND_FRIEND>(
        REQ_REFRESH_RECOMMEND_FRIEND(),
        [callback](const ANS_REFRESH_RECOMMEND_FRIEND& answer) { callback(answer.bi); });
}

// ---- pushes ----

REGISTER_PUSH_HANDLER("SYNC_CHANGE_USER_STATE", &BuddyHub::FUNC_SYNC_CHANGE_USER_STATE, buddy)
void BuddyHub::FUNC_SYNC_CHANGE_USER_STATE(engine::HubProxy&, const engine::HubMessage& push) {
    const auto news = ReadPush<SYNC_CHANGE_USER_STATE>(push);
    Buddy_Interwork::UpdateState(news.NN, news.US);
}

REGISTER_PUSH_HANDLER("SYNC_NEW_REQUEST_BUDDY", &BuddyHub::FUNC_SYNC_NEW_REQUEST_BUDDY, buddy)
// Somebody asks, has said yes, or is no longer known: the record says which.
void BuddyHub::FUNC_SYNC_NEW_REQUEST_BUDDY(engine::HubProxy&, const engine::HubMessage& push) {
    Buddy_Interwork::AddBuddyInfo(ReadPush<SYNC_NEW_REQUEST_BUDDY>(push).bi);
    UpdateRequestIndicator();
}

REGISTER_PUSH_HANDLER("SYNC_DELETE_ALL_TEMP_BUDDY", &BuddyHub::FUNC_SYNC_DELETE_ALL_TEMP_BUDDY, buddy)
void BuddyHub::FUNC_SYNC_DELETE_ALL_TEMP_BUDDY(engine::HubProxy&, const engine::HubMessage&) {
    Buddy_Interwork::BuddyRemoveAll(eBuddyState::Temp);
}
