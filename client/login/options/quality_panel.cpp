// For developers: the lobby's layout has a button for each quality level of the pictures, lowest first.
#include "client/login/options/game_option.h"
#include "engine/scene/class_info.h"

class Settings : public engine::Component {
public:
    void SetQualityLevel(int level) { GameOption::SetQualityLevel(level); }
    HAS_FIELDS(Settings)
};

FIELDS(Settings, void)
METHODS(Settings, SetQualityLevel)
REGISTER_COMPONENT(Settings)
