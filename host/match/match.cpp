#include "host/match/match.h"

#include <glm/geometric.hpp>
#include <limits>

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

// Durations in seconds.
constexpr double kMaxLoadingTime = GameDefine::WaitOtherUserTime / 1000.0;
constexpr double kPreparationTime = GameDefine::ROUND_START_READY_WAITING_TIME_SEC;
constexpr double kTimeBetweenRounds = GameDefine::RoundEndWaitTime / 1000.0;
constexpr auto kSpawnProtectionTime = GameDefine::RESAWN_SUPERMODE_TIME_SEC;  // players get no damage

// Creates a match with the rules of its mode. All other modes are played as team death match.
std::unique_ptr<Match> CreateMatch(int mode, ServerContext& server, Room& room) {
    switch (mode) {
        case ModeIndex_DeathMatch:
            return std::make_unique<DeathMatch>(server, room);
        case ModeIndex_BombMatch:
            return std::make_unique<BombMatch>(server, room);
        case ModeIndex_Eliminate:
            return std::make_unique<EliminationMatch>(server, room);
        case ModeIndex_AIRaid:
            return std::make_unique<RaidMatch>(server, room);
        default:
            return std::make_unique<TeamMatch>(server, room);
    }
}

// Returns the quaternion for a rotation around the vertical axis. Its components are the sine and the cosine
// of half the angle.
float4 HorizontalRotation(float degrees) {
    const float halfAngle = degrees * 3.14159265f / 360;
    float4 rotation;
    rotation.y = std::sin(halfAngle);
    rotation.w = std::cos(halfAngle);
    return rotation;
}

}  // namespace

// Describes for clients how a dropped object falls: from `position` straight down to the ground.
InGamePos FallPathFrom(const glm::vec3& position) {
    InGamePos falling;
    falling.SetPosition(position);
    falling.vVel = glm::vec3(0, -1, 0);
    return falling;
}

DropItem DropMessage(int dropId, int itemId, int secondsLeft, const InGamePos& fallPath) {
    DropItem item;
    item.SetItem(dropId, itemId);
    item.SetSecondsLeft(secondsLeft);
    item.pos = fallPath;
    return item;
}

std::unique_ptr<Match> Match::Create(Room& room, ServerContext& server, std::function<void()> onEnd) {
    std::unique_ptr<Match> match = CreateMatch(room.Mode(), server, room);
    match->Initialise(std::move(onEnd));
    return match;
}

void Match::Initialise(std::function<void()> onEnd) {
    onEnd_ = std::move(onEnd);
    for (const Seat& seat : room_.seats) AddFighter(*seat.player, seat.team);
    RemoveSlowLoaders(Now() + kMaxLoadingTime);
}

// ---- delayed actions ----

// Runs an action after some seconds, unless the match has been destroyed by then.
void Match::Schedule(double delay, std::function<void()> action) {
    server_.timers.After(delay, [lifetime = std::weak_ptr(lifetime_), action = std::move(action)] {
        if (!lifetime.expired()) action();
    });
}

// Runs an action after some seconds, unless the round has ended, or was restarted, by then.
void Match::ScheduleInRound(double delay, std::function<void()> action) {
    Schedule(delay, [this, round = round_, action = std::move(action)] {
        const bool isRoundOver =
            phase_ == Phase::RoundEnded || phase_ == Phase::Waiting || phase_ == Phase::Over;
        if (round == round_ && !isRoundOver) action();
    });
}

// Runs an action for a fighter after some seconds, unless he has left or the round has ended by then.
void Match::ScheduleInRound(double delay, const Fighter& fighter, FighterAction action) {
    ScheduleInRound(delay, [this, index = fighter.index, action = std::move(action)] {
        if (Fighter* const current = FindByIndex(index)) action(*current);
    });
}

// Runs an action for a fighter after some seconds, unless he has died or respawned by then.
void Match::ScheduleIfAlive(double delay, Fighter& fighter, FighterAction action) {
    if (delay <= 0) return action(fighter);
    Schedule(delay, [this, index = fighter.index, spawn = fighter.teleportCount, action = std::move(action)] {
        Fighter* const current = FindByIndex(index);
        if (current && current->isAlive && current->teleportCount == spawn) action(*current);
    });
}

