// How the client's hubs handle answers, pushes and lost connections.
#include "client/core/qiv_client.h"
#include "client/core/ui/common_popup.h"
#include "client/lobby/rooms/room_list.h"
#include "client/login/my_info.h"
#include "client/net/auth_hub.h"
#include "client/net/channel_list_manager.h"
#include "client/net/connection_popups.h"
#include "client/net/fake_packet_sender.h"
#include "client/net/game_hub.h"
#include "client/net/latency_listener.h"
#include "client/net/manager.h"
#include "client/net/packet.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"

using namespace QivSignalR;
using namespace QivServerCommon;
using Lines = std::vector<std::string>;

namespace {

// Connects the client's hubs to a mock server and checks what callers get from its answers, its
// pushes and its silence. A test connects a hub, runs a frame, sets the answer for a method by
// name and then sends the request. RecordingHandler() turns a callback into a line of text;
// TakeCalledHandlers() runs the frame in which callbacks arrive, then returns the lines in order
// and empties the list. The test of Packet needs none of this and stands outside the fixture.
struct Hubs : testing::Test, engine::Object {
    engine::MockHubServer servers;
    engine::TestApp stage;
    engine::Ref<QivClient> client = engine::Create("GameMain")->Add<QivClient>();
    Lines calledHandlers;

