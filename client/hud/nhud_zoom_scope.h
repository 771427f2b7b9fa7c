// Covers the screen with the picture of a scope while the player looks through a scope.
#pragma once

#include <vector>

#include "client/hud/nhud_base.h"

namespace engine {
class Widget;
}

class NHUDZoomScope : public NHUDBase {
public:
    engine::Ref<engine::SceneObject> _fullZoomImage;
    std::vector<engine::Ref<engine::Widget>> Dimmed;  // elements over the scope, which become transparent
    HAS_FIELDS(NHUDZoomScope)

    void Show() override;
    void Hide() override;
    void OnInit() override;

private:
    void SetScopeVisible(bool visible);
};
