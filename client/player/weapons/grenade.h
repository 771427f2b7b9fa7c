// A thrown grenade until it has gone off. Everybody sees it fly; its thrower alone says whom it hits.
#pragma once

#include <glm/vec3.hpp>

#include "client/net/protocol/weapon_types.h"
#include "engine/scene/component.h"

class Game3rdPlayer;
class GameMode;
class QivGVGrenadeObject;
class QivModelObject;
struct WEAPONINFO;

class Grenade : public engine::Component {
public:
    static void Throw(int throwIndex, int weaponItemID, const glm::vec3& pos, const glm::vec3& vel);

    void Create(int throwIndex, int weaponItemID, const glm::vec3& pos, const glm::vec3& vel, float fuse);

    // In seconds, by the squared distance on the ground and the weapon's reach.
    static float GetBlindSeconds(float squaredDistance, float range, bool isSeen);
    static bool CanHitGrenade(const glm::vec3& place, const Game3rdPlayer& player);  // nothing hides him

private:
    engine::Routine Boom(float fuse);
    engine::Routine WarnOfIt();
    engine::Routine SmokeThrow();
    engine::Routine FlashBang();
    engine::Routine UntilItLies();

    void CheckBoom(const glm::vec3& place);
    void End();
    void OnDestroyed() override;

    engine::Ref<QivModelObject> _ModelObj;
    engine::Ref<QivGVGrenadeObject> _flight;
    const WEAPONINFO* _WeaponInfo = nullptr;
    int m_nThrowIndex = -1, weaponItemID = 0;
};
