#include "client/social/buddy/buddy_hub.h"

#include <algorithm>
#include <span>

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

constexpr int kRequestSent = 110353;      // "Your request is on its way."
constexpr int kNowFriends = 110374;       // "You are friends now."
constexpr int kAlreadyFriends = 110351;   // "You are friends already."
constexpr int kNotInList = 110350;        // "This player is no longer in your list."
constexpr int kNoPlayerFound = 100369;    // "No player found."
constexpr int kThatIsYou = 110352;        // "That is you."
constexpr int kTooManyOwnRequests = 944;  // "Your friend list is full, or too many of your requests wait …"
constexpr int kTooManyRequestsForPlayer = 945;  // "This player cannot take more friend requests."
constexpr int kOwnListFull = 110372;            // "Your friend list is full."
constexpr int kOtherListFull = 110373;          // "This player's friend list is full."

constexpr float kErrorSeconds = 1, kListFullSeconds = 2, kMessageSeconds = 1;

struct ErrorText {
    int resultCode, textId;
};

// The texts for the result codes of the friends server.
constexpr ErrorText kErrorTexts[] = {{eRtn_DB_Friend_Dont_Find, kNotInList},
                                     {eRtn_DB_Already_Exists_Friend, kAlreadyFriends},
                                     {eRtn_DB_Too_Many_Request, kTooManyOwnRequests},
                                     {eRtn_DB_Max_Request_Buddy, kTooManyRequestsForPlayer},
                                     {eRtn_Buddy_Unknown_User_NickName, kNoPlayerFound},
                                     {eRtn_My_Buddy_Max, kTooManyOwnRequests},
                                     {eRtn_Buddy_Dont_Find_My_NickName, kThatIsYou}};

// Texts for errors when the player accepts a friend request: a friend list is full. In kErrorTexts, the same
// codes have texts about friend requests that the player has sent.
constexpr ErrorText kFullListTexts[] = {{eRtn_My_Buddy_Max, kOwnListFull},
                                        {eRtn_DB_Max_Request_Buddy, kOtherListFull}};

// Returns the text for a result code, or 0 if the table doesn't contain the code.
int FindErrorText(std::span<const ErrorText> texts, int resultCode) {
    const auto found = std::ranges::find(texts, resultCode, &ErrorText::resultCode);
    return found == texts.end() ? 0 : found->textId;
}

// Tells the player why a request to the friends server has failed.
void ShowRequestError(int resultCode) {
    const int knownText = FindErrorText(kErrorTexts, resultCode);
    const int textId =
        knownText != 0 ? knownText : QivSignalR::ErrorTextId(resultCode, text_id::kConnectionFailed);
    MessageManager::ShowError(textId, kErrorSeconds);
}

template <class Answer>
void ShowErrorOf(const Answer& answer) {
    ShowRequestError(answer.ResultCode());
}

// Tells the player why his answer to a friend request has failed, for example because a friend list is full.
void ShowErrorOf(const ANS_PROCESS_BUDDY_REQUEST& answer) {
    const int resultCode = answer.ResultCode();
    const int fullListText = FindErrorText(kFullListTexts, resultCode);
    if (fullListText != 0)
        MessageManager::ShowError(fullListText, kListFullSeconds);
    else
        ShowRequestError(resultCode);
}

// After these errors, the friends page removes the invited player from the suggested friends.
const std::vector<int> kTooManyRequestsErrors = {eRtn_DB_Too_Many_Request, eRtn_DB_Max_Request_Buddy};
// After this error, the search page says that there is no such player.
const std::vector<int> kNobodyFoundErrors = {eRtn_Buddy_Unknown_User_NickName};

}  // namespace

// ---- the connection ----

bool BuddyHub::isAlive() { return Manager::IsAlive(eConnectAddressType::buddy); }

bool BuddyHub::Connect() {
    if (isAlive()) return false;
    const auto* server = Manager::GetConnectAddressInfo(eConnectAddressType::buddy);
    const bool hasAddress = server && !server->address.empty();
    BuddyMenuUi::SetState(hasAddress ? eState::init : eState::errorHub);
    QivSignalR::BuddyHub::Connecting({this, &BuddyHub::OnConnected}, {this, &BuddyHub::OnClosed});
    return true;
}

void BuddyHub::OnClosed(bool, QivSignalR::SignalR::Reason) { BuddyMenuUi::SetState(eState::errorHub); }

void BuddyHub::OnConnected() {
    BuddyMenuUi::SetState(eState::connected);
    REQ_LOGIN request;
    request.SetNickname(MyInfo::Instance().NickName);
    Manager::Request<ANS_LOGIN>(eHubType::buddy, request, {this, &BuddyHub::ans_login});
}

