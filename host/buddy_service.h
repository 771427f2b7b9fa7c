// Friends: finding, asking and answering them, and telling players what their friends do.
#pragma once

#include <unordered_map>

#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace buddy = QivServerCommon::BuddyProtocol;

// Handles the requests of the buddy protocol and tells players about the state and level of
// others. LogIn() starts from a connection, while the other request handlers start from a player.
// Helpers name the other side by account id, so they need no Player object for him. What was last
// told is kept here per account.
class BuddyService {
public:
    BuddyService(Realm& realm, Methods& methods);

private:
    buddy::ANS_LOGIN LogIn(Connection& connection, const buddy::REQ_LOGIN& request);
    buddy::ANS_BUDDY_LIST List(Player& player, const buddy::REQ_BUDDY_LIST& request);

    // ---- finding players ----
    buddy::ANS_FIND_BUDDY Find(Player& player, const buddy::REQ_FIND_BUDDY& request);
    buddy::ANS_BUDDY_PROFILE_INFO Profile(Player& player, const buddy::REQ_BUDDY_PROFILE_INFO& request);
    buddy::ANS_REFRESH_RECOMMEND_FRIEND Recommend(Player& player,
                                                  const buddy::REQ_REFRESH_RECOMMEND_FRIEND& request);

    // ---- making and ending friendships ----
    buddy::ANS_REQUEST_BUDDY Ask(Player& player, const buddy::REQ_REQUEST_BUDDY& request);
    buddy::ANS_INVITE_ALL_RECOMMEND_BUDDY AskAll(Player& player,
                                                 const buddy::REQ_INVITE_ALL_RECOMMEND_BUDDY& request);
    buddy::ANS_PROCESS_BUDDY_REQUEST Answer(Player& player, const buddy::REQ_PROCESS_BUDDY_REQUEST& request);
    buddy::ANS_DELETE_BUDDY Remove(Player& player, const buddy::REQ_DELETE_BUDDY& request);
    buddy::ANS_REGISTER_BLOCKLIST Block(Player& player, const buddy::REQ_REGISTER_BLOCKLIST& request);

    std::int64_t FindOther(const Player& player, const std::string& name);
    std::vector<std::int64_t> ChooseRecommendations(std::int64_t account);
    int RequestFriendship(const Player& player, std::int64_t other);
    void DropRequestIfFull(std::int64_t account);
    // Both ids have the same type, so the compiler won't notice if they are swapped.
    void BecomeFriends(std::int64_t account, std::int64_t other);

    // ---- telling players about others ----
    void SetAndNotify(std::int64_t account, std::int64_t other, buddy::eBuddyState state);
    void SendInfo(Player& player, std::int64_t other, buddy::eBuddyState state);
    void SendInfoToOthers(std::int64_t account);
    // The result can be empty, so a caller has to check it before using the info.
    std::optional<buddy::QivBuddyInfo> InfoOf(std::int64_t account, buddy::eBuddyState state);
    // Being const, this can't record anything in sentStates_. Even a lookup there needs find(),
    // because operator[] may insert.
    buddy::eUserState StateOf(std::int64_t account) const;

    void SendChanges();
    void SendLevelChange(const Player& player);
    void SendStateChange(Player& player);
    void RememberMatchPlayers(Player& player);

    // Held by reference, so the realm has to outlive this service.
    Realm& realm_;
    engine::Random random_;
    // What other players were last told, by account.
    std::unordered_map<std::int64_t, buddy::eUserState> sentStates_;
    // Reading a missing account with operator[] would add it with level 0, which then looks like a
    // level that was sent.
    std::unordered_map<std::int64_t, int> sentLevels_;
    std::unordered_map<std::int64_t, int> lastGroups_;  // Room::groupId of each account's last match
};

}  // namespace host
