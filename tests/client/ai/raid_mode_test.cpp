// What a raid's players may do: take what lies about, pay for boxes, come back for a coin.
#include <gtest/gtest.h>

#include "client/ai/raid/pve_mode.h"
#include "client/ai/raid/pve_players.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/game_data.h"
#include "client/data/tables/map_data_manager.h"
#include "client/match/game_mode_adapter.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "tests/hub_stand_in.h"
#include "tests/stage.h"

using namespace engine;
using namespace PVE;

namespace {

// The members are destroyed in reverse order, so `servers` outlives `stage` and can still take
// calls while the stage shuts down.
struct Raid : testing::Test {
    HubStandIn servers;
    Stage stage;
    PVEMode* mode = nullptr;
    GamePlayer* me = nullptr;
    PVE3rdPlayer* record = nullptr;

    Raid() {
        QivData::GameData::SetItemInfoTable(R"([{"ID":1210000001,"LinkID":210000001}])");
        QivSignalR::Manager::Init();
        // Connecting is given no address, so the address has to be added before it, and after
        // Init.
        QivSignalR::Manager::AddConnectAddress(QivSignalR::eConnectAddressType::game, "game_server",
                                               "http://game_server");
        QivSignalR::GameHub::Connecting({}, {});
        Create("GameMain")->Add<QivClient>();
        stage.Frames(1);
        mode = dynamic_cast<PVEMode*>(GameModeAdapter::Instance().CreateMode(ModeIndex_AIRaid));
        // Must come before the first Push, because the tests rely on the mode handling these
        // messages.
        mode->RegisterPacketMessages();
        mode->AddGamePlayerComponent(*Create("me"));
        me = mode->GetGamePlayer().Get();
        // The indices 0 and 1 given here are what "CI" refers to in the pushed messages: 0 is the
        // local player.
        record = dynamic_cast<PVE3rdPlayer*>(mode->Create3rdPlayer("mine", 0).Get());
        mode->Create3rdPlayer("other", 1);
        // The starting points equal the box price of 1000 in the test below, so one box uses up
        // everything.
        record->SetPvePoint(PVEMode::cStartPvePoint);
        me->SetMy3rdPlayer(record);
        me->SetDeadState(false);
    }
    // Acts as a message from the game server. The tests check the result right after it, without
    // running a frame, so the message has to be handled before this returns.
    void Push(const std::string& name, const std::string& json) {
        QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, name, json);
    }
    // Counts calls that reached the hub, by their full name with "FUNC_". A request that the
    // client refuses itself is not counted.
    long Asked(const std::string& method) const {
        return std::ranges::count(servers.sent, method, &HubStandIn::Sent::method);
    }
};

}  // namespace

TEST_F(Raid, ThingsAreTakenOneAtATimeAndPointsOpenBoxes) {
    constexpr int kMedicine = 1210000001, kCost = 1000;
    EXPECT_TRUE(me->SendGetInteractItem(kMedicine, 1007, kCost));
    // The price is 0, so a lack of points can't be the reason for the refusal. Consumables share
    // the same wait, as the next line shows.
    EXPECT_FALSE(me->SendGetInteractItem(kMedicine, 1008, 0)) << "the first is still on its way";
    EXPECT_FALSE(mode->SendGetGameConsumable(1009));
    EXPECT_EQ(Asked("FUNC_UPDATE_STAGE_GET_ITEM"), 1);
    // Sending a request costs nothing yet; the points are only taken when the answer arrives.
    EXPECT_EQ(record->_pvePoint, kCost);

    // Neither the item nor the player matches the open request. The health of player 1 changes to
    // 80, but the local player keeps waiting.
    Push("SYNC_STAGE_GET_ITEM", R"({"UID":1008,"CI":1,"FT":1,"TV":80})");  // somebody else's
    EXPECT_EQ(mode->Get3rdPlayer(1)->replicationData._hp, 80);
    EXPECT_FALSE(mode->SendGetGameConsumable(1009));
    // This answer matches item 1007 and player 0, so it ends the wait and takes the price: 1000 -
    // 1000 = 0.
    Push("SYNC_STAGE_GET_ITEM", R"({"UID":1007,"CI":0,"FT":4,"TV":0})");
    EXPECT_EQ(record->_pvePoint, 0);
    // With 0 points a price of 1000 is refused before anything is sent. That leaves no open
    // request, so the same item can be asked for at once when it is free.
    EXPECT_FALSE(me->SendGetInteractItem(kMedicine, 1010, kCost));
    EXPECT_TRUE(me->SendGetInteractItem(kMedicine, 1010, 0));

    Push("SYNC_REMOVE_DROP_ITEM", R"({"GUID":1010})");  // refused: he may try another one
    EXPECT_TRUE(mode->SendGetGameConsumable(1009));
}

TEST_F(Raid, OnlyTheHostSpeaksForMonsters) {
    // No host has been announced yet, so this call must send nothing. The count of 1 below comes
    // from the repeated call after player 0 becomes host.
    mode->SendMoveMonster(1000, {}, {});
    Push("SYNC_CHANGE_HOST", R"({"CI":0})");
    mode->SendMoveMonster(1000, {}, {});
    mode->SendMonsterAttack(1000, "other");
    // No player has this name, so even the host sends no attack.
    mode->SendMonsterAttack(1000, "nobody");
    Push("SYNC_CHANGE_HOST", R"({"CI":1})");
    mode->SendMonsterState(1000, 1);
    EXPECT_EQ(Asked("FUNC_UPDATE_MONSTER_VELOCITY_ROTATION"), 1);
    EXPECT_EQ(Asked("FUNC_UPDATE_MONSTER_ATTACK_PLAYER"), 1);
    EXPECT_EQ(Asked("FUNC_UPDATE_MONSTER_CHANGE_STATE"), 0);
}

TEST_F(Raid, TheGoalThatDecidesIsAnnounced) {
    using enum MapTool::eStageClearCondition;
    // The first goal with a title wins. limitTime has none, so the first case falls through to
    // monsterKillCount; in the second, tagetMonsterKill comes before outTime, whose title would be
    // 101037.
    const struct {
        std::vector<MapTool::StageClearConditionInfo> goals;
        int title;
    } stages[] = {{{{limitTime, 240}, {monsterKillCount, 12}}, 101039},
                  {{{tagetMonsterKill, 4}, {outTime, 60}}, 101041},
                  {{{outTime, 75}}, 101037},
                  {{{limitTime, 240}}, -1}};
    for (const auto& each : stages) {
        MapTool::DataV2::StageData data;
        data._stageClearCondList = each.goals;
        // Starting from 0 shows that both numbers are set to -1 even when the method returns
        // false.
        int title = 0, message = 0;
        std::string icon;
        EXPECT_EQ(PVEMode::GetStageInfoMessage(data, title, message, icon), each.title != -1);
        EXPECT_EQ(title, each.title);
        // The message id follows its title: 101039 gives 101040.
        EXPECT_EQ(message, each.title == -1 ? -1 : each.title + 1);
    }
}
