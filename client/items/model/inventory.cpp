#include "client/items/model/inventory.h"

#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/item_protocol.h"

using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

// The callbacks below belong to the account's ItemManager, so that answers are ignored after a logout.

// Tells the server what was put into the bags and taken out of them, and updates the items that it returns.
void Inventory::RequestCalcBagpackEvent(const ItemManager::EventLog& list,
                                        engine::Handler<int> requestResult) {
    REQ_BAGPACK_EVENT request;
    request.EL = list;  // bag changes
    const auto onAnswer = [requestResult](const ANS_BAGPACK_EVENT& answer) {
        const std::vector<InventoryItem>& startedItems = answer.II;  // the items' time runs from now on
        const int resultCode = answer.RS;
        for (const InventoryItem& item : startedItems) ItemManager::CreateItem(item);
        requestResult(resultCode);
    };
    Manager::Request<ANS_BAGPACK_EVENT>(eHubType::lobby, request, {&ItemManager::Instance(), onAnswer},
                                        Manager::kBlockInput);
}

// Asks the server to make this the player's character. `onSuccess` isn't called if the server refuses.
void Inventory::request_ChangeCharacter(std::int64_t uid, engine::Handler<> onSuccess) {
    REQ_CHANGE_CHARACTER request;
    request.UID = uid;
    const auto onAnswer = [onSuccess](const ANS_CHANGE_CHARACTER& answer) {
        const bool isAccepted = answer.RS == 0;  // result code
        if (!isAccepted) return;
        ItemManager::CreateItem(answer.activeCharacter);
        onSuccess();
    };
    Manager::Request<ANS_CHANGE_CHARACTER>(eHubType::lobby, request, {&ItemManager::Instance(), onAnswer},
                                           Manager::kBlockInput);
}

// Tells the lobby server which bag the player has selected.
void Inventory::update_ChangeBag(int bagIdx) {
    ItemManager::Instance().currentBagIndex = bagIdx;
    UPDATE_CHANGE_BAGPACK notification;
    notification.Idx = bagIdx;  // bag index
    Manager::Notify(eHubType::lobby, notification);
}
