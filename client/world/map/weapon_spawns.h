// Where weapons lie at the start of a round.
#pragma once

#include "engine/scene/component.h"

class WeaponSpawns : public engine::Component {
public:
    static engine::Ref<WeaponSpawns> instance();  // none on maps without

    void SpawnWeapons();
    void RoundEnd();
};
