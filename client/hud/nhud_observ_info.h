// Shows a player who has died which teammate the camera follows, with weapon and health.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDObservInfo : public NHUDBase {
public:
    engine::Ref<engine::Label> WeaponLable, PlayerNameLable, HPValueLable;
    std::vector<engine::Ref<engine::SceneObject>> LogoList;  // the logos of the red and the blue team
    HAS_FIELDS(NHUDObservInfo)

    void Show() override;
    void Hide() override;
    void OnInit() override { Hide(); }
    void OnUpdate() override;

private:
    bool _isEnabled = false;  // whether the panel shows as soon as the camera follows another player
};
