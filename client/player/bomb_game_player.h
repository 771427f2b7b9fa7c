// Plants and defuses for as long as a finger stays on one of the bomb's buttons, its key or, with the bomb in
// hand, the fire button. The server counts the seconds, too; what the client sends is what the player did.
#pragma once

#include "client/player/game_player.h"

class BombGamePlayer : public GamePlayer {
public:
    enum class BombRule : int { Attack, Defense, Max };  // Max: he only watches
    enum PlayerBombState : int { PLAYER_BOMB_NONE, PLAYER_BOMB_SETUP, PLAYER_BOMB_DEFUSE };

    void OnRespawn(const glm::vec3& pos, const glm::quat& rot) override;
    void ChangeWeapon(const Weapon& weapon) override;
    void UpdateCheckInput() override;
    void ActionByModeItem() override;  // the fire button with the bomb in hand
    void OnCommandOn_Action() override { _isActing = true; }

    void SetToPlaceState(const glm::vec3& Pos, const glm::vec3& Rot);
    void StartDefuseBomb();
    // What he does ends, and the finger has to come anew: he has fallen, walks, takes up something else, or
    // the round is over.
    void SetToCancleState();
    void PutAwayC4();                // if he holds it: it isn't his any more
    void SetCanInterectC4(bool TF);  // defenders always can
    void SetPlayerInBombsite(bool isInBombsite, int bombsiteIndex);

    BombRule PlayerRule = BombRule::Attack;
    PlayerBombState playerBombState = PLAYER_BOMB_NONE;
    int PlayerInBombsite = -1;

private:
    void DonePlaceC4(const glm::vec3& Pos, const glm::vec3& Rot);
    void DoneDefuse();
    void UpdateAction();
    bool CanPlant() const;
    bool CheckCanDefuseBomb() const;
    bool HasFloor() const;
    void EndAction();

    bool _CanInterectC4 = false;
    bool _isActing = false;  // in this frame
    ButtonPress _actionButton;
};
