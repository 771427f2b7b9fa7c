// The running match, if there is one, and its way into the frame.
#pragma once

#include "client/net/protocol/mode_index.h"
#include "engine/core/ref.h"

class GameMode;

class GameModeAdapter {
public:
    static GameModeAdapter& Instance();

    GameModeAdapter();
    ~GameModeAdapter();

    GameMode* CreateMode(eModeIndex modeTpye);     // none for modes that have no match
    void SetMode(engine::Owned<::GameMode> mode);  // one that no room offers
    void Clear();
    GameMode* GameMode() const { return _gameMode.get(); }

    void OnEnterWorld();
    void OnExitWorld();  // also before it was entered; the mode itself goes with its map
    void OnFirstUpdate();
    void OnKeyInputUpdate();
    void OnUpdate();

private:
    engine::Owned<::GameMode> _gameMode;
    bool _isOver = false;
};
