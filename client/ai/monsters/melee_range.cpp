#include "client/ai/monsters/melee_range.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "client/data/tables/raid_tables.h"
#include "engine/core/maths.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

namespace PVE {

namespace {

LayerMask Walls() { return World::current->layers.Mask({"WorldModel"}); }

// Whether who leaps there meets him on its way, and all he sees is its belly.
bool LeadsThrough(const glm::vec3& from, const glm::vec3& to, const glm::vec3& player) {
    constexpr float kBodies = 2;  // as wide as both
    const glm::vec2 way(to.x - from.x, to.z - from.z), his(player.x - from.x, player.z - from.z);
    const float part = Clamp01(glm::dot(way, his) / std::max(glm::dot(way, way), 0.01f));
    return glm::distance(his, way * part) < kBodies;
}

}  // namespace

bool IsInMeleeRange(const glm::vec3& player, float range, const glm::vec3& from) {
    constexpr float kChest = 3, kHead = 3.9f, kKnees = 1, kShoulder = 0.7f, kHighest = 9.3f;
    const glm::vec3 way = player - from;
    const float up = std::clamp(way.y, -kHead, kHighest);
    if (glm::length(way - glm::vec3(0, up, 0)) >= range) return false;
    const glm::vec3 chest = from + glm::vec3(0, kChest, 0), rises(0, std::max(up - kChest, 0.0f), 0);
    if (rises.y > 0 && CastRay(chest, rises, rises.y, Walls())) return false;
    const glm::vec3 arm = chest + rises;
    const glm::vec3 aside = kShoulder * Normalised(glm::vec3(way.z, 0, -way.x));
    return std::ranges::any_of(std::initializer_list<glm::vec3>{{0, kChest, 0},
                                                                {0, kHead, 0},
                                                                {0, kKnees, 0},
                                                                {aside.x, kChest, aside.z},
                                                                {-aside.x, kChest, -aside.z}},
                               [&](const glm::vec3& part) {
                                   const glm::vec3 blow = player + part - arm;
                                   return !CastRay(arm, blow, glm::length(blow), Walls());
                               });
}

bool DoesMeleeHit(const MonsterRow& row, const glm::vec3& player, const glm::vec3& from) {
    return IsInMeleeRange(player, row.MaxHitDistance(), from);
}

bool CanAttack(const MonsterRow& row, const glm::vec3& player, const glm::vec3& from) {
    return IsInMeleeRange(player, static_cast<float>(row.Attack_Range), from) &&
           DoesMeleeHit(row, player, LungeDestination(row, player, from));
}

// As far from him as its arm gets, or he wouldn't see who strikes him: it steps back if it still gets at him
// from there. Who steps back in time gets away: it doesn't follow him any farther.
glm::vec3 LungeDestination(const MonsterRow& row, const glm::vec3& player, const glm::vec3& from) {
    const glm::vec3 way(player.x - from.x, 0, player.z - from.z);
    const float length = glm::length(way);
    if (length == 0) return from;
    const float left = std::clamp(length - row.StrikeRange(), -kMaxLunge, kMaxLunge);
    const glm::vec3 end = MoveAlongGround(from, from + way * (left / length));
    return left > 0 || DoesMeleeHit(row, player, end) ? end : from;
}

// Players squeeze into corners that are too narrow for monsters, and stand on what holds none: it goes where
// it gets at them from, beside them, around or below. Where no way leads up to him, or down, it leaps from
// there.
std::optional<glm::vec3> FindAttackPosition(const MonsterRow& row, const glm::vec3& player,
                                            const glm::vec3& from) {
    constexpr float kAside = 8, kFar = 8, kHere = 0.2f, kAround = 3.5f, kBelow = 9;
    std::optional<glm::vec3> through;  // him, if no other leap leads there
    for (const float below : {0.0f, kBelow})
        for (const glm::vec3& aside : {glm::vec3(0, -below, 0),
                                       {kAround, -below, 0},
                                       {-kAround, -below, 0},
                                       {0, -below, kAround},
                                       {0, -below, -kAround}}) {
            const auto place = NearestGround(player + aside, kAside);
            if (!place || glm::distance(*place, from) < kHere || !CanAttack(row, player, *place)) continue;
            const NavPath way = FindPath(from, *place);
            if (way.status == NavPath::Complete) return place;
            if (way.status == NavPath::None) continue;
            const glm::vec3 end = way.corners.back();
            const bool isThere = glm::distance(end, from) < kHere;
            if (!isThere && CanAttack(row, player, end)) return end;
            const NavPath back = FindPath(*place, end);
            const glm::vec3 landing = back.status == NavPath::None ? end : back.corners.back();
            if (CanLeap(from, landing, kFar)) {
                if (!LeadsThrough(from, landing, player)) return landing;
                if (!through) through = landing;
            } else if (!isThere && !through && CanLeap(end, landing, kFar)) {
                return end;
            }
        }
    return through;
}

// Up to another level, or down; over fences and through gates it doesn't.
bool CanLeap(const glm::vec3& from, const glm::vec3& to, float farthest) {
    constexpr float kLevel = 1.5f, kAbove = 3;
    const float rise = std::abs(to.y - from.y), top = std::max(from.y, to.y) + kAbove;
    const glm::vec3 start(from.x, top, from.z), way = glm::vec3(to.x, top, to.z) - start;
    return rise > kLevel && rise < farthest && glm::length(way) < farthest &&
           !CastRay(start, way, glm::length(way), Walls());
}

// On his nose he would see nothing but its belly; in front of him it would hold him in his corner.
std::optional<glm::vec3> FindWhirlwindPosition(const MonsterRow& row, const glm::vec3& player,
                                               const glm::vec3& from, float room) {
    constexpr float kTurn = 50;  // degrees
    const auto way = FindAttackPosition(row, player, from);
    const glm::vec3 off(from.x - player.x, 0, from.z - player.z);
    if (!way || glm::length(off) > room + 1) return way;
    const auto round = [&](float turn) {
        const glm::vec3 side = FromEuler({0, turn, 0}) * Normalised(off) * room;
        return MoveAlongGround(from, glm::vec3(player.x, from.y, player.z) + side);
    };
    const glm::vec3 left = round(kTurn), right = round(-kTurn);
    return glm::distance(from, right) > glm::distance(from, left) + 1 ? right : left;
}

}  // namespace PVE
