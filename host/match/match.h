// A match: its players, rounds, attacks and scores. Clients report what their players do, and the match
// checks it, tells the other clients, and decides who wins. Each game mode is a derived class.
//
//     match.cpp           rounds, the end of the match, movement and other reports that are only passed on
//     match_joining.cpp   players who join, leave, lose their connection and return
//     match_weapons.cpp   attacks, damage and dropped weapons
#pragma once

#include <optional>

#include "client/net/protocol/belongings.h"
#include "client/net/protocol/match_phase.h"
#include "engine/core/random.h"
#include "host/bonus.h"
#include "host/match/fighter.h"
#include "host/match/messages.h"
#include "host/room.h"
#include "host/server_context.h"

namespace host {

// Returns the flight data, for clients, of an item that falls straight down from `position`.
game::InGamePos FallPathFrom(const glm::vec3& position);
// Describes an item on the ground for clients, which pick it up by `dropId`.
game::DropItem DropMessage(int dropId, int itemId, int secondsLeft, const game::InGamePos& fallPath);

// Why a round has ended: SYNC_ROUND_END::EndType. The protocol has a value of its own only for the explosion
// of the bomb. All other reasons share the value 0.
enum class RoundEndReason : std::uint8_t { TeamIsDead = 0, TimeIsUp = 0, Defused = 0, Explosion = 1 };

class MatchResults;
enum class Outcome;

class Match {
public:
    Match(ServerContext& server, Room& room) : server_(server), room_(room) {}
    virtual ~Match() = default;

    // Creates a match of the room's game mode, with all players of the room. `onEnd` is called at the end of
    // the match, and may destroy the match.
    static std::unique_ptr<Match> Create(Room& room, ServerContext& server, std::function<void()> onEnd);

    virtual void SendPreloadInfo() {}                  // what clients need before they load the map
    Fighter* FindFighter(const Player& player) const;  // null if the player doesn't take part
    virtual int Progress() const = 0;           // for the list of rooms: the round, or the seconds played
    int JoinError(const Player& player) const;  // a result code; 0 if the player can still join
    UserEquipData LoadoutOf(const Player& player) const;
    std::vector<UserEquipData> Loadouts() const;  // in the order of the room's seats
    // Uses a supply item that heals the user or revives a team mate. Returns whether it had an effect.
    bool UseSupplyItem(Fighter& user, int targetIndex, const QivData::ConsumableInfo::Info& supply);
    int HealthOf(int index) { return FindByIndex(index) ? FindByIndex(index)->health : 0; }

    // ---- joining and leaving ----
    // Removes a player from the match. He may return if he has lost his connection. A player who was too slow
    // to load the map is removed as if he had lost it, too.
    void Leave(Player& player, bool hasLostConnection = false);
    // The team in which a disconnected player can continue the match. Null if he wasn't disconnected from
    // this match, or can't return to it, for example because there is no free seat.
    std::optional<int> TeamToRejoin(const Player& player) const;
    void ExtendRejoinDeadline(const Player& player);  // the player is about to return
    virtual void DeclineRejoin(Player& player);       // a disconnected player doesn't want to return
    int ReservedSeats(int team) const;                // seats that are kept free for disconnected players
    bool IsWaitingForDisconnected() const;
    // Returns what a late joiner's client has to load: the character and items of each player.
    virtual std::vector<game::PlayerLoadingInfo> LoadingInfoFor(Player& joiner);
    // Adds a player to the running match once his client has loaded the map.
    virtual game::ANS_INTRUSION_LOADING_END Join(Player& player, int team);

