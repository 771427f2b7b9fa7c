// The pages of the inventory, the shop and the packages.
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
using QivData::PackageInfoTable::PackageType;
using QivData::ShopItemInfo::ShopCategory;
using Lines = std::vector<std::string>;

namespace {

// Item ids.
constexpr int kCharacter = 1131000014, kRifle = 1110000005, kPistol = 1110000006, kGold = 1200000002;
constexpr int kGoldCounter = 1;  // the index of gold in the table of fixed items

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
    void OpenPage(const std::string& layout) {
        LoadLayout(layout)->template Get<Page>()->Enter(&info, {});
        stage.Advance(0.5);
    }
    // Gives the player an item for permanent use.
    static void AddItem(std::int64_t uid, int itemID) {
        ItemManager::CreateItem(uid, itemID, -1, true, -1, 1, true, &ItemManager::Instance());
    }
    // Returns what `getId` returns for each visible cell of a list.
    template <class Cell, class GetId>
    Lines VisibleCells(const std::string& list, GetId getId) {
        Lines ids;
        for (const auto& cell : FindObject(list)->FindAllInDescendants<Cell>())
            if (cell->Owner().IsActive()) ids.push_back(std::to_string(getId(*cell)));
        return ids;
    }
    Lines VisibleItems() {  // unique ids
        return VisibleCells<InventoryUiItem>("cells", [](const InventoryUiItem& cell) { return cell.UID(); });
    }
    Lines VisibleOffers(const std::string& list = "wares") {  // ids in the shop table
        return VisibleCells<ShopItem>(list, [](const ShopItem& cell) { return cell.ItmeID(); });
    }
    // Whether the result of a purchase reminds the player to equip the item. The test has no texts, so labels
    // show their ids.
    bool IsReminderVisible() {
        constexpr const char* kEquipToUse = "110872";
        return FindObject("result/text")->Get<Label>()->text.ends_with(kEquipToUse);
    }
};

// ---- inventory and bags ----

TEST_F(ItemPages, NewItemsAreListedFirstThenTheLatest) {
    for (const std::int64_t uid : {5, 9, 7}) AddItem(uid, kCharacter);
    ItemManager::Add_Inven_NewItem(5);
    OpenPage<InventoryUi>("ui_lobby/inventory_new");
    Tap("stock/characters");
    EXPECT_EQ(VisibleItems(), (Lines{"5", "9", "7"}));

    // With nine items, the last one is on the second page, which a swipe shows.
    for (std::int64_t uid = 10; uid < 16; ++uid) AddItem(uid, kCharacter);
    Tap("stock/outfits");
    Tap("stock/characters");
    EXPECT_EQ(VisibleItems().size(), 8u);
    const glm::vec2 touchStart = stage.CentreInPixels(*FindObject("stock/plate"));
    using enum engine::TouchEvent::Phase;
    stage.SendTouch(1, Down, touchStart);
    for (const float distance : {30, 100, 200})
        stage.SendTouch(1, Moved, touchStart - glm::vec2(distance, 0));
    stage.SendTouch(1, Up, touchStart);
    EXPECT_EQ(VisibleItems(), (Lines{"7"}));
    stage.TakeLog();
}

TEST_F(ItemPages, ExpiredItemsAreReplacedWhileTheBagIsOpen) {
    ItemManager& inventory = ItemManager::Instance();
    GameData::SetItemInfoTable(R"([{"ID":1110000006,"LinkID":110000006}])");
    ItemManager::CreateItem(5, kPistol, 1, true, 24, 1, true, &inventory);  // expires in a second
    AddItem(7, kPistol);
    inventory.InitBag(0, {0, 0, 5});
    servers.answers["FUNC_ANS_DELETE_EXPIRE_ITEM"] =
        R"({"RS":0,"ItemUID":[5,6],"defaultCharcterUID":8,"BPL":[{"Idx":0,"UID":[0,0,7]}]})";
    inventory.currentCharacterUID = 6;
    OpenPage<BagPreset>("ui_lobby/bagpreset_new");
    EXPECT_EQ(inventory.GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_PISTOL, 0)->UID, 5);
    stage.Advance(3);
    ASSERT_TRUE(inventory.GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_PISTOL, 0));
    EXPECT_EQ(inventory.GetItemByEquipInfo(eEquipSlot::WEAPONSLOT_PISTOL, 0)->UID, 7);
    EXPECT_EQ(inventory.currentCharacterUID, 8);
    stage.TakeLog();
}

