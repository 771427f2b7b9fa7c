#include "host/game_service.h"

#include "client/data/tables/data_util.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/match_start.h"
#include "client/net/protocol/room_join_option.h"
#include "client/net/protocol/room_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "client/net/protocol/zombie_raid_protocol.h"
#include "engine/core/text.h"
#include "host/bonus.h"
#include "host/match/bomb_match.h"
#include "host/match/raid_match.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

constexpr int kMaxRoomNumber = 32767;  // messages have 16 bits for it
constexpr int kMaxRaidPlayers = 4;
constexpr int kMaxMatchTime = 3600, kMaxKillsToWin = 1000;

// Durations in seconds.
constexpr double kMaxCountdown = 30;
// When the first client has finished its countdown, the match waits no longer than this for the other
// clients.
constexpr double kMaxCountdownDifference = 2;
// For how long a player who has left a room during its countdown can't enter that room again.
constexpr double kLockoutTime = 60;
// During a training match, a client regularly asks for the list of rooms if its player still waits for
// others. If it hasn't asked for this long, the player no longer counts as waiting.
constexpr double kTrainingPresenceTimeout = 30;
// A player who has entered the room of a running match can first choose his team. If he joins the match
// within this time, he is let in even if it is about to end, when other new players are refused.
constexpr double kLateJoinDecisionTime = 20;
constexpr double kMaxLoadingTime = GameDefine::WaitOtherUserTime / 1000.0;

// A single computer can create any number of new players. After several of them have left during countdowns,
// all new players from it are locked out, too.
constexpr RateLimit kLeftCountdowns{.burst = 2, .secondsPerUse = kLockoutTime};

// Limits for wrong passwords of rooms: per player, and per room.
constexpr RateLimit kPasswordsByPlayer{.burst = 10, .secondsPerUse = 10};
constexpr RateLimit kPasswordsForRoom{.burst = 50, .secondsPerUse = 5};

// What the owner of a room can allow. The protocol calls it an intrusion if a player joins the running match.
constexpr std::uint8_t kObserverPermission = Observer, kLateJoinPermission = Intrusion;

// Clients know these reasons for the end of a countdown.
enum CancelReason : int {
    kCancelledByOwner = 0,
    kCountdownTimedOut = 0,  // the same, because clients show no message for it
    kPlayerLeft = 1,
    kTooFewPlayers = 3
};

// The tables list what players can choose as a map, goal or time. The first choice is the default. Returns 0
// if there is none.
int DefaultChoice(const std::string& choices) {
    const auto numbers = DataUtil::SplitValueBy(choices);
    return numbers.empty() ? 0 : numbers.front();
}

// Returns null if the player isn't in a room whose match has started.
Match* MatchOf(const Player& player) { return player.room ? player.room->match.get() : nullptr; }

// Returns null if the player doesn't take part in a match.
Fighter* FighterOf(const Player& player) {
    const Match* match = MatchOf(player);
    return match ? match->FindFighter(player) : nullptr;
}

// Tells the players of a room that somebody has left it, and who is the owner now.
void BroadcastDeparture(const Room& room, const Player& leaver) {
    room.BroadcastPerViewer([&](const Player& viewer) {
        const std::string leaverKey = leaver.KeyShownTo(viewer), ownerKey = room.owner->KeyShownTo(viewer);
        SYNC_LEAVE_WAITING_ROOM push;
        push.SetRoomNumber(room.Number());
        push.UKey = leaverKey;
        push.SetOwnerKey(ownerKey);
        return push;
    });
}

// Only the owner can start a match, and only if there are enough players.
bool CanStartMatch(const Player& player, const Room& room) {
    const bool isOwner = room.owner == &player, isWaiting = room.phase == Room::Phase::Waiting;
    return isOwner && isWaiting && HasEnoughPlayers(room.Mode(), room.TeamSize(0), room.TeamSize(1));
}

// Describes a new room, before its game mode and rules are chosen.
QivRoomInfo NewRoomInfo(int number, const std::string& password) {
    QivRoomInfo info;
    info.SetNumber(number);
    info.SetState(eRoom_Waiting);
    info.SetMaxObservers(GameDefine::MAX_GAME_ROOM_OBSERVER_COUNT);
    info.SetPassword(password);  // empty for none
    info.SetAllowsLateJoin(true);
    return info;
}

// Tells a client that the match starts: the map that it has to load, and what all players wear and carry.
SYNC_GAME_START StartMessageFor(const Player& viewer, const Room& room,
                                const std::vector<UserEquipData>& loadouts) {
    SYNC_GAME_START start;
    start.SetMap(room.MapId());
    start.SetMode(room.Mode());
    start.SetEquipment(loadouts);
    // The loadouts have the same order as the seats.
    for (std::size_t i = 0; i < loadouts.size(); ++i)
        start.Equipment()[i].UKey = room.seats[i].player->KeyShownTo(viewer);  // key of the player
    return start;
}

// Tells clients that observers, or joining the running match, are allowed or forbidden now.
template <class Message>
Message PermissionMessage(std::uint8_t permissionType, bool isAllowed) {
    Message message;
    message.SetPermission(permissionType, isAllowed);
    return message;
}

// Tells a client the new password of its room.
template <class Message>
Message PasswordMessage(const std::string& password) {
    Message message;
    message.SetPassword(password);
    return message;
}

// Answers with the room that the player has joined, and the players in it.
template <class Answer>
Answer JoinedRoomAnswer(const Player& player, Room& room) {
    Answer answer;
    answer.SetRoom(room.UpdateAndGetInfo());
    answer.SetUsers(room.UserInfosFor(player));
    return answer;
}

ANS_ROOM_LIST RoomListAnswer(std::vector<RoomSimpleInfo> rooms) {
    ANS_ROOM_LIST answer;
    answer.SetRooms(std::move(rooms));
    return answer;
}

// Answers whether a supply item was used. `effect` is for example healing, and `targetIndex` the player whom
// the item helps.
game::ANS_USE_SUPPLY_ITEM SupplyAnswer(bool isUsed, int effect, int targetIndex) {
    game::ANS_USE_SUPPLY_ITEM answer;
    answer.SetResultCode(isUsed ? eRtn_Success : eRtn_ShopItem_Not_Enough_Goods);
    answer.SetEffect(effect);
    answer.SetTargetIndex(targetIndex);
    return answer;
}

// Answers with the room that the player has created, and the player as its owner.
ANS_MAKE_ROOM NewRoomAnswer(const Player& player, const Room& room) {
    ANS_MAKE_ROOM answer;
    answer.SetRoom(room.info);
    answer.SetOwner(room.UserInfoFor(player, room.seats.front()));
    return answer;
}

// Tells clients that the countdown has ended without a match.
SYNC_GAME_START_CANCEL CountdownCancelledMessage(int reason) {
    SYNC_GAME_START_CANCEL message;
    message.Reason = reason;
    return message;
}

