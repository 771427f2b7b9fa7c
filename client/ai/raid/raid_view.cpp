#include "client/ai/raid/raid_view.h"

#include "engine/core/process_state.h"

PVE::RaidView& PVE::RaidView::Now() { return engine::ProcessState::Of<RaidView>(); }
