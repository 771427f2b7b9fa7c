#include "client/items/events/first_login_ui.h"

#include "client/core/etc.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/items/events/open_event_manager.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
#include "client/net/protocol/return_type.h"
#include "client/net/protocol/reward_protocol.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;
using eItemCode = QivData::Table::eItemCode;

FIELDS(FirstLoginUiItem, void, _itemName, _remainDay, _texture)
FIELDS(GiftPage, UiContents)
METHODS(GiftPage, OnClick_OkBtn)
FIELDS(FirstLoginUi, GiftPage, _characterGrid, _weaponGrid)
FIELDS(LobbyRewardItemListUI, GiftPage, _itemGrid)
REGISTER_COMPONENT(FirstLoginUiItem)
REGISTER_COMPONENT(FirstLoginUi)
REGISTER_COMPONENT(LobbyRewardItemListUI)

// Shows an item with its name and icon. Items that are counted, like money, show their number; the others
// show how long they can be used.
void FirstLoginUiItem::SetInfo(const ItemBase& item) {
    // The last counted item in eFixedItem. The values after it stand for weapons, and for prices in real
    // money.
    constexpr int kLastCounted = static_cast<int>(eFixedItem::Syringe);
    const int countedItem = ItemManager::GetFixedItemIndexByItemID(item.itemID);
    const bool isCounted = countedItem >= 0 && countedItem <= kLastCounted;
    _itemName->SetStringID(item.nameStringID());
    _remainDay->text =
        isCounted ? Format("{0:n0}", item.ItemCount) : Utils::Etc::GetRemainTime(item.remainTime);
    _texture->SetTextureInBundle(item.lobbyIcon());
    Owner().SetActive(true);
}

// ---- GiftPage ----

// Opens the page without items, and asks the server for the items of the gift.
void GiftPage::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    ShowGifts({});
    RequestGifts(contentsInfo->openEvent);
}

// Asks the server which items and how much money a new account gets, and shows them.
void GiftPage::RequestDefaultItem() {
    const auto onAnswer = [this](const ANS_PLAYER_DEFAULT_ITEM& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == eRtn_Success) ShowGifts(answer.Items(), answer.CurrencyAmounts());
    };
    Manager::Request<ANS_PLAYER_DEFAULT_ITEM>(eHubType::lobby, REQ_PLAYER_DEFAULT_ITEM(), {this, onAnswer},
                                              Manager::kBlockInput);
}

// Shows a cell for each item and each currency of the gift. `currencyAmounts` is indexed by eFixedItem.
void GiftPage::ShowGifts(const std::vector<InventoryItem>& items, const std::vector<int>& currencyAmounts) {
    const bool isPageOpen = contentsRoot->Owner().IsActive();
    if (!isPageOpen) return;  // the player has closed it before the server answered
    HideCells();
    for (const InventoryItem& item : items) AddCellIfKnown(ItemManager::CreatePreviewItem(item));
    for (std::size_t i = 0; i < currencyAmounts.size(); ++i) {
        const int currencyItemID = ItemManager::GetFixedItemID(static_cast<eFixedItem>(i));
        const int amount = currencyAmounts[i];
        if (amount != 0) AddCellIfKnown(ItemManager::CreateCountedPreview(currencyItemID, amount));
    }
}

// Adds a cell for an item, unless it is null: this client doesn't know all items that a server may send.
void GiftPage::AddCellIfKnown(const Owned<ItemBase>& item) {
    if (item) AddCell(*item);
}

// Tells the server that the player has claimed the gift, so that the page doesn't open again, and closes
// the page.
void GiftPage::OnClick_OkBtn() {
    REQ_CHANGE_USER_BLOB_DATA request;
    request.blobIndex = kFirstGiftClaimedBit;
    Manager::Request<ANS_CHANGE_USER_BLOB_DATA>(eHubType::lobby, request, {}, Manager::kBlockInput);
    LobbyScene::instance()->CloseContentsByContentsKey(contentsKey);
}

// ---- FirstLoginUi ----

void FirstLoginUi::OnCreated() {
    _characterCells.InitPool(&_characterGrid->Owner());
    _weaponCells.InitPool(&_weaponGrid->Owner());
}

void FirstLoginUi::HideCells() {
    _characterCells.DisableObjects();
    _weaponCells.DisableObjects();
}

void FirstLoginUi::AddCell(const ItemBase& item) {
    const auto itemCode = QivData::Table::GetCode(item.itemID);
    if (itemCode == eItemCode::weapon) _weaponCells.GetPoolElement()->SetInfo(item);
    if (itemCode == eItemCode::character) _characterCells.GetPoolElement()->SetInfo(item);
}

// ---- LobbyRewardItemListUI ----

void LobbyRewardItemListUI::OnCreated() { _pool.InitPool(&_itemGrid->Owner()); }
void LobbyRewardItemListUI::HideCells() { _pool.DisableObjects(); }
void LobbyRewardItemListUI::AddCell(const ItemBase& item) { _pool.GetPoolElement()->SetInfo(item); }

void LobbyRewardItemListUI::RequestGifts(eLoadContents page) {
    if (page == eLoadContents::preResisterRewardPopup)
        RequestPreRegisterItem();
    else
        RequestDefaultItem();
}

// Asks the server for the reward of players who registered before the game's release, and shows it.
void LobbyRewardItemListUI::RequestPreRegisterItem() {
    const auto onAnswer = [this](const ANS_PRE_REGISTER_REWARD& answer) {
        const int resultCode = answer.ResultCode();
        if (resultCode == eRtn_Success) ShowGifts(answer.rewardList);
    };
    Manager::Request<ANS_PRE_REGISTER_REWARD>(eHubType::lobby, REQ_PRE_REGISTER_REWARD(), {this, onAnswer},
                                              Manager::kBlockInput);
}
