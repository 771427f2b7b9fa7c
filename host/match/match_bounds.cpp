// Bounds for what clients say, and lag compensation: they are believed as far as it can be true, by a
// weapon's row and by how fast one runs, and whoever aims hits where his line still shows somebody. Messages
// may come late and many at once, and an honest player must notice nothing of all this.
#include <glm/geometric.hpp>

#include "host/match/match.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {

constexpr double kSlack = 0.85;  // of the time between shots: some characters shoot a little faster
constexpr double kLate = 5;      // seconds that a line may be behind …
constexpr double kHeard = 1.5;   // … and one over which something has just come
constexpr float kFastest = 20;   // units a second; falling has no limit
constexpr double kFuse = 3;      // seconds from a throw to its bang …
constexpr double kLandsBy = 12;  // … and until nothing that was thrown or fired still flies
constexpr float kLongestThrow = 120 + kReach, kLongestShot = 150;  // from where he was last heard of

}  // namespace

double PauseAfter(const QivData::WeaponInfo::Info& weapon) {
    return kSlack * 60 / std::max({weapon.ShotsPerMinute, weapon.ZoomInFireAnimMultiplier, 1});
}

// Less than the quickest hands need.
double TimeToLoad(const QivData::WeaponInfo::Info& weapon) {
    if (weapon.Class == kKnives) return 0;
    const bool isOneByOne = weapon.GunAttributeType_Reload.find("interrupt") != std::string::npos;
    return (isOneByOne ? 0.25 : 1) / (weapon.ReloadSpeed > 0 ? weapon.ReloadSpeed : 1);
}

// ---- where he is ----

// Into his hands, with all that he has now.
void Match::Arm(Fighter& fighter) {
    fighter.weapons = WeaponsOf(fighter);
    if (!fighter.weapons.empty()) fighter.slot = fighter.weapons.front().ES;
    Load(fighter);
}

void Match::Load(Fighter& fighter) {
    fighter.rounds.clear();
    for (const auto& weapon : fighter.weapons) fighter.rounds[weapon.WID] += weapon.CMA + weapon.MG;
    for (auto& [item, gun] : fighter.guns) gun.shots = 0;
}

// His client puts him there as soon as it hears of it.
void Match::Put(Fighter& fighter, const glm::vec3& place) {
    fighter.place = fighter.start = place;
    fighter.walked = fighter.started = realm_.timers.Now();
    fighter.way = 0;
    fighter.hasStrayed = false;
    fighter.trail = {{fighter.walked, place}};
}

// Below the ground nobody could hit him, and he everybody.
bool Match::IsOnMap(const glm::vec3& place) const {
    constexpr glm::vec3 kBelow{4, 1.5f, 4}, kAbove{4, 10, 4};  // he jumps onto things without ground
    const auto* ground = realm_.facts.AreaOf(room_.info.MI, 0);
    return !ground || ground->Holds(place, kBelow, kAbove);
}

// Answers whether he can have got there. What a slow line holds back comes all at once, after nothing has
// come for as long. Who is refused only has to wait: nobody stands still for ever because of a mistake.
bool Match::Walk(Fighter& fighter, const glm::vec3& place) {
    constexpr float kNear = 8;       // he has moved on since he was put there
    constexpr double kArrives = 20;  // later than that nobody leaps back to it
    if (!IsOnMap(place)) return false;
    const double now = realm_.timers.Now(), passed = now - std::exchange(fighter.walked, now);
    const Connection* line = fighter.player->lines[int(Hub::Game)];
    fighter.strayed = fighter.hasStrayed ? fighter.strayed + passed : 0;
    const double late = std::clamp(line ? line->late : 0, kHeard, kLate) + fighter.strayed;
    fighter.way =
        std::min(fighter.way + static_cast<float>(passed) * kFastest, static_cast<float>(late) * kFastest);
    const glm::vec3 step = place - fighter.place;
    const float length = glm::length(glm::vec3(step.x, std::max(step.y, 0.0f), step.z));
    const bool isThere = length <= fighter.way,
               isAtStart = now - fighter.started <= kArrives && glm::distance(place, fighter.start) <= kNear;
    fighter.hasStrayed = !isThere && !isAtStart;
    if (fighter.hasStrayed) return false;
    fighter.way = isThere ? fighter.way - length : 0;
    fighter.place = place;
    auto& trail = fighter.trail;
    trail.emplace_back(now, place);
    while (trail.size() > 2 && trail[1].first < now - kLate) trail.pop_front();
    return true;
}

// As near as they can have seen each other: he aims at where the line shows somebody.
float Match::Gap(const glm::vec3& from, const Fighter& victim) const {
    constexpr double kSeen = 1.5;  // seconds ago
    const double since = realm_.timers.Now() - kSeen;
    float gap = glm::distance(from, victim.place);
    for (std::size_t i = 1; i < victim.trail.size(); ++i)  // he was at each place until the next one
        if (victim.trail[i].first >= since)
            gap = std::min(gap, glm::distance(from, victim.trail[i - 1].second));
    return gap;
}

// Where he has been in the last seconds, the newest first, and nothing twice.
std::vector<glm::vec3> Match::LastPlaces(const Fighter& fighter, double seconds) const {
    constexpr float kApart = 2;
    const double since = realm_.timers.Now() - seconds;
    std::vector<glm::vec3> places{fighter.place};
    double left = realm_.timers.Now();  // each place for the next one
    for (auto at = fighter.trail.rbegin(); at != fighter.trail.rend() && left >= since; ++at) {
        if (glm::distance(at->second, places.back()) > kApart) places.push_back(at->second);
        left = at->first;
    }
    return places;
}

