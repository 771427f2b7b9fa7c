// A player in a match: his position, weapons, ammunition, projectiles and counters.
//
// Clients report what their players do. The server accepts what is possible by the weapon's table row and the
// speed of a player. The checks are lenient, because messages can arrive late and many at once, and honest
// players must never notice them.
#pragma once

#include <array>
#include <glm/vec3.hpp>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "client/data/tables/damage_rules.h"
#include "client/net/protocol/game_define.h"
#include "client/net/protocol/room_info.h"
#include "host/match/player_movement.h"
#include "host/players.h"
#include "host/room.h"

namespace host {

using QivServerCommon::BaseProtocol::EquipWeaponInfo;
using QivServerCommon::LobbyProtocol::UserEquipData;
using WeaponData = QivData::WeaponInfo::Info;  // a row of the weapon table

inline constexpr int kNobody = -1;          // instead of a fighter's index or a team
inline constexpr int kCrouchingPose = 1;    // a value of Fighter::pose
inline constexpr float kItemDistance = 15;  // from which a player can pick up an item, or drop it to
inline constexpr int kFullHealth = QivServerCommon::Protocol::Define::GameDefine::DEFAULT_CHARACTER_HEALTH;
inline constexpr int kFullArmour = 100;
inline constexpr int kBodyHitBox = static_cast<int>(eHitBoxType::Body);  // also for explosions and falls

// The shortest times that the server accepts, in seconds.
double MinShotInterval(const WeaponData& weapon);
double ReloadTime(const WeaponData& weapon);

// A thrown grenade, or what a launcher has fired. The client reports where it explodes and whom it hits.
struct Projectile {
    int item = 0;
    std::vector<glm::vec3> path = {};         // the projectile can explode near this path …
    glm::vec3 tolerance{};                    // … up to this distance from it, by axis
    double explodesAt = 0;                    // at the earliest
    std::set<int> damagedVictims = {};        // indices of fighters who have got their damage
    std::set<int> awaitedVictims = {};        // fighters whose damage waits for the explosion
    std::optional<glm::vec3> explosion = {};  // the position that was reported; null before
    bool isExplosionShown = false;            // on the other clients

    bool IsFuseBurning(double now) const { return explodesAt - now > 0.001; }
    bool CanExplodeAt(const glm::vec3& position, double now, float extraTolerance = 0) const;
};

// How a player has used one of his weapons.
struct WeaponState {
    double nextShotAt = 0;       // the earliest time
    int shotsSinceReload = 0;    // with this magazine
    double reloadStartedAt = 0;  // 0: he isn't reloading
};

struct Fighter : PlayerMovement {
    Player* player = nullptr;  // null while he is disconnected
    int index = 0;             // the player's number in the match
    int team = 0;
    UserEquipData loadout;  // character, weapons and clothes
    bool isLoaded = false;  // the player's client has loaded the map
    bool isAlive = false;
    int health = 0, armour = 0;
    double invulnerableUntil = 0;

    // ---- what his client has reported ----
    QivServerCommon::BaseProtocol::float4 rotation;
    int pose = 0;
    bool isMoving = false;
    int positionUpdates = 0;        // counts them
    bool hasConfirmedSpawn = true;  // after a spawn, his client selects a weapon
    int lastMeleeAttack = 0;        // the kind of attack, see WeaponData::MeleeDamage()
    double lastRaidFrame = 0;       // when his client last sent UPDATE_GAME_FRAME in a raid …
    double raidPing = 0;            // … and how long it took to respond to the ping that followed

    // ---- weapons ----
    std::vector<EquipWeaponInfo> weapons;     // by slot
    int activeSlot = 0;                       // the slot of the weapon in the player's hands
    std::map<int, int> ammo;                  // all rounds that are left, by weapon …
    std::map<int, int> magazineAmmo;          // … and how many of them are in the magazine
    std::map<int, WeaponState> weaponStates;  // by weapon
    int lastFiredWeapon = 0;
    double lastShotAt = 0;
    std::vector<Projectile> projectiles;

    // ---- counters ----
    int kills = 0, deaths = 0, assists = 0;
    int bombActions = 0;  // bombs planted or defused
    double lastKillAt = -100;
    int multiKills = 0;                           // kills in quick succession
    int killStreak = 0;                           // kills since he has spawned
    int selfKillsInARow = 0;                      // mates count, too
    std::array<int, kWeaponSlots> killsBySlot{};  // by the slot of the weapon
    // What this match adds to the counters of his account, see host::Record and Account::weaponLog.
    std::vector<int> baseLog = std::vector<int>(24), weaponLog = std::vector<int>(15);
    // The accounts of the last two who have damaged him. Indices would be wrong after one of them has left.
    std::int64_t lastAttacker = 0, previousAttacker = 0;

    // ---- raids ----
    double revivalDeadline = 0;        // until then he can pay for his revival; 0: he can't
    bool hasSpentPointsOnBox = false;  // in the first stage, a box costs all of a player's points

    // ---- connection ----
    std::optional<double> joinedAt;  // null while he is disconnected
    double earlierPlayTime = 0;      // seconds that he played before a disconnect
    int disconnects = 0;
    double disconnectedAt = 0;
    double awaitedUntil = 0;  // the other players wait this long for him
    bool hasGivenUp = false;  // the player has joined another room, and doesn't return

    double PlayTime(double now, double matchDuration) const {
        return earlierPlayTime + (joinedAt ? std::min(now - *joinedAt, matchDuration) : 0);
    }
    bool IsObserver() const { return team == kObserverTeam; }
    int Score() const { return QivData::DamageRules::Score(kills + bombActions, assists); }
    // Sorts the list of results: the smallest value is the best.
    auto RankingKey() const { return std::tuple(-kills, deaths, -assists); }

    double NetworkDelay() const;

    // ---- functions for weapons; `item` is a weapon's item id ----
    const EquipWeaponInfo* WeaponInSlot(int slot) const;    // null if it is empty
    const EquipWeaponInfo* FindWeapon(int item) const;      // null if he doesn't carry it
    int ActiveWeaponId() const;                             // 0: his hands are empty
    void SetWeapon(const EquipWeaponInfo& weapon);          // replaces the one in its slot
    void RefillAmmo();                                      // fills all weapons
    bool ConsumeRound(int item, const WeaponData& weapon);  // false if he can't use the weapon
    void StartReload(const WeaponData& activeWeapon, double now);
    void FinishReload(const WeaponData& activeWeapon);
    // Returns the seconds until a reported shot is fired, or null if it must be ignored. It isn't fired
    // before the other players see him where he shoots, at `visibleAt`.
    std::optional<double> ScheduleShot(int item, const WeaponData& weapon, int magazineSize, double visibleAt,
                                       double now);

    // ---- functions for projectiles; `victim` is a fighter's index or a monster's number ----
    void ThrowGrenade(int item, const WeaponData& weapon, const glm::vec3& force, double now);
    void LaunchProjectile(int item, const WeaponData& weapon, std::vector<glm::vec3> path, double now);
    // Whether one of his projectiles can have exploded there, and hasn't damaged the victim yet. It has then.
    bool DamagesByExplosion(int item, const glm::vec3& explosion, int victim, double now);
    // The same if only the victim's position is known. Returns null if there is no such projectile.
    const Projectile* FindExplosionNear(const glm::vec3& victimPosition, int victim, double now);
    // Returns the seconds until the next explosion that the victim's damage doesn't wait for yet, or null.
    std::optional<double> AwaitExplosion(int victim, double now);

private:
    void AddProjectile(Projectile projectile, const WeaponData& weapon, double now);
};

}  // namespace host
