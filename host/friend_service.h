// Friends: finding, asking and answering them, and telling players what their friends do.
#pragma once

#include <unordered_map>

#include "host/methods.h"
#include "host/server_context.h"

namespace host {

namespace buddy = QivServerCommon::BuddyProtocol;

// Handles the clients' calls about friends, and polls the online players once a second to push
// what has changed. A relation has a direction: each player has his own entry for the other, so a
// friendship is two entries. Calls about another player turn his nickname into an account id
// before they read or write entries. SetStateAndNotify() also informs the list's owner if he is
// online. The poll compares each player with what was last sent, and fills the last-match lists
// when he starts to play.
class FriendService {
public:
    // The rename callback and the repeating timer keep `this`, so the object must outlive both.
    FriendService(ServerContext& server, Methods& methods);

private:
    buddy::ANS_LOGIN LogIn(Connection& connection, const buddy::REQ_LOGIN& request);
    buddy::ANS_BUDDY_LIST ListContacts(Player& player, const buddy::REQ_BUDDY_LIST& request);

    // ---- finding players ----
    buddy::ANS_FIND_BUDDY FindPlayer(Player& player, const buddy::REQ_FIND_BUDDY& request);
    buddy::ANS_BUDDY_PROFILE_INFO Profile(Player& player, const buddy::REQ_BUDDY_PROFILE_INFO& request);
    buddy::ANS_REFRESH_RECOMMEND_FRIEND RefreshRecommendations(
        Player& player, const buddy::REQ_REFRESH_RECOMMEND_FRIEND& request);

    // ---- making and ending friendships ----
    buddy::ANS_REQUEST_BUDDY SendFriendRequest(Player& player, const buddy::REQ_REQUEST_BUDDY& request);
    buddy::ANS_INVITE_ALL_RECOMMEND_BUDDY RequestAllRecommended(
        Player& player, const buddy::REQ_INVITE_ALL_RECOMMEND_BUDDY& request);
    buddy::ANS_PROCESS_BUDDY_REQUEST AnswerFriendRequest(Player& player,
                                                         const buddy::REQ_PROCESS_BUDDY_REQUEST& request);
    buddy::ANS_DELETE_BUDDY RemoveFromList(Player& player, const buddy::REQ_DELETE_BUDDY& request);
    buddy::ANS_REGISTER_BLOCKLIST Block(Player& player, const buddy::REQ_REGISTER_BLOCKLIST& request);

    std::int64_t FindOtherPlayer(const Player& player, const std::string& name);
    std::vector<PlayerPtr> OnlinePlayersStartingAtRandomOne();
    // Asks the database for 10 players even if 7 online ones are already chosen: should all 7 come
    // up again, 3 new ones remain.
    std::vector<std::int64_t> ChooseRecommendations(std::int64_t accountId);
    std::vector<buddy::QivBuddyInfo> RecommendPlayers(Player& player);
    bool IsFriendListFull(std::int64_t accountId);
    // Clears the player's own entry before delivery, so a block is lifted even if the delivery is
    // then refused.
    int SendOrAcceptFriendRequest(const Player& player, std::int64_t otherId);
    int DeliverFriendRequest(const Player& sender, std::int64_t receiverId);
    // Must run before the new request is stored: 50 requests drop to 49, and the new one makes 50
    // again.
    void MakeSpaceForRequest(std::int64_t accountId);
    void AddFriendToMissions(std::int64_t accountId);
    void BecomeFriends(std::int64_t accountId, std::int64_t otherId);

    // ---- telling players about others ----
    void SetStateAndNotify(std::int64_t accountId, std::int64_t otherId, buddy::eBuddyState state);
    void SendInfo(Player& player, std::int64_t otherId, buddy::eBuddyState state);
    void SendInfoToOthers(std::int64_t accountId);
    std::optional<buddy::QivBuddyInfo> MakeBuddyInfo(std::int64_t accountId, buddy::eBuddyState relation);
    buddy::eUserState OnlineStateOf(std::int64_t accountId) const;

    void SendChanges();
    // The first level seen is only stored: a player first seen at level 5 causes no message until
    // his level changes.
    void SendLevelChange(const Player& player);
    void HandleStateChange(Player& player);
    void SendState(const Player& player, buddy::eUserState state);
    // Needs `player.room`, which is set whenever the state is Playing.
    void ForgetLastMatchPlayers(Player& player);
    void AddMatchPlayer(std::int64_t listOwner, std::int64_t otherId);
    bool HasMatchPlayerList(std::int64_t accountId);
    void RememberMatchPlayers(Player& player);

    ServerContext& server_;
    engine::Random random_;
    // By account: the state and level of that player which were last sent to others, so that only changes are
    // sent.
    std::unordered_map<std::int64_t, buddy::eUserState> sentStates_;
    std::unordered_map<std::int64_t, int> sentLevels_;
    std::unordered_map<std::int64_t, int> lastMatches_;  // Room::matchId of each account's last match
};

}  // namespace host
