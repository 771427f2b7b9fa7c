#include "client/match/game_mode_adapter.h"

#include "client/match/game_mode.h"
#include "engine/core/process_state.h"

GameModeAdapter& GameModeAdapter::Instance() { return engine::ProcessState::Of<GameModeAdapter>(); }

GameModeAdapter::GameModeAdapter() = default;
GameModeAdapter::~GameModeAdapter() = default;

void GameModeAdapter::OnEnterWorld() {
    if (_gameMode) _gameMode->EnterWorld();
}
void GameModeAdapter::OnExitWorld() {
    if (_gameMode) _gameMode->ExitWorld();
}
void GameModeAdapter::OnFixedUpdate() {
    if (_gameMode) _gameMode->FixedUpdate();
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
void GameModeAdapter::OnLateUpdate() {
    if (_gameMode) _gameMode->LateUpdate();
}
