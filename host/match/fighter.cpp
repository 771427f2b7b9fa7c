#include "host/match/fighter.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"

namespace host {

namespace {

constexpr double kSlack = 0.85;  // of the time between shots: some characters shoot a little faster
constexpr glm::vec3 kLevel{1, 0, 1};
constexpr double kFuse = 3;      // seconds from a throw to its bang …
constexpr double kLandsBy = 12;  // … and until nothing that was thrown or fired still flies

}  // namespace

double ShotInterval(const Weapon& weapon) {
    return kSlack * 60 / std::max({weapon.ShotsPerMinute, weapon.ZoomInFireAnimMultiplier, 1});
}

// Less than the quickest hands need.
double ReloadTime(const Weapon& weapon) {
    if (weapon.Class == WEAPON_CLASS_STRIKE) return 0;
    const bool isOneByOne = weapon.GunAttributeType_Reload.find("interrupt") != std::string::npos;
    return (isOneByOne ? 0.25 : 1) / (weapon.ReloadSpeed > 0 ? weapon.ReloadSpeed : 1);
}

// The seconds that his line may be behind now.
double Fighter::NetworkDelay() const {
    constexpr double kHeard = 1.5;  // also if something has just come over it
    const Connection* line = player->connections[int(Hub::Game)];
    return std::clamp(line ? line->networkDelay : 0, kHeard, kLost);
}

// ---- what he has in his hands ----

const EquipWeaponInfo* Fighter::WeaponIn(int wanted) const {
    const auto weapon = std::ranges::find(weapons, wanted, &EquipWeaponInfo::ES);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

const EquipWeaponInfo* Fighter::Holds(int item) const {
    const auto weapon = std::ranges::find(weapons, item, &EquipWeaponInfo::WID);
    return weapon == weapons.end() ? nullptr : &*weapon;
}

int Fighter::ActiveWeaponId() const {
    const EquipWeaponInfo* weapon = WeaponIn(activeSlot);
    return weapon ? weapon->WID : 0;
}

void Fighter::Take(const EquipWeaponInfo& weapon) {
    std::erase_if(weapons, [&](const EquipWeaponInfo& old) { return old.ES == weapon.ES; });
    weapons.insert(std::ranges::upper_bound(weapons, weapon.ES, {}, &EquipWeaponInfo::ES), weapon);
}

void Fighter::RefillAmmo() {
    ammo.clear();
    for (const auto& weapon : weapons) {
        ammo[weapon.WID] += weapon.CMA + weapon.MG;
        magazineAmmo[weapon.WID] = weapon.MG;
    }
    for (auto& [item, gun] : weaponStates) gun.shots = 0;
}

bool Fighter::Use(int item, const Weapon& weapon) {
    if (!isAlive || !Holds(item)) return false;
    if (weapon.Class == WEAPON_CLASS_STRIKE) return true;
    int& left = ammo[item];
    if (left <= 0) return false;
    --left;
    const bool takesNext = weapon.Class == WEAPON_CLASS_THROWN;  // at once
    magazineAmmo[item] = takesNext ? std::min(magazineAmmo[item], left) : std::max(magazineAmmo[item] - 1, 0);
    return true;
}

// Those that arrive together come out one after the other, as fast as the weapon shoots and is loaded, and
// not before the others have seen him where he shoots.
std::optional<double> Fighter::ScheduleShot(int item, const Weapon& weapon, int magazine, double arrives,
                                            double now) {
    WeaponState& gun = weaponStates[item];
    const double full = gun.nextShotAt + ReloadTime(weapon);  // also if a broken line has lost the news of it
    if (now >= full) gun.shots = 0;
    if (gun.shots >= magazine) gun = {.nextShotAt = full};
    constexpr double kChange = 0.25;  // seconds; nobody has two in his hands
    if (std::exchange(lastGun, item) != item) gun.nextShotAt = std::max(gun.nextShotAt, lastShot + kChange);
    const double wait = std::max({gun.nextShotAt - now, arrives - now, 0.0});
    constexpr double kTooLate = 5;
    if (wait > kTooLate) return std::nullopt;
    lastShot = now + wait;
    gun.nextShotAt = lastShot + ShotInterval(weapon);
    ++gun.shots;
    return wait;
}

void Fighter::StartReload(const Weapon& inHand, double now) {
    WeaponState& gun = weaponStates[ActiveWeaponId()];
    gun.loads = std::max(now, gun.nextShotAt - ShotInterval(inHand));
}

void Fighter::FinishReload(const Weapon& inHand) {
    magazineAmmo[ActiveWeaponId()] = std::min(WeaponIn(activeSlot)->MG, ammo[ActiveWeaponId()]);
    WeaponState& gun = weaponStates[ActiveWeaponId()];
    if (gun.loads > 0) gun = {.nextShotAt = std::max(gun.nextShotAt, gun.loads + ReloadTime(inHand))};
}

// ---- what he has thrown or launched ----

// It may bounce off to any side, but hardly back behind him.
void Fighter::Throw(int item, const Weapon& weapon, const glm::vec3& force, double now) {
    constexpr float kForce = QivServerCommon::GameProtocol::UPDATE_THROW_GRENADE::kThrowForce;
    constexpr float kLongest = 135, kRolls = 15;
    constexpr float kHigh = 1000;  // it may fall from anywhere
    const glm::vec3 half = force * kLevel * (kLongest / 2 / std::max(glm::length(force), kForce));
    const float aside = glm::length(half) + kRolls;
    Add({.item = item,
         .path = {position + half},
         .tolerance = {aside, kHigh, aside},
         .explodesAt = now + kFuse},
        weapon, now);
}

void Fighter::Launch(int item, const Weapon& weapon, std::vector<glm::vec3> way, double now) {
    constexpr float kRounding = 0.03f;  // less than walls are thick
    Add({.item = item, .path = std::move(way), .tolerance = glm::vec3(kRounding), .explodesAt = now}, weapon,
        now);
}

void Fighter::Add(Projectile one, const Weapon& weapon, double now) {
    std::erase_if(projectiles, [now](const Projectile& old) { return now > old.explodesAt + kLandsBy; });
    if (weapon.AmmoDamage > 0) projectiles.push_back(std::move(one));
}

bool Projectile::CanExplodeAt(const glm::vec3& place, double now, float beside) const {
    if (Burns(now) || now > explodesAt + kLandsBy) return false;
    const glm::vec3 reach = tolerance + beside;
    glm::vec3 from = path.front();
    return std::ranges::any_of(path, [&](const glm::vec3& to) {
        const glm::vec3 there = (place - from) / reach, piece = (to - from) / reach;
        const float length = glm::dot(piece, piece), part = length > 0 ? glm::dot(there, piece) / length : 0;
        from = to;
        return glm::distance(there, piece * std::clamp(part, 0.0f, 1.0f)) <= 1;
    });
}

// Whether something he has thrown can have gone off there. Each does so at one place, and hurts everybody
// once.
bool Fighter::Explodes(int item, const glm::vec3& there, int victim, double now) {
    constexpr float kRounding = 0.1f;
    const auto isIt = [&](const Projectile& one) {
        return one.item == item && one.CanExplodeAt(there, now) && !one.hurt.contains(victim);
    };
    auto found = std::ranges::find_if(projectiles, [&](const Projectile& one) {
        return one.exploded && glm::distance(*one.exploded, there) <= kRounding && isIt(one);
    });
    if (found == projectiles.end())
        found = std::ranges::find_if(projectiles,
                                     [&](const Projectile& one) { return !one.exploded && isIt(one); });
    if (found == projectiles.end()) return false;
    found->exploded = there;
    found->hurt.insert(victim);
    return true;
}

// The same where only the victim's place is known.
const Projectile* Fighter::ExplodedNear(const glm::vec3& victimsPlace, int victim, double now) {
    constexpr float kBlast = 45;  // and as far as a monster may be from where it was last heard of
    for (Projectile& one : projectiles)
        if (one.CanExplodeAt(victimsPlace, now, kBlast) && one.hurt.insert(victim).second) return &one;
    return nullptr;
}

// A line that was held up brings a throw and its bang together. Nobody is hurt twice by one, so one news of
// each is enough to keep.
std::optional<double> Fighter::TimeToExplosion(int victim, double now) {
    const auto next = std::ranges::find_if(
        projectiles, [&](Projectile& one) { return one.Burns(now) && one.awaited.insert(victim).second; });
    return next == projectiles.end() ? std::nullopt : std::optional(next->explodesAt - now);
}

}  // namespace host