// Players often only look into an empty bag, and would then have no gun in the next match.
TEST_F(ItemPages, ABagWithoutAGunHasToBeChosenTwice) {
    ItemManager& inventory = ItemManager::Instance();
    GameData::SetItemInfoTable(R"([{"ID":1110000005,"LinkID":110000005}])");
    AddItem(5, kRifle);
    inventory.InitBag(0, {5});
    inventory.InitBag(1, {});
    const auto panel = LoadLayout("ui_lobby/bagpreset_new")->Get<BagPreset>();
    for (const auto& [chosenBag, resultingBag] : {std::pair(1, 0), {0, 0}, {1, 0}, {1, 1}, {1, 1}}) {
        panel->Enter(&info, {});
        panel->OnClickUpperBtn(chosenBag);
        panel->Exit();
        EXPECT_EQ(inventory.currentBagIndex, resultingBag);
    }
    BagPreset::SwitchToArmedBag();
    EXPECT_EQ(inventory.currentBagIndex, 1) << "the player has confirmed this bag";
    inventory.currentBagIndex = 3;
    BagPreset::SwitchToArmedBag();
    inventory.currentBagIndex = 1;
    panel->Enter(&info, {});
    panel->Exit();
    EXPECT_EQ(inventory.currentBagIndex, 1) << "the confirmation was forgotten";

    AddItem(7, kRifle);
    inventory.InitBag(2, {0, 7});
    panel->Enter(&info, {});
    panel->OnClickUpperBtn(2);
    panel->Exit();
    EXPECT_EQ(inventory.currentBagIndex, 2) << "a gun in the second slot doesn't count";
    inventory.InitBag(2, {});
    BagPreset::SwitchToArmedBag();
    EXPECT_EQ(inventory.currentBagIndex, 0) << "the bag was kept although its only gun has expired";
    panel->Enter(&info, {});
    panel->OnClickUpperBtn(2);
    panel->Exit();
    EXPECT_EQ(inventory.currentBagIndex, 0)
        << "the first choice of the empty bag was taken as a confirmation";
    stage.TakeLog();
}

TEST_F(ItemPages, WeaponDetailsShowTheLargestNumberOfGrenades) {
    GameData::SetItemInfoTable(
        R"([{"ID":1110000001,"LinkID":110000001},{"ID":1110000002,"LinkID":110000002}])");
    GameData::SetWeaponInfo(R"([{"ID":110000001,"TargetSlot":0,"MaxAmmo":120,"AmmoPerMagazine":30},
                                {"ID":110000002,"TargetSlot":4,"MaxAmmo":1,"AmmoPerMagazine":1}])");
    WeaponButeManager::Initialize();
    WeaponStats stats;
    stats.AmmoLable = Create("ammo")->Add<Label>();
    constexpr int kGun = 1110000001, kGrenade = 1110000002;
    for (const auto& [itemID, ammo] : {std::pair(kGun, "30/90"), {kGrenade, "1/1"}}) {
        stats.Show(itemID);
        EXPECT_EQ(stats.AmmoLable->text, ammo);
    }
    stage.TakeLog();
}

// ---- shop ----

