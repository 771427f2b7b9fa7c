// Connections as the network's own threads see them. Beast's headers take long to compile: few .cpp files
// include this one, and no header does.
#pragma once

#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>
#include <chrono>
#include <functional>
#include <memory>
#include <semaphore>
#include <string>
#include <thread>

#include "engine/net/http.h"
#include "engine/net/net_settings.h"
#include "engine/net/url.h"

namespace engine {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = boost::beast::http;

template <class T = void>
using Task = asio::awaitable<T>;
using Milliseconds = std::chrono::milliseconds;

// TCP, encrypted or not.
class Stream {
public:
    using executor_type = beast::tcp_stream::executor_type;

    explicit Stream(const asio::any_io_executor& executor)
        : tcp_(std::make_unique<beast::tcp_stream>(executor)) {}
    explicit Stream(asio::ip::tcp::socket socket)
        : tcp_(std::make_unique<beast::tcp_stream>(std::move(socket))) {}

    // Refuses a server whose certificate isn't in order, and an unencrypted way to another machine.
    Task<> Connect(Url url, NetSettings settings);
    Task<> Accept(std::shared_ptr<asio::ssl::context> certificate);

    // How long the next things may take in all; then they fail.
    void Allow(Milliseconds time) { tcp_->expires_after(time); }
    void AllowForEver() { tcp_->expires_never(); }
    void Close() { tcp_->close(); }

    executor_type get_executor() const { return tcp_->get_executor(); }

    template <class Buffers, class Token>
    auto async_read_some(const Buffers& buffers, Token&& token) {
        if (secure_) return secure_->async_read_some(buffers, std::forward<Token>(token));
        return tcp_->async_read_some(buffers, std::forward<Token>(token));
    }
    template <class Buffers, class Token>
    auto async_write_some(const Buffers& buffers, Token&& token) {
        if (secure_) return secure_->async_write_some(buffers, std::forward<Token>(token));
        return tcp_->async_write_some(buffers, std::forward<Token>(token));
    }
    friend void beast_close_socket(Stream& stream) { stream.Close(); }
    template <class Token>
    friend void async_teardown(beast::role_type role, Stream& stream, Token&& token) {
        using beast::websocket::async_teardown;
        async_teardown(role, stream.tcp_->socket(), std::forward<Token>(token));
    }

private:
    using Secure = asio::ssl::stream<beast::tcp_stream&>;

    std::unique_ptr<beast::tcp_stream> tcp_;
    std::shared_ptr<asio::ssl::context> context_;
    std::unique_ptr<Secure> secure_;
};

using WebSocket = beast::websocket::stream<Stream>;

// What has come of a file whose connection broke: the next request asks for the rest.
struct HttpPart {
    std::string tag;  // the server's name for these contents
    std::string bytes;
};

// A connection on which one request follows another.
class HttpLine {
public:
    HttpLine(Url server, Stream stream) : server_(std::move(server)), stream_(std::move(stream)) {
        buffer_.reserve(64 * 1024);  // as much is read at once; on its own it takes 512 bytes
    }

    // `grows` hears how much of the file is here, up to 1.
    Task<HttpAnswer> Ask(http::verb verb, std::string target, std::size_t largest, Milliseconds wait,
                         HttpPart* part = nullptr, std::function<void(float)> grows = {});
    bool Leads(const Url& url) const { return keeps_ && server_.SameServer(url); }
    bool Silent() const { return silent_; }  // nothing came on the last request
    void Close() { stream_.Close(); }

private:
    Url server_;
    Stream stream_;
    beast::flat_buffer buffer_;
    bool keeps_ = true;
    bool silent_ = true;
};

// What went wrong, without where in the libraries it did.
std::string Reason(const std::exception& error);

// One request on a connection of its own.
Task<HttpAnswer> AskOnce(http::verb verb, std::string url, std::size_t largest, NetSettings settings);

// The thread on which all connections of this program live. It ends with the last who holds it, and
// gives what is still being sent a moment to get out.
class NetThread {
public:
    static std::shared_ptr<NetThread> Now();

    NetThread();
    ~NetThread();
    asio::io_context& Io() { return io_; }

private:
    asio::io_context io_{1};
    asio::executor_work_guard<asio::io_context::executor_type> work_ = asio::make_work_guard(io_);
    std::binary_semaphore done_{0};
    std::thread thread_;
};

}  // namespace engine
