// Friends: finding, asking and answering them, and news of who comes, plays and goes.
#pragma once

#include <unordered_map>

#include "host/methods.h"
#include "host/realm.h"

namespace host {

namespace buddy = QivServerCommon::BuddyProtocol;

class BuddyService {
public:
    BuddyService(Realm& realm, Methods& methods);

private:
    buddy::ANS_LOGIN LogIn(Connection& from, const buddy::REQ_LOGIN& asked);
    buddy::ANS_BUDDY_LIST List(Player& player, const buddy::REQ_BUDDY_LIST& asked);

    // ---- finding somebody ----
    buddy::ANS_FIND_BUDDY Find(Player& player, const buddy::REQ_FIND_BUDDY& asked);
    buddy::ANS_BUDDY_PROFILE_INFO Profile(Player& player, const buddy::REQ_BUDDY_PROFILE_INFO& asked);
    buddy::ANS_REFRESH_RECOMMEND_FRIEND Recommend(Player& player,
                                                  const buddy::REQ_REFRESH_RECOMMEND_FRIEND& asked);

    // ---- coming and parting ----
    buddy::ANS_REQUEST_BUDDY Ask(Player& player, const buddy::REQ_REQUEST_BUDDY& asked);
    buddy::ANS_INVITE_ALL_RECOMMEND_BUDDY AskAll(Player& player,
                                                 const buddy::REQ_INVITE_ALL_RECOMMEND_BUDDY& asked);
    buddy::ANS_PROCESS_BUDDY_REQUEST Answer(Player& player, const buddy::REQ_PROCESS_BUDDY_REQUEST& asked);
    buddy::ANS_DELETE_BUDDY Remove(Player& player, const buddy::REQ_DELETE_BUDDY& asked);
    buddy::ANS_REGISTER_BLOCKLIST Block(Player& player, const buddy::REQ_REGISTER_BLOCKLIST& asked);

    std::int64_t Named(const Player& player, const std::string& name);
    int AskOne(const Player& player, std::int64_t other);  // a result code
    void BecomeFriends(std::int64_t account, std::int64_t other);
    void Set(std::int64_t account, std::int64_t other, buddy::eBuddyState state);  // and tells him
    void TellOf(Player& player, std::int64_t other, buddy::eBuddyState state);
    void Introduce(std::int64_t account);  // to all who know him
    buddy::eUserState StateOf(std::int64_t account) const;
    // None whose account can't be read.
    std::optional<buddy::QivBuddyInfo> Shown(std::int64_t account, buddy::eBuddyState state);

    void Watch();  // over and over again
    void RememberMates(Player& player);

    Realm& realm_;
    engine::Random random_;
    std::unordered_map<std::int64_t, buddy::eUserState> told_;  // by account
    std::unordered_map<std::int64_t, int> levels_;              // of which his friends know
    std::unordered_map<std::int64_t, int> companies_;           // the last one of each
};

}  // namespace host
