/*
 * Builds death match's enemy mask from both teams' layers.
 */
#include "client/player/mode_players.h"

#include "engine/scene/world.h"

using namespace engine;

int DMGamePlayer::GetEnemyHitBoxLayer() const {
    // This is a layer mask, not an index, and needs a current world.
    return static_cast<int>(World::current->layers.Mask({"HitBox_GR", "HitBox_BL"}));
}