// Whether no wall was between them. He may have stepped back since, and the other one have gone as long ago
// as a line may be behind.
bool Match::CanSee(const Fighter& from, const Fighter& victim) const {
    constexpr float kJump = 2.3f;  // of which news is still to come
    auto places = LastPlaces(from, 0.5);
    const auto& start = from.trail.front().second;
    if (std::ranges::any_of(from.trail,
                            [&](const auto& at) { return std::abs(at.second.y - start.y) > 0.2f; }))
        places.push_back(places.front() + glm::vec3(0, kJump, 0));
    return realm_.facts.walls.LetHit(room_.info.MI, places, LastPlaces(victim, kLate));
}

// ---- what he can do ----

// The row of a weapon that he can use now, and its next round; none if there isn't any.
const QivData::WeaponInfo::Info* Match::Use(Fighter& from, int item) {
    const auto* row = WeaponRow(item);
    if (phase_ != Phase::Playing || !from.isAlive || !row || !from.Holds(item)) return nullptr;
    if (row->Class == kKnives) return row;
    int& left = from.rounds[item];
    if (left <= 0) return nullptr;
    --left;
    return row;
}

// Shots that arrive together come out one after the other, as fast as the weapon shoots and is loaded.
void Match::InTurn(Fighter& from, int item, std::function<void(Fighter& from)> shoot) {
    const double now = realm_.timers.Now();
    const auto& weapon = *WeaponRow(item);
    Gun& gun = from.guns[item];
    const double full = gun.again + TimeToLoad(weapon);  // also if a broken line has lost the news of it
    if (now >= full) gun.shots = 0;
    if (gun.shots >= realm_.facts.RoundsOf(item).magazine) gun = {.again = full};
    constexpr double kChange = 0.25;  // seconds; nobody has two in his hands
    if (std::exchange(from.lastGun, item) != item) gun.again = std::max(gun.again, from.lastShot + kChange);
    const double wait = std::max(gun.again - now, 0.0);
    if (wait > kLate) return;
    from.lastShot = now + wait;
    gun.again = from.lastShot + PauseAfter(weapon);
    ++gun.shots;
    if (wait <= 0) return shoot(from);
    InThisRound(wait, [this, index = from.index, shoot = std::move(shoot)] {
        if (Fighter* still = At(index)) shoot(*still);
    });
}

void Match::BeginToLoad(Fighter& from) {
    const auto* weapon = from.WeaponIn(from.slot);
    const auto* row = weapon ? WeaponRow(weapon->WID) : nullptr;
    if (!row) return;
    Gun& gun = from.guns[weapon->WID];
    gun.loads = std::max(realm_.timers.Now(), gun.again - PauseAfter(*row));
}

void Match::EndToLoad(Fighter& from) {
    const auto* weapon = from.WeaponIn(from.slot);
    const auto* row = weapon ? WeaponRow(weapon->WID) : nullptr;
    if (!row || from.guns[weapon->WID].loads <= 0) return;
    Gun& gun = from.guns[weapon->WID];
    gun = {.again = std::max(gun.again, gun.loads + TimeToLoad(*row))};
}

void Match::Launch(Fighter& from, int item) {
    const double now = realm_.timers.Now();
    std::erase_if(from.thrown, [now](const Thrown& one) { return now > one.when + kLandsBy; });
    const double fuse = WeaponRow(item)->Class == kThrown ? kFuse : 0;
    from.thrown.push_back({.item = item, .from = from.place, .when = now + fuse});
}

// Whether something he has thrown can have gone off there. Each does so at one place, and hurts everybody
// once.
bool Match::Explodes(Fighter& from, int item, const glm::vec3& place, int victim) const {
    constexpr float kRounding = 0.1f;
    const auto isIt = [&](const Thrown& one) {
        return one.item == item && CanExplodeAt(one, place) && !one.hurt.contains(victim);
    };
    auto found = std::ranges::find_if(from.thrown, [&](const Thrown& one) {
        return one.exploded && glm::distance(*one.exploded, place) <= kRounding && isIt(one);
    });
    if (found == from.thrown.end())
        found =
            std::ranges::find_if(from.thrown, [&](const Thrown& one) { return !one.exploded && isIt(one); });
    if (found == from.thrown.end()) return false;
    found->exploded = place;
    found->hurt.insert(victim);
    return true;
}

// The same where only the victim's place is known.
const Thrown* Match::ExplodedNear(Fighter& from, const glm::vec3& place, int victim) {
    for (Thrown& one : from.thrown)
        if (CanExplodeAt(one, place) && one.hurt.insert(victim).second) return &one;
    return nullptr;
}

bool Match::Burns(const Thrown& one) const { return one.when - realm_.timers.Now() > 0.001; }

// A line that was held up brings a throw and its bang together. Nobody is hurt twice by one, so one news of
// each is enough to keep.
void Match::AtNextBang(Fighter& from, int victim, std::function<void(Fighter& from)> hurt) {
    const auto next = std::ranges::find_if(
        from.thrown, [&](Thrown& one) { return Burns(one) && one.awaited.insert(victim).second; });
    if (next == from.thrown.end()) return;
    InThisRound(next->when - realm_.timers.Now(), [this, index = from.index, hurt = std::move(hurt)] {
        if (Fighter* still = At(index)) hurt(*still);
    });
}

bool Match::CanExplodeAt(const Thrown& one, const glm::vec3& place) const {
    const auto& row = *WeaponRow(one.item);
    const float farthest = row.Class == kThrown ? kLongestThrow : kLongestShot;
    return row.AmmoDamage > 0 && !Burns(one) && realm_.timers.Now() <= one.when + kLandsBy &&
           glm::distance(one.from, place) <= farthest;
}

}  // namespace host
