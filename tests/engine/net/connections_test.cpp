// Downloads and hub connections, tested against real servers on this machine.
#include <gtest/gtest.h>

#include <chrono>
#include <mutex>
#include <set>
#include <thread>

#include "engine/core/global_objects.h"
#include "engine/net/http.h"
#include "engine/net/hub_client.h"
#include "engine/net/net_settings.h"
#include "engine/scene/world.h"
#include "host/http_server.h"
#include "tests/engine/net/certificate.h"
#include "tests/engine/net/relay.h"

using namespace engine;
using State = HubConnection::State;
using Texts = std::vector<std::string>;

namespace {

// The server's side of the hubs. Each call returns its argument, except for "IgnoreResult", which returns
// nothing. "SendNumbers" also sends messages with the numbers from 1 to its argument, and "Disconnect" closes
// the connection.
struct EchoHandler : host::HubHandler {
    bool Accepts(const host::Connection& connection) override {
        const std::lock_guard lock(acceptMutex);
        return !connection.query.contains("stranger");
    }
    void OnConnected(host::Connection& connection) override {
        connections.insert(&connection);
        // Tests read this atomic number from their own thread, because the set itself has no lock.
        connectionCount = static_cast<int>(connections.size());
    }
    void OnDisconnected(host::Connection& connection) override {
        connections.erase(&connection);
        connectionCount = static_cast<int>(connections.size());
    }
    std::optional<std::string> Call(host::Connection& from, std::string_view hub, std::string_view method,
                                    std::string_view text) override {
        if (method == "IgnoreResult") return std::nullopt;
        if (method == "SendNumbers") {
            for (int i = 1; i <= std::stoi(std::string(text)); ++i)
                from.Push(hub, "Number", std::to_string(i));
            // Counted after the loop, so a test that sees the higher number knows that all
            // messages of this call have been pushed.
            ++sendNumbersCalls;
        }
        if (method == "Disconnect") from.Close("go away");
        return std::string(text);
    }
    std::set<const host::Connection*> connections;
    std::atomic<int> connectionCount = 0, sendNumbersCalls = 0;
    std::mutex acceptMutex;  // if a test locks it, a client that connects to a hub blocks the whole server
};

// A server, and a relay in front of it that can interrupt connections. Clients connect to the relay's port. A
// test fails if a line remains in `log` at its end, so it has to clear the lines that it expects.
struct Connections : testing::Test, Object {
    std::vector<std::string> log;  // lines that the client has logged
    World world{[this](const std::string& line) { log.push_back(line); }};
    EchoHandler hubHandler;
    host::Timers timers;
    const host::Files files{{"json/a b.json", "[1]"}, {"big", std::string(3'000'000, 'x')}};
    host::ServerSettings limits{.maxUnsentBytes = 300'000};
    // Declared after `hubHandler`, `timers`, `files` and `limits`, which Start receives, so it's
    // destroyed before them. The relay follows it and is destroyed even earlier.
    std::unique_ptr<host::HttpServer> server;
    std::unique_ptr<Relay> relay;
    std::atomic<int> serverLogLines = 0;
    HubProxy lobby{"LobbyHub"};
    std::vector<std::string> received;  // results of calls, and the signals of the hub connection

    ~Connections() override {
        for (const auto& line : log) ADD_FAILURE() << "unexpected line in the log: " << line;
        GlobalObjects::ResetAll();
    }
    void StartServer(const std::string& certificate = "") {
        // Port 0 lets the system choose a free port. A second call can therefore create the new
        // server while the old one still exists, which is the case until the assignment.
        server = std::make_unique<host::HttpServer>(0, certificate);
        server->Start(files, hubHandler, timers, limits, [this](const std::string&) { ++serverLogLines; });
        relay = std::make_unique<Relay>(server->Port());
    }
    std::string Address(const std::string& scheme = "http") const {
        return scheme + "://127.0.0.1:" + std::to_string(relay->Port());
    }
    // Runs frames until the condition is met. Returns false if that takes too long.
    template <class Condition>
    [[nodiscard]] bool WaitUntil(Condition condition) {
        constexpr std::chrono::seconds kTimeout{20};
        const auto start = std::chrono::steady_clock::now();
        // The condition is checked before the first frame, so no frame runs if it's already true.
        // The time limit uses the real clock, while the world's clock is moved by 1 ms per frame
        // however long the frame took.
        while (!condition()) {
            if (std::chrono::steady_clock::now() - start > kTimeout) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            world.RunFrame(world.clock.realTime + 0.001);
        }
        return true;
    }
    // Downloads a file and waits for it.
    HttpResponse Get(const std::string& url, std::chrono::milliseconds timeout = {}) {
        std::optional<HttpResponse> response;
        // The size limit has to stay above the 3,000,000 bytes of "big", the largest file of the
        // server.
        Http::Get({.url = url, .maxSize = 4'000'000, .timeout = timeout},
                  {this, [&](const HttpResponse& result) { response = result; }});
        // No frame has run since the request, so an answer at this point could only come from a
        // handler called by Http::Get itself. Callers rely on handlers running later.
        EXPECT_FALSE(response) << "the handler was called inside of Http::Get";
        EXPECT_TRUE(WaitUntil([&] { return response.has_value(); })) << url;
        // After a timeout the test goes on with a default response, as EXPECT_TRUE only records
        // the failure.
        return response.value_or(HttpResponse{});
    }
    // Opens a hub connection, and waits until it's connected or closed.
    std::unique_ptr<HubConnection> Connect(HubTransport::Query query = {},
                                           const std::string& scheme = "http") {
        auto connection = std::make_unique<HubConnection>(Address(scheme) + "/hub", std::vector{&lobby});
        // Creates a handler that appends the given name to `received`. All handlers are added
        // before Open, so that no signal can be missed.
        const auto recordSignal = [this](const char* signal) {
            return [this, signal] { received.push_back(signal); };
        };
        connection->connected.Add({this, recordSignal("connected")});
        connection->closed.Add({this, recordSignal("closed")});
        connection->reconnectStarted.Add({this, recordSignal("reconnecting")});
        connection->reconnected.Add({this, recordSignal("reconnected")});
        connection->error.Add({this, [this](const std::string&) { received.push_back("error"); }});
        connection->query = std::move(query);
        connection->Open();
        // Any entry ends the wait, even an old one. A test that has already received something
        // must clear `received` before it connects again, or this returns before the new
        // connection is ready.
        EXPECT_TRUE(WaitUntil([&] { return !received.empty(); }));
        return connection;
    }
    // Calls a method of the lobby hub. Its result is added to `received`, or "failed: " and the error.
    bool CallServer(const std::string& method, const std::string& argument) {
        const auto recordAnswer = [this](const char* prefix) {
            return [this, prefix](HubProxy&, const HubMessage&, const std::string& answer) {
                received.push_back(prefix + answer);
            };
        };
        return lobby.Call(method, {argument}, {this, recordAnswer("")}, {this, recordAnswer("failed: ")});
    }
    bool WaitUntilReceived(const std::string& last) {
        // Only the newest entry is compared. If another one follows within the same frame, the
        // text is missed, so callers have to wait for the last text they expect. An equal text
        // from before ends the wait at once.
        return WaitUntil([&] { return !received.empty() && received.back() == last; });
    }
};

TEST_F(Connections, DownloadsReturnFilesAndStartByPriority) {
    StartServer();
    EXPECT_EQ(Get(Address() + "/json/a b.json?version=23/12/2026 04:20:26").body, "[1]");
    const auto big = Get(Address() + "/big");
    EXPECT_TRUE(big.Ok());
    EXPECT_EQ(big.body.size(), files.at("big").size());
    EXPECT_EQ(big.headers.at("content-length"), "3000000");
    // None of these paths is exactly the name of a file. "/json/..%2Fbig" would lead to "big" if
    // the server decoded it and then resolved the dots, and "/json" is only the first part of a
    // name.
    for (const auto* missing : {"/nothing", "/../etc/passwd", "/json/..%2Fbig", "//big", "/json"}) {
        const auto answer = Get(Address() + missing);
        EXPECT_EQ(answer.status, 404) << missing;
        EXPECT_EQ(answer.body, "") << missing;
    }

    // The first request keeps the server busy until all others are waiting. Half of these have priority 1,
    // the others priority 0.
    std::vector<int> priorities, expectedPriorities(100, 1);
    expectedPriorities.resize(200, 0);
    // With a single download at a time, the order in which the requests finish is also the order
    // in which they were started.
    NetSettings::Instance().maxDownloads = 1;
    {
        const std::lock_guard lock(hubHandler.acceptMutex);
        Http::Get({.url = Address() + "/hub/negotiate?connectionData=[]"},
                  {this, [](const HttpResponse&) {}});
        for (int i = 0; i < 200; ++i) {
            // Requests are queued with the priorities 0, 1, 0, 1 and so on. The expected result, a
            // hundred times 1 and then a hundred times 0, can't come from the order of the calls.
            const int priority = i % 2;
            Http::Get({.url = Address() + "/json/a b.json?" + std::to_string(i), .priority = priority},
                      {this, [&priorities, priority](const HttpResponse& response) {
                           // A failed download is recorded as -1, which occurs nowhere in the
                           // expected list.
                           priorities.push_back(response.Ok() ? priority : -1);
                       }});
        }
    }
    ASSERT_TRUE(WaitUntil([&] { return priorities.size() == 200; }));
    EXPECT_EQ(priorities, expectedPriorities);
}

TEST_F(Connections, FailedRequestsCallTheirHandler) {
    StartServer();
    // The first address reaches a server whose data is dropped, so only this timeout ends the
    // request. A short one keeps the test fast.
    NetSettings::Instance().readTimeout = std::chrono::milliseconds(200);
    relay->DropServerData(true);
    const std::string silentServer = Address() + "/big", closedPort = "http://127.0.0.1:1/x";
    const std::string otherMachine = "http://192.0.2.1/x";  // would need https
    // Besides servers that can't be reached, the list has a wrong scheme, a space in the host
    // name, a port above 65535 and an empty address. Each must end in status 0 and a single line
    // in the log.
    for (const auto& url :
         {silentServer, closedPort, otherMachine, std::string("file:///etc/passwd"),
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
    // Breaks the download after about two of its three million bytes. As new connections are
    // refused, this request can't fetch the rest and has to fail.
    relay->CloseAfter(2'000'000);
    EXPECT_EQ(Get(Address() + "/big").status, 0);
    log.clear();
    relay->RefuseConnections(false);
    relay->CloseAfter(1'500'000);  // enough for the missing bytes, but not for the whole file
    // The second request succeeds only if the bytes of the failed one were kept: about 1,000,000
    // are missing, and the relay lets 1,500,000 pass. Comparing inside EXPECT_TRUE keeps megabytes
    // of text out of a failure message.
    EXPECT_TRUE(Get(Address() + "/big").body == files.at("big"));
}

TEST_F(Connections, ADownloadContinuesOverANewConnectionIfTheServerIsSilent) {
    NetSettings::Instance().keepAliveTimeout = std::chrono::seconds(1);
    // At this speed the file of 3,000,000 bytes takes about a second, so the connection is still
    // busy when the test interrupts it at 30 percent.
    limits.simulatedBytesPerSecond = 3'000'000;
    StartServer();
    std::optional<HttpResponse> answer;
    Http::Get({.url = Address() + "/big"}, {this, [&](const HttpResponse& response) { answer = response; }});
    ASSERT_TRUE(WaitUntil([] { return Http::ProgressOfRunningDownloads() > 0.3; }));
    relay->KillConnections();
    ASSERT_TRUE(WaitUntil([&] { return answer.has_value(); }));
    EXPECT_TRUE(answer->body == files.at("big"));
}

TEST_F(Connections, RequestsWithAShortTimeoutReuseNoConnection) {
    StartServer();
    const std::string file = Address() + "/json/a b.json";
    Get(file);
    // The first download may have left an open connection for reuse. It's useless from now on, so
    // the next request only gets its answer in time over a new one.
    relay->KillConnections();
    EXPECT_EQ(Get(file, std::chrono::seconds(5)).body, "[1]");
    relay->DropServerData(true);
    EXPECT_EQ(Get(file, std::chrono::milliseconds(100)).status, 0);
    log.clear();
}

TEST_F(Connections, ASlowConnectionLoadsOnlyAFewFilesAtOnce) {
    limits.simulatedBytesPerSecond = 30'000'000;
    NetSettings::Instance().maxDownloads = 4;
    // The server's 30,000,000 bytes per second are enough for two downloads at this minimum speed,
    // so the client should stop at two although `maxDownloads` would allow four.
    NetSettings::Instance().minDownloadSpeed = 15'000'000;
    StartServer();
    int finishedFiles = 0;
    float maxProgress = 0;  // the progress of all running downloads added up, once the speed is known
    for (int i = 0; i < 12; ++i)
        Http::Get({.url = Address() + "/big?" + std::to_string(i)},
                  {this, [&](const HttpResponse& response) { finishedFiles += response.Ok(); }});
    ASSERT_TRUE(WaitUntil([&] {
        // The first four files are left out, because the client can't know the speed before it has
        // loaded something. Each running file adds at most 1 to the progress, so a sum above 2
        // proves that at least three were running.
        if (finishedFiles >= 4) maxProgress = std::max(maxProgress, Http::ProgressOfRunningDownloads());
        return finishedFiles == 12;
    }));
    EXPECT_LE(maxProgress, 2) << "more than two files were loaded at once";
}

TEST_F(Connections, ClientsCanConnectToASlowServer) {
    NetSettings::Instance().keepAliveTimeout = std::chrono::milliseconds(200);
    NetSettings::Instance().hubConnectTimeout = std::chrono::seconds(2);
    StartServer();
    // A round trip now takes 300 ms, which is longer than the keep-alive timeout of 200 ms but
    // well within the 2 seconds for connecting. The slow start must not be mistaken for a dead
    // connection.
    relay->SetDelay(std::chrono::milliseconds(150), std::chrono::milliseconds(150));  // in each direction
    const auto hub = Connect();
    relay->SetDelay({}, {});
    EXPECT_TRUE(CallServer("Echo", "hello"));
    EXPECT_TRUE(WaitUntilReceived("hello"));
    EXPECT_EQ(received, (Texts{"connected", "hello"}));
}

TEST_F(Connections, HubsAnswerCallsSendMessagesAndRefuseClients) {
    StartServer();
    const auto hub = Connect();
    // The quote, the backslash and the line break have to be escaped in JSON, and the other
    // letters are not ASCII. All must come back unchanged.
    EXPECT_TRUE(CallServer("Echo", "Grüße \"\\\n"));
    ASSERT_TRUE(WaitUntilReceived("Grüße \"\\\n"));
    lobby.On("Number", {this, [this](HubProxy&, const HubMessage& message) {
                            received.push_back(message.arguments.at(0));
                        }});
    received.clear();
    CallServer("SendNumbers", "3");
    lobby.Call("IgnoreResult", {"x"});
    ASSERT_TRUE(WaitUntilReceived("3"));
    // "3" is both the result of the call and the last message. If it's the only entry, it's the
    // result, and the three messages are still to come. "IgnoreResult" must add nothing to the
    // list.
    if (received.size() == 1) ASSERT_TRUE(WaitUntil([&] { return received.size() == 4; }));
    EXPECT_EQ(received, (Texts{"3", "1", "2", "3"}))
        << "the result of the call didn't come before the messages";

    received.clear();
    // All calls are made before the next frame runs, so many are waiting at once. Their answers
    // still have to arrive in the order of the calls.
    for (int i = 0; i < 200; ++i) CallServer("Echo", std::to_string(i));
    ASSERT_TRUE(WaitUntilReceived("199"));
    for (int i = 0; i < 200; ++i) EXPECT_EQ(received.at(i), std::to_string(i));

    received.clear();
    // The server's handler refuses clients with "stranger" in their query. The "&" in the value
    // must not split it into two parameters.
    EXPECT_EQ(Connect({{"stranger", "a&b"}})->CurrentState(), State::Closed);
    EXPECT_EQ(received, Texts{"closed"});
    EXPECT_EQ(std::exchange(log, {}).size(), 1u);
}

TEST_F(Connections, AnInterruptedConnectionLosesNoMessages) {
    StartServer();
    const auto hub = Connect();
    int expected = 0;
    lobby.On("Number", {this, [&](HubProxy&, const HubMessage& message) {
                            // Two calls send the numbers 1 to 2000 each. With `expected` at 1999
                            // the next number is 2000, and at 2000 it's 1 again, so a lost,
                            // repeated or swapped message is noticed.
                            EXPECT_EQ(message.arguments.at(0), std::to_string(expected % 2000 + 1));
                            ++expected;
                        }});
    for (int interruption = 1; interruption <= 3; ++interruption) {
        expected = 0;
        received.clear();
        lobby.Call("SendNumbers", {"2000"});
        ASSERT_TRUE(WaitUntil([&] { return expected > 0; }));
        relay->DropServerData(true);  // some messages are lost, and have to be sent again
        lobby.Call("SendNumbers", {"2000"});
        // The server's counter is never reset, so it reaches 2, 4 and 6 in the three rounds.
        // Waiting for dropped bytes makes sure that there is a gap to repair.
        ASSERT_TRUE(WaitUntil(
            [&] { return hubHandler.sendNumbersCalls == 2 * interruption && relay->DroppedBytes() > 0; }));
        // The connection is closed before data may pass again. In the opposite order, the old
        // connection could deliver later messages after the gap.
        relay->CloseConnections();
        relay->DropServerData(false);
        ASSERT_TRUE(WaitUntilReceived("reconnected"));
        EXPECT_EQ(received.front(), "reconnecting");
        ASSERT_TRUE(WaitUntil([&] { return expected == 4000; })) << expected;
    }
    // The handler still knows one connection after three interruptions: the client has resumed its
    // old one each time and wasn't added as a new one.
    EXPECT_EQ(hubHandler.connectionCount, 1);
}

TEST_F(Connections, AnIncompleteMessageIsSentAgain) {
    StartServer();
    const auto hub = Connect();
    Texts numbers;
    lobby.On("Number", {this, [&](HubProxy&, const HubMessage& message) {
                            numbers.push_back(message.arguments.at(0));
                        }});
    // A message such as {"H":"LobbyHub","M":"Number","A":["1"]} is already longer than 30 bytes,
    // so the connection breaks before it's complete. Afterwards each number must arrive once, not
    // twice.
    relay->CloseAfter(30);
    lobby.Call("SendNumbers", {"2"});
    ASSERT_TRUE(WaitUntilReceived("reconnected"));
    EXPECT_TRUE(WaitUntil([&] { return numbers.size() == 2; })) << numbers.size();
    EXPECT_EQ(numbers, (Texts{"1", "2"}));
}

// If the server repeated all answers after each interruption, new ones would never arrive over a connection
// that often breaks.
TEST_F(Connections, ReceivedAnswersAreNotSentAgain) {
    StartServer();
    const auto hub = Connect();
    for (const char letter : {'a', 'b', 'c'}) {
        const std::string longText(50'000, letter);
        CallServer("Echo", longText);
        ASSERT_TRUE(WaitUntilReceived(longText));
    }
    received.clear();
    relay->CloseConnections();
    // Three answers of 50,000 bytes are 150,000 together. If the server sent them again, the
    // connection would break before "small" arrived, and `received` would show further reconnects.
    relay->CloseAfter(100'000);  // less than the three long answers
    CallServer("Echo", "small");
    ASSERT_TRUE(WaitUntilReceived("small"));
    EXPECT_EQ(received, (Texts{"reconnecting", "reconnected", "small"}));
}

TEST_F(Connections, AConnectionClosesIfItCannotBeRestored) {
    limits.keepAliveInterval = 0.1, limits.connectionTimeout = 1, limits.reconnectTimeout = 2;
    StartServer();
    const auto hub = Connect();
    // Waits for 1.3 seconds of the world's clock, longer than the connection timeout of 1 second,
    // so only keep-alive messages can prevent a reconnect. `received` already holds "connected"; a
    // second entry means that the connection was interrupted.
    EXPECT_FALSE(WaitUntil([&, end = world.clock.realTime + 1.3] {
                     return received.size() > 1 || world.clock.realTime > end;
                 }) &&
                 received.size() > 1)
        << "the connection was closed although the server sent keep-alive messages";
    relay->RefuseConnections(true);
    relay->DropServerData(true);
    // This call is still unanswered when the client gives up. Its error handler has to run before
    // the "closed" signal, as the expected list shows.
    CallServer("Echo", "anybody?");
    ASSERT_TRUE(WaitUntilReceived("closed"));
    EXPECT_EQ(received, (Texts{"connected", "reconnecting", "failed: connection lost", "closed"}));
    EXPECT_EQ(std::exchange(log, {}).size(), 1u);
    EXPECT_TRUE(WaitUntil([&] { return hubHandler.connectionCount == 0; }));
}

TEST_F(Connections, ClientAndServerCanCloseAConnection) {
    StartServer();
    for (const bool isClosedByClient : {true, false}) {
        received.clear();
        auto hub = Connect();
        ASSERT_TRUE(WaitUntil([&] { return hubHandler.connectionCount == 1; }));
        if (isClosedByClient) {
            hub->connected.Clear();
            // The handler destroys the connection that calls it.
            lobby.On("Number", {this, [&](HubProxy&, const HubMessage&) { hub.reset(); }});
            // The handler destroys the connection at the first of nine messages, so others may
            // still be waiting to be delivered at that moment.
            lobby.Call("SendNumbers", {"9"});
            ASSERT_TRUE(WaitUntil([&] { return !hub; }));
        } else {
            CallServer("Disconnect", "now");
            ASSERT_TRUE(WaitUntilReceived("closed"));
            EXPECT_NE(log.at(0).find("go away"), std::string::npos);
            log.clear();
        }
        EXPECT_TRUE(WaitUntil([&] { return hubHandler.connectionCount == 0; }));
    }
    HubConnection closedWhileConnecting(Address() + "/hub", {&lobby});
    // No frame runs between Open and Close, so the connection is closed at its earliest stage.
    // This must not leave a line in the log either.
    closedWhileConnecting.Open();
    closedWhileConnecting.Close();
}

TEST_F(Connections, ClosingWhileConnectingLeavesNoConnectionOnTheServer) {
    StartServer();
    for (int i = 0; i < 150; ++i) {
        HubConnection hub(Address() + "/hub", {&lobby});
        hub.Open();
        ASSERT_TRUE(WaitUntil([&] { return hub.CurrentState() != State::Negotiating; }));
        // The pause grows from 0 to 1,490 microseconds, so that the destructor of `hub` interrupts
        // the connection at a slightly different moment of its setup each time.
        std::this_thread::sleep_for(std::chrono::microseconds(i * 10));
    }
    EXPECT_TRUE(WaitUntil([&] { return hubHandler.connectionCount == 0; })) << hubHandler.connectionCount;
}

TEST_F(Connections, AnErrorInATimerDoesntStopTheOthers) {
    std::atomic<bool> hasRun = false;
    // Both timers are set before the server starts and are due at once. The exception has to end
    // up as one line in the server's log, and the second timer must still run.
    timers.After(0, [] { throw std::runtime_error("no room on the disk"); });
    timers.After(0, [&] { hasRun = true; });
    StartServer();
    EXPECT_TRUE(WaitUntil([&] { return bool(hasRun); }));
    EXPECT_EQ(serverLogLines, 1);
}

TEST_F(Connections, ClientsThatSendOrReceiveTooMuchAreDisconnected) {
    StartServer();
    // The second client is too slow for its own request: 20,000 messages of about 40 bytes are
    // some 800,000 bytes, while `limits` allows 300,000 unsent ones.
    struct {
        const char* name;
        std::function<void()> misbehave;
    } const cases[] = {
        {"sends a message that is too long", [&] { lobby.Call("IgnoreResult", {std::string(70'000, 'x')}); }},
        {"causes more messages than it reads", [&] { lobby.Call("SendNumbers", {"20000"}); }},
    };
    for (const auto& [name, misbehave] : cases) {
        SCOPED_TRACE(name);
        received.clear();
        serverLogLines = 0;
        const auto hub = Connect();
        misbehave();
        ASSERT_TRUE(WaitUntilReceived("closed"));
        EXPECT_EQ(serverLogLines, 1);
        log.clear();
    }
}

TEST_F(Connections, EncryptedConnectionsNeedAValidCertificate) {
    constexpr int kDay = 86'400;  // seconds
    // The expired certificate began a day ago and was valid for two hours, so it ended 22 hours
    // ago. The valid one began an hour ago and has an hour left.
    const std::string valid = MakeCertificate("127.0.0.1"), otherAddress = MakeCertificate("127.0.0.2"),
                      notYetValid = MakeCertificate("127.0.0.1", kDay),
                      expired = MakeCertificate("127.0.0.1", -kDay);
    // Only the first case is accepted. In the second, the certificate is fine but not trusted; in
    // the others it's trusted, but has the wrong address or date.
    for (const auto& [certificate, trusted, isAccepted] : {std::tuple(valid, valid, true),
                                                           {valid, std::string(), false},
                                                           {otherAddress, otherAddress, false},
                                                           {notYetValid, notYetValid, false},
                                                           {expired, expired, false}}) {
        GlobalObjects::ResetAll();
        received.clear();
        StartServer(certificate);
        NetSettings::Instance().trustedCertificates = trusted;
        NetSettings::Instance().hubConnectTimeout = std::chrono::milliseconds(0);
        const HttpResponse answer = Get(Address("https") + "/big");
        EXPECT_EQ(answer.Ok(), isAccepted);
        // Only a wrong date sets this flag. A missing trust or a wrong address makes the download
        // fail without it.
        EXPECT_EQ(answer.hasCertificateDateError, certificate == notYetValid || certificate == expired)
            << answer.error;
        const auto hub = Connect({}, "https");
        EXPECT_EQ(hub->CurrentState(), isAccepted ? State::Connected : State::Closed);
        if (isAccepted) {
            CallServer("Echo", "secret");
            EXPECT_TRUE(WaitUntilReceived("secret"));
        }
        // A rejected certificate leaves two lines, one from the download and one from the hub
        // connection.
        EXPECT_EQ(std::exchange(log, {}).size(), isAccepted ? 0u : 2u);
    }
}

}  // namespace
