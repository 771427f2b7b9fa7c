// Measures a call to a hub and its answer, over this machine's loopback network. The baseline is a plain
// WebSocket that sends the same text back and forth. In both cases the main thread waits while the network
// thread works.
#include <benchmark/benchmark.h>

#include <atomic>
#include <boost/asio.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/websocket.hpp>
#include <cstdio>
#include <thread>

#include "engine/net/hub_client.h"
#include "engine/scene/world.h"
#include "host/listener.h"

using namespace engine;

namespace {

const std::string kText(200, 'x');

// Answers each call by sending back the text that came with it.
struct EchoHandler : host::HubHandler {
    bool Accepts(const host::Connection&) override { return true; }
    void OnConnected(host::Connection&) override {}
    void OnDisconnected(host::Connection&) override {}
    std::optional<std::string> Call(host::Connection&, std::string_view, std::string_view,
                                    std::string_view text) override {
        return std::string(text);
    }
};

struct Caller : Object {
    bool hasAnswer = false;
    void OnAnswer(HubProxy&, const HubMessage&, const std::string&) { hasAnswer = true; }
};

// Calls a method of a local server, and runs frames until the answer has come.
void CallHub(benchmark::State& state) {
    constexpr double kFrameSeconds = 1e-6;   // there are many frames until an answer comes
    constexpr double kUnlimitedCalls = 1e9;  // per second
    World world([](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
    double time = 0;
    const auto runFrame = [&] {
        time += kFrameSeconds;
        world.RunFrame(time);
    };
    EchoHandler handler;
    host::Timers timers;
    const host::Files files;
    host::Listener server(0);
    server.Start(files, handler, timers, {.callsPerSecond = kUnlimitedCalls}, [](const std::string&) {});
    HubProxy hub("LobbyHub");
    HubConnection connection("http://127.0.0.1:" + std::to_string(server.Port()) + "/hub", {&hub});
    connection.Open();
    while (connection.CurrentState() != HubConnection::State::Connected) runFrame();
    Caller caller;
    for (auto _ : state) {
        caller.hasAnswer = false;
        // Failures count as answers, too, because otherwise the loop would never end.
        hub.Call("Repeat", {kText}, {&caller, &Caller::OnAnswer}, {&caller, &Caller::OnAnswer});
        while (!caller.hasAnswer) runFrame();
    }
    connection.Close();
}
BENCHMARK(CallHub)->Name("hub call")->UseRealTime()->Unit(benchmark::kMicrosecond);

namespace asio = boost::asio;
namespace beast = boost::beast;
using Socket = beast::websocket::stream<asio::ip::tcp::socket>;

// Sends back every text that comes, until the connection ends.
asio::awaitable<void> EchoForever(Socket& socket) {
    co_await socket.async_accept(asio::use_awaitable);
    for (beast::flat_buffer buffer;; buffer.clear()) {
        co_await socket.async_read(buffer, asio::use_awaitable);
        co_await socket.async_write(buffer.cdata(), asio::use_awaitable);
    }
}

asio::awaitable<void> SendAndReceive(Socket& socket, std::atomic<bool>& hasAnswer) {
    co_await socket.async_write(asio::buffer(kText), asio::use_awaitable);
    beast::flat_buffer buffer;
    co_await socket.async_read(buffer, asio::use_awaitable);
    hasAnswer = true;
}

// Sends a text over a plain WebSocket, and waits until it comes back. This is the baseline for CallHub().
void CallWebSocket(benchmark::State& state) {
    asio::io_context clientContext, serverContext;
    asio::ip::tcp::acceptor acceptor(serverContext, {asio::ip::make_address("127.0.0.1"), 0});
    Socket client(clientContext);
    client.next_layer().connect(acceptor.local_endpoint());
    Socket server(acceptor.accept());
    for (Socket* socket : {&client, &server}) socket->next_layer().set_option(asio::ip::tcp::no_delay(true));
    asio::co_spawn(serverContext, EchoForever(server), [](std::exception_ptr) {});
    std::thread serverThread([&] { serverContext.run(); });
    client.handshake("127.0.0.1", "/");
    const auto work = asio::make_work_guard(clientContext);  // keeps the thread running between the calls
    std::thread clientThread([&] { clientContext.run(); });

    std::atomic<bool> hasAnswer = false;
    for (auto _ : state) {
        hasAnswer = false;
        asio::co_spawn(clientContext, SendAndReceive(client, hasAnswer), asio::detached);
        while (!hasAnswer) {
            // Waits without sleeping, because the time to wake up would be measured, too.
        }
    }
    clientContext.stop();
    serverContext.stop();
    clientThread.join();
    serverThread.join();
}
BENCHMARK(CallWebSocket)->Name("hub call/baseline")->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
