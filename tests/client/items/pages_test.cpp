// The inventory and the shops on their own pages.
#include "client/core/ui/contents_info.h"
#include "client/core/ui/page_buttons.h"
#include "client/data/tables/game_data.h"
#include "client/items/inventory/bag_preset.h"
#include "client/items/inventory/inventory_equip_popup.h"
#include "client/items/inventory/inventory_ui.h"
#include "client/items/shop/event_package_shop.h"
#include "client/items/shop/shop_buy_popup.h"
#include "client/items/shop/shop_item.h"
#include "client/items/shop/shop_ui.h"
#include "client/login/my_info.h"
#include "client/login/platform/platform_dependency.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "client/player/weapons/weapon_bute_manager.h"
#include "tests/client/screen_fixtures.h"

using namespace engine;
using QivData::GameData;
using Lines = std::vector<std::string>;

namespace {

struct ItemPages : PopupTest {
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
        stage.RunFrames(2);
    }
    template <class Page>
    void Open(const std::string& layout) {
        LoadLayout(layout)->template Get<Page>()->Enter(&info, {});
        stage.Advance(0.5);
    }
    void Own(std::int64_t uid) {
        ItemManager::CreateItem(uid, 1131000014, -1, true, -1, 1, true, &ItemManager::Instance());
    }
    template <class Cell, class Read>
    Lines Shown(const std::string& list, Read read) {
        Lines shown;
        for (const auto& cell : FindObject(list)->FindAllInDescendants<Cell>())
            if (cell->Owner().IsActive()) shown.push_back(std::to_string(read(*cell)));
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
    const glm::vec2 finger = stage.CentreInPixels(*FindObject("stock/plate"));
    using enum engine::Touch::Phase;
    stage.SendTouch(1, Down, finger);
    for (const float way : {30, 100, 200}) stage.SendTouch(1, Moved, finger - glm::vec2(way, 0));
    stage.SendTouch(1, Up, finger);
    EXPECT_EQ(Shown<InventoryUiItem>("cells", uid), (Lines{"7"}));
    stage.TakeLog();
}

TEST_F(ItemPages, WhatHasRunOutIsReplacedWhereThePlayerSeesIt) {
    ItemManager& mine = ItemManager::Instance();
    GameData::SetItemInfoTable(R"([{"ID":1110000006,"LinkID":110000006}])");
    ItemManager::CreateItem(5, 1110000006, 1, true, 24, 1, true, &mine);
    ItemManager::CreateItem(7, 1110000006, -1, true, -1, 1, true, &mine);
    mine.InitBag(0, {0, 0, 5});
    servers.answers["FUNC_ANS_DELETE_EXPIRE_ITEM"] =
        R"({"RS":0,"ItemUID":[5,6],"defaultCharcterUID":8,"BPL":[{"Idx":0,"UID":[0,0,7]}]})";
    mine.currentCharacterUID = 6;
    Open<BagPreset>("ui_lobby/bagpreset_new");
    EXPECT_EQ(mine.GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_PISTOL, 0)->UID, 5);
    stage.Advance(3);  // while he looks at it
    ASSERT_TRUE(mine.GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_PISTOL, 0));
    EXPECT_EQ(mine.GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_PISTOL, 0)->UID, 7);
    EXPECT_EQ(mine.currentCharacterUID, 8);
    stage.TakeLog();
}

