// Who shot the player, and when he is back.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDRespawn : public NHUDBase {
public:
    engine::Ref<engine::Label> DieReson, FromWhere;
    engine::Ref<engine::ProgressBar> Respawn_ing;
    std::vector<engine::Ref<engine::SceneObject>> Away;  // what stands by his health and his map
    HAS_FIELDS(NHUDRespawn)

    void RespawnStart(const std::string& enemyName, int weaponIndex);

private:
    void OnFrame() override;
    void RespawnComplete();

    double _diedAt = 0;
};