// Whether a deadline of another player than this one is still to come.
template <class Map>
bool HasOpenDeadlineOfOthers(const Map& deadlines, const Player& player, double now) {
    return std::ranges::any_of(
        deadlines, [&](const auto& entry) { return entry.first != &player && entry.second > now; });
}

}  // namespace

// Registers the handlers of what clients send about rooms and matches. Messages about rooms are handled here,
// and most of those about a running match by the match itself: see AddMatchHandler(). `onLeft` runs when a
// player leaves the lobby or loses his connection.
GameService::GameService(ServerContext& server, Methods& methods) : server_(server) {
    methods.Add(Hub::Game, *this, &GameService::ListRooms, &GameService::CreateRoom, &GameService::JoinRoom,
                &GameService::QuickJoin, &GameService::LeaveRoom, &GameService::ChangeRules,
                &GameService::ChangeRoomPassword, &GameService::ChangeRoomPermission,
                &GameService::ChangeTeam, &GameService::BroadcastVipState, &GameService::StartCountdown,
                &GameService::CancelCountdown, &GameService::FinishCountdown, &GameService::LogIn,
                &GameService::UseSupplyItem, &GameService::EndTraining, &GameService::StartLateJoin,
                &GameService::FinishLateJoin, &GameService::EnterMatch, &GameService::LeaveMatch);
    AddMatchHandlers(
        methods, &Match::FinishLoading, &Match::Move, &Match::ChangePose, &Match::PlayAnimation,
        &Match::ChangeZoom, &Match::StartReload, &Match::FinishReload, &Match::ChangeWeapon, &Match::Fire,
        &Match::AttackWithKnife, &Match::ThrowGrenade, &Match::HitWithGrenade, &Match::FireLauncher,
        &Match::HandleExplosion, &Match::FallToDeath, &Match::SendRadioMessage, &Match::DropWeapon,
        &Match::PickUpWeapon, &Match::BreakObject, &Match::SwitchObject, &BombMatch::StartPlanting,
        &BombMatch::CancelPlanting, &BombMatch::FinishPlanting, &BombMatch::StartDefusing,
        &BombMatch::CancelDefusing, &BombMatch::FinishDefusing, &BombMatch::DropBomb, &BombMatch::PickUpBomb,
        &BombMatch::DiscoverBomb, &RaidMatch::MoveMonster, &RaidMatch::ChangeMonsterState,
        &RaidMatch::HandleMonsterAttack, &RaidMatch::HitMonsters, &RaidMatch::PickUpSupply,
        &RaidMatch::HandleRevivalDecision, &RaidMatch::HandleClientFrame, &RaidMatch::HandlePong);
    server_.players.onLeft = [this](Player& player) {
        StopWaitingForOthers(player);
        RemoveFromRoom(player, /*hasLostConnection=*/true);
    };
}

// ---- the list of rooms ----

// Gives a player more time to return to his match, or to wait for others while he trains against bots.
void GameService::ExtendDeadlines(Player& player, Room* roomToRejoin) {
    if (roomToRejoin) roomToRejoin->match->ExtendRejoinDeadline(player);
    const auto trainingWait = trainingWaitDeadlines_.find(&player);
    if (trainingWait != trainingWaitDeadlines_.end())
        trainingWait->second = server_.timers.Now() + kTrainingPresenceTimeout;
}

// Describes a room for the list, and how this player can join it. `hasReservedSeat` says that the player was
// disconnected from the room's match, and can return to it.
RoomSimpleInfo GameService::MakeRoomListEntry(const Player& player, Room& room, bool hasReservedSeat) const {
    RoomSimpleInfo listed;
    listed.Set(room.UpdateAndGetInfo());
    if (hasReservedSeat) {
        listed.SetAllowsLateJoin(true);
        listed.SetHasPassword(false);  // needs no password
        listed.SetJoinOption(CanRejoin);
        return listed;
    }
    listed.SetAllowsLateJoin(AllowsLateJoin(room));
    listed.SetJoinOption(IsOpenForQuickJoin(player, room) ? CanQuickJoin : NoJoinOption);
    return listed;
}

// Lists the rooms, and how this player can join each of them.
ANS_ROOM_LIST GameService::ListRooms(Player& player, const REQ_ROOM_LIST&) {
    std::vector<RoomSimpleInfo> listedRooms;
    Room* const roomToRejoin = RoomToRejoin(player);
    for (auto& [number, room] : rooms_) {
        const bool hasReservedSeat = &room == roomToRejoin;
        // An empty room only exists for the disconnected players of its match.
        const bool isHidden = room.seats.empty() && !hasReservedSeat;
        if (isHidden) continue;
        listedRooms.push_back(MakeRoomListEntry(player, room, hasReservedSeat));
    }
    ExtendDeadlines(player, roomToRejoin);  // the request shows that the player is still there
    return RoomListAnswer(std::move(listedRooms));
}

// ---- creating rooms ----

// Gives the player's new room the mode, map and rules of his last match, or the default ones if he hasn't
// played yet.
void GameService::SetRulesOfLastMatch(const Player& player, QivRoomInfo& info) const {
    if (!player.lastGame) return SetModeAndDefaultRules(info, ModeIndex_TeamDeath);
    SetModeAndDefaultRules(info, player.lastGame->mode);
    info.SetMap(player.lastGame->map);
    info.Rules() = player.lastGame->rules;
}

// Creates a room with the player as its owner, who chooses the rules and starts the match.
ANS_MAKE_ROOM GameService::CreateRoom(Player& player, const REQ_MAKE_ROOM& request) {
    const std::string& password = request.Password();
    if (Utf16Length(password) > GameDefine::MAX_GAME_ROOM_PASSWORD_LENGTH)
        throw RequestError{eRtn_Room_Password_Len_Error};
    LeaveOtherRoomsAndMatches(player);

    const int number = FreeRoomNumber();
    Room& room = rooms_[number];
    QivRoomInfo& info = room.info;
    info = NewRoomInfo(number, password);
    SetRulesOfLastMatch(player, info);
    room.wantsObservers = request.AllowsObservers();
    room.SetOpenToObservers(AllowsObservers(room));  // not every game mode supports them
    constexpr int kFirstTeam = 0;
    room.Add(player, kFirstTeam, server_.timers.Now());  // the first player becomes the owner
    return NewRoomAnswer(player, room);
}

int GameService::FreeRoomNumber() const {
    int number = 1;
    while (rooms_.contains(number)) ++number;
    if (number > kMaxRoomNumber) throw RequestError{eRtn_WaitingRoom_Create_Fail};
    return number;
}

// Sets the game mode, and how many players fit into the room.
void GameService::SetMode(QivRoomInfo& info, int mode) {
    info.SetMode(mode);
    info.SetMaxPlayers(mode == ModeIndex_AIRaid ? kMaxRaidPlayers : GameDefine::MAX_GAME_ROOM_USER_COUNT);
}

