#include "client/items/model/inventory.h"

#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/item_protocol.h"

using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

// The callbacks in this file belong to the account's ItemManager, which is destroyed at the logout. Answers
// that arrive later are ignored.

// Tells the server what was put into the bags and taken out of them. An item's time starts to run when it is
// equipped for the first time, so the answer contains the items whose time runs from now on.
void Inventory::SendBagChanges(const ItemManager::BagChanges& bagChanges, engine::Handler<int> onDone) {
    REQ_BAGPACK_EVENT request;
    request.SetChanges(bagChanges);
    const auto onAnswer = [onDone](const ANS_BAGPACK_EVENT& answer) {
        const int resultCode = answer.ResultCode();
        for (const InventoryItem& item : answer.StartedItems())
            ItemManager::CreateItem(item);  // updates the item
        onDone(resultCode);
    };
    Manager::Request<ANS_BAGPACK_EVENT>(eHubType::lobby, request, {&ItemManager::Instance(), onAnswer},
                                        Manager::kBlockInput);
}

// Asks the server to make this the player's character. `onSuccess` isn't called if the server refuses.
void Inventory::request_ChangeCharacter(std::int64_t uid, engine::Handler<> onSuccess) {
    REQ_CHANGE_CHARACTER request;
    request.SetCharacterUid(uid);
    const auto onAnswer = [onSuccess](const ANS_CHANGE_CHARACTER& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode != 0) return;
        ItemManager::CreateItem(answer.activeCharacter);  // updates the item
        onSuccess();
    };
    Manager::Request<ANS_CHANGE_CHARACTER>(eHubType::lobby, request, {&ItemManager::Instance(), onAnswer},
                                           Manager::kBlockInput);
}

// Tells the lobby server which bag the player has selected.
void Inventory::update_ChangeBag(int bagIdx) {
    ItemManager::Instance().currentBagIndex = bagIdx;
    UPDATE_CHANGE_BAGPACK notification;
    notification.SetBagIndex(bagIdx);
    Manager::Notify(eHubType::lobby, notification);
}
