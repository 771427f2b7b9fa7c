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

#include "engine/net/stream.h"

namespace engine {

using asio::ip::tcp;

struct Relay::Work {
    using Socket = std::shared_ptr<tcp::socket>;

    Task<> Accept() {
        for (;;) {
            const auto client =
                std::make_shared<tcp::socket>(co_await acceptor.async_accept(asio::use_awaitable));
            if (refuses) continue;
            const auto other = std::make_shared<tcp::socket>(io);
            co_await other->async_connect({asio::ip::address_v4::loopback(), server}, asio::use_awaitable);
            client->set_option(tcp::no_delay(true));
            other->set_option(tcp::no_delay(true));
            open.insert({client, other});
            const int number = ++connections;
            clients[number] = client;
            asio::co_spawn(io, Pass(number, client, other, false), asio::detached);
            asio::co_spawn(io, Pass(number, other, client, true), asio::detached);
        }
    }
    Task<> Pass(int connection, Socket from, Socket to, bool holds) {
        std::array<char, 16384> bytes;
        try {
            for (;;) {
                const auto size = co_await from->async_read_some(asio::buffer(bytes), asio::use_awaitable);
                if (longest > longest.zero())
                    co_await Pause(Milliseconds(std::uniform_int_distribution<std::int64_t>(
                        shortest.count(), longest.count())(random)));
                if (connection <= lastDead) continue;
                if (holds && holdsBack) {
                    heldBack += size;
                    continue;
                }
                const auto passed = holds ? std::min(size, left) : size;
                const bool cuts = holds && left != kAny && (left -= passed) == 0;
                if (cuts) left = kAny;
                co_await asio::async_write(*to, asio::buffer(bytes, passed), asio::use_awaitable);
                if (cuts) throw std::runtime_error("cut");
            }
        } catch (const std::exception&) {
            for (const auto& socket : {from, to}) {
                open.erase(socket);
                boost::system::error_code ignored;
                socket->close(ignored);
            }
        }
    }

    asio::io_context io{1};
    tcp::acceptor acceptor{io, {asio::ip::address_v4::loopback(), 0}};
    unsigned short server = 0;
    std::set<Socket> open;
    std::map<int, std::weak_ptr<tcp::socket>> clients;  // by connection
    bool refuses = false, holdsBack = false;
    std::atomic<int> connections = 0, lastDead = 0;
    Milliseconds shortest{}, longest{};
    std::minstd_rand random;
    std::atomic<std::size_t> heldBack = 0;
    static constexpr std::size_t kAny = std::numeric_limits<std::size_t>::max();
    std::size_t left = kAny;  // bytes that the server can still send
    std::thread thread;
};

Relay::Relay(unsigned short server) : work_(std::make_unique<Work>()) {
    work_->server = server;
    asio::co_spawn(work_->io, work_->Accept(), asio::detached);
    work_->thread = std::thread([io = &work_->io] { io->run(); });
}

Relay::~Relay() {
    work_->io.stop();
    work_->thread.join();
}

unsigned short Relay::Port() const { return work_->acceptor.local_endpoint().port(); }

void Relay::Cut() {
    asio::post(work_->io, [work = work_.get()] {
        for (const auto& socket : std::exchange(work->open, {})) {
            boost::system::error_code ignored;
            socket->close(ignored);
        }
    });
}

// Nor does the system answer for them any longer.
void Relay::Kill() {
    work_->lastDead = work_->connections.load();
    asio::post(work_->io, [work = work_.get(), last = work_->lastDead.load()] {
        constexpr int kHops = 255;  // what comes with fewer left isn't heard, and everybody sends with fewer
        for (const auto& [number, client] : work->clients) {
            const auto socket = client.lock();
            if (!socket || !socket->is_open() || number > last) continue;
            if (setsockopt(socket->native_handle(), IPPROTO_IP, IP_MINTTL, &kHops, sizeof kHops) != 0)
                ADD_FAILURE() << "a line can't be silenced: " << std::strerror(errno);
        }
    });
}

void Relay::CutAfter(int bytes) {
    asio::post(work_->io, [bytes, work = work_.get()] { work->left = static_cast<std::size_t>(bytes); });
}

void Relay::Refuse(bool on) {
    asio::post(work_->io, [on, work = work_.get()] { work->refuses = on; });
}

void Relay::HoldBack(bool on) {
    if (on) work_->heldBack = 0;
    asio::post(work_->io, [on, work = work_.get()] { work->holdsBack = on; });
}

std::size_t Relay::HeldBack() const { return work_->heldBack; }

void Relay::Delay(std::chrono::milliseconds least, std::chrono::milliseconds most) {
    asio::post(work_->io, [=, work = work_.get()] { work->shortest = least, work->longest = most; });
}

}  // namespace engine
