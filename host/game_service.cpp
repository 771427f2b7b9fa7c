#include "host/game_service.h"

#include <set>
#include <tuple>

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

constexpr int kMostRooms = 32767;  // numbers travel as 16 bits
constexpr int kRaidPlayers = 4;
constexpr int kLongestTime = 3600, kHighestGoal = 1000;
constexpr double kStragglers = 2;  // seconds between the first and the last client whose count is over
constexpr double kLongestCount = 30;
constexpr double kStaysOut = 60;  // who has left during a count, if the match hasn't begun by then
// One machine can make any number of new players: once several have left so, all others of it stay out, too.
constexpr RateLimit kLeaveCounts{.burst = 2, .interval = kStaysOut};
constexpr double kLooks = 30;    // who trains until somebody comes, since he asked for the rooms last
constexpr double kDecides = 20;  // whether he joins the running match, or another team
constexpr double kLoads = GameDefine::WaitOtherUserTime / 1000.0;

// Wrong passwords by one player, and for one room by all.
constexpr RateLimit kOfPlayer{.burst = 10, .interval = 10}, kForRoom{.burst = 50, .interval = 5};

enum CancelReason : int { kCancelled = 0, kSomebodyLeft = 1, kTooFew = 3 };

int FirstOr(const std::string& list, int usual) {
    const auto numbers = DataUtil::SplitValueBy(list);
    return numbers.empty() ? usual : numbers.front();
}

}  // namespace

GameService::GameService(Realm& realm, Methods& methods) : realm_(realm) {
    methods.Add(Hub::Game, *this, &GameService::List, &GameService::Make, &GameService::Join,
                &GameService::QuickJoin, &GameService::Leave, &GameService::Change, &GameService::Lock,
                &GameService::Allow, &GameService::ChangeTeam, &GameService::ShowDress,
                &GameService::StartCount, &GameService::CancelCount, &GameService::EndCount,
                &GameService::LogIn, &GameService::UseSupply, &GameService::EndTraining,
                &GameService::StartLate, &GameService::ComeLate, &GameService::EnterMatch,
                &GameService::LeaveMatch);
    AddMatch(methods, &Match::EndLoading, &Match::Move, &Match::ChangePose, &Match::Animate, &Match::Zoom,
             &Match::Reload, &Match::EndReload, &Match::ChangeWeapon, &Match::Fire, &Match::Stab,
             &Match::Throw, &Match::HitByGrenade, &Match::FireLauncher, &Match::BlowUp, &Match::Fall,
             &Match::Call, &Match::Drop, &Match::PickUp, &Match::Break, &Match::MoveThing,
             &BombMatch::StartPlanting, &BombMatch::StopPlanting, &BombMatch::EndPlanting,
             &BombMatch::StartDefusing, &BombMatch::StopDefusing, &BombMatch::EndDefusing,
             &BombMatch::DropBomb, &BombMatch::TakeBomb, &BombMatch::FindBomb, &RaidMatch::MoveMonster,
             &RaidMatch::ChangeMonster, &RaidMatch::MonsterStrikes, &RaidMatch::StrikeMonsters,
             &RaidMatch::TakeGoods, &RaidMatch::Revive, &RaidMatch::GoOn, &RaidMatch::Answer);
    realm_.players.onGone = [this](Player& player) {
        searching_.erase(&player);
        warmingUp_.erase(&player);
        Remove(player, true);
    };
}

// ---- finding, making and leaving rooms ----

ANS_ROOM_LIST GameService::List(Player& player, const REQ_ROOM_LIST&) {
    if (const auto search = warmingUp_.find(&player); search != warmingUp_.end())
        search->second = realm_.timers.Now() + kLooks;
    ANS_ROOM_LIST answer;
    const Room* const his = RoomToReturnTo(player);
    for (auto& [number, room] : rooms_) {
        if (room.seats.empty() && &room != his) continue;  // it waits for somebody else
        const QivRoomInfo& info = room.Current();
        RoomSimpleInfo& shown = answer.RIL.emplace_back();
        shown.Set(info);
        const auto* mode = realm_.tables.Mode(info.eMI);
        shown.AI = info.AI && mode && mode->CanInstrusion;  // others would be refused
        if (IsOpenTo(player, room)) shown.GST = CanQuickJoin;
        if (&room != his) continue;
        room.match->WaitFor(player);  // he has the way back before his eyes
        shown.GST = CanRejoin;
        shown.AI = 1;
        shown.HasPW = 0;
    }
    answer.RC = static_cast<int>(answer.RIL.size());
    return answer;
}

