#include "client/items/events/first_login_ui.h"

#include "client/core/etc.h"
#include "client/core/ui/contents_info.h"
#include "client/core/ui/load_contents.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/manager.h"
#include "client/net/protocol/belongings.h"
#include "client/net/protocol/item_protocol.h"
#include "client/net/protocol/lobby_protocol.h"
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

void FirstLoginUiItem::SetInfo(const ItemBase& item) {
    const int counter = ItemManager::GetFixedItemIndexByItemID(item.itemID);
    const bool counts = counter >= 0 && counter <= static_cast<int>(eFixedItem::Syringe);
    _itemName->SetStringID(item.nameStringID());
    _remainDay->text = counts ? Format("{0:n0}", item.ItemCount) : Utils::Etc::GetRemainTime(item.remainTime);
    _texture->SetTextureInBundle(item.lobbyIcon());
    Owner().SetActive(true);
}

// ---- any such page ----

void GiftPage::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    ShowGifts({});
    RequestGifts(contentsInfo->openEvent);
}

void GiftPage::RequestDefaultItem() {
    const auto answered = [this](const ANS_PLAYER_DEFAULT_ITEM& answer) {
        if (answer.RS == 0) ShowGifts(answer.IL, answer.GD);
    };
    Manager::Request<ANS_PLAYER_DEFAULT_ITEM>(eHubType::lobby, REQ_PLAYER_DEFAULT_ITEM(), {this, answered},
                                              true);
}

void GiftPage::ShowGifts(const std::vector<InventoryItem>& items, const std::vector<int>& counts) {
    if (!contentsRoot->Owner().IsActive()) return;  // closed meanwhile
    Clear();
    const auto add = [this](const Owned<ItemBase>& item) {
        if (item) Add(*item);
    };
    for (const InventoryItem& item : items)
        add(ItemManager::CreatePreviewItem(item.ID, item.RemainTime, item.IA, item.EH, item.C));
    for (std::size_t i = 0; i < counts.size(); ++i)
        if (counts[i] != 0)
            add(ItemManager::CreatePreviewItem(ItemManager::GetFixedItemID(static_cast<eFixedItem>(i)), -1,
                                               true, -1, counts[i]));
}

void GiftPage::OnClick_OkBtn() {
    REQ_CHANGE_USER_BLOB_DATA request;
    request.blobIndex = 0;  // the gift has been taken
    Manager::Request<ANS_CHANGE_USER_BLOB_DATA>(eHubType::lobby, request, {}, true);
    LobbyScene::instance()->CloseContentsByContentsKey(contentsKey);
}

// ---- weapons here, characters there ----

void FirstLoginUi::OnCreated() {
    _characters.InitPool(&_characterGrid->Owner());
    _weapons.InitPool(&_weaponGrid->Owner());
}

void FirstLoginUi::Clear() {
    _characters.DisableObjects();
    _weapons.DisableObjects();
}

void FirstLoginUi::Add(const ItemBase& item) {
    const auto kind = QivData::Table::GetCode(item.itemID);
    if (kind == eItemCode::weapon) _weapons.GetPoolElement()->SetInfo(item);
    if (kind == eItemCode::character) _characters.GetPoolElement()->SetInfo(item);
}

// ---- all of them ----

void LobbyRewardItemListUI::OnCreated() { _pool.InitPool(&_itemGrid->Owner()); }
void LobbyRewardItemListUI::Clear() { _pool.DisableObjects(); }
void LobbyRewardItemListUI::Add(const ItemBase& item) { _pool.GetPoolElement()->SetInfo(item); }

void LobbyRewardItemListUI::RequestGifts(eLoadContents page) {
    if (page == eLoadContents::preResisterRewardPopup)
        RequestPreRegisterItem();
    else
        RequestDefaultItem();
}

void LobbyRewardItemListUI::RequestPreRegisterItem() {
    const auto answered = [this](const ANS_PRE_REGISTER_REWARD& answer) {
        if (answer.RS == 0) ShowGifts(answer.rewardList);
    };
    Manager::Request<ANS_PRE_REGISTER_REWARD>(eHubType::lobby, REQ_PRE_REGISTER_REWARD(), {this, answered},
                                              true);
}
