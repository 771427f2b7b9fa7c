/*
 * Keeps what players are to each other, and tells clients when it changes. An entry has a
 * direction: `Of(a, b)` is what b is to a, so a friendship takes two entries. Requests name the
 * other player, `Named` turns the name into an id, and the handlers then change `realm_.friends`.
 * `Set` changes an entry and also tells its owner, if he is here. Apart from the requests, `Watch`
 * runs on a timer and compares each player who is here with `told_` and `levels_`, which hold what
 * it saw last. When somebody starts to play, it also has his mates remembered.
 */
#include "host/buddy_service.h"

#include <algorithm>

#include "host/match/match.h"

using namespace engine;
using namespace QivServerCommon::BuddyProtocol;
using enum QivServerCommon::BuddyProtocol::eBuddyState;

namespace host {

namespace {

// BecomeFriends doesn't check this limit. Its callers must do so first, for both sides.
constexpr int kMostFriends = 100;
constexpr std::size_t kRecommended = 10, kMostRequests = 50;
constexpr RateLimit kAsks{.burst = 20, .interval = 10};  // strangers hear of each
constexpr double kLook = 1;  // seconds until others see that somebody came or went

}  // namespace

// The callback for new names and the timer both capture `this`, so the service must stay at its
// address for as long as the realm can call them. The first round of Watch runs right here.
BuddyService::BuddyService(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Buddy, *this, &BuddyService::LogIn, &BuddyService::List, &BuddyService::Find,
                &BuddyService::Profile, &BuddyService::Recommend, &BuddyService::Ask, &BuddyService::AskAll,
                &BuddyService::Answer, &BuddyService::Remove, &BuddyService::Block);
    realm_.players.onRenamed = [this](Player& player) { Introduce(player.account.id); };
    Watch();
}

ANS_LOGIN BuddyService::LogIn(Connection& from, const REQ_LOGIN& asked) {
    SignIn(realm_.players, from, Hub::Buddy, asked.UKey, asked.NN);
    return {};
}

// Accounts that can't be found any more are left out.
ANS_BUDDY_LIST BuddyService::List(Player& player, const REQ_BUDDY_LIST&) {
    ANS_BUDDY_LIST answer;
    for (const auto& [other, state] : realm_.friends.All(player.account.id))
        if (const auto shown = Shown(other, state)) answer.bi.push_back(*shown);
    // Counts what is shown, not what is stored: if none of the recommended accounts exists any
    // longer, new ones are drawn, too. Merely asking for the list can therefore write to it.
    if (std::ranges::count(answer.bi, eBuddyState::Recommend, &QivBuddyInfo::BS) == 0)
        std::ranges::copy(Recommend(player, {}).bi, std::back_inserter(answer.bi));
    return answer;
}

// ---- finding somebody ----

std::int64_t BuddyService::Named(const Player& player, const std::string& name) {
    // Callers rely on getting the id of an existing account other than the player's own, and don't
    // check this again.
    const auto account = realm_.accounts.FindIdByName(name);
    if (!account) throw Refusal{eRtn_Buddy_Unknown_User_NickName};
    if (*account == player.account.id) throw Refusal{eRtn_Buddy_Dont_Find_My_NickName};
    return *account;
}

// Returns nothing if the account doesn't exist. The name and level come from the stored account,
// so this also works for players who aren't here. `state` is taken as given and not looked up.
std::optional<QivBuddyInfo> BuddyService::Shown(std::int64_t account, eBuddyState state) {
    const auto known = realm_.accounts.FindById(account);
    if (!known) return std::nullopt;
    QivBuddyInfo info;
    info.UKey = PublicKey(account);
    info.NN = known->name;
    info.BS = state;
    info.US = StateOf(account);
    info.E = realm_.tables.LevelOf(known->Counter(eFixedItem::Exp));
    return info;
}

ANS_FIND_BUDDY BuddyService::Find(Player& player, const REQ_FIND_BUDDY& asked) {
    const std::int64_t found = Named(player, asked.NN);
    ANS_FIND_BUDDY answer;
    // `value()` can't fail for a missing account here, as Named has just found it. For a stranger
    // the state is simply None.
    answer.bi = Shown(found, realm_.friends.Of(player.account.id, found)).value();
    return answer;
}

