// The hubs' rules without any network, on a clock that stands until it is told otherwise: nothing depends on
// how busy the machine is.
//
//     Person anna(*this, "Anna");
//     Wait(20);
//     EXPECT_EQ(anna.Heard("SYNC_ROUND_START {}"), 1);
#pragma once

#include "host/hubs.h"
#include "tests/host/small_host.h"

// Calls the hubs directly, in the thread of the test. A Person signs in over three lines when it
// is made and leaves when it ends, so it must not outlive the hubs it entered. Pushes collect on a
// line until the test takes them, and time passes only through Wait(). Start() makes new hubs on
// the same folder, with the clock back at 0.
struct StillHost : testing::Test {
    struct Line : host::Connection {
        explicit Line(const std::string& hub) { hubs = {hub}; }
        // Cuts off the first five characters, the length of "FUNC_", so that tests compare texts
        // like "SYNC_ROUND_START {}".
        void Push(std::string_view, std::string_view method, std::string_view text, Weight) override {
            pushes.push_back(std::string(method.substr(5)) + " " + std::string(text));
        }
        void Close(const std::string&) override {}

        std::vector<std::string> pushes;
    };

    // Has signed in by his device, and is in the lobby.
    struct Person {
        // The key is empty until the login has answered; Ask() puts the current one into each
        // request, so the order of these steps matters.
        Person(StillHost& host, const std::string& name) : host(host), name(name) {
            const auto field = &SmallHost::Field;
            const std::string device = "\"UDID\":\"dev-" + name + "\"";
            Ask(auth, "ANS_CREATE_GUEST", device);
            const std::string in = Ask(auth, "ANS_GUEST_LOGIN", device);
            key = field(in, "UKey");
            const std::string hash = field(Ask(auth, "ANS_XJ_AUTH_ENTER"), "HashKey");
            Ask(auth, "ANS_XJ_SET_NICKNAME", "\"NN\":\"" + name + "\"");
            Ask(lobby, "ANS_XJ_LOBBY_ENTER",
                "\"XjToken\":\"" + field(in, "Token") + "\",\"HashKey\":\"" + hash + "\"");
            game.query = {{"ukey", key}, {"nick", name}};
            host.hubs->Came(game);
        }
        ~Person() {
            for (Line* line : {&game, &lobby, &auth}) host.hubs->Left(*line);
        }
        // The default field does nothing but keep the JSON valid, since a comma precedes the
        // fields. No answer counts as "".
        std::string Ask(Line& line, const std::string& method, const std::string& fields = "\"x\":0") {
            return host.hubs
                ->Call(line, line.hubs[0], "FUNC_" + method, "{\"UKey\":\"" + key + "\"," + fields + "}")
                .value_or("");
        }
        std::string Game(const std::string& method, const std::string& fields = "\"x\":0") {
            return Ask(game, method, fields);
        }
        // Takes the whole list, so pushes that don't match are dropped too. To check two kinds for
        // the same time, read game.pushes directly.
        long Heard(const std::string& push) {  // on the game's line, since the last time
            const auto pushes = std::exchange(game.pushes, {});
            return std::ranges::count_if(pushes, [&](const auto& one) { return one.starts_with(push); });
        }

        StillHost& host;
        const std::string name;
        std::string key;
        Line auth{"authhub"}, lobby{"lobbyhub"}, game{"gamehub"};
    };

    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "still_host";
    std::unique_ptr<host::Timers> timers;
    std::unique_ptr<host::Hubs> hubs;

    StillHost() {
        std::filesystem::create_directories(folder);
        std::ofstream(folder / "host.json") << SmallHost::Facts();
        Start();
    }
    ~StillHost() override {
        hubs.reset();
        std::filesystem::remove_all(folder);
    }
    void Start() {
        // The hubs hold a reference to the timers, so they have to go first.
        hubs.reset();
        timers = std::make_unique<host::Timers>();
        now_ = 0;
        hubs = std::make_unique<host::Hubs>(folder, folder / "data", "", *timers,
                                            [](const std::string& line) { ADD_FAILURE() << line; });
    }
    // Advance() gets the time since the start, not the step: two calls of Wait(20) pass 20 and
    // then 40.
    void Wait(double seconds) { timers->Advance(now_ += seconds); }

private:
    double now_ = 0;
};
