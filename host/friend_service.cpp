#include "host/friend_service.h"

#include <algorithm>

#include "host/match/match.h"

using namespace engine;
using namespace QivServerCommon::BuddyProtocol;

namespace host {

namespace {

constexpr int kMaxFriends = 100;
constexpr std::size_t kMaxRecommendations = 10, kMaxRequests = 50;
// Limits spam, because every friend request is shown to a player who may not know the sender.
constexpr RateLimit kFriendRequestRateLimit{.burst = 20, .secondsPerUse = 10};
// Result codes.
constexpr auto kOwnFriendListFull = eRtn_My_Buddy_Max;
constexpr auto kOtherFriendListFull = eRtn_DB_Max_Request_Buddy;
constexpr double kUpdateInterval = 1;  // seconds

// In which list a player has another player. The server stores this for each of the two.
constexpr eBuddyState kNoRelation = eBuddyState::None;
constexpr eBuddyState kFriend = eBuddyState::Friend;
constexpr eBuddyState kInLastMatch = eBuddyState::Temp;  // both were in the same match lately
constexpr eBuddyState kRecommended = eBuddyState::Recommend;
constexpr eBuddyState kRequestReceived = eBuddyState::Request;  // the other player has asked
constexpr eBuddyState kBlocked = eBuddyState::BlockList;

}  // namespace

FriendService::FriendService(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Buddy, *this, &FriendService::LogIn, &FriendService::ListContacts,
                &FriendService::FindPlayer, &FriendService::Profile, &FriendService::RefreshRecommendations,
                &FriendService::SendFriendRequest, &FriendService::RequestAllRecommended,
                &FriendService::AnswerFriendRequest, &FriendService::RemoveFromList, &FriendService::Block);
    server_.players.onRenamed = [this](Player& player) { SendInfoToOthers(player.account.id); };
    SendChanges();
}

buddy::ANS_LOGIN FriendService::LogIn(Connection& connection, const buddy::REQ_LOGIN& request) {
    const std::string &playerKey = request.UKey, &name = request.Nickname();
    JoinHub(server_.players, connection, Hub::Buddy, playerKey, name);
    return {};
}

// Returns all players who are in one of this player's lists: friends, blocked players, recommended players
// and so on. If there are no recommended players, recommends some.
ANS_BUDDY_LIST FriendService::ListContacts(Player& player, const REQ_BUDDY_LIST&) {
    std::vector<QivBuddyInfo> contacts;
    bool hasRecommendations = false;
    for (const auto& [otherId, state] : server_.friends.RelationsFrom(player.account.id)) {
        const auto info = MakeBuddyInfo(otherId, state);
        if (!info) continue;  // the other player's account can't be read
        contacts.push_back(*info);
        if (state == kRecommended) hasRecommendations = true;
    }
    if (!hasRecommendations) {
        const std::vector<QivBuddyInfo> recommended = RecommendPlayers(player);
        contacts.insert(contacts.end(), recommended.begin(), recommended.end());
    }
    ANS_BUDDY_LIST answer;
    answer.SetPlayers(std::move(contacts));
    return answer;
}

// ---- finding players ----

std::int64_t FriendService::FindOtherPlayer(const Player& player, const std::string& name) {
    const auto account = server_.accounts.FindIdByName(name);
    if (!account) throw RequestError{eRtn_Buddy_Unknown_User_NickName};
    if (*account == player.account.id) throw RequestError{eRtn_Buddy_Dont_Find_My_NickName};
    return *account;
}

// Describes another player for a client. `relation` says in which of the client's lists he is. Returns null
// if his account can't be read.
std::optional<QivBuddyInfo> FriendService::MakeBuddyInfo(std::int64_t accountId, eBuddyState relation) {
    const auto account = server_.accounts.FindById(accountId);
    if (!account) return std::nullopt;
    QivBuddyInfo info;
    info.SetPlayerKey(PublicKey(accountId));  // the other player's own key is secret
    info.SetNickname(account->name);
    info.SetList(relation);
    info.SetOnlineState(OnlineStateOf(accountId));
    info.SetLevel(server_.tables.LevelForExperience(account->Balance(eFixedItem::Exp)));
    return info;
}