// Sets the game mode with its default map and rules, because those of another mode may not fit it.
void GameService::SetModeAndDefaultRules(QivRoomInfo& info, int mode) const {
    SetMode(info, mode);
    const auto* modeInfo = server_.tables.FindMode(mode);
    if (!modeInfo) return;  // a mode that isn't in the table has no default map and rules
    info.SetMap(DefaultChoice(modeInfo->MapList));
    const int goal = DefaultChoice(modeInfo->DefaultOptionGoal);  // kills or rounds, as the mode counts
    info.Rules().SetKillsToWin(goal);
    info.Rules().SetRoundsToWin(goal);
    info.Rules().SetTimeLimit(DefaultChoice(modeInfo->DefaultOptionTime));
}

// ---- joining rooms ----

// Returns the room whose match the player was disconnected from, and can return to, or null.
Room* GameService::RoomToRejoin(const Player& player) {
    for (auto& [number, room] : rooms_)
        if (room.match && room.match->TeamToRejoin(player)) return &room;
    return nullptr;
}

// Gives up the places that matches keep for the player because he was disconnected from them. To be called
// when he joins or creates a room. `except` is the room that he joins, because he may return to its match.
void GameService::DeclineRejoiningMatches(Player& player, const Room* except) {
    for (auto& [number, room] : rooms_)
        if (room.match && &room != except) room.match->DeclineRejoin(player);
}

// Throws if a player who doesn't return to the room's match can't enter the room: because of its running
// match, a wrong password, or too little space.
void GameService::CheckCanJoinAsNewcomer(const Player& player, const Room& room,
                                         const std::string& password) {
    if (room.phase == Room::Phase::Playing) CheckLateJoin(player, room);
    if (room.HasPassword()) CheckRoomPassword(player, room, password);
    if (!room.TeamWithSpace()) throw RequestError{eRtn_JoinRoom_ROOM_FULL};
}

// Throws if the player can't enter the room now. `isRejoining` says that he was disconnected from its match:
// then he needs no password, and the match can't refuse him.
void GameService::CheckCanEnter(const Player& player, const Room& room, bool isRejoining,
                                const std::string& password) {
    // A room without players is only kept for those who were disconnected from its match.
    if (room.seats.empty() && !isRejoining) throw RequestError{eRtn_JoinRoom_EmptyRoom};
    if (player.room == &room) throw RequestError{eRtn_JoinRoom_Already_Join_User};
    // This never refuses a returning player, because his match is running, and nobody is locked out then.
    if (room.phase == Room::Phase::Countdown || IsLockedOutForLeaving(player, room))
        throw RequestError{eRtn_JoinRoom_Already_Started};
    if (!isRejoining) CheckCanJoinAsNewcomer(player, room, password);
}

// Lets the player enter the room that he has chosen, and answers with the room and its players.
ANS_JOIN_ROOM GameService::JoinRoom(Player& player, const REQ_JOIN_ROOM& request) {
    const int roomNumber = request.RoomNumber();
    const std::string& password = request.Password();
    const auto found = rooms_.find(roomNumber);
    if (found == rooms_.end()) throw RequestError{eRtn_JoinRoom_EmptyRoom};
    Room& room = found->second;
    const bool isRejoining = RoomToRejoin(player) == &room;  // to the match that he was disconnected from
    CheckCanEnter(player, room, isRejoining, password);
    EnterRoom(player, room);
    return JoinedRoomAnswer<ANS_JOIN_ROOM>(player, room);
}

// Takes the player out of his present room before he enters another one, because he can only be in one. He
// also no longer waits for others during a training match, and gives up his places in matches from which he
// was disconnected, except that in `newRoom`.
void GameService::LeaveOtherRoomsAndMatches(Player& player, const Room* newRoom) {
    RemoveFromRoom(player);
    trainingWaitDeadlines_.erase(&player);
    DeclineRejoiningMatches(player, newRoom);
}

// Moves the player to this room, out of the room that he is in, if any. Tells the players of both rooms.
Room& GameService::EnterRoom(Player& player, Room& room) {
    LeaveOtherRoomsAndMatches(player, &room);
    const auto oldTeam = room.match ? room.match->TeamToRejoin(player) : std::nullopt;
    const int team = oldTeam ? *oldTeam : room.TeamWithSpace().value();
    const double now = server_.timers.Now();
    Seat& seat = room.Add(player, team, now);
    // If the room's match is running, the player has some time to decide whether he joins it, even if it gets
    // too close to its end for other new players meanwhile.
    seat.canJoinMatchUntil = now + kLateJoinDecisionTime;
    room.BroadcastUserInfo(player, &player);
    return room;
}

// Players who have left a room during its countdown can't come back for a while. Otherwise a player who
// joins and leaves again and again could prevent that a match ever starts. Once the match is running, nobody
// is locked out.
bool GameService::IsLockedOutForLeaving(const Player& player, const Room& room) const {
    if (room.phase != Room::Phase::Waiting) return false;
    const auto isLockedOut = [&](const std::string& key) {
        const auto entry = room.lockedOutUntil.find(key);
        return entry != room.lockedOutUntil.end() && server_.timers.Now() < entry->second;
    };
    return isLockedOut(player.account.secretKey) || isLockedOut(player.RateLimitKey());
}

// Throws if the password is wrong, or after too many wrong ones by this player or for this room.
void GameService::CheckRoomPassword(const Player& player, const Room& room, const std::string& password) {
    RateLimiter& rateLimiter = server_.rateLimiter;
    const std::string playerKey = "wrong room passwords of " + player.account.secretKey;
    const std::string roomKey = "wrong passwords for the room of " + room.owner->account.secretKey;
    if (!rateLimiter.IsAllowed(kPasswordsByPlayer, playerKey) ||
        !rateLimiter.IsAllowed(kPasswordsForRoom, roomKey))
        throw RequestError{eRtn_DB_Too_Many_Request};
    if (room.Password() == password) return;
    rateLimiter.Consume(kPasswordsByPlayer, playerKey);
    rateLimiter.Consume(kPasswordsForRoom, roomKey);
    throw RequestError{eRtn_JoinRoom_WrongPassword};
}

// ---- quick join ----

// Remembers in which match the player has been. The players of a match are a party for a short time: if they
// press the button for a quick join in that time, they get into the same room again.
void GameService::RememberParty(Player& player, const Room& room) const {
    constexpr double kPartyDuration = 120;  // seconds
    player.lastMatchId = room.matchId;
    player.partyExpiresAt = server_.timers.Now() + kPartyDuration;
}

bool GameService::AreInSameParty(const Player& player, const Player& other) const {
    return &player != &other && player.lastMatchId > 0 && player.lastMatchId == other.lastMatchId &&
           server_.timers.Now() < player.partyExpiresAt;
}

