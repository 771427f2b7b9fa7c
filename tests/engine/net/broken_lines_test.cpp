// Lines that break at any moment, most of them without a word: whatever is called is done once and in order.
#include <gtest/gtest.h>

#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "engine/core/process_state.h"
#include "engine/net/hub_client.h"
#include "engine/net/net_settings.h"
#include "engine/scene/world.h"
#include "host/listener.h"
#include "tests/engine/net/relay.h"

using namespace engine;
using State = HubConnection::State;

namespace {

// Writes down what it does, and answers with how much that is by then.
struct Clerk : host::Rules {
    explicit Clerk(int seed) : random(seed) {}

    bool Admits(const host::Connection&) override { return true; }
    void Came(host::Connection&) override {}
    void Left(host::Connection&) override {}
    std::optional<std::string> Call(host::Connection& from, std::string_view hub, std::string_view method,
                                    std::string_view text) override {
        const int number = std::stoi(std::string(text));
        // Calls such as 100 and 101 both take long, as 100 % 20 = 0 and 101 % 20 = 1. Multiples of
        // 100 also cut the line while they are being worked out.
        if (number % 20 < 2)
            from.WorkOut([this, breaksNow = breaks && number % 100 == 0] {
                constexpr std::chrono::milliseconds kLong{20}, kMoment{5};
                std::this_thread::sleep_for(kLong);
                if (!breaksNow) return "";
                relay->Cut();  // the next call, which takes as long, has come already, and so have others
                std::this_thread::sleep_for(kMoment);
                return "";
            });
        // Guards the lists against Done(), which the test calls from its own thread. It is taken
        // after the slow work has been handed over.
        const std::lock_guard wait(mutex);
        callers.insert(&from);
        (method == "Glance" ? glances : done).push_back(number);
        if (method == "Glance") return std::nullopt;
        // If each call is done once and in order, this count equals the call's number. The test
        // relies on that for pushes and answers alike.
        from.Push(hub, "Done", std::to_string(done.size()));
        if (breaks && std::uniform_int_distribution(1, 40)(random) == 1) relay->Kill();  // before the answer
        if (method == "Tell") return std::nullopt;
        return std::to_string(done.size());
    }
    std::vector<int> Done() {
        const std::lock_guard wait(mutex);
        return done;
    }

    std::mutex mutex;
    std::vector<int> done, glances;
    std::set<const host::Connection*> callers;
    std::minstd_rand random;
    // Atomic because the test switches it off while Call() reads it outside the mutex.
    std::atomic<bool> breaks = true;
    Relay* relay = nullptr;
};

struct BrokenLines : testing::TestWithParam<int>, Object {
    std::vector<std::string> log;
    World world{[this](const std::string& line) { log.push_back(line); }};
    std::minstd_rand random{static_cast<unsigned>(GetParam())};
    Clerk clerk{GetParam()};
    host::Timers timers;
    const host::Files files;
    // Declared after the clerk, the timers and the files that Start() is given, so it is destroyed
    // before them.
    host::Listener server{0};
    std::optional<Relay> relay;
    HubProxy hub{"LobbyHub"};
    std::vector<int> answered, failed, pushed;

    ~BrokenLines() override {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        ProcessState::ResetAll();
    }
    bool Chance(int oneIn) { return std::uniform_int_distribution(1, oneIn)(random) == 1; }
    void Frame() {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        world.Frame(world.clock.real + 0.001);
    }
    // Notes the call's number if the text matches it and the negative number otherwise. If call 8
    // is answered with "7", -8 is listed and the comparison with the calls that were asked fails.
    void Ask(int number) {
        const auto hear = [number](std::vector<int>& list) {
            return [&list, number](HubProxy&, const HubMessage&, const std::string& text) {
                list.push_back(text == std::to_string(number) ? number : -number);
            };
        };
        hub.Call("Ask", {std::to_string(number)}, {this, hear(answered)}, {this, hear(failed)});
    }
    // Half of the breaks are kills; the other half are cuts, at once or after a random amount.
    void Break() {
        switch (std::uniform_int_distribution(0, 3)(random)) {
            case 0:
                return relay->Cut();
            case 1:
                return relay->CutAfter(std::uniform_int_distribution(1, 500)(random));
            default:
                return relay->Kill();
        }
    }
};

TEST_P(BrokenLines, EveryCallIsDoneOnceAndInOrder) {
    constexpr int kCalls = 500;
    // The loop below runs 3 frames of at least 1 ms per call on average, which makes up to about
    // 330 calls per second: too many for a limit of 100, but not for 1000.
    const double rate = GetParam() == 1 ? 100 : 1000;  // the first one calls too often, and has to wait
    server.Start(files, clerk, timers, {.keepAlive = 0.1, .silence = 0.3, .callsPerSecond = rate},
                 [](const std::string& line) {
                     if (!line.ends_with("they have to wait")) ADD_FAILURE() << "the server says: " << line;
                 });
    NetSettings::Now().readWait = std::chrono::milliseconds(300);
    relay.emplace(server.Port());
    relay->Delay(std::chrono::milliseconds(0), std::chrono::milliseconds(10));
    clerk.relay = &*relay;
    // Connects to the relay's port, not to the server's, or no break would ever touch this line.
    HubConnection connection("http://127.0.0.1:" + std::to_string(relay->Port()) + "/hub", {&hub});
    hub.On("Done", {this, [this](HubProxy&, const HubMessage& push) {
                        pushed.push_back(std::stoi(push.arguments.at(0)));
                    }});
    connection.Open();
    for (int breaks = 0; connection.Now() != State::Connected; Frame()) {
        ASSERT_NE(connection.Now(), State::Closed);
        // Breaks the line at most 3 times while it is being opened, so that it can connect in the
        // end.
        if (breaks < 3 && Chance(40)) ++breaks, Break();
    }

    std::vector<int> all, asked;
    for (int number = 1, glance = 0; number <= kCalls; ++number) {
        all.push_back(number);
        if (Chance(3)) {
            hub.Call("Tell", {std::to_string(number)});
        } else {
            Ask(number);
            asked.push_back(number);
        }
        if (Chance(4)) hub.Call("Glance", {std::to_string(++glance)}, true);
        // Leaves a line that is just reconnecting alone, so that the breaks don't keep it from
        // ever coming back.
        if (Chance(40) && connection.Now() == State::Connected) Break();
        while (!Chance(4)) Frame();
    }
    clerk.breaks = false;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    // Every call is pushed back, but only those made by Ask() are answered, so both lists have to
    // fill up. A failed call or the time limit ends the waiting.
    while ((answered.size() < asked.size() || pushed.size() < all.size()) && failed.empty() &&
           std::chrono::steady_clock::now() < end)
        Frame();
    EXPECT_EQ(clerk.Done(), all);
    EXPECT_EQ(answered, asked);
    EXPECT_EQ(failed, std::vector<int>());
    EXPECT_EQ(pushed, all);
    // Glances may get lost, but not repeated or reordered: 3, 5, 9 passes, while 3, 5, 5 is found
    // as a pair that doesn't rise.
    EXPECT_EQ(std::ranges::adjacent_find(clerk.glances, std::greater_equal()), clerk.glances.end());
    // After all the breaks the server must still see the same connection, resumed and not replaced
    // by a new one.
    EXPECT_EQ(clerk.callers.size(), 1u);
}

INSTANTIATE_TEST_SUITE_P(Seeds, BrokenLines, testing::Range(1, 4));

}  // namespace