ANS_FIND_BUDDY FriendService::FindPlayer(Player& player, const REQ_FIND_BUDDY& request) {
    const std::int64_t found = FindOtherPlayer(player, request.Nickname());
    ANS_FIND_BUDDY answer;
    const eBuddyState state = server_.friends.StateOf(player.account.id, found);
    answer.SetPlayer(MakeBuddyInfo(found, state).value());
    return answer;
}

ANS_BUDDY_PROFILE_INFO FriendService::Profile(Player& player, const REQ_BUDDY_PROFILE_INFO& request) {
    const std::int64_t found = FindOtherPlayer(player, request.Nickname());
    ANS_BUDDY_PROFILE_INFO answer;
    answer.SetProfile(server_.PublicProfileOf(server_.accounts.FindById(found).value()));
    return answer;
}

// Returns all players who are online, beginning with a random one. To be called while at least one is online.
std::vector<PlayerPtr> FriendService::OnlinePlayersStartingAtRandomOne() {
    std::vector<PlayerPtr> online = server_.players.All();
    std::ranges::rotate(online, online.begin() + random_.NextInt(0, static_cast<int>(online.size())));
    return online;
}

// Chooses random players who can be recommended to this one as friends. Players who are online come first,
// because they can answer a friend request at once. If there are too few of them, others are added.
std::vector<std::int64_t> FriendService::ChooseRecommendations(std::int64_t accountId) {
    std::vector<std::int64_t> chosen;
    for (const PlayerPtr& other : OnlinePlayersStartingAtRandomOne()) {
        if (chosen.size() >= kMaxRecommendations) break;
        if (!other->hasEnteredLobby) continue;  // still signing in
        const std::int64_t otherId = other->account.id;
        if (server_.friends.CanRecommend(accountId, otherId)) chosen.push_back(otherId);
    }
    for (const std::int64_t otherId :
         server_.friends.RandomRecommendablePlayers(accountId, kMaxRecommendations)) {
        if (chosen.size() >= kMaxRecommendations) break;
        const bool isChosen = std::ranges::count(chosen, otherId) > 0;
        if (!isChosen) chosen.push_back(otherId);
    }
    return chosen;
}

// Recommends other players to this one as friends, instead of those who were recommended before. Returns the
// new ones, even if they can't be saved.
std::vector<QivBuddyInfo> FriendService::RecommendPlayers(Player& player) {
    const std::int64_t ownId = player.account.id;
    std::vector<QivBuddyInfo> recommended;
    server_.TryChangeAccount(player, "can't save recommended friends", [&] {
        // First, so that ChooseRecommendations() can choose the same players again.
        server_.friends.RemoveAllWithState(ownId, kRecommended);
        for (const std::int64_t otherId : ChooseRecommendations(ownId)) {
            const auto info = MakeBuddyInfo(otherId, kRecommended);
            if (!info) continue;  // the other player's account can't be read
            server_.friends.SetState(ownId, otherId, kRecommended);
            recommended.push_back(*info);
        }
    });
    return recommended;
}

ANS_REFRESH_RECOMMEND_FRIEND FriendService::RefreshRecommendations(Player& player,
                                                                   const REQ_REFRESH_RECOMMEND_FRIEND&) {
    ANS_REFRESH_RECOMMEND_FRIEND answer;
    answer.SetPlayers(RecommendPlayers(player));
    return answer;
}

// ---- making and ending friendships ----

// Counts a new friend for the player's missions. The progress of the missions is also saved if the player is
// offline.
void FriendService::AddFriendToMissions(std::int64_t accountId) {
    PlayerPtr player = server_.players.FindById(accountId);
    const bool isOffline = player == nullptr;
    if (isOffline) player = std::make_shared<Player>(server_.accounts.FindById(accountId).value());
    server_.missions.AddProgress(
        *player, {{eMissionConditionType::eBuddy, eMissionConditionDetailType::eFriendCount}});
}

