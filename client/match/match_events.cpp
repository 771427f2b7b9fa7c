/*
 * Fetches MatchEvents from the engine's global objects; nothing is stored here.
 */
#include "client/match/match_events.h"

#include "engine/core/global_objects.h"

MatchEvents& MatchEvents::Instance() { return engine::GlobalObjects::Get<MatchEvents>(); }
