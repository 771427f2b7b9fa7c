#include "client/items/model/inventory.h"

#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/item_protocol.h"

using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

// Answers are for this account: after a log-out they reach nobody.

void Inventory::RequestCalcBagpackEvent(const ItemManager::EventLog& list,
                                        engine::Handler<int> requestResult) {
    REQ_BAGPACK_EVENT request;
    request.EL = list;
    const auto answered = [requestResult](const ANS_BAGPACK_EVENT& answer) {
        for (const InventoryItem& item : answer.II) ItemManager::CreateItem(item);
        requestResult(answer.RS);
    };
    Manager::Request<ANS_BAGPACK_EVENT>(eHubType::lobby, request, {&ItemManager::Instance(), answered}, true);
}

void Inventory::request_ChangeCharacter(std::int64_t uid, engine::Handler<> onSuccess) {
    REQ_CHANGE_CHARACTER request;
    request.UID = uid;
    const auto answered = [onSuccess](const ANS_CHANGE_CHARACTER& answer) {
        if (answer.RS != 0) return;
        ItemManager::CreateItem(answer.activeCharacter);
        onSuccess();
    };
    Manager::Request<ANS_CHANGE_CHARACTER>(eHubType::lobby, request, {&ItemManager::Instance(), answered},
                                           true);
}

void Inventory::update_ChangeBag(int bagIdx) {
    ItemManager::Instance().currentBagIndex = bagIdx;
    UPDATE_CHANGE_BAGPACK notification;
    notification.Idx = bagIdx;
    Manager::Notify(eHubType::lobby, notification);
}