ANS_MAKE_ROOM GameService::Make(Player& player, const REQ_MAKE_ROOM& asked) {
    if (Utf16Length(asked.PW) > GameDefine::MAX_GAME_ROOM_PASSWORD_LENGTH)
        throw Refusal{eRtn_Room_Password_Len_Error};
    Remove(player);
    ForgetMatches(player);
    int number = 1;
    for (const auto& [taken, room] : rooms_) {
        if (taken != number) break;
        ++number;
    }
    if (number > kMostRooms) throw Refusal{eRtn_WaitingRoom_Create_Fail};

    Room& room = rooms_[number];
    QivRoomInfo& info = room.info;
    info.RN = number;
    info.S = eRoom_Waiting;
    info.MOC = GameDefine::MAX_GAME_ROOM_OBSERVER_COUNT;
    info.PW = asked.PW;
    info.HasPW = !asked.PW.empty();
    room.letsWatch = asked.AO != 0;
    info.AI = 1;
    SetMode(info, 0);
    if (player.lastGame) SetGame(info, *player.lastGame);
    const auto* mode = realm_.tables.Mode(info.eMI);
    info.AO = room.letsWatch && mode && mode->CanObserver;
    room.Add(player, 0, realm_.timers.Now());

    ANS_MAKE_ROOM answer;
    answer.RI = info;
    answer.RUI = room.UserFor(player, room.seats.front());
    return answer;
}

void GameService::SetMode(QivRoomInfo& info, int mode) const {
    info.eMI = mode;
    info.MMC = mode == ModeIndex_AIRaid ? kRaidPlayers : GameDefine::MAX_GAME_ROOM_USER_COUNT;
    const auto* row = realm_.tables.Mode(mode);
    if (!row) return;
    info.MI = FirstOr(row->MapList, 0);
    info.RO.GK = FirstOr(row->DefaultOptionGoal, 0);
    info.RO.GRW = static_cast<std::int16_t>(info.RO.GK);
    info.RO.GT = FirstOr(row->DefaultOptionTime, 0);
}

void GameService::SetGame(QivRoomInfo& info, const Player::Game& game) const {
    SetMode(info, game.mode);
    info.MI = game.map;
    info.RO = game.rules;
}

// Whose line broke in the middle of a match finds his place again.
Room* GameService::RoomToReturnTo(const Player& player) {
    for (auto& [number, room] : rooms_)
        if (room.match && room.match->TeamToReturnTo(player)) return &room;
    return nullptr;
}

// Whoever sits down elsewhere looks for nobody any more, and gives up his place, also in one that has none
// for him now.
void GameService::ForgetMatches(Player& player, const Room* except) {
    warmingUp_.erase(&player);
    for (auto& [number, room] : rooms_)
        if (room.match && &room != except) room.match->Forget(player);
}

ANS_JOIN_ROOM GameService::Join(Player& player, const REQ_JOIN_ROOM& asked) {
    const auto found = rooms_.find(asked.RN);
    if (found == rooms_.end()) throw Refusal{eRtn_JoinRoom_EmptyRoom};
    Room& room = found->second;
    const bool isHis = RoomToReturnTo(player) == &room;  // there he may wait until it has loaded
    if (room.seats.empty() && !isHis) throw Refusal{eRtn_JoinRoom_EmptyRoom};
    if (player.room == &room) throw Refusal{eRtn_JoinRoom_Already_Join_User};
    if (room.phase == Room::Phase::Counting || StaysOut(player, room))
        throw Refusal{eRtn_JoinRoom_Already_Started};
    if (room.phase == Room::Phase::Playing && !isHis) CheckLateJoin(player, room);
    if (room.info.HasPW && !isHis) CheckPassword(player, room, asked.PW);
    if (!isHis && !room.FreeTeam()) throw Refusal{eRtn_JoinRoom_ROOM_FULL};
    ANS_JOIN_ROOM answer;
    answer.RI = Enter(player, room).Current();
    answer.UL = room.UsersFor(player);
    return answer;
}