    Hubs() {
        Manager::Init();
        for (const auto& [slot, name] : {std::pair(eConnectAddressType::auth, "auth_server"),
                                         {eConnectAddressType::lobby, "lobby_server"},
                                         {eConnectAddressType::game, "game_server"}})
            Manager::AddConnectAddress(slot, name, std::string("http://") + name);
    }
    template <class... Args>
    engine::Handler<Args...> RecordingHandler(const std::string& what) {
        return {this, [this, what](Args... args) {
                    // A bool is written as a number, so a handler named "existed" that is called
                    // with true gives "existed 1".
                    std::string line = what;
                    ((line += " " + std::to_string(args)), ...);
                    calledHandlers.push_back(line);
                }};
    }
    Lines TakeCalledHandlers() {
        stage.RunFrames(1);
        return std::exchange(calledHandlers, {});
    }
};

TEST_F(Hubs, AccountRequestsPassTheResultCodeOn) {
    AuthHub::Connecting({});
    stage.RunFrames(1);
    auto& auth = dynamic_cast<AuthHub&>(*Manager::GetHub(eHubType::auth));
    servers.answers["FUNC_ANS_IS_EXISTED_ACCOUNT"] = R"({"RS":0,"existed":1})";
    auth.RequestIsExistsAccount("id", RecordingHandler<int>("result"), RecordingHandler<bool>("existed"));
    EXPECT_EQ(TakeCalledHandlers(), (Lines{"existed 1", "result 0"}));

    // A result code other than 0 is passed on as it is, whatever RC says: 110 stays 110. An RS of
    // 0 counts as success only if RC is true; otherwise, as with an empty answer, 10000 is
    // reported.
    const std::pair<const char*, const char*> names[] = {
        {R"({"RS":0,"RC":true})", "name 0"},
        {R"({"RS":110,"RC":true})", "name 110"},
        {R"({"RS":110,"RC":false})", "name 110"},
        {R"({"RS":0,"RC":false})", "name 10000"},  // a refusal without a result code counts as one, too
        {"", "name 10000"},
    };
    for (const auto& [answer, result] : names) {
        servers.answers["FUNC_ANS_SET_NICK"] = answer;
        auth.RequestSetNickName("id", "Rook", RecordingHandler<int>("name"));
        EXPECT_EQ(TakeCalledHandlers(), Lines{result}) << answer;
    }
    EXPECT_EQ(MyInfo::Instance().NickName, "Rook");

    // RS 3 makes this a failure, so the channel in the answer is ignored, yet the handler is still
    // called, with an empty list.
    servers.answers["FUNC_ANS_GAME_CHANNEL_LIST"] = R"({"RS":3,"ChList":[{"ChNum":1}]})";
    auth.ReqGameChannelList({this, [this](const AuthHub::Channels& channels) {
                                 calledHandlers.push_back(std::to_string(channels.size()));
                             }});
    EXPECT_EQ(TakeCalledHandlers(), Lines{"0"});
    stage.TakeLog();
}

TEST_F(Hubs, TheRoomListIsSortedAndStaysWhenTheRequestFails) {
    GameHub::Connecting({}, {{"ukey", "me"}, {"nick", "Rook"}});
    stage.RunFrames(1);
    EXPECT_EQ(servers.lastQuery, (engine::HubTransport::Query{{"ukey", "me"}, {"nick", "Rook"}}));
    auto& game = dynamic_cast<GameHub&>(*Manager::GetHub(eHubType::game));
    // The second answer fails with RS 4 and an empty list. The rooms of the first must survive it,
    // sorted by RN as 3, 7, 12.
    for (const char* answer : {R"({"RS":0,"RIL":[{"RN":12},{"RN":3},{"RN":7}]})", R"({"RS":4,"RIL":[]})"}) {
        servers.answers["FUNC_ANS_ROOM_LIST"] = answer;
        game.RequestRoomList(RecordingHandler<int>("rooms"));
        // Input is blocked from the request until its answer, and a failed answer has to release
        // it as well.
        EXPECT_TRUE(stage.ui.isInputBlocked);
        TakeCalledHandlers();
        EXPECT_FALSE(stage.ui.isInputBlocked);
        std::vector<int> numbers;
        for (const auto& room : RoomList::sDataList()) numbers.push_back(room.RN);
        EXPECT_EQ(numbers, (std::vector{3, 7, 12}));
        EXPECT_EQ(RoomList::Find(7)->RN, 7);
    }
}

TEST_F(Hubs, LatencyIsMeasuredThreeSecondsAfterTheLastAnswer) {
    servers.answers["FUNC_ANS_LATENCY_CHECK"] = "{}";
    Manager::Connect(eConnectAddressType::lobby, {eHubType::lobby}, {});
    stage.RunFrames(1);
    const auto probes = [&](double seconds) {
        servers.requests.clear();
        stage.Advance(seconds);
        return servers.requests.size();
    };
    client->UserSceneStays = QivClient::eLogin;
    EXPECT_EQ(probes(5), 0u);
    client->UserSceneStays = QivClient::eLobby;
    EXPECT_EQ(probes(0.1), 1u);
    EXPECT_EQ(servers.requests.at(0).hub, "LobbyHub");
    // 0.1 and 2.8 seconds are still less than three; another 0.3 makes 3.2, and the next check is
    // due.
    EXPECT_EQ(probes(2.8), 0u);
    EXPECT_EQ(probes(0.3), 1u);
    EXPECT_EQ(client->latencyListener->GetLatencyTime(), "20ms");
    EXPECT_EQ(client->latencyListener->GetSignalLevel(), 2);

    // Without an answer set, the next check stays open. A new one must wait until it has failed,
    // so each span of 20 seconds sees one request instead of about six.
    servers.answers.clear();
    EXPECT_EQ(probes(20), 1u) << "a second measurement was started before the first had ended";
    EXPECT_EQ(client->latencyListener->GetSignalLevel(), 0)
        << "waiting for an answer must lower the signal level";
    EXPECT_EQ(probes(20), 1u) << "no measurement after one that has failed";
    stage.TakeLog();
}

TEST_F(Hubs, ChannelsAreListedInPagesAndSetTheServersAddresses) {
    auto& channels = ChannelListManager::Instance();
    std::vector<AuthProtocol::ChannelInfo> list(3);
    for (const int number : {5, 1, 3}) {
        auto& channel = list[static_cast<std::size_t>(number / 2)];
        channel.ChNum = number;
        channel.LobbyURL = "lobby" + std::to_string(number);
    }
    channels.SetChannelList({list[2], list[0], list[1]});
    const auto page = [&](int index, int count) {
        std::vector<int> numbers;
        for (const auto& channel : channels.GetChannelData(index, count)) numbers.push_back(channel.ChNum);
        return numbers;
    };
    EXPECT_EQ(page(0, 2), (std::vector{1, 3}));
    EXPECT_EQ(page(1, 2), std::vector{5});
    // A page beyond the end and a page of no channels are empty. The product of the last pair, 4 *
    // 10^18, doesn't fit into 32 bits and must not wrap round to a valid start.
    for (const auto& [index, count] : {std::pair(2, 2), {0, 0}, {2'000'000'000, 2'000'000'000}})
        EXPECT_TRUE(page(index, count).empty()) << index;

    channels.SetConnectionAddress(3);
    EXPECT_EQ(Manager::GetConnectAddressInfo(eConnectAddressType::lobby)->address, "lobby3");
    // No channel has the number 9. The address of channel 3 must not stay in use then, so it is
    // cleared.
    channels.SetConnectionAddress(9);
    EXPECT_EQ(Manager::GetConnectAddressInfo(eConnectAddressType::lobby)->address, "");
    EXPECT_EQ(stage.log.size(), 3u);
    stage.TakeLog();
}

TEST_F(Hubs, DelayedPushesArriveInOrderOfTime) {
    Utils::FakePacketSender sender;
    const auto recordPush = [this](engine::HubProxy&, const engine::HubMessage& push) {
        calledHandlers.push_back(push.arguments.at(0));
    };
    Manager::OnSyncAdd(eHubType::game, "SYNC_X", {this, recordPush});
    sender.PacketSendTimer(0.5f, "SYNC_X", "later");
    sender.PacketSendTimer(0.1f, "SYNC_X", "sooner");
    // The clock stands at 0.05, 0.15 and 0.65 seconds after these steps, and the pushes are due at
    // 0.1 and 0.5. The bar marks where a step ends, which shows in which one a push arrived.
    for (const double seconds : {0.05, 0.1, 0.5}) {
        stage.Advance(seconds);
        sender.Update();
        calledHandlers.push_back("|");
    }
    EXPECT_EQ(calledHandlers, (Lines{"|", "sooner", "|", "later", "|"}));
}

TEST(Packet, ReadsTheValuesThatWereWritten) {
    const auto bytes = Packet(3).write(7).write("ab").makeArray();
    // Two bytes each for the type and the whole size, then four for the number, two for the
    // string's size in bytes and two per character: 2 + 2 + 4 + 2 + 4 = 14.
    EXPECT_EQ(bytes, (Packet::Bytes{3, 0, 14, 0, 7, 0, 0, 0, 4, 0, 'a', 0, 'b', 0}));
    Packet packet(bytes, 0);
    EXPECT_EQ(packet.getType(), 3);
    EXPECT_EQ(packet.read<std::int32_t>(), 7);
    EXPECT_EQ(packet.read<std::string>(), "ab");
    EXPECT_THROW(packet.read<bool>(), std::out_of_range);
    // A packet cut off anywhere, at 0 to 13 bytes, is refused on construction, before a value can
    // be read from it.
    for (std::size_t size = 0; size < bytes.size(); ++size)
        EXPECT_THROW(Packet({bytes.begin(), bytes.begin() + static_cast<long>(size)}, 0), std::out_of_range);
    EXPECT_THROW(Packet(1).write(Packet::Bytes(5000)), std::length_error);
}

}  // namespace
