// A call to a hub and its answer over this machine's own network, beside a bare WebSocket that sends the same
// text back and forth.
#include <benchmark/benchmark.h>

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

struct Parrot : host::Rules {
    bool Admits(const host::Connection&) override { return true; }
    void Came(host::Connection&) override {}
    void Left(host::Connection&) override {}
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
    while (connection.Now() != HubConnection::State::Connected) world.Frame(time += 1e-6);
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
    asio::io_context context;
    asio::ip::tcp::acceptor acceptor(context, {asio::ip::make_address("127.0.0.1"), 0});
    std::thread server([&] {
        Socket socket(acceptor.accept());
        socket.next_layer().set_option(asio::ip::tcp::no_delay(true));
        socket.accept();
        beast::flat_buffer buffer;
        beast::error_code end;
        while (socket.read(buffer, end), !end) {
            socket.write(buffer.data());
            buffer.clear();
        }
    });
    Socket socket(context);
    socket.next_layer().connect(acceptor.local_endpoint());
    socket.next_layer().set_option(asio::ip::tcp::no_delay(true));
    socket.handshake("127.0.0.1", "/");
    beast::flat_buffer buffer;
    for (auto _ : state) {
        socket.write(asio::buffer(kText));
        socket.read(buffer);
        buffer.clear();
    }
    socket.close(beast::websocket::close_code::normal);
    server.join();
}
BENCHMARK(Echo)->Name("hub call/baseline")->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