TEST_F(ItemPages, TheShopListsOneOfferOfEachGroupWhileItIsOnSale) {
    const std::string onSale = R"("SellStartDay":"2020-01-01,00:00:00","SellEndDay":"2099-01-01 00:00:00")";
    const std::string ended = R"("SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2024-05-01 18:30:00")";
    const std::string characterForGold =
        R"("Use":true,"PriceType":1200000002,"Price":70,"SalePrice":100,"GetItemCode":1131000014,)";
    ItemManager::Instance().SetFixedItemCountByIdx(kGoldCounter, 1000);
    GameData::SetShopItemTable("[{\"ID\":1,\"ItemGroup\":1,\"Hour\":24," + characterForGold + onSale +
                               "},{\"ID\":2,\"ItemGroup\":1,\"Hour\":-1," + characterForGold + onSale +
                               "},{\"ID\":3,\"ItemGroup\":3,\"IsNew\":1," + characterForGold + onSale +
                               "},{\"ID\":4,\"ItemGroup\":4," + characterForGold + ended + "}]");
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
    servers.answers["FUNC_ANS_USER_SHOP_INFO"] = R"({"RS":0})";
    OpenPage<ShopUi>("ui_lobby/shop_new");
    EXPECT_EQ(VisibleOffers(), (Lines{"3"})) << "the shop didn't begin with the new offers";
    Tap("stock/gold");
    stage.Advance(0.2);
    EXPECT_EQ(VisibleOffers(), (Lines{"3", "1"}));

    servers.answers["FUNC_ANS_BUY_ITEM"] =
        R"({"RS":0,"GI":1,"C":0,"PGI":-1,"ii":{"UID":5,"ID":1131000014,"RemainTime":-1,"EH":-1}})";
    GameData::SetPackageInfoTable("[]");
    Tap("ware1/item");
    EXPECT_EQ(FindObject("options")->FindInDescendants<ShopPriceInfomation>()->Price->text, "70");
    EXPECT_EQ(FindObject("prices/balance")->FindInDescendants<Label>()->text, "930");
    Tap("prices/once");
    EXPECT_TRUE(IsReminderVisible());
    Tap("buy/window/close");
    EXPECT_TRUE(FindObject("ware1/item/owned")->IsActive())
        << "the shop wasn't refreshed, because the popup was closed by its close button";
    EXPECT_EQ(FindObject("ware1/item/price")->Get<Label>()->text, "")
        << "a permanently owned item has a price";
    const auto premiumViewer = FindObject("premiumCharacter")->Get<PremiumCharacterShopViewer>();
    premiumViewer->SetItems({2});
    premiumViewer->Show();
    EXPECT_TRUE(FindObject("premiumCharacter/shelf/owned")->IsActive());
    EXPECT_FALSE(FindObject("premiumCharacter/cost")->IsActive());
    EXPECT_FALSE(FindObject("premiumCharacter/buyIt")->Get<Button>()->IsEnabled());
    EXPECT_FALSE(Shop::IsOwnedPermanently(kGold)) << "the player can't buy more gold";
    stage.TakeLog();
}

TEST_F(ItemPages, APermanentWeaponCanBeBoughtAgainForAnotherBag) {
    GameData::SetItemInfoTable(R"([{"ID":1110000005,"LinkID":110000005,"Type":3}])");
    GameData::SetShopItemTable(
        R"([{"ID":2,"ItemGroup":2,"Use":true,"PriceType":1200000002,"GetItemCode":1110000005,
        "SellStartDay":"2020-01-01 00:00:00","SellEndDay":"2099-01-01 00:00:00"}])");
    GameData::SetPackageInfoTable("[]");
    servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
    servers.answers["FUNC_ANS_USER_SHOP_INFO"] = R"({"RS":0})";
    servers.answers["FUNC_ANS_BUY_ITEM"] =
        R"({"RS":0,"GI":1,"C":0,"PGI":-1,"ii":{"UID":7,"ID":1110000005,"RemainTime":-1,"EH":-1}})";
    AddItem(5, kRifle);
    ItemManager::Instance().InitBag(0, {5});
    OpenPage<ShopUi>("ui_lobby/shop_new");
    Shop::RequestBuyPopup(*Shop::FindOffer(2));
    stage.Advance(0.3);
    EXPECT_FALSE(FindObject("buy/window")->IsActive())
        << "the player wasn't told about the owned weapon first";
    Tap("two/okay");
    Tap("prices/once");
    EXPECT_TRUE(IsReminderVisible()) << "the second weapon is in no bag yet";
    stage.TakeLog();
}

// ---- packages ----

// Six packages with the ids 1 to 6 in the shop table. 1 to 4 deliver everything at once: 2 is only for
// players who haven't paid yet, and 4 is no longer on sale. 5 has rewards for the levels 1 and 2, and 6 has
// daily ones.
struct PackagePages : ItemPages {
    PackagePages() {
        using enum PackageType;
        using enum ShopCategory;
        AddPackage(1, NormalPackage, Character_Package, kCash);
        AddPackage(2, FirstBuyPackage, ETC_Package, kWon);
        AddPackage(3, NormalPackage, GrowUp_Package, kCash);
        AddPackage(4, NormalPackage, Weapon_Package, kCash, "2024-05-01 18:30:00");
        AddPackage(5, GrowUpPackage, GrowUp_Package, kCash);
        AddPackage(6, MonthlyPackage, Monthly_Package, kCash);
        _packageRows +=
            R"(,{"ID":180000015,"PackType":2,"PackageGroup":5,"GetLevel":2,"GetItemCode1":1200000002})";
        GameData::SetItemInfoTable(_itemRows + "]");
        GameData::SetPackageInfoTable("[" + _packageRows.substr(1) + "]");
        GameData::SetShopItemTable("[" + _offerRows.substr(1) + "]");
        std::string counterRows = R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":1200000002})";
        for (int i = 2; i < 12; ++i)
            counterRows += ",{\"Index\":" + std::to_string(i) + ",\"ItemID\":" + std::to_string(i) + "}";
        ItemManager::fixedItemIds().clear();
        GameData::SetFixedItemTable(counterRows + "]");
        GameData::SetExpInfoTable(R"([{"Level":1,"Max_Value":100},{"Level":2,"Max_Value":250}])");
        servers.answers["FUNC_ANS_SERVER_TIME"] = R"({"RS":0,"dt":"2024-05-01 18:30:00"})";
    }
    bool IsButtonEnabled(const std::string& name) { return FindObject(name)->Get<Button>()->IsEnabled(); }

private:
    static constexpr int kCash = 2, kWon = 11;  // item ids of the currencies