    // ---- reports of clients ----
    void EnterWorld(Fighter& fighter, const game::UPDATE_ENTER_WORLD& report);
    void FinishLoading(Fighter& fighter, const game::UPDATE_LOADING_END& report);
    void Move(Fighter& fighter, const game::UPDATE_VELOCITY_ROTATION& report);
    void ChangePose(Fighter& fighter, const game::UPDATE_PLAYER_POS_STATE& report);
    void PlayAnimation(Fighter& fighter, const game::UPDATE_SYNC_GV_ANIM_TYPE& report);
    void ChangeZoom(Fighter& fighter, const game::UPDATE_USER_ZOOM_STEP& report);
    void StartReload(Fighter& fighter, const game::UPDATE_RELOAD& report);
    void FinishReload(Fighter& fighter, const game::UPDATE_RELOAD_FINISH& report);
    void ChangeWeapon(Fighter& fighter, const game::UPDATE_CHANGE_WEAPON_SLOT& report);
    virtual void Fire(Fighter& shooter, const game::UPDATE_FIRE& report);
    void AttackWithKnife(Fighter& attacker, const game::UPDATE_KNIFE_ATTACK& report);
    void ThrowGrenade(Fighter& thrower, const game::UPDATE_THROW_GRENADE& report);
    void HitWithGrenade(Fighter& thrower, const game::UPDATE_HIT_GRENADE& report);
    void FireLauncher(Fighter& shooter, const game::UPDATE_FIRE_LAUNCHER& report);
    void HandleExplosion(Fighter& shooter, const game::UPDATE_EXPLOSION_LAUNCHER& report);
    void FallToDeath(Fighter& victim, const game::UPDATE_SUICIDE& report);
    void SendRadioMessage(Fighter& speaker, const game::UPDATE_RADIO_MESSAGE& report);
    void DropWeapon(Fighter& fighter, const game::UPDATE_DROP_ITEM& report);
    virtual game::ANS_GET_DROP_ITEM PickUpWeapon(Fighter& fighter, const game::REQ_GET_DROP_ITEM& request);
    void BreakObject(Fighter& fighter, const game::UPDATE_BREAK_OBJECT& report);
    void SwitchObject(Fighter& fighter, const game::UPDATE_USE_OBJECT& report);

protected:
    using Phase = game::MatchPhase;
    using Winner = int;  // a team; in a death match, a fighter's index; kNobody in a draw
    struct DroppedWeapon {
        int item = 0;
        int magazine = 0, reserve = 0;      // rounds of ammunition
        std::optional<glm::vec3> position;  // null if the weapon is at a spawn point that only clients know
        double disappearsAt = 0;
    };

    // ---- the room's rules ----
    int MapId() const { return room_.MapId(); }
    // Seconds for the match, or for each round.
    int MatchTime() const { return room_.info.Rules().TimeLimit(); }
    int KillsToWin() const { return room_.info.Rules().KillsToWin(); }
    int RoundsToWin() const { return room_.info.Rules().RoundsToWin(); }
    // The only weapon class that is allowed besides knives. Null if there is no such limit.
    std::optional<int> AllowedWeaponClass() const {
        const auto& rules = room_.info.Rules();
        return rules.IsSpecialWarfare() ? std::optional<int>(rules.WeaponClass()) : std::nullopt;
    }

    // ---- differences between game modes ----
    virtual void StartMatch() { StartRound(); }
    virtual void SendPlayerList(const Fighter& recipient);
    virtual bool AreEnemies(const Fighter& a, const Fighter& b) const { return a.team != b.team; }
    virtual bool IsWeaponAllowed(const WeaponData& weapon) const;
    virtual int SpawnPointKindFor(const Fighter& fighter) const { return fighter.team; }
    virtual int RoundDuration() const { return MatchTime(); }  // seconds
    // Puts the bomb, or the weapons of the map, into the new round. Called after all players have spawned.
    virtual void PlaceBombOrMapWeapons() {}
    virtual int BombCarrier() const { return kNobody; }
    virtual void OnDeathOrLeave(Fighter&) {}  // drops the bomb, and cancels defusing
    // In a raid, another client has to control the monsters if the removed player's client has done so.
    virtual void OnFighterRemoved(int /*index*/) {}
    // Depending on the game mode, sends the joiner the state of the bomb, or schedules his first spawn.
    virtual void OnLateJoin(const Fighter& /*joiner*/) {}
    virtual void BroadcastDisconnect(const Fighter& fighter) { BroadcastPlayerLeft(fighter); }
    // Whether a round goes on, and can be lost, while a whole team is disconnected. Otherwise it is paused.
    virtual bool CanLoseRoundByDisconnect() const { return false; }
    virtual bool CanReviveWithItem() const { return true; }
    virtual void Equip(Fighter& fighter);  // called when a player joins or returns
    virtual void DealDamage(Fighter& victim, Fighter& attacker, double damage, int weaponId, int hitBox);
    virtual void DieWithoutKiller(Fighter& victim);
    // Counts the kill for the team's score, and decides what follows: the end of the round or match, or a
    // respawn.
    virtual void OnKill(Fighter& /*victim*/, Fighter& /*attacker*/) { CheckForWinner(); }
    virtual void CheckForWinner() {}
    virtual void SwapSidesAtHalfTime() {}  // called after each round
    virtual void OnTimeUp() {}
    virtual void BroadcastTimeLeft();
    virtual bool EndsSoon() const = 0;  // whether new players can't join any more
    // Returns the winner if one side has no players, or null while there are opponents.
    virtual std::optional<Winner> WinnerWithoutOpponents() const;
    virtual bool HasWon(const Fighter& fighter, Winner winner) const { return fighter.team == winner; }
    virtual int WinnerShownTo(const Fighter& /*viewer*/, Winner winner) const { return winner; }

