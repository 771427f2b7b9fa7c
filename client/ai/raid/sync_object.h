// The participants of a raid: monsters, and players as monsters see them.
#pragma once

#include <glm/vec3.hpp>
#include <vector>

#include "engine/core/ref.h"

class Game3rdPlayer;

namespace PVE {

class Player;
using PlayerList = std::vector<engine::Owned<Player>>;  // by character index

class SyncObject : public engine::Object {
public:
    virtual void Init() = 0;
    virtual void Update(const PlayerList& playerList, float dt) = 0;
    virtual glm::vec3 GetPos() const = 0;  // the current position; _pos is the spawn position

    int _uid = 0;
    glm::vec3 _pos{0};  // spawn position
    glm::vec3 _rot{0};  // spawn rotation, in degrees
};

class Player : public SyncObject {
public:
    void Init() override {}
    void Update(const PlayerList&, float) override {}
    glm::vec3 GetPos() const override;
    void EndSpawnProtection() { _ignoredByMonstersUntil = 0; }

    engine::Ref<Game3rdPlayer> _g3p;  // null after the player has left

    // Until this game time, monsters ignore the player, because he has just respawned. The protection ends
    // earlier if he hurts somebody.
    double _ignoredByMonstersUntil = 0;
};

}  // namespace PVE
