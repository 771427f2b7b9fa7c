// The menu of a match.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDGameMenu : public NHUDBase {};