    // ---- rewards, by game mode ----
    // The score that is worth one point of experience.
    virtual int ScorePerExperiencePoint() const { return kScorePerExperiencePoint; }
    virtual double LoserRewardFraction() const { return 0; }  // 1: as much as the winners
    // The statistics that count victories in this game mode, as indices into Account::statistics. The next
    // index counts the defeats. Empty for matches that aren't against other players.
    virtual std::vector<int> VictoryStatisticIndices() const { return {kMatchesWon, kTeamMatchesWon}; }
    virtual std::vector<Gift> PrizesFor(const Fighter&, bool /*hasWon*/) const { return {}; }

    // ---- messages to clients ----
    template <engine::HasFields Push>
    void Broadcast(const Push& push, const Player* excluded = nullptr,
                   Connection::Delivery delivery = Connection::Delivery::Reliable) {
        const std::string json = engine::ToJson(push);
        for (const auto& fighter : fighters_)
            if (fighter->player != excluded)
                fighter->player->Send(Hub::Game, Push::Fields().name, json, delivery);
    }
    // Sends a message about a fighter to all others. `fill` sets the message's fields, except for the
    // fighter's index.
    template <class Push, class Fill>
    void BroadcastFrom(Fighter& fighter, const Fill& fill,
                       Connection::Delivery delivery = Connection::Delivery::Reliable) {
        Push push;
        push.charIndex = static_cast<std::int16_t>(fighter.index);
        fill(push);
        Broadcast(push, fighter.player, delivery);
    }

    // ---- delayed actions; none runs after the match has been destroyed ----
    using FighterAction = std::function<void(Fighter& fighter)>;
    double Now() const { return server_.timers.Now(); }
    void Schedule(double delay, std::function<void()> action);
    // Runs the action unless the round has ended by then.
    void ScheduleInRound(double delay, std::function<void()> action);
    void ScheduleInRound(double delay, const Fighter& fighter, FighterAction action);
    // Runs the action unless the fighter has died or respawned by then. If `delay` is 0 or less, it runs at
    // once.
    void ScheduleIfAlive(double delay, Fighter& fighter, FighterAction action);

    // ---- rounds ----
    void StartRound();
    void AddRoundTimer(double duration, std::function<void()> onEnd);
    int TimeLeft() const;  // seconds
    void Spawn(Fighter& fighter);
    int LeadingTeam() const;  // kNobody in a draw
    void EndRound(int winningTeam, RoundEndReason reason);
    void EndMatch(Winner winner);
    bool HasStarted() const { return round_ > 0; }
    double Duration() const;  // seconds since the first round started

    // ---- fighters ----
    Fighter* FindByIndex(int index) const;
    int CountAlive(int team) const;
    Fighter& AddFighter(Player& player, int team);
    void BroadcastPlayerLeft(const Fighter& fighter);
    bool IsRejoinExpected(const Fighter& disconnected) const;
    game::GameSnapshotInfo MatchSnapshot() const;
    static game::UserReplicationData StatsOf(const Fighter& fighter);
    game::PlayerSnapshotInfo SnapshotOf(const Fighter& fighter, const Player& viewer) const;