TEST_F(ItemPages, ABagWithoutAGunIsForWhoChoosesItTwice) {
    ItemManager& mine = ItemManager::Instance();
    GameData::SetItemInfoTable(R"([{"ID":1110000005,"LinkID":110000005}])");
    ItemManager::CreateItem(5, 1110000005, -1, true, -1, 1, true, &mine);
    mine.InitBag(0, {5});
    mine.InitBag(1, {});
    const auto panel = LoadLayout("ui_lobby/bagpreset_new")->Get<BagPreset>();
    for (const auto& [looksInto, taken] : {std::pair(1, 0), {0, 0}, {1, 0}, {1, 1}, {1, 1}}) {
        panel->Enter(&info, {});
        panel->OnClickUpperBtn(looksInto);
        panel->Exit();
        EXPECT_EQ(mine.currentBagIndex, taken);
    }
    BagPreset::SwitchToArmedBag();
    EXPECT_EQ(mine.currentBagIndex, 1) << "he wants it";
    mine.currentBagIndex = 3;
    BagPreset::SwitchToArmedBag();
    mine.currentBagIndex = 1;
    panel->Enter(&info, {});
    panel->Exit();
    EXPECT_EQ(mine.currentBagIndex, 1) << "also after other news, or another start";
    ItemManager::CreateItem(7, 1110000005, -1, true, -1, 1, true, &mine);
    mine.InitBag(2, {0, 7});
    panel->Enter(&info, {});
    panel->OnClickUpperBtn(2);
    panel->Exit();
    EXPECT_EQ(mine.currentBagIndex, 2) << "its gun is the second one";
    mine.InitBag(2, {});
    BagPreset::SwitchToArmedBag();
    EXPECT_EQ(mine.currentBagIndex, 0) << "it has run out";
    panel->Enter(&info, {});
    panel->OnClickUpperBtn(2);
    panel->Exit();
    EXPECT_EQ(mine.currentBagIndex, 0) << "he only wanted to fill it";
    stage.TakeLog();
}

TEST_F(ItemPages, TheShopListsOneOfEachGroupWhileItIsOnSale) {
    const std::string always = R"("SellStartDay":"2020-01-01,00:00:00","SellEndDay":"2099-01-01 00:00:00")";
    const std::string over = R"("SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2024-05-01 18:30:00")";
    const std::string gold =
        R"("Use":true,"PriceType":1200000002,"Price":70,"SalePrice":100,"GetItemCode":1131000014,)";
    ItemManager::Instance().SetFixedItemCountByIdx(1, 1000);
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

    servers.answers["FUNC_ANS_BUY_ITEM"] =
        R"({"RS":0,"GI":1,"C":0,"PGI":-1,"ii":{"UID":5,"ID":1131000014,"RemainTime":-1,"EH":-1}})";
    GameData::SetPackageInfoTable("[]");
    Tap("ware1/item");
    EXPECT_EQ(FindObject("options")->FindInDescendants<ShopPriceInfomation>()->Price->text, "70");
    EXPECT_EQ(FindObject("prices/balance")->FindInDescendants<Label>()->text, "930");
    Tap("prices/once");
    EXPECT_TRUE(FindObject("result/text")->Get<Label>()->text.ends_with("110872")) << "it isn't on yet";
    Tap("buy/window/close");
    EXPECT_TRUE(FindObject("ware1/item/owned")->IsActive()) << "however he closes it";
    EXPECT_EQ(FindObject("ware1/item/price")->Get<Label>()->text, "") << "he has it for good";
    const auto premium = FindObject("premiumCharacter")->Get<PremiumCharacterShopViewer>();
    premium->SetItems({2});
    premium->Show();
    EXPECT_TRUE(FindObject("premiumCharacter/shelf/owned")->IsActive());
    EXPECT_FALSE(FindObject("premiumCharacter/cost")->IsActive() ||
                 FindObject("premiumCharacter/buyIt")->Get<Button>()->IsEnabled());
    EXPECT_FALSE(Shop::IsOwnedPermanently(1200000002)) << "one can always have more gold";
    stage.TakeLog();
}

