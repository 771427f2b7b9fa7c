// The program's connections against real servers on this machine: files and hubs.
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

// Answers with what it got; some methods do more.
struct Parrot : host::Rules {
    // Waits for `busy`, so a test that holds this mutex stops the server here until it lets go.
    bool Admits(const host::Connection& connection) override {
        const std::lock_guard wait(busy);
        return !connection.query.contains("stranger");
    }
    void Came(host::Connection& one) override {
        here.insert(&one);
        present = static_cast<int>(here.size());
    }
    void Left(host::Connection& one) override {
        here.erase(&one);
        present = static_cast<int>(here.size());
    }
    std::optional<std::string> Call(host::Connection& from, std::string_view hub, std::string_view method,
                                    std::string_view text) override {
        if (method == "Tell") return std::nullopt;
        // The numbers are pushed before this call returns its answer, yet the client is expected
        // to hear the answer first. `counts` goes up after the last push, so a test that sees it
        // change knows that all numbers have been handed over.
        if (method == "Count")
            for (int i = 1; i <= std::stoi(std::string(text)); ++i)
                from.Push(hub, "Number", std::to_string(i));
        counts += method == "Count";
        if (method == "Leave") from.Close("go away");
        return std::string(text);
    }
    std::set<const host::Connection*> here;
    std::atomic<int> present = 0, counts = 0;
    std::mutex busy;  // whoever holds it keeps the server from answering once a hub was asked for
};

