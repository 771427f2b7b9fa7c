// Who takes part in a match, and bounds for what his client says.
//
// A client is believed as far as it can be true, by a weapon's row and by how fast one runs. Messages may
// come late and many at once, and an honest player must notice nothing of all this.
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

namespace host {

using QivServerCommon::BaseProtocol::EquipWeaponInfo;
using QivServerCommon::LobbyProtocol::UserEquipData;
using Weapon = QivData::WeaponInfo::Info;  // its row

inline constexpr int kNobody = -1;
inline constexpr int kDucks = 1;         // of poses
inline constexpr float kDropReach = 15;  // from him to where a thing was dropped: it has rolled
inline constexpr int kFullHealth = QivServerCommon::Protocol::Define::GameDefine::DEFAULT_CHARACTER_HEALTH;
inline constexpr int kFullArmour = 100;
inline constexpr int kBody = static_cast<int>(eHitBoxType::Body);  // also for what hits all over

double ShotInterval(const Weapon& weapon);  // seconds until it can be used again
double ReloadTime(const Weapon& weapon);

// A grenade, or whatever else goes off later.
struct Projectile {
    int item = 0;
    std::vector<glm::vec3> path = {};        // it comes past there …
    glm::vec3 tolerance{};                   // … and goes off no farther from it, each way
    double explodesAt = 0;                   // it does so, or later
    std::set<int> hurt = {}, awaited = {};   // by it; and whom it is to hurt once it goes off
    std::optional<glm::vec3> exploded = {};  // there
    bool isSeen = false;                     // its explosion

    bool Burns(double now) const { return explodesAt - now > 0.001; }
    bool CanExplodeAt(const glm::vec3& place, double now, float beside = 0) const;
};

// A weapon as he uses it.
struct WeaponState {
    double nextShotAt = 0;  // not before then
    int shots = 0;          // since its magazine was full
    double loads = 0;       // since then
};

// One who takes part.
struct Fighter : PlayerMovement {
    Player* player = nullptr;
    int index = 0, team = 0;
    UserEquipData kit;
    std::vector<EquipWeaponInfo> weapons;
    int activeSlot = 0;         // in his hand
    bool knowsOfReturn = true;  // his client: it takes up a weapon then
    bool isLoaded = false, isAlive = false;
    int health = 0, armour = 0;
    QivServerCommon::BaseProtocol::float4 look;  // as his client said last
    int pose = 0;                                // the same
    bool moves = false;                          // the same
    int steps = 0;                               // how often his client has said where he is
    double invulnerableUntil = 0;                // after he came back
    std::map<int, int> ammo;                     // left, by weapon …
    std::map<int, int> magazineAmmo;             // … and how many of them are in its magazine
    std::map<int, WeaponState> weaponStates;     // by weapon
    int lastGun = 0;                             // that he has fired …
    double lastShot = 0;                         // … when
    std::vector<Projectile> projectiles;
    int kills = 0, deaths = 0, assists = 0;
    int bombs = 0;  // planted or defused
    double lastKill = -100;
    int killsInARow = 0, killsInALife = 0;
    int selfKillsInARow = 0;                      // deaths by his own doing, one soon after the other
    std::array<int, kWeaponSlots> killsBySlot{};  // of the weapon
    std::vector<int> baseLog = std::vector<int>(24), weaponLog = std::vector<int>(15);  // what is added
    std::int64_t lastAttacker = 0, attackerBefore = 0;  // accounts: somebody new may get a leaver's number
    double revivalDeadline = 0;                         // whether he gets up again
    double lastFrame = 0;                               // when his client last said how far his raid is …
    double lag = 0;                                     // … and how long it then took to answer
    bool hasPaidForBox = false;                         // there, with all his points
    std::optional<double> since;                        // he is here …
    double played = 0;                                  // … and was for so many seconds before
    int breaks = 0;                                     // of his line
    double leftAt = 0;                                  // when it had broken for good …
    double awaitedUntil = 0;                            // … and how long the others wait for him
    bool isElsewhere = false;                           // since then: nothing leads him back any more
    int blow = 0;                                       // the last of his blade, as its row counts them

    double Played(double now, double lasted) const {  // seconds, of those that the match has lasted
        return played + (since ? std::min(now - *since, lasted) : 0);
    }
    int Score() const { return QivData::DamageRules::Score(kills + bombs, assists); }
    // Who is less stands higher on the list that everybody sees at the end.
    auto Rank() const { return std::tuple(-kills, deaths, -assists); }

    double NetworkDelay() const;

    // ---- what he has in his hands ----
    const EquipWeaponInfo* WeaponIn(int slot) const;
    const EquipWeaponInfo* Holds(int item) const;
    int ActiveWeaponId() const;                // an item, or 0
    void Take(const EquipWeaponInfo& weapon);  // in place of what he had there
    void RefillAmmo();                         // all that he has
    bool Use(int item, const Weapon& weapon);  // its next round; answers whether there is one
    void StartReload(const Weapon& inHand, double now);
    void FinishReload(const Weapon& inHand);
    // The seconds until a shot that has arrived comes out; none if that would be too late.
    std::optional<double> ScheduleShot(int item, const Weapon& weapon, int magazine, double arrives,
                                       double now);

    // ---- what he has thrown or launched ----
    void Throw(int item, const Weapon& weapon, const glm::vec3& force, double now);
    void Launch(int item, const Weapon& weapon, std::vector<glm::vec3> way, double now);
    bool Explodes(int item, const glm::vec3& place, int victim, double now);
    const Projectile* ExplodedNear(const glm::vec3& place, int victim, double now);
    std::optional<double> TimeToExplosion(int victim,
                                          double now);  // the seconds until then; none if nothing burns

private:
    void Add(Projectile one, const Weapon& weapon, double now);
};

}  // namespace host