// Makes two players friends, even if one of them is offline.
void FriendService::BecomeFriends(std::int64_t accountId, std::int64_t otherId) {
    server_.accounts.RunInTransaction([&] {
        SetStateAndNotify(accountId, otherId, kFriend);
        SetStateAndNotify(otherId, accountId, kFriend);
    });
    AddFriendToMissions(accountId);
    AddFriendToMissions(otherId);
}

bool FriendService::IsFriendListFull(std::int64_t accountId) {
    return server_.friends.Count(accountId, kFriend) >= kMaxFriends;
}

// Asks another player to become a friend, and returns a result code. If the other player has already asked
// this one, both become friends at once.
int FriendService::SendOrAcceptFriendRequest(const Player& player, std::int64_t otherId) {
    const std::int64_t ownId = player.account.id;
    const eBuddyState stateInOwnList = server_.friends.StateOf(ownId, otherId);
    if (stateInOwnList == kFriend) return eRtn_DB_Already_Exists_Friend;
    if (IsFriendListFull(ownId)) return kOwnFriendListFull;
    const bool canAcceptRequest = stateInOwnList == kRequestReceived && !IsFriendListFull(otherId);
    if (canAcceptRequest) {
        BecomeFriends(ownId, otherId);
        return eRtn_Success;
    }
    // Unblocks the other player, or drops his request, which can't be accepted while his list is full.
    server_.friends.SetState(ownId, otherId, kNoRelation);
    return DeliverFriendRequest(player, otherId);
}

// Puts a friend request into the list of a player who isn't a friend yet, and returns a result code.
int FriendService::DeliverFriendRequest(const Player& sender, std::int64_t receiverId) {
    const std::int64_t senderId = sender.account.id;
    const eBuddyState stateInReceiversList = server_.friends.StateOf(receiverId, senderId);
    if (stateInReceiversList == kRequestReceived) return eRtn_Success;  // the request is in the list already
    // A blocked sender gets the code for a full list, because he mustn't learn that he is blocked.
    const bool isBlocked = stateInReceiversList == kBlocked;
    if (isBlocked || IsFriendListFull(receiverId)) return kOtherFriendListFull;
    const bool isWithinRateLimit = server_.TryCountMessageTo(std::to_string(receiverId), sender,
                                                             kFriendRequestRateLimit, "friend requests");
    if (!isWithinRateLimit) return eRtn_DB_Too_Many_Request;
    MakeSpaceForRequest(receiverId);
    SetStateAndNotify(receiverId, senderId, kRequestReceived);
    return eRtn_Success;
}

// Deletes one of the friend requests that a player has received if he has too many, so that there is space
// for a new one. Chooses the oldest request of a sender who has never finished a match against others, or the
// oldest of all if there is none.
void FriendService::MakeSpaceForRequest(std::int64_t accountId) {
    auto requests = server_.friends.RelationsFrom(accountId);
    std::erase_if(requests,
                  [](const Friends::Relation& relation) { return relation.state != kRequestReceived; });
    if (requests.size() < kMaxRequests) return;
    const std::int64_t droppedSender = server_.RequestToDrop(requests);
    SetStateAndNotify(accountId, droppedSender, kNoRelation);
}

ANS_REQUEST_BUDDY FriendService::SendFriendRequest(Player& player, const REQ_REQUEST_BUDDY& request) {
    ANS_REQUEST_BUDDY answer;
    const std::int64_t otherId = FindOtherPlayer(player, request.Nickname());
    answer.SetResultCode(SendOrAcceptFriendRequest(player, otherId));
    return answer;
}

// Asks all players who are recommended to this one whether they want to be his friends. The answer lists
// their names. If his own list of friends is full, the request is refused.
ANS_INVITE_ALL_RECOMMEND_BUDDY FriendService::RequestAllRecommended(Player& player,
                                                                    const REQ_INVITE_ALL_RECOMMEND_BUDDY&) {
    ANS_INVITE_ALL_RECOMMEND_BUDDY answer;
    for (const auto& [otherId, state] : server_.friends.RelationsFrom(player.account.id)) {
        if (state != kRecommended) continue;
        const int result = SendOrAcceptFriendRequest(player, otherId);
        if (result == kOwnFriendListFull) throw RequestError{result};
        if (const auto info = MakeBuddyInfo(otherId, state)) answer.AddInvitedName(info->Nickname());
    }
    return answer;
}