// Else one who comes and goes could keep a room from ever starting.
bool GameService::StaysOut(const Player& player, const Room& room) const {
    const auto isOut = [&](const std::string& who) {
        const auto until = room.lockedOutUntil.find(who);
        return until != room.lockedOutUntil.end() && realm_.timers.Now() < until->second;
    };
    return room.phase == Room::Phase::Waiting && (isOut(player.account.key) || isOut(player.RateLimitKey()));
}

void GameService::CheckPassword(const Player& player, const Room& room, const std::string& password) {
    RateLimiter& allowances = realm_.rateLimiter;
    const std::string ofPlayer = "rooms' passwords by " + player.account.key,
                      forRoom = "password of " + room.master->account.key + "'s room";
    if (!allowances.IsAllowed(kOfPlayer, ofPlayer) || !allowances.IsAllowed(kForRoom, forRoom))
        throw Refusal{eRtn_DB_Too_Many_Request};
    if (room.info.PW == password) return;
    allowances.Consume(kOfPlayer, ofPlayer);
    allowances.Consume(kForRoom, forRoom);
    throw Refusal{eRtn_JoinRoom_WrongPassword};
}

// With whom he has played, for a while after it.
void GameService::Remember(Player& player, const Room& room) const {
    constexpr double kTogether = 120;  // seconds
    player.groupId = room.groupId;
    player.togetherUntil = realm_.timers.Now() + kTogether;
}

bool GameService::IsWith(const Player& player, const Player& other) const {
    return &player != &other && player.groupId > 0 && player.groupId == other.groupId &&
           realm_.timers.Now() < player.togetherUntil;
}

// For a quick match. Nobody is led again and again to an owner who doesn't start, unless that is his friend,
// or there is nobody else.
bool GameService::IsOpenTo(const Player& player, const Room& room) const {
    constexpr int kTries = 2;
    if (room.phase != Room::Phase::Waiting || room.info.HasPW || room.info.MC >= room.info.MMC ||
        &room == player.room || StaysOut(player, room))
        return false;
    const auto left = room.leavers.find(player.account.id);
    return left == room.leavers.end() || left->second < kTries ||
           realm_.players.InLobby() <= static_cast<int>(room.seats.size()) + 1 ||
           realm_.friends.Of(player.account.id, room.master->account.id) == Friends::State::Friend;
}

// His own, else an open one: rather one that he hasn't left and whose owner can start, with friends, then
// with many.
Room* GameService::BestRoomFor(const Player& player) {
    if (Room* const his = RoomToReturnTo(player)) return his;
    std::set<std::int64_t> friends;
    for (const auto& [account, state] : realm_.friends.All(player.account.id))
        if (state == Friends::State::Friend) friends.insert(account);
    const auto isFriend = [&](const Seat& seat) {
        return IsWith(player, *seat.player) || friends.contains(seat.player->account.id);
    };
    Room* best = nullptr;
    std::tuple<bool, bool, bool, int> most;
    for (auto& [number, room] : rooms_) {
        if (!IsOpenTo(player, room)) continue;
        const std::tuple worth{!room.leavers.contains(player.account.id),
                               !room.master->IsAway(realm_.timers.Now()),
                               std::ranges::any_of(room.seats, isFriend), room.info.MC};
        if (!best || worth > most) best = &room, most = worth;
    }
    return best;
}