TEST_F(ItemPages, AnotherBagCanHaveAnotherOneOfWhatLasts) {
    GameData::SetItemInfoTable(R"([{"ID":1110000005,"LinkID":110000005,"Type":3}])");
    GameData::SetShopItemTable(
        R"([{"ID":2,"ItemGroup":2,"Use":true,"PriceType":1200000002,"GetItemCode":1110000005,
        "SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"}])");
    GameData::SetPackageInfoTable("[]");
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
    servers.answers["FUNC_ANS_USER_SHOP_INFO"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_BUY_ITEM"] =
        R"({"RS":0,"GI":1,"C":0,"PGI":-1,"ii":{"UID":7,"ID":1110000005,"RemainTime":-1,"EH":-1}})";
    ItemManager& mine = ItemManager::Instance();
    ItemManager::CreateItem(5, 1110000005, -1, true, -1, 1, true, &mine);
    mine.InitBag(0, {5});
    Open<ShopUi>("ui_lobby/shop_new");
    Shop::RequestBuyPopup(*Shop::FindRow(2));
    stage.Advance(0.3);
    EXPECT_FALSE(FindObject("buy/window")->IsActive()) << "he is asked before";
    Tap("two/okay");
    Tap("prices/once");
    EXPECT_TRUE(FindObject("result/text")->Get<Label>()->text.ends_with("110872"))
        << "the new one isn't on yet";
    stage.TakeLog();
}

TEST_F(ItemPages, ACardTellsOfGrenadesHowManyThereAreAtMost) {
    GameData::SetItemInfoTable(
        R"([{"ID":1110000001,"LinkID":110000001},{"ID":1110000002,"LinkID":110000002}])");
    GameData::SetWeaponInfo(R"([{"ID":110000001,"TargetSlot":0,"MaxAmmo":120,"AmmoPerMagazine":30},
                                {"ID":110000002,"TargetSlot":4,"MaxAmmo":1,"AmmoPerMagazine":1}])");
    WeaponButeManager::Initialize();
    WeaponStats card;
    card.AmmoLable = Create("rounds")->Add<Label>();
    for (const auto& [item, rounds] : {std::pair(1110000001, "30/90"), {1110000002, "1/1"}}) {
        card.Show(item);
        EXPECT_EQ(card.AmmoLable->text, rounds);
    }
    stage.TakeLog();
}

// Packages 1 to 4 bring all at once, 5 something with levels 1 and 2, 6 something every day.
struct PackagePages : ItemPages {
    PackagePages() {
        std::string items = R"([{"ID":1131000014,"LinkID":131000014},{"ID":1200000002,"LinkID":200000002})";
        std::string packages, offers;
        const auto add = [&](int id, int type, int category, int currency, const std::string& more = "") {
            const std::string n = std::to_string(id);
            items += ",{\"ID\":118000000" + n + ",\"LinkID\":18000000" + n + "}";
            packages += ",{\"ID\":18000000" + n + ",\"PackType\":" + std::to_string(type) +
                        ",\"PackageGroup\":" + n + ",\"BuyChekStartday\":\"2024-01-01,00:00:00\"" +
                        ",\"GetLevel\":" + (type == 2 ? "1" : "0") +
                        R"(,"GetItemCode1":1200000002,"Hour1":-1,"Count1":5,"GetItemCode2":1131000014})";
            offers += ",{\"ID\":" + n + ",\"Use\":true,\"GetItemCode\":118000000" + n +
                      ",\"Category1\":" + std::to_string(category) +
                      ",\"PriceType\":" + std::to_string(currency) +
                      R"(,"SellStartDay":"2024-01-01 00:00:00","SellEndDay":")" +
                      (more.empty() ? "2099-01-01 00:00:00" : more) + "\"}";
        };
        add(1, 0, 11, kCash);
        add(2, 1, 13, kWon);
        add(3, 0, 14, kCash);
        add(4, 0, 12, kCash, "2024-05-01 18:30:00");
        add(5, 2, 14, kCash);
        add(6, 3, 15, kCash);
        packages +=
            R"(,{"ID":180000015,"PackType":2,"PackageGroup":5,"GetLevel":2,"GetItemCode1":1200000002})";
        GameData::SetItemInfoTable(items + "]");
        GameData::SetPackageInfoTable("[" + packages.substr(1) + "]");
        GameData::SetShopItemTable("[" + offers.substr(1) + "]");
        std::string counters = R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002})";
        for (int i = 2; i < 12; ++i)
            counters += ",{\"Index\":" + std::to_string(i) + ",\"ItemID\":" + std::to_string(i) + "}";
        ItemManager::fixedItemIds().clear();
        GameData::SetFixedItemTable(counters + "]");
        GameData::SetExpInfoTable(R"([{"Level":1,"Max_Value":100},{"Level":2,"Max_Value":250}])");
        servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
    }
    Lines Offered(const std::string& list = "wares") {
        return Shown<ShopItem>(list, [](const ShopItem& cell) { return cell.ItmeID(); });
    }
    bool CanTouch(const std::string& name) { return FindObject(name)->Get<Button>()->IsEnabled(); }

    static constexpr int kCash = 2, kWon = 11;
};