    // Adds a package to the tables of items, packages and offers.
    void AddPackage(int shopItemID, PackageType type, ShopCategory category, int currency,
                    const std::string& saleEnd = "2099-01-01 00:00:00") {
        const std::string id = std::to_string(shopItemID);
        const int firstLevel = type == PackageType::GrowUpPackage ? 1 : 0;
        _itemRows += ",{\"ID\":118000000" + id + ",\"LinkID\":18000000" + id + "}";
        _packageRows += ",{\"ID\":18000000" + id + ",\"PackType\":" + std::to_string(static_cast<int>(type)) +
                        ",\"PackageGroup\":" + id + ",\"BuyChekStartday\":\"2024-01-01,00:00:00\"" +
                        ",\"GetLevel\":" + std::to_string(firstLevel) +
                        R"(,"GetItemCode1":1200000002,"Hour1":-1,"Count1":5,"GetItemCode2":1131000014})";
        _offerRows += ",{\"ID\":" + id + ",\"Use\":true,\"GetItemCode\":118000000" + id +
                      ",\"Category1\":" + std::to_string(static_cast<int>(category)) +
                      ",\"PriceType\":" + std::to_string(currency) +
                      R"(,"SellStartDay":"2024-01-01 00:00:00","SellEndDay":")" + saleEnd + "\"}";
    }

    std::string _itemRows = R"([{"ID":1131000014,"LinkID":131000014},{"ID":1200000002,"LinkID":200000002})";
    std::string _packageRows, _offerRows;
};

TEST_F(PackagePages, FirstPurchasePackagesAreOnlyForPlayersWhoHaveNotPaidYet) {
    OpenPage<EventPackageShop>("ui_lobby/eventpackage");
    EXPECT_EQ(VisibleOffers(), (Lines{"2", "1"}));
    Tap("kinds/weapons");
    EXPECT_TRUE(FindObject("normal/nothing")->IsActive());
    MyInfo::Instance().LastPayDate = *Date::FromParts(2024, 1, 2);
    Tap("stock/packages");
    EXPECT_EQ(VisibleOffers(), (Lines{"1"}));

    MyInfo::Instance().LastPayDate = {};
    MyInfo::Instance().CurrentPackageList = {2};
    Tap("stock/packages");
    EXPECT_EQ(VisibleOffers(), (Lines{"1"})) << "the player can buy the package a second time";
    stage.TakeLog();
}

TEST_F(PackagePages, PackagesBoughtInTheNormalShopCountAsOwned) {
    servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0,"GI":2,"C":0,"PGI":-1})";
    servers.answers["FUNC_ANS_USER_SHOP_INFO"] = R"({"RS":0})";
    OpenPage<ShopUi>("ui_lobby/shop_new");
    Shop::RequestBuyPopup(*Shop::FindOffer(2));
    stage.Advance(0.3);
    Tap("prices/once");
    Tap("result/okay");
    Shop::RequestBuyPopup(*Shop::FindOffer(2));
    stage.Advance(0.3);
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    EXPECT_FALSE(FindObject("buy/window")->IsActive()) << "the player can buy the package a second time";
    Tap("commonpopup/one/okay");
    OpenPage<EventPackageShop>("ui_lobby/eventpackage");
    EXPECT_EQ(VisibleOffers("eventpackage/wares"), (Lines{"1"}));
    stage.TakeLog();
}

