// Downloads and hub connections, tested against real servers on this machine.
#include <gtest/gtest.h>

#include <chrono>
#include <mutex>
#include <set>
#include <thread>

#include "engine/core/process_state.h"
#include "engine/net/http.h"
#include "engine/net/hub_client.h"
#include "engine/net/hub_protocol.h"
#include "engine/net/net_settings.h"
#include "engine/net/url.h"
#include "engine/scene/world.h"
#include "host/listener.h"
#include "tests/engine/net/certificate.h"
#include "tests/engine/net/relay.h"

using namespace engine;
using State = HubConnection::State;
using Lines = std::vector<std::string>;

namespace {

// Answers each call with its argument. "Count", "Leave" and "Tell" do something else, too.
struct EchoHandler : host::HubHandler {
    bool Accepts(const host::Connection& connection) override {
        const std::lock_guard lock(admission);
        return !connection.query.contains("stranger");
    }
    void OnConnected(host::Connection& connection) override {
        connections.insert(&connection);
        connectionCount = static_cast<int>(connections.size());
    }
    void OnDisconnected(host::Connection& connection) override {
        connections.erase(&connection);
        connectionCount = static_cast<int>(connections.size());
    }
    std::optional<std::string> Call(host::Connection& from, std::string_view hub, std::string_view method,
                                    std::string_view text) override {
        if (method == "Tell") return std::nullopt;
        if (method == "Count") {
            for (int i = 1; i <= std::stoi(std::string(text)); ++i)
                from.Push(hub, "Number", std::to_string(i));
            ++countCalls;
        }
        if (method == "Leave") from.Close("go away");
        return std::string(text);
    }
    std::set<const host::Connection*> connections;
    std::atomic<int> connectionCount = 0, countCalls = 0;
    std::mutex admission;  // while a test holds it, a client that wants to connect to a hub blocks the server
};

struct Connections : testing::Test, Object {
    std::vector<std::string> log;
    World world{[this](const std::string& line) { log.push_back(line); }};
    EchoHandler rules;
    host::Timers timers;
    const host::Files files{{"json/a b.json", "[1]"}, {"big", std::string(3'000'000, 'x')}};
    host::Limits limits{.maxUnsentBytes = 300'000};
    std::unique_ptr<host::Listener> server;
    std::unique_ptr<Relay> relay;
    std::atomic<int> serverLogLines = 0;
    HubProxy lobby{"LobbyHub"};
    std::vector<std::string> received;  // answers, and the names of the connection's signals

    ~Connections() override {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        ProcessState::ResetAll();
    }
    void StartServer(const std::string& certificate = "") {
        server = std::make_unique<host::Listener>(0, certificate);
        server->Start(files, rules, timers, limits, [this](const std::string&) { ++serverLogLines; });
        relay = std::make_unique<Relay>(server->Port());
    }
    std::string Address(const std::string& scheme = "http") const {
        return scheme + "://127.0.0.1:" + std::to_string(relay->Port());
    }
    template <class Condition>
    [[nodiscard]] bool WaitUntil(Condition condition) {
        const auto start = std::chrono::steady_clock::now();
        while (!condition()) {
            if (std::chrono::steady_clock::now() - start > std::chrono::seconds(20)) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            world.RunFrame(world.clock.realTime + 0.001);
        }
        return true;
    }
    HttpResponse Get(const std::string& url, std::chrono::milliseconds timeout = {}) {
        std::optional<HttpResponse> response;
        Http::Get({.url = url, .maxSize = 4'000'000, .timeout = timeout},
                  {this, [&](const HttpResponse& result) { response = result; }});
        EXPECT_FALSE(response) << "inside the call";
        EXPECT_TRUE(WaitUntil([&] { return response.has_value(); })) << url;
        return response.value_or(HttpResponse{});
    }
    std::unique_ptr<HubConnection> Connect(HubTransport::Query query = {},
                                           const std::string& scheme = "http") {
        auto hub = std::make_unique<HubConnection>(Address(scheme) + "/hub", std::vector{&lobby});
        const auto note = [this](const char* signal) {
            return [this, signal] { received.push_back(signal); };
        };
        hub->connected.Add({this, note("connected")});
        hub->closed.Add({this, note("closed")});
        hub->reconnecting.Add({this, note("reconnecting")});
        hub->reconnected.Add({this, note("reconnected")});
        hub->error.Add({this, [this](const std::string&) { received.push_back("error"); }});
        hub->query = std::move(query);
        hub->Open();
        EXPECT_TRUE(WaitUntil([&] { return !received.empty(); }));
        return hub;
    }
    bool Ask(const std::string& method, const std::string& text) {
        const auto note = [this](const char* prefix) {
            return [this, prefix](HubProxy&, const HubMessage&, const std::string& answer) {
                received.push_back(prefix + answer);
            };
        };
        return lobby.Call(method, {text}, {this, note("")}, {this, note("failed: ")});
    }
    bool WaitFor(const std::string& last) {
        return WaitUntil([&] { return !received.empty() && received.back() == last; });
    }
};

TEST_F(Connections, DownloadsFilesWithTheirStatus) {
    StartServer();
    EXPECT_EQ(Get(Address() + "/json/a b.json?version=23/12/2026 04:20:26").body, "[1]");
    const auto big = Get(Address() + "/big");
    EXPECT_TRUE(big.Ok());
    EXPECT_EQ(big.body.size(), files.at("big").size());
    EXPECT_EQ(big.headers.at("content-length"), "3000000");
    for (const auto* missing : {"/nothing", "/../etc/passwd", "/json/..%2Fbig", "//big", "/json"}) {
        const auto answer = Get(Address() + missing);
        EXPECT_EQ(answer.status, 404) << missing;
        EXPECT_EQ(answer.body, "") << missing;
    }

    // 200 requests at once: those of priority 1 come before those of priority 0.
    std::vector<int> order, expected(100, 1);
    expected.resize(200, 0);
    NetSettings::Instance().maxDownloads = 1;
    {
        const std::lock_guard lock(rules.admission);
        Http::Get({.url = Address() + "/hub/negotiate?connectionData=[]"},
                  {this, [](const HttpResponse&) {}});
        for (int i = 0; i < 200; ++i)
            Http::Get({.url = Address() + "/json/a b.json?" + std::to_string(i), .priority = i % 2},
                      {this, [&order, i](const HttpResponse& a) { order.push_back(a.Ok() ? i % 2 : -1); }});
    }
    ASSERT_TRUE(WaitUntil([&] { return order.size() == 200; }));
    EXPECT_EQ(order, expected);
}

TEST_F(Connections, FailedRequestsCallTheirHandler) {
    StartServer();
    NetSettings::Instance().readTimeout = std::chrono::milliseconds(200);
    relay->DropServerData(true);
    const std::string silent = Address() + "/big";
    const std::string refused = "http://127.0.0.1:1/x";
    for (const auto& url :
         {silent, refused, std::string("http://192.0.2.1/x"), std::string("file:///etc/passwd"),
          std::string("http://a b/"), std::string("http://127.0.0.1:99999/"), std::string()}) {
        EXPECT_EQ(Get(url).status, 0) << url;
        EXPECT_EQ(log.size(), 1u) << url;
        log.clear();
    }
}

TEST_F(Connections, ADownloadContinuesWhereItsConnectionBroke) {
    StartServer();
    Get(Address() + "/json/a b.json");  // leaves a connection that can be reused while new ones are refused
    relay->RefuseConnections(true);
    relay->CloseAfter(2'000'000);
    EXPECT_EQ(Get(Address() + "/big").status, 0);
    log.clear();
    relay->RefuseConnections(false);
    relay->CloseAfter(1'500'000);  // enough for the rest
    EXPECT_TRUE(Get(Address() + "/big").body == files.at("big"));
}

TEST_F(Connections, ADownloadContinuesSoonAfterItsConnectionHasDied) {
    NetSettings::Instance().keepAliveTimeout = std::chrono::seconds(1);
    limits.fileBytesPerSecond = 3'000'000;
    StartServer();
    std::optional<HttpResponse> answer;
    Http::Get({.url = Address() + "/big"}, {this, [&](const HttpResponse& a) { answer = a; }});
    ASSERT_TRUE(WaitUntil([] { return Http::ProgressOfRunningDownloads() > 0.3; }));
    relay->KillConnections();
    ASSERT_TRUE(WaitUntil([&] { return answer.has_value(); }));
    EXPECT_TRUE(answer->body == files.at("big"));
}

TEST_F(Connections, RequestsWithAShortTimeoutReuseNoConnection) {
    StartServer();
    const std::string file = Address() + "/json/a b.json";
    Get(file);
    relay->KillConnections();
    EXPECT_EQ(Get(file, std::chrono::seconds(5)).body, "[1]");
    relay->DropServerData(true);
    EXPECT_EQ(Get(file, std::chrono::milliseconds(100)).status, 0);
    log.clear();
}

TEST_F(Connections, OverASlowConnectionOnlyFewFilesAreLoadedAtOnce) {
    limits.fileBytesPerSecond = 30'000'000;
    NetSettings::Instance().maxDownloads = 4;
    NetSettings::Instance().minDownloadSpeed = 15'000'000;
    StartServer();
    int done = 0;
    float most = 0;
    for (int i = 0; i < 12; ++i)
        Http::Get({.url = Address() + "/big?" + std::to_string(i)},
                  {this, [&](const HttpResponse& a) { done += a.Ok(); }});
    ASSERT_TRUE(WaitUntil([&] {
        if (done >= 4) most = std::max(most, Http::ProgressOfRunningDownloads());
        return done == 12;
    }));
    EXPECT_LE(most, 2);
}

TEST_F(Connections, ASlowServerCanBeConnectedTo) {
    NetSettings::Instance().keepAliveTimeout = std::chrono::milliseconds(200);
    NetSettings::Instance().hubConnectTimeout = std::chrono::seconds(2);
    StartServer();
    relay->SetDelay(std::chrono::milliseconds(150), std::chrono::milliseconds(150));  // in each direction
    const auto hub = Connect();
    relay->SetDelay({}, {});
    EXPECT_TRUE(Ask("Echo", "hello"));
    EXPECT_TRUE(WaitFor("hello"));
    EXPECT_EQ(received, (Lines{"connected", "hello"}));
}

TEST_F(Connections, AHubAnswersCallsPushesMessagesAndRefusesConnections) {
    StartServer();
    const auto hub = Connect();
    EXPECT_TRUE(Ask("Say", "Grüße \"\\\n"));
    ASSERT_TRUE(WaitFor("Grüße \"\\\n"));
    lobby.On("Number",
             {this, [this](HubProxy&, const HubMessage& m) { received.push_back(m.arguments.at(0)); }});
    received.clear();
    Ask("Count", "3");
    lobby.Call("Tell", {"x"});
    ASSERT_TRUE(WaitFor("3"));
    if (received.size() == 1) ASSERT_TRUE(WaitUntil([&] { return received.size() == 4; }));
    EXPECT_EQ(received, (Lines{"3", "1", "2", "3"}));  // the answer first, then what it caused

    received.clear();
    for (int i = 0; i < 200; ++i) Ask("Say", std::to_string(i));
    ASSERT_TRUE(WaitFor("199"));
    for (int i = 0; i < 200; ++i) EXPECT_EQ(received.at(i), std::to_string(i));

    received.clear();
    EXPECT_EQ(Connect({{"stranger", "a&b"}})->CurrentState(), State::Closed);
    EXPECT_EQ(received, Lines{"closed"});
    EXPECT_EQ(std::exchange(log, {}).size(), 1u);
}

TEST_F(Connections, AnInterruptedConnectionLosesNoMessages) {
    StartServer();
    const auto hub = Connect();
    int expected = 0;
    lobby.On("Number", {this, [&](HubProxy&, const HubMessage& m) {
                            EXPECT_EQ(m.arguments.at(0), std::to_string(expected % 2000 + 1));
                            ++expected;
                        }});
    for (int round = 1; round <= 3; ++round) {
        expected = 0;
        received.clear();
        lobby.Call("Count", {"2000"});
        ASSERT_TRUE(WaitUntil([&] { return expected > 0; }));
        relay->DropServerData(true);  // some messages are lost, and have to be sent again
        lobby.Call("Count", {"2000"});
        ASSERT_TRUE(WaitUntil([&] { return rules.countCalls == 2 * round && relay->DroppedBytes() > 0; }));
        relay->CloseConnections();
        relay->DropServerData(false);
        ASSERT_TRUE(WaitFor("reconnected"));
        EXPECT_EQ(received.front(), "reconnecting");
        ASSERT_TRUE(WaitUntil([&] { return expected == 4000; })) << expected;
    }
    EXPECT_EQ(rules.connectionCount, 1);
}

TEST_F(Connections, AMessageThatWasCutOffIsSentAgain) {
    StartServer();
    const auto hub = Connect();
    Lines numbers;
    lobby.On("Number", {this, [&](HubProxy&, const HubMessage& m) { numbers.push_back(m.arguments.at(0)); }});
    relay->CloseAfter(30);
    lobby.Call("Count", {"2"});
    ASSERT_TRUE(WaitFor("reconnected"));
    EXPECT_TRUE(WaitUntil([&] { return numbers.size() == 2; })) << numbers.size();
    EXPECT_EQ(numbers, (Lines{"1", "2"}));
}

// Otherwise a connection that breaks again and again would never get to new answers.
TEST_F(Connections, ReceivedAnswersAreNotSentAgain) {
    StartServer();
    const auto hub = Connect();
    for (const char letter : {'a', 'b', 'c'}) {
        const std::string big(50'000, letter);
        Ask("Say", big);
        ASSERT_TRUE(WaitFor(big));
    }
    received.clear();
    relay->CloseConnections();
    relay->CloseAfter(100'000);
    Ask("Say", "small");
    ASSERT_TRUE(WaitFor("small"));
    EXPECT_EQ(received, (Lines{"reconnecting", "reconnected", "small"}));
}

TEST_F(Connections, AConnectionClosesIfItCannotBeRestored) {
    limits.keepAliveInterval = 0.1, limits.connectionTimeout = 1, limits.reconnectTimeout = 2;
    StartServer();
    const auto hub = Connect();
    EXPECT_FALSE(WaitUntil([&, end = world.clock.realTime + 1.3] {
                     return received.size() > 1 || world.clock.realTime > end;
                 }) &&
                 received.size() > 1)
        << "the server's keep-alive messages keep it open";
    relay->RefuseConnections(true);
    relay->DropServerData(true);
    Ask("Say", "anybody?");
    ASSERT_TRUE(WaitFor("closed"));
    EXPECT_EQ(received, (Lines{"connected", "reconnecting", "failed: connection lost", "closed"}));
    EXPECT_EQ(std::exchange(log, {}).size(), 1u);
    EXPECT_TRUE(WaitUntil([&] { return rules.connectionCount == 0; }));
}

TEST_F(Connections, BothSidesCanClose) {
    StartServer();
    for (const bool byClient : {true, false}) {
        received.clear();
        auto hub = Connect();
        ASSERT_TRUE(WaitUntil([&] { return rules.connectionCount == 1; }));
        if (byClient) {
            hub->connected.Clear();
            lobby.On("Number",
                     {this, [&](HubProxy&, const HubMessage&) { hub.reset(); }});  // inside its handler
            lobby.Call("Count", {"9"});
            ASSERT_TRUE(WaitUntil([&] { return !hub; }));
        } else {
            Ask("Leave", "now");
            ASSERT_TRUE(WaitFor("closed"));
            EXPECT_NE(log.at(0).find("go away"), std::string::npos);
            log.clear();
        }
        EXPECT_TRUE(WaitUntil([&] { return rules.connectionCount == 0; }));
    }
    HubConnection early(Address() + "/hub", {&lobby});
    early.Open();
    early.Close();
}

TEST_F(Connections, ClosingWhileConnectingLeavesNoConnectionOnTheServer) {
    StartServer();
    for (int i = 0; i < 150; ++i) {
        HubConnection hub(Address() + "/hub", {&lobby});
        hub.Open();
        ASSERT_TRUE(WaitUntil([&] { return hub.CurrentState() != State::Negotiating; }));
        std::this_thread::sleep_for(std::chrono::microseconds(i * 10));
    }
    EXPECT_TRUE(WaitUntil([&] { return rules.connectionCount == 0; })) << rules.connectionCount;
}

TEST_F(Connections, TimersGoOnAfterOneHasFailed) {
    std::atomic<bool> hasRun = false;
    timers.After(0, [] { throw std::runtime_error("no room on the disk"); });
    timers.After(0, [&] { hasRun = true; });
    StartServer();
    EXPECT_TRUE(WaitUntil([&] { return bool(hasRun); }));
    EXPECT_EQ(serverLogLines, 1);
}

TEST_F(Connections, ClientsThatSendOrReceiveTooMuchAreDisconnected) {
    StartServer();
    struct {
        const char* name;
        std::function<void()> misbehave;
    } const cases[] = {
        {"sends a message that is too long", [&] { lobby.Call("Tell", {std::string(70'000, 'x')}); }},
        {"causes more messages than it reads", [&] { lobby.Call("Count", {"20000"}); }},
    };
    for (const auto& [name, misbehave] : cases) {
        SCOPED_TRACE(name);
        received.clear();
        serverLogLines = 0;
        const auto hub = Connect();
        misbehave();
        ASSERT_TRUE(WaitFor("closed"));
        EXPECT_EQ(serverLogLines, 1);
        log.clear();
    }
}

TEST_F(Connections, EncryptedConnectionsNeedAValidCertificate) {
    const std::string valid = MakeCertificate("127.0.0.1"), otherAddress = MakeCertificate("127.0.0.2"),
                      notYetValid = MakeCertificate("127.0.0.1", 86'400),
                      expired = MakeCertificate("127.0.0.1", -86'400);
    for (const auto& [certificate, trusted, works] : {std::tuple(valid, valid, true),
                                                      {valid, std::string(), false},
                                                      {otherAddress, otherAddress, false},
                                                      {notYetValid, notYetValid, false},
                                                      {expired, expired, false}}) {
        ProcessState::ResetAll();
        received.clear();
        StartServer(certificate);
        NetSettings::Instance().trustedCertificates = trusted;
        NetSettings::Instance().hubConnectTimeout = std::chrono::milliseconds(0);
        const HttpResponse answer = Get(Address("https") + "/big");
        EXPECT_EQ(answer.Ok(), works);
        EXPECT_EQ(answer.hasCertificateDateError, certificate == notYetValid || certificate == expired)
            << answer.error;
        const auto hub = Connect({}, "https");
        EXPECT_EQ(hub->CurrentState(), works ? State::Connected : State::Closed);
        if (works) {
            Ask("Say", "secret");
            EXPECT_TRUE(WaitFor("secret"));
        }
        EXPECT_EQ(std::exchange(log, {}).size(), works ? 0u : 2u);
    }
}

TEST(HubProtocol, InvalidFramesAreRejected) {
    const auto frame = HubFrame::Parse(R"({"C":"7","M":[{"H":"a","M":"b","A":["x",{"y":1}]}],"G":"g"})");
    EXPECT_EQ(frame.cursor + frame.groupsToken, "7g");
    EXPECT_EQ(frame.events.at(0).message.arguments, (Lines{"x", R"({"y":1})"}));
    EXPECT_EQ(HubFrame::Parse(R"({"I":"3","R":"yes"})").events.at(0).callId, 3u);
    EXPECT_TRUE(HubFrame::Parse("{}").events.empty());
    EXPECT_EQ(HubFrame::Parse(R"({"M":[{"news":1}]})").events.at(0).text, R"({"news":1})") << "for no hub";

    const std::string deep = std::string(5000, '['), good = R"({"H":"a","M":"b","A":[]})";
    for (const std::string& bad :
         {std::string(), std::string("{"), std::string("[]"), std::string("null"), std::string("{\"C\":1}"),
          std::string("{\"M\":{}}"), "{\"M\":[" + good + ",{\"H\":\"a\"}]}",
          "{\"M\":[" + good + ",{\"H\":7}]}", std::string("{\"I\":\"x\"}"), std::string("{\"I\":-1}"),
          "{\"M\":" + deep, std::string("{}{}"), std::string("{\"C\":\"\xff\"}")})
        EXPECT_ANY_THROW(HubFrame::Parse(bad)) << bad.substr(0, 80);
}

TEST(Url, ParsesAndEncodesAddresses) {
    struct {
        const char *text, *host, *port, *target;
    } const cases[] = {
        {"http://a.b/c d?v=1 2/3", "a.b", "80", "/c%20d?v=1%202/3"},
        {"https://a.b:81/%20%zz%", "a.b", "81", "/%20%25zz%25"},
        {"http://[::1]:9?x#y", "::1", "9", "/?x"},
        {"http://a/\r\nHost: b", "a", "80", "/%0D%0AHost:%20b"},
        {"https://a", "a", "443", "/"},
    };
    for (const auto& [text, host, port, target] : cases) {
        const auto url = Url::Parse(text);
        EXPECT_EQ(url.host + " " + url.port + " " + url.target,
                  std::string(host) + " " + port + " " + target);
    }
    EXPECT_EQ(Url::Parse("http://[::1]:9?x").HostAndPort(), "[::1]:9");
    const std::string odd = "a&b=c d+%\"ü";
    EXPECT_EQ(ParseQuery("/x?k=" + EscapeUrl(odd) + "&e&=").at("k"), odd);
}

}  // namespace
