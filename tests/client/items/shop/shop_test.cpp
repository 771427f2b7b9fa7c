// Requests of the shop, and what their answers change in the player's account.
#include "client/items/shop/shop.h"

#include "client/items/model/item_manager.h"
#include "client/login/my_info.h"
#include "client/net/lobby_hub.h"
#include "client/net/manager.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"

using namespace engine;
using QivServerCommon::LobbyProtocol::PackageInfo;
using Lines = std::vector<std::string>;

namespace {

struct ShopRequests : testing::Test, Object {
    MockHubServer servers;
    TestApp stage;
    Lines calledHandlers;

    ShopRequests() {
        QivData::GameData::SetItemInfoTable(R"([{"ID":5,"LinkID":110000005},{"ID":2,"LinkID":200000002}])");
        QivData::GameData::SetFixedItemTable(R"([{"Index":0,"ItemID":1},{"Index":1,"ItemID":2}])");
        QivSignalR::Manager::Init();
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::lobby, "lobby_server",
                                               "http://lobby");
        QivSignalR::LobbyHub::Connecting({});
        stage.RunFrames(2);
    }
    void SetAnswer(const std::string& name, const std::string& json) {
        servers.answers["FUNC_ANS_" + name] = json;
    }
    Handler<int> RecordingHandler(const std::string& what) {
        return {this,
                [this, what](int result) { calledHandlers.push_back(what + " " + std::to_string(result)); }};
    }
    Lines TakeCalledHandlers() {
        stage.RunFrames(2);
        return std::exchange(calledHandlers, {});
    }
};

TEST_F(ShopRequests, PurchasesAddTheItemAndSubtractThePrice) {
    const ItemManager& inventory = ItemManager::Instance();
    SetAnswer("BUY_ITEM", R"({"RS":400,"ii":{"UID":7,"ID":5},"GI":1,"C":3})");
    Shop::req_buy_item(1, RecordingHandler("bought"));
    EXPECT_EQ(TakeCalledHandlers(), Lines{"bought 400"});
    EXPECT_FALSE(inventory.GetItem(7));
    SetAnswer("BUY_ITEM", R"({"RS":0,"ii":{"UID":7,"ID":5,"RemainTime":60},"GI":1,"C":3,"PGI":-1})");
    Shop::req_buy_item(1, RecordingHandler("bought"));
    EXPECT_EQ(TakeCalledHandlers(), Lines{"bought 0"});
    EXPECT_TRUE(inventory.GetItem(7));
    EXPECT_TRUE(ItemManager::Check_Inven_NewItem(7));
    EXPECT_EQ(inventory.GetFixedItemCountByIdx(1), 3);

    SetAnswer("ITEM_PERIOD_EXTENTION",
              R"({"RS":0,"ii":{"UID":7,"ID":5,"RemainTime":3660,"IA":true,"EH":24},"GI":1,"C":2})");
    Shop::req_period_extention(7, 1, 60, {this, [this](int before, int after, int) {
                                              calledHandlers = {std::to_string(before),
                                                                std::to_string(after)};
                                          }});
    EXPECT_EQ(TakeCalledHandlers(), (Lines{"60", "3660"}));
}

TEST_F(ShopRequests, AnswersUpdateKnownPackagesBoxesAndServerTime) {
    MyInfo& account = MyInfo::Instance();
    const Handler<const PackageInfo&> onReward{
        this, [this](const PackageInfo&) { calledHandlers.push_back("reward"); }};
    // A refusal, too, contains which levels' rewards (LSL) have been claimed.
    SetAnswer("PACKAGE_REWARD", R"({"RS":9,"PI":{"GID":4,"LSL":[1]}})");
    Shop::req_package_reward(4, 2, onReward);
    EXPECT_EQ(TakeCalledHandlers(), Lines{});
    SetAnswer("PACKAGE_REWARD", R"({"RS":0,"PI":{"GID":4,"LSL":[2]}})");
    Shop::req_package_reward(4, 2, onReward);
    EXPECT_EQ(TakeCalledHandlers(), Lines{"reward"});
    ASSERT_EQ(account.incompletePackageList.size(), 1u);
    EXPECT_EQ(account.incompletePackageList[0].LSL, (std::vector<int>{1, 2}));
    SetAnswer("PACKAGE_REWARD", R"({"RS":0,"PI":{"GID":4,"IC":true,"LSL":[3]}})");
    for (const int group : {4, 5}) Shop::req_package_reward(group, Shop::kTodaysReward, onReward);
    EXPECT_EQ(TakeCalledHandlers(), (Lines{"reward", "reward"}));

    const Handler<> onAnswer{this, [this] { calledHandlers.push_back("answered"); }};
    SetAnswer("USER_SHOP_INFO", R"({"RS":0,"RBS":[{"BID":3,"SPC":8}]})");
    Shop::req_user_shop_info(onAnswer);
    EXPECT_EQ(TakeCalledHandlers(), Lines{"answered"});
    SetAnswer("USER_SHOP_INFO", R"({"RS":1})");
    Shop::req_user_shop_info(onAnswer);
    EXPECT_EQ(TakeCalledHandlers(), Lines{"answered"});
    EXPECT_EQ(account.GetRandomBoxStack(3), 8);

    SetAnswer("SERVER_TIME", R"({"RS":0,"dt":"2026-12-24 18:00:00"})");
    Shop::req_server_time(onAnswer);
    Shop::req_server_time(onAnswer);
    EXPECT_EQ(TakeCalledHandlers(), Lines{"answered"})
        << "two requests at the same time called the handler twice";
    EXPECT_EQ(Shop::currentServerTime().ToParts().hour, 18);
}

}  // namespace
