// What is seen through a scope.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDZoomScope : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> _fullZoomImage;
    HAS_FIELDS(NHUDZoomScope)

    void Show() override;
    void Hide() override;
    void OnInit() override;
};
