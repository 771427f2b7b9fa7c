// The players of a raid.
#pragma once

#include <cstdint>
#include <vector>

#include "client/player/game_player.h"
#include "client/player/remote/game_3rd_player.h"

class PVEGamePlayer : public GamePlayer {  // what he hits are monsters
public:
    bool DropItem(eEquipSlot targetSlot) override;
    void ProcessShooting() override;
    void SendFire(int weaponIndex, const std::vector<std::int16_t>& uidList, const Bullets& bulletList);
    using GamePlayer::SendFire;
};

namespace PVE {

class PVE3rdPlayer : public Game3rdPlayer {
public:
    using Game3rdPlayer::Game3rdPlayer;

    bool IsWaitPvePointByServerComfim() const { return _serverComfimPvePoint != -1; }
    void SetPvePoint(int point) { _pvePoint = point; }
    void WaitPvePointByServerComfim(int point) { _serverComfimPvePoint = point; }
    void UpdatePvePointServerComfim();

    int _pvePoint = 0;  // what boxes cost

private:
    int _serverComfimPvePoint = -1;  // what is left once the server has agreed
};

}  // namespace PVE
