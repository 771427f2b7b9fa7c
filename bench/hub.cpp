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
#include "host/http_server.h"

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

// A local server with a hub, which is its interface for remote calls over the SignalR protocol, and a client
// that is connected to it.
class ConnectedHub : public Object {
public:
    ConnectedHub() {
        constexpr double kUnlimitedCalls = 1e9;  // per second
        server_.Start(noFiles_, echoHandler_, timers_, {.callsPerSecond = kUnlimitedCalls},
                      [](const std::string&) {});
        const std::string url = "http://127.0.0.1:" + std::to_string(server_.Port()) + "/hub";
        connection_ = std::make_unique<HubConnection>(url, std::vector<HubProxy*>{&hub_});
        connection_->Open();
        while (connection_->CurrentState() != HubConnection::State::Connected) RunFrame();
    }
    ~ConnectedHub() { connection_->Close(); }

    // Sends a text to the server, and runs frames until the server has sent it back.
    void CallServer() {
        hasAnswer_ = false;
        // Failures count as answers, too, because otherwise the loop would never end.
        hub_.Call("Repeat", {kText}, {this, &ConnectedHub::OnAnswer}, {this, &ConnectedHub::OnAnswer});
        while (!hasAnswer_) RunFrame();
    }

private:
    void OnAnswer(HubProxy&, const HubMessage&, const std::string&) { hasAnswer_ = true; }

    void RunFrame() {
        // Many frames pass until an answer comes. With frames of normal length, the world's clock would run
        // far ahead of the real time.
        constexpr double kFrameSeconds = 1e-6;
        time_ += kFrameSeconds;
        world_.RunFrame(time_);
    }

    World world_{[](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); }};
    double time_ = 0;
    EchoHandler echoHandler_;
    host::Timers timers_;
    const host::Files noFiles_;
    host::HttpServer server_{0};  // chooses a free port
    HubProxy hub_{"LobbyHub"};
    std::unique_ptr<HubConnection> connection_;
    bool hasAnswer_ = false;
};

// Measures a remote call to a local server, until its answer has come.
void MeasureHubCall(benchmark::State& state) {
    ConnectedHub hub;
    for (auto _ : state) hub.CallServer();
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
        ConnectTcpSockets();
        asio::co_spawn(serverContext_, EchoForever(server_), [](std::exception_ptr) {});
        serverThread_ = std::thread([this] { serverContext_.run(); });
        // Blocks until the server has answered, so the server's thread has to run already.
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
    void ConnectTcpSockets() {
        constexpr int kAnyFreePort = 0;
        asio::ip::tcp::acceptor acceptor(serverContext_, {asio::ip::make_address("127.0.0.1"), kAnyFreePort});
        TcpSocket(client_).connect(acceptor.local_endpoint());
        TcpSocket(server_) = acceptor.accept();
        for (WebSocket* socket : {&client_, &server_})
            TcpSocket(*socket).set_option(asio::ip::tcp::no_delay(true));  // sends small texts at once
    }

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
