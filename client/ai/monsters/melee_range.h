// Where monsters get at players. All places are feet.
#pragma once

#include <glm/vec3.hpp>
#include <optional>

namespace QivData::ZombieInfoTable {
struct Info;
}

namespace PVE {

using MonsterRow = QivData::ZombieInfoTable::Info;

// Not through walls or floors. It stretches and hops up to who stands higher, and gets at whatever of him it
// sees.
bool IsInMeleeRange(const glm::vec3& player, float range, const glm::vec3& from);
bool DoesMeleeHit(const MonsterRow& row, const glm::vec3& player, const glm::vec3& from);  // as its arm lands

// Whether it lifts its arm for him, and where it lunges meanwhile.
bool CanAttack(const MonsterRow& row, const glm::vec3& player, const glm::vec3& from);
glm::vec3 LungeDestination(const MonsterRow& row, const glm::vec3& player, const glm::vec3& from);
inline constexpr float kMaxLunge = 2.3f;  // the farthest

// Where to go next to strike him; none if it can't get at him. CanLeap says whether it leaps there.
std::optional<glm::vec3> FindAttackPosition(const MonsterRow& row, const glm::vec3& player,
                                            const glm::vec3& from);
bool CanLeap(const glm::vec3& from, const glm::vec3& to, float farthest);

// The same for who strikes all around: near him it goes on round him, with so much room between them.
std::optional<glm::vec3> FindWhirlwindPosition(const MonsterRow& row, const glm::vec3& player,
                                               const glm::vec3& from, float room);

}  // namespace PVE