// Whether somebody of the player's party is in the lobby now, and can join him.
bool GameService::IsPartyInLobby(const Player& player) const {
    const auto players = server_.players.All();
    return std::ranges::any_of(players, [&](const PlayerPtr& other) {
        return other->hasEnteredLobby && !other->room && AreInSameParty(player, *other);
    });
}

// Whether a quick join can lead the player to this room. A player who has waited there in vain several times
// isn't sent there again, unless the owner is his friend or all other players in the lobby are in this room.
bool GameService::IsOpenForQuickJoin(const Player& player, const Room& room) const {
    constexpr int kMaxUnsuccessfulWaits = 2;
    const bool isFull = room.PlayerCount() >= room.MaxPlayers();
    const bool isOpen = room.phase == Room::Phase::Waiting && !room.HasPassword() && !isFull;
    if (!isOpen || &room == player.room || IsLockedOutForLeaving(player, room)) return false;
    const auto waits = room.unsuccessfulWaits.find(player.account.id);
    if (waits == room.unsuccessfulWaits.end() || waits->second < kMaxUnsuccessfulWaits) return true;
    const int playersOutside = server_.players.CountInLobby() - static_cast<int>(room.seats.size());
    const bool isNobodyElseOutside = playersOutside <= 1;  // only this player
    return isNobodyElseOutside ||
           server_.friends.StateOf(player.account.id, room.owner->account.id) == Friends::State::Friend;
}

// Rates how well a room suits a player who has pressed the button for a quick join. The most important part
// comes first: a player who has left a room gets to a new one if there is one.
GameService::QuickJoinRating GameService::RateForQuickJoin(const Player& player, const Room& room,
                                                           const std::set<std::int64_t>& friends) const {
    const auto& departedPlayers = room.unsuccessfulWaits;  // has an entry for each player who has left
    const bool hasNeverLeft = !departedPlayers.contains(player.account.id);
    const bool isOwnerOnline = !room.owner->IsDisconnected(server_.timers.Now());
    const bool hasFriendOrParty = std::ranges::any_of(room.seats, [&](const Seat& seat) {
        return friends.contains(seat.player->account.id) || AreInSameParty(player, *seat.player);
    });
    return {hasNeverLeft, isOwnerOnline, hasFriendOrParty, room.PlayerCount()};
}

// Returns the accounts of the player's friends.
std::set<std::int64_t> GameService::FriendsOf(const Player& player) const {
    std::set<std::int64_t> friends;
    for (const auto& [account, state] : server_.friends.RelationsFrom(player.account.id))
        if (state == Friends::State::Friend) friends.insert(account);
    return friends;
}

// Returns the room of the match that the player was disconnected from. If there is none, returns the open
// room with the best rating, or null if no room is open.
Room* GameService::FindRoomForQuickJoin(const Player& player) {
    if (Room* const room = RoomToRejoin(player)) return room;
    const std::set<std::int64_t> friends = FriendsOf(player);
    Room* bestRoom = nullptr;
    QuickJoinRating bestRating;
    for (auto& [number, room] : rooms_) {
        if (!IsOpenForQuickJoin(player, room)) continue;
        const QuickJoinRating rating = RateForQuickJoin(player, room, friends);
        if (!bestRoom || rating > bestRating) {
            bestRoom = &room;
            bestRating = rating;
        }
    }
    return bestRoom;
}

// Returns when the player's search for others ends. Starts the search if this is its first call.
double GameService::StartOrContinueSearch(Player& player) {
    constexpr double kSearchTime = 1.5;  // seconds
    const auto [search, isNew] = quickJoinDeadlines_.try_emplace(&player, server_.timers.Now() + kSearchTime);
    if (isNew) server_.missions.AddProgress(player, {{eMissionConditionType::eQuickPlay}});
    return search->second;
}

bool GameService::IsAnyoneElseSearching(const Player& player) const {
    return HasOpenDeadlineOfOthers(quickJoinDeadlines_, player, server_.timers.Now());
}

bool GameService::IsAnyoneElseWaitingInTraining(const Player& player) const {
    return HasOpenDeadlineOfOthers(trainingWaitDeadlines_, player, server_.timers.Now());
}

// Ends the player's search for others. They can still call him back from a training match against bots.
void GameService::StartWaitInTraining(Player& player) {
    StopWaitingForOthers(player);
    trainingWaitDeadlines_[&player] = server_.timers.Now() + kTrainingPresenceTimeout;
}

void GameService::EnterRoomWithOthers(Player& player, Room& room) {
    StopWaitingForOthers(player);
    const bool isAlreadyThere = player.room == &room;  // waiting to join the running match
    if (!isAlreadyThere) EnterRoom(player, room);
}

// Leads the player to a room with others, or to a new one if others can come to it. Throws if nobody is
// there.
void GameService::FindOthersToPlayWith(Player& player) {
    const double searchDeadline = StartOrContinueSearch(player);
    const bool isSearchOver = server_.timers.Now() >= searchDeadline;
    if (Room* const room = FindRoomForQuickJoin(player)) return EnterRoomWithOthers(player, *room);
    if (IsPartyInLobby(player)) return CreateRoomForParty(player);
    if (IsAnyoneElseSearching(player)) return CreateRoomForStrangers(player);
    if (!isSearchOver) throw RetryLater();  // others may begin to search now, too
    if (IsAnyoneElseWaitingInTraining(player)) return CreateRoomForStrangers(player);
    StartWaitInTraining(player);
    throw RequestError{eRtn_Room_User_Go_To_Training};  // the client starts a match against bots
}

// Handles the button for a quick join, and answers with the room that the player is in now.
ANS_QUICK_JOIN GameService::QuickJoin(Player& player, const REQ_QUICK_JOIN&) {
    FindOthersToPlayWith(player);
    return JoinedRoomAnswer<ANS_QUICK_JOIN>(player, *player.room);
}

// The player no longer waits for others, neither in a search nor while he trains against bots.
void GameService::StopWaitingForOthers(Player& player) {
    quickJoinDeadlines_.erase(&player);
    trainingWaitDeadlines_.erase(&player);
}

// Creates a room in which a party plays by the rules of its last match again.
void GameService::CreateRoomForParty(Player& player) {
    StopWaitingForOthers(player);
    CreateRoom(player, {});  // with the rules of the player's last match
}

// Creates a room with the default rules.
void GameService::CreateRoomForStrangers(Player& player) {
    StopWaitingForOthers(player);
    CreateRoom(player, {});
    QivRoomInfo& info = player.room->info;
    info.Rules() = {};
    SetModeAndDefaultRules(info, ModeIndex_TeamDeath);
}

// ---- leaving rooms ----

void GameService::LeaveRoom(Player& player, const UPDATE_LEAVE_WAITING_ROOM& report) {
    const int roomNumber = report.RoomNumber();
    if (!player.room || player.room->Number() != roomNumber) return;
    player.lastMatchId = 0;  // the player doesn't want to meet the others again
    RemoveFromRoom(player);
}

