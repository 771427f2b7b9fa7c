#include "client/match/game_mode_adapter.h"

#include "client/ai/raid/pve_mode.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode_ai_td.h"
#include "client/match/team_modes.h"
#include "client/net/protocol/round_protocol.h"
#include "engine/core/process_state.h"

// Returns the only adapter, which owns the game mode of the running match.
GameModeAdapter& GameModeAdapter::Instance() { return engine::ProcessState::Get<GameModeAdapter>(); }

GameModeAdapter::GameModeAdapter() = default;
GameModeAdapter::~GameModeAdapter() = default;

namespace {

using TeamDeathmatch = GameMode;
using TeamMatch = TMGameMode;
using Deathmatch = DMGameMode;
using BotMatch = GameMode_AI_TD;
using Elimination = GameMode_Eliminate;
using MonsterRaid = PVE::PVEMode;

// Creates the object with the rules of a game mode. Returns null for modes that have no match.
engine::Owned<GameMode> CreateGameMode(eModeIndex modeType) {
    using Mode = engine::Owned<GameMode>;
    switch (modeType) {
        case ModeIndex_Tutorial:
        case ModeIndex_DevMode:
            return nullptr;
        case ModeIndex_TeamMatch:
            return Mode(new TeamMatch);  // like team deathmatch, but the dead watch their teammates
        case ModeIndex_DeathMatch:
            return Mode(new Deathmatch);  // everybody fights everybody
        case ModeIndex_BotMode_TD:
            return Mode(new BotMatch);  // team deathmatch against bots
        case ModeIndex_BombMatch:
            return Mode(new BombGameMode);
        case ModeIndex_Eliminate:
            return Mode(new Elimination);  // rounds without respawn
        case ModeIndex_AIRaid:
            return Mode(new MonsterRaid);  // all players fight monsters together
        default:
            return Mode(new TeamDeathmatch);  // also for modes that no room offers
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