// ---- fighters ----

Fighter* Match::FindFighter(const Player& player) const {
    for (const auto& fighter : fighters_)
        if (fighter->player == &player) return fighter.get();
    return nullptr;
}

Fighter* Match::FindByIndex(int index) const {
    for (const auto& fighter : fighters_)
        if (fighter->index == index) return fighter.get();
    return nullptr;
}

int Match::CountAlive(int team) const {
    return static_cast<int>(std::ranges::count_if(
        fighters_, [team](const auto& fighter) { return fighter->team == team && fighter->isAlive; }));
}

// ---- rounds ----

// Starts the next round: spawns everybody, and lets players attack after a short preparation time.
void Match::StartRound() {
    ++round_;
    if (round_ == 1) matchStartedAt_ = Now();
    phase_ = Phase::Ready;
    phaseEndsAt_ = Now() + kPreparationTime;
    BroadcastScores();
    droppedWeapons_.clear();  // clients remove them, too
    nextDropId_ = 1;
    RespawnAll();
    PlaceBombOrMapWeapons();
    BroadcastPreparation();
    ScheduleInRound(kPreparationTime, [this] { StartPlaying(); });
}

// Tells all clients that a round is about to start, and what is needed to win.
void Match::BroadcastPreparation() {
    SYNC_ROUND_START_READY ready;
    ready.waitingTime = static_cast<std::int16_t>(kPreparationTime);
    ready.goalKill = KillsToWin();
    ready.goalTime = RoundDuration();  // seconds
    ready.goalRoundWin = RoundsToWin();
    ready.SetBombCarrierIndex(BombCarrier());  // -1 if there is no bomb
    Broadcast(ready);
}

// Tells all clients the scores of both teams, and what is needed to win.
void Match::BroadcastScores() {
    SYNC_GAME_REPLICATION_INFO_ALL scores;
    scores.blScore = static_cast<std::int16_t>(score_[0]);  // team A
    scores.grScore = static_cast<std::int16_t>(score_[1]);  // team B
    scores.goalKill = KillsToWin();
    scores.goalTime = MatchTime();  // seconds
    scores.goalRoundWin = RoundsToWin();
    Broadcast(scores);
}

// Respawns all players. Marks all of them as dead first, so that their positions in the last round don't
// affect the choice of spawn points.
void Match::RespawnAll() {
    for (const auto& fighter : fighters_) fighter->isAlive = false;
    for (const auto& fighter : fighters_)
        if (!fighter->IsObserver()) Spawn(*fighter);
}

// Called after the preparation time: from now on, players can attack.
void Match::StartPlaying() {
    if (EndOrPauseWithoutOpponents()) return;  // opponents can have left during the preparation
    phase_ = Phase::Playing;
    Broadcast(SYNC_ROUND_START());
    AddRoundTimer(RoundDuration(), [this] { OnTimeUp(); });
    // The round can be decided already: nobody is alive in a team whose only player has joined late, and
    // hasn't spawned.
    CheckForWinner();
}

// Calls `onEnd` after some seconds, unless the round ends before, and shows that time on all clients. Earlier
// timers of the round go on, too, but clients show only the newest.
void Match::AddRoundTimer(double duration, std::function<void()> onEnd) {
    phaseEndsAt_ = Now() + duration;
    ScheduleInRound(duration, std::move(onEnd));
    RepeatTimeLeft();
}

// Sends the remaining time again and again, until the round gets a new timer. If a bad connection has delayed
// the first message, the client's countdown ends too late until a message arrives with less delay.
void Match::RepeatTimeLeft() {
    constexpr double kInterval = 2;  // seconds
    BroadcastTimeLeft();
    ScheduleInRound(kInterval, [this, roundEnd = phaseEndsAt_] {
        const bool isSameTimer = phaseEndsAt_ == roundEnd;
        if (isSameTimer) RepeatTimeLeft();
    });
}

