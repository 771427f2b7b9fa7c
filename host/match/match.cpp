#include "host/match/match.h"

#include <glm/geometric.hpp>
#include <ranges>

#include "client/net/protocol/action_protocol.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "host/match/bomb_match.h"
#include "host/match/match_results.h"
#include "host/match/raid_match.h"
#include "host/match/round_match.h"
#include "host/match/team_match.h"
#include "host/methods.h"

using namespace engine;
using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

namespace {

constexpr double kLoading = GameDefine::WaitOtherUserTime / 1000.0;
constexpr double kReady = GameDefine::ROUND_START_READY_WAITING_TIME_SEC;
constexpr double kBetweenRounds = GameDefine::RoundEndWaitTime / 1000.0;
constexpr double kSafe = GameDefine::RESAWN_SUPERMODE_TIME_SEC;

std::unique_ptr<Match> OfMode(int mode, Realm& realm, Room& room) {
    switch (mode) {
        case ModeIndex_DeathMatch:
            return std::make_unique<DeathMatch>(realm, room);
        case ModeIndex_BombMatch:
            return std::make_unique<BombMatch>(realm, room);
        case ModeIndex_Eliminate:
            return std::make_unique<EliminationMatch>(realm, room);
        case ModeIndex_AIRaid:
            return std::make_unique<RaidMatch>(realm, room);
        default:
            return std::make_unique<TeamMatch>(realm, room);
    }
}

}  // namespace

InGamePos Falling(const glm::vec3& place) {
    InGamePos pos;
    pos.vP = place;
    pos.vVel = glm::vec3(0, -1, 0);
    return pos;
}

std::unique_ptr<Match> Match::In(Room& room, Realm& realm, std::function<void()> onOver) {
    std::unique_ptr<Match> match = OfMode(room.info.eMI, realm, room);
    match->Open(std::move(onOver));
    return match;
}

void Match::Open(std::function<void()> onOver) {
    onOver_ = std::move(onOver);
    for (const Seat& seat : room_.seats) Add(*seat.player, seat.team);
    AwaitLoading(Now() + kLoading);
}

void Match::After(double seconds, std::function<void()> action) {
    realm_.timers.After(seconds, [alive = std::weak_ptr(alive_), action = std::move(action)] {
        if (!alive.expired()) action();
    });
}

void Match::InThisRound(double seconds, std::function<void()> action) {
    After(seconds, [this, round = round_, action = std::move(action)] {
        if (round == round_ && phase_ != Phase::RoundEnded && phase_ != Phase::Waiting &&
            phase_ != Phase::Over)
            action();
    });
}

void Match::InThisRound(double seconds, const Fighter& who, std::function<void(Fighter& still)> action) {
    InThisRound(seconds, [this, index = who.index, action = std::move(action)] {
        if (Fighter* still = At(index)) action(*still);
    });
}

void Match::InThisLife(double seconds, Fighter& who, std::function<void(Fighter& still)> action) {
    if (seconds <= 0) return action(who);
    After(seconds, [this, index = who.index, life = who.life, action = std::move(action)] {
        Fighter* const still = At(index);
        if (still && still->isAlive && still->life == life) action(*still);
    });
}

Fighter* Match::Find(const Player& player) const {
    for (const auto& fighter : fighters_)
        if (fighter->player == &player) return fighter.get();
    return nullptr;
}

Fighter* Match::At(int index) const {
    for (const auto& fighter : fighters_)
        if (fighter->index == index) return fighter.get();
    return nullptr;
}

int Match::Living(int team) const {
    return static_cast<int>(std::ranges::count_if(
        fighters_, [team](const auto& fighter) { return fighter->team == team && fighter->isAlive; }));
}

// ---- rounds ----

