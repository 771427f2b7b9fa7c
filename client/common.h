// The precompiled header of the game client; see engine/common.h.
#pragma once

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/core/singleton.h"
#include "client/core/ui/ui_label_ex.h"
#include "client/data/tables/game_data.h"
#include "client/net/hub.h"
#include "client/net/protocol/base_protocol.h"
#include "engine/common.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"
#include "engine/ui/sprite.h"
#include "engine/ui/tweens.h"
