// What the servers tell of boxes and packages, kept for the pages that show it.
#include "client/items/event_package_shop.h"
#include "client/items/gacha.h"
#include "client/items/item_manager.h"
#include "client/items/shop.h"
#include "client/lobby/lobby_scene.h"
#include "client/login/my_info.h"
#include "client/net/hub.h"
#include "engine/core/process_state.h"

using namespace QivServerCommon::BaseProtocol;
using namespace QivServerCommon::LobbyProtocol;
using engine::HubMessage;
using engine::HubProxy;
using engine::ProcessState;
using QivSignalR::ReadPush;

namespace {

struct Told {
    // The items of the last opened box, kept for the result page, which the lobby opens
    // separately.
    std::vector<SelectedItem> box;

    static Told& Now() { return ProcessState::Of<Told>(); }
};

}  // namespace

// ---- random boxes ----

void Gacha::OnReciveGachaResult(HubProxy&, const HubMessage& push) {
    const auto opened = ReadPush<SYNC_OPEN_RANDOMBOX>(push);
    // Must be stored before LoadContents opens the result page. Each push replaces the items of
    // the one before.
    Told::Now().box = opened.SIL;
    MyInfo& my = MyInfo::Instance();
    my.SetRandomBoxStack(opened.BID, opened.SPC);
    // The position in the list is the index of the fixed item, so the order of GD matters.
    for (std::size_t i = 0; i < opened.GD.size(); ++i)
        my.AddFixedItemByIndex(static_cast<int>(i), opened.GD[i]);
    for (const InventoryItem& item : opened.IL) {
        ItemManager::CreateItem(item);
        ItemManager::Add_Inven_NewItem(item.UID);
    }
    const auto lobby = LobbyScene::instance();
    // The inventory is up to date by now; without a lobby, only the indicator and the result page
    // are left out.
    if (!lobby) return;
    if (!opened.IL.empty()) lobby->SetLobbyMainIndicator();
    if (!opened.SIL.empty()) lobby->LoadContents(eLoadContents::gachaResult, "");
}

// Returns a reference to the kept list, so its content changes with the next push. Copy it to keep
// a result for longer.
const std::vector<SelectedItem>& Gacha::GetGachaItemResult() { return Told::Now().box; }

// ---- packages ----

void EventPackageShop::FUNC_SYNC_PACKAGE_REWARD(HubProxy&, const HubMessage& push) {
    // Update first, so that the refreshed page reads the new packages.
    MyInfo::Instance().UpdatePackage(ReadPush<SYNC_PACKAGE_REWARD>(push).PI);
    Shop::Open().onRefreshViewer();  // it may come after the answer to the purchase
}
