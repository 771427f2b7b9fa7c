// A match: who takes part, who hits whom, and who wins. Clients say what they do and see; this keeps the
// score. Each mode is a class of its own, with what it does differently.
//
//     match.cpp           its rounds, its end, and what is only passed on
//     match_joining.cpp   who comes, leaves, loses his line and comes back
//     match_weapons.cpp   shots, stabs and grenades, and what lies about
#pragma once

#include <optional>

#include "client/net/protocol/belongings.h"
#include "client/net/protocol/match_phase.h"
#include "engine/core/random.h"
#include "host/bonus.h"
#include "host/match/fighter.h"
#include "host/match/messages.h"
#include "host/realm.h"
#include "host/room.h"

namespace host {

game::InGamePos Falling(const glm::vec3& place);  // straight down

class MatchResults;

class Match {
public:
    Match(Realm& realm, Room& room) : realm_(realm), room_(room) {}
    virtual ~Match() = default;

    // The match that the room's rules ask for, with everybody who is in the room. `onOver` may destroy it.
    static std::unique_ptr<Match> In(Room& room, Realm& realm, std::function<void()> onOver);

    virtual void Announce() {}  // what clients have to know before they load
    Fighter* Find(const Player& player) const;
    int WhyNotJoin(const Player& player) const;  // a result code, 0 if he can still come
    virtual int Progress() const = 0;            // the round, or seconds
    UserEquipData KitOf(const Player& player) const;
    std::vector<UserEquipData> Kits() const;  // in the order of the room's seats
    // With something from his pocket: heals himself, or gets a fallen mate up. Answers whether it helped.
    bool Help(Fighter& from, int index, const QivData::ConsumableInfo::Info& use);
    int HealthOf(int index) { return At(index) ? At(index)->health : 0; }

    // ---- coming and going ----
    void Leave(Player& player, bool mayReturn = false);
    // For somebody who has lost his line here: none if he hasn't, or if there is no place left for him.
    std::optional<int> TeamToReturnTo(const Player& player) const;
    void WaitFor(const Player& player);   // he is on his way back
    virtual void Forget(Player& player);  // he doesn't want it back
    int ReservedSeats(int team) const;    // places, for those who are awaited and aren't in the room yet
    bool IsSomebodyAwaited() const;       // of those who have lost their lines
    // What the client of somebody who comes late has to load: everybody, with what he wears.
    virtual std::vector<game::PlayerLoadingInfo> Brief(Player& late);
    // Somebody whose client has loaded comes into the running match.
    virtual game::ANS_INTRUSION_LOADING_END Join(Player& player, int team);

    // ---- what clients say ----
    void Enter(Fighter& from, const game::UPDATE_ENTER_WORLD& notice);
    void EndLoading(Fighter& from, const game::UPDATE_LOADING_END& notice);
    void Move(Fighter& from, const game::UPDATE_VELOCITY_ROTATION& notice);
    void ChangePose(Fighter& from, const game::UPDATE_PLAYER_POS_STATE& notice);
    void Animate(Fighter& from, const game::UPDATE_SYNC_GV_ANIM_TYPE& notice);
    void Zoom(Fighter& from, const game::UPDATE_USER_ZOOM_STEP& notice);
    void Reload(Fighter& from, const game::UPDATE_RELOAD& notice);
    void EndReload(Fighter& from, const game::UPDATE_RELOAD_FINISH& notice);
    void ChangeWeapon(Fighter& from, const game::UPDATE_CHANGE_WEAPON_SLOT& notice);
    virtual void Fire(Fighter& from, const game::UPDATE_FIRE& notice);
    void Stab(Fighter& from, const game::UPDATE_KNIFE_ATTACK& notice);
    void Throw(Fighter& from, const game::UPDATE_THROW_GRENADE& notice);
    void HitByGrenade(Fighter& from, const game::UPDATE_HIT_GRENADE& notice);
    void FireLauncher(Fighter& from, const game::UPDATE_FIRE_LAUNCHER& notice);
    void BlowUp(Fighter& from, const game::UPDATE_EXPLOSION_LAUNCHER& notice);
    void Fall(Fighter& from, const game::UPDATE_SUICIDE& notice);
    void Call(Fighter& from, const game::UPDATE_RADIO_MESSAGE& notice);
    void Drop(Fighter& from, const game::UPDATE_DROP_ITEM& notice);
    virtual game::ANS_GET_DROP_ITEM PickUp(Fighter& from, const game::REQ_GET_DROP_ITEM& asked);
    void Break(Fighter& from, const game::UPDATE_BREAK_OBJECT& notice);
    void MoveThing(Fighter& from, const game::UPDATE_USE_OBJECT& notice);

protected:
    using Phase = game::MatchPhase;
    struct Dropped {
        int item = 0, magazine = 0, spare = 0;
        std::optional<glm::vec3> place;  // none: where the map has it
        double until = 0;                // it lies there
    };

