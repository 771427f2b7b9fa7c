// What clients say is believed as far as it can be true: bounds follow from a weapon's row, and from how fast
// one runs. Messages may come late and many at once, and an honest player must notice nothing of all this.
#include <glm/geometric.hpp>
#include <span>

#include "host/match/match.h"

using namespace QivServerCommon::GameProtocol;

namespace host {

namespace {

constexpr double kSlack = 0.85;  // of the time between shots: some characters shoot a little faster
constexpr double kLate = 5;      // seconds that a line may be behind
constexpr float kFastest = 20;   // units a second; falling has no limit
constexpr float kLongestThrow = 150;

}  // namespace

double PauseAfter(const QivData::WeaponInfo::Info& weapon) {
    return kSlack * 60 / std::max({weapon.ShotsPerMinute, weapon.ZoomInFireAnimMultiplier, 1});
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
}

// His client puts him there as soon as it hears of it.
void Match::Put(Fighter& fighter, const glm::vec3& place) {
    fighter.place = fighter.start = place;
    fighter.walked = fighter.started = realm_.timers.Now();
    fighter.way = 0;
    fighter.trail = {{fighter.walked, place}};
}

// Below the ground nobody could hit him, and he everybody.
bool Match::IsOnMap(const glm::vec3& place) const {
    constexpr glm::vec3 kBelow{4, 1.5f, 4}, kAbove{4, 10, 4};  // he jumps onto things without ground
    const auto* ground = realm_.facts.AreaOf(room_.info.MI, 0);
    return !ground || ground->Holds(place, kBelow, kAbove);
}

// Answers whether he can have got there. What a slow line holds back comes all at once.
bool Match::Walk(Fighter& fighter, const glm::vec3& place) {
    constexpr float kNear = 8;       // he has moved on since he was put there
    constexpr double kArrives = 20;  // later than that nobody leaps back to it
    if (!IsOnMap(place)) return false;
    const double now = realm_.timers.Now();
    fighter.way += static_cast<float>(now - fighter.walked) * kFastest;
    fighter.walked = now;
    const glm::vec3 step = place - fighter.place;
    const float length = glm::length(glm::vec3(step.x, std::max(step.y, 0.0f), step.z));
    const bool isThere = length <= fighter.way,
               isAtStart = now - fighter.started <= kArrives && glm::distance(place, fighter.start) <= kNear;
    if (!isThere && !isAtStart) return false;
    fighter.way = std::min(isThere ? fighter.way - length : 0, static_cast<float>(kLate) * kFastest);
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

// Whether there was a free line between them. He may have stepped back since, and the other one have gone as
// long ago as a line may be behind.
bool Match::CanSee(const Fighter& from, const Fighter& victim) const {
    constexpr float kEyes[] = {3.3f, 2.4f, 5.6f};  // the last in a jump of which news is still to come
    constexpr float kBody[] = {2, 4, 0.5f};
    const auto& start = from.trail.front().second;
    const bool jumps = std::ranges::any_of(
        from.trail, [&](const auto& at) { return std::abs(at.second.y - start.y) > 0.2f; });
    const auto bodies = LastPlaces(victim, kLate);
    for (const glm::vec3& eye : LastPlaces(from, 0.5))
        for (const glm::vec3& body : bodies)
            for (const float high : std::span(kEyes).first(jumps ? 3 : 2))
                for (const float part : kBody)
                    if (realm_.facts.IsFree(room_.info.MI, eye + glm::vec3(0, high, 0),
                                            body + glm::vec3(0, part, 0)))
                        return true;
    return false;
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

// Shots that arrive together come out one after the other, as fast as the weapon shoots.
void Match::InTurn(Fighter& from, int item, std::function<void(Fighter& from)> shoot) {
    const double now = realm_.timers.Now();
    double& next = from.shootsAgain[item];
    const double wait = std::max(next - now, 0.0);
    if (wait > kLate) return;
    next = now + wait + PauseAfter(*WeaponRow(item));
    if (wait <= 0) return shoot(from);
    InThisRound(wait, [this, index = from.index, shoot = std::move(shoot)] {
        if (Fighter* still = At(index)) shoot(*still);
    });
}

void Match::Launch(Fighter& from, int item) {
    const double now = realm_.timers.Now();
    std::erase_if(from.thrown, [now](const Thrown& one) { return now > one.when + kFuse; });
    from.thrown.push_back({item, from.place, now, {}});
}

// Something he has thrown that can have gone off there: `item`, or any if that is 0. Each hurts everybody
// once.
const Thrown* Match::Exploded(Fighter& from, int item, const glm::vec3& place, int victim) {
    for (Thrown& one : from.thrown)
        if ((item == 0 || one.item == item) && WeaponRow(one.item)->AmmoDamage > 0 &&
            CanExplodeAt(one, place) && one.hurt.insert(victim).second)
            return &one;
    return nullptr;
}

bool Match::CanExplodeAt(const Thrown& one, const glm::vec3& place) const {
    return realm_.timers.Now() <= one.when + kFuse && glm::distance(one.from, place) <= kLongestThrow;
}

}  // namespace host
