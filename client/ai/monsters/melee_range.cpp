#include "client/ai/monsters/melee_range.h"

#include <algorithm>
#include <cmath>

#include "client/data/tables/raid_tables.h"
#include "engine/core/maths.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

using namespace engine;

namespace PVE {

namespace {

// Returns whether a wall, floor or ceiling of the map is between `start` and `start + offset`.
bool IsBlocked(const glm::vec3& start, const glm::vec3& offset) {
    const LayerMask walls = World::current->layers.Mask({"WorldModel"});
    return bool(CastRay(start, offset, glm::length(offset), walls));
}

bool IsSamePosition(const glm::vec3& a, const glm::vec3& b) {
    constexpr float kTolerance = 0.2f;
    return glm::distance(a, b) < kTolerance;
}

constexpr float kChestHeight = 3;
constexpr float kHeadHeight = 3.9f;

// Returns whether no wall is between a monster's arm and the player's chest, head, knees or one of the
// shoulders. The distance doesn't matter here.
bool HasFreeWayToBody(const glm::vec3& armPosition, const glm::vec3& playerPosition) {
    constexpr float kKneeHeight = 1;
    constexpr float kMiddleToShoulder = 0.7f;
    const glm::vec3 toPlayer = playerPosition - armPosition;
    const glm::vec3 sidewaysFromMonster = Normalised(glm::vec3(toPlayer.z, 0, -toPlayer.x));
    const glm::vec3 toShoulder = kMiddleToShoulder * sidewaysFromMonster;
    const glm::vec3 bodyPartOffsets[] = {{0, kChestHeight, 0},
                                         {0, kHeadHeight, 0},
                                         {0, kKneeHeight, 0},
                                         {toShoulder.x, kChestHeight, toShoulder.z},
                                         {-toShoulder.x, kChestHeight, -toShoulder.z}};
    return std::ranges::any_of(bodyPartOffsets, [&](const glm::vec3& offset) {
        return !IsBlocked(armPosition, playerPosition + offset - armPosition);
    });
}

// A monster can leap from the end of its path to ground that it can't reach on foot. Returns where it lands:
// of all points to which it could walk from `position`, the one that is nearest to the path's end.
glm::vec3 FindLanding(const glm::vec3& position, const glm::vec3& pathEnd) {
    const NavPath pathBack = FindPath(position, pathEnd);
    return pathBack.status == NavPath::NotFound ? pathEnd : pathBack.corners.back();
}

// Returns whether a leap would carry a monster through the player, who would see only the inside of its body.
bool PassesThroughPlayer(const glm::vec3& from, const glm::vec3& to, const glm::vec3& playerPosition) {
    constexpr float kMinDistance = 2;  // from the player, so that the bodies don't overlap
    const glm::vec2 leap(to.x - from.x, to.z - from.z);
    const glm::vec2 toPlayer(playerPosition.x - from.x, playerPosition.z - from.z);
    const float fraction = Clamp01(glm::dot(leap, toPlayer) / std::max(glm::dot(leap, leap), 0.01f));
    return glm::distance(toPlayer, leap * fraction) < kMinDistance;
}

// Where monsters look for ground from which they can attack a player: at the player's position, around it,
// and at the corresponding positions on the level below.
constexpr float kAround = 3.5f;
constexpr float kBelow = -9;
constexpr glm::vec3 kAttackOffsets[] = {
    {0, 0, 0},      {kAround, 0, 0},      {-kAround, 0, 0},      {0, 0, kAround},      {0, 0, -kAround},
    {0, kBelow, 0}, {kAround, kBelow, 0}, {-kAround, kBelow, 0}, {0, kBelow, kAround}, {0, kBelow, -kAround}};

}  // namespace

// Returns whether a monster's arm reaches a player without touching walls. The monster can stretch, hop or
// bend down, so height differences count towards `range` only as far as it can't bridge them in this way.
bool IsInMeleeRange(const glm::vec3& playerPosition, float range, const glm::vec3& monsterPosition) {
    constexpr float kMaxHeightAbove = 9.3f;
    constexpr float kMaxHeightBelow = kHeadHeight;
    const glm::vec3 toPlayer = playerPosition - monsterPosition;
    const float reachedHeight = std::clamp(toPlayer.y, -kMaxHeightBelow, kMaxHeightAbove);
    if (glm::length(toPlayer - glm::vec3(0, reachedHeight, 0)) >= range) return false;

    const glm::vec3 chest = monsterPosition + glm::vec3(0, kChestHeight, 0);
    const glm::vec3 hop(0, std::max(reachedHeight - kChestHeight, 0.0f), 0);
    if (hop.y > 0 && IsBlocked(chest, hop)) return false;
    return HasFreeWayToBody(chest + hop, playerPosition);
}

// Returns whether a strike hits the player. Called when the strike of the attack animation lands, and to
// find out in advance whether a strike from a position would hit.
bool DoesMeleeHit(const MonsterRow& row, const glm::vec3& playerPosition, const glm::vec3& monsterPosition) {
    return IsInMeleeRange(playerPosition, row.MaxHitDistance(), monsterPosition);
}

// Returns whether the player is near enough for an attack, and the strike would hit after the monster's
// lunge.
bool CanAttack(const MonsterRow& row, const glm::vec3& playerPosition, const glm::vec3& monsterPosition) {
    const auto attackRange = static_cast<float>(row.Attack_Range);
    return IsInMeleeRange(playerPosition, attackRange, monsterPosition) &&
           DoesMeleeHit(row, playerPosition, LungeDestination(row, playerPosition, monsterPosition));
}

// Returns where the monster moves during an attack: to where its arm just reaches the player, so that the
// player sees the whole monster. A monster that is too near steps back, unless its strike would then miss.
// The lunge is short, so that players can dodge the strike by stepping back before it lands.
glm::vec3 LungeDestination(const MonsterRow& row, const glm::vec3& playerPosition,
                           const glm::vec3& monsterPosition) {
    const glm::vec3 toPlayer(playerPosition.x - monsterPosition.x, 0, playerPosition.z - monsterPosition.z);
    const float distance = glm::length(toPlayer);
    if (distance == 0) return monsterPosition;
    const float lunge = std::clamp(distance - row.StrikeRange(), -kMaxLunge, kMaxLunge);
    const glm::vec3 destination =
        MoveAlongGround(monsterPosition, monsterPosition + toPlayer * (lunge / distance));
    const bool movesForward = lunge > 0;
    return movesForward || DoesMeleeHit(row, playerPosition, destination) ? destination : monsterPosition;
}

namespace {

// What a monster does next to get to a position from which it can attack.
enum class Approach { Walk, Leap, LeapThroughPlayer, WalkThenLeap };

struct AttackRoute {
    Approach approach;
    glm::vec3 destination;  // where the monster walks or leaps
};

// Returns whether `position` isn't where the monster already is, and the monster can attack from there.
bool IsNewAttackPosition(const MonsterRow& row, const glm::vec3& playerPosition, const glm::vec3& position,
                         const glm::vec3& monsterPosition) {
    return !IsSamePosition(position, monsterPosition) && CanAttack(row, playerPosition, position);
}

// Returns how a monster leaps to an attack position, or nothing if it can't. If the position is too far away,
// the monster first walks to `pathEnd`, the point nearest to the attack position that it can reach on foot.
std::optional<AttackRoute> FindLeap(const glm::vec3& attackPosition, const glm::vec3& pathEnd,
                                    const glm::vec3& playerPosition, const glm::vec3& monsterPosition) {
    constexpr float kMaxLeap = 8;
    const glm::vec3 landing = FindLanding(attackPosition, pathEnd);
    if (CanLeap(monsterPosition, landing, kMaxLeap)) {
        const bool passesPlayer = PassesThroughPlayer(monsterPosition, landing, playerPosition);
        return AttackRoute{passesPlayer ? Approach::LeapThroughPlayer : Approach::Leap, landing};
    }
    const bool isAtPathEnd = IsSamePosition(pathEnd, monsterPosition);
    if (isAtPathEnd || !CanLeap(pathEnd, landing, kMaxLeap)) return std::nullopt;
    return AttackRoute{Approach::WalkThenLeap, pathEnd};
}

// Returns how a monster gets to an attack position, or nothing if it can't. The monster prefers to walk.
std::optional<AttackRoute> FindRouteTo(const glm::vec3& attackPosition, const MonsterRow& row,
                                       const glm::vec3& playerPosition, const glm::vec3& monsterPosition) {
    const NavPath path = FindPath(monsterPosition, attackPosition);
    if (path.status == NavPath::Complete) return AttackRoute{Approach::Walk, attackPosition};
    if (path.status == NavPath::NotFound) return std::nullopt;

    const glm::vec3 pathEnd = path.corners.back();  // as near to the attack position as the monster can walk
    if (IsNewAttackPosition(row, playerPosition, pathEnd, monsterPosition))
        return AttackRoute{Approach::Walk, pathEnd};
    return FindLeap(attackPosition, pathEnd, playerPosition, monsterPosition);
}

// Returns how a monster gets to the attack position on the ground near `searchPosition`, or nothing if there
// is none that it can reach.
std::optional<AttackRoute> FindRouteNear(const glm::vec3& searchPosition, const MonsterRow& row,
                                         const glm::vec3& playerPosition, const glm::vec3& monsterPosition) {
    constexpr float kGroundSearchRadius = 8;
    const auto ground = NearestGround(searchPosition, kGroundSearchRadius);
    if (!ground || !IsNewAttackPosition(row, playerPosition, *ground, monsterPosition)) return std::nullopt;
    return FindRouteTo(*ground, row, playerPosition, monsterPosition);
}

}  // namespace

// Returns where the monster has to go next to attack the player, or nothing if it can't reach the player.
//
// Players can stand in narrow corners and on objects where monsters can't walk. The monster then attacks
// from a position beside or below the player.
std::optional<glm::vec3> FindAttackPosition(const MonsterRow& row, const glm::vec3& playerPosition,
                                            const glm::vec3& monsterPosition) {
    std::optional<glm::vec3> leapThroughPlayer;  // the destination of the first such leap
    for (const glm::vec3& offset : kAttackOffsets) {
        const auto route = FindRouteNear(playerPosition + offset, row, playerPosition, monsterPosition);
        if (!route) continue;
        const bool isDirect = route->approach == Approach::Walk || route->approach == Approach::Leap;
        if (isDirect) return route->destination;
        if (leapThroughPlayer) continue;  // Only a direct route is better.
        if (route->approach == Approach::WalkThenLeap) return route->destination;
        leapThroughPlayer = route->destination;
    }
    return leapThroughPlayer;
}

// Returns whether a monster can leap from one position to another. Monsters leap only up or down to another
// level, not over fences or through gates on the same level.
bool CanLeap(const glm::vec3& from, const glm::vec3& to, float maxDistance) {
    constexpr float kMinHeightDifference = 1.5f;
    constexpr float kHeightAboveGround = 3;
    const float heightDifference = std::abs(to.y - from.y);
    const float leapHeight = std::max(from.y, to.y) + kHeightAboveGround;
    const glm::vec3 start(from.x, leapHeight, from.z);
    const glm::vec3 leap = glm::vec3(to.x, leapHeight, to.z) - start;
    if (heightDifference <= kMinHeightDifference || heightDifference >= maxDistance) return false;
    return glm::length(leap) < maxDistance && !IsBlocked(start, leap);
}

namespace {

// Returns the next position of a monster that circles around a player at `distance`: to the left, or to the
// right if walls leave more room there.
glm::vec3 NextPositionAroundPlayer(const glm::vec3& playerPosition, const glm::vec3& monsterPosition,
                                   float distance) {
    constexpr float kStepDegrees = 50;
    constexpr float kMinAdvantageOfRight = 1;  // metres
    const glm::vec3 circleCentre(playerPosition.x, monsterPosition.y, playerPosition.z);
    const glm::vec3 fromCentre = monsterPosition - circleCentre;
    const auto positionAfterStep = [&](float degrees) {
        const glm::vec3 direction = FromEuler({0, degrees, 0}) * Normalised(fromCentre);
        return MoveAlongGround(monsterPosition, circleCentre + direction * distance);  // stops at walls
    };
    const glm::vec3 left = positionAfterStep(kStepDegrees);
    const glm::vec3 right = positionAfterStep(-kStepDegrees);
    const float freeDistanceLeft = glm::distance(monsterPosition, left);
    const float freeDistanceRight = glm::distance(monsterPosition, right);
    return freeDistanceRight > freeDistanceLeft + kMinAdvantageOfRight ? right : left;
}

}  // namespace

// Returns where the monster moves next during a whirlwind attack: to the player, and then in a circle around
// the player.
//
// The monster circles because directly in front of the player it would fill the screen, and would block the
// player's way out of a corner.
std::optional<glm::vec3> FindWhirlwindPosition(const MonsterRow& row, const glm::vec3& playerPosition,
                                               const glm::vec3& monsterPosition, float distanceToKeep) {
    constexpr float kTolerance = 1;  // metres
    const auto attackPosition = FindAttackPosition(row, playerPosition, monsterPosition);
    const glm::vec3 fromPlayer(monsterPosition.x - playerPosition.x, 0, monsterPosition.z - playerPosition.z);
    const bool isNearPlayer = glm::length(fromPlayer) <= distanceToKeep + kTolerance;
    if (!attackPosition || !isNearPlayer) return attackPosition;
    return NextPositionAroundPlayer(playerPosition, monsterPosition, distanceToKeep);
}

}  // namespace PVE
