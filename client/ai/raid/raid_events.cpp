#include "client/ai/raid/raid_events.h"

#include "engine/core/global_objects.h"

PVE::RaidEvents& PVE::RaidEvents::Instance() { return engine::GlobalObjects::Get<RaidEvents>(); }
