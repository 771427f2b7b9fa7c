#include "client/match/game_mode_adapter.h"

#include "client/ai/raid/pve_mode.h"
#include "client/match/bomb_game_mode.h"
#include "client/match/game_mode_ai_td.h"
#include "client/match/team_modes.h"
#include "client/net/protocol/round_protocol.h"
#include "engine/core/process_state.h"

GameModeAdapter& GameModeAdapter::Instance() { return engine::ProcessState::Get<GameModeAdapter>(); }

GameModeAdapter::GameModeAdapter() = default;
GameModeAdapter::~GameModeAdapter() = default;

// Creates the object with the rules of a game mode. Returns null for modes that have no match.
GameMode* GameModeAdapter::CreateMode(eModeIndex modeType) {
    Clear();
    ::GameMode::LastMatchResult() = nullptr;
    switch (modeType) {
        case ModeIndex_Tutorial:
        case ModeIndex_DevMode:
            return nullptr;
        case ModeIndex_TeamMatch:
            _gameMode.reset(new TMGameMode);  // team match
            break;
        case ModeIndex_DeathMatch:
            _gameMode.reset(new DMGameMode);  // deathmatch without teams
            break;
        case ModeIndex_BotMode_TD:
            _gameMode.reset(new GameMode_AI_TD);  // team deathmatch against bots
            break;
        case ModeIndex_BombMatch:
            _gameMode.reset(new BombGameMode);
            break;
        case ModeIndex_Eliminate:
            _gameMode.reset(new GameMode_Eliminate);
            break;
        case ModeIndex_AIRaid:
            _gameMode.reset(new PVE::PVEMode);
            break;
        default:  // team deathmatch, and modes that no room offers
            _gameMode.reset(new ::GameMode);
    }
    _gameMode->SetModeIndex(modeType);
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
// Ends the match once. The call goes through a Handler because that catches exceptions: whatever fails in
// ExitWorld, the player must be able to leave.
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
