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

inline constexpr int kNobody = -1;  // the value that stands for "no team" or "no fighter"
inline constexpr int kStandingPose = 0, kCrouchingPose = 1;  // values of Fighter::pose
// How far a player can be from an item that he picks up, or from the place where he drops one. In map units:
// a player is about 4 units tall.
inline constexpr float kItemReach = 15;
inline constexpr int kBombSlot = kWeaponSlotCount;  // the slot after the last weapon is for the bomb
inline constexpr int kFullHealth = QivServerCommon::Protocol::Define::GameDefine::DEFAULT_CHARACTER_HEALTH;
inline constexpr int kFullArmour = 100;
// Damage by explosions and falls also counts as a hit on the body.
inline constexpr int kBodyHitBox = static_cast<int>(eHitBoxType::Body);

// The shortest time between two shots, and that for a reload, in seconds. If a client reports shorter times,
// the server delays the next shot.
double MinShotInterval(const WeaponData& weapon);
double MinReloadTime(const WeaponData& weapon);

// A thrown grenade, or what a launcher has fired. The client reports where the projectile explodes and whom
// it hits. The server accepts the report only if the reported position is in the explosion area: that is
// everything around a line through some points, or around a single point.
struct Projectile {
    int weaponId = 0;                               // item id
    std::vector<glm::vec3> explosionAreaPath = {};  // the path's points, or the centre of the area
    glm::vec3 explosionAreaRadius{};                // the largest distance from that path, along each axis
    double explodesAt = 0;                          // the earliest time of the explosion
    std::set<int> damagedVictims = {};              // players and monsters that this explosion has damaged
    // Players and monsters whose damage was reported before the projectile could explode. These reports are
    // handled again when it explodes.
    std::set<int> awaitedVictims = {};
    std::optional<glm::vec3> reportedExplosion = {};  // null until the client reports a damaged player
    bool hasExploded = false;                         // the other clients have shown the explosion

    bool IsFuseBurning(double now) const { return explodesAt - now > 0.001; }
    bool HasExplodedAt(const glm::vec3& position) const;
    bool CanExplodeAt(const glm::vec3& position, double now, float extraTolerance = 0) const;
};

// How a player has used one of his weapons.
struct WeaponState {
    double nextAttackAt = 0;     // the earliest time of the next attack
    int shotsSinceReload = 0;    // shots with the current magazine
    double reloadStartedAt = 0;  // 0 if the weapon isn't being reloaded
};

struct Fighter : PlayerMovement {
    Player* player = nullptr;  // null while the player is disconnected
    int index = 0;             // the player's number in the match
    int team = 0;
    UserEquipData loadout;  // character, weapons and clothes
    bool isLoaded = false;  // whether the player's client has loaded the map
    bool isAlive = false;
    int health = 0, armour = 0;
    double invulnerableUntil = 0;

    // ---- reported by the player's client ----
    QivServerCommon::BaseProtocol::float4 rotation;
    int pose = 0;
    bool isMoving = false;
    int lastMoveNumber = 0;  // number of the newest position that was reported, counted from 1
    // False from a spawn until the client selects a weapon, which shows that the client has handled the
    // spawn.
    bool hasConfirmedSpawn = true;
    int lastMeleeAttack = 0;     // the kind of attack, see WeaponData::MeleeDamage()
    double lastGameFrameAt = 0;  // when the last UPDATE_GAME_FRAME of the client arrived
    // Seconds from the last UPDATE_GAME_FRAME, which the server answers with SYNC_PING, to the UPDATE_PONG
    // with which the client answers the ping.
    double roundTripTime = 0;

    // ---- weapons ----
    std::vector<EquipWeaponInfo> weapons;     // sorted by slot
    int activeSlot = 0;                       // the slot of the weapon in the player's hands
    std::map<int, int> ammo;                  // all rounds of each weapon, including those in its magazine
    std::map<int, int> magazineAmmo;          // rounds in the magazine, by weapon
    std::map<int, WeaponState> weaponStates;  // by weapon
    int lastUsedWeapon = 0;
    double lastReservedAttackAt = 0;  // with any weapon; can be in the future
    std::vector<Projectile> projectiles;

    // ---- counters ----
    int kills = 0, deaths = 0, assists = 0;
    int bombActions = 0;       // bombs that the player has planted or defused
    double lastKillAt = -100;  // long before the match, so that the first kill is no double kill
    int multiKillCount = 0;    // kills in quick succession
    int killStreak = 0;        // kills since the last spawn
    int selfKillsInARow = 0;   // how often in a row the player has killed himself or a team mate
    std::array<int, kWeaponSlotCount> killsBySlot{};  // kills by the slot of the weapon
    // What this match adds to the account's statistics, see Account::statistics and
    // Account::weaponStatistics.
    std::vector<int> stats = std::vector<int>(24), attackStats = std::vector<int>(15);
    // The accounts of the last two attackers. If the last one kills this player, the one before him gets an
    // assist. These aren't fighter indices, because an index is reused when a player leaves.
    std::int64_t lastAttackerAccount = 0, assistCandidateAccount = 0;

