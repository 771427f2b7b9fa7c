#include "client/player/mode_players.h"

#include "client/core/qiv_client.h"
#include "client/match/game_mode.h"
#include "client/player/game_player.h"
#include "engine/scene/world.h"

using namespace engine;

void TMGamePlayer::Initialize() { GamePlayer::Initialize(); }
void DMGamePlayer::Initialize() { GamePlayer::Initialize(); }
int DMGamePlayer::GetEnemyHitBoxLayer() const {
    return static_cast<int>(World::now->layers.Mask({"HitBox_GR", "HitBox_BL"}));
}