// Removes the player from his room and its match, if there are any, and tells the others. If he has lost his
// connection, the match keeps his place for a while.
void GameService::RemoveFromRoom(Player& player, bool hasLostConnection) {
    if (!player.room) return;
    Room& room = *player.room;
    if (room.match) {
        RememberParty(player, room);  // for a quick join to the same players again
        room.match->Leave(player, hasLostConnection);
    }
    const double timeInRoom = server_.timers.Now() - room.SeatOf(player)->joinedAt;
    const bool wasOwner = room.owner == &player;
    room.Remove(player);
    if (wasOwner) room.ReplaceOwner();
    if (!hasLostConnection) CountUnsuccessfulWait(player, room, timeInRoom);
    if (room.seats.empty()) return RemoveRoomUnlessPlayersCanReturn(room);
    if (room.phase == Room::Phase::Countdown) {
        LockOutForLeaving(player, room);
        StopCountdown(room, kPlayerLeft);
    }
    BroadcastDeparture(room, player);
    if (wasOwner) room.Broadcast(room.RoomSettingsMessage());  // the room's title is the new owner's name
}

// Counts how often a player has left a room after waiting in vain for the owner to start the match: see
// IsOpenForQuickJoin(). If he leaves after a short time, the owner isn't blamed. The entry exists even if it
// stays 0, because FindRoomForQuickJoin() prefers rooms that the player has never left.
void GameService::CountUnsuccessfulWait(const Player& player, Room& room, double timeInRoom) {
    constexpr double kMinWaitingTime = 8;  // seconds
    int& unsuccessfulWaits = room.unsuccessfulWaits[player.account.id];
    if (timeInRoom > kMinWaitingTime) ++unsuccessfulWaits;
}

// Removes a room that all players have left. If its match waits for disconnected players, the room stays
// until the match ends.
void GameService::RemoveRoomUnlessPlayersCanReturn(Room& room) {
    if (room.match && room.match->IsWaitingForDisconnected()) return;
    if (room.countdownTimer) server_.timers.Cancel(*room.countdownTimer);
    rooms_.erase(room.Number());
}

// Locks a player who has left during a countdown out of the room for a while, even if he has only lost his
// connection, so that he can't stop the next countdown, too. If many new players of the same computer do
// that, all of them are locked out.
void GameService::LockOutForLeaving(const Player& player, Room& room) {
    const double until = server_.timers.Now() + kLockoutTime;
    room.lockedOutUntil[player.account.secretKey] = until;
    const bool isAllowed =
        server_.rateLimiter.TryConsume(kLeftCountdowns, "countdowns left by " + player.RateLimitKey());
    if (!isAllowed) room.lockedOutUntil[player.RateLimitKey()] = until;
}

// ---- the room's rules ----

// Returns the player's room. Throws if it isn't the one that his client names.
Room& GameService::RoomOf(const Player& player, int number) const {
    if (!player.room || player.room->Number() != number) throw RequestError{eRtn_Room_Not_Your_Room};
    return *player.room;
}

// Returns the player's room. Throws if he can't change its rules: he has to be the owner, and the match
// mustn't have begun.
Room& GameService::RequireRoomAsOwner(const Player& player, int number) const {
    Room& room = RoomOf(player, number);
    if (room.owner != &player) throw RequestError{eRtn_User_is_Not_RoomMaster};
    if (room.phase == Room::Phase::Playing) throw RequestError{eRtn_Room_is_Playing};
    if (room.phase == Room::Phase::Countdown) throw RequestError{eRtn_Room_Preparing_Start};
    return room;
}

// Whether the request names a game mode that rooms can have, one of its maps, and a sensible goal and time.
bool GameService::AreRulesValid(const REQ_CHANGE_WAITING_ROOM_INFO& request) const {
    const int modeIndex = request.Mode();
    const int killsToWin = request.Rules().KillsToWin(), matchTime = request.Rules().TimeLimit();
    const auto* mode = server_.tables.FindMode(modeIndex);
    if (!mode || !mode->UseMode || std::ranges::count(kRoomModes, modeIndex) == 0) return false;
    const auto maps = DataUtil::SplitValueBy(mode->MapList);
    return std::ranges::count(maps, request.MapID()) > 0 && killsToWin >= 1 && killsToWin <= kMaxKillsToWin &&
           request.Rules().RoundsToWin() >= 1 && matchTime >= 1 && matchTime <= kMaxMatchTime;
}

bool GameService::CanBeObserved(int modeIndex) const {
    const auto* mode = server_.tables.FindMode(modeIndex);
    return mode && mode->CanObserver;
}

// Whether the owner wants observers, and the room's game mode supports them.
bool GameService::AllowsObservers(const Room& room) const {
    return room.wantsObservers && CanBeObserved(room.Mode());
}

// Throws if the new game mode allows no observers but the room has some, or if it is a raid and the room has
// too many players for it.
void GameService::RequireModeFitsPlayers(const Room& room, int newMode) const {
    if (!CanBeObserved(newMode) && room.ObserverCount() > 0) throw RequestError{eRtn_Room_Exist_Observer};
    const bool becomesRaid = newMode == ModeIndex_AIRaid && !room.IsRaid();
    if (becomesRaid && room.PlayerCount() > kMaxRaidPlayers)
        throw RequestError{eRtn_Room_Start_Condition_Error_User_Count};
}

// Allows or forbids observers after the game mode has changed. Only the owner's client is notified here: the
// others learn it from RoomSettingsMessage().
void GameService::UpdateObserverPermission(Room& room) const {
    const bool allowsObservers = AllowsObservers(room);
    if (room.IsOpenToObservers() == allowsObservers) return;
    room.SetOpenToObservers(allowsObservers);
    room.owner->Send(Hub::Game,
                     PermissionMessage<SYNC_CHANGE_ROOM_ALLOW_TYPE>(kObserverPermission, allowsObservers));
}

// Changes the room's game mode, map and goal to what its owner has chosen.
ANS_CHANGE_WAITING_ROOM_INFO GameService::ChangeRules(Player& player,
                                                      const REQ_CHANGE_WAITING_ROOM_INFO& request) {
    Room& room = RequireRoomAsOwner(player, request.RoomNumber());
    const int newMode = request.Mode();
    if (!AreRulesValid(request)) throw RequestError{eRtn_FailRuleDontfind};
    RequireModeFitsPlayers(room, newMode);

    const bool becomesRaid = newMode == ModeIndex_AIRaid;
    const bool changesTeamCount = becomesRaid != room.IsRaid();  // a raid has only one team
    SetMode(room.info, newMode);
    room.info.SetMap(request.MapID());
    room.info.Rules() = request.Rules();
    room.info.Rules().SetTraining(false);  // never a training match: those have no room on the server
    UpdateObserverPermission(room);        // the new mode may not support observers
    room.BroadcastToOthers(player, room.RoomSettingsMessage());
    if (changesTeamCount) DistributeTeams(room);
    return {};
}