// Accepts or rejects another player's request to be friends. They only become friends if both have space for
// one more.
ANS_PROCESS_BUDDY_REQUEST FriendService::AnswerFriendRequest(Player& player,
                                                             const REQ_PROCESS_BUDDY_REQUEST& request) {
    const std::int64_t receiverId = player.account.id, senderId = FindOtherPlayer(player, request.Nickname());
    const bool hasFriendRequest = server_.friends.StateOf(receiverId, senderId) == kRequestReceived;
    if (!hasFriendRequest) throw RequestError{eRtn_DB_Friend_Dont_Find};
    if (!request.IsAccepted()) {
        server_.friends.SetState(receiverId, senderId, kNoRelation);  // deletes the friend request
        return {};
    }
    if (IsFriendListFull(receiverId)) throw RequestError{kOwnFriendListFull};
    if (IsFriendListFull(senderId)) throw RequestError{kOtherFriendListFull};
    BecomeFriends(receiverId, senderId);
    return {};
}

// Removes another player from this player's list of friends, blocked players or requests. A friendship ends
// for both players.
ANS_DELETE_BUDDY FriendService::RemoveFromList(Player& player, const REQ_DELETE_BUDDY& request) {
    const std::int64_t ownId = player.account.id, otherId = FindOtherPlayer(player, request.Nickname());
    const eBuddyState stateInOwnList = server_.friends.StateOf(ownId, otherId);
    if (stateInOwnList == kNoRelation) throw RequestError{eRtn_DB_Friend_Dont_Find};
    server_.friends.SetState(ownId, otherId, kNoRelation);
    if (stateInOwnList == kFriend) SetStateAndNotify(otherId, ownId, kNoRelation);
    return {};
}

// Blocks another player. The player who blocks is also removed from the blocked player's lists, unless he is
// blocked there himself.
ANS_REGISTER_BLOCKLIST FriendService::Block(Player& player, const REQ_REGISTER_BLOCKLIST& request) {
    const std::int64_t ownId = player.account.id, otherId = FindOtherPlayer(player, request.Nickname());
    const eBuddyState stateInOthersList = server_.friends.StateOf(otherId, ownId);  // this player's state
    server_.friends.SetState(ownId, otherId, kBlocked);
    if (stateInOthersList != kNoRelation && stateInOthersList != kBlocked)
        SetStateAndNotify(otherId, ownId, kNoRelation);
    return {};
}

// ---- telling players about others ----

// Stores the state that `accountId` has for `otherId` (friend, blocked …), and sends it to the client of
// `accountId`, if that player is online.
void FriendService::SetStateAndNotify(std::int64_t accountId, std::int64_t otherId, eBuddyState state) {
    server_.friends.SetState(accountId, otherId, state);
    if (const PlayerPtr player = server_.players.FindById(accountId))
        server_.accounts.RunAfterCommit([=, this] { SendInfo(*player, otherId, state); });
}

void FriendService::SendInfo(Player& player, std::int64_t otherId, eBuddyState state) {
    const auto info = MakeBuddyInfo(otherId, state);
    if (!info) return;
    SYNC_NEW_REQUEST_BUDDY push;
    push.SetPlayer(*info);
    player.Send(Hub::Buddy, push);
}

// Sends this player's name, level and state to all players who have him in a list.
void FriendService::SendInfoToOthers(std::int64_t accountId) {
    for (const auto& [otherId, state] : server_.friends.RelationsTo(accountId))
        if (const PlayerPtr player = server_.players.FindById(otherId)) SendInfo(*player, accountId, state);
}

eUserState FriendService::OnlineStateOf(std::int64_t accountId) const {
    const PlayerPtr player = server_.players.FindById(accountId);
    if (!player || !player->hasEnteredLobby) return eUserState::LogOut;
    const Room* room = player->room;
    if (!room) return eUserState::Lobby;
    return room->match && room->match->FindFighter(*player) ? eUserState::Playing : eUserState::Waiting;
}

