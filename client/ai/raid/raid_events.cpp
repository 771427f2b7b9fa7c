#include "client/ai/raid/raid_events.h"

#include "engine/core/process_state.h"

PVE::RaidEvents& PVE::RaidEvents::Instance() { return engine::ProcessState::Get<RaidEvents>(); }
