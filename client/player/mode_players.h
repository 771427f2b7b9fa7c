// The local player in other modes: team match, death match, and their variants in which only head shots
// count.
#pragma once

#include "client/player/game_player.h"

class TMGamePlayer : public GamePlayer {};

class DMGamePlayer : public GamePlayer {
public:
    // The hit box layers of both teams, because everybody is an enemy in death match.
    int GetEnemyHitBoxLayer() const override;
};

class HeadShotTDGamePlayer : public GamePlayer {};
class HeadShotTMGamePlayer : public TMGamePlayer {};
