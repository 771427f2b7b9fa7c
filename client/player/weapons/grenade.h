// A thrown grenade, from the hand to the explosion. Every client shows it, but only the thrower's client
// tells the server whom it has hit.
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
    // `throwerIndex` is the character index of the thrower. `force` is the direction and the strength of the
    // throw, which the physics engine turns into the start velocity.
    static void Throw(int throwerIndex, int weaponItemID, const glm::vec3& pos, const glm::vec3& force);

    void Create(int throwerIndex, int weaponItemID, const glm::vec3& pos, const glm::vec3& force,
                float fuseSeconds);

    // How long a flash bang blinds a player. 0 beyond its range.
    static float GetBlindSeconds(float squaredDistance, float range, bool looksAtFlash);
    // Whether no cover protects the player from an explosion at this position.
    static bool CanHitGrenade(const glm::vec3& position, const Game3rdPlayer& player);

private:
    bool IsInDanger(const Game3rdPlayer& player) const;
    bool IsHitByBlast(const Game3rdPlayer& player, const glm::vec3& position) const;
    void ThrowModel(const glm::vec3& start, const glm::vec3& force);
    void PrepareModel(engine::SceneObject& model);
    void StartEffect(float fuseSeconds);
    engine::Coroutine Boom(float fuseSeconds);
    engine::Coroutine SmokeThrow();
    engine::Coroutine FlashBang();
    engine::Coroutine WarnLocalPlayer();
    engine::Coroutine WaitUntilLanded();
    float LocalPlayerBlindSeconds(const glm::vec3& flash) const;

    glm::vec3 GetPosition() const;
    void ShakeCamera(const glm::vec3& position) const;
    void CheckBoom(const glm::vec3& position);
    void HitMonsters(const glm::vec3& position);
    void HitPlayers(const glm::vec3& position);
    void End();
    void OnDestroyed() override;

    engine::Ref<QivModelObject> _ModelObj;
    engine::Ref<QivGVGrenadeObject> _flight;
    const WEAPONINFO* _WeaponInfo = nullptr;
    int m_nThrowIndex = -1;  // character index of the thrower
    int weaponItemID = 0;
};
