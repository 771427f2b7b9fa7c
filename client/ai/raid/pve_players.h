// The players of a raid.
#pragma once

#include <cstdint>
#include <vector>

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

class PVEGamePlayer : public GamePlayer {  // what he hits are monsters
public:
    bool DropItem(eEquipSlot) override { return false; }  // he finds no other ones
    void SendFire(int weaponIndex, const Bullets& bulletList) override;

private:
    void OnPelletTraced(const AttackRayResult& hit, const glm::vec3& from,
                        QivServerCommon::GameProtocol::FIREBULLETINFO& bullet) override;

    std::vector<std::int16_t> uidList;  // of this shot: what each pellet has met
};

namespace PVE {

class PVE3rdPlayer : public Game3rdPlayer {
public:
    using Game3rdPlayer::Game3rdPlayer;

    int _pvePoint = 0;  // what boxes cost
};

}  // namespace PVE
