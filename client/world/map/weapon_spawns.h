// Puts weapons on the ground at the start of a round. Each child of this component's object marks the
// position of a weapon.
#pragma once

#include <vector>

#include "engine/scene/component.h"

class WeaponSpawns : public engine::Component {
public:
    static engine::Ref<WeaponSpawns> instance();  // null if the map has no weapon spawns

    void SpawnWeapons();
    void RoundEnd();
    int SpawnPointCount() const { return static_cast<int>(_spawnPoints.size()); }

private:
    void OnCreated() override;

    std::vector<engine::Ref<engine::SceneObject>> _spawnPoints;
    bool _isSpawnWeapons = false;  // the weapons of this round have been spawned
};
