// For the dead of a round: whom they watch.
#pragma once

#include "client/hud/nhud_base.h"

namespace engine {
class Label;
}

class NHUDObservInfo : public NHUDBase {
public:
    engine::Ref<engine::Label> WeaponLable, PlayerNameLable, HPValueLable;
    std::vector<engine::Ref<engine::SceneObject>> LogoList;  // of the red and the blue team
    HAS_FIELDS(NHUDObservInfo)

    void Show() override;
    void Hide() override;
    void OnInit() override { Hide(); }
    void OnUpdate() override;

private:
    bool _isShown = false;  // as soon as there is somebody
};