// Returns the seconds until the end of the round. They are rounded up, because clients never move the end of
// the round to a later time: after a single value that is too small, their countdown would end too early.
int Match::TimeLeft() const {
    constexpr double kRoundingError = 0.001;
    if (phase_ != Phase::Playing) return RoundDuration();
    return static_cast<int>(std::ceil(phaseEndsAt_ - Now() - kRoundingError));
}

void Match::BroadcastTimeLeft() {
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    Broadcast(time, nullptr, Connection::Delivery::Unreliable);
}

// Returns the distance from a spawn point to the nearest enemy. A team mate is treated like an enemy if he
// stands so near to the spawn point that there is no space for another player.
float Match::DistanceToNearestEnemy(const Fighter& fighter, const SpawnPoint& point) const {
    constexpr float kPlayerSpace = 3;
    float nearest = std::numeric_limits<float>::infinity();
    for (const auto& other : fighters_) {
        if (!other->isAlive || other.get() == &fighter) continue;
        const float distance = glm::distance(other->position, point.Position());
        if (AreEnemies(*other, fighter) || distance < kPlayerSpace) nearest = std::min(nearest, distance);
    }
    return nearest;
}

// Returns a spawn point for the fighter. Takes the spawn points in turn, and skips those with an enemy
// nearby. If there are enemies near all of them, returns the one whose nearest enemy is farthest away.
// `spawnPointKind` says for whom the points are, for example for a team. The map must have such points.
const SpawnPoint& Match::ChooseSpawnPoint(const Fighter& fighter, int spawnPointKind) {
    constexpr float kSafeDistance = 45;  // between a spawn point and the nearest enemy
    const auto& points = server_.tables.SpawnPoints(MapId(), spawnPointKind);
    const std::size_t first = nextSpawnPointByKind_[spawnPointKind];
    std::size_t best = first;
    float greatestEnemyDistance = -1;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const std::size_t candidate = (first + i) % points.size();
        const float enemyDistance = DistanceToNearestEnemy(fighter, points[candidate]);
        if (enemyDistance > greatestEnemyDistance) {
            best = candidate;
            greatestEnemyDistance = enemyDistance;
        }
        if (enemyDistance >= kSafeDistance) break;
    }
    nextSpawnPointByKind_[spawnPointKind] = (best + 1) % points.size();
    return points[best];
}

// Moves the fighter to a spawn point. On a map without spawn points, all players start at the origin.
void Match::MoveToSpawnPoint(Fighter& fighter) {
    const int spawnPointKind = SpawnPointKindFor(fighter);
    const bool hasSpawnPoints = !server_.tables.SpawnPoints(MapId(), spawnPointKind).empty();
    if (!hasSpawnPoints) {
        fighter.Teleport(glm::vec3(0), Now());
        fighter.rotation = {};
        return;
    }
    const SpawnPoint& point = ChooseSpawnPoint(fighter, spawnPointKind);
    fighter.Teleport(point.Position(), Now());
    fighter.rotation = HorizontalRotation(point.Turn);
}

// Places the fighter at a spawn point, with full health and the weapons that he has brought, and tells all
// clients. He is invulnerable for the first seconds.
void Match::Spawn(Fighter& fighter) {
    constexpr std::int64_t kNoAccount = 0;
    MoveToSpawnPoint(fighter);
    fighter.pose = kStandingPose;
    fighter.hasConfirmedSpawn = false;  // until his client selects a weapon
    fighter.isAlive = true;
    fighter.health = kFullHealth;
    fighter.armour = WearsArmour(fighter) ? kFullArmour : 0;
    fighter.lastAttackerAccount = fighter.assistCandidateAccount = kNoAccount;  // no assists for old damage
    // Before a round, the protection begins when players can attack.
    const double timeToFirstAttack = phase_ == Phase::Ready ? kPreparationTime : 0;
    fighter.invulnerableUntil = Now() + kSpawnProtectionTime + timeToFirstAttack;
    GiveStartingWeapons(fighter);  // instead of what the player had picked up

    SYNC_RESPAWN respawn;
    respawn.charIndex = static_cast<std::int16_t>(fighter.index);
    respawn.vPos = fighter.position;
    respawn.rot = fighter.rotation;
    respawn.superModeTime = kSpawnProtectionTime;  // seconds without damage once players can attack
    Broadcast(respawn);
}

