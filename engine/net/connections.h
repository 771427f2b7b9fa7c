// HTTP and WebSocket connections, encrypted or not, for code that runs on a network thread. Only
// connections.cpp includes Boost's templates for HTTP and WebSockets, because they take long to compile.
#pragma once

#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <semaphore>
#include <string>
#include <thread>

#include "engine/net/http.h"
#include "engine/net/net_settings.h"
#include "engine/net/url.h"

namespace engine {

namespace asio = boost::asio;

template <class T = void>
using Task = asio::awaitable<T>;  // the return type of coroutines on the network thread
using Milliseconds = std::chrono::milliseconds;

// Suspends the calling coroutine for this time, while its thread runs other coroutines.
Task<> Pause(Milliseconds time);

// The error's message without the source location that Boost adds to it.
std::string ErrorText(const std::exception& error);

// ---- clients ----

// The server's certificate has expired or isn't valid yet. The usual reason is that this machine's clock is
// wrong.
struct CertificateDateError : std::runtime_error {
    using runtime_error::runtime_error;
};

// The beginning of a file whose download was interrupted. The next request asks only for the missing bytes.
struct PartialFile {
    std::string etag;  // the server's id for this version of the file
    std::string bytes;
};

// A connection to an HTTP server. It can be used for several requests, one after the other.
class HttpConnection {
public:
    // Throws if the server's certificate isn't valid, or if data would leave this machine unencrypted.
    static Task<HttpConnection> Open(Url server, NetSettings settings);
    HttpConnection(HttpConnection&&) noexcept;
    HttpConnection& operator=(HttpConnection&&) noexcept;
    ~HttpConnection();

    // Throws if the connection breaks, if the server sends nothing for `idleTimeout`, or if the body is
    // larger than `maxSize`. With a `partialFile`, the download continues after the loaded part; if the
    // connection breaks, the received bytes are added to `partialFile`. `onProgress` receives the downloaded
    // fraction of the file.
    Task<HttpResponse> Request(std::string method, std::string target, std::size_t maxSize,
                               Milliseconds idleTimeout, PartialFile* partialFile = nullptr,
                               std::function<void(float)> onProgress = {});
    bool CanBeReusedFor(const Url& url) const;  // whether this is an open connection to the URL's server
    bool HasResponseBegun() const;  // whether any part of the response to the last request has arrived
    std::chrono::steady_clock::duration IdleTime() const;  // the time since the last response
    void Close();

private:
    struct State;
    explicit HttpConnection(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

// Sends one request over a new connection.
Task<HttpResponse> RequestOnce(std::string method, std::string url, std::size_t maxSize,
                               NetSettings settings);

// ---- clients and servers ----

class WebSocket {
public:
    struct Options {
        Milliseconds handshakeTimeout;
        // If the other side is silent for this time, the connection is closed. 0 means never.
        Milliseconds idleTimeout;
        // Whether pings are sent after half the idle timeout. The other side has to answer pings, so it's
        // silent only if the connection is dead.
        bool sendsPings;
        std::size_t maxMessageSize;  // bytes
    };
    struct HandshakeRefused : std::runtime_error {
        HandshakeRefused(const std::string& reason, int status) : runtime_error(reason), status(status) {}
        int status;  // the HTTP status of the server's response
    };
    struct MessageTooLong : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // Connects to the server. Before messages can be exchanged, Handshake has to be called.
    static Task<std::shared_ptr<WebSocket>> ConnectSocket(Url server, NetSettings settings);
    virtual Task<> Handshake(Url url, Options options) = 0;

    virtual ~WebSocket() = default;
    // Returns the next message, which is valid until the next call. Throws once the connection is closed.
    virtual Task<std::string_view> Read() = 0;
    // Sends a message, and calls `onSent` with whether that has succeeded. The next message may only be
    // written after `onSent` has been called.
    virtual void Write(std::shared_ptr<const std::string> text, std::function<void(bool)> onSent) = 0;
    virtual void SetIdleTimeout(Milliseconds timeout) = 0;
    virtual void Close() = 0;                 // at once, without WebSocket's closing message
    virtual bool IsDisconnected() const = 0;  // also works while no Read() is running
};

// ---- servers ----

// A client's connection to a port of this machine.
class HttpServerConnection {
public:
    struct Request {
        std::string method, target;
        std::map<std::string, std::string> headers;  // by name, in lower case
        bool isWebSocketUpgrade;
        bool keepsAlive;  // the client may send its next request over the same connection
    };

    virtual ~HttpServerConnection() = default;
    virtual std::string ClientAddress() const = 0;
    // Returns null once the client has closed the connection. Throws if the request isn't valid HTTP.
    virtual Task<std::optional<Request>> ReadRequest() = 0;
    // Sends a response at once or in several pieces. `head` contains the status line, the headers and the
    // empty line after them. Only the first piece has a head.
    virtual Task<> Send(std::string_view head, std::string_view body = {}) = 0;
    // Answers a request whose `isWebSocketUpgrade` is set. Afterwards only the WebSocket can be used.
    virtual Task<std::shared_ptr<WebSocket>> UpgradeToWebSocket(WebSocket::Options options) = 0;
    virtual void Close() = 0;
};

// Accepts connections to a port of this machine.
class HttpListener {
public:
    // Throws if another program uses the port; 0 means any free port. `certificate` holds a certificate chain
    // and its private key as PEM; if it's empty, connections aren't encrypted. `timeout` is the time that a
    // client has for sending a request or receiving a response.
    HttpListener(asio::io_context& io, unsigned short port, const std::string& certificate,
                 Milliseconds timeout);
    ~HttpListener();
    unsigned short Port() const;
    std::string Address() const;  // "127.0.0.1:8400"
    Task<std::shared_ptr<HttpServerConnection>> Accept();

private:
    struct State;
    std::unique_ptr<State> state_;
};

// The thread on which all connections to servers run. When its last owner releases it, running
// operations get a short time to finish, and then the thread ends.
class NetThread {
public:
    static std::shared_ptr<NetThread> Instance();  // starts the thread if it isn't running

    NetThread();
    ~NetThread();
    asio::io_context& Io() { return io_; }

private:
    asio::io_context io_{1};
    asio::executor_work_guard<asio::io_context::executor_type> work_ = asio::make_work_guard(io_);
    std::binary_semaphore isFinished_{0};
    std::thread thread_;
};

}  // namespace engine