    // ---- weapons; `item` and `weaponId` are item ids ----
    const WeaponData* FindWeaponData(int item) const;  // null if the item isn't a weapon
    EquipWeaponInfo WeaponWithCapacity(int slot, int item) const;
    DroppedWeapon DroppedWeaponWithFullAmmo(int item, std::optional<glm::vec3> position) const;
    std::vector<EquipWeaponInfo> StartingWeapons(const Fighter& fighter) const;
    void GiveStartingWeapons(Fighter& fighter);
    void SelectWeaponSlot(Fighter& fighter, int slot);
    static game::SYNC_REMOVE_DROP_ITEM DropRemovedMessage(int dropId);
    static game::ANS_GET_DROP_ITEM WeaponMessage(const EquipWeaponInfo& weapon, int magazine, int reserve);

    // ---- attacks ----
    // When a reported attack takes effect. After a network delay, many attacks are reported at once. They
    // take effect one after the other, so that nobody attacks faster than his weapon can.
    struct AttackTime {
        double delay = 0;            // seconds
        bool isLostOnDeath = false;  // no enemy has seen the attacker yet where he attacks
    };
    bool CanSee(const Fighter& attacker, const Fighter& victim) const;
    bool TrySpendAmmo(Fighter& fighter, int weaponId);
    bool HasEnemies(const Fighter& fighter) const;
    std::optional<AttackTime> ReserveAttackTime(Fighter& attacker, int weaponId);
    void RunAtAttackTime(AttackTime attackTime, Fighter& attacker, FighterAction action);
    void RunAtNextExplosionOf(Fighter& attacker, int victim, FighterAction action);
    bool IsValidShot(const game::UPDATE_FIRE& report) const;
    void BroadcastShot(Fighter& shooter, const game::UPDATE_FIRE& report);
    static void CountHits(Fighter& attacker, int weaponClass, std::size_t hits, std::size_t attacks);
    bool WearsArmour(const Fighter& fighter) const;
    void BroadcastDamage(const Fighter& victim, int attacker, int weaponId, int hitBox, int lostHealth);
    // Takes the damage off the victim's armour and health, and returns what his health has lost.
    int ReduceArmourAndHealth(
        Fighter& victim, int hitBox, double damage,
        QivData::DamageRules::AttackKind kind = QivData::DamageRules::AttackKind::Bullet) const;
    void BroadcastStat(const Fighter& fighter, game::eUserReplicationInfoType stat, int value);

    ServerContext& server_;
    Room& room_;
    engine::Random random_;
    std::vector<std::unique_ptr<Fighter>> fighters_;
    // Fighters who have lost their connection and may return, by account.
    std::map<std::int64_t, std::unique_ptr<Fighter>> disconnectedFighters_;
    Phase phase_ = Phase::Loading;
    int round_ = 0;                // counts all rounds that have started, also those that were restarted
    int roundsPlayed_ = 0;         // counts the rounds that have ended
    bool isMatchDecided_ = false;  // the last round has ended, but clients still show its result
    int score_[2] = {};            // by team
    int attackingTeam_ = 0;        // in bomb matches
    double matchStartedAt_ = 0;    // when the first round started
    double phaseEndsAt_ = 0;       // when the next round starts or the current one ends
    int pausedTimeLeft_ = 0;       // seconds that were left of the round when the match was paused
    std::map<int, DroppedWeapon> droppedWeapons_;  // by the id that messages contain
    int nextDropId_ = 1;
    std::set<int> brokenObjects_;      // numbers of the map's objects
    std::set<int> switchedOnObjects_;  // numbers of the map's objects that are switched on

private:
    void Initialise(std::function<void()> onEnd);
    MatchResults CreateResults();
    void SendResults(const MatchResults& results, Winner winner);
    void TellPlayersIfMatchDoesNotCount(const MatchResults& results,
                                        const std::vector<Fighter*>& contestants);
    std::vector<Fighter*> FightersWithoutObservers()
        const;  // all players but observers and disconnected ones
    Outcome OutcomeFor(const Fighter& fighter, Winner winner) const;
    PlayerMovement::MoveResult MoveIfReachable(Fighter& fighter, const glm::vec3& position) const;
    void RetryMove(Fighter& fighter, const game::UPDATE_VELOCITY_ROTATION& report);
    void BroadcastMovement(Fighter& fighter, const game::UPDATE_VELOCITY_ROTATION& report, double delay,
                           Connection::Delivery delivery);