int Match::LeadingTeam() const {
    if (score_[0] == score_[1]) return kNobody;
    return score_[0] > score_[1] ? 0 : 1;
}

// Ends the round and, after a short time in which clients show its result, starts the next one or ends the
// match.
void Match::EndRound(int winningTeam, RoundEndReason reason) {
    phase_ = Phase::RoundEnded;
    ++roundsPlayed_;  // draws count, too, because a match in which nobody fights has to end
    if (winningTeam != kNobody) ++score_[winningTeam];
    const int maxRounds = 2 * RoundsToWin() - 1;
    isMatchDecided_ = roundsPlayed_ >= maxRounds || std::max(score_[0], score_[1]) >= RoundsToWin();
    SwapSidesAtHalfTime();
    BroadcastRoundEnd(winningTeam, reason);
    Schedule(kTimeBetweenRounds, [this] { ContinueAfterRound(); });
}

void Match::BroadcastRoundEnd(int winningTeam, RoundEndReason reason) {
    SYNC_ROUND_END end;
    end.winTeam = winningTeam;
    end.EndType = static_cast<std::uint8_t>(reason);
    end.teamAScore = score_[0];
    end.teamBScore = score_[1];
    end.SetNextAttackingTeam(attackingTeam_);
    Broadcast(end);
}

// Ends the match if it is decided, and otherwise starts the next round. A match that was paused meanwhile
// starts its next round when it has opponents again.
void Match::ContinueAfterRound() {
    if (phase_ == Phase::Over) return;
    if (isMatchDecided_) return EndMatch(LeadingTeam());
    const bool wasPaused = phase_ != Phase::RoundEnded;
    if (!wasPaused) StartRound();
}

// ---- the end of the match ----

double Match::Duration() const { return HasStarted() ? Now() - matchStartedAt_ : 0; }

// Collects what the players' rewards and statistics depend on. The results must not outlive the match,
// because they refer to it.
MatchResults Match::CreateResults() {
    const auto hasScored = [](const auto& fighter) { return fighter->Score() > 0; };
    const bool hasAnybodyScored = hasAnyLeaverScored_ || std::ranges::any_of(fighters_, hasScored);
    return {server_,
            {.mode = room_.Mode(),
             .hasStarted = HasStarted(),
             .duration = Duration(),
             .hasNoOpponents = hasNoOpponents_,
             .hasAnybodyScored = hasAnybodyScored,
             .loserRewardFraction = LoserRewardFraction(),
             .scorePerExperiencePoint = ScorePerExperiencePoint(),
             .victoryStatisticIndices = VictoryStatisticIndices(),
             .prizesFor = [this](const Fighter& fighter, bool hasWon) { return PrizesFor(fighter, hasWon); },
             .accountsWithRecordedOutcome = &accountsWithRecordedOutcome_}};  // the results add to it
}

// Sends the list of results to all clients, also to those of observers. This message ends the match on the
// client.
void Match::SendResults(const MatchResults& results, Winner winner) {
    for (const auto& fighter : fighters_) {
        SYNC_GAME_END end = results.MessageFor(*fighter->player);
        end.winTeam = WinnerShownTo(*fighter, winner);
        end.teamAScore = score_[0];
        end.teamBScore = score_[1];
        fighter->player->Send(Hub::Game, end);
    }
}

// Tells the players if the match doesn't count for their statistics, because their opponents have left early.
void Match::TellPlayersIfMatchDoesNotCount(const MatchResults& results,
                                           const std::vector<Fighter*>& contestants) {
    constexpr const char* kDoesNotCountTextId = "#110742";
    if (!HasStarted() || results.CountsForStatistics()) return;
    for (const Fighter* fighter : contestants)
        server_.announcements.SendNotice(*fighter->player, kDoesNotCountTextId);
}

std::vector<Fighter*> Match::FightersWithoutObservers() const {
    std::vector<Fighter*> contestants;
    for (const auto& fighter : fighters_)
        if (!fighter->IsObserver()) contestants.push_back(fighter.get());
    return contestants;
}

