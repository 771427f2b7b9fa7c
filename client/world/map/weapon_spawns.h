// Where weapons lie at the start of a round: at each object below this one.
#pragma once

#include <vector>

#include "engine/scene/component.h"

class WeaponSpawns : public engine::Component {
public:
    static engine::Ref<WeaponSpawns> instance();  // none on maps without

    void SpawnWeapons();
    void RoundEnd();
    int SpawnPointCount() const { return static_cast<int>(_spawns.size()); }

private:
    void OnCreated() override;

    std::vector<engine::Ref<engine::SceneObject>> _spawns;
    bool _isSpawnWeapons = false;  // in this round
};
