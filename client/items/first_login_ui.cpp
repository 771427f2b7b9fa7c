#include "client/items/first_login_ui.h"

#include "client/core/etc.h"
#include "client/items/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/net/manager.h"
#include "client/net/protocol/lobby_protocol.h"
#include "engine/core/text.h"
#include "engine/scene/class_info.h"

using namespace engine;
using namespace QivServerCommon::LobbyProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

FIELDS(FirstLoginUiItem, void, _itemName, _remainDay, _texture)
FIELDS(LobbyRewardItemListUI, UiContents, _itemGrid)
METHODS(LobbyRewardItemListUI, OnClick_OkBtn)
REGISTER_COMPONENT(FirstLoginUiItem)
REGISTER_COMPONENT(LobbyRewardItemListUI)

void FirstLoginUiItem::SetInfo(const ItemBase& item) {
    const int counter = ItemManager::GetFixedItemIndexByItemID(item.itemID);
    const bool counts = counter >= 0 && counter <= static_cast<int>(eFixedItem::Syringe);
    _itemName->SetStringID(item.nameStringID());
    _remainDay->text = counts ? Format("{0:n0}", item.ItemCount) : Utils::Etc::GetRemainTime(item.remainTime);
    _texture->SetTextureInBundle(item.lobbyIcon());
    Owner().SetActive(true);
}

void LobbyRewardItemListUI::OnCreated() { _pool.InitPool(&_itemGrid->Owner()); }

void LobbyRewardItemListUI::Enter(ContentsInfo* contentsInfo, Handler<> showStartFunc) {
    UiContents::Enter(contentsInfo, std::move(showStartFunc));
    _pool.DisableObjects();
    const auto answered = [this](const ANS_PLAYER_DEFAULT_ITEM& answer) {
        if (answer.RS != 0) return;
        _pool.DisableObjects();
        for (const InventoryItem& item : answer.IL)
            Add(ItemManager::MakeItem(item.ID, item.RemainTime, item.IA, item.EH, item.C));
        for (std::size_t i = 0; i < answer.GD.size(); ++i)
            if (answer.GD[i] != 0)
                Add(ItemManager::MakeItem(ItemManager::GetFixedItemID(static_cast<eFixedItem>(i)), -1, true,
                                          -1, answer.GD[i]));
    };
    Manager::Request<ANS_PLAYER_DEFAULT_ITEM>(eHubType::lobby, REQ_PLAYER_DEFAULT_ITEM(), {this, answered},
                                              true);
}

void LobbyRewardItemListUI::Add(const Owned<ItemBase>& item) {
    if (item) _pool.GetPoolElement()->SetInfo(*item);
}

void LobbyRewardItemListUI::OnClick_OkBtn() {
    REQ_CHANGE_USER_BLOB_DATA request;
    request.blobIndex = 0;  // the gift has been taken
    Manager::Request<ANS_CHANGE_USER_BLOB_DATA>(eHubType::lobby, request, {}, true);
    LobbyScene::instance()->CloseContentsByContentsKey(contentsKey);
}
