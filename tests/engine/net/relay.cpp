/*
 * Passes bytes between clients and a server on the loopback address, and disturbs them on request.
 * One thread runs the accept loop and, for each connection it keeps, two coroutines, one per
 * direction. Callers change the plain settings by posting a task to this thread, so these need no
 * lock; the atomic fields are the ones that callers also touch directly. A coroutine looks at the
 * settings after each read, so a change also affects connections that are already open.
 */
#include "tests/engine/net/relay.h"

#include <gtest/gtest.h>
#include <netinet/in.h>

#include <atomic>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <cstring>
#include <map>
#include <random>
#include <set>

#include "engine/net/connections.h"

namespace engine {

using asio::ip::tcp;

// The part of the relay that runs on its own thread.
struct Relay::Work {
    using Socket = std::shared_ptr<tcp::socket>;
    enum class Direction { ToServer, ToClient };

    Task<> Accept() {
        for (;;) {
            const auto client =
                std::make_shared<tcp::socket>(co_await acceptor.async_accept(asio::use_awaitable));
            // The only pointer to the client's socket goes out of scope here, which closes it.
            if (refusesConnections) continue;
            const auto server = std::make_shared<tcp::socket>(io);
            co_await server->async_connect({asio::ip::address_v4::loopback(), serverPort},
                                           asio::use_awaitable);
            client->set_option(tcp::no_delay(true));
            server->set_option(tcp::no_delay(true));
            openSockets.insert({client, server});
            // Numbers start at 1, so the initial 0 in `lastKilled` covers no connection.
            const int connection = ++lastConnection;
            clients[connection] = client;
            asio::co_spawn(io, Forward(connection, client, server, Direction::ToServer), asio::detached);
            asio::co_spawn(io, Forward(connection, server, client, Direction::ToClient), asio::detached);
        }
    }
    // Forwards data in one direction until one of the two sockets is closed, and then closes the other.
    Task<> Forward(int connection, Socket from, Socket to, Direction direction) {
        // The buffer is filled again only after its contents were dealt with, so the pieces keep
        // their order even with random delays.
        std::array<char, 16384> buffer;
        try {
            for (;;) {
                const auto size = co_await from->async_read_some(asio::buffer(buffer), asio::use_awaitable);
                if (maxDelay > maxDelay.zero()) co_await Pause(RandomDelay());
                // Reading goes on, but the data is thrown away, so neither side sees its
                // connection close.
                if (connection <= lastKilled) continue;
                if (direction == Direction::ToServer) {
                    co_await asio::async_write(*to, asio::buffer(buffer, size), asio::use_awaitable);
                } else if (dropsServerData) {
                    droppedBytes += size;
                } else {
                    // The limit counts over all connections. With 30 bytes left and a piece of 50,
                    // 30 are forwarded, 0 remain, and this connection closes.
                    const auto forwarded = std::min(size, bytesUntilClose);
                    if (bytesUntilClose != kNever) bytesUntilClose -= forwarded;
                    const bool closes = bytesUntilClose == 0;
                    // Reset before the write suspends this coroutine; otherwise another connection
                    // could find 0 here and close too.
                    if (closes) bytesUntilClose = kNever;
                    co_await asio::async_write(*to, asio::buffer(buffer, forwarded), asio::use_awaitable);
                    if (closes) throw std::runtime_error("closed by the test");
                }
            }
        } catch (const std::exception&) {
            // Closing both sockets makes the opposite direction's pending read fail, so that
            // coroutine ends here as well. It then finds nothing left to erase or close.
            for (const auto& socket : {from, to}) {
                openSockets.erase(socket);
                boost::system::error_code ignored;
                socket->close(ignored);
            }
        }
    }
    Milliseconds RandomDelay() {
        std::uniform_int_distribution<std::int64_t> distribution(minDelay.count(), maxDelay.count());
        return Milliseconds(distribution(random));
    }

    asio::io_context io{1};
    // Port 0 lets the system choose a free one. The acceptor listens from its construction on, so
    // Port() works before the thread runs.
    tcp::acceptor acceptor{io, {asio::ip::address_v4::loopback(), 0}};
    unsigned short serverPort = 0;
    std::set<Socket> openSockets;
    std::map<int, std::weak_ptr<tcp::socket>> clients;  // by the connection's number
    std::atomic<int> lastConnection = 0;                // number of the newest connection
    std::atomic<int> lastKilled = 0;                    // connections up to this number are dead
    bool refusesConnections = false, dropsServerData = false;
    Milliseconds minDelay{}, maxDelay{};
    std::minstd_rand random;
    std::atomic<std::size_t> droppedBytes = 0;
    static constexpr std::size_t kNever = std::numeric_limits<std::size_t>::max();
    std::size_t bytesUntilClose = kNever;  // how much the server can send until a connection is closed
    std::thread thread;
};

Relay::Relay(unsigned short serverPort) : work_(std::make_unique<Work>()) {
    work_->serverPort = serverPort;
    // Spawned before the thread starts, because `run()` returns at once when there is no work.
    asio::co_spawn(work_->io, work_->Accept(), asio::detached);
    work_->thread = std::thread([io = &work_->io] { io->run(); });
}

Relay::~Relay() {
    work_->io.stop();
    // Posted tasks hold a plain pointer to the `Work`, so the thread must have ended before it is
    // destroyed.
    work_->thread.join();
}

unsigned short Relay::Port() const { return work_->acceptor.local_endpoint().port(); }

void Relay::CloseConnections() {
    asio::post(work_->io, [work = work_.get()] {
        for (const auto& socket : std::exchange(work->openSockets, {})) {
            boost::system::error_code ignored;
            socket->close(ignored);
        }
    });
}

// Besides dropping the data, this makes the operating system ignore the clients' packets. Otherwise it would
// answer keep-alive packets, and the clients wouldn't notice that their connections are dead.
void Relay::KillConnections() {
    // Set here and not in the task, so that data read from now on is dropped without waiting for
    // the task. Later connections get higher numbers and stay alive.
    work_->lastKilled = work_->lastConnection.load();
    asio::post(work_->io, [work = work_.get(), lastKilled = work_->lastKilled.load()] {
        constexpr int kMinHopsLeft = 255;  // no packet has so many, so the system ignores all of them
        for (const auto& [connection, client] : work->clients) {
            const auto socket = client.lock();
            if (!socket || !socket->is_open() || connection > lastKilled) continue;
            if (setsockopt(socket->native_handle(), IPPROTO_IP, IP_MINTTL, &kMinHopsLeft,
                           sizeof kMinHopsLeft) != 0)
                ADD_FAILURE() << "a connection can't be silenced: " << std::strerror(errno);
        }
    });
}

void Relay::CloseAfter(int bytes) {
    asio::post(work_->io,
               [bytes, work = work_.get()] { work->bytesUntilClose = static_cast<std::size_t>(bytes); });
}

void Relay::RefuseConnections(bool on) {
    asio::post(work_->io, [on, work = work_.get()] { work->refusesConnections = on; });
}

void Relay::DropServerData(bool on) {
    if (on) work_->droppedBytes = 0;
    asio::post(work_->io, [on, work = work_.get()] { work->dropsServerData = on; });
}

std::size_t Relay::DroppedBytes() const { return work_->droppedBytes; }

void Relay::SetDelay(std::chrono::milliseconds min, std::chrono::milliseconds max) {
    // Both change in one task, because the random distribution needs a minimum that doesn't exceed
    // the maximum.
    asio::post(work_->io, [=, work = work_.get()] { work->minDelay = min, work->maxDelay = max; });
}

}  // namespace engine