// Distributes the players evenly to both teams. A raid has a single team.
void GameService::DistributeTeams(Room& room) {
    int team = 0;
    for (Seat& seat : room.seats) {
        if (seat.team == kObserverTeam) continue;
        room.ChangeTeam(seat, team);
        if (!room.IsRaid()) team = 1 - team;
    }
}

// The room's owner sets, changes or removes its password. An empty password removes it. The clients of the
// other players in the room get the new one, too, because each of them can become the owner, who can read it.
ANS_CHANGE_WAITING_ROOM_PASSWORD GameService::ChangeRoomPassword(
    Player& player, const REQ_CHANGE_WAITING_ROOM_PASSWORD& request) {
    const int roomNumber = request.RoomNumber();
    const std::string& newPassword = request.Password();
    Room& room = RequireRoomAsOwner(player, roomNumber);
    if (Utf16Length(newPassword) > GameDefine::MAX_GAME_ROOM_PASSWORD_LENGTH)
        throw RequestError{eRtn_Room_Password_Len_Error};
    if (newPassword == room.Password()) throw RequestError{eRtn_Room_Password_Not_Changes};
    room.SetPassword(newPassword);
    room.BroadcastToOthers(player, PasswordMessage<SYNC_CHANGE_WAITING_ROOM_PASSWORD>(newPassword));
    return PasswordMessage<ANS_CHANGE_WAITING_ROOM_PASSWORD>(newPassword);
}

// Allows or forbids observers. They can only be forbidden while there are none in the room.
void GameService::SetObserversAllowed(Room& room, bool isAllowed) const {
    if (!isAllowed && room.ObserverCount() > 0) throw RequestError{eRtn_Room_Exist_Observer};
    if (isAllowed && !CanBeObserved(room.Mode())) throw RequestError{eRtn_Room_Mode_Not_Support_Observer};
    room.wantsObservers = isAllowed;
    room.SetOpenToObservers(isAllowed);
}

// Allows or forbids that players join the running match. The tables and the protocol call that an intrusion.
void GameService::SetLateJoinAllowed(Room& room, bool isAllowed) const {
    const auto* mode = server_.tables.FindMode(room.Mode());
    const bool canBeJoinedLate = mode && mode->CanInstrusion;
    if (isAllowed && !canBeJoinedLate) throw RequestError{eRtn_Room_Mode_Not_Support_Intrusion};
    room.SetOpenToLateJoiners(isAllowed);
}

// The room's owner allows or forbids one of two things: observers, or joining the running match.
ANS_CHANGE_ROOM_ALLOW_TYPE GameService::ChangeRoomPermission(Player& player,
                                                             const REQ_CHANGE_ROOM_ALLOW_TYPE& request) {
    const int roomNumber = request.RoomNumber();
    const std::uint8_t permissionType = request.PermissionType();
    const bool isAllowed = request.IsAllowed();
    Room& room = RequireRoomAsOwner(player, roomNumber);
    switch (permissionType) {
        case kObserverPermission:
            SetObserversAllowed(room, isAllowed);
            break;
        case kLateJoinPermission:
            SetLateJoinAllowed(room, isAllowed);
            break;
        default:
            throw RequestError{eRtn_Req_Invalid_Message};
    }
    room.BroadcastToOthers(player, PermissionMessage<SYNC_CHANGE_ROOM_ALLOW_TYPE>(permissionType, isAllowed));
    return PermissionMessage<ANS_CHANGE_ROOM_ALLOW_TYPE>(permissionType, isAllowed);
}

// Moves the player to another team, or to the observers. After the start, only players who join the match
// late can still choose their team.
void GameService::ChangeTeam(Player& player, const UPDATE_CHANGE_TEAM& report) {
    Room& room = RoomOf(player, report.RoomNumber());
    Seat& seat = *room.SeatOf(player);
    const int newTeam = report.Team();
    const bool isLateJoiner =
        room.match && !room.match->FindFighter(player) && !room.match->TeamToRejoin(player);
    const bool canChoose = room.phase == Room::Phase::Waiting || isLateJoiner;
    if (!canChoose || newTeam > kObserverTeam || newTeam == seat.team) return;
    if (room.TeamSize(newTeam) < room.TeamCapacity(newTeam)) room.ChangeTeam(seat, newTeam);
}

// Tells the other players in the room whether the player is a VIP. The reported state is ignored, because the
// server knows what the player wears.
void GameService::BroadcastVipState(Player& player, const UPDATE_ROOM_USER_VIP_STATE&) {
    if (!player.room) return;
    const auto createPush = [&](const Player& viewer) {
        SYNC_ROOM_USER_VIP_STATE push;
        push.UKey = player.KeyShownTo(viewer);  // the player's key
        push.SetWearsPremiumItem(player.isVip);
        return push;
    };
    player.room->BroadcastPerViewer(createPush, &player);
}

// ---- the countdown before a match ----

// Starts the countdown before a match when the room's owner has pressed the start button. All clients in the
// room count down, and each of them reports when its countdown is over.
void GameService::StartCountdown(Player& player, const UPDATE_GAME_START_COUNT& request) {
    const int roomNumber = request.RoomNumber();
    Room& room = RoomOf(player, roomNumber);
    if (room.phase == Room::Phase::Countdown) return;  // the button was pressed twice
    // Also sent if the player isn't the owner, because clients know no reason for that.
    if (!CanStartMatch(player, room))
        return player.Send(Hub::Game, CountdownCancelledMessage(kTooFewPlayers));
    room.phase = Room::Phase::Countdown;
    for (Seat& seat : room.seats) seat.isCountdownOver = false;
    // If no client reports the end of its countdown, the players get back to the waiting room.
    room.countdownTimer =
        server_.timers.After(kMaxCountdown, [this, &room] { StopCountdown(room, kCountdownTimedOut); });
    const SYNC_GAME_START_GAME_COUNT countdownStartedMessage;
    room.Broadcast(countdownStartedMessage);
}

void GameService::CancelCountdown(Player& player, const UPDATE_GAME_START_CANCEL& report) {
    Room& room = RoomOf(player, report.RoomNumber());
    if (room.owner == &player && room.phase == Room::Phase::Countdown) StopCountdown(room, kCancelledByOwner);
}

// Tells the players why the match doesn't start. They are in the waiting room again, and can change the
// rules.
void GameService::StopCountdown(Room& room, int reason) {
    server_.timers.Cancel(*room.countdownTimer);
    room.countdownTimer.reset();
    room.phase = Room::Phase::Waiting;
    room.Broadcast(CountdownCancelledMessage(reason));
}