TEST_F(PackagePages, FirstPurchasesAreForWhoHasNotPaidSinceTheyCame) {
    Open<EventPackageShop>("ui_lobby/eventpackage");
    EXPECT_EQ(Offered(), (Lines{"2", "1"}));
    Tap("kinds/weapons");
    EXPECT_TRUE(FindObject("normal/nothing")->IsActive());
    MyInfo::Instance().LastPayDate = *Date::FromParts(2024, 1, 2);
    Tap("stock/packages");
    EXPECT_EQ(Offered(), (Lines{"1"}));

    MyInfo::Instance().LastPayDate = {};
    MyInfo::Instance().CurrentPackageList = {2};
    Tap("stock/packages");
    EXPECT_EQ(Offered(), (Lines{"1"})) << "paid with what he had";
    stage.TakeLog();
}

TEST_F(PackagePages, AFirstPurchaseIsHisWhereverHeHasMadeIt) {
    servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0,"GI":2,"C":0,"PGI":-1})";
    servers.answers["FUNC_ANS_USER_SHOP_INFO"] = R"({"RS":0})";
    Open<ShopUi>("ui_lobby/shop_new");
    Shop::RequestBuyPopup(*Shop::FindRow(2));
    stage.Advance(0.3);
    Tap("prices/once");
    Tap("result/okay");
    Shop::RequestBuyPopup(*Shop::FindRow(2));
    stage.Advance(0.3);
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    EXPECT_FALSE(FindObject("buy/window")->IsActive()) << "he is told before";
    Tap("commonpopup/one/okay");
    Open<EventPackageShop>("ui_lobby/eventpackage");
    EXPECT_EQ(Offered("eventpackage/wares"), (Lines{"1"}));
    stage.TakeLog();
}

TEST_F(PackagePages, ALevelIsRewardedOnceAndWhenItIsReached) {
    Open<EventPackageShop>("ui_lobby/eventpackage");
    Tap("stock/levels");
    EXPECT_TRUE(CanTouch("offer/buyIt"));
    EXPECT_FALSE(CanTouch("growth/claim")) << "not bought";

    servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0,"GI":2,"C":0,"PGI":-1})";
    Tap("offer/buyIt");
    Tap("two/okay");
    servers.Push("LobbyHub", "SYNC_PACKAGE_REWARD", R"({"PI":{"GID":5,"IC":false,"LD":0,"LSL":[]}})");
    Tap("one/okay");
    EXPECT_FALSE(CanTouch("offer/buyIt"));
    EXPECT_EQ(FindObject("offer/price")->Get<Label>()->text, "");
    EXPECT_TRUE(FindObject("levels/news")->IsActive());
    servers.answers["FUNC_ANS_PACKAGE_REWARD"] = R"({"RS":0,"PI":{"GID":5,"IC":false,"LD":0,"LSL":[1]}})";
    Tap("growth/claim");
    Tap("one/okay");
    EXPECT_FALSE(CanTouch("growth/claim"));
    EXPECT_FALSE(FindObject("levels/news")->IsActive());
    EXPECT_TRUE(FindObject("growth/gifts/gift1/received")->IsActive());
    Tap("growth/after");
    EXPECT_FALSE(CanTouch("growth/claim")) << "not reached";
    EXPECT_FALSE(FindObject("growth/gifts/gift2")->IsActive()) << "it brings one thing only";

    MyInfo::Instance().SetExp(200);
    Tap("growth/before");
    Tap("stock/levels");  // shows at once what can be had
    servers.answers["FUNC_ANS_PACKAGE_REWARD"] = R"({"RS":0,"PI":{"GID":5,"IC":true,"LD":0,"LSL":[2]}})";
    Tap("growth/claim");
    Tap("one/okay");
    EXPECT_FALSE(CanTouch("offer/buyIt")) << "it is sold once";
    EXPECT_FALSE(CanTouch("growth/claim"));
    Tap("growth/before");
    EXPECT_TRUE(FindObject("growth/gifts/gift1/received")->IsActive());
    stage.TakeLog();
}

