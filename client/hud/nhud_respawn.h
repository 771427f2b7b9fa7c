// After the local player's death, shows who killed them, and how long the respawn takes.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
class ProgressBar;
}  // namespace engine

class NHUDRespawn : public NHUDBase {
public:
    engine::Ref<engine::Label> DieReson;   // the killer and the weapon
    engine::Ref<engine::Label> FromWhere;  // direction and distance of the killer
    engine::Ref<engine::ProgressBar> Respawn_ing;
    std::vector<engine::Ref<engine::SceneObject>> Away;  // further objects that are hidden until the respawn
    HAS_FIELDS(NHUDRespawn)

    void RespawnStart(const std::string& killerName, int weaponItemID);  // the player has died

private:
    void OnFrame() override;
    void RespawnComplete();
    void SetOtherElementsShown(bool shown);

    double _deathTime = 0;  // on the real-time clock
};
