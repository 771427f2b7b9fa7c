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

double PauseAfter(const Weapon& weapon) {
    return kSlack * 60 / std::max({weapon.ShotsPerMinute, weapon.ZoomInFireAnimMultiplier, 1});
}

// Less than the quickest hands need.
double TimeToLoad(const Weapon& weapon) {
    if (weapon.Class == WEAPON_CLASS_STRIKE) return 0;
    const bool isOneByOne = weapon.GunAttributeType_Reload.find("interrupt") != std::string::npos;
    return (isOneByOne ? 0.25 : 1) / (weapon.ReloadSpeed > 0 ? weapon.ReloadSpeed : 1);
}

// The seconds that his line may be behind now.
double Fighter::Late() const {
    constexpr double kHeard = 1.5;  // also if something has just come over it
    const Connection* line = player->lines[int(Hub::Game)];
    return std::clamp(line ? line->late : 0, kHeard, kLost);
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

int Fighter::InHand() const {
    const EquipWeaponInfo* weapon = WeaponIn(slot);
    return weapon ? weapon->WID : 0;
}

void Fighter::Take(const EquipWeaponInfo& weapon) {
    std::erase_if(weapons, [&](const EquipWeaponInfo& old) { return old.ES == weapon.ES; });
    weapons.insert(std::ranges::upper_bound(weapons, weapon.ES, {}, &EquipWeaponInfo::ES), weapon);
}

void Fighter::Load() {
    rounds.clear();
    for (const auto& weapon : weapons) {
        rounds[weapon.WID] += weapon.CMA + weapon.MG;
        loaded[weapon.WID] = weapon.MG;
    }
    for (auto& [item, gun] : guns) gun.shots = 0;
}

bool Fighter::Use(int item, const Weapon& weapon) {
    if (!isAlive || !Holds(item)) return false;
    if (weapon.Class == WEAPON_CLASS_STRIKE) return true;
    int& left = rounds[item];
    if (left <= 0) return false;
    --left;
    const bool takesNext = weapon.Class == WEAPON_CLASS_THROWN;  // at once
    loaded[item] = takesNext ? std::min(loaded[item], left) : std::max(loaded[item] - 1, 0);
    return true;
}

// Those that arrive together come out one after the other, as fast as the weapon shoots and is loaded, and
// not before the others have seen him where he shoots.
std::optional<double> Fighter::Shoot(int item, const Weapon& weapon, int magazine, double arrives,
                                     double now) {
    Gun& gun = guns[item];
    const double full = gun.again + TimeToLoad(weapon);  // also if a broken line has lost the news of it
    if (now >= full) gun.shots = 0;
    if (gun.shots >= magazine) gun = {.again = full};
    constexpr double kChange = 0.25;  // seconds; nobody has two in his hands
    if (std::exchange(lastGun, item) != item) gun.again = std::max(gun.again, lastShot + kChange);
    const double wait = std::max({gun.again - now, arrives - now, 0.0});
    constexpr double kTooLate = 5;
    if (wait > kTooLate) return std::nullopt;
    lastShot = now + wait;
    gun.again = lastShot + PauseAfter(weapon);
    ++gun.shots;
    return wait;
}

void Fighter::BeginToLoad(const Weapon& inHand, double now) {
    Gun& gun = guns[InHand()];
    gun.loads = std::max(now, gun.again - PauseAfter(inHand));
}

void Fighter::EndToLoad(const Weapon& inHand) {
    loaded[InHand()] = std::min(WeaponIn(slot)->MG, rounds[InHand()]);
    Gun& gun = guns[InHand()];
    if (gun.loads > 0) gun = {.again = std::max(gun.again, gun.loads + TimeToLoad(inHand))};
}

// ---- what he has thrown or launched ----

// It may bounce off to any side, but hardly back behind him.
void Fighter::Throw(int item, const Weapon& weapon, const glm::vec3& force, double now) {
    constexpr float kForce = QivServerCommon::GameProtocol::UPDATE_THROW_GRENADE::kForce;
    constexpr float kLongest = 135, kRolls = 15;
    constexpr float kHigh = 1000;  // it may fall from anywhere
    const glm::vec3 half = force * kLevel * (kLongest / 2 / std::max(glm::length(force), kForce));
    const float aside = glm::length(half) + kRolls;
    Add({.item = item, .way = {place + half}, .aside = {aside, kHigh, aside}, .when = now + kFuse}, weapon,
        now);
}

void Fighter::Launch(int item, const Weapon& weapon, std::vector<glm::vec3> way, double now) {
    constexpr float kRounding = 0.03f;  // less than walls are thick
    Add({.item = item, .way = std::move(way), .aside = glm::vec3(kRounding), .when = now}, weapon, now);
}

void Fighter::Add(Thrown one, const Weapon& weapon, double now) {
    std::erase_if(thrown, [now](const Thrown& old) { return now > old.when + kLandsBy; });
    if (weapon.AmmoDamage > 0) thrown.push_back(std::move(one));
}

bool Thrown::CanExplodeAt(const glm::vec3& place, double now, float beside) const {
    if (Burns(now) || now > when + kLandsBy) return false;
    const glm::vec3 reach = aside + beside;
    glm::vec3 from = way.front();
    return std::ranges::any_of(way, [&](const glm::vec3& to) {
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
    const auto isIt = [&](const Thrown& one) {
        return one.item == item && one.CanExplodeAt(there, now) && !one.hurt.contains(victim);
    };
    auto found = std::ranges::find_if(thrown, [&](const Thrown& one) {
        return one.exploded && glm::distance(*one.exploded, there) <= kRounding && isIt(one);
    });
    if (found == thrown.end())
        found = std::ranges::find_if(thrown, [&](const Thrown& one) { return !one.exploded && isIt(one); });
    if (found == thrown.end()) return false;
    found->exploded = there;
    found->hurt.insert(victim);
    return true;
}

// The same where only the victim's place is known.
const Thrown* Fighter::ExplodedNear(const glm::vec3& victimsPlace, int victim, double now) {
    constexpr float kBlast = 45;  // and as far as a monster may be from where it was last heard of
    for (Thrown& one : thrown)
        if (one.CanExplodeAt(victimsPlace, now, kBlast) && one.hurt.insert(victim).second) return &one;
    return nullptr;
}

// A line that was held up brings a throw and its bang together. Nobody is hurt twice by one, so one news of
// each is enough to keep.
std::optional<double> Fighter::NextBang(int victim, double now) {
    const auto next = std::ranges::find_if(
        thrown, [&](Thrown& one) { return one.Burns(now) && one.awaited.insert(victim).second; });
    return next == thrown.end() ? std::nullopt : std::optional(next->when - now);
}

}  // namespace host