    // ---- where modes differ ----
    virtual void Begin() { BeginRound(); }
    virtual void Introduce(const Fighter& newcomer);  // tells him who he is, and who else plays
    virtual bool AreEnemies(const Fighter& a, const Fighter& b) const { return a.team != b.team; }
    virtual bool Allows(const Weapon& weapon) const;
    virtual int StartsFor(const Fighter& fighter) const { return fighter.team; }  // a kind of start point
    virtual void PrepareRound() {}                   // what a round has besides players
    virtual int Carrier() const { return kNobody; }  // of the bomb
    virtual void OnDeathOrLeave(Fighter&) {}         // he dies or leaves
    virtual void HasLeft(int /*index*/) {}
    virtual void BroadcastDisconnect(const Fighter& fighter) { BroadcastPlayerLeft(fighter); }  // of his line
    virtual bool LosesRound() const { return false; }  // with his line: else one could get out of any
    virtual int RoundTime() const { return room_.info.RO.GT; }
    virtual bool CanRaise() const { return true; }  // with something from the pocket
    virtual void Hurt(Fighter& victim, Fighter& attacker, double damage, int weapon, int node);
    virtual void Die(Fighter& victim);  // by his own doing
    virtual void OnKill(Fighter& /*victim*/, Fighter& /*attacker*/) { CheckForWinner(); }
    virtual void ChangeSides() {}     // after a round
    virtual void CheckForWinner() {}  // whether one has lost
    virtual void TimeIsUp() {}
    virtual void BroadcastTimeLeft();                      // how much is left
    virtual bool EndsSoon() const = 0;                     // too soon for anybody to join
    virtual void Equip(Fighter& fighter);                  // who comes, or comes back
    virtual void OnLateJoin(const Fighter& /*joiner*/) {}  // he has come late, and hears the rest next
    virtual std::optional<int> WinnerIfAlone() const;      // none while there is somebody to fight
    virtual bool HasWon(const Fighter& fighter, int winner) const { return fighter.team == winner; }
    virtual int WinnerFor(const Fighter& /*viewer*/, int winner) const { return winner; }
    virtual int ScoreForGain() const { return kScoreForGain; }
    virtual double LosersPart() const { return 0; }  // of what a victory brings
    // Where an account's record counts a victory; none: he has met no players.
    virtual std::vector<int> WinsAt() const { return {kMatchesWon, kTeamMatchesWon}; }
    virtual std::vector<Gift> RewardOf(const Fighter&, bool /*hasWon*/) const { return {}; }

    // ---- for all modes ----
    double Now() const { return realm_.timers.Now(); }
    template <engine::HasFields Push>
    void Broadcast(const Push& push, const Player* sender = nullptr,
                   Connection::Delivery weight = Connection::Delivery::Reliable) {
        const std::string json = engine::ToJson(push);
        for (const auto& fighter : fighters_)
            if (fighter->player != sender)
                fighter->player->Send(Hub::Game, Push::Fields().name, json, weight);
    }
    template <class Push, class Fill>
    void Relay(Fighter& from, const Fill& fill,
               Connection::Delivery weight = Connection::Delivery::Reliable) {
        Push push;
        push.charIndex = static_cast<std::int16_t>(from.index);
        fill(push);
        Broadcast(push, from.player, weight);
    }
    void After(double seconds, std::function<void()> action);  // not if the match is over by then
    void InThisRound(double seconds, std::function<void()> action);
    void InThisRound(double seconds, const Fighter& who, std::function<void(Fighter& still)> action);
    void InThisLife(double seconds, Fighter& who, std::function<void(Fighter& still)> action);  // 0: at once
    Fighter* At(int index) const;
    int Living(int team) const;

    // ---- rounds ----
    void BeginRound();
    void EndIn(double seconds, std::function<void()> end);  // what the round runs towards now
    int TimeLeft() const;
    void Spawn(Fighter& fighter);
    int Ahead() const;  // the team with the higher score, or kNobody
    void EndRound(int winner, int how);
    void End(int winner);   // a team, or the number of a player who fights for himself
    double Lasted() const;  // seconds