void BuddyHub::ans_login(const ANS_LOGIN& answer) {
    if (answer.ResultCode() != 0) return OnLoginRefused();
    BuddyMenuUi::SetState(eState::init);
    Manager::Request<ANS_BUDDY_LIST>(eHubType::buddy, REQ_BUDDY_LIST(), {this, &BuddyHub::ans_buddy_list});
}

// Replaces all player lists, because the server doesn't say which players were removed from them since the
// last connection.
void BuddyHub::ans_buddy_list(const ANS_BUDDY_LIST& answer) {
    if (answer.ResultCode() != 0) return OnLoginRefused();
    for (const auto type : {eBuddyState::Friend, eBuddyState::Temp, eBuddyState::Recommend,
                            eBuddyState::Request, eBuddyState::BlockList})
        Buddy_Interwork::BuddyRemoveAll(type);
    for (const QivBuddyInfo& info : answer.Players()) Buddy_Interwork::AddBuddyInfo(info);
    BuddyMenuUi::SetState(eState::setupUi);
    UpdateRequestIndicator();
}

void BuddyHub::OnLoginRefused() {
    Manager::Close(eConnectAddressType::buddy);  // otherwise the next Connect() wouldn't log in again
    BuddyMenuUi::SetState(eState::errorRS);
}

void BuddyHub::UpdateRequestIndicator() {
    const bool hasRequests = !Buddy_Interwork::GetList(eBuddyState::Request).list().empty();
    if (hasRequests)
        LobbyScene::AddNewEventIndicator("friend");
    else
        LobbyScene::RemoveNewEventIndicator("friend");
}

// ---- requests ----

// Sends a request, and shows a waiting sign on the friends page until the answer arrives. The player sees all
// errors. `callback` gets successful answers, and those with one of the `errorsForCallback`.
template <class Answer, class Message>
void BuddyHub::SendRequest(Message request, std::function<void(const Answer&)> callback,
                           std::vector<int> errorsForCallback) {
    if (!isAlive()) return;
    BuddyMenuUi::SetState(eState::request);
    const auto onAnswer = [callback = std::move(callback),
                           errorsForCallback = std::move(errorsForCallback)](const Answer& answer) {
        BuddyMenuUi::SetState(eState::requestDone);
        const int resultCode = answer.ResultCode();
        const bool isSuccess = resultCode == eRtn_Success;
        if (!isSuccess) ShowErrorOf(answer);
        if (isSuccess || std::ranges::count(errorsForCallback, resultCode) > 0) callback(answer);
    };
    Manager::Request<Answer>(eHubType::buddy, std::move(request), {this, onAnswer}, Manager::kBlockInput);
}

// Sends a request that concerns one player. The callback gets the player's nickname.
template <class Answer, class Message>
void BuddyHub::SendPlayerRequest(const std::string& nickName, Message request, OnRequestResult callback) {
    request.SetNickname(nickName);
    SendRequest<Answer>(std::move(request), [nickName, callback](const Answer&) { callback(nickName); });
}

// Whether this player has sent me a friend request that I haven't answered yet.
static bool HasAskedMe(const std::string& nickName) {
    const QivBuddyInfo* player = Buddy_Interwork::Find(nickName);
    return player && player->List() == eBuddyState::Request;
}

// Asks a player to become a friend. If that player has sent a request before, both are friends at once.
void BuddyHub::req_request_buddy(const std::string& nickName, OnRequestResult callback) {
    REQ_REQUEST_BUDDY request;
    request.SetNickname(nickName);
    const auto onAnswer = [nickName, callback](const ANS_REQUEST_BUDDY& answer) {
        const bool hasSucceeded = answer.ResultCode() == eRtn_Success;
        if (hasSucceeded)
            MessageManager::AddMessage(HasAskedMe(nickName) ? kNowFriends : kRequestSent, kMessageSeconds);
        callback(nickName);
    };
    SendRequest<ANS_REQUEST_BUDDY>(request, onAnswer, kTooManyRequestsErrors);
}

// Accepts or declines a player's friend request.
void BuddyHub::req_process_buddy_request(const std::string& nickName, bool accept, OnRequestResult callback) {
    REQ_PROCESS_BUDDY_REQUEST request;
    request.SetAccepted(accept);
    SendPlayerRequest<ANS_PROCESS_BUDDY_REQUEST>(nickName, request, std::move(callback));
}

// Removes a player from the list that contains him, for example the friends.
void BuddyHub::req_delete_buddy(const std::string& nickName, OnRequestResult callback) {
    SendPlayerRequest<ANS_DELETE_BUDDY>(nickName, REQ_DELETE_BUDDY(), std::move(callback));
}

