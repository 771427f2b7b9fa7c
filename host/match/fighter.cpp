#include "host/match/fighter.h"

#include <algorithm>
#include <glm/geometric.hpp>

#include "client/net/protocol/action_protocol.h"

namespace host {

namespace {

constexpr double kSlack = 0.85;    // of the time between shots: some characters shoot a little faster
constexpr double kHeard = 1.5;     // seconds that a line may be behind over which something has just come
constexpr float kFastest = 12.5f;  // units a second, a little more than anybody runs; falling has no limit
constexpr glm::vec3 kLevel{1, 0, 1};
constexpr double kFuse = 3;      // seconds from a throw to its bang …
constexpr double kLandsBy = 12;  // … and until nothing that was thrown or fired still flies

// As far as one has to run: one jumps faster, and falls faster still.
float Length(const glm::vec3& from, const glm::vec3& to) {
    const glm::vec3 way = to - from;
    return glm::length(glm::vec3(way.x, std::max(way.y, 0.0f) / 2, way.z));
}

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

// ---- where he is ----

// His client puts him there as soon as it hears of it.
void Fighter::Put(const glm::vec3& there, double now) {
    ++life;
    start = place = shown = about = there;
    walked = started = leaves = shoots = stays = now;
    way = takes = 0;
    hasStrayed = false;
    trail = {{now, there}};
}

// When the others can have seen him walk to where he is.
double Fighter::Arrives() const {
    constexpr double kAtOnce = 0.15;  // seconds of a way that nobody has to see
    return leaves + takes - kAtOnce;
}

// The seconds that his line may be behind now.
double Fighter::Late() const {
    constexpr double kLost = 8;  // what it holds back for longer may be lost
    const Connection* line = player->lines[int(Hub::Game)];
    return std::clamp(line ? line->late : 0, kHeard, kLost);
}

// What a slow line holds back comes all at once, after nothing has come for as long. Who is refused only has
// to wait: nobody stands still for ever because of a mistake.
std::optional<double> Fighter::Walk(const glm::vec3& to, double now, const IsFree& isFree) {
    constexpr float kNear = 8;       // he has moved on since he was put there
    constexpr double kArrives = 20;  // later than that nobody leaps back to it
    const double passed = now - std::exchange(walked, now);
    strayed = hasStrayed ? strayed + passed : 0;
    const double late = Late() + strayed;
    way = std::min(way + static_cast<float>(passed) * kFastest, static_cast<float>(late) * kFastest);
    const float length = Length(place, to);
    const bool isThere = length <= way,
               isAtStart = start && now - started <= kArrives && glm::distance(to, *start) <= kNear;
    hasStrayed = !isThere && !isAtStart;
    if (hasStrayed) return std::nullopt;
    if (isAtStart)  // his client has just put him there: nobody saw him come
        shown = place = *std::exchange(start, std::nullopt), takes = 0;
    way = isThere ? way - length : 0;
    GoOn(to, now, isFree);
    if (glm::distance(to, about) > kReach) about = to, stays = now;
    const double wait = std::max(shoots - now, 0.0);
    trail.emplace_back(now + wait, to);
    while (trail.size() > 2 && trail[1].first < now - kLate) trail.pop_front();
    return wait;
}

// In the eyes of the others he follows as fast as one runs: straight, or else the way that he went himself.
// Nobody knows how one gets around a wall, but the way is long.
void Fighter::GoOn(const glm::vec3& to, double now, const IsFree& isFree) {
    constexpr double kAround = 2;  // seconds
    if (now > leaves) {
        const double gone = std::min(now - leaves, takes);
        if (gone > 0) shown = glm::mix(shown, place, static_cast<float>(gone / takes));
        takes -= gone;
        leaves = now;
    }
    if (!isFree(shown, to)) {
        leaves += takes;
        shown = place;
        if (!isFree(place, to)) leaves += kAround + Length(place, to) / kFastest, shown = to;
    }
    takes = Length(shown, to) / kFastest;
    place = to;
}

// As near as they can have seen each other: whoever shoots aims at where the line shows somebody.
float Fighter::GapTo(const glm::vec3& from, double now) const {
    constexpr double kSeen = 1.5;  // seconds ago
    float gap = glm::distance(from, place);
    for (std::size_t i = 1; i < trail.size(); ++i)  // he was at each place until the next one
        if (trail[i].first >= now - kSeen) gap = std::min(gap, glm::distance(from, trail[i - 1].second));
    return gap;
}

// Where the other one's line may still show him, the newest first, and nothing twice.
std::vector<glm::vec3> Fighter::SeenBy(const Fighter& other, double now) const {
    constexpr float kApart = 0.5f;
    constexpr double kFollows = 0.5;  // seconds until a figure is where the news of it has it
    const double since = now - other.Late() - kFollows;
    std::vector<glm::vec3> places{place};
    for (auto at = trail.rbegin(); at != trail.rend(); ++at) {
        if (glm::distance(at->second, places.back()) > kApart) places.push_back(at->second);
        if (at->first < since) break;
    }
    return places;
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
std::optional<double> Fighter::Shoot(int item, const Weapon& weapon, int magazine, double now) {
    Gun& gun = guns[item];
    const double full = gun.again + TimeToLoad(weapon);  // also if a broken line has lost the news of it
    if (now >= full) gun.shots = 0;
    if (gun.shots >= magazine) gun = {.again = full};
    constexpr double kChange = 0.25;  // seconds; nobody has two in his hands
    if (std::exchange(lastGun, item) != item) gun.again = std::max(gun.again, lastShot + kChange);
    const double arrives = leaves + takes, wait = std::max({gun.again - now, Arrives() - now, 0.0});
    if (wait > kLate) return std::nullopt;
    lastShot = now + wait;
    if (wait > 0 && arrives > now) shown = place, leaves = shoots = std::max(arrives, lastShot), takes = 0;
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
    constexpr float kForce = QivServerCommon::GameProtocol::UPDATE_THROW_GRENADE::kForce, kLongest = 135;
    constexpr float kHigh = 1000;  // it may fall from anywhere
    const glm::vec3 half = force * kLevel * (kLongest / 2 / std::max(glm::length(force), kForce));
    const float aside = glm::length(half) + kReach;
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
