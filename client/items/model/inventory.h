// Tells the server what the player takes along: bags, their contents, his character.
#pragma once

#include <cstdint>

#include "client/items/model/item_manager.h"

class Inventory {
public:
    // What was done to the bags. They stay as they are, whatever the server says.
    static void RequestCalcBagpackEvent(const ItemManager::EventLog& list,
                                        engine::Handler<int> requestResult);

    // The caller changes the character once the server has agreed; otherwise nothing happens.
    static void request_ChangeCharacter(std::int64_t uid, engine::Handler<> onSuccess);

    static void update_ChangeBag(int bagIdx);
};
