#include "host/walls.h"

#include <algorithm>
#include <array>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

#include "client/data/tables/damage_rules.h"
#include "client/data/tables/records.h"

namespace host {

FIELDS(Wall, void, Map, Middle, Half, Turn)

void Walls::Read(std::string_view rows) {
    QivData::Records<Wall> walls;
    walls.Read(rows);
    for (const Wall& wall : walls.Infos.Info)
        maps_[wall.Map].push_back(
            {wall.Middle, wall.Half, glm::transpose(glm::mat3_cast(glm::normalize(glm::quat(wall.Turn))))});
}

float Walls::OrientedBox::HitFraction(const glm::vec3& from, const glm::vec3& to) const {
    const glm::vec3 begin = inside * (from - middle), way = inside * (to - from);
    float enters = 0, leaves = 1;  // parts of the way
    for (int i = 0; i < 3; ++i) {
        if (way[i] == 0) {
            if (std::abs(begin[i]) >= half[i]) return 1;
            continue;
        }
        const float a = (-half[i] - begin[i]) / way[i], b = (half[i] - begin[i]) / way[i];
        enters = std::max(enters, std::min(a, b));
        leaves = std::min(leaves, std::max(a, b));
    }
    return enters < leaves ? enters : 1;
}

// Railings and other small things hold nobody up, and hide him neither. In a gap there is no room for him.
bool Walls::IsInsideWall(int map, const glm::vec3& place) const {
    constexpr float kThin = 0.4f;  // he is thicker
    const auto found = maps_.find(map);
    return found != maps_.end() && std::ranges::all_of(std::array{1, 2, 3}, [&](int high) {
               const glm::vec3 part = place + glm::vec3(0, high, 0);
               return std::ranges::any_of(found->second, [&](OrientedBox body) {
                   body.half += kThin;
                   return body.IsBetween(part, part);
               });
           });
}

bool Walls::IsPathClear(int map, const glm::vec3& from, const glm::vec3& to) const {
    constexpr glm::vec3 kWaist{0, 2, 0};
    const auto found = maps_.find(map);
    return found == maps_.end() || std::ranges::none_of(found->second, [&](const OrientedBox& body) {
               return body.IsBetween(from + kWaist, to + kWaist);
           });
}

bool Walls::HasLineOfSight(int map, const glm::vec3& from, std::span<const glm::vec3> to) const {
    constexpr glm::vec3 kStands{0, 3.5f, 0}, kDucks{0, 2.4f, 0};
    return Shows(map, std::array{from + kStands, from + kDucks}, to);
}

bool Walls::HasLineOfSightFromPoint(int map, const glm::vec3& point, std::span<const glm::vec3> to) const {
    return Shows(map, {&point, 1}, to);
}

// Whoever shows an arm or a foot beside a corner can be hit there, and through a gap that is hardly wider
// than a bullet. What hid one part of him is looked at first: it will hide what is beside that, too.
bool Walls::Shows(int map, std::span<const glm::vec3> eyes, std::span<const glm::vec3> to) const {
    constexpr float kTall = 4.3f, kNeck = 3.6f, kHead = 0.4f, kArms = 1, kApart = 0.5f;
    constexpr float kSides[] = {0, 0.5f, -0.5f, 1, -1};
    const auto found = maps_.find(map);
    if (found == maps_.end()) return true;
    glm::vec3 low = eyes[0], high = eyes[0];
    for (const auto& places : {eyes, to})
        for (const glm::vec3& place : places) low = glm::min(low, place), high = glm::max(high, place);
    std::vector<const OrientedBox*> near;
    for (const OrientedBox& body : found->second) {
        const glm::vec3 reach(glm::length(body.half) + kArms);
        if (glm::all(glm::greaterThan(body.middle + reach, low)) &&
            glm::all(glm::lessThan(body.middle - reach, high + glm::vec3(0, kTall, 0))))
            near.push_back(&body);
    }
    const auto sees = [&](const glm::vec3& eye, const glm::vec3& part) {
        const auto wall = std::ranges::find_if(near, [&](auto* body) { return body->IsBetween(eye, part); });
        if (wall == near.end()) return true;
        std::swap(*wall, near.front());
        return false;
    };
    return std::ranges::any_of(to, [&](const glm::vec3& feet) {
        const glm::vec3 way = feet - eyes[0];
        const glm::vec3 aside = glm::vec3(way.z, 0, -way.x) / std::max(std::hypot(way.x, way.z), 0.1f);
        for (const glm::vec3& eye : eyes)
            for (const float side : kSides)
                for (float up = kTall; up > 0; up -= kApart)
                    if (sees(eye, feet + aside * side * (up > kNeck ? kHead : kArms) + glm::vec3(0, up, 0)))
                        return true;
        return false;
    });
}

std::vector<glm::vec3> Walls::ProjectilePath(int map, const QivData::Trajectory& flight) const {
    constexpr float kSlack = 0.5f;    // seconds: a slow frame
    constexpr float kGrazed = 0.02f;  // not so deep: on its client's screen it may have passed
    const auto found = maps_.find(map);
    auto walls = found == maps_.end() ? std::vector<OrientedBox>() : found->second;
    for (OrientedBox& body : walls) body.half -= glm::min(body.half / 2.0f, kGrazed);
    std::vector<glm::vec3> way{flight.from};
    float free = 1;
    for (float flown = 0; flown < QivData::Trajectory::kFuseTime + kSlack && free == 1;) {
        const glm::vec3 from = way.back(), to = flight.PositionAt(flown += QivData::Trajectory::kTimeStep);
        for (const OrientedBox& body : walls) free = std::min(free, body.HitFraction(from, to));
        way.push_back(glm::mix(from, to, free));
    }
    return way;
}

bool Walls::BlastReaches(int map, const glm::vec3& blast, const glm::vec3& feet, bool ducks) const {
    const glm::vec3 start = blast + glm::vec3(0, 0.2f, 0);
    const auto found = maps_.find(map);
    return found == maps_.end() ||
           std::ranges::any_of(QivData::DamageRules::HeadAndChestHeights(ducks), [&](float high) {
               return std::ranges::none_of(found->second, [&](const OrientedBox& body) {
                   return body.IsBetween(start, feet + glm::vec3(0, high, 0));
               });
           });
}

}  // namespace host
