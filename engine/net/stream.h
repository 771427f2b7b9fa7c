// Connections as the network's own threads see them: HTTP and web sockets, encrypted or not. The templates
// behind them take the compiler half a minute: stream.cpp keeps them to itself.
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
using Task = asio::awaitable<T>;
using Milliseconds = std::chrono::milliseconds;

Task<> Pause(Milliseconds time);

// What went wrong, without where in the libraries it did.
std::string Reason(const std::exception& error);

// ---- to a server ----

// Its certificate doesn't hold yet, or no longer. Mostly it is this machine's date that is wrong.
struct Untimely : std::runtime_error {
    using runtime_error::runtime_error;
};

// What has come of a file whose connection broke: the next request asks for the rest.
struct HttpPart {
    std::string tag;  // the server's name for these contents
    std::string bytes;
};

// A connection on which one request follows another.
class HttpLine {
public:
    // Refuses a server whose certificate isn't in order, and an unencrypted way to another machine.
    static Task<HttpLine> To(Url server, NetSettings settings);
    HttpLine(HttpLine&&) noexcept;
    HttpLine& operator=(HttpLine&&) noexcept;
    ~HttpLine();

    // `grows` hears how much of the file is here, up to 1.
    Task<HttpAnswer> Ask(std::string method, std::string target, std::size_t largest, Milliseconds wait,
                         HttpPart* part = nullptr, std::function<void(float)> grows = {});
    bool Leads(const Url& url) const;                  // and the server hasn't hung up
    bool Silent() const;                               // nothing came on the last request
    std::chrono::steady_clock::duration Idle() const;  // since the last answer
    void Close();

private:
    struct State;
    explicit HttpLine(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

// One request on a connection of its own.
Task<HttpAnswer> AskOnce(std::string method, std::string url, std::size_t largest, NetSettings settings);

// ---- both ways ----

class WebSocket {
public:
    struct Terms {
        Milliseconds opening;  // may take so long
        Milliseconds silence;  // ends it; 0: it may last
        bool asks;             // in the middle of a silence, whether somebody is there
        std::size_t longest;   // message
    };
    struct Refused : std::runtime_error {
        Refused(const std::string& why, int status) : runtime_error(why), status(status) {}
        int status;
    };
    struct TooLong : std::runtime_error {
        using runtime_error::runtime_error;
    };

    // Only a line, until it is opened.
    static Task<std::shared_ptr<WebSocket>> To(Url server, NetSettings settings);
    virtual Task<> Open(Url place, Terms terms) = 0;

    virtual ~WebSocket() = default;
    // The next message, which stays until the one after it is read. Throws once the connection is over.
    virtual Task<std::string_view> Read() = 0;
    // One after the other: `done` hears whether it is out.
    virtual void Write(std::shared_ptr<const std::string> text, std::function<void(bool)> done) = 0;
    virtual void EndAfter(Milliseconds silence) = 0;  // from now on, in place of the terms'
    virtual void Close() = 0;                         // without a word
    virtual bool HasGone() const = 0;                 // whoever is at the other end, also if nobody reads
};

// ---- from a client ----

// Who has come to a port of this machine, and what he asks there.
class Visitor {
public:
    struct Request {
        std::string method, target;
        std::map<std::string, std::string> headers;  // names in lower case
        bool wantsSocket, stays;                     // the latter after the answer
    };

    virtual ~Visitor() = default;
    virtual std::string Address() const = 0;
    // None once he has gone; throws at what is no request.
    virtual Task<std::optional<Request>> Next() = 0;
    // The answer's first line and what it says of its contents; an empty line ends it.
    virtual Task<> Send(std::string_view text, std::string_view more = {}) = 0;
    // After a request that wants one; leaves nothing to do here.
    virtual Task<std::shared_ptr<WebSocket>> Switch(WebSocket::Terms terms) = 0;
    virtual void Close() = 0;
};

class Port {
public:
    // Throws if it is taken. 0: any free one. `certificate`: a chain and its key (PEM), for https.
    // `patience`: how long somebody may take for a request, or for reading an answer.
    Port(asio::io_context& io, unsigned short number, const std::string& certificate, Milliseconds patience);
    ~Port();
    unsigned short Number() const;
    std::string Address() const;  // "127.0.0.1:8400"
    Task<std::shared_ptr<Visitor>> Accept();

private:
    struct State;
    std::unique_ptr<State> state_;
};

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
