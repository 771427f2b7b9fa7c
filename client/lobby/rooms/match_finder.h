// Whoever finds nobody by "Quick match" trains meanwhile. As soon as somebody waits in a room he reads it,
// wherever he is by then, and one press leads there.
#pragma once

#include "client/core/account_state.h"
#include "client/hud/nhud_question.h"
#include "engine/core/coroutine.h"

class MatchFinder : public AccountSingleton<MatchFinder> {
public:
    void LookOn();  // there was no room for him
    bool IsOnHisWay() const { return _goes; }
    bool Arrives() { return std::exchange(_goes, false); }  // on the lobby's first page, which searches anew

private:
    engine::Coroutine Look();
    void OnRooms();
    void Go();

    bool _goes = false;
    NHUDQuestion _question;
    engine::CoroutineHandle _look;
};
