// Connections that break at random moments: still every call is executed once, and in order.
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

// Records the calls it gets, and answers with their count. Now and then it interrupts the connection.
struct RecordingHandler : host::HubHandler {
    explicit RecordingHandler(int seed) : random(seed) {}

    bool Accepts(const host::Connection&) override { return true; }
    void OnConnected(host::Connection&) override {}
    void OnDisconnected(host::Connection&) override {}
    std::optional<std::string> Call(host::Connection& from, std::string_view hub, std::string_view method,
                                    std::string_view text) override {
        const int number = std::stoi(std::string(text));
        const bool isSlow = number % 20 < 2;
        if (isSlow)
            from.RunInBackground([this, interrupts = interruptsConnections && number % 100 == 0] {
                constexpr std::chrono::milliseconds kWork{20}, kUntilInterrupted{5};
                std::this_thread::sleep_for(kWork);
                if (!interrupts) return "";
                relay->CloseConnections();  // while the next calls wait for this one
                std::this_thread::sleep_for(kUntilInterrupted);
                return "";
            });
        const std::lock_guard lock(mutex);
        callers.insert(&from);
        if (method == "Unreliable") {
            unreliableCalls.push_back(number);
            return std::nullopt;
        }
        calls.push_back(number);
        from.Push(hub, "Done", std::to_string(calls.size()));
        const bool interrupts = interruptsConnections && std::uniform_int_distribution(1, 40)(random) == 1;
        if (interrupts) relay->KillConnections();  // before the answer
        if (method == "Tell") return std::nullopt;
        return std::to_string(calls.size());
    }
    std::vector<int> Calls() {
        const std::lock_guard lock(mutex);
        return calls;
    }

    std::mutex mutex;                         // of the following members
    std::vector<int> calls, unreliableCalls;  // their numbers
    std::set<const host::Connection*> callers;
    std::minstd_rand random;
    std::atomic<bool> interruptsConnections = true;
    Relay* relay = nullptr;
};

struct Interruptions : testing::TestWithParam<int>, Object {
    std::vector<std::string> log;
    World world{[this](const std::string& line) { log.push_back(line); }};
    std::minstd_rand random{static_cast<unsigned>(GetParam())};
    RecordingHandler rules{GetParam()};
    host::Timers timers;
    const host::Files files;
    host::Listener server{0};
    std::optional<Relay> relay;
    HubProxy hub{"LobbyHub"};
    std::vector<int> answered, failed, pushed;  // numbers of calls

    ~Interruptions() override {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        ProcessState::ResetAll();
    }
    bool Chance(int oneIn) { return std::uniform_int_distribution(1, oneIn)(random) == 1; }
    void Frame() {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        world.RunFrame(world.clock.realTime + 0.001);
    }
    void Ask(int number) {
        const auto addTo = [number](std::vector<int>& list) {
            return [&list, number](HubProxy&, const HubMessage&, const std::string& text) {
                const bool isRight = text == std::to_string(number);
                list.push_back(isRight ? number : -number);
            };
        };
        hub.Call("Ask", {std::to_string(number)}, {this, addTo(answered)}, {this, addTo(failed)});
    }
    void Interrupt() {
        switch (std::uniform_int_distribution(0, 3)(random)) {
            case 0:
                return relay->CloseConnections();
            case 1:
                return relay->CloseAfter(std::uniform_int_distribution(1, 500)(random));
            default:
                return relay->KillConnections();
        }
    }
};

TEST_P(Interruptions, EveryCallIsExecutedOnceAndInOrder) {
    constexpr int kCalls = 500;
    const bool callsTooOften = GetParam() == 1;  // then the server makes the client wait
    const double rate = callsTooOften ? 100 : 1000;
    server.Start(files, rules, timers,
                 {.keepAliveInterval = 0.1, .connectionTimeout = 0.3, .callsPerSecond = rate},
                 [](const std::string& line) {
                     if (!line.ends_with("they have to wait")) ADD_FAILURE() << "the server says: " << line;
                 });
    NetSettings::Instance().readTimeout = std::chrono::milliseconds(300);
    relay.emplace(server.Port());
    relay->SetDelay(std::chrono::milliseconds(0), std::chrono::milliseconds(10));
    rules.relay = &*relay;
    HubConnection connection("http://127.0.0.1:" + std::to_string(relay->Port()) + "/hub", {&hub});
    hub.On("Done", {this, [this](HubProxy&, const HubMessage& push) {
                        pushed.push_back(std::stoi(push.arguments.at(0)));
                    }});
    connection.Open();
    for (int interruptions = 0; connection.CurrentState() != State::Connected; Frame()) {
        ASSERT_NE(connection.CurrentState(), State::Closed);
        if (interruptions < 3 && Chance(40)) {
            ++interruptions;
            Interrupt();
        }
    }

    std::vector<int> all, asked;
    for (int number = 1, unreliable = 0; number <= kCalls; ++number) {
        all.push_back(number);
        if (Chance(3)) {
            hub.Call("Tell", {std::to_string(number)});
        } else {
            Ask(number);
            asked.push_back(number);
        }
        if (Chance(4)) hub.Call("Unreliable", {std::to_string(++unreliable)}, true);
        if (Chance(40) && connection.CurrentState() == State::Connected) Interrupt();
        while (!Chance(4)) Frame();
    }
    rules.interruptsConnections = false;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while ((answered.size() < asked.size() || pushed.size() < all.size()) && failed.empty() &&
           std::chrono::steady_clock::now() < end)
        Frame();
    EXPECT_EQ(rules.Calls(), all);
    EXPECT_EQ(answered, asked);
    EXPECT_EQ(failed, std::vector<int>());
    EXPECT_EQ(pushed, all);
    const auto outOfOrder = std::ranges::adjacent_find(rules.unreliableCalls, std::greater_equal());
    EXPECT_EQ(outOfOrder, rules.unreliableCalls.end());
    EXPECT_EQ(rules.callers.size(), 1u);
}

INSTANTIATE_TEST_SUITE_P(Seeds, Interruptions, testing::Range(1, 4));

}  // namespace
