// Whoever finds nobody by "Quick match" trains meanwhile. As soon as somebody waits in a room he reads it,
// wherever he is by then, and one press leads there.
#pragma once

#include "client/core/account_state.h"
#include "client/hud/nhud_question.h"
#include "engine/core/coroutine.h"

class MatchFinder : public AccountSingleton<MatchFinder> {
public:
    void StartSearch();  // there was no room for him
    bool IsJoining() const { return _isJoining; }
    bool ConsumeJoinRequest() {
        return std::exchange(_isJoining, false);
    }  // on the lobby's first page, which searches anew

private:
    engine::Coroutine Search();
    void OnRoomList();
    void ReturnToLobby();

    bool _isJoining = false;
    NHUDQuestion _question;
    engine::CoroutineHandle _search;
};
