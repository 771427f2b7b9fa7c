// Looks for other players while the player trains, because "Quick match" has found nobody.
//
// As soon as another player waits in a room, a question offers to join him. It appears on any screen, also
// during the training match.
#pragma once

#include "client/core/account_state.h"
#include "client/hud/nhud_question.h"
#include "engine/core/coroutine.h"

class MatchFinder : public AccountSingleton<MatchFinder> {
public:
    void StartSearch();  // after "Quick match" has found no room

    // Whether the player has agreed to join a waiting player, and is on his way to the lobby's first page.
    bool IsJoining() const { return _isJoining; }
    // Returns true once after the player has agreed. The lobby's first page then starts "Quick match"
    // again.
    bool ConsumeJoinRequest() { return std::exchange(_isJoining, false); }

private:
    engine::Coroutine Search();
    void OnRoomList();
    void OfferToJoin(const std::string& waitingPlayer);
    void ReturnToLobbyToJoin();

    bool _isJoining = false;
    NHUDQuestion _joinQuestion;
    engine::CoroutineHandle _search;
};
