// The rules of the servers without any network. Time only passes when a test calls Advance(), so that the
// speed of the machine doesn't matter.
//
//     TestPlayer anna(*this, "Anna");
//     Advance(20);  // seconds
//     EXPECT_EQ(anna.CountNewPushes("SYNC_ROUND_START {}"), 1);
#pragma once

#include "host/hubs.h"
#include "tests/host/test_host.h"

struct OfflineHost : testing::Test {
    // Keeps the messages that the servers send to a client.
    struct FakeConnection : host::Connection {
        explicit FakeConnection(const std::string& hub) { hubs = {hub}; }
        void Push(std::string_view, std::string_view method, std::string_view text,
                  Delivery delivery) override {
            if (isStalled && delivery == Delivery::Unreliable) return;
            pushes.push_back(std::string(method.substr(5)) + " " + std::string(text));
        }
        void Close(const std::string&) override {}

        std::vector<std::string> pushes;
        bool isStalled = false;
    };

    // A player who has signed in with his device, and is in the lobby.
    struct TestPlayer {
        TestPlayer(OfflineHost& host, const std::string& name, const std::string& address = "")
            : host(host), name(name) {
            const auto field = &TestHost::FindJsonValue;
            auth.address = address;
            const std::string device = "\"UDID\":\"dev-" + name + "\"";
            Call(auth, "ANS_CREATE_GUEST", device);
            const std::string signIn = Call(auth, "ANS_GUEST_LOGIN", device);
            userKey = field(signIn, "UKey");
            const std::string lobbyToken = field(Call(auth, "ANS_XJ_AUTH_ENTER"), "HashKey");
            Call(auth, "ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\"");
            lobbyEntryAnswer =
                Call(lobby, "ANS_XJ_LOBBY_ENTER",
                     "\"XjToken\":\"" + field(signIn, "Token") + "\",\"HashKey\":\"" + lobbyToken + "\"");
            game.query = {{"ukey", userKey}, {"nick", name}};
            host.hubs->OnConnected(game);
        }
        ~TestPlayer() {
            for (FakeConnection* connection : {&game, &lobby, &auth}) host.hubs->OnDisconnected(*connection);
        }
        std::string Call(FakeConnection& connection, const std::string& method,
                         const std::string& fields = "\"x\":0") {
            return host.hubs
                ->Call(connection, connection.hubs[0], "FUNC_" + method,
                       "{\"UKey\":\"" + userKey + "\"," + fields + "}")
                .value_or("");
        }
        std::string CallGame(const std::string& method, const std::string& fields = "\"x\":0") {
            return Call(game, method, fields);
        }
        // Returns how many messages of the game hub start with this text, and forgets all of them.
        long CountNewPushes(const std::string& push) {
            const auto pushes = std::exchange(game.pushes, {});
            return std::ranges::count_if(pushes,
                                         [&](const auto& received) { return received.starts_with(push); });
        }
        // Returns the last message with this name that wasn't forgotten yet, or "".
        std::string LastPush(const std::string& push) const {
            const auto found =
                std::find_if(game.pushes.rbegin(), game.pushes.rend(),
                             [&](const auto& received) { return received.starts_with(push + " "); });
            return found == game.pushes.rend() ? "" : *found;
        }

        OfflineHost& host;
        const std::string name;
        std::string userKey, lobbyEntryAnswer;  // the answer when the player entered the lobby
        FakeConnection auth{"authhub"}, lobby{"lobbyhub"}, game{"gamehub"};
    };

    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "offline_host";
    std::unique_ptr<host::Timers> timers;
    std::unique_ptr<host::Hubs> hubs;
    host::Log log = [](const std::string& line) { ADD_FAILURE() << line; };

    OfflineHost() {
        std::filesystem::create_directories(folder);
        std::string tables = TestHost::TablesJson();
        const std::string deathMatch = "\"ModeType\":2,";  // death matches can be joined late, too
        tables.insert(tables.find(deathMatch) + deathMatch.size(), "\"CanInstrusion\":true,");
        std::ofstream(folder / "host.json") << tables;
        Start();
    }
    ~OfflineHost() override {
        hubs.reset();
        std::filesystem::remove_all(folder);
    }
    void Start() {
        hubs.reset();
        timers = std::make_unique<host::Timers>();
        now_ = 0;
        hubs = std::make_unique<host::Hubs>(folder, folder / "data", "", *timers,
                                            [this](const std::string& line) { log(line); });
    }
    void Advance(double seconds) { timers->AdvanceTo(now_ += seconds); }

    // Leads players from the lobby into a running match, until they can be hurt. They join the teams 0 and 1
    // in turn, and get the indices 0, 8, 1, 9 and so on.
    void StartMatch(const std::vector<TestPlayer*>& players, const std::string& rules) {
        players[0]->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (TestPlayer* player : players)
            if (player != players[0]) player->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(players[0]->CallGame("ANS_CHANGE_WAITING_ROOM_INFO", "\"RN\":1,\"MI\":63," + rules),
                  R"({"RS":0})");
        players[0]->CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (TestPlayer* player : players) player->CallGame("UPDATE_GAME_START", "\"RN\":1");
        for (TestPlayer* player : players) player->CallGame("UPDATE_ENTER_WORLD");
        for (TestPlayer* player : players) player->CallGame("UPDATE_LOADING_END");
        Advance(10);
        EXPECT_NE(players[0]->LastPush("SYNC_ROUND_START") + players[0]->LastPush("SYNC_STAGE_START"), "");
    }

private:
    double now_ = 0;
};
