// A panel for developers in the lobby, with a button for each quality level of the graphics.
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
