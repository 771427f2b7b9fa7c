// What takes part in a raid: monsters, and players as monsters see them.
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
    virtual glm::vec3 GetPos() const = 0;  // where it is now

    int _uid = 0;
    glm::vec3 _pos{0}, _rot{0};  // where it begins; in degrees
};

class Player : public SyncObject {
public:
    void Init() override {}
    void Update(const PlayerList&, float) override {}
    glm::vec3 GetPos() const override;  // his figure's

    engine::Ref<Game3rdPlayer> _g3p;  // none once he has left
    double _unseenUntil = 0;          // in game time: he has just come back, and hurt nobody since
};

}  // namespace PVE
