// Who is being watched.
#pragma once

#include "client/hud/nhud_base.h"

class NHUDObservInfo : public NHUDBase {};