// Each client reports when its countdown is over. The match starts when all clients have reported, but at
// the latest kMaxCountdownDifference after the first report.
void GameService::FinishCountdown(Player& player, const UPDATE_GAME_START& report) {
    Room& room = RoomOf(player, report.RoomNumber());
    if (room.phase != Room::Phase::Countdown) return;
    const bool isFirstReport = std::ranges::none_of(room.seats, &Seat::isCountdownOver);
    room.SeatOf(player)->isCountdownOver = true;
    if (std::ranges::all_of(room.seats, &Seat::isCountdownOver)) return StartMatch(room);
    if (!isFirstReport) return;
    server_.timers.Cancel(*room.countdownTimer);
    room.countdownTimer = server_.timers.After(kMaxCountdownDifference, [this, &room] { StartMatch(room); });
}

// Creates the match, and sends each client what it has to load. The room is closed when the match ends. Its
// mode, map and rules are remembered for the next room that one of the players creates.
void GameService::StartMatch(Room& room) {
    server_.timers.Cancel(*room.countdownTimer);
    room.countdownTimer.reset();
    room.phase = Room::Phase::Playing;
    room.matchId = ++lastMatchId_;
    for (const Seat& seat : room.seats)
        seat.player->lastGame = {room.Mode(), room.MapId(), room.info.Rules()};
    room.info.SetState(eRoom_Playing);
    room.match = Match::Create(room, server_, [this, &room] { CloseRoom(room); });
    room.match->SendPreloadInfo();  // only a raid has some: its stages
    const auto loadouts = room.match->Loadouts();
    room.BroadcastPerViewer([&](const Player& viewer) { return StartMessageFor(viewer, room, loadouts); });
}

// A client logs in to the match before it loads the map. The answer says whether its player takes part in
// that match, and in which team.
game::ANS_LOGIN GameService::LogIn(Player& player, const game::REQ_LOGIN& request) {
    const Room* room = player.room;
    game::ANS_LOGIN answer;
    answer.loginResult =
        room && room->Number() == request.roomID && room->match && room->match->FindFighter(player);
    if (!answer.loginResult) return answer;
    answer.mapIndex = static_cast<std::int16_t>(room->MapId());
    answer.team = static_cast<std::int16_t>(player.room->SeatOf(player)->team);
    answer.modeType = static_cast<std::int16_t>(room->Mode());
    return answer;
}

// ---- matches ----

// Registers a handler that is a member function of the match, and gets the sender's Fighter: his state in the
// match. Messages of players without a match are refused. If the match has another game mode than the
// handler, requests, which need an answer, are refused, and reports, which need none, are ignored.
template <class Answer, class Mode, class Message>
void GameService::AddMatchHandler(Methods& methods, Answer (Mode::*handler)(Fighter&, const Message&)) {
    const auto callHandler = [handler](Player& player, const Message& message) {
        Fighter* const fighter = FighterOf(player);
        if (!fighter) throw RequestError{eRtn_User_Game_Not_Found};
        Mode* const matchOfMode = dynamic_cast<Mode*>(MatchOf(player));
        if (matchOfMode) return (matchOfMode->*handler)(*fighter, message);
        constexpr bool isRequest = !std::is_void_v<Answer>;
        if constexpr (isRequest) throw RequestError{eRtn_User_Game_Not_Found};
    };
    methods.AddFunction<Answer, Player, Message>(Hub::Game, "", callHandler);
}

template <class... Handlers>
void GameService::AddMatchHandlers(Methods& methods, Handlers... handlers) {
    (AddMatchHandler(methods, handlers), ...);
}

// Whether the owner and the game mode allow players to join the running match.
bool GameService::AllowsLateJoin(const Room& room) const {
    const bool isAllowedByOwner = room.IsOpenToLateJoiners();
    const auto* mode = server_.tables.FindMode(room.Mode());
    return isAllowedByOwner && mode && mode->CanInstrusion;
}

// Throws if the player can't join the running match now.
void GameService::CheckLateJoin(const Player& player, const Room& room) const {
    const bool canRejoin = room.match->TeamToRejoin(player).has_value();
    if (!AllowsLateJoin(room) && !canRejoin) throw RequestError{eRtn_Room_Disallow_Intrusion};
    if (const int error = room.match->JoinError(player)) throw RequestError{error};
}

// Tells the other players in the room that this player is going to join their match.
void GameService::BroadcastLateJoin(const Player& player, const Room& room) {
    const auto createPush = [&](const Player& viewer) {
        game::SYNC_INTRUSION_START push;
        push.SetRoomNumber(room.Number());
        push.UKey = player.KeyShownTo(viewer);  // the player's key: others mustn't get the secret one
        return push;
    };
    room.BroadcastPerViewer(createPush, &player);
}

// The first step of joining a running match: the player's client gets what it has to load. When that is done,
// it calls FinishLateJoin(). The protocol calls a late join an intrusion.
game::ANS_INTRUSION_START GameService::StartLateJoin(Player& player, const game::REQ_INTRUSION_START&) {
    if (!player.room || !player.room->match) throw RequestError{eRtn_User_Game_Not_Found};
    Room& room = *player.room;
    if (const int error = room.match->JoinError(player)) throw RequestError{error};
    room.SeatOf(player)->canJoinMatchUntil = server_.timers.Now() + kMaxLoadingTime;
    // If the player was disconnected from this match, it keeps his place while he loads.
    room.match->ExtendRejoinDeadline(player);
    game::ANS_INTRUSION_START answer;
    answer.SetPlayers(room.match->LoadingInfoFor(player));
    BroadcastLateJoin(player, room);
    return answer;
}

// The second step of joining a running match: the client has loaded everything, and the player joins the
// match.
game::ANS_INTRUSION_LOADING_END GameService::FinishLateJoin(Player& player,
                                                            const game::REQ_INTRUSION_LOADING_END&) {
    if (!player.room || !player.room->match) throw RequestError{eRtn_User_Game_Not_Found};
    return player.room->match->Join(player, player.room->SeatOf(player)->team);
}

// Uses up one of the player's supply items. Returns false if he has none, if it doesn't have this effect, or
// if it can't help the target player now.
bool GameService::TryUseSupply(Player& player, int balanceIndex, int effect, int targetIndex) {
    int& remaining = player.account.balances[balanceIndex];
    const auto* supply = FindSupply(balanceIndex);
    Fighter* const fighter = FighterOf(player);
    if (!fighter || !supply || supply->FuncType != effect || remaining <= 0) return false;
    if (!MatchOf(player)->UseSupplyItem(*fighter, targetIndex, *supply)) return false;
    server_.ChangeAccount(player, [&] { --remaining; });
    return true;
}