// Friends press it at the same time: whoever finds no room looks out for others for a moment. Who has just
// played with others gets a room for all of them.
ANS_QUICK_JOIN GameService::QuickJoin(Player& player, const REQ_QUICK_JOIN&) {
    constexpr double kLook = 1.5;  // seconds
    const double now = realm_.timers.Now();
    const auto [search, isNew] = searching_.try_emplace(&player, now + kLook);
    const bool looksOn = now < search->second;
    if (isNew)  // also who has to train meanwhile
        realm_.missions.Count(player, {{eMissionConditionType::eQuickPlay}});
    Room* best = BestRoomFor(player);
    const auto players = realm_.players.All();
    const bool hasFriends = std::ranges::any_of(players, [&](const PlayerPtr& other) {
        return other->isInLobby && !other->room && IsWith(player, *other);
    });
    const bool isAlone = std::ranges::none_of(
        searching_, [&](const auto& other) { return other.first != &player && other.second > now; });
    if (!best && isAlone && !hasFriends && looksOn) throw RetryLater();
    searching_.erase(&player);
    warmingUp_.erase(&player);
    ANS_QUICK_JOIN answer;
    if (best) {
        if (best != player.room) Enter(player, *best);  // he may be in that match's room already
    } else {
        const bool isAwaited =
            std::ranges::any_of(warmingUp_, [now](const auto& other) { return now < other.second; });
        if (isAlone && !hasFriends && !isAwaited) {
            warmingUp_[&player] = now + kLooks;
            throw Refusal{eRtn_Room_User_Go_To_Training};
        }
        Make(player, {});  // the others find it, also from their training
        best = player.room;
        if (!hasFriends) {
            best->info.RO = {};  // not as he played last
            SetMode(best->info, 0);
        }
    }
    answer.RI = best->Current();
    answer.UL = best->UsersFor(player);
    return answer;
}

Room& GameService::Enter(Player& player, Room& room) {
    Remove(player);
    ForgetMatches(player, &room);
    const auto his = room.match ? room.match->TeamToReturnTo(player) : std::nullopt;
    const double now = realm_.timers.Now();
    room.Add(player, his ? *his : room.FreeTeam().value(), now).invitedUntil = now + kDecides;
    room.Introduce(player, &player);
    return room;
}

void GameService::Leave(Player& player, const UPDATE_LEAVE_WAITING_ROOM& notice) {
    if (!player.room || player.room->info.RN != notice.RN) return;
    player.groupId = 0;  // he has seen enough of them
    Remove(player);
}

void GameService::Remove(Player& player, bool mayReturn) {
    if (!player.room) return;
    Room& room = *player.room;
    if (room.match) {
        Remember(player, room);
        room.match->Leave(player, mayReturn);
    }
    constexpr double kPatience = 8;  // seconds; who leaves sooner may only want to change something
    const bool hasWaited = realm_.timers.Now() - room.SeatOf(player)->since > kPatience;
    const bool wasMaster = room.master == &player;
    room.Remove(player);
    if (!mayReturn) room.leavers[player.account.id] += hasWaited;
    if (room.seats.empty() && room.match && room.match->IsSomebodyAwaited()) return;  // its end ends the room
    if (room.seats.empty()) {
        if (room.timer) realm_.timers.Cancel(*room.timer);
        rooms_.erase(room.info.RN);
        return;
    }
    if (room.phase == Room::Phase::Counting) {
        const double until = realm_.timers.Now() + kStaysOut;
        room.lockedOutUntil[player.account.key] = until;
        if (!realm_.rateLimiter.TryConsume(kLeaveCounts, "counts left by " + player.RateLimitKey()))
            room.lockedOutUntil[player.RateLimitKey()] = until;
        StopCount(room, kSomebodyLeft);
    }
    room.BroadcastPerViewer([&](const Player& viewer) {
        SYNC_LEAVE_WAITING_ROOM news;
        news.RN = room.info.RN;
        news.UKey = player.KeyFor(viewer);
        news.RMU = room.master->KeyFor(viewer);
        return news;
    });
    if (wasMaster) room.Broadcast(room.Rules());  // it has another name
}

// ---- the room's rules ----

Room& GameService::OwnRoom(const Player& player, int number) const {
    if (!player.room || player.room->info.RN != number) throw Refusal{eRtn_Room_Not_Your_Room};
    return *player.room;
}

Room& GameService::Mastered(const Player& player, int number) const {
    Room& room = OwnRoom(player, number);
    if (room.master != &player) throw Refusal{eRtn_User_is_Not_RoomMaster};
    if (room.phase == Room::Phase::Playing) throw Refusal{eRtn_Room_is_Playing};
    if (room.phase == Room::Phase::Counting) throw Refusal{eRtn_Room_Preparing_Start};
    return room;
}

