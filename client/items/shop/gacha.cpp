#include "client/items/shop/gacha.h"

#include "client/core/account_state.h"
#include "client/items/model/item_manager.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/hub.h"
#include "client/net/push_handlers.h"

using namespace QivServerCommon::LobbyProtocol;

namespace {

struct LastBox {
    std::vector<SelectedItem> items;
    int id = 0;

    static LastBox& Now() { return AccountState::Of<LastBox>(); }
};

}  // namespace

REGISTER_PUSH_HANDLER("SYNC_OPEN_RANDOMBOX", &Gacha::OnReciveGachaResult, lobby)
void Gacha::OnReciveGachaResult(engine::HubProxy&, const engine::HubMessage& push) {
    const auto opened = QivSignalR::ReadPush<SYNC_OPEN_RANDOMBOX>(push);
    LastBox::Now().items = opened.SIL;
    LastBox::Now().id = opened.BID;
    MyInfo& my = MyInfo::Instance();
    my.SetRandomBoxStack(opened.BID, opened.SPC);
    for (std::size_t i = 0; i < opened.GD.size(); ++i)
        my.AddFixedItemByIndex(static_cast<int>(i), opened.GD[i]);
    for (const InventoryItem& item : opened.IL) ItemManager::ApplyReceivedItem(item);
    const auto lobby = LobbyScene::instance();
    if (!lobby) return;
    if (!opened.IL.empty()) lobby->SetLobbyMainIndicator();
    if (!opened.SIL.empty()) lobby->LoadContents(eLoadContents::gachaResult, "");
}

const std::vector<SelectedItem>& Gacha::GetGachaItemResult() { return LastBox::Now().items; }
int Gacha::OpenedBoxID() { return LastBox::Now().id; }