TEST_F(PackagePages, LevelRewardsAreClaimedOnceTheLevelIsReached) {
    OpenPage<EventPackageShop>("ui_lobby/eventpackage");
    Tap("stock/levels");
    EXPECT_TRUE(IsButtonEnabled("offer/buyIt"));
    EXPECT_FALSE(IsButtonEnabled("growth/claim")) << "a reward can be claimed without the package";

    servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0,"GI":2,"C":0,"PGI":-1})";
    Tap("offer/buyIt");
    Tap("two/okay");
    servers.Push("LobbyHub", "SYNC_PACKAGE_REWARD", R"({"PI":{"GID":5,"IC":false,"LD":0,"LSL":[]}})");
    Tap("one/okay");
    EXPECT_FALSE(IsButtonEnabled("offer/buyIt"));
    EXPECT_EQ(FindObject("offer/price")->Get<Label>()->text, "");
    EXPECT_TRUE(FindObject("levels/news")->IsActive());
    servers.answers["FUNC_ANS_PACKAGE_REWARD"] = R"({"RS":0,"PI":{"GID":5,"IC":false,"LD":0,"LSL":[1]}})";
    Tap("growth/claim");
    Tap("one/okay");
    EXPECT_FALSE(IsButtonEnabled("growth/claim"));
    EXPECT_FALSE(FindObject("levels/news")->IsActive());
    EXPECT_TRUE(FindObject("growth/gifts/gift1/received")->IsActive());
    Tap("growth/after");
    EXPECT_FALSE(IsButtonEnabled("growth/claim")) << "the reward for level 2 can be claimed at level 1";
    EXPECT_FALSE(FindObject("growth/gifts/gift2")->IsActive()) << "level 2 has only one reward";

    MyInfo::Instance().SetExp(200);  // level 2
    Tap("growth/before");
    Tap("stock/levels");  // selects the level whose reward can be claimed
    servers.answers["FUNC_ANS_PACKAGE_REWARD"] = R"({"RS":0,"PI":{"GID":5,"IC":true,"LD":0,"LSL":[2]}})";
    Tap("growth/claim");
    Tap("one/okay");
    EXPECT_FALSE(IsButtonEnabled("offer/buyIt")) << "the player can buy the package a second time";
    EXPECT_FALSE(IsButtonEnabled("growth/claim"));
    Tap("growth/before");
    EXPECT_TRUE(FindObject("growth/gifts/gift1/received")->IsActive());
    stage.TakeLog();
}

TEST_F(PackagePages, AFailedPaymentBuysNothing) {
    // This store reports a failure with the code 0, and has no prices until it is asked for them.
    struct FailingStore : PlatformDependency::IIAP {
        std::string price;
        Coroutine Init() override { co_return; }
        std::string priceReady() const override { return ""; }
        std::string GetMarketPrice(int) const override { return price; }
        std::string GetProductName(const std::string&) const override { return ""; }
        int GetProductSale(const std::string&) const override { return 0; }
        void StartPurchase(bool, int, Handler<int>, Handler<int> onFailure) override { onFailure(0); }
        void StoreInit(Handler<> onSuccess, Handler<>) override { onSuccess(); }
        void GetMarketProducts() override { price = "1"; }
        bool hasConsumeList() const override { return false; }
        void ConsumeProcess() override {}
        bool IsConnect() const override { return true; }
        void IapConnect(Handler<>) override {}
    };
    PlatformDependency::Elements::Set(
        std::static_pointer_cast<PlatformDependency::IIAP>(std::make_shared<FailingStore>()));
    OpenPage<EventPackageShop>("ui_lobby/eventpackage");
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

// Only the server knows whether today's reward was claimed, because its day can differ from the local one.
TEST_F(PackagePages, MonthlyRewardsAreRequestedUntilTheLastDay) {
    auto& unfinishedPackages = MyInfo::Instance().incompletePackageList;
    unfinishedPackages = {{5, false, 0, {}}, {6, false, Date::UtcNow().ticks, {29}}};
    const auto requestReward = [this](const char* answer) {  // returns the number of requests so far
        servers.answers["FUNC_ANS_PACKAGE_REWARD"] = answer;
        EventPackageShop::Request_MonthlyPackageReward();
        stage.RunFrames(2);
        return std::ranges::count(servers.requests, "FUNC_ANS_PACKAGE_REWARD",
                                  &MockHubServer::Request::method);
    };
    EXPECT_EQ(requestReward(R"({"RS":3405,"PI":{"GID":6,"LD":0}})"), 1);  // already claimed today
    EXPECT_FALSE(PopupManager::IsShowingPopup());
    EXPECT_EQ(requestReward(R"({"RS":0,"PI":{"GID":6,"IC":true,"LD":0,"LSL":[30]}})"), 2);
    EXPECT_TRUE(PopupManager::IsShowingPopup());
    EXPECT_EQ(unfinishedPackages.size(), 1u) << "the package is still listed after its last reward";
    EXPECT_EQ(requestReward(""), 2);
    stage.TakeLog();
}

}  // namespace