    // ---- rounds ----
    void BroadcastScores();
    void BroadcastPreparation();
    void BroadcastRoundEnd(int winningTeam, RoundEndReason reason);
    void RespawnAll();
    void StartPlaying();
    void ContinueAfterRound();
    void RepeatTimeLeft();
    float DistanceToNearestEnemy(const Fighter& fighter, const SpawnPoint& point) const;
    const SpawnPoint& ChooseSpawnPoint(const Fighter& fighter, int spawnPointKind);
    void MoveToSpawnPoint(Fighter& fighter);
    bool IsValidPosition(const glm::vec3& position) const;

    // ---- joining and leaving ----
    int ChooseIndex(int team, const Fighter* returning) const;
    std::unique_ptr<Fighter> TakeDisconnectedFighter(const Player& player, int newTeam);
    int ItemInHand(const Fighter& fighter) const;
    static void SendOwnInfo(const Fighter& recipient);
    static void SendPlayerInfo(const Fighter& fighter, Player& recipient);
    void AnnounceJoiner(const Fighter& joiner);
    game::ANS_INTRUSION_LOADING_END JoinAnswerFor(const Player& joiner) const;
    void SendTimeLeft(Player& player) const;
    game::DropItem MakeDropItem(int dropId, const DroppedWeapon& weapon) const;
    static game::SYNC_THROW_GRENADE GrenadeThrownMessage(const Fighter& thrower,
                                                         const game::UPDATE_THROW_GRENADE& report);
    static game::SYNC_USE_OBJECT ObjectSwitchedMessage(int objectNumber, bool isOn);
    std::optional<int> TeamWithSeatFor(const Player& player, const Fighter& disconnected) const;
    void StartWhenAllHaveLoaded();
    void RemoveSlowLoaders(double deadline);
    bool IsWaitingPointless(const std::vector<Player*>& loadingPlayers) const;
    void RemoveFromLoading(const std::vector<Player*>& loadingPlayers);
    enum class LeaveResult {
        KeepFighter,  // until the player returns, or is rewarded at the end of the match
        Defeat,       // the player has lost
        Nothing
    };
    LeaveResult ResultOfLeaving(const Fighter& fighter, bool mayReturn) const;
    static bool MayReturn(const Fighter& fighter);
    void BroadcastLeaving(const Fighter& leaver, bool mayReturn);
    void HandleLeaving(Fighter& leaver, bool hasLostConnection);
    void ContinueWithoutLeaver();
    void RemoveFighter(Fighter& fighter, bool mayReturn);
    void KeepForReturnOrReward(std::unique_ptr<Fighter> fighter);
    void AwaitReturn(Fighter& disconnected);
    void ResumeSoon();
    void ResumePausedMatch();
    enum class NextStep { GoOn, Pause, End };
    NextStep NextStepWithoutOpponents() const;
    bool EndOrPauseWithoutOpponents();
    void Pause();

