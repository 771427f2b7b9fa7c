// The inventory and the shop on their own pages.
#include "client/core/ui/page_buttons.h"
#include "client/data/tables/game_data.h"
#include "client/items/bag_preset.h"
#include "client/items/inventory_ui.h"
#include "client/items/shop_ui.h"
#include "client/login/my_info.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "tests/client/screen_kit.h"

using namespace engine;
using QivData::GameData;
using Lines = std::vector<std::string>;

namespace {

struct ItemPages : Popups {
    ContentsInfo info;

    ItemPages() {
        GameData::SetItemInfoTable(R"([
            {"ID":1131000014,"LinkID":131000014},{"ID":1131000015,"LinkID":131000015},
            {"ID":1200000002,"LinkID":200000002}])");
        GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002}])");
        MyInfo::Instance().UKey = "me";
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "lobby_server",
                                               "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        stage.Frames(2);
    }
    template <class Page>
    void Open(const std::string& layout) {
        Add(layout)->template Get<Page>()->Enter(&info, {});
        stage.Advance(0.5);
    }
    void Own(std::int64_t uid) {
        ItemManager::CreateItem(uid, 1131000014, -1, true, -1, 1, true, &ItemManager::Instance());
    }
    template <class Cell, class Read>
    Lines Shown(const std::string& list, Read read) {
        Lines shown;
        for (const auto& cell : At(list)->GetAllBelow<Cell>())
            if (cell->Owner().Active()) shown.push_back(std::to_string(read(*cell)));
        return shown;
    }
};

TEST_F(ItemPages, WhatIsNewStandsInFrontThenTheNewest) {
    for (const std::int64_t uid : {5, 9, 7}) Own(uid);
    ItemManager::Add_Inven_NewItem(5);
    Open<InventoryUi>("ui_lobby/inventory_new");
    Tap("stock/characters");
    const auto uid = [](const InventoryUiItem& cell) { return cell.UID(); };
    EXPECT_EQ(Shown<InventoryUiItem>("cells", uid), (Lines{"5", "9", "7"}));

    for (std::int64_t more = 10; more < 16; ++more) Own(more);  // nine: one on the second page
    Tap("stock/outfits");
    Tap("stock/characters");
    EXPECT_EQ(Shown<InventoryUiItem>("cells", uid).size(), 8u);
    At("stock")->GetBelow<PageButtons>()->onPage(1);
    EXPECT_EQ(Shown<InventoryUiItem>("cells", uid), (Lines{"7"}));
    stage.TakeLog();
}

TEST_F(ItemPages, TheShopListsOneOfEachGroupWhileItIsOnSale) {
    const std::string always = R"("SellStartDay":"2020-01-01,00:00:00","SellEndDay":"2099-01-01 00:00:00")";
    const std::string over = R"("SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2024-05-01 18:30:00")";
    const std::string gold = R"("Use":true,"PriceType":1200000002,"GetItemCode":1131000014,)";
    GameData::SetShopItemTable("[{\"ID\":1,\"ItemGroup\":1,\"Hour\":24," + gold + always +
                               "},{\"ID\":2,\"ItemGroup\":1,\"Hour\":-1," + gold + always +
                               "},{\"ID\":3,\"ItemGroup\":3,\"IsNew\":1," + gold + always +
                               "},{\"ID\":4,\"ItemGroup\":4," + gold + over + "}]");
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
    servers.answers["FUNC_ANS_USER_SHOP_INFO"] = R"({"RS":0})";
    Open<ShopUi>("ui_lobby/shop_new");
    const auto id = [](const ShopItem& cell) { return cell.ItmeID(); };
    EXPECT_EQ(Shown<ShopItem>("wares", id), (Lines{"3"})) << "what is new";
    Tap("stock/gold");
    stage.Advance(0.2);
    EXPECT_EQ(Shown<ShopItem>("wares", id), (Lines{"3", "1"}));
    stage.TakeLog();
}

}  // namespace
