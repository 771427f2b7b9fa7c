/*
 * Looks MatchView up in the engine's process state on each call, without caching it.
 */
#include "client/match/match_view.h"

#include "engine/core/process_state.h"

MatchView& MatchView::Now() { return engine::ProcessState::Of<MatchView>(); }