ANS_CHANGE_WAITING_ROOM_INFO GameService::Change(Player& player, const REQ_CHANGE_WAITING_ROOM_INFO& asked) {
    Room& room = Mastered(player, asked.RN);
    const auto* mode = realm_.tables.Mode(asked.eMI);
    const auto isIn = [](const auto& list, int value) {
        return std::ranges::find(list, value) != std::end(list);
    };
    const auto& rules = asked.RO;
    if (!mode || !mode->UseMode || !isIn(kRoomModes, asked.eMI) ||
        !isIn(DataUtil::SplitValueBy(mode->MapList), asked.MI) || rules.GK < 1 || rules.GK > kHighestGoal ||
        rules.GRW < 1 || rules.GT < 1 || rules.GT > kLongestTime)
        throw Refusal{eRtn_FailRuleDontfind};
    if (!mode->CanObserver && room.info.OC > 0) throw Refusal{eRtn_Room_Exist_Observer};
    const bool toRaid = asked.eMI == ModeIndex_AIRaid && room.info.eMI != ModeIndex_AIRaid;
    const bool fromRaid = asked.eMI != ModeIndex_AIRaid && room.info.eMI == ModeIndex_AIRaid;
    if (toRaid && room.info.MC > kRaidPlayers) throw Refusal{eRtn_Room_Start_Condition_Error_User_Count};

    QivRoomInfo& info = room.info;
    SetMode(info, asked.eMI);
    info.MI = asked.MI;
    info.RO = rules;
    info.RO.TB = false;
    const std::uint8_t isWatched = room.letsWatch && mode->CanObserver;
    if (std::exchange(info.AO, isWatched) != isWatched)  // the others hear it with the rest
        player.Send(Hub::Game, SYNC_CHANGE_ROOM_ALLOW_TYPE{.RAT = Observer, .AF = isWatched});
    room.Broadcast(room.Rules(), &player);
    if (!toRaid && !fromRaid) return {};
    int fighters = 0;
    for (Seat& seat : room.seats)  // a raid has one team, all other modes two
        if (seat.team != kObserverTeam) room.Move(seat, toRaid ? 0 : fighters++ % 2);
    return {};
}

ANS_CHANGE_WAITING_ROOM_PASSWORD GameService::Lock(Player& player,
                                                   const REQ_CHANGE_WAITING_ROOM_PASSWORD& asked) {
    Room& room = Mastered(player, asked.RN);
    if (Utf16Length(asked.PW) > GameDefine::MAX_GAME_ROOM_PASSWORD_LENGTH)
        throw Refusal{eRtn_Room_Password_Len_Error};
    if (asked.PW == room.info.PW) throw Refusal{eRtn_Room_Password_Not_Changes};
    room.info.PW = asked.PW;
    room.info.HasPW = !asked.PW.empty();
    SYNC_CHANGE_WAITING_ROOM_PASSWORD news;
    news.PW = asked.PW;
    room.Broadcast(news, &player);
    ANS_CHANGE_WAITING_ROOM_PASSWORD answer;
    answer.PW = asked.PW;
    return answer;
}

ANS_CHANGE_ROOM_ALLOW_TYPE GameService::Allow(Player& player, const REQ_CHANGE_ROOM_ALLOW_TYPE& asked) {
    Room& room = Mastered(player, asked.RN);
    const auto* mode = realm_.tables.Mode(room.info.eMI);
    const bool isOn = asked.AF != 0;
    if (asked.RAT == Observer) {
        if (!isOn && room.info.OC > 0) throw Refusal{eRtn_Room_Exist_Observer};
        if (isOn && !(mode && mode->CanObserver)) throw Refusal{eRtn_Room_Mode_Not_Support_Observer};
        room.info.AO = room.letsWatch = isOn;
    } else if (asked.RAT == Intrusion) {
        if (isOn && !(mode && mode->CanInstrusion)) throw Refusal{eRtn_Room_Mode_Not_Support_Intrusion};
        room.info.AI = isOn;
    } else {
        throw Refusal{eRtn_Req_Invalid_Message};
    }
    SYNC_CHANGE_ROOM_ALLOW_TYPE news;
    news.RAT = asked.RAT;
    news.AF = isOn;
    room.Broadcast(news, &player);
    ANS_CHANGE_ROOM_ALLOW_TYPE answer;
    answer.RAT = news.RAT;
    answer.AF = news.AF;
    return answer;
}

