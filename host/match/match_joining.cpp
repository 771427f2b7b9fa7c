// Players who join a match at its start or later, leave it, lose their connection and return.
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/game_protocol.h"
#include "client/net/protocol/joining_protocol.h"
#include "client/net/protocol/round_protocol.h"
#include "host/match/match.h"
#include "host/match/match_results.h"
#include "host/methods.h"

using namespace QivServerCommon::GameProtocol;
using QivServerCommon::Protocol::Define::GameDefine;

namespace host {

// ---- loading ----

// Returns a free index for a new fighter of the team. A player who returns after a disconnect keeps his old
// index if it is still free. `returning` is null for other players.
int Match::ChooseIndex(int team, const Fighter* returning) const {
    constexpr int kFirstIndexByTeam[] = {GameDefine::TEAM_A_CHARACTER_INDEX_START_NUM,
                                         GameDefine::TEAM_B_CHARACTER_INDEX_START_NUM,
                                         GameDefine::OBSERVER_CHARACTER_INDEX_START_NUM};
    const bool canKeepIndex = returning && returning->team == team && !FindByIndex(returning->index);
    if (canKeepIndex) return returning->index;
    int index = kFirstIndexByTeam[team];
    while (FindByIndex(index)) ++index;
    return index;
}

// Takes the player's fighter from before a disconnect, with his score and statistics, or returns null if
// there is none. If the player only observes now, his old fighter stays in the list of disconnected ones, and
// is rewarded at the end of the match.
std::unique_ptr<Fighter> Match::TakeDisconnectedFighter(const Player& player, int newTeam) {
    if (newTeam == kObserverTeam) return nullptr;
    auto disconnected = disconnectedFighters_.extract(player.account.id);
    return disconnected ? std::move(disconnected.mapped()) : nullptr;
}

// Adds a player to the match, with an index by which messages identify him. A player who returns after a
// disconnect gets his old fighter back, with its score and statistics.
Fighter& Match::AddFighter(Player& player, int team) {
    std::unique_ptr<Fighter> returning = TakeDisconnectedFighter(player, team);
    const int index = ChooseIndex(team, returning.get());
    Fighter& fighter =
        *fighters_.emplace_back(returning ? std::move(returning) : std::make_unique<Fighter>());
    fighter.index = index;
    fighter.player = &player;
    fighter.team = team;
    fighter.joinedAt = Now();
    fighter.hasDeclinedRejoin = false;  // the player may have declined at first
    fighter.MarkAsNotSpawned();
    Equip(fighter);
    return fighter;
}

void Match::Equip(Fighter& fighter) {
    fighter.loadout = LoadoutOf(*fighter.player);
    GiveStartingWeapons(fighter);
}

// Called when a client is ready to receive the match's messages. Sends it the list of players.
void Match::EnterWorld(Fighter& fighter, const UPDATE_ENTER_WORLD&) {
    Player& viewer = *fighter.player;
    SYNC_ENTER_WORLD world;
    for (const auto& other : fighters_) world.AddPlayerKey(other->player->KeyShownTo(viewer));
    viewer.Send(Hub::Game, world);
    SendPlayerList(fighter);
}

// Tells a player's client who is in the match, so that it can create the characters: first which player he is
// himself, then one message for each player, also for himself.
void Match::SendPlayerList(const Fighter& recipient) {
    SendOwnInfo(recipient);
    for (const auto& fighter : fighters_) SendPlayerInfo(*fighter, *recipient.player);
}

void Match::SendOwnInfo(const Fighter& recipient) {
    SYNC_ENTER_MY_INFO ownInfo;
    ownInfo.charIndex = static_cast<std::int16_t>(recipient.index);
    ownInfo.team = static_cast<std::uint8_t>(recipient.team);
    ownInfo.nickName = recipient.player->account.name;
    recipient.player->Send(Hub::Game, ownInfo);
}

// Describes a fighter for the client of `recipient`.
void Match::SendPlayerInfo(const Fighter& fighter, Player& recipient) {
    SYNC_PLAYER_IN playerInfo;
    playerInfo.UKey = fighter.player->KeyShownTo(recipient);
    playerInfo.charIndex = static_cast<std::int16_t>(fighter.index);
    playerInfo.charID = fighter.loadout.CharacterId();  // item id of the character
    playerInfo.team = static_cast<std::uint8_t>(fighter.team);
    playerInfo.nickName = fighter.player->account.name;
    playerInfo.respawnTime = GameDefine::TD_RespawnTime;  // in milliseconds
    playerInfo.equipWeaponInfos = fighter.weapons;
    recipient.Send(Hub::Game, playerInfo);
}

void Match::FinishLoading(Fighter& fighter, const UPDATE_LOADING_END&) {
    if (phase_ != Phase::Loading) return;
    fighter.isLoaded = true;
    StartWhenAllHaveLoaded();
    if (phase_ == Phase::Loading) fighter.player->Send(Hub::Game, SYNC_WAIT_OTHER_PLAYER());
}

void Match::StartWhenAllHaveLoaded() {
    if (std::ranges::all_of(fighters_, [](const auto& fighter) { return fighter->isLoaded; })) StartMatch();
}

// Called every second while players load the map. At the deadline, or earlier if nobody can finish any more,
// removes the players who are still loading.
void Match::RemoveSlowLoaders(double deadline) {
    constexpr double kInterval = 1;
    if (phase_ != Phase::Loading) return;
    std::vector<Player*> loadingPlayers;
    for (const auto& fighter : fighters_)
        if (!fighter->isLoaded) loadingPlayers.push_back(fighter->player);
    const bool isTimeUp = Now() >= deadline;
    if (isTimeUp || IsWaitingPointless(loadingPlayers)) RemoveFromLoading(loadingPlayers);
    Schedule(kInterval, [this, deadline] { RemoveSlowLoaders(deadline); });
}

// Whether the other players are ready, and none of those who are still loading is connected any more.
bool Match::IsWaitingPointless(const std::vector<Player*>& loadingPlayers) const {
    constexpr double kReconnectTime = 8;  // clients try to reconnect every two seconds
    const bool areOthersReady = loadingPlayers.size() < fighters_.size();
    return areOthersReady && std::ranges::all_of(loadingPlayers, [&](const Player* player) {
               return player->IsDisconnected(Now(), kReconnectTime);
           });
}

// Removes players who are still loading the map. They may return, like players who have lost their
// connection. When the last of them is removed, the match starts without them.
void Match::RemoveFromLoading(const std::vector<Player*>& loadingPlayers) {
    for (Player* player : loadingPlayers) {
        player->Send(Hub::Game, SYNC_FORCED_EXIT_WORLD());
        Leave(*player, /*hasLostConnection=*/true);
    }
}

// ---- leaving, and losing the connection ----

void Match::BroadcastPlayerLeft(const Fighter& fighter) {
    SYNC_PLAYER_OUT out;
    out.charIndex = static_cast<std::int16_t>(fighter.index);
    Broadcast(out, fighter.player);
}

// Whether the player's fighter is kept after a lost connection, so that he can return. Observers have no
// score to return to. After too many disconnects, leaving counts as done on purpose, because otherwise a
// player could keep the others waiting again and again.
bool Match::MayReturn(const Fighter& fighter) {
    constexpr int kMaxDisconnects = 3;
    return !fighter.IsObserver() && fighter.disconnects <= kMaxDisconnects;
}

// Called when a player leaves the match on purpose or loses his connection. A player who has lost his
// connection before has no fighter any more. If he leaves on purpose now, he doesn't want to return.
void Match::Leave(Player& player, bool hasLostConnection) {
    if (Fighter* const fighter = FindFighter(player)) return HandleLeaving(*fighter, hasLostConnection);
    if (!hasLostConnection) DeclineRejoin(player);
}

// Tells the other clients that a player has left. If he may return, some game modes show him differently
// until then: see BroadcastDisconnect().
void Match::BroadcastLeaving(const Fighter& leaver, bool mayReturn) {
    if (mayReturn)
        BroadcastDisconnect(leaver);
    else
        BroadcastPlayerLeft(leaver);
}

// Removes a player from the match. If he has lost his connection and may return, his fighter is kept for him.
// A player who leaves on purpose gets a defeat, unless the match is decided already.
void Match::HandleLeaving(Fighter& leaver, bool hasLostConnection) {
    if (leaver.Score() > 0) hasAnyLeaverScored_ = true;  // for the rewards
    OnDeathOrLeave(leaver);  // drops the bomb while the other clients still know the player

    if (hasLostConnection && !leaver.IsObserver()) ++leaver.disconnects;  // too many forbid his return
    const bool mayReturn = hasLostConnection && MayReturn(leaver);
    BroadcastLeaving(leaver, mayReturn);
    RemoveFighter(leaver, mayReturn);  // also records the defeat
    ContinueWithoutLeaver();
}

// Checks whether the match can start, has to stop, or has a winner now that a player has left.
void Match::ContinueWithoutLeaver() {
    if (phase_ == Phase::Loading) return StartWhenAllHaveLoaded();
    const bool hasStopped = EndOrPauseWithoutOpponents();
    if (!hasStopped) CheckForWinner();
}

// Decides what leaving the match means for a player.
Match::LeaveResult Match::ResultOfLeaving(const Fighter& fighter, bool mayReturn) const {
    if (mayReturn) return LeaveResult::KeepFighter;
    if (fighter.IsObserver()) return LeaveResult::Nothing;  // observers neither win nor lose
    // Once the match is decided, a player who leaves is rewarded at its end, like one who is disconnected.
    if (isMatchDecided_) return LeaveResult::KeepFighter;
    const bool canLose = !hasNoOpponents_ && phase_ != Phase::Over;
    return canLose ? LeaveResult::Defeat : LeaveResult::Nothing;
}

// Takes a fighter out of the match, and keeps him for later or records his defeat: see ResultOfLeaving().
void Match::RemoveFighter(Fighter& fighter, bool mayReturn) {
    const int index = fighter.index;
    const LeaveResult result = ResultOfLeaving(fighter, mayReturn);
    const auto entry = std::ranges::find(fighters_, &fighter, &std::unique_ptr<Fighter>::get);
    if (result == LeaveResult::KeepFighter) KeepForReturnOrReward(std::move(*entry));
    if (result == LeaveResult::Defeat) CreateResults().RecordDefeat(*fighter.player, fighter);
    fighters_.erase(entry);
    OnFighterRemoved(index);
}

// Keeps the fighter, with his score and statistics, until his player returns, or is rewarded at the end of
// the match.
void Match::KeepForReturnOrReward(std::unique_ptr<Fighter> fighter) {
    const std::int64_t account = fighter->player->account.id;
    fighter->isAlive = false;
    fighter->earlierPlayTime = fighter->PlayTime(Now(), Duration());
    fighter->joinedAt.reset();
    fighter->player = nullptr;
    fighter->disconnectedAt = Now();
    fighter->returnExpectedUntil = 0;
    disconnectedFighters_[account] = std::move(fighter);
    AwaitReturn(*disconnectedFighters_[account]);
}

// Whether the others still wait for a disconnected player. While they wait, his seat is reserved.
bool Match::IsRejoinExpected(const Fighter& disconnected) const {
    return Now() < disconnected.returnExpectedUntil;
}

// Returns the team in which a disconnected player can play on, or null.
std::optional<int> Match::TeamToRejoin(const Player& player) const {
    const auto entry = disconnectedFighters_.find(player.account.id);
    if (isMatchDecided_ || entry == disconnectedFighters_.end()) return std::nullopt;
    const Fighter& fighter = *entry->second;
    if (fighter.hasDeclinedRejoin) return std::nullopt;
    const std::optional<int> team = TeamWithSeatFor(player, fighter);
    const bool canOnlyWatch = team == kObserverTeam;
    return canOnlyWatch ? std::nullopt : team;
}

// Returns the team in which a disconnected player has a seat or can get one: his seat in the room, the one
// that is reserved for him, or any free one. Null if the room is full.
std::optional<int> Match::TeamWithSeatFor(const Player& player, const Fighter& disconnected) const {
    if (const Seat* const seat = room_.SeatOf(player)) return seat->team;
    const bool hasReservedSeat = IsRejoinExpected(disconnected);
    return hasReservedSeat ? disconnected.team : room_.TeamWithSpace(disconnected.team);
}

// Counts the disconnected players of a team whom the others wait for. Players who have returned to the room
// have a seat already, and don't count.
int Match::ReservedSeats(int team) const {
    if (isMatchDecided_) return 0;
    int count = 0;
    for (const auto& [account, fighter] : disconnectedFighters_) {
        const bool isInRoom = std::ranges::any_of(
            room_.seats, [id = account](const Seat& seat) { return seat.player->account.id == id; });
        if (fighter->team == team && IsRejoinExpected(*fighter) && !isInRoom) ++count;
    }
    return count;
}

// Extends the time for which the others wait for a player who is about to return. If somebody else has taken
// his place meanwhile, they don't wait any longer.
void Match::ExtendRejoinDeadline(const Player& player) {
    const auto entry = disconnectedFighters_.find(player.account.id);
    if (entry == disconnectedFighters_.end()) return;
    Fighter& fighter = *entry->second;
    if (TeamToRejoin(player) == fighter.team) AwaitReturn(fighter);
}

// Starts or extends the time for which the others wait for a disconnected player.
void Match::AwaitReturn(Fighter& disconnected) {
    constexpr double kWaitingTime = 60, kMaxWaitingTime = 180;  // enough to start a crashed game again
    constexpr double kMinExtension = 5;  // seconds; a shorter extension isn't worth a new timer
    const double now = Now();
    const double until = std::min(now + kWaitingTime, disconnected.disconnectedAt + kMaxWaitingTime);
    if (until < disconnected.returnExpectedUntil + kMinExtension) return;
    disconnected.returnExpectedUntil = until;
    // A match without opponents ends then, unless another player is still expected to return.
    Schedule(until - now, [this] { EndOrPauseWithoutOpponents(); });
}

// Called when a disconnected player has joined another room, or has declined to return. If he could still
// have returned to the match, it counts as a defeat. If the match was decided already, or his seat was taken,
// he is rewarded at the end like everybody else.
void Match::DeclineRejoin(Player& player) {
    const auto entry = disconnectedFighters_.find(player.account.id);
    if (phase_ == Phase::Over || entry == disconnectedFighters_.end()) return;
    const bool couldReturn = TeamToRejoin(player).has_value();
    entry->second->hasDeclinedRejoin = true;
    if (!couldReturn) return;
    const auto removed = disconnectedFighters_.extract(entry);
    if (HasStarted()) CreateResults().RewardDisconnected(removed.key(), *removed.mapped(), Outcome::Lost);
    EndOrPauseWithoutOpponents();
}

// Whether the others wait for a disconnected player. They wait if the match can go on when he returns: he
// then has opponents, or all players are disconnected.
bool Match::IsWaitingForDisconnected() const {
    const bool isEmpty =
        std::ranges::all_of(fighters_, [](const auto& fighter) { return fighter->IsObserver(); });
    return std::ranges::any_of(disconnectedFighters_, [&](const auto& entry) {
        const Fighter& disconnected = *entry.second;
        if (!IsRejoinExpected(disconnected)) return false;
        return isEmpty || std::ranges::any_of(fighters_, [&](const auto& fighter) {
                   return !fighter->IsObserver() && AreEnemies(*fighter, disconnected);
               });
    });
}

// Stops the match if one side has no players: it is paused while a disconnected player of that side may
// return, and ends otherwise. Returns whether nobody can play on now, because the match is paused or over.
bool Match::EndOrPauseWithoutOpponents() {
    if (phase_ == Phase::Over) return true;
    if (isMatchDecided_) return false;  // the result stays as it is, whoever leaves
    const auto winner = phase_ == Phase::Loading ? std::nullopt : WinnerWithoutOpponents();
    hasNoOpponents_ = winner.has_value();  // kept for RemoveFighter() and the rewards
    if (!winner) return false;
    const NextStep step = NextStepWithoutOpponents();
    if (step == NextStep::End) EndMatch(*winner);
    if (step == NextStep::Pause) Pause();
    return step != NextStep::GoOn;
}

// Decides how a match goes on in which one side has no players. In some game modes, a team that is
// disconnected loses the running round. Then the round goes on to its end, and the match is paused before the
// next one.
Match::NextStep Match::NextStepWithoutOpponents() const {
    if (!IsWaitingForDisconnected()) return NextStep::End;
    const bool isRoundFinishedFirst = phase_ == Phase::Playing && CanLoseRoundByDisconnect();
    return isRoundFinishedFirst ? NextStep::GoOn : NextStep::Pause;
}

// Pauses the match. When an opponent has returned, ResumePausedMatch() starts the round again.
void Match::Pause() {
    if (phase_ == Phase::Playing) pausedTimeLeft_ = std::max(TimeLeft(), 1);
    if (phase_ == Phase::Waiting) return;
    phase_ = Phase::Waiting;
    Broadcast(SYNC_WAIT_OTHER_PLAYER());
}

// A team has won if the other team has no players. Null means that the match can go on, and kNobody that both
// teams are empty.
std::optional<Match::Winner> Match::WinnerWithoutOpponents() const {
    const auto hasPlayers = [this](int team) {
        return std::ranges::any_of(fighters_, [team](const auto& fighter) { return fighter->team == team; });
    };
    const bool hasTeamA = hasPlayers(0), hasTeamB = hasPlayers(1);
    if (hasTeamA && hasTeamB) return std::nullopt;
    if (hasTeamA) return 0;
    return hasTeamB ? 1 : kNobody;
}

// ---- joining a running match ----

// Returns a result code that says why the player can't join the match now, or 0 if he can. Shortly before the
// end of the match, a new player can only join if he has got permission earlier: see Seat::canJoinMatchUntil.
// Players who return after a disconnect need no permission.
int Match::JoinError(const Player& player) const {
    if (phase_ == Phase::Loading) return eRtn_Room_Loading_Game;
    if (phase_ == Phase::Over) return eRtn_Room_Ended_Game;
    if (!EndsSoon()) return 0;
    const Seat* const seat = room_.SeatOf(player);
    const bool hasPermission = !isMatchDecided_ && seat && Now() < seat->canJoinMatchUntil;
    return hasPermission || TeamToRejoin(player) ? 0 : eRtn_Room_End_Game_Soon;
}

// Returns what the client of a player who joins the match has to load: the characters and items of all
// players in the match, and his own.
std::vector<PlayerLoadingInfo> Match::LoadingInfoFor(Player& joiner) {
    std::vector<PlayerLoadingInfo> playersToLoad;
    for (const Seat& seat : room_.seats) {
        const Player& player = *seat.player;
        const Fighter* fighter = FindFighter(player);  // null if he isn't in the match
        const bool takesPart = fighter || &player == &joiner;
        if (!takesPart) continue;  // only waits in the room
        const UserEquipData equipment = fighter ? fighter->loadout : LoadoutOf(player);
        playersToLoad.push_back(
            {player.KeyShownTo(joiner), equipment.CharacterId(), equipment.ItemsBySlot()});
    }
    return playersToLoad;
}

// The current state of the match, for the client of a player who joins late.
GameSnapshotInfo Match::MatchSnapshot() const {
    const int secondsLeft = static_cast<int>(std::lround(phaseEndsAt_ - Now()));
    GameSnapshotInfo snapshot;
    snapshot.SetScores(score_[0], score_[1]);
    snapshot.SetTeamBAttacking(attackingTeam_ == 1);
    snapshot.SetPhase(phase_);
    snapshot.SetSecondsLeft(std::max(secondsLeft, 0));
    for (const auto& [dropId, weapon] : droppedWeapons_)
        snapshot.AddItemOnGround(MakeDropItem(dropId, weapon));
    snapshot.BrokenObjects().assign(brokenObjects_.begin(), brokenObjects_.end());
    snapshot.UsedObjects().assign(switchedOnObjects_.begin(), switchedOnObjects_.end());
    return snapshot;
}

// Describes a weapon on the ground for a client that has missed how it got there.
DropItem Match::MakeDropItem(int dropId, const DroppedWeapon& weapon) const {
    const int secondsLeft = static_cast<int>(weapon.disappearsAt - Now());
    // A weapon at a spawn point has no position here, because clients know that point themselves.
    const glm::vec3 position = weapon.position.value_or(glm::vec3(0));
    return DropMessage(dropId, weapon.item, std::max(secondsLeft, 0), FallPathFrom(position));
}

// A fighter's score, health and the like, for the clients of players who join late.
UserReplicationData Match::StatsOf(const Fighter& fighter) {
    UserReplicationData stats;
    stats.SetScore(fighter.Score());
    stats.SetKills(fighter.kills);
    stats.SetDeaths(fighter.deaths);
    stats.SetAssists(fighter.assists);
    stats.SetHealth(fighter.health);
    stats.SetHasSpawned(fighter.HasSpawned());
    stats.SetDead(!fighter.isAlive);
    return stats;
}

// Returns the item id of the weapon in the fighter's hands, which can be the bomb. 0 if his hands are empty.
int Match::ItemInHand(const Fighter& fighter) const {
    const int weapon = fighter.ActiveWeaponId();
    const bool holdsBomb = fighter.activeSlot == kBombSlot && fighter.index == BombCarrier();
    return weapon == 0 && holdsBomb ? GameDefine::C4_ITEM_CODE : weapon;
}

// Returns the current state of a fighter, for the client of a player who joins late and has missed the
// messages about the fighter's changes. `viewer` is the player whose client gets the state.
PlayerSnapshotInfo Match::SnapshotOf(const Fighter& fighter, const Player& viewer) const {
    const Player& player = *fighter.player;
    constexpr int kRespawnMilliseconds = GameDefine::TD_RespawnTime;
    PlayerSnapshotInfo snapshot;
    snapshot.UKey = player.KeyShownTo(viewer);  // only he himself gets the secret key
    snapshot.SetNickname(player.account.name);
    snapshot.SetTeam(fighter.team);
    snapshot.SetTotalExperience(player.Experience());
    snapshot.SetCharacter(fighter.loadout.CharacterId());
    snapshot.SetPlayerIndex(fighter.index);
    snapshot.SetItemsBySlot(fighter.loadout.ItemsBySlot());
    snapshot.Stats() = StatsOf(fighter);
    snapshot.SetWeapons(fighter.weapons);
    snapshot.SetActiveWeapon(ItemInHand(fighter), fighter.activeSlot);
    snapshot.SetRespawnTime(kRespawnMilliseconds);  // the whole time, not what is left of it
    snapshot.vPos = fighter.position;
    snapshot.rot = fighter.rotation;
    snapshot.state = static_cast<std::int16_t>(fighter.pose);
    snapshot.SetArmour(fighter.armour);
    return snapshot;
}

// Shows the new player on the clients of all others.
void Match::AnnounceJoiner(const Fighter& joiner) {
    for (const auto& fighter : fighters_) {
        if (fighter.get() == &joiner) continue;
        SYNC_INTRUSION_START_PLAYER_INFO announcement;
        announcement.Player() = SnapshotOf(joiner, *fighter->player);
        fighter->player->Send(Hub::Game, announcement);
    }
}

// Adds a player to the running match, which the protocol calls an intrusion. His client gets the state of the
// match, and the others are told about him.
ANS_INTRUSION_LOADING_END Match::Join(Player& player, int team) {
    if (const int error = JoinError(player)) throw RequestError{error};
    if (FindFighter(player)) throw RequestError{eRtn_JoinRoom_Already_Join_User};
    Fighter& joiner = AddFighter(player, team);
    // Shows the joiner as not spawned yet, because his client gets the message about that after the answer.
    const ANS_INTRUSION_LOADING_END answer = JoinAnswerFor(player);
    AnnounceJoiner(joiner);
    const bool canSpawnNow = phase_ == Phase::Ready && !joiner.IsObserver();
    if (canSpawnNow) Spawn(joiner);  // otherwise in the next round, or after the respawn time
    OnLateJoin(joiner);
    SendTimeLeft(player);
    const bool isPaused = phase_ == Phase::Waiting;  // until the match has opponents again
    if (isPaused) ResumeSoon();
    return answer;
}

// Describes the match and its players for the client of a player who joins late.
ANS_INTRUSION_LOADING_END Match::JoinAnswerFor(const Player& joiner) const {
    ANS_INTRUSION_LOADING_END answer;
    answer.MatchState() = MatchSnapshot();
    for (const auto& fighter : fighters_) answer.Players().push_back(SnapshotOf(*fighter, joiner));
    return answer;
}

void Match::SendTimeLeft(Player& player) const {
    SYNC_ROUND_TIME time;
    time.roundTime = TimeLeft();
    player.Send(Hub::Game, time);
}

// Lets a paused match go on if the player who has just joined is the opponent that the match has waited for.
void Match::ResumeSoon() {
    constexpr double kTimeToSeeOthers = 2;  // seconds
    Schedule(kTimeToSeeOthers, [this] { ResumePausedMatch(); });
}

// Restarts the round of a paused match if it has opponents again.
void Match::ResumePausedMatch() {
    if (phase_ != Phase::Waiting) return;
    if (!EndOrPauseWithoutOpponents()) return StartRound();
    const bool isStillPaused = phase_ == Phase::Waiting;
    if (isStillPaused) Broadcast(SYNC_WAIT_OTHER_PLAYER());  // for the player who has just joined
}

}  // namespace host