void Match::BeginRound() {
    ++round_;
    phase_ = Phase::Ready;
    if (round_ == 1) began_ = Now();
    const auto& rules = room_.info.RO;
    SYNC_GAME_REPLICATION_INFO_ALL state;
    state.blScore = static_cast<std::int16_t>(score_[0]);
    state.grScore = static_cast<std::int16_t>(score_[1]);
    state.goalKill = rules.GK;
    state.goalTime = rules.GT;
    state.goalRoundWin = rules.GRW;
    Broadcast(state);

    dropped_.clear();
    nextDrop_ = 1;
    for (const auto& fighter : fighters_) fighter->isAlive = false;  // where they were counts no longer
    for (const auto& fighter : fighters_)
        if (fighter->team != kObserverTeam) Spawn(*fighter);
    PrepareRound();

    SYNC_ROUND_START_READY ready;
    ready.waitingTime = static_cast<std::int16_t>(kReady);
    ready.goalKill = rules.GK;
    ready.goalTime = RoundTime();
    ready.goalRoundWin = rules.GRW;
    ready.HBCI = static_cast<std::int16_t>(Carrier());
    Broadcast(ready);
    ends_ = Now() + kReady;
    InThisRound(kReady, [this] {
        if (EndIfAlone()) return;  // the others left while it loaded
        phase_ = Phase::Playing;
        Broadcast(SYNC_ROUND_START());
        EndIn(RoundTime(), [this] { TimeIsUp(); });
        CheckForWinner();  // of one there may be only who came late
    });
}

void Match::EndIn(double seconds, std::function<void()> end) {
    ends_ = Now() + seconds;
    InThisRound(seconds, std::move(end));
    KeepTime();
}

// Where a line stands still for some seconds, all comes late, and nobody notices. Clients count from what
// they hear, so they hear it again and again.
void Match::KeepTime() {
    constexpr double kPause = 2;
    BroadcastTimeLeft();
    InThisRound(kPause, [this, told = ends_] {
        if (ends_ == told) KeepTime();
    });
}

// Clients believe the earliest end that they hear of, so nobody hears of one too early.
int Match::TimeLeft() const {
    constexpr double kMoment = 0.001;
    return phase_ == Phase::Playing ? static_cast<int>(std::ceil(ends_ - Now() - kMoment)) : RoundTime();
}

void Match::BroadcastTimeLeft() {
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    Broadcast(time, nullptr, Connection::Delivery::Unreliable);
}

// The next start where no enemy is near, else the one that is farthest from all. Where a friend stands there
// is no room.
std::size_t Match::FarFromEnemies(const Fighter& fighter, const std::vector<SpawnPoint>& starts,
                                  std::size_t& next) const {
    constexpr float kFar = 45, kRoom = 3;
    std::size_t best = next % starts.size();
    float most = -1;
    for (std::size_t tried = 0; tried < starts.size() && most < kFar; ++tried) {
        const std::size_t at = (next + tried) % starts.size();
        const glm::vec3 place(starts[at].X, starts[at].Y, starts[at].Z);
        float nearest = kFar;
        for (const auto& other : fighters_) {
            if (!other->isAlive || other.get() == &fighter) continue;
            const float away = glm::distance(other->position, place);
            if (AreEnemies(*other, fighter) || away < kRoom) nearest = std::min(nearest, away);
        }
        if (nearest > most) best = at, most = nearest;
    }
    next = best + 1;
    return best;
}

void Match::Spawn(Fighter& fighter) {
    const int kind = StartsFor(fighter);
    const auto& starts = realm_.tables.SpawnPoints(room_.info.MI, kind);
    SYNC_RESPAWN back;
    back.charIndex = static_cast<std::int16_t>(fighter.index);
    back.superModeTime = GameDefine::RESAWN_SUPERMODE_TIME_SEC;
    if (!starts.empty()) {
        const SpawnPoint& start = starts[FarFromEnemies(fighter, starts, nextStart_[kind])];
        back.vPos = glm::vec3(start.X, start.Y, start.Z);
        const float half = start.Turn * 3.14159265f / 360;
        back.rot.y = std::sin(half);
        back.rot.w = std::cos(half);
    }
    fighter.Teleport(back.vPos, Now());
    fighter.look = back.rot;
    fighter.pose = 0;
    Arm(fighter);  // what he had dropped or found is forgotten
    fighter.knowsOfReturn = false;
    fighter.isAlive = true;
    fighter.health = kFullHealth;
    fighter.armour = IsArmoured(fighter) ? kFullArmour : 0;
    fighter.lastAttacker = fighter.attackerBefore = 0;
    fighter.invulnerableUntil = Now() + kSafe + (phase_ == Phase::Ready ? kReady : 0);
    Broadcast(back);
}

