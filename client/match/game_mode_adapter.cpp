#include "client/match/game_mode_adapter.h"

#include "client/ai/raid/pve_mode.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode_ai_td.h"
#include "client/match/team_modes.h"
#include "client/net/protocol/round_protocol.h"
#include "engine/core/global_objects.h"

// Returns the only adapter, which owns the game mode of the running match.
GameModeAdapter& GameModeAdapter::Instance() { return engine::GlobalObjects::Get<GameModeAdapter>(); }

GameModeAdapter::GameModeAdapter() = default;
GameModeAdapter::~GameModeAdapter() = default;

namespace {

template <class Mode>
engine::Owned<GameMode> Make() {
    return engine::Owned<GameMode>(new Mode);
}

// Creates the object with the rules of a game mode. Returns null for modes that have no match.
engine::Owned<GameMode> CreateGameMode(eModeIndex modeType) {
    switch (modeType) {
        case ModeIndex_TeamDeath:
            return Make<GameMode>();
        case ModeIndex_TeamMatch:
            return Make<TMGameMode>();  // like team deathmatch, but the dead watch their teammates
        case ModeIndex_DeathMatch:
            return Make<DMGameMode>();
        case ModeIndex_BotMode_TD:
            return Make<GameMode_AI_TD>();
        case ModeIndex_BombMatch:
            return Make<BombGameMode>();
        case ModeIndex_Eliminate:
            return Make<GameMode_Eliminate>();  // rounds without respawn
        case ModeIndex_AIRaid:
            return Make<PVE::PVEMode>();
        case ModeIndex_Tutorial:
        case ModeIndex_DevMode:
            return nullptr;
        default:
            return Make<GameMode>();  // unknown modes are played as team deathmatch
    }
}

}  // namespace

// Replaces the last match's mode by a new one. Returns null for modes that have no match.
GameMode* GameModeAdapter::CreateMode(eModeIndex modeType) {
    Clear();
    ::GameMode::LastMatchResult() = nullptr;  // the new match has no result yet
    _gameMode = CreateGameMode(modeType);
    if (_gameMode) _gameMode->SetModeIndex(modeType);
    return _gameMode.get();
}

void GameModeAdapter::SetMode(engine::Owned<::GameMode> mode) {
    Clear();
    _gameMode = std::move(mode);
}

void GameModeAdapter::Clear() {
    if (_gameMode) _gameMode->Clear();
    _gameMode.reset();
    _hasExited = false;
}

void GameModeAdapter::OnEnterWorld() {
    if (_gameMode) _gameMode->EnterWorld();
}
// Ends the match; further calls do nothing. ExitWorld() is called through a Handler, which catches
// exceptions, because the player must be able to leave even if something fails there.
void GameModeAdapter::OnExitWorld() {
    if (!_gameMode || _hasExited) return;
    _hasExited = true;
    engine::Handler<>(_gameMode.get(), &::GameMode::ExitWorld)();
}
void GameModeAdapter::OnFirstUpdate() {
    if (_gameMode) _gameMode->FirstUpdate();
}
void GameModeAdapter::OnKeyInputUpdate() {
    if (_gameMode) _gameMode->OnKeyInputUpdate();
}
void GameModeAdapter::OnUpdate() {
    if (_gameMode) _gameMode->Update();
}
