// The local player of each mode, where it differs.
#pragma once

#include "client/player/game_player.h"

class TMGamePlayer : public GamePlayer {};

class DMGamePlayer : public GamePlayer {
public:
    int GetEnemyHitBoxLayer() const override;  // everybody's
};

class HeadShotTDGamePlayer : public GamePlayer {};
class HeadShotTMGamePlayer : public TMGamePlayer {};