    // ---- raids ----
    double revivalDeadline = 0;  // until when a dead player can pay for his revival; 0 if he can't
    // In the first stage of a raid, a player pays all of his points if he opens a box that nobody has opened
    // before. Whether this player has done so.
    bool hasSpentPointsOnBox = false;

    // ---- connection ----
    std::optional<double> joinedAt;  // null while the player is disconnected
    double earlierPlayTime = 0;      // seconds that the player was in the match before a disconnect
    int disconnects = 0;             // how often the player has lost the connection
    double disconnectedAt = 0;
    double returnExpectedUntil = 0;  // until when the other players wait for this disconnected one
    bool hasDeclinedRejoin = false;  // the disconnected player has joined another room, and doesn't return

    double PlayTime(double now, double matchDuration) const {
        return earlierPlayTime + (joinedAt ? std::min(now - *joinedAt, matchDuration) : 0);
    }
    bool IsObserver() const { return team == kObserverTeam; }
    int Score() const { return QivData::DamageRules::Score(kills + bombActions, assists); }
    // Whether this fighter has a better place in the list of results: by kills, deaths and assists.
    bool IsRankedBefore(const Fighter& other) const {
        return std::tuple(-kills, deaths, -assists) < std::tuple(-other.kills, other.deaths, -other.assists);
    }

    double NetworkDelay() const;

    // ---- functions for weapons; `weaponId` is a weapon's item id ----
    const EquipWeaponInfo* WeaponInSlot(int slot) const;    // null if the slot is empty
    const EquipWeaponInfo* FindWeapon(int weaponId) const;  // null if the player doesn't carry it
    const EquipWeaponInfo* FirstGun() const;                // null if the player has only knives and grenades
    int ActiveWeaponId() const;                             // 0 if the slot in use is empty
    void SetWeapon(const EquipWeaponInfo& weapon);          // replaces the old weapon in that slot
    void RefillAmmo();                                      // fills all weapons
    bool TrySpendAmmo(int weaponId, const WeaponData& weapon);  // false if the player can't attack with it
    void StartReload(const WeaponData& activeWeapon, double now);
    void FinishReload(const WeaponData& activeWeapon);
    // Returns the time of the weapon's last shot. That can be in the future, because the server delays some
    // shots: see ReserveAttackTime().
    double LastScheduledShotTime(int weaponId, const WeaponData& weapon) const;
    // Reserves the next time at which the weapon can attack. Returns the seconds until then, or null if the
    // attack must be ignored. The enemies see the attacker at his current position from `visibleToEnemiesAt`.
    std::optional<double> ReserveAttackTime(int weaponId, const WeaponData& weapon, int magazineSize,
                                            double visibleToEnemiesAt, double now);

    // ---- functions for projectiles; `victim` is a fighter's index or a monster's number ----
    // Both remember a projectile, to check the explosion that the client reports later.
    void RememberThrownGrenade(int weaponId, const WeaponData& weapon, const glm::vec3& velocity, double now);
    void LaunchProjectile(int weaponId, const WeaponData& weapon, std::vector<glm::vec3> path, double now);
    // Finds a projectile that can have exploded at that position and hasn't damaged this victim yet, and
    // records the victim as damaged by it. Returns false if there is none.
    bool TryRecordExplosionHit(int weaponId, const glm::vec3& explosionPosition, int victimIndex, double now);
    // Returns a projectile that can have exploded near the victim and hasn't damaged him yet, or null. For
    // reports that don't contain the position of the explosion.
    Projectile* FindProjectileThatCanDamage(const glm::vec3& victimPosition, int victim, double now);
    // Returns a projectile that can explode at that position, and whose explosion the other clients haven't
    // shown yet, or null.
    Projectile* FindProjectileToExplode(int weaponId, const glm::vec3& explosionPosition, double now);
    // Delays the victim's damage until the next projectile explodes. Returns the seconds until then, or null
    // if no fuse is burning.
    std::optional<double> AwaitExplosion(int victim, double now);

private:
    void DelayAttackIfWeaponChanged(WeaponState& state, int weaponId);
    static void ReloadIfDue(WeaponState& state, const WeaponData& weapon, int magazineSize, double now);
    static glm::vec3 LongestThrowOffset(const glm::vec3& velocity);
    Projectile* FindProjectileForHit(int weaponId, const glm::vec3& explosionPosition, int victimIndex,
                                     double now);
    void AddProjectile(Projectile projectile, const WeaponData& weapon, double now);
};

}  // namespace host