// Adds a player to the list of blocked players.
void BuddyHub::req_register_blocklist(const std::string& nickName, OnRequestResult callback) {
    SendPlayerRequest<ANS_REGISTER_BLOCKLIST>(nickName, REQ_REGISTER_BLOCKLIST(), std::move(callback));
}

// Searches a player by nickname. The callback gets null if no player has that name.
void BuddyHub::req_find_buddy(const std::string& nickName, OnFindBuddy callback) {
    REQ_FIND_BUDDY request;
    request.SetNickname(nickName);
    const auto onAnswer = [callback](const ANS_FIND_BUDDY& answer) {
        const bool isFound = answer.ResultCode() == eRtn_Success;
        callback(isFound ? &answer.Player() : nullptr);
    };
    SendRequest<ANS_FIND_BUDDY>(request, onAnswer, kNobodyFoundErrors);
}

// Sends a friend request to all suggested players. The callback runs for each player to whom the server has
// sent a request.
void BuddyHub::req_invite_all_recommend_buddy(OnRequestResult callback) {
    const auto onAnswer = [callback](const ANS_INVITE_ALL_RECOMMEND_BUDDY& answer) {
        const std::vector<std::string>& invitedNames = answer.InvitedNames();
        const bool hasSucceeded = answer.ResultCode() == eRtn_Success;
        if (hasSucceeded && !invitedNames.empty()) MessageManager::AddMessage(kRequestSent, kMessageSeconds);
        for (const std::string& nickName : invitedNames) callback(nickName);
    };
    SendRequest<ANS_INVITE_ALL_RECOMMEND_BUDDY>(REQ_INVITE_ALL_RECOMMEND_BUDDY(), onAnswer,
                                                kTooManyRequestsErrors);
}

// Asks for a player's profile and stores it in Profile::sData(). The callback gets the player's user key,
// with which the profile can be found there.
void BuddyHub::req_buddy_profile_info(const std::string& nickName, OnRequestResult callback) {
    REQ_BUDDY_PROFILE_INFO request;
    request.SetNickname(nickName);
    SendRequest<ANS_BUDDY_PROFILE_INFO>(request, [callback](const ANS_BUDDY_PROFILE_INFO& answer) {
        const Profile::USER_PROFILE& profile = answer.Profile();
        Profile::sData().Set(profile.UKey, profile);
        callback(profile.UKey);
    });
}

// Asks for new suggestions of players who could become friends.
void BuddyHub::req_refresh_recommend_friend(OnRefreshList callback) {
    SendRequest<ANS_REFRESH_RECOMMEND_FRIEND>(
        REQ_REFRESH_RECOMMEND_FRIEND(),
        [callback](const ANS_REFRESH_RECOMMEND_FRIEND& answer) { callback(answer.Players()); });
}

// ---- messages that the server sends by itself ----

REGISTER_PUSH_HANDLER("SYNC_CHANGE_USER_STATE", &BuddyHub::FUNC_SYNC_CHANGE_USER_STATE, buddy)
void BuddyHub::FUNC_SYNC_CHANGE_USER_STATE(engine::HubProxy&, const engine::HubMessage& push) {
    const auto change = ReadPush<SYNC_CHANGE_USER_STATE>(push);
    Buddy_Interwork::UpdateState(change.Nickname(), change.OnlineState());
}

REGISTER_PUSH_HANDLER("SYNC_NEW_REQUEST_BUDDY", &BuddyHub::FUNC_SYNC_NEW_REQUEST_BUDDY, buddy)
// Another player has sent the local player a friend request, has accepted one, or has ended the friendship.
// The message contains the record of that player. QivBuddyInfo::List() names the list to which the
// player belongs now, for example the friends.
void BuddyHub::FUNC_SYNC_NEW_REQUEST_BUDDY(engine::HubProxy&, const engine::HubMessage& push) {
    Buddy_Interwork::AddBuddyInfo(ReadPush<SYNC_NEW_REQUEST_BUDDY>(push).Player());
    UpdateRequestIndicator();
}

REGISTER_PUSH_HANDLER("SYNC_DELETE_ALL_TEMP_BUDDY", &BuddyHub::FUNC_SYNC_DELETE_ALL_TEMP_BUDDY, buddy)
void BuddyHub::FUNC_SYNC_DELETE_ALL_TEMP_BUDDY(engine::HubProxy&, const engine::HubMessage&) {
    Buddy_Interwork::BuddyRemoveAll(eBuddyState::Temp);
}
