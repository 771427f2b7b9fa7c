// The local player in bomb mode: he plants or defuses the bomb.
//
// Planting and defusing take some seconds, during which the player has to hold one of the bomb's buttons, its
// key or, with the bomb in his hands, the fire button. The client tells the server when the player starts,
// stops and finishes. The server counts the seconds, too.
#pragma once

#include "client/player/game_player.h"

class BombGamePlayer : public GamePlayer {
public:
    enum class BombRule : int { Attack, Defense, Max };  // Max: an observer
    enum PlayerBombState : int { PLAYER_BOMB_NONE, PLAYER_BOMB_SETUP, PLAYER_BOMB_DEFUSE };

    void OnRespawn(const glm::vec3& pos, const glm::quat& rotation) override;
    void ChangeWeapon(const Weapon& weapon) override;
    void UpdateCheckInput() override;
    // Starts to plant the bomb. Called while the player holds down the fire button with the bomb in hand.
    void ActionByModeItem() override;
    void OnCommandOn_Action() override { _isActionKeyDown = true; }

    // Starts to plant the bomb at this position, with these angles in degrees.
    void SetToPlaceState(const glm::vec3& position, const glm::vec3& angles);
    void StartDefuseBomb();
    // Stops planting or defusing, because the player has died, walks, changes his weapon, or the round is
    // over. He has to press the button again to start anew.
    void SetToCancleState();
    void PutAwayC4();  // changes to another weapon if the player holds the bomb
    // Tells the player whether he is in a bomb site, where attackers can plant the bomb. Defenders ignore the
    // value.
    void SetCanInterectC4(bool TF);
    void SetPlayerInBombsite(bool isInBombsite, int bombsiteIndex);

    BombRule PlayerRule = BombRule::Attack;
    PlayerBombState playerBombState = PLAYER_BOMB_NONE;
    int PlayerInBombsite = -1;  // index of the bomb site that the player entered last; -1: none yet

private:
    void StartPlanting(const glm::vec3& position, const glm::vec3& angles);
    void DonePlaceC4(const glm::vec3& position, const glm::vec3& angles);
    void DoneDefuse();
    void UpdateActionButton();
    void UpdateAction();
    void TryStartAction();
    bool IsMoving() const;
    bool CanPlant() const;
    bool CheckCanDefuseBomb() const;
    bool HasFloor() const;
    bool IsNearPlantedBomb() const;
    void EndAction();
    void CancelAction(PlayerBombState action);

    bool _CanInterectC4 = false;
    bool _isActionKeyDown = false;  // the action key is down in this frame
    ButtonPress _actionButton;      // the key that plants and defuses, or a button on the screen for that
};