    // ---- coming and going ----
    Fighter& Add(Player& player, int team);
    void BroadcastPlayerLeft(const Fighter& fighter);
    bool IsAwaited(const Fighter& away) const;
    game::GameSnapshotInfo Snapshot() const;  // of the match, and of one who plays in it
    game::PlayerSnapshotInfo Snapshot(const Player& viewer, const Fighter& fighter) const;

    // ---- fighting ----
    const Weapon* WeaponRow(int item) const;
    EquipWeaponInfo Loaded(int slot, int item) const;
    Dropped Lying(int item, std::optional<glm::vec3> place) const;         // with all that it begins with
    void Arm(Fighter& fighter);                                            // with what he has brought
    std::vector<EquipWeaponInfo> WeaponsOf(const Fighter& fighter) const;  // the same
    void TakeInHand(Fighter& from, int slot);
    bool CanSee(const Fighter& from, const Fighter& victim) const;
    const Weapon* Use(Fighter& from, int item);  // none if he can't
    struct ShotTiming {
        double wait = 0;     // seconds until it comes out
        bool isSeen = true;  // his enemies have seen him get where he is
    };
    std::optional<ShotTiming> TimeShot(Fighter& from, int item);  // none if it doesn't come out
    void AtShotTime(ShotTiming turn, Fighter& from, std::function<void(Fighter& from)> shoot);
    void AtNextExplosion(Fighter& from, int victim, std::function<void(Fighter& from)> hurt);
    bool IsPossible(const game::UPDATE_FIRE& notice) const;
    void ShowFire(Fighter& shooter, const game::UPDATE_FIRE& notice);
    static void CountAttack(Fighter& from, int kind, std::size_t hits, std::size_t all);  // for his record
    bool IsArmoured(const Fighter& fighter) const;
    int ApplyDamage(Fighter& victim, int node, double damage,
                    QivData::DamageRules::AttackKind kind = QivData::DamageRules::AttackKind::Bullet) const;
    static game::SYNC_USER_REPLICATION_INFO CountOf(const Fighter& fighter,
                                                    game::eUserReplicationInfoType what, int value);
    void Count(const Fighter& fighter, game::eUserReplicationInfoType what, int value);

    Realm& realm_;
    Room& room_;
    engine::Random random_;
    std::vector<std::unique_ptr<Fighter>> fighters_;
    Phase phase_ = Phase::Loading;
    int round_ = 0;           // those that began anew counted again …
    int roundsPlayed_ = 0;    // … and only those that have ended
    bool isDecided_ = false;  // the last one has ended, and its end is shown
    int score_[2] = {};
    int attackers_ = 0;               // the team that plants, where there is a bomb
    double began_ = 0;                // the first round
    double ends_ = 0;                 // the wait for this round, then its time
    int leftWhenPaused_ = 0;          // of a round's time
    std::map<int, Dropped> dropped_;  // by number
    int nextDrop_ = 1;
    std::set<int> broken_, moved_;                                   // of the map's things: not as at first
    std::map<std::int64_t, std::unique_ptr<Fighter>> disconnected_;  // by account: they have lost their lines

private:
    void Open(std::function<void()> onOver);
    void KeepTime();
    std::size_t FarFromEnemies(const Fighter& fighter, const std::vector<SpawnPoint>& starts,
                               std::size_t& next) const;
    MatchResults Ending();  // as it would be now
    bool IsOnMap(const glm::vec3& place) const;

    // ---- coming and going ----
    void BeginWhenLoaded();
    void AwaitLoading(double until);
    void Await(Fighter& away);
    bool EndIfAlone();
    void Pause();

    // ---- fighting ----
    bool IsAtHand(const Fighter& from, const glm::vec3& start) const;
    void HurtByBlast(Fighter& from, int item, const glm::vec3& place, int index);
    const QivData::CostumeTable::Info* ArmourOf(const Fighter& fighter, eEquipSlot slot) const;
    void Kill(Fighter& victim, Fighter& attacker, int weapon, int node);
    void Remember(Fighter& attacker, int node);
    Fighter* HelperAgainst(const Fighter& victim, const Fighter& attacker) const;
    void LayDown(int number, Dropped thing);  // on the ground, for a while

    std::function<void()> onOver_;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>(true);
    bool isFirstKill_ = true;
    bool wasFought_ = false;   // by somebody who has left
    bool isForsaken_ = false;  // nobody is left to fight
    std::set<std::int64_t> recorded_;
    std::size_t nextStart_[5] = {};
};

}  // namespace host
