// Finds out whether monsters can reach players with their melee attacks, and from where. All positions are
// those of the feet.
#pragma once

#include <glm/vec3.hpp>
#include <optional>

namespace QivData::ZombieInfoTable {
struct Info;
}

namespace PVE {

using MonsterRow = QivData::ZombieInfoTable::Info;

// Returns whether the monster's arm reaches a part of the player's body without touching walls or floors. To
// hit a player who stands higher, the monster stretches or hops.
bool IsInMeleeRange(const glm::vec3& playerPosition, float range, const glm::vec3& monsterPosition);

// Returns whether a strike that lands now hits the player.
bool DoesMeleeHit(const MonsterRow& row, const glm::vec3& playerPosition, const glm::vec3& monsterPosition);

// Returns whether the monster can start an attack: the player is near enough, and the strike hits after the
// lunge.
bool CanAttack(const MonsterRow& row, const glm::vec3& playerPosition, const glm::vec3& monsterPosition);

// Returns where the monster moves while it attacks, which is at most kMaxLunge away.
glm::vec3 LungeDestination(const MonsterRow& row, const glm::vec3& playerPosition,
                           const glm::vec3& monsterPosition);
inline constexpr float kMaxLunge = 2.3f;

// Returns where the monster has to go next to attack the player, or nothing if it can't get near enough. If
// CanLeap() is true for that position, the monster leaps there.
std::optional<glm::vec3> FindAttackPosition(const MonsterRow& row, const glm::vec3& playerPosition,
                                            const glm::vec3& monsterPosition);

// Returns whether a monster can leap from `from` to `to`: the positions are on different levels of the map,
// and at most `maxDistance` apart.
bool CanLeap(const glm::vec3& from, const glm::vec3& to, float maxDistance);

// Like FindAttackPosition(), for a whirlwind attack: near the player, the monster circles around the player
// at `distanceToKeep`.
std::optional<glm::vec3> FindWhirlwindPosition(const MonsterRow& row, const glm::vec3& playerPosition,
                                               const glm::vec3& monsterPosition, float distanceToKeep);

}  // namespace PVE