void GameService::ChangeTeam(Player& player, const UPDATE_CHANGE_TEAM& notice) {
    Room& room = OwnRoom(player, notice.RN);
    Seat& seat = *room.SeatOf(player);
    const bool comesLate = room.match && !room.match->Find(player) && !room.match->TeamToReturnTo(player),
               mayChoose = room.phase == Room::Phase::Waiting || comesLate;
    if (!mayChoose || notice.TI > kObserverTeam || notice.TI == seat.team ||
        room.In(notice.TI) >= room.TeamHolds(notice.TI))
        return;
    room.Move(seat, notice.TI);
}

// The host knows better than he does what he wears.
void GameService::ShowDress(Player& player, const UPDATE_ROOM_USER_VIP_STATE&) {
    if (!player.room) return;
    player.room->BroadcastPerViewer(
        [&](const Player& viewer) {
            SYNC_ROOM_USER_VIP_STATE news;
            news.UKey = player.KeyFor(viewer);
            news.VIP = player.isVip;
            return news;
        },
        &player);
}

// ---- the count before a match ----

void GameService::StartCount(Player& player, const UPDATE_GAME_START_COUNT& notice) {
    Room& room = OwnRoom(player, notice.RN);
    if (room.phase == Room::Phase::Counting) return;
    if (room.master != &player || room.phase != Room::Phase::Waiting ||
        !HasEnoughPlayers(room.info.eMI, room.In(0), room.In(1))) {
        SYNC_GAME_START_CANCEL cancel;
        cancel.Reason = kTooFew;
        return player.Send(Hub::Game, cancel);
    }
    room.phase = Room::Phase::Counting;
    for (Seat& seat : room.seats) seat.isReady = false;
    room.timer = realm_.timers.After(kLongestCount, [this, &room] { StopCount(room, kCancelled); });
    room.Broadcast(SYNC_GAME_START_GAME_COUNT());
}

void GameService::CancelCount(Player& player, const UPDATE_GAME_START_CANCEL& notice) {
    Room& room = OwnRoom(player, notice.RN);
    if (room.master == &player && room.phase == Room::Phase::Counting) StopCount(room, kCancelled);
}

void GameService::StopCount(Room& room, int reason) {
    realm_.timers.Cancel(*room.timer);
    room.timer.reset();
    room.phase = Room::Phase::Waiting;
    SYNC_GAME_START_CANCEL cancel;
    cancel.Reason = reason;
    room.Broadcast(cancel);
}

// Every client says when its count is over; a slow one isn't waited for long.
void GameService::EndCount(Player& player, const UPDATE_GAME_START& notice) {
    Room& room = OwnRoom(player, notice.RN);
    if (room.phase != Room::Phase::Counting) return;
    const bool isFirst = std::ranges::none_of(room.seats, &Seat::isReady);
    room.SeatOf(player)->isReady = true;
    if (std::ranges::all_of(room.seats, &Seat::isReady)) return Start(room);
    if (!isFirst) return;
    realm_.timers.Cancel(*room.timer);
    room.timer = realm_.timers.After(kStragglers, [this, &room] { Start(room); });
}

void GameService::Start(Room& room) {
    realm_.timers.Cancel(*room.timer);
    room.timer.reset();
    room.phase = Room::Phase::Playing;
    room.groupId = ++companies_;
    for (const Seat& seat : room.seats) seat.player->lastGame = {room.info.eMI, room.info.MI, room.info.RO};
    room.info.S = eRoom_Playing;
    room.match = Match::In(room, realm_, [this, &room] { End(room); });
    room.match->Announce();
    const auto equipped = room.match->Kits();
    room.BroadcastPerViewer([&](const Player& viewer) {
        SYNC_GAME_START start;
        start.MI = room.info.MI;
        start.eMI = room.info.eMI;
        start.UED = equipped;
        for (std::size_t i = 0; i < equipped.size(); ++i)
            start.UED[i].UKey = room.seats[i].player->KeyFor(viewer);
        return start;
    });
}

