// What monsters ask of the raid's mode and its players. These bodies give way to the real
// ones wherever those are linked; once all are there, this file can go.
#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/sync_object.h"
#include "client/player/remote/game_3rd_player.h"

#define GIVES_WAY __attribute__((weak))

namespace PVE {

GIVES_WAY void Player::Update(const PlayerList& /*playerList*/, float /*dt*/) {
    if (_g3p) _pos = _g3p->GetPos();
}
GIVES_WAY PVEMode* PVEMode::Now() { return nullptr; }
GIVES_WAY void PVEMode::SendMoveMonster(int, const glm::vec3&, const glm::vec3&) {}
GIVES_WAY void PVEMode::SendMonsterState(int, std::int16_t) {}
GIVES_WAY void PVEMode::SendMonsterAttack(int, const std::string&) {}

}  // namespace PVE
