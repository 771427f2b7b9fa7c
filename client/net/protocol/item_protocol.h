// What players own, and their bags.
#pragma once

#include "client/net/protocol/belongings.h"

namespace QivServerCommon::LobbyProtocol {

using namespace BaseProtocol;

struct BagPackEvent {
    int bagpackIndex = 0, slotIndex = 0;
    std::int64_t uid = 0;
    int itemID = 0;
    bool equip = false;
    HAS_FIELDS(BagPackEvent)
};

struct REQ_BAGPACK_EVENT : REQ_BASE {
    std::vector<BagPackEvent> EL;
    HAS_FIELDS(REQ_BAGPACK_EVENT)
};

struct ANS_BAGPACK_EVENT : ANS_BASE {
    std::vector<InventoryItem> II;
    HAS_FIELDS(ANS_BAGPACK_EVENT)
};

struct UPDATE_CHANGE_BAGPACK : UPDATE_BASE {
    int Idx = 0;
    HAS_FIELDS(UPDATE_CHANGE_BAGPACK)
};

struct REQ_CHANGE_CHARACTER : REQ_BASE {
    std::int64_t UID = 0;
    HAS_FIELDS(REQ_CHANGE_CHARACTER)
};

struct ANS_CHANGE_CHARACTER : ANS_BASE {
    InventoryItem activeCharacter;
    HAS_FIELDS(ANS_CHANGE_CHARACTER)
};

struct REQ_DELETE_EXPIRE_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_DELETE_EXPIRE_ITEM)
};

struct ANS_DELETE_EXPIRE_ITEM : ANS_BASE {
    std::vector<std::int64_t> ItemUID;
    std::vector<BagPackItem> BPL;
    std::int64_t defaultCharcterUID = 0;
    HAS_FIELDS(ANS_DELETE_EXPIRE_ITEM)
};

struct REQ_PLAYER_DEFAULT_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_PLAYER_DEFAULT_ITEM)
};

struct ANS_PLAYER_DEFAULT_ITEM : ANS_BASE {
    std::vector<InventoryItem> IL;
    std::vector<int> GD = std::vector<int>(7);
    HAS_FIELDS(ANS_PLAYER_DEFAULT_ITEM)
};

struct REQ_INVENTORY_NEW_ITEM : REQ_BASE {
    HAS_FIELDS(REQ_INVENTORY_NEW_ITEM)
};

struct ANS_INVETORY_NEW_ITEM : ANS_BASE {
    std::vector<std::int64_t> NewItemList;
    HAS_FIELDS(ANS_INVETORY_NEW_ITEM)
};

struct UPDATE_INVENTORY_NEW_ITEM : UPDATE_BASE {
    std::vector<std::int64_t> NewItemList;
    HAS_FIELDS(UPDATE_INVENTORY_NEW_ITEM)
};

}  // namespace QivServerCommon::LobbyProtocol