game::ANS_LOGIN GameService::LogIn(Player& player, const game::REQ_LOGIN& asked) {
    game::ANS_LOGIN answer;
    Room* room = player.room;
    answer.loginResult = room && room->info.RN == asked.roomID && room->match && room->match->Find(player);
    if (!answer.loginResult) return answer;
    answer.mapIndex = static_cast<std::int16_t>(room->info.MI);
    answer.team = static_cast<std::int16_t>(room->SeatOf(player)->team);
    answer.modeType = static_cast<std::int16_t>(room->info.eMI);
    return answer;
}

// ---- matches ----

// Messages of a match go to the one that he is in; without any they mean nothing, nor in one of another mode.
template <class Answer, class Kind, class Message>
void GameService::AddToMatch(Methods& methods, Answer (Kind::*handler)(Fighter&, const Message&)) {
    methods.AddRun<Answer, Player, Message>(Hub::Game, "", [handler](Player& player, const Message& message) {
        Match* match = player.room ? player.room->match.get() : nullptr;
        Fighter* fighter = match ? match->Find(player) : nullptr;
        if (!fighter) throw Refusal{eRtn_User_Game_Not_Found};
        if (Kind* mode = dynamic_cast<Kind*>(match)) return (mode->*handler)(*fighter, message);
        if constexpr (!std::is_void_v<Answer>) throw Refusal{eRtn_User_Game_Not_Found};
    });
}

template <class... Handlers>
void GameService::AddMatch(Methods& methods, Handlers... handlers) {
    (AddToMatch(methods, handlers), ...);
}

void GameService::CheckLateJoin(const Player& player, const Room& room) const {
    const auto* mode = realm_.tables.Mode(room.info.eMI);
    if ((!room.info.AI || !mode || !mode->CanInstrusion) && !room.match->TeamToReturnTo(player))
        throw Refusal{eRtn_Room_Disallow_Intrusion};
    if (const int why = room.match->WhyNotJoin(player)) throw Refusal{why};
}

// His client loads first, with all that the others wear; then he is in.
game::ANS_INTRUSION_START GameService::StartLate(Player& player, const game::REQ_INTRUSION_START&) {
    if (!player.room || !player.room->match) throw Refusal{eRtn_User_Game_Not_Found};
    Room& room = *player.room;  // whoever sits there has been let in
    if (const int why = room.match->WhyNotJoin(player)) throw Refusal{why};
    room.SeatOf(player)->invitedUntil = realm_.timers.Now() + kLoads;
    room.match->WaitFor(player);
    game::ANS_INTRUSION_START answer;
    answer.PLIL = room.match->Brief(player);
    room.BroadcastPerViewer(
        [&](const Player& viewer) {
            game::SYNC_INTRUSION_START news;
            news.RN = room.info.RN;
            news.UKey = player.KeyFor(viewer);
            return news;
        },
        &player);
    return answer;
}

game::ANS_INTRUSION_LOADING_END GameService::ComeLate(Player& player,
                                                      const game::REQ_INTRUSION_LOADING_END&) {
    if (!player.room || !player.room->match) throw Refusal{eRtn_User_Game_Not_Found};
    return player.room->match->Join(player, player.room->SeatOf(player)->team);
}

// Clients take over the count, refused or not.
game::ANS_USE_SUPPLY_ITEM GameService::UseSupply(Player& player, const game::REQ_USE_SUPPLY_ITEM& asked) {
    game::ANS_USE_SUPPLY_ITEM answer;
    answer.T = asked.T;
    answer.GI = asked.GI;
    answer.CI = asked.CI;
    answer.C = asked.C;
    answer.RS = eRtn_ShopItem_Not_Enough_Goods;
    if (asked.GI < 0 || asked.GI >= kFixedItems) return answer;
    answer.C = player.account.counts[asked.GI];
    const auto& counters = realm_.tables.fixedItems.Infos.Info;
    const auto counter = std::ranges::find(counters, asked.GI, &QivData::FixedItemTable::Info::Index);
    const auto* item = counter == counters.end() ? nullptr : realm_.tables.items.GetItem(counter->ItemID);
    const auto* use = item ? realm_.tables.consumables.GetItem(item->LinkID) : nullptr;
    Match* match = player.room ? player.room->match.get() : nullptr;
    Fighter* fighter = match ? match->Find(player) : nullptr;
    if (!fighter || !use || use->FuncType != asked.T || answer.C <= 0 ||
        !match->Help(*fighter, asked.CI, *use))
        return answer;
    realm_.Change(player, [&] { answer.C = --player.account.counts[asked.GI]; });
    answer.V = match->HealthOf(asked.CI);
    answer.RS = 0;
    return answer;
}