int Match::Ahead() const { return score_[0] == score_[1] ? kNobody : score_[0] > score_[1] ? 0 : 1; }

void Match::EndRound(int winner, int how) {
    phase_ = Phase::RoundEnded;
    if (winner >= 0) ++score_[winner];
    ChangeSides();
    SYNC_ROUND_END end;
    end.winTeam = winner;
    end.EndType = static_cast<std::uint8_t>(how);
    end.teamAScore = score_[0];
    end.teamBScore = score_[1];
    end.ATS = static_cast<std::uint8_t>(attackers_);
    Broadcast(end);
    // Undecided rounds count, too: a match in which nobody fights has to end.
    const int goal = room_.info.RO.GRW, most = std::max(score_[0], score_[1]);
    isDecided_ = ++roundsPlayed_ >= 2 * goal - 1 || most >= goal;
    After(kBetweenRounds, [this] {
        if (phase_ == Phase::Over) return;
        if (isDecided_) return End(Ahead());
        if (phase_ == Phase::RoundEnded) BeginRound();
    });
}

// ---- the end ----

double Match::Lasted() const { return round_ > 0 ? Now() - began_ : 0; }

MatchResults Match::Ending() {
    const auto hasScored = [](const auto& one) { return one->Score() > 0; };  // or had, and has left
    return {realm_,
            {.mode = room_.info.eMI,
             .hasBegun = round_ > 0,
             .lasted = Lasted(),
             .isForsaken = isForsaken_,
             .wasFought = wasFought_ || std::ranges::any_of(fighters_, hasScored),
             .losersPart = LosersPart(),
             .scoreForGain = ScoreForGain(),
             .winsAt = WinsAt(),
             .prizes = [this](const Fighter& fighter, bool hasWon) { return RewardOf(fighter, hasWon); },
             .recorded = recorded_}};
}

void Match::End(int winner) {
    constexpr const char* kCountsForNothing = "#110742";
    if (phase_ == Phase::Over) return;
    phase_ = Phase::Over;
    After(0, onOver_);  // whatever goes wrong until then
    const auto outcome = [&](const Fighter& one) {
        return winner == kNobody ? Outcome::Even : HasWon(one, winner) ? Outcome::Won : Outcome::Lost;
    };
    const auto plays = [](const auto& one) { return one->team != kObserverTeam; };
    MatchResults end = Ending();
    for (const auto& fighter : fighters_ | std::views::filter(plays)) end.Pay(*fighter, outcome(*fighter));
    for (const auto& fighter : fighters_) {
        SYNC_GAME_END news = end.ListFor(*fighter->player);
        news.winTeam = WinnerFor(*fighter, winner);
        news.teamAScore = score_[0];
        news.teamBScore = score_[1];
        fighter->player->Send(Hub::Game, news);
    }
    if (round_ > 0 && !end.Counts())
        for (const auto& fighter : fighters_ | std::views::filter(plays))
            realm_.announcements.SendNotice(*fighter->player, kCountsForNothing);
    for (const auto& fighter : fighters_ | std::views::filter(plays))
        end.CountDeeds(*fighter->player, *fighter, outcome(*fighter));
    for (const auto& [account, fighter] : disconnected_) end.PayAbsent(account, *fighter, outcome(*fighter));
}

// ---- what is passed on ----

// Below the ground or in a container nobody could hit him, and he everybody.
bool Match::IsOnMap(const glm::vec3& place) const {
    constexpr glm::vec3 kBelow{6, 1.5f, 6}, kAbove{6, 10, 6};  // he gets onto things without ground
    const auto* ground = realm_.tables.AreaOf(room_.info.MI, 0);
    return (!ground || ground->Holds(place, kBelow, kAbove)) &&
           !realm_.tables.walls.IsInsideWall(room_.info.MI, place);
}