Outcome Match::OutcomeFor(const Fighter& fighter, Winner winner) const {
    if (winner == kNobody) return Outcome::Draw;
    return HasWon(fighter, winner) ? Outcome::Won : Outcome::Lost;
}

// Ends the match: rewards all players, also disconnected ones, sends the list of results, and reports the
// match to the players' missions.
void Match::EndMatch(Winner winner) {
    if (phase_ == Phase::Over) return;
    phase_ = Phase::Over;
    // Runs after this function, and can destroy the match. It is scheduled first, so that the match ends even
    // if something below throws.
    Schedule(0, onEnd_);

    const std::vector<Fighter*> contestants = FightersWithoutObservers();
    MatchResults results = CreateResults();
    for (Fighter* fighter : contestants) results.Reward(*fighter, OutcomeFor(*fighter, winner));
    SendResults(results, winner);
    TellPlayersIfMatchDoesNotCount(results, contestants);
    for (const Fighter* fighter : contestants)
        results.ReportToMissions(*fighter->player, *fighter, OutcomeFor(*fighter, winner));
    for (const auto& [account, fighter] : disconnectedFighters_)
        results.RewardDisconnected(account, *fighter, OutcomeFor(*fighter, winner));
}

// ---- reports about movement, poses and calls ----

// Whether a player can be at that position. Below the ground or inside a container, he couldn't be hit, but
// could hit everybody.
bool Match::IsValidPosition(const glm::vec3& position) const {
    constexpr glm::vec3 kLowTolerance{6, 1.5f, 6};
    constexpr glm::vec3 kHighTolerance{6, 10, 6};  // players can climb onto objects
    const MapArea* walkable = server_.tables.FindArea(MapId(), MapArea::kWalkable);
    return (!walkable || walkable->Contains(position, kLowTolerance, kHighTolerance)) &&
           !server_.tables.walls.IsInsideWall(MapId(), position);
}

// Shows a fighter's movement on the other clients after some seconds, unless he has died by then.
void Match::BroadcastMovement(Fighter& fighter, const UPDATE_VELOCITY_ROTATION& report, double delay,
                              Connection::Delivery delivery) {
    ScheduleIfAlive(delay, fighter, [this, report, delivery](Fighter& mover) {
        const auto fill = [&](SYNC_VELOCITY_ROTATION& push) {
            push.vPos = report.vPos;
            push.vVel = report.vVel;
            push.rot = report.rot;
        };
        BroadcastFrom<SYNC_VELOCITY_ROTATION>(mover, fill, delivery);
    });
}

// Tries a rejected position again after a second, unless the client has reported a newer position by then. A
// player who stands still doesn't report his position again, and has had more time to get there after that
// second.
void Match::RetryMove(Fighter& fighter, const UPDATE_VELOCITY_ROTATION& report) {
    constexpr double kRetryDelay = 1;  // seconds
    const auto retry = [this, report, moveNumber = fighter.lastMoveNumber](Fighter& mover) {
        const bool isNewestPosition = mover.lastMoveNumber == moveNumber;
        if (isNewestPosition) Move(mover, report);
    };
    ScheduleIfAlive(kRetryDelay, fighter, retry);
}

// Handles the position that a fighter's client reports. If the fighter can have reached it since his last
// report, he is moved, and the other clients are told. Otherwise the same position is tried again later.
// Invalid positions are ignored.
void Match::Move(Fighter& fighter, const UPDATE_VELOCITY_ROTATION& report) {
    if (!IsValidPosition(report.vPos)) return;
    ++fighter.lastMoveNumber;  // cancels the retry of an older position
    const glm::vec3 oldPosition = fighter.position;
    const auto move = MoveIfReachable(fighter, report.vPos);
    if (!move.isAccepted) return RetryMove(fighter, report);

    const bool wasMoving = fighter.isMoving, hasMoved = fighter.position != oldPosition;
    fighter.isMoving = glm::vec3(report.vVel) != glm::vec3(0);
    fighter.rotation = report.rot;
    // The position where a player stops has to arrive, because no newer one follows soon.
    const bool hasStopped = (wasMoving || hasMoved) && !fighter.isMoving;
    const auto delivery = hasStopped ? Connection::Delivery::Reliable : Connection::Delivery::Unreliable;
    // After a shot, the others see him go on a little later, so that he can be hit where he has fired.
    BroadcastMovement(fighter, report, move.secondsUntilVisible, delivery);
}

