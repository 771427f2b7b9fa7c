// The players of a raid.
#pragma once

#include <cstdint>
#include <vector>

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

// The local player of a raid. His shots hit monsters instead of players.
class PVEGamePlayer : public GamePlayer {
public:
    bool DropItem(eEquipSlot) override { return false; }  // players can't drop weapons in a raid
    void SendFire(int weaponIndex, const Bullets& bulletList) override;

private:
    void OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                        QivServerCommon::GameProtocol::FIREBULLETINFO& bullet) override;

    std::vector<std::int16_t> uidList;  // for each pellet of the current shot, the uid of what it has hit
};

namespace PVE {

class PVE3rdPlayer : public Game3rdPlayer {
public:
    using Game3rdPlayer::Game3rdPlayer;

    int _pvePoint = 0;  // points that the player can spend on boxes
};

}  // namespace PVE