ANS_BUDDY_PROFILE_INFO BuddyService::Profile(Player& player, const REQ_BUDDY_PROFILE_INFO& asked) {
    const std::int64_t found = Named(player, asked.NN);
    ANS_BUDDY_PROFILE_INFO answer;
    answer.userlog = realm_.ProfileOf(realm_.accounts.FindById(found).value());
    // Must follow the line above, which replaces the whole profile, including the key.
    answer.userlog.UKey = PublicKey(found);
    return answer;
}

// Those who are here come first, in any order.
ANS_REFRESH_RECOMMEND_FRIEND BuddyService::Recommend(Player& player, const REQ_REFRESH_RECOMMEND_FRIEND&) {
    const std::int64_t account = player.account.id;
    ANS_REFRESH_RECOMMEND_FRIEND answer;
    realm_.TryChange(player, "whoever was recommended to somebody won't be in his list", [&] {
        // Without this, each refresh would add up to ten more recommendations to the old ones.
        realm_.friends.Forget(account, eBuddyState::Recommend);
        auto here = realm_.players.All();
        // Starts the list at a random place, so that it isn't the same players who come first each
        // time. With five players and an offset of 2, the order becomes 3, 4, 5, 1, 2.
        std::ranges::rotate(here, here.begin() + random_.NextInt(0, static_cast<int>(here.size())));
        std::vector<std::int64_t> strangers;
        for (const PlayerPtr& other : here)
            if (strangers.size() < kRecommended && other->isInLobby &&
                realm_.friends.AreStrangers(account, other->account.id))
                strangers.push_back(other->account.id);
        // Fills the list up with stored accounts. It asks for all ten even if fewer are needed,
        // because some may be in the list already: if four are, at least six others remain out of
        // ten.
        for (const std::int64_t other : realm_.friends.Strangers(account, kRecommended))
            if (strangers.size() < kRecommended && std::ranges::count(strangers, other) == 0)
                strangers.push_back(other);
        for (const std::int64_t other : strangers) {
            // Checked before the entry is stored, so that the stored recommendations match those
            // in the answer.
            const auto shown = Shown(other, eBuddyState::Recommend);
            if (!shown) continue;
            realm_.friends.Set(account, other, eBuddyState::Recommend);
            answer.bi.push_back(*shown);
        }
    });
    return answer;
}

// ---- coming and parting ----

void BuddyService::Set(std::int64_t account, std::int64_t other, eBuddyState state) {
    // Changes one direction only. The message waits for the commit, so that no client hears of a
    // change that is rolled back. Where handlers call `friends.Set` directly, the entry belongs to
    // the asking player, who has the answer to his request instead.
    realm_.friends.Set(account, other, state);
    if (const PlayerPtr player = realm_.players.WithId(account))
        realm_.accounts.AfterCommit([=, this] { TellOf(*player, other, state); });
}

// As he is now. Clients know him by his key.
void BuddyService::Introduce(std::int64_t account) {
    for (const auto& [other, known] : realm_.friends.WhoKnow(account))
        if (const PlayerPtr here = realm_.players.WithId(other)) TellOf(*here, account, known);
}

// The same message carries every kind of change. With the state None, it tells the client that the
// relation has ended.
void BuddyService::TellOf(Player& player, std::int64_t other, eBuddyState state) {
    const auto shown = Shown(other, state);
    if (!shown) return;
    SYNC_NEW_REQUEST_BUDDY news;
    news.bi = *shown;
    player.Send(Hub::Buddy, news);
}

void BuddyService::BecomeFriends(std::int64_t account, std::int64_t other) {
    // One transaction for both directions, so that a failure can't leave a friendship that only
    // one side has.
    realm_.accounts.Transaction([&] {
        Set(account, other, Friend);
        Set(other, account, Friend);
    });
    // Both sides count the new friend for their missions, whether they are here or not.
    for (const std::int64_t one : {account, other}) {
        PlayerPtr player = realm_.players.WithId(one);
        if (!player)
            player = std::make_shared<Player>(realm_.accounts.FindById(one).value());  // he isn't here
        realm_.missions.Count(*player,
                              {{eMissionConditionType::eBuddy, eMissionConditionDetailType::eFriendCount}});
    }
}

