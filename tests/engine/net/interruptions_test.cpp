// Connections that break at random moments. Each call still has to be executed exactly once, and in order.
#include <gtest/gtest.h>

#include <mutex>
#include <random>
#include <set>
#include <thread>

#include "engine/core/global_objects.h"
#include "engine/net/hub_client.h"
#include "engine/net/net_settings.h"
#include "engine/scene/world.h"
#include "host/http_server.h"
#include "tests/engine/net/relay.h"

using namespace engine;
using State = HubConnection::State;

namespace {

// The server's side of the hub. It records the numbers of the calls, and returns how many there were. At
// random moments it interrupts the connection.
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
                constexpr std::chrono::milliseconds kWorkTime{20}, kInterruptionTime{5};
                std::this_thread::sleep_for(kWorkTime);
                if (!interrupts) return "";
                relay->CloseConnections();  // while the next calls wait for this one
                std::this_thread::sleep_for(kInterruptionTime);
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
        if (interrupts) relay->KillConnections();  // before the client gets the answer
        if (method == "IgnoreResult") return std::nullopt;
        return std::to_string(calls.size());
    }
    std::vector<int> Calls() {
        const std::lock_guard lock(mutex);
        return calls;
    }

    std::mutex mutex;                         // protects the following members
    std::vector<int> calls, unreliableCalls;  // numbers of the calls
    std::set<const host::Connection*> callers;
    std::minstd_rand random;
    std::atomic<bool> interruptsConnections = true;
    Relay* relay = nullptr;
};

// A client and a server whose connection passes through a relay. The parameter is the seed of the random
// numbers.
struct Interruptions : testing::TestWithParam<int>, Object {
    std::vector<std::string> log;
    World world{[this](const std::string& line) { log.push_back(line); }};
    std::minstd_rand random{static_cast<unsigned>(GetParam())};
    RecordingHandler hubHandler{GetParam()};
    host::Timers timers;
    const host::Files files;
    host::HttpServer server{0};
    std::optional<Relay> relay;
    HubProxy hub{"LobbyHub"};
    // Numbers of calls: those with a result, those that failed, and those that the server has reported by
    // "Done".
    std::vector<int> answered, failed, reported;

    ~Interruptions() override {
        for (const auto& line : log) ADD_FAILURE() << "unexpected line in the log: " << line;
        GlobalObjects::ResetAll();
    }
    bool Chance(int oneIn) { return std::uniform_int_distribution(1, oneIn)(random) == 1; }
    void RunFrame() {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        world.RunFrame(world.clock.realTime + 0.001);
    }
    // Calls the server. Its answer has to be the number of the call, because it counts all calls; otherwise
    // the number is recorded as a negative one, which fails the test.
    void CallAndRecordAnswer(int number) {
        const auto addTo = [number](std::vector<int>& list) {
            return [&list, number](HubProxy&, const HubMessage&, const std::string& text) {
                const bool isCorrect = text == std::to_string(number);
                list.push_back(isCorrect ? number : -number);
            };
        };
        hub.Call("Count", {std::to_string(number)}, {this, addTo(answered)}, {this, addTo(failed)});
    }
    // Breaks the connection in a random way.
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
    const bool exceedsRateLimit = GetParam() == 1;  // in this case, the server delays the calls
    const double rateLimit = exceedsRateLimit ? 100 : 1000;
    server.Start(files, hubHandler, timers,
                 {.keepAliveInterval = 0.1, .connectionTimeout = 0.3, .callsPerSecond = rateLimit},
                 [](const std::string& line) {
                     if (!line.ends_with("they have to wait"))
                         ADD_FAILURE() << "unexpected line in the server's log: " << line;
                 });
    NetSettings::Instance().readTimeout = std::chrono::milliseconds(300);
    relay.emplace(server.Port());
    relay->SetDelay(std::chrono::milliseconds(0), std::chrono::milliseconds(10));
    hubHandler.relay = &*relay;
    HubConnection connection("http://127.0.0.1:" + std::to_string(relay->Port()) + "/hub", {&hub});
    hub.On("Done", {this, [this](HubProxy&, const HubMessage& push) {
                        reported.push_back(std::stoi(push.arguments.at(0)));
                    }});
    connection.Open();
    for (int interruptions = 0; connection.CurrentState() != State::Connected; RunFrame()) {
        ASSERT_NE(connection.CurrentState(), State::Closed);
        if (interruptions < 3 && Chance(40)) {
            ++interruptions;
            Interrupt();
        }
    }

    std::vector<int> allCalls, callsWithAnswer;
    for (int number = 1, unreliableNumber = 0; number <= kCalls; ++number) {
        allCalls.push_back(number);
        if (Chance(3)) {
            hub.Call("IgnoreResult", {std::to_string(number)});
        } else {
            CallAndRecordAnswer(number);
            callsWithAnswer.push_back(number);
        }
        if (Chance(4)) hub.Call("Unreliable", {std::to_string(++unreliableNumber)}, true);
        if (Chance(40) && connection.CurrentState() == State::Connected) Interrupt();
        while (!Chance(4)) RunFrame();
    }
    hubHandler.interruptsConnections = false;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    const auto isComplete = [&] {
        return answered.size() >= callsWithAnswer.size() && reported.size() >= allCalls.size();
    };
    while (!isComplete() && failed.empty() && std::chrono::steady_clock::now() < end) RunFrame();
    EXPECT_EQ(hubHandler.Calls(), allCalls);
    EXPECT_EQ(answered, callsWithAnswer);
    EXPECT_EQ(failed, std::vector<int>());
    EXPECT_EQ(reported, allCalls);
    const auto outOfOrder = std::ranges::adjacent_find(hubHandler.unreliableCalls, std::greater_equal());
    EXPECT_EQ(outOfOrder, hubHandler.unreliableCalls.end());
    EXPECT_EQ(hubHandler.callers.size(), 1u);
}

INSTANTIATE_TEST_SUITE_P(Seeds, Interruptions, testing::Range(1, 4));

}  // namespace