// A test calls Serve(), reaches the server through the relay, and runs frames until it has heard
// enough. Changes to `limits` belong before Serve(), which hands them to the server. The parrot,
// the timers and the files are declared before the server and so outlive it.
struct Sockets : testing::Test, Object {
    std::vector<std::string> log;
    World world{[this](const std::string& line) { log.push_back(line); }};
    Parrot parrot;
    host::Timers timers;
    const host::Files files{{"json/a b.json", "[1]"}, {"big", std::string(3'000'000, 'x')}};
    host::Limits limits{.outbox = 300'000};
    std::unique_ptr<host::Listener> server;
    std::unique_ptr<Relay> relay;
    std::atomic<int> complaints = 0;  // of the server
    HubProxy lobby{"LobbyHub"};
    std::vector<std::string> heard;

    // A line that a test expects in the log must be taken out by the test, because whatever is
    // left here fails it.
    ~Sockets() override {
        for (const auto& line : log) ADD_FAILURE() << "in the log: " << line;
        ProcessState::ResetAll();
    }
    // The relay needs the server's port, so the server comes first. A second call replaces both.
    void Serve(const std::string& certificate = "") {
        server = std::make_unique<host::Listener>(0, certificate);
        server->Start(files, parrot, timers, limits, [this](const std::string&) { ++complaints; });
        relay = std::make_unique<Relay>(server->Port());
    }
    std::string Address(const std::string& scheme = "http") const {
        return scheme + "://127.0.0.1:" + std::to_string(relay->Port());
    }
    // Runs the world frame by frame until the condition holds. It checks before the first frame,
    // so a condition that already holds runs none. The limit of 20 seconds is real time; the
    // world's clock advances only 0.001 per round.
    template <class Condition>
    [[nodiscard]] bool Until(Condition condition) {
        const auto start = std::chrono::steady_clock::now();
        while (!condition()) {
            if (std::chrono::steady_clock::now() - start > std::chrono::seconds(20)) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            world.Frame(world.clock.real + 0.001);
        }
        return true;
    }
    // The answer must not come before Http::Get returns. After a timeout the test has failed, but
    // goes on with an empty answer.
    HttpAnswer Get(const std::string& url, std::chrono::milliseconds patience = {}) {
        std::optional<HttpAnswer> answer;
        Http::Get({.url = url, .largest = 4'000'000, .patience = patience},
                  {this, [&](const HttpAnswer& a) { answer = a; }});
        EXPECT_FALSE(answer) << "inside the call";
        EXPECT_TRUE(Until([&] { return answer.has_value(); })) << url;
        return answer.value_or(HttpAnswer{});
    }
    // Returns after the first event, whichever it is, so a refused connection comes back too, as
    // closed. `heard` must be empty before the call: with an old entry in it, the wait would end
    // at once. The handlers are added before Open() so that they miss nothing.
    std::unique_ptr<HubConnection> Connect(HubLink::Query query = {}, const std::string& scheme = "http") {
        auto hub = std::make_unique<HubConnection>(Address(scheme) + "/hub", std::vector{&lobby});
        const auto hear = [this](const char* what) { return [this, what] { heard.push_back(what); }; };
        hub->connected.Add({this, hear("connected")});
        hub->closed.Add({this, hear("closed")});
        hub->reconnecting.Add({this, hear("reconnecting")});
        hub->reconnected.Add({this, hear("reconnected")});
        hub->error.Add({this, [this](const std::string&) { heard.push_back("error"); }});
        hub->query = std::move(query);
        hub->Open();
        EXPECT_TRUE(Until([&] { return !heard.empty(); }));
        return hub;
    }
    bool Ask(const std::string& method, const std::string& text) {
        const auto hear = [this](const char* how) {
            return
                [this, how](HubProxy&, const HubMessage&, const std::string& t) { heard.push_back(how + t); };
        };
        return lobby.Call(method, {text}, {this, hear("")}, {this, hear("failed: ")});
    }
    // Compares only the newest entry, so `last` must be the final thing that a frame brings.
    bool Hear(const std::string& last) {
        return Until([&] { return !heard.empty() && heard.back() == last; });
    }
};

TEST_F(Sockets, FilesComeWithTheirStatus) {
    Serve();
    // The file is stored as `json/a b.json`: the space survives the way there, and the query
    // doesn't count for finding it.
    EXPECT_EQ(Get(Address() + "/json/a b.json?version=23/12/2026 04:20:26").body, "[1]");
    const auto big = Get(Address() + "/big");
    EXPECT_TRUE(big.Ok());
    EXPECT_EQ(big.body.size(), files.at("big").size());
    EXPECT_EQ(big.headers.at("content-length"), "3000000");
    for (const auto* none : {"/nothing", "/../etc/passwd", "/json/..%2Fbig", "//big", "/json"}) {
        const auto answer = Get(Address() + none);
        EXPECT_EQ(answer.status, 404) << none;
        EXPECT_EQ(answer.body, "") << none;
    }

    // 200 at once over few connections, the important ones first.
    std::vector<int> order, wanted(100, 1);
    wanted.resize(200, 0);
    NetSettings::Now().downloads = 1;
    {
        // The negotiation makes the server wait for this mutex, so all 200 requests are made
        // before it answers them. Otherwise early requests could finish before more important ones
        // exist. The block ends before the wait below, which needs the server again.
        const std::lock_guard until(parrot.busy);
        Http::Get({.url = Address() + "/hub/negotiate?connectionData=[]"}, {this, [](const HttpAnswer&) {}});
        for (int i = 0; i < 200; ++i)
            Http::Get({.url = Address() + "/json/a b.json?" + std::to_string(i), .priority = i % 2},
                      {this, [&order, i](const HttpAnswer& a) { order.push_back(a.Ok() ? i % 2 : -1); }});
    }
    ASSERT_TRUE(Until([&] { return order.size() == 200; }));
    EXPECT_EQ(order, wanted);
}

TEST_F(Sockets, RequestsThatFailEndToo) {
    Serve();
    NetSettings::Now().readWait = std::chrono::milliseconds(200);
    relay->HoldBack(true);
    const std::string silent = Address() + "/big";
    const std::string refused = "http://127.0.0.1:1/x";
    // A silent server, a refused port, an address reserved for documentation, a foreign scheme and
    // three malformed addresses must all end with status 0 and exactly one line in the log.
    for (const auto& url :
         {silent, refused, std::string("http://192.0.2.1/x"), std::string("file:///etc/passwd"),
          std::string("http://a b/"), std::string("http://127.0.0.1:99999/"), std::string()}) {
        EXPECT_EQ(Get(url).status, 0) << url;
        EXPECT_EQ(log.size(), 1u) << url;
        log.clear();
    }
}

TEST_F(Sockets, AFileGoesOnWhereItsLineBroke) {
    Serve();
    Get(Address() + "/json/a b.json");  // leaves a line for a while in which there are no others
    relay->Refuse(true);
    // The first try breaks after 2'000'000 of 3'000'000 bytes, and no new connection is allowed.
    // The second may receive 1'500'000, too few for the whole file, so it succeeds only if the
    // client kept the first part.
    relay->CutAfter(2'000'000);
    EXPECT_EQ(Get(Address() + "/big").status, 0);
    log.clear();
    relay->Refuse(false);
    relay->CutAfter(1'500'000);  // enough for the rest
    EXPECT_TRUE(Get(Address() + "/big").body == files.at("big"));
}

TEST_F(Sockets, AFileGoesOnSoonAfterItsLineHasDied) {
    NetSettings::Now().doubt = std::chrono::seconds(1);
    limits.line = 3'000'000;
    Serve();
    std::optional<HttpAnswer> answer;
    Http::Get({.url = Address() + "/big"}, {this, [&](const HttpAnswer& a) { answer = a; }});
    // The line has to die while the file is on its way; the same request must then still bring the
    // whole file.
    ASSERT_TRUE(Until([] { return Http::UnderWay() > 0.3; }));
    relay->Kill();
    ASSERT_TRUE(Until([&] { return answer.has_value(); }));
    EXPECT_TRUE(answer->body == files.at("big"));
}

TEST_F(Sockets, WhoeverHasLittlePatienceTrustsNoOldLine) {
    Serve();
    const std::string file = Address() + "/json/a b.json";
    Get(file);
    // The first Get leaves an open line, which is now dead. The next one has 5 seconds, which it
    // must not spend waiting for that line.
    relay->Kill();
    EXPECT_EQ(Get(file, std::chrono::seconds(5)).body, "[1]");
    relay->HoldBack(true);
    EXPECT_EQ(Get(file, std::chrono::milliseconds(100)).status, 0);
    log.clear();
}

// What is half here when the player leaves is lost.
TEST_F(Sockets, OverASlowLineFilesComeFewAtATime) {
    limits.line = 30'000'000;
    NetSettings::Now().downloads = 4;
    NetSettings::Now().slowFile = 15'000'000;
    Serve();
    int done = 0;
    float most = 0;
    for (int i = 0; i < 12; ++i)
        Http::Get({.url = Address() + "/big?" + std::to_string(i)},
                  {this, [&](const HttpAnswer& a) { done += a.Ok(); }});
    ASSERT_TRUE(Until([&] {
        // Before the fourth file is finished, more may be under way; from then on the client must
        // have adapted to the slow line.
        if (done >= 4) most = std::max(most, Http::UnderWay());
        return done == 12;
    }));
    EXPECT_LE(most, 2);
}

TEST_F(Sockets, ASlowServerLetsPeopleInToo) {
    NetSettings::Now().doubt = std::chrono::milliseconds(200);
    NetSettings::Now().hubWait = std::chrono::seconds(2);
    Serve();
    // 150 ms each way make 300 ms for a question and its answer. That is longer than `doubt` but
    // well within `hubWait`, so the connection must come about without a `reconnecting`.
    relay->Delay(std::chrono::milliseconds(150), std::chrono::milliseconds(150));  // each way
    const auto hub = Connect();
    relay->Delay({}, {});
    EXPECT_TRUE(Ask("Echo", "hello"));
    EXPECT_TRUE(Hear("hello"));
    EXPECT_EQ(heard, (Lines{"connected", "hello"}));
}

TEST_F(Sockets, AHubAnswersRefusesAndPushes) {
    Serve();
    const auto hub = Connect();
    EXPECT_TRUE(Ask("Say", "Grüße \"\\\n"));
    ASSERT_TRUE(Hear("Grüße \"\\\n"));
    lobby.On("Number",
             {this, [this](HubProxy&, const HubMessage& m) { heard.push_back(m.arguments.at(0)); }});
    heard.clear();
    Ask("Count", "3");
    lobby.Call("Tell", {"x"});
    ASSERT_TRUE(Hear("3"));
    // `3` is both the answer and the last number. If only the answer is here, the three numbers
    // still have to come.
    if (heard.size() == 1) ASSERT_TRUE(Until([&] { return heard.size() == 4; }));
    EXPECT_EQ(heard, (Lines{"3", "1", "2", "3"}));  // the answer first, then what it caused

    heard.clear();
    for (int i = 0; i < 200; ++i) Ask("Say", std::to_string(i));
    ASSERT_TRUE(Hear("199"));
    for (int i = 0; i < 200; ++i) EXPECT_EQ(heard.at(i), std::to_string(i));

    heard.clear();
    EXPECT_EQ(Connect({{"stranger", "a&b"}})->Now(), State::Closed);
    EXPECT_EQ(heard, Lines{"closed"});
    EXPECT_EQ(std::exchange(log, {}).size(), 1u);
}

TEST_F(Sockets, ACutConnectionGoesOnWithoutLosingAPush) {
    Serve();
    const auto hub = Connect();
    int expected = 0;
    lobby.On("Number", {this, [&](HubProxy&, const HubMessage& m) {
                            // Each round brings 1 to 2000 twice: `expected` 0 stands for 1, 1999
                            // for 2000, and 2000 for 1 again. A lost, doubled or swapped push
                            // breaks this row.
                            EXPECT_EQ(m.arguments.at(0), std::to_string(expected % 2000 + 1));
                            ++expected;
                        }});
    for (int round = 1; round <= 3; ++round) {
        expected = 0;
        heard.clear();
        lobby.Call("Count", {"2000"});
        ASSERT_TRUE(Until([&] { return expected > 0; }));
        relay->HoldBack(true);  // some of it gets lost on the way
        lobby.Call("Count", {"2000"});
        // `counts` grows over all rounds, by 2 in each. The cut waits until the server has pushed
        // everything and some of it was held back, or else nothing would need sending again.
        ASSERT_TRUE(Until([&] { return parrot.counts == 2 * round && relay->HeldBack() > 0; }));
        relay->Cut();
        relay->HoldBack(false);
        ASSERT_TRUE(Hear("reconnected"));
        EXPECT_EQ(heard.front(), "reconnecting");
        ASSERT_TRUE(Until([&] { return expected == 4000; })) << expected;
    }
    EXPECT_EQ(parrot.present, 1);
}

TEST_F(Sockets, HalfAMessageComesAgainWhole) {
    Serve();
    const auto hub = Connect();
    Lines numbers;
    lobby.On("Number", {this, [&](HubProxy&, const HubMessage& m) { numbers.push_back(m.arguments.at(0)); }});
    relay->CutAfter(30);
    lobby.Call("Count", {"2"});
    ASSERT_TRUE(Hear("reconnected"));
    EXPECT_TRUE(Until([&] { return numbers.size() == 2; })) << numbers.size();
    EXPECT_EQ(numbers, (Lines{"1", "2"}));
}

// Otherwise a line that breaks again and again would never get to what is new.
TEST_F(Sockets, ABreakBringsNoAnswerThatWasHeard) {
    Serve();
    const auto hub = Connect();
    for (const char letter : {'a', 'b', 'c'}) {
        const std::string big(50'000, letter);
        Ask("Say", big);
        ASSERT_TRUE(Hear(big));
    }
    heard.clear();
    relay->Cut();
    // The three answers make 150'000 characters, more than this limit allows. If the server sent
    // them again, the line would break a second time before `small` came through.
    relay->CutAfter(100'000);
    Ask("Say", "small");
    ASSERT_TRUE(Hear("small"));
    EXPECT_EQ(heard, (Lines{"reconnecting", "reconnected", "small"}));
}

TEST_F(Sockets, SilenceAndALongAbsenceEndAConnection) {
    limits.keepAlive = 0.1, limits.silence = 1, limits.absence = 2;
    Serve();
    const auto hub = Connect();
    // Waits 1.3 seconds by the world's clock, longer than the allowed silence of 1. The wait also
    // ends at the first event after `connected`, and the second condition tells the two endings
    // apart.
    EXPECT_FALSE(
        Until([&, end = world.clock.real + 1.3] { return heard.size() > 1 || world.clock.real > end; }) &&
        heard.size() > 1)
        << "signs of life keep it up";
    relay->Refuse(true);
    relay->HoldBack(true);
    Ask("Say", "anybody?");
    ASSERT_TRUE(Hear("closed"));
    EXPECT_EQ(heard, (Lines{"connected", "reconnecting", "failed: connection lost", "closed"}));
    EXPECT_EQ(std::exchange(log, {}).size(), 1u);
    EXPECT_TRUE(Until([&] { return parrot.present == 0; }));
}

TEST_F(Sockets, BothSidesCanClose) {
    Serve();
    for (const bool byClient : {true, false}) {
        heard.clear();
        auto hub = Connect();
        ASSERT_TRUE(Until([&] { return parrot.present == 1; }));
        if (byClient) {
            hub->connected.Clear();
            // The connection is destroyed from within a callback that it caused, while further
            // numbers may still be waiting for delivery.
            lobby.On("Number",
                     {this, [&](HubProxy&, const HubMessage&) { hub.reset(); }});  // inside its handler
            lobby.Call("Count", {"9"});
            ASSERT_TRUE(Until([&] { return !hub; }));
        } else {
            Ask("Leave", "now");
            ASSERT_TRUE(Hear("closed"));
            EXPECT_NE(log.at(0).find("go away"), std::string::npos);
            log.clear();
        }
        EXPECT_TRUE(Until([&] { return parrot.present == 0; }));
    }
    HubConnection early(Address() + "/hub", {&lobby});
    early.Open();
    early.Close();
}

TEST_F(Sockets, WhoHangsUpWhileTheLineIsMadeWasNeverHere) {
    Serve();
    for (int i = 0; i < 150; ++i) {
        HubConnection hub(Address() + "/hub", {&lobby});
        hub.Open();
        ASSERT_TRUE(Until([&] { return hub.Now() != State::Negotiating; }));
        // The pause grows from 0 to 1490 microseconds, so that the hub is destroyed at ever
        // different moments of the connection's making.
        std::this_thread::sleep_for(std::chrono::microseconds(i * 10));
    }
    EXPECT_TRUE(Until([&] { return parrot.present == 0; })) << parrot.present;
}

TEST_F(Sockets, WhatIsDueHappensThoughSomethingBeforeItFailed) {
    std::atomic<bool> came = false;
    // Both are due at once when the server starts. The first throws; the second must still run,
    // and the error counts as one complaint.
    timers.After(0, [] { throw std::runtime_error("no room on the disk"); });
    timers.After(0, [&] { came = true; });
    Serve();
    EXPECT_TRUE(Until([&] { return bool(came); }));
    EXPECT_EQ(complaints, 1);
}

TEST_F(Sockets, ClientsThatMisbehaveAreClosed) {
    Serve();
    struct {
        const char* what;
        std::function<void()> act;
    } const cases[] = {
        {"a giant", [&] { lobby.Call("Tell", {std::string(70'000, 'x')}); }},
        {"a sponge", [&] { lobby.Call("Count", {"20000"}); }},
    };
    for (const auto& [what, act] : cases) {
        SCOPED_TRACE(what);
        heard.clear();
        complaints = 0;
        const auto hub = Connect();
        act();
        ASSERT_TRUE(Hear("closed"));
        EXPECT_EQ(complaints, 1);
        log.clear();
    }
}

TEST_F(Sockets, EncryptionNeedsTheRightCertificate) {
    const std::string ours = MakeCertificate("127.0.0.1"), elsewhere = MakeCertificate("127.0.0.2"),
                      ofTomorrow = MakeCertificate("127.0.0.1", 86'400),
                      ofYesterday = MakeCertificate("127.0.0.1", -86'400);
    // Each row has the server's certificate, the authority that the client trusts, and whether
    // that works. Only a trusted certificate with the right host and a current date does; 86'400
    // seconds move the date by a day either way.
    for (const auto& [certificate, trusted, works] : {std::tuple(ours, ours, true),
                                                      {ours, std::string(), false},
                                                      {elsewhere, elsewhere, false},
                                                      {ofTomorrow, ofTomorrow, false},
                                                      {ofYesterday, ofYesterday, false}}) {
        ProcessState::ResetAll();
        heard.clear();
        Serve(certificate);
        NetSettings::Now().authorities = trusted;
        NetSettings::Now().hubWait = std::chrono::milliseconds(0);
        const HttpAnswer answer = Get(Address("https") + "/big");
        EXPECT_EQ(answer.Ok(), works);
        EXPECT_EQ(answer.isUntimely, certificate == ofTomorrow || certificate == ofYesterday) << answer.error;
        const auto hub = Connect({}, "https");
        EXPECT_EQ(hub->Now(), works ? State::Connected : State::Closed);
        if (works) {
            Ask("Say", "secret");
            EXPECT_TRUE(Hear("secret"));
        }
        // A failing case leaves two lines, one from the file and one from the hub.
        EXPECT_EQ(std::exchange(log, {}).size(), works ? 0u : 2u);
    }
}

TEST(HubProtocol, AFrameIsReadWholeOrNotAtAll) {
    const auto frame = HubFrame::Read(R"({"C":"7","M":[{"H":"a","M":"b","A":["x",{"y":1}]}],"G":"g"})");
    EXPECT_EQ(frame.cursor + frame.groups, "7g");
    // A string argument comes without its quotes, while an object stays JSON text.
    EXPECT_EQ(frame.events.at(0).message.arguments, (Lines{"x", R"({"y":1})"}));
    EXPECT_EQ(HubFrame::Read(R"({"I":"3","R":"yes"})").events.at(0).call, 3u);
    EXPECT_TRUE(HubFrame::Read("{}").events.empty());
    EXPECT_EQ(HubFrame::Read(R"({"M":[{"news":1}]})").events.at(0).text, R"({"news":1})") << "for no hub";

    // `good` stands before a broken message to show that one error rejects the whole frame. 5000
    // open brackets must end in an exception too, not in a stack overflow.
    const std::string deep = std::string(5000, '['), good = R"({"H":"a","M":"b","A":[]})";
    for (const std::string& bad :
         {std::string(), std::string("{"), std::string("[]"), std::string("null"), std::string("{\"C\":1}"),
          std::string("{\"M\":{}}"), "{\"M\":[" + good + ",{\"H\":\"a\"}]}",
          "{\"M\":[" + good + ",{\"H\":7}]}", std::string("{\"I\":\"x\"}"), std::string("{\"I\":-1}"),
          "{\"M\":" + deep, std::string("{}{}"), std::string("{\"C\":\"\xff\"}")})
        EXPECT_ANY_THROW(HubFrame::Read(bad)) << bad.substr(0, 80);
}

TEST(Url, BringsWhatPeopleWriteIntoOrder) {
    // A `%` that begins no valid escape becomes `%25`, and line breaks are escaped so that they
    // can't add a header to the request. The fragment after `#` is dropped, and a missing port
    // follows from the scheme.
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
        const auto url = Url::Read(text);
        EXPECT_EQ(url.host + " " + url.port + " " + url.target,
                  std::string(host) + " " + port + " " + target);
    }
    // `host` has no brackets, but Server() puts them back, as an IPv6 address with a port needs
    // them.
    EXPECT_EQ(Url::Read("http://[::1]:9?x").Server(), "[::1]:9");
    const std::string odd = "a&b=c d+%\"ü";
    EXPECT_EQ(ReadQuery("/x?k=" + EscapeUrl(odd) + "&e&=").at("k"), odd);
}

}  // namespace
