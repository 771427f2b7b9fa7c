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

// Measures a remote call to a local server, until the answer has come. Calls and answers use the SignalR
// protocol, and are handled in the client's frames.
void MeasureHubCall(benchmark::State& state) {
    // Many frames pass until an answer comes, so the game's clock has to move slowly, or it would run ahead.
    constexpr double kFrameSeconds = 1e-6;
    constexpr double kUnlimitedCalls = 1e9;  // per second
    World world([](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
    double time = 0;
    const auto runFrame = [&] {
        time += kFrameSeconds;
        world.RunFrame(time);
    };
    EchoHandler echoHandler;
    host::Timers timers;
    const host::Files noFiles;
    host::Listener server(0);  // chooses a free port
    server.Start(noFiles, echoHandler, timers, {.callsPerSecond = kUnlimitedCalls},
                 [](const std::string&) {});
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
BENCHMARK(MeasureHubCall)->Name("hub call")->UseRealTime()->Unit(benchmark::kMicrosecond);

namespace asio = boost::asio;
namespace beast = boost::beast;
using WebSocket = beast::websocket::stream<asio::ip::tcp::socket>;

// Sends back every text that comes, until the connection ends.
asio::awaitable<void> EchoForever(WebSocket& socket) {
    co_await socket.async_accept(asio::use_awaitable);
    for (beast::flat_buffer buffer;; buffer.clear()) {
        co_await socket.async_read(buffer, asio::use_awaitable);
        co_await socket.async_write(buffer.cdata(), asio::use_awaitable);
    }
}

asio::awaitable<void> SendAndReceive(WebSocket& socket, std::atomic<bool>& hasAnswer) {
    co_await socket.async_write(asio::buffer(kText), asio::use_awaitable);
    beast::flat_buffer buffer;
    co_await socket.async_read(buffer, asio::use_awaitable);
    hasAnswer = true;
}

// A client's and a server's WebSocket that are connected over this machine's loopback network. Each has a
// thread of its own. The server sends back every text.
class ConnectedWebSockets {
public:
    ConnectedWebSockets() {
        asio::ip::tcp::acceptor acceptor(serverContext_, {asio::ip::make_address("127.0.0.1"), 0});
        TcpSocket(client_).connect(acceptor.local_endpoint());
        TcpSocket(server_) = acceptor.accept();
        for (WebSocket* socket : {&client_, &server_})
            TcpSocket(*socket).set_option(asio::ip::tcp::no_delay(true));
        asio::co_spawn(serverContext_, EchoForever(server_), [](std::exception_ptr) {});
        serverThread_ = std::thread([this] { serverContext_.run(); });
        client_.handshake("127.0.0.1", "/");
        clientThread_ = std::thread([this] { clientContext_.run(); });
    }
    ~ConnectedWebSockets() {
        clientContext_.stop();
        serverContext_.stop();
        clientThread_.join();
        serverThread_.join();
    }
    ConnectedWebSockets(const ConnectedWebSockets&) = delete;

    // Sends a text, and waits until it has come back.
    void CallServer() {
        hasAnswer_ = false;
        asio::co_spawn(clientContext_, SendAndReceive(client_, hasAnswer_), asio::detached);
        while (!hasAnswer_) {
            // Waits without sleeping, because the time to wake up would be measured, too.
        }
    }

private:
    static asio::ip::tcp::socket& TcpSocket(WebSocket& socket) { return socket.next_layer(); }

    asio::io_context clientContext_, serverContext_;
    WebSocket client_{clientContext_}, server_{serverContext_};
    // Keeps the client's thread running between the calls.
    const asio::executor_work_guard<asio::io_context::executor_type> work_ =
        asio::make_work_guard(clientContext_);
    std::atomic<bool> hasAnswer_ = false;
    std::thread clientThread_, serverThread_;
};

// Measures the same exchange of texts over a plain WebSocket, as the baseline for MeasureHubCall().
void MeasureWebSocketCall(benchmark::State& state) {
    ConnectedWebSockets sockets;
    for (auto _ : state) sockets.CallServer();
}
BENCHMARK(MeasureWebSocketCall)->Name("hub call/baseline")->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