// Where it has begun without him, his client may have been told before it listened.
void GameService::EnterMatch(Player& player, const game::UPDATE_ENTER_WORLD& notice) {
    Match* const match = player.room ? player.room->match.get() : nullptr;
    Fighter* const fighter = match ? match->Find(player) : nullptr;
    fighter ? match->Enter(*fighter, notice) : player.Send(Hub::Game, game::SYNC_FORCED_EXIT_WORLD());
}

void GameService::LeaveMatch(Player& player, const game::UPDATE_EXIT_WORLD&) {
    if (player.room && player.room->match) return Remove(player);
    if (Room* const his = player.room ? nullptr : RoomToReturnTo(player)) his->match->Forget(player);
}

// Everybody is back in the lobby. Those who played know; those who only waited have to be told.
void GameService::End(Room& room) {
    constexpr int kMatchIsOver = 2;
    game::SYNC_FORCED_EXIT_WAITING_ROOM gone;
    gone.RN = room.info.RN;
    gone.RLT = kMatchIsOver;
    for (const Seat& seat : room.seats) {
        Remember(*seat.player, room);
        if (!room.match->Find(*seat.player)) seat.player->Send(Hub::Game, gone);
        seat.player->room = nullptr;
    }
    rooms_.erase(room.info.RN);
}

// Such a match runs in the client: the host sees only its end, and believes what can have happened since
// the last one, however often the player has signed in meanwhile.
game::ANS_TRAINING_GAME_END GameService::EndTraining(Player& player,
                                                     const game::REQ_TRAINING_GAME_END& asked) {
    constexpr std::int64_t kQuickestKill = 5, kQuickestMatch = 30, kUsualMatch = 300;  // seconds
    constexpr std::int64_t kApart = 2;  // so much two clocks of one machine may be
    const std::int64_t now = realm_.UnixTime(), passed = now - player.account.trained;
    const bool wasAhead = passed < -kApart;  // the clock, then
    const std::int64_t since = wasAhead ? kUsualMatch : std::max<std::int64_t>(passed, 0);
    const std::int64_t lasted = asked.PlayTime > 0 ? std::min<std::int64_t>(asked.PlayTime, since) : since;
    const auto* mode = realm_.tables.Mode(ModeIndex_BotMode_TD);
    int possible = 0;  // with so many his team has won
    for (const int goal : DataUtil::SplitValueBy(mode ? mode->OptionGoal : ""))
        possible = std::max(possible, goal);
    possible = static_cast<int>(std::min<std::int64_t>(lasted / kQuickestKill, possible));
    player.hasTrained = lasted >= kQuickestMatch;
    game::ANS_TRAINING_GAME_END answer;
    answer.Kill = std::clamp(asked.Kill, 0, possible);
    answer.Death = std::max(asked.Death, 0);
    const int gain = GainOfTraining(static_cast<double>(lasted), answer.Kill);
    const Bonus bonus(realm_.Local());
    answer.GainExp = bonus.With(Bonus::kExperience, gain);
    answer.GainGold = bonus.With(Bonus::kGold, gain * Bonus::kGoldForExperience);
    const int level = realm_.tables.LevelOf(player.Experience());
    int &experience = player.account.Counter(eFixedItem::Exp),
        &gold = player.account.Counter(eFixedItem::Point1);
    realm_.Change(player, [&] {
        experience += answer.GainExp;
        gold += answer.GainGold;
        player.account.trained = now;
    });
    answer.TotalExp = experience;
    answer.TotalGold = gold;
    answer.ISLVUP = realm_.tables.LevelOf(player.Experience()) > level;
    if (const auto clan = realm_.clans.Joined(player.account.id)) answer.ClanName = clan->CN;
    return answer;
}

}  // namespace host