// Tells players every second what has changed about their friends.
void FriendService::SendChanges() {
    server_.timers.After(kUpdateInterval, [this] { SendChanges(); });
    for (const PlayerPtr& player : server_.players.All()) {
        SendLevelChange(*player);
        HandleStateChange(*player);
    }
}

// Tells others when a player has reached a new level, because their lists show it.
void FriendService::SendLevelChange(const Player& player) {
    const std::int64_t ownId = player.account.id;
    const int level = server_.tables.LevelForExperience(player.Experience());
    const auto sentLevel = sentLevels_.try_emplace(ownId, level).first;
    if (sentLevel->second == level) return;
    sentLevel->second = level;
    SendInfoToOthers(ownId);
}

// Tells others when a player comes online, starts to play, or leaves. When he starts to play, also adds the
// other players of the match to his list of players from the last match.
void FriendService::HandleStateChange(Player& player) {
    const eUserState state = OnlineStateOf(player.account.id);
    eUserState& sentState = sentStates_[player.account.id];
    if (sentState == state) return;
    sentState = state;
    SendState(player, state);
    if (state == eUserState::Playing)
        server_.TryChangeAccount(player, "can't save who has played together",
                                 [&] { RememberMatchPlayers(player); });
}

// Sends a player's state to his friends, and to those who were in a match with him lately.
void FriendService::SendState(const Player& player, eUserState state) {
    SYNC_CHANGE_USER_STATE push;
    push.SetNickname(player.account.name);
    push.SetOnlineState(state);
    for (const auto& [otherId, relation] : server_.friends.RelationsTo(player.account.id)) {
        const PlayerPtr receiver = server_.players.FindById(otherId);
        if (receiver && (relation == kFriend || relation == kInLastMatch)) receiver->Send(Hub::Buddy, push);
    }
}

// Empties the list of players from the last match when a player starts another one. Each match has a
// new Room::matchId. If it is the same as before, the player has only reconnected, and keeps the list, which
// contains players who have left since.
void FriendService::ForgetLastMatchPlayers(Player& player) {
    const std::int64_t ownId = player.account.id;
    const int match = player.room->matchId;
    int& lastMatch = lastMatches_[ownId];
    const bool isNewMatch = match != lastMatch;
    lastMatch = match;
    if (!isNewMatch) return;
    server_.friends.RemoveAllWithState(ownId, kInLastMatch);
    player.Send(Hub::Buddy, SYNC_DELETE_ALL_TEMP_BUDDY());
}

// Adds another player to a player's list of those from his last match, unless he is in one of the player's
// other lists, for example as a friend.
void FriendService::AddMatchPlayer(std::int64_t listOwner, std::int64_t otherId) {
    const eBuddyState state = server_.friends.StateOf(listOwner, otherId);
    const bool isInOtherList = state != kNoRelation && state != kRecommended;
    if (!isInOtherList) SetStateAndNotify(listOwner, otherId, kInLastMatch);
}

// Whether a player in a match already has his list of the match's players. HandleStateChange() makes that
// list with RememberMatchPlayers(), right after it has set the player's entry in sentStates_ to Playing.
bool FriendService::HasMatchPlayerList(std::int64_t accountId) {
    return sentStates_[accountId] == eUserState::Playing;
}

// Makes the list of other players in the match for a player who starts to play. With it, he can find them
// afterwards, until his next match.
void FriendService::RememberMatchPlayers(Player& player) {
    const std::int64_t ownId = player.account.id;
    ForgetLastMatchPlayers(player);
    for (const Seat& seat : player.room->seats) {
        const std::int64_t otherId = seat.player->account.id;
        if (otherId == ownId) continue;
        AddMatchPlayer(ownId, otherId);
        // If this player has joined late, the others made their lists without him.
        if (HasMatchPlayerList(otherId)) AddMatchPlayer(otherId, ownId);
    }
}

}  // namespace host