PlayerMovement::MoveResult Match::MoveIfReachable(Fighter& fighter, const glm::vec3& position) const {
    const auto isPathClear = [this](const glm::vec3& from, const glm::vec3& to) {
        return server_.tables.walls.IsPathClear(MapId(), from, to);
    };
    return fighter.MoveIfReachable(position, fighter.NetworkDelay(), Now(), isPathClear);
}

void Match::ChangePose(Fighter& fighter, const UPDATE_PLAYER_POS_STATE& report) {
    fighter.pose = report.state;
    BroadcastFrom<SYNC_PLAYER_POS_STATE>(fighter, [&](auto& push) { push.state = report.state; });
}

// Shows the animation on the other clients. If it is that of a melee attack, also remembers the kind of
// attack, because later reports about hit monsters don't contain it. The animations of melee attacks have
// consecutive numbers: see kHeavyMeleeAttack.
void Match::PlayAnimation(Fighter& fighter, const UPDATE_SYNC_GV_ANIM_TYPE& report) {
    constexpr int kFirstMeleeAnimation = 2;
    constexpr int kLastMeleeAnimation = kFirstMeleeAnimation + QivData::WeaponInfo::kHeavyMeleeAttack;
    if (report.animType >= kFirstMeleeAnimation && report.animType <= kLastMeleeAnimation)
        fighter.lastMeleeAttack = report.animType - kFirstMeleeAnimation;
    BroadcastFrom<SYNC_SYNC_GV_ANIM_TYPE>(fighter, [&](auto& push) { push.animType = report.animType; });
}

void Match::ChangeZoom(Fighter& fighter, const UPDATE_USER_ZOOM_STEP& report) {
    BroadcastFrom<SYNC_USER_ZOOM_STEP>(fighter, [&](auto& push) { push.zoomStep = report.zoomStep; });
}

void Match::StartReload(Fighter& fighter, const UPDATE_RELOAD&) {
    if (const WeaponData* weapon = FindWeaponData(fighter.ActiveWeaponId()))
        fighter.StartReload(*weapon, Now());
    BroadcastFrom<SYNC_RELOAD>(fighter, [](auto&) {});
}

void Match::FinishReload(Fighter& fighter, const UPDATE_RELOAD_FINISH&) {
    if (const WeaponData* weapon = FindWeaponData(fighter.ActiveWeaponId())) fighter.FinishReload(*weapon);
    SYNC_RELOAD_FINISH push;
    push.characterIndex = fighter.index;
    Broadcast(push, fighter.player);
}

void Match::ChangeWeapon(Fighter& fighter, const UPDATE_CHANGE_WEAPON_SLOT& report) {
    fighter.hasConfirmedSpawn = true;
    SelectWeaponSlot(fighter, report.slot);
}

// Sends a prepared voice message to the speaker's team mates, but not to himself, because his own client has
// played it already.
void Match::SendRadioMessage(Fighter& speaker, const UPDATE_RADIO_MESSAGE& report) {
    constexpr RateLimit kLimit{.burst = 3, .secondsPerUse = 2};  // more than unmodified clients send
    if (!server_.rateLimiter.TryConsume(kLimit, "radio messages of " + speaker.player->account.secretKey))
        return;
    SYNC_RADIO_MESSAGE push;
    push.charIndex = static_cast<std::int16_t>(speaker.index);
    push.SetVoice(report.voiceCategory, report.voiceType);
    for (const auto& fighter : fighters_) {
        const bool isTeammate = !AreEnemies(*fighter, speaker) && fighter.get() != &speaker;
        if (isTeammate) fighter->player->Send(Hub::Game, push);
    }
}

}  // namespace host
