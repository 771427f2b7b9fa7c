// Shows how a round ended; after the last one it leads to the result scene.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDRoundResult : public NHUDBase {};
