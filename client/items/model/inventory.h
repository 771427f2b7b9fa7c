// Tells the server which bag and character the player has chosen, and what was put into the bags.
#pragma once

#include <cstdint>

#include "client/items/model/item_manager.h"

class Inventory {
public:
    // Reports changes that were already made to the bags. They aren't undone if the server refuses them.
    // `onDone` gets the server's result code, 0 for success.
    static void RequestCalcBagpackEvent(const ItemManager::BagChanges& bagChanges,
                                        engine::Handler<int> onDone) {
        SendBagChanges(bagChanges, std::move(onDone));
    }

    // Calls `onSuccess` once the server has accepted the new character. `onSuccess` has to make it the
    // current one in the ItemManager. If the server refuses, nothing happens.
    static void request_ChangeCharacter(std::int64_t uid, engine::Handler<> onSuccess);

    static void update_ChangeBag(int bagIdx);  // makes this bag the current one, and tells the server

private:
    static void SendBagChanges(const ItemManager::BagChanges& bagChanges, engine::Handler<int> onDone);
};
