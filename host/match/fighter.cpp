#include "host/match/fighter.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"

namespace host {

namespace {

constexpr double kGrenadeFuse = 3;     // seconds from the throw to the explosion
constexpr double kMaxFlightTime = 12;  // seconds after which every projectile has exploded

// Returns the distance from a point to the line segment that begins at the origin and ends at `end`.
float DistanceToSegment(const glm::vec3& point, const glm::vec3& end) {
    const float squaredLength = glm::dot(end, end);
    const float projection = squaredLength > 0 ? glm::dot(point, end) / squaredLength : 0;
    const glm::vec3 nearestPoint = end * std::clamp(projection, 0.0f, 1.0f);
    return glm::distance(point, nearestPoint);
}

}  // namespace

// Returns the shortest time between two shots that the server accepts, in seconds. Some characters shoot a
// little faster than the table says.
double MinShotInterval(const WeaponData& weapon) {
    constexpr double kTolerance = 0.85;
    const int shotsPerMinuteWhileZoomed = weapon.ZoomInFireAnimMultiplier;  // the column's name misleads
    return kTolerance * 60 / std::max({weapon.ShotsPerMinute, shotsPerMinuteWhileZoomed, 1});
}

// Returns the shortest reload time that the server accepts, in seconds. Even the fastest reload animations
// take a little longer than this limit. Knives (STRIKE) need no reload.
double MinReloadTime(const WeaponData& weapon) {
    if (weapon.Class == WEAPON_CLASS_STRIKE) return 0;
    // Single shells can be loaded one by one, and the player can stop after each.
    constexpr double kSingleShellTime = 0.25, kMagazineTime = 1;
    const bool loadsSingleShells = weapon.GunAttributeType_Reload.find("interrupt") != std::string::npos;
    const float speedFactor = weapon.ReloadSpeed > 0 ? weapon.ReloadSpeed : 1;
    return (loadsSingleShells ? kSingleShellTime : kMagazineTime) / speedFactor;
}

// Returns by how many seconds messages between the server and this player's client may be delayed now.
double Fighter::NetworkDelay() const {
    constexpr double kMinDelay = 1.5;  // the next message can be late even if the last one wasn't
    const Connection* connection = player->connections[int(Hub::Game)];
    return std::clamp(connection ? connection->networkDelay : 0, kMinDelay, kMaxNetworkDelay);
}

// ---- weapons ----

const EquipWeaponInfo* Fighter::WeaponInSlot(int slot) const {
    const auto weapon = std::ranges::find(weapons, slot, &EquipWeaponInfo::Slot);  // the weapon's slot
    return weapon == weapons.end() ? nullptr : &*weapon;
}

const EquipWeaponInfo* Fighter::FindWeapon(int weaponId) const {
    const auto weapon = std::ranges::find(weapons, weaponId, &EquipWeaponInfo::WeaponId);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

const EquipWeaponInfo* Fighter::FirstGun() const {
    const auto isGun = [](const EquipWeaponInfo& weapon) { return IsGunSlot(eEquipSlot{weapon.Slot()}); };
    const auto gun = std::ranges::find_if(weapons, isGun);
    return gun == weapons.end() ? nullptr : &*gun;
}

int Fighter::ActiveWeaponId() const {
    const EquipWeaponInfo* weapon = WeaponInSlot(activeSlot);
    return weapon ? weapon->WeaponId() : 0;  // item id
}

// Puts the weapon into its slot, and removes the old weapon of that slot. The list stays sorted by slot.
void Fighter::SetWeapon(const EquipWeaponInfo& weapon) {
    const int slot = weapon.Slot();
    std::erase_if(weapons, [&](const EquipWeaponInfo& old) { return old.Slot() == slot; });  // the same slot
    weapons.insert(std::ranges::upper_bound(weapons, slot, {}, &EquipWeaponInfo::Slot), weapon);  // by slot
}

// Gives all weapons a full magazine and their whole reserve. `ammo` counts all rounds, also those in the
// magazine.
void Fighter::RefillAmmo() {
    ammo.clear();
    for (const EquipWeaponInfo& weapon : weapons) {
        const int weaponId = weapon.WeaponId(), reserve = weapon.ReserveAmmo(),
                  magazineSize = weapon.MagazineSize();
        ammo[weaponId] += reserve + magazineSize;
        magazineAmmo[weaponId] = magazineSize;
    }
    for (auto& [weaponId, state] : weaponStates) state.shotsSinceReload = 0;
}

// Returns whether the player can attack with that weapon, and takes a round out of its magazine. Knives need
// no rounds. The server counts the rounds itself, because a manipulated client could shoot without end.
bool Fighter::TrySpendAmmo(int weaponId, const WeaponData& weapon) {
    if (!isAlive || !FindWeapon(weaponId)) return false;
    if (weapon.Class == WEAPON_CLASS_STRIKE) return true;
    int& rounds = ammo[weaponId];  // with those in the magazine
    if (rounds <= 0) return false;
    --rounds;
    int& inMagazine = magazineAmmo[weaponId];
    const bool reloadsAtOnce = weapon.Class == WEAPON_CLASS_THROWN;  // the player holds the next grenade
    inMagazine = reloadsAtOnce ? std::min(inMagazine, rounds) : std::max(inMagazine - 1, 0);
    return true;
}

// Counts the weapon as reloaded if enough time has passed since its last shot, because the messages about a
// reload can be lost with the connection. If the magazine is empty, the next shot has to wait for a reload.
void Fighter::ReloadIfDue(WeaponState& state, const WeaponData& weapon, int magazineSize, double now) {
    const double reloadedAt = state.nextAttackAt + MinReloadTime(weapon);
    if (now >= reloadedAt) state.shotsSinceReload = 0;
    const bool isMagazineEmpty = state.shotsSinceReload >= magazineSize;
    if (isMagazineEmpty) state = {.nextAttackAt = reloadedAt, .shotsSinceReload = 0, .reloadStartedAt = 0};
}

// Delays the weapon's next attack if the player has just changed to this weapon, because that takes a moment.
void Fighter::DelayAttackIfWeaponChanged(WeaponState& state, int weaponId) {
    constexpr double kWeaponChangeTime = 0.25;  // seconds
    const bool hasChangedWeapon = lastUsedWeapon != weaponId;
    if (hasChangedWeapon)
        state.nextAttackAt = std::max(state.nextAttackAt, lastReservedAttackAt + kWeaponChangeTime);
    lastUsedWeapon = weaponId;
}

// Reserves the next time at which the weapon can attack, and returns the seconds until then. After a network
// delay, many attacks arrive together, and each gets a time of its own. Returns null if that is too late.
std::optional<double> Fighter::ReserveAttackTime(int weaponId, const WeaponData& weapon, int magazineSize,
                                                 double visibleToEnemiesAt, double now) {
    constexpr double kMaxDelay = 5;  // seconds; otherwise a client could queue attacks without end
    WeaponState& weaponState = weaponStates[weaponId];
    ReloadIfDue(weaponState, weapon, magazineSize, now);
    DelayAttackIfWeaponChanged(weaponState, weaponId);
    // The player can't attack before his enemies see him at his present position.
    const double delay = std::max({weaponState.nextAttackAt - now, visibleToEnemiesAt - now, 0.0});
    if (delay > kMaxDelay) return std::nullopt;

    lastReservedAttackAt = now + delay;
    weaponState.nextAttackAt = lastReservedAttackAt + MinShotInterval(weapon);
    ++weaponState.shotsSinceReload;
    return delay;
}

// Remembers when the reload begins. That can't be before the last shot, which may still be scheduled.
void Fighter::StartReload(const WeaponData& activeWeapon, double now) {
    const int weaponId = ActiveWeaponId();
    WeaponState& state = weaponStates[weaponId];
    state.reloadStartedAt = std::max(now, LastScheduledShotTime(weaponId, activeWeapon));
}

double Fighter::LastScheduledShotTime(int weaponId, const WeaponData& weapon) const {
    return weaponStates.at(weaponId).nextAttackAt - MinShotInterval(weapon);
}

// Fills the magazine. The weapon can't fire again before the shortest reload time has passed.
void Fighter::FinishReload(const WeaponData& activeWeapon) {
    const int weaponId = ActiveWeaponId(), magazineSize = WeaponInSlot(activeSlot)->MagazineSize();
    magazineAmmo[weaponId] = std::min(magazineSize, ammo[weaponId]);
    WeaponState& state = weaponStates[weaponId];
    // If the start of the reload wasn't reported, ReloadIfDue() decides when the weapon is reloaded.
    if (state.reloadStartedAt <= 0) return;
    const double reloadedAt = state.reloadStartedAt + MinReloadTime(activeWeapon);
    state = {.nextAttackAt = std::max(state.nextAttackAt, reloadedAt)};  // no shots since the reload
}

// ---- projectiles ----

// Returns the horizontal offset from the thrower to the farthest point where the grenade can land. A reported
// velocity that is higher than that of a normal throw doesn't get the grenade any farther.
glm::vec3 Fighter::LongestThrowOffset(const glm::vec3& velocity) {
    constexpr float kThrowSpeed = QivServerCommon::GameProtocol::UPDATE_THROW_GRENADE::kThrowForce;
    constexpr float kMaxDistance = 135;
    constexpr glm::vec3 kHorizontal{1, 0, 1};
    return velocity * kHorizontal * (kMaxDistance / std::max(glm::length(velocity), kThrowSpeed));
}

// Remembers a thrown grenade, with the area in which the thrower's client may report its explosion. A grenade
// bounces off walls, so that it can explode anywhere between the player and the end of the longest throw.
void Fighter::RememberThrownGrenade(int weaponId, const WeaponData& weapon, const glm::vec3& velocity,
                                    double now) {
    constexpr float kMaxRollDistance = 15;  // how far a grenade rolls after it has landed
    constexpr float kMaxFallHeight = 1000;  // a grenade can fall from any height
    const glm::vec3 halfThrow = LongestThrowOffset(velocity) / 2.0f;
    const float radius = glm::length(halfThrow) + kMaxRollDistance;
    AddProjectile({.weaponId = weaponId,
                   .explosionAreaPath = {position + halfThrow},  // only the centre of the area
                   .explosionAreaRadius = {radius, kMaxFallHeight, radius},
                   .explodesAt = now + kGrenadeFuse},
                  weapon, now);
}

void Fighter::LaunchProjectile(int weaponId, const WeaponData& weapon, std::vector<glm::vec3> path,
                               double now) {
    constexpr float kTolerance = 0.03f;  // less than a wall's thickness
    AddProjectile({.weaponId = weaponId,
                   .explosionAreaPath = std::move(path),
                   .explosionAreaRadius = glm::vec3(kTolerance),
                   .explodesAt = now},
                  weapon, now);
}

// Keeps the projectile if it can damage anybody, and removes old ones.
void Fighter::AddProjectile(Projectile projectile, const WeaponData& weapon, double now) {
    std::erase_if(projectiles,
                  [now](const Projectile& old) { return now > old.explodesAt + kMaxFlightTime; });
    if (weapon.AmmoDamage > 0) projectiles.push_back(std::move(projectile));
}

// Whether the projectile can explode now, and at that position: its fuse has burnt, it can still be flying,
// and the position is in its explosion area, which `extraTolerance` makes larger.
bool Projectile::CanExplodeAt(const glm::vec3& position, double now, float extraTolerance) const {
    const bool hasExplodedLongAgo = now > explodesAt + kMaxFlightTime;
    if (IsFuseBurning(now) || hasExplodedLongAgo) return false;
    // Offsets are divided by the largest allowed ones, which differ by axis. So the limit is 1 on each axis.
    const glm::vec3 maxOffset = explosionAreaRadius + extraTolerance;
    glm::vec3 start = explosionAreaPath.front();  // a grenade's path is only this point
    for (const glm::vec3& end : explosionAreaPath) {
        if (DistanceToSegment((position - start) / maxOffset, (end - start) / maxOffset) <= 1) return true;
        start = end;
    }
    return false;
}

// Whether an explosion of the projectile was reported at that position before.
bool Projectile::HasExplodedAt(const glm::vec3& position) const {
    constexpr float kTolerance = 0.1f;  // between two reports of the same explosion
    return reportedExplosion && glm::distance(*reportedExplosion, position) <= kTolerance;
}

// Returns the projectile whose explosion at that position can damage the victim, or null. One explosion can
// have several victims, each with a report of its own.
Projectile* Fighter::FindProjectileForHit(int weaponId, const glm::vec3& explosionPosition, int victimIndex,
                                          double now) {
    const auto canDamageVictim = [&](const Projectile& projectile) {
        return projectile.weaponId == weaponId && !projectile.damagedVictims.contains(victimIndex) &&
               projectile.CanExplodeAt(explosionPosition, now);
    };
    for (Projectile& projectile : projectiles)
        if (projectile.HasExplodedAt(explosionPosition) && canDamageVictim(projectile)) return &projectile;
    for (Projectile& projectile : projectiles)
        if (!projectile.reportedExplosion && canDamageVictim(projectile)) return &projectile;
    return nullptr;
}

// Finds the projectile whose explosion at that position can damage the victim, and records him as damaged by
// it, so that the same explosion can't damage him twice. Returns false if there is no such projectile.
bool Fighter::TryRecordExplosionHit(int weaponId, const glm::vec3& explosionPosition, int victimIndex,
                                    double now) {
    Projectile* const projectile = FindProjectileForHit(weaponId, explosionPosition, victimIndex, now);
    if (!projectile) return false;
    projectile->reportedExplosion = explosionPosition;
    projectile->damagedVictims.insert(victimIndex);
    return true;
}

Projectile* Fighter::FindProjectileToExplode(int weaponId, const glm::vec3& explosionPosition, double now) {
    const auto projectile = std::ranges::find_if(projectiles, [&](const Projectile& candidate) {
        return candidate.weaponId == weaponId && !candidate.hasExploded &&
               candidate.CanExplodeAt(explosionPosition, now);
    });
    return projectile == projectiles.end() ? nullptr : &*projectile;
}

// Returns a projectile that can have exploded near the victim and hasn't damaged him yet, or null. Reports
// about monsters don't contain the position of the explosion, so that the victim's own position is used.
Projectile* Fighter::FindProjectileThatCanDamage(const glm::vec3& victimPosition, int victim, double now) {
    constexpr float kTolerance = 45;  // the blast radius, and how far a monster may have walked meanwhile
    for (Projectile& projectile : projectiles)
        if (projectile.CanExplodeAt(victimPosition, now, kTolerance) &&
            !projectile.damagedVictims.contains(victim))
            return &projectile;
    return nullptr;
}

// Returns the seconds until a projectile explodes that can damage the victim, or null. After a network delay,
// the messages about a throw and its explosion arrive together, so that the damage has to wait until the fuse
// has burnt.
std::optional<double> Fighter::AwaitExplosion(int victim, double now) {
    for (Projectile& projectile : projectiles) {
        if (!projectile.IsFuseBurning(now)) continue;
        const bool isNewVictim = projectile.awaitedVictims.insert(victim).second;
        if (isNewVictim) return projectile.explodesAt - now;
    }
    return std::nullopt;
}

}  // namespace host