// Who asks somebody who has asked him says yes. Nobody learns that he is blocked.
int BuddyService::AskOne(const Player& player, std::int64_t other) {
    Friends& friends = realm_.friends;
    const std::int64_t account = player.account.id;
    // A request is stored with the one who receives it. If A asks B, then `Of(B, A)` is Request.
    // If B now asks A, `known` is Request, and the two become friends at once.
    const eBuddyState known = friends.Of(account, other), knows = friends.Of(other, account);
    if (known == Friend) return eRtn_DB_Already_Exists_Friend;
    if (friends.Count(account, Friend) >= kMostFriends) return eRtn_My_Buddy_Max;
    const bool hasRoom = friends.Count(other, Friend) < kMostFriends;
    if (known == Request && hasRoom) {
        BecomeFriends(account, other);
        return eRtn_Success;
    }
    // Whatever the asker had for the other goes, even if the request is turned down below: a
    // recommendation, a mate from a match, or his own block.
    friends.Set(account, other, None);
    // Asking again while the first request waits counts as a success, but sends nothing and
    // doesn't reach the rate limit.
    if (knows == Request) return eRtn_Success;
    // A block gives the same code as a full list of friends, so the asker can't tell which it was.
    if (knows == BlockList || !hasRoom) return eRtn_DB_Max_Request_Buddy;
    if (!realm_.MayWrite(player, kAsks, "friends asked", std::to_string(other)))
        return eRtn_DB_Too_Many_Request;
    auto waiting = friends.All(other);
    std::erase_if(waiting, [](const Friends::Known& one) { return one.state != Request; });
    // With 50 requests waiting, one is dropped before the new one is added, which makes 50 again.
    // Only the receiver is told, not the one whose request was dropped.
    if (waiting.size() >= kMostRequests) Set(other, realm_.MakesRoom(waiting), None);
    Set(other, account, Request);
    return eRtn_Success;
}

ANS_REQUEST_BUDDY BuddyService::Ask(Player& player, const REQ_REQUEST_BUDDY& asked) {
    ANS_REQUEST_BUDDY answer;
    // The outcome of asking is a code in the answer, whereas an unknown name or one's own ends in
    // a Refusal from Named.
    answer.RS = AskOne(player, Named(player, asked.NN));
    return answer;
}

ANS_INVITE_ALL_RECOMMEND_BUDDY BuddyService::AskAll(Player& player, const REQ_INVITE_ALL_RECOMMEND_BUDDY&) {
    ANS_INVITE_ALL_RECOMMEND_BUDDY answer;
    for (const auto& [other, state] : realm_.friends.All(player.account.id)) {
        if (state != eBuddyState::Recommend) continue;
        const int code = AskOne(player, other);
        // When the player's own list is full, all further requests would fail as well. Those sent
        // before this stay.
        if (code == eRtn_My_Buddy_Max) throw Refusal{code};
        // The name is listed whatever other code came back, so the answer doesn't show whose
        // request failed.
        if (const auto shown = Shown(other, state)) answer.isn.push_back(shown->NN);
    }
    return answer;
}

ANS_PROCESS_BUDDY_REQUEST BuddyService::Answer(Player& player, const REQ_PROCESS_BUDDY_REQUEST& asked) {
    const std::int64_t account = player.account.id, other = Named(player, asked.NN);
    if (realm_.friends.Of(account, other) != Request) throw Refusal{eRtn_DB_Friend_Dont_Find};
    if (asked.R == 0) {
        // Saying no clears only the player's own entry. Nobody else is told.
        realm_.friends.Set(account, other, None);
        return {};
    }
    // Either list may have filled up since the request was made. Nothing has changed yet at this
    // point, so the request stays and can be answered later.
    for (const auto& [one, code] :
         {std::pair(account, eRtn_My_Buddy_Max), {other, eRtn_DB_Max_Request_Buddy}})
        if (realm_.friends.Count(one, Friend) >= kMostFriends) throw Refusal{code};
    BecomeFriends(account, other);
    return {};
}