    // ---- weapons and attacks ----
    struct BulletHit {
        int victim = 0;  // the victim's fighter index
        int hitBox = 0;
        double damage = 0;
    };
    struct DroppedAmmo {
        int magazine = 0, reserve = 0;  // rounds
    };
    std::set<const Fighter*> FindVisibleEnemiesHit(const Fighter& shooter,
                                                   const game::UPDATE_FIRE& report) const;
    std::vector<BulletHit> FindValidHits(const Fighter& shooter, const WeaponData& weapon,
                                         const game::UPDATE_FIRE& report) const;
    void CarryOutShot(Fighter& shooter, const game::UPDATE_FIRE& report, const std::vector<BulletHit>& hits);
    Fighter* FindEnemy(const Fighter& attacker, int index) const;
    bool CanReachWithKnife(const Fighter& attacker, const Fighter& victim, double range) const;
    std::optional<double> KnifeDamage(const Fighter& attacker, const WeaponData& knife,
                                      const game::UPDATE_KNIFE_ATTACK& report);
    void ApplyExplosion(Fighter& shooter, const game::UPDATE_EXPLOSION_LAUNCHER& report);
    void ApplyKnifeAttack(Fighter& attacker, const game::UPDATE_KNIFE_ATTACK& report,
                          std::optional<double> damage);
    int CharacterOf(const Account& account, const std::vector<Item>& ownedItems) const;
    std::vector<int> ItemsBySlot(const std::vector<std::int64_t>& chosenUidsBySlot,
                                 const std::vector<Item>& ownedItems) const;
    int ItemOrStarterItemIfExpired(int slot, const Item& chosenItem, const std::vector<Item>& ownedItems,
                                   const std::vector<int>& itemsBySlot) const;
    int ReplaceIfExpired(const Item& item, const std::vector<Item>& ownedItems,
                         const std::function<bool(int starter)>& canReplace) const;
    bool IsOfClass(int item, int weaponClass) const;
    std::optional<int> FirstWeaponOfClass(int weaponClass) const;
    void EnsureWeaponOfClass(int weaponClass, std::vector<int>& itemsBySlot) const;
    bool IsLauncher(int weaponId) const;
    bool CanFireFrom(const Fighter& shooter, const glm::vec3& position) const;
    void BroadcastLaunch(const Fighter& shooter, int weaponId, const glm::vec3& start,
                         const glm::vec3& target);
    void LaunchProjectile(Fighter& shooter, int weaponId, const glm::vec3& start, const glm::vec3& target);
    std::vector<std::int16_t> OnlyPresentFighters(const std::vector<std::int16_t>& indices) const;
    void BroadcastExplosion(const Fighter& shooter, const glm::vec3& explosionPosition,
                            const std::vector<std::int16_t>& victims);
    bool IsBehindWall(const Fighter& victim, const glm::vec3& explosionPosition, const Fighter& attacker,
                      const WeaponData& weapon) const;
    double ExplosionDamageTo(const Fighter& victim, const glm::vec3& explosionPosition,
                             const Fighter& attacker, const WeaponData& weapon) const;
    void DamageByExplosion(Fighter& attacker, int weaponId, const glm::vec3& explosionPosition,
                           int victimIndex);
    void RetryDamageAtNextExplosion(Fighter& attacker, int weaponId, const glm::vec3& explosionPosition,
                                    int victimIndex);
    const QivData::CostumeTable::Info* ArmourAt(const Fighter& fighter, eEquipSlot slot) const;
    QivData::DamageRules::AttackKind AttackKindOf(int weaponId) const;
    void Kill(Fighter& victim, Fighter& attacker, int weaponId, int hitBox);
    game::DropItem DropWeaponOnDeath(const Fighter& victim);
    void CountDeath(Fighter& victim, Fighter& attacker, Fighter* assister, int weaponId, int hitBox);
    void CountKill(Fighter& attacker, int weaponId, int hitBox);
    void CountAssist(Fighter& assister);
    void CountSpecialKills(Fighter& attacker, int hitBox);
    Fighter* FindAssister(const Fighter& victim, const Fighter& attacker) const;
    static game::SYNC_DROP_ITEM WeaponDroppedMessage(const Fighter& fighter,
                                                     const game::UPDATE_DROP_ITEM& report, int dropId,
                                                     int droppedWeaponId);
    void AddDroppedWeapon(int dropId, DroppedWeapon weapon);
    static DroppedAmmo LimitDroppedAmmo(const game::UPDATE_DROP_ITEM& report, const EquipWeaponInfo& weapon,
                                        int remainingAmmo);
    bool CanPickUp(const Fighter& fighter, const DroppedWeapon& weapon, int slot) const;
    EquipWeaponInfo ReplaceWeapon(Fighter& fighter, int slot, const DroppedWeapon& dropped) const;

    std::function<void()> onEnd_;
    // Delayed actions hold weak pointers to this, so that none runs after the match has been destroyed.
    std::shared_ptr<bool> lifetime_ = std::make_shared<bool>(true);
    bool wasFirstKillCounted_ = false;  // the first kill of the match has been counted
    // Whether a player who has left the match had a score. A match in which nobody has scored pays nothing.
    bool hasAnyLeaverScored_ = false;
    bool hasNoOpponents_ = false;                         // all players of one side have left
    std::set<std::int64_t> accountsWithRecordedOutcome_;  // accounts whose statistics contain this match
    std::size_t nextSpawnPointByKind_[5] = {};            // by SpawnPointKind
};

}  // namespace host