void Match::Move(Fighter& from, const UPDATE_VELOCITY_ROTATION& notice) {
    if (!IsOnMap(notice.vPos)) return;
    const glm::vec3 before = from.position;
    const auto isFree = [&](const glm::vec3& a, const glm::vec3& b) {
        return realm_.tables.walls.IsPathClear(room_.info.MI, a, b);
    };
    const int step = ++from.steps;
    const auto wait = from.MoveTo(notice.vPos, from.NetworkDelay(), Now(), isFree);
    if (!wait) {  // if he stands there, his client says nothing more
        constexpr double kAgain = 1;  // seconds
        return InThisLife(kAgain, from, [this, notice, step](Fighter& still) {
            if (still.steps == step) Move(still, notice);
        });
    }
    from.look = notice.rot;
    const bool moves = glm::vec3(notice.vVel) != glm::vec3(0);
    const bool hasMoved = std::exchange(from.moves, moves) || from.position != before;
    const bool stops = hasMoved && !moves;  // that has to arrive: he may stay there
    InThisLife(*wait, from, [this, notice, stops](Fighter& mover) {
        const auto fill = [&](SYNC_VELOCITY_ROTATION& push) {
            push.vPos = notice.vPos;
            push.vVel = notice.vVel;
            push.rot = notice.rot;
        };
        Relay<SYNC_VELOCITY_ROTATION>(
            mover, fill, stops ? Connection::Delivery::Reliable : Connection::Delivery::Unreliable);
    });
}
void Match::ChangePose(Fighter& from, const UPDATE_PLAYER_POS_STATE& notice) {
    from.pose = notice.state;
    Relay<SYNC_PLAYER_POS_STATE>(from, [&](auto& push) { push.state = notice.state; });
}
void Match::Animate(Fighter& from, const UPDATE_SYNC_GV_ANIM_TYPE& notice) {
    constexpr int kFirstBlow = 2;  // among all that can be shown
    if (notice.animType >= kFirstBlow &&
        notice.animType <= kFirstBlow + QivData::WeaponInfo::kHeavyMeleeAttack)
        from.blow = notice.animType - kFirstBlow;
    Relay<SYNC_SYNC_GV_ANIM_TYPE>(from, [&](auto& push) { push.animType = notice.animType; });
}
void Match::Zoom(Fighter& from, const UPDATE_USER_ZOOM_STEP& notice) {
    Relay<SYNC_USER_ZOOM_STEP>(from, [&](auto& push) { push.zoomStep = notice.zoomStep; });
}
void Match::Reload(Fighter& from, const UPDATE_RELOAD&) {
    if (const auto* weapon = WeaponRow(from.ActiveWeaponId())) from.StartReload(*weapon, Now());
    Relay<SYNC_RELOAD>(from, [](auto&) {});
}
void Match::EndReload(Fighter& from, const UPDATE_RELOAD_FINISH&) {
    if (const auto* weapon = WeaponRow(from.ActiveWeaponId())) from.FinishReload(*weapon);
    SYNC_RELOAD_FINISH push;
    push.characterIndex = from.index;
    Broadcast(push, from.player);
}

void Match::ChangeWeapon(Fighter& from, const UPDATE_CHANGE_WEAPON_SLOT& notice) {
    from.knowsOfReturn = true;
    TakeInHand(from, notice.slot);
}

void Match::Call(Fighter& from, const UPDATE_RADIO_MESSAGE& notice) {
    constexpr RateLimit kCalls{.burst = 3, .interval = 2};  // honest clients send none sooner than that
    if (!realm_.rateLimiter.TryConsume(kCalls, "calls of " + from.player->account.key)) return;
    SYNC_RADIO_MESSAGE push;
    push.charIndex = static_cast<std::int16_t>(from.index);
    push.VT = notice.voiceType;
    push.VC = notice.voiceCategory;
    for (const auto& mate : fighters_)
        if (!AreEnemies(*mate, from) && mate.get() != &from) mate->player->Send(Hub::Game, push);
}

}  // namespace host
