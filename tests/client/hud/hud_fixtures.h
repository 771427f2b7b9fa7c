// What several tests of the HUD need in addition to HudTest. Both functions can be called before
// StartMatch().
#pragma once

#include "client/data/tables/game_data.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/player/remote/game_3rd_player.h"

// A coin revives the player once in a raid.
inline void GiveTwoRevivalCoins() {
    constexpr int kCoinItemId = 1200000006;
    QivData::GameData::SetItemInfoTable(R"([{"ID":1200000006,"LinkID":200000006}])");
    ItemManager::fixedItemIds() = {0, 0, 0, 0, 0, kCoinItemId};
    ItemManager::Instance().SetFixedItemCountByIdx(static_cast<int>(eFixedItem::Revival_coin), 2);
}

// Puts the local player into the team of observers in the waiting room.
inline void JoinRoomAsObserver() {
    GameRoom::sData().Set(MyInfo::Instance().UKey, {}).TI = Game3rdPlayer::OBSERVER_TEAM;
}
