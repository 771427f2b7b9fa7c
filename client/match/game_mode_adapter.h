// Owns the game mode of the running match, and passes the client's frame events to it.
#pragma once

#include "client/net/protocol/mode_index.h"
#include "engine/core/ref.h"

class GameMode;

class GameModeAdapter {
public:
    static GameModeAdapter& Instance();

    GameModeAdapter();
    ~GameModeAdapter();

    GameMode* CreateMode(eModeIndex modeType);     // null for modes without a match
    void SetMode(engine::Owned<::GameMode> mode);  // for a mode that CreateMode doesn't know
    void Clear();
    GameMode* GameMode() const { return _gameMode.get(); }

    void OnEnterWorld();
    void OnExitWorld();  // ends the match, but keeps the game mode's object until the next match
    void OnFirstUpdate();
    void OnKeyInputUpdate();
    void OnUpdate();

private:
    engine::Owned<::GameMode> _gameMode;
    bool _hasExited = false;  // the mode's ExitWorld has run
};