// Uses a supply item, for example a first aid kit. The answer has the number of those that are left even if
// the use is refused, because the client takes it over.
game::ANS_USE_SUPPLY_ITEM GameService::UseSupplyItem(Player& player,
                                                     const game::REQ_USE_SUPPLY_ITEM& request) {
    const int effect = request.Effect(), targetIndex = request.TargetIndex();
    const int balanceIndex = request.ItemIndexOrUid(), countOnClient = request.ItemCount();
    const bool isValidIndex = balanceIndex >= 0 && balanceIndex < kBalanceCount;
    if (!isValidIndex) {
        game::ANS_USE_SUPPLY_ITEM refusal = SupplyAnswer(/*isUsed=*/false, effect, targetIndex);
        refusal.SetBalance(balanceIndex, countOnClient);
        return refusal;
    }
    const bool isUsed = TryUseSupply(player, balanceIndex, effect, targetIndex);
    game::ANS_USE_SUPPLY_ITEM answer = SupplyAnswer(isUsed, effect, targetIndex);
    answer.SetBalance(balanceIndex, player.account.balances[balanceIndex]);
    if (isUsed) answer.SetNewHealth(MatchOf(player)->HealthOf(targetIndex));
    return answer;
}

// Returns the effect of the supply item whose number is in Account::balances[balanceIndex]. Returns null if
// that counter is for something else, for example gold.
const QivData::ConsumableInfo::Info* GameService::FindSupply(int balanceIndex) const {
    const auto& counters = server_.tables.fixedItems.Infos.Info;
    const auto counter = std::ranges::find(counters, balanceIndex, &QivData::FixedItemTable::Info::Index);
    if (counter == counters.end()) return nullptr;
    const auto* item = server_.tables.items.GetItem(counter->ItemID);
    return item ? server_.tables.consumables.GetItem(item->LinkID) : nullptr;  // the table of effects
}

// Lets the player enter the match when his client has loaded the map. If the match has started without him,
// his client is told once more that he isn't in it: the first message may have come before the client could
// handle it.
void GameService::EnterMatch(Player& player, const game::UPDATE_ENTER_WORLD& report) {
    if (Fighter* const fighter = FighterOf(player))
        MatchOf(player)->EnterWorld(*fighter, report);
    else
        player.Send(Hub::Game, game::SYNC_FORCED_EXIT_WORLD());
}

// The player leaves the match for good, also if he was disconnected and only declines to return.
void GameService::LeaveMatch(Player& player, const game::UPDATE_EXIT_WORLD&) {
    if (player.room) {
        if (player.room->match) RemoveFromRoom(player);
        return;
    }
    if (Room* const room = RoomToRejoin(player)) room->match->DeclineRejoin(player);
}

// Removes a room after its match. The clients of those who have played return to the lobby by themselves.
// Players who only waited in the room have to be told.
void GameService::CloseRoom(Room& room) {
    constexpr int kMatchIsOver = 2;
    game::SYNC_FORCED_EXIT_WAITING_ROOM exit;
    exit.SetRoomNumber(room.Number());
    exit.SetReason(kMatchIsOver);
    for (const Seat& seat : room.seats) {
        RememberParty(*seat.player, room);
        if (!room.match->FindFighter(*seat.player)) seat.player->Send(Hub::Game, exit);
        seat.player->room = nullptr;
    }
    rooms_.erase(room.Number());
}

// ---- training ----

// Limits the duration that a client reports for a training match, because it could report anything. The match
// can't have taken longer than the time since the player's last one, or since his account was created. If the
// machine's clock was set back, that time is unknown, and a default is the limit.
std::int64_t GameService::LimitTrainingTime(const Player& player, std::int64_t reportedTime) const {
    constexpr std::int64_t kDefaultTime = 300;  // seconds
    constexpr std::int64_t kClockTolerance = 2;
    const std::int64_t lastTrainingEnd = player.account.lastTrainingEnd;
    const std::int64_t sinceLastTraining = server_.UnixTime() - lastTrainingEnd;
    const bool wasClockSetBack = sinceLastTraining < -kClockTolerance;
    const std::int64_t maxTime =
        wasClockSetBack ? kDefaultTime : std::max<std::int64_t>(sinceLastTraining, 0);
    return reportedTime > 0 ? std::min(reportedTime, maxTime) : maxTime;
}

// Returns how many kills are possible in that time. A training match ends with the largest number of kills
// that players can choose as their goal.
int GameService::MaxTrainingKills(std::int64_t duration) const {
    constexpr std::int64_t kMinTimePerKill = 5;  // seconds
    const auto* mode = server_.tables.FindMode(ModeIndex_BotMode_TD);
    int largestGoal = 0;
    for (const int goal : DataUtil::SplitValueBy(mode ? mode->OptionGoal : ""))
        largestGoal = std::max(largestGoal, goal);
    return static_cast<int>(std::min<std::int64_t>(duration / kMinTimePerKill, largestGoal));
}

// Returns what a training match pays. `bonus` is that of today's event.
GameService::TrainingReward GameService::RewardForTraining(std::int64_t duration, int kills,
                                                           const Bonus& bonus) {
    const int baseExperience = TrainingExperience(static_cast<double>(duration), kills);
    const int baseGold = baseExperience * Bonus::kGoldPerExperience;
    return {.experience = bonus.Apply(Bonus::kExperience, baseExperience),
            .gold = bonus.Apply(Bonus::kGold, baseGold)};
}

// Gives a player the experience and gold for a training match, and remembers when it ended, so that the same
// time isn't paid twice.
void GameService::GiveTrainingReward(Player& player, const TrainingReward& reward) {
    server_.ChangeAccount(player, [&] {
        player.account.Balance(eFixedItem::Exp) += reward.experience;
        player.account.Balance(kGold) += reward.gold;
        player.account.lastTrainingEnd = server_.UnixTime();
    });
}

// Rewards a player for a training match against bots. Such a match runs on the client alone, which reports
// its result here. The client could report anything, so the result is first limited to what is plausible.
game::ANS_TRAINING_GAME_END GameService::EndTraining(Player& player,
                                                     const game::REQ_TRAINING_GAME_END& request) {
    constexpr std::int64_t kMinDurationForMissions = 30;  // seconds
    const std::int64_t duration = LimitTrainingTime(player, request.PlayTime);
    const int kills = std::clamp(request.Kill, 0, MaxTrainingKills(duration));
    const int deaths = std::max(request.Death, 0);
    // The client's next message asks to count this match for missions. Short ones don't count.
    player.canCountTrainingForMissions = duration >= kMinDurationForMissions;

    const Bonus todaysEventBonus(server_.LocalTime());
    const TrainingReward reward = RewardForTraining(duration, kills, todaysEventBonus);
    const int previousLevel = server_.tables.LevelForExperience(player.Experience());
    GiveTrainingReward(player, reward);
    const int newLevel = server_.tables.LevelForExperience(player.Experience());
    const auto clan = server_.clans.ClanOfMember(player.account.id);

    game::ANS_TRAINING_GAME_END answer;
    answer.Kill = kills;
    answer.Death = deaths;
    answer.GainExp = reward.experience;
    answer.GainGold = reward.gold;
    answer.SetHasNewLevel(newLevel > previousLevel);
    answer.TotalExp = player.Experience();
    answer.TotalGold = player.account.Balance(kGold);
    if (clan) answer.ClanName = clan->name;
    return answer;
}

}  // namespace host