// Friends part on both sides.
ANS_DELETE_BUDDY BuddyService::Remove(Player& player, const REQ_DELETE_BUDDY& asked) {
    const std::int64_t account = player.account.id, other = Named(player, asked.NN);
    const eBuddyState known = realm_.friends.Of(account, other);
    if (known == None) throw Refusal{eRtn_DB_Friend_Dont_Find};
    realm_.friends.Set(account, other, None);
    // Works for any kind of entry, but only a friendship has a counterpart to remove. `known` had
    // to be read before the entry was cleared.
    if (known == Friend) Set(other, account, None);
    return {};
}

ANS_REGISTER_BLOCKLIST BuddyService::Block(Player& player, const REQ_REGISTER_BLOCKLIST& asked) {
    const std::int64_t account = player.account.id, other = Named(player, asked.NN);
    const eBuddyState knows = realm_.friends.Of(other, account);
    realm_.friends.Set(account, other, BlockList);
    // The other loses his friendship, request or recommendation, but keeps a block of his own.
    // Otherwise, being blocked would lift it.
    if (knows != None && knows != BlockList) Set(other, account, None);
    return {};
}

// ---- who is here ----

eUserState BuddyService::StateOf(std::int64_t account) const {
    const PlayerPtr player = realm_.players.WithId(account);
    if (!player || !player->isInLobby) return eUserState::LogOut;
    const Room* room = player->room;
    if (!room) return eUserState::Lobby;
    // A match in the room isn't enough: somebody who sits in the room but isn't part of its match
    // is still waiting.
    return room->match && room->match->Find(*player) ? eUserState::Playing : eUserState::Waiting;
}

void BuddyService::Watch() {
    // Booked before the work, so that an exception in this round doesn't end the watching.
    realm_.timers.After(kLook, [this] { Watch(); });
    for (const PlayerPtr& player : realm_.players.All()) {
        const std::int64_t account = player->account.id;
        SYNC_CHANGE_USER_STATE news;
        news.NN = player->account.name;
        news.US = StateOf(account);
        const int level = realm_.tables.LevelOf(player->Experience());
        // A player seen for the first time is stored with his present level, so nothing is sent.
        // If he was seen at level 7 and now has 8, the exchange returns 7, and everybody who knows
        // him gets the new level.
        int& known = levels_.try_emplace(account, level).first->second;
        if (std::exchange(known, level) != level) Introduce(account);
        // Everything below runs only when the state changes, so mates are remembered once at the
        // start of playing and not every second.
        if (std::exchange(told_[account], news.US) == news.US) continue;
        for (const auto& [other, state] : realm_.friends.WhoKnow(account))
            if (const PlayerPtr here = realm_.players.WithId(other);
                here && (state == Friend || state == Temp))
                here->Send(Hub::Buddy, news);
        if (news.US == eUserState::Playing)
            realm_.TryChange(*player, "whoever plays together won't find each other again",
                             [&] { RememberMates(*player); });
    }
}

// Who plays with him can be found again after the match, until the next one; and he, if he comes late, by who
// is there already. Whoever has lost his line, and is back, still knows who has left since.
void BuddyService::RememberMates(Player& player) {
    // Needs a player with a room. The state Playing, which the caller has just checked, implies
    // one.
    const std::int64_t account = player.account.id;
    const auto remember = [this](std::int64_t one, std::int64_t mate) {
        const eBuddyState known = realm_.friends.Of(one, mate);
        // Only strangers and recommendations turn into mates. Friends, blocks and open requests
        // stay as they are.
        if (known == None || known == eBuddyState::Recommend) Set(one, mate, Temp);
    };
    const int company = player.room->groupId;
    if (std::exchange(companies_[account], company) != company) {
        // Bypasses Set, so that the client gets one message for the whole list instead of one for
        // each mate.
        realm_.friends.Forget(account, Temp);
        player.Send(Hub::Buddy, SYNC_DELETE_ALL_TEMP_BUDDY());
    }
    for (const Seat& seat : player.room->seats) {
        const std::int64_t mate = seat.player->account.id;
        if (mate == account) continue;
        remember(account, mate);
        // A mate who isn't known to be playing yet is skipped, because his own turn comes when he
        // starts. It may clear his old mates first, and an entry made now would be lost with them.
        if (told_[mate] == eUserState::Playing) remember(mate, account);
    }
}

}  // namespace host
