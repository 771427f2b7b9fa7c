// The hubs' rules without any network, on a clock that stands until it is told otherwise: nothing depends on
// how busy the machine is.
//
//     Person anna(*this, "Anna");
//     Wait(20);
//     EXPECT_EQ(anna.Heard("SYNC_ROUND_START {}"), 1);
#pragma once

#include "host/hubs.h"
#include "tests/host/test_host.h"

struct OfflineHost : testing::Test {
    struct FakeConnection : host::Connection {
        explicit FakeConnection(const std::string& hub) { hubs = {hub}; }
        void Push(std::string_view, std::string_view method, std::string_view text,
                  Delivery weight) override {
            if (isStalled && weight == Delivery::Unreliable) return;
            pushes.push_back(std::string(method.substr(5)) + " " + std::string(text));
        }
        void Close(const std::string&) override {}

        std::vector<std::string> pushes;
        bool isStalled = false;
    };

    // Has signed in by his device, and is in the lobby.
    struct TestPlayer {
        TestPlayer(OfflineHost& host, const std::string& name, const std::string& address = "")
            : host(host), name(name) {
            const auto field = &TestHost::FindJsonValue;
            auth.address = address;
            const std::string device = "\"UDID\":\"dev-" + name + "\"";
            Call(auth, "ANS_CREATE_GUEST", device);
            const std::string in = Call(auth, "ANS_GUEST_LOGIN", device);
            userKey = field(in, "UKey");
            const std::string hash = field(Call(auth, "ANS_XJ_AUTH_ENTER"), "HashKey");
            Call(auth, "ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\"");
            lobbyEntryAnswer =
                Call(lobby, "ANS_XJ_LOBBY_ENTER",
                     "\"XjToken\":\"" + field(in, "Token") + "\",\"HashKey\":\"" + hash + "\"");
            game.query = {{"ukey", userKey}, {"nick", name}};
            host.hubs->OnConnected(game);
        }
        ~TestPlayer() {
            for (FakeConnection* line : {&game, &lobby, &auth}) host.hubs->OnDisconnected(*line);
        }
        std::string Call(FakeConnection& line, const std::string& method,
                         const std::string& fields = "\"x\":0") {
            return host.hubs
                ->Call(line, line.hubs[0], "FUNC_" + method, "{\"UKey\":\"" + userKey + "\"," + fields + "}")
                .value_or("");
        }
        std::string CallGame(const std::string& method, const std::string& fields = "\"x\":0") {
            return Call(game, method, fields);
        }
        long CountNewPushes(const std::string& push) {  // on the game's line, since the last time
            const auto pushes = std::exchange(game.pushes, {});
            return std::ranges::count_if(pushes, [&](const auto& one) { return one.starts_with(push); });
        }
        std::string LastPush(const std::string& push) const {  // of those not taken yet; "" if there is none
            const auto found = std::find_if(game.pushes.rbegin(), game.pushes.rend(),
                                            [&](const auto& one) { return one.starts_with(push + " "); });
            return found == game.pushes.rend() ? "" : *found;
        }

        OfflineHost& host;
        const std::string name;
        std::string userKey, lobbyEntryAnswer;  // what the lobby answered
        FakeConnection auth{"authhub"}, lobby{"lobbyhub"}, game{"gamehub"};
    };

    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "still_host";
    std::unique_ptr<host::Timers> timers;
    std::unique_ptr<host::Hubs> hubs;
    host::Log log = [](const std::string& line) { ADD_FAILURE() << line; };

    OfflineHost() {
        std::filesystem::create_directories(folder);
        std::string facts = TestHost::TablesJson();
        const std::string mode =
            "\"ModeType\":2,";  // one can come late where everybody fights for himself, too
        facts.insert(facts.find(mode) + mode.size(), "\"CanInstrusion\":true,");
        std::ofstream(folder / "host.json") << facts;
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
    void Advance(double seconds) { timers->Advance(now_ += seconds); }

    // From the lobby into a match that runs, past the moment in which nobody can be hurt. They sit down in
    // team 0 and team 1 by turns.
    void StartMatch(const std::vector<TestPlayer*>& all, const std::string& rules) {
        all[0]->CallGame("ANS_MAKE_ROOM", R"("PW":"","AO":0)");
        for (TestPlayer* each : all)
            if (each != all[0]) each->CallGame("ANS_JOIN_ROOM", R"("RN":1,"PW":"")");
        EXPECT_EQ(all[0]->CallGame("ANS_CHANGE_WAITING_ROOM_INFO", "\"RN\":1,\"MI\":63," + rules),
                  R"({"RS":0})");
        all[0]->CallGame("UPDATE_GAME_START_COUNT", "\"RN\":1");
        for (TestPlayer* each : all) each->CallGame("UPDATE_GAME_START", "\"RN\":1");
        for (TestPlayer* each : all) each->CallGame("UPDATE_ENTER_WORLD");
        for (TestPlayer* each : all) each->CallGame("UPDATE_LOADING_END");
        Advance(10);
        EXPECT_NE(all[0]->LastPush("SYNC_ROUND_START") + all[0]->LastPush("SYNC_STAGE_START"), "");
    }

private:
    double now_ = 0;
};
