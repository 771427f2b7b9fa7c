// What is seen through a scope.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDZoomScope : public NHUDBase {};
