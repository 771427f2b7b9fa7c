#include "client/items/shop/gacha.h"

#include "client/core/account_state.h"
#include "client/items/inventory/inventory_ui_item.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/hub.h"
#include "client/net/push_handlers.h"

using namespace QivServerCommon::LobbyProtocol;

namespace {

// The box that was opened last.
struct OpenedBox {
    std::vector<SelectedItem> contents;
    int id = 0;

    static OpenedBox& Instance() { return AccountState::Of<OpenedBox>(); }
};

// Adds to the player's gold, cash and other counted items. `amounts` has one number for each eFixedItem, in
// that order.
void AddCurrencies(const std::vector<int>& amounts) {
    for (std::size_t currency = 0; currency < amounts.size(); ++currency)
        MyInfo::Instance().AddFixedItemByIndex(static_cast<int>(currency), amounts[currency]);
}

void AddItems(const std::vector<InventoryItem>& items) {
    for (const InventoryItem& item : items) ItemManager::ApplyReceivedItem(item);
    if (!items.empty()) ItemUI::MarkNewItemsInLobby();
}

// Opens the page that shows what was in the box.
void ShowContents(int boxID, const std::vector<SelectedItem>& contents) {
    OpenedBox::Instance().id = boxID;  // the page reads OpenedBox
    OpenedBox::Instance().contents = contents;
    const auto lobby = LobbyScene::instance();
    if (lobby && !contents.empty()) lobby->LoadContents(eLoadContents::gachaResult, "");
}

// The server has opened a random box that the player has bought. Gives the contents to the player, and shows
// them.
void OnBoxOpened(const SYNC_OPEN_RANDOMBOX& message) {
    MyInfo::Instance().SetRandomBoxStack(message.BoxId(), message.BoxesSinceRare());
    AddCurrencies(message.CurrencyAmounts());
    AddItems(message.InventoryItems());
    ShowContents(message.BoxId(), message.Rewards());
}

}  // namespace

REGISTER_PUSH_HANDLER("SYNC_OPEN_RANDOMBOX", &Gacha::OnReciveGachaResult, lobby)

void Gacha::OnReciveGachaResult(engine::HubProxy&, const engine::HubMessage& push) {
    OnBoxOpened(QivSignalR::ReadPush<SYNC_OPEN_RANDOMBOX>(push));
}

const std::vector<SelectedItem>& Gacha::GetGachaItemResult() { return OpenedBox::Instance().contents; }
int Gacha::OpenedBoxID() { return OpenedBox::Instance().id; }