// A store may call it a failure with code 0, or have no prices yet.
TEST_F(PackagePages, WhatCouldNotBePaidIsNotBought) {
    struct Store : PlatformDependency::IIAP {
        std::string price;
        Coroutine Init() override { co_return; }
        std::string priceReady() const override { return ""; }
        std::string GetMarketPrice(int) const override { return price; }
        std::string GetProductName(const std::string&) const override { return ""; }
        int GetProductSale(const std::string&) const override { return 0; }
        void StartPurchase(bool, int, Handler<int>, Handler<int> failure) override { failure(0); }
        void StoreInit(Handler<> success, Handler<>) override { success(); }
        void GetMarketProducts() override { price = "1"; }
        bool hasConsumeList() const override { return false; }
        void ConsumeProcess() override {}
        bool IsConnect() const override { return true; }
        void IapConnect(Handler<>) override {}
    };
    PlatformDependency::Elements::Set(
        std::static_pointer_cast<PlatformDependency::IIAP>(std::make_shared<Store>()));
    Open<EventPackageShop>("ui_lobby/eventpackage");
    Tap("ware1/item");
    for (int attempt = 0; attempt < 2; ++attempt) {
        Tap("window/buyIt");
        EXPECT_FALSE(FindObject("window/waiting")->IsActive());
        EXPECT_TRUE(FindObject("buy/window")->IsActive());
        EXPECT_FALSE(PopupManager::IsShowingPopup());
    }
    EXPECT_TRUE(MyInfo::Instance().CurrentPackageList.empty());
    stage.TakeLog();
}

// The server knows whether today's has been given: its day may be another than here.
TEST_F(PackagePages, WhatAMonthBringsIsAskedForUntilItIsOver) {
    auto& open = MyInfo::Instance().incompletePackageList;
    open = {{5, false, 0, {}}, {6, false, Date::UtcNow().ticks, {29}}};
    const auto asked = [this](const char* answer) {
        servers.answers["FUNC_ANS_PACKAGE_REWARD"] = answer;
        EventPackageShop::Request_MonthlyPackageReward();
        stage.RunFrames(2);
        return std::ranges::count(servers.requests, "FUNC_ANS_PACKAGE_REWARD",
                                  &MockHubServer::Request::method);
    };
    EXPECT_EQ(asked(R"({"RS":3405,"PI":{"GID":6,"LD":0}})"), 1);
    EXPECT_FALSE(PopupManager::IsShowingPopup()) << "nothing new today";
    EXPECT_EQ(asked(R"({"RS":0,"PI":{"GID":6,"IC":true,"LD":0,"LSL":[30]}})"), 2);
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    EXPECT_EQ(open.size(), 1u) << "that was the last one";
    EXPECT_EQ(asked(""), 2);
    stage.TakeLog();
}

}  // namespace
