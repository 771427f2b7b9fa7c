#include "client/match/match_events.h"

#include "engine/core/process_state.h"

MatchEvents& MatchEvents::Instance() { return engine::ProcessState::Get<MatchEvents>(); }
