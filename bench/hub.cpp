// A call to a hub and its answer over this machine's own network, beside a bare WebSocket that sends the same
// text back and forth. In both a frame's thread waits while the network's does it.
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

struct Parrot : host::HubHandler {
    bool Accepts(const host::Connection&) override { return true; }
    void OnConnected(host::Connection&) override {}
    void OnDisconnected(host::Connection&) override {}
    std::optional<std::string> Call(host::Connection&, std::string_view, std::string_view,
                                    std::string_view text) override {
        return std::string(text);
    }
};

struct Caller : Object {
    bool answered = false;
    void OnResult(HubProxy&, const HubMessage&, const std::string&) { answered = true; }
};

void Calls(benchmark::State& state) {
    World world([](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
    Parrot parrot;
    host::Timers timers;
    const host::Files files;
    host::Listener server(0);
    server.Start(files, parrot, timers, {.callsPerSecond = 1e9}, [](const std::string&) {});
    HubProxy hub("LobbyHub");
    HubConnection connection("http://127.0.0.1:" + std::to_string(server.Port()) + "/hub", {&hub});
    connection.Open();
    double time = 0;
    while (connection.CurrentState() != HubConnection::State::Connected) world.Frame(time += 1e-6);
    Caller caller;
    for (auto _ : state) {
        caller.answered = false;
        hub.Call("Repeat", {kText}, {&caller, &Caller::OnResult}, {&caller, &Caller::OnResult});
        while (!caller.answered) world.Frame(time += 1e-6);
    }
    connection.Close();
}
BENCHMARK(Calls)->Name("hub call")->UseRealTime()->Unit(benchmark::kMicrosecond);

void Echo(benchmark::State& state) {
    namespace asio = boost::asio;
    namespace beast = boost::beast;
    using Socket = beast::websocket::stream<asio::ip::tcp::socket>;
    using Task = asio::awaitable<void>;
    const auto repeat = [](Socket& socket) -> Task {
        co_await socket.async_accept(asio::use_awaitable);
        for (beast::flat_buffer buffer;; buffer.clear()) {
            co_await socket.async_read(buffer, asio::use_awaitable);
            co_await socket.async_write(buffer.cdata(), asio::use_awaitable);
        }
    };
    const auto call = [](Socket& socket, std::atomic<bool>& answered) -> Task {
        co_await socket.async_write(asio::buffer(kText), asio::use_awaitable);
        beast::flat_buffer buffer;
        co_await socket.async_read(buffer, asio::use_awaitable);
        answered = true;
    };
    asio::io_context here, there;
    asio::ip::tcp::acceptor acceptor(there, {asio::ip::make_address("127.0.0.1"), 0});
    Socket client(here);
    client.next_layer().connect(acceptor.local_endpoint());
    Socket server(acceptor.accept());
    for (Socket* socket : {&client, &server}) socket->next_layer().set_option(asio::ip::tcp::no_delay(true));
    asio::co_spawn(there, repeat(server), [](std::exception_ptr) {});
    std::thread serving([&] { there.run(); });
    client.handshake("127.0.0.1", "/");
    const auto work = asio::make_work_guard(here);
    std::thread calling([&] { here.run(); });

    std::atomic<bool> answered = false;
    for (auto _ : state) {
        answered = false;
        asio::co_spawn(here, call(client, answered), asio::detached);
        while (!answered) {
        }
    }
    for (asio::io_context* each : {&here, &there}) each->stop();
    for (std::thread* each : {&calling, &serving}) each->join();
}
BENCHMARK(Echo)->Name("hub call/baseline")->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
