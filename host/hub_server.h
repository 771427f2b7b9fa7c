// Carries calls and messages between clients and the game's rules. A client whose connection breaks can
// reconnect for a while, and loses nothing.
#pragma once

#include <simdjson.h>

#include <boost/asio/thread_pool.hpp>
#include <deque>
#include <unordered_map>

#include "engine/net/connections.h"
#include "engine/net/hub_protocol.h"
#include "host/connection.h"
#include "host/limits.h"
#include "host/timers.h"

namespace host {

class ClientConnection;

// Lets one coroutine at a time use something. The holder has a token, and releases the lock by destroying it.
// Unlike a flag, that is safe for coroutines that end after the lock was destroyed.
class CoroutineLock {
public:
    bool IsFree() const { return token_.expired(); }
    std::shared_ptr<void> Acquire() {
        const auto token = std::make_shared<char>();
        token_ = token;
        return token;
    }

private:
    std::weak_ptr<void> token_;
};

class HubServer {
public:
    HubServer(std::string path, HubHandler& handler, Timers& timers, ServerSettings settings, Log log);
    ~HubServer();

    // `endpoint` is the last part of the URL's path: "negotiate", "start", "abort" or "ping".
    engine::HttpResponse HandleRequest(const std::string& endpoint, const engine::UrlQuery& query);

    // Whether this is a valid request for a WebSocket, which ServeWebSocket() can handle.
    bool CanServeWebSocket(const std::string& endpoint, const engine::UrlQuery& query) const;
    engine::Task<> ServeWebSocket(std::shared_ptr<engine::HttpServerConnection> connection,
                                  engine::UrlQuery query);

private:
    friend class ClientConnection;
    using ClientPtr = std::shared_ptr<ClientConnection>;

    engine::HttpResponse Negotiate(engine::UrlQuery query);
    void ScheduleRemovalUnlessOpened(const ClientPtr& newClient);
    ClientPtr FindClient(const engine::UrlQuery& query) const;
    void SendKeepAlives();
    void Remove(ClientPtr client);

    static engine::Task<> WaitForRunningCall(ClientPtr client);
    void StartUsingSocket(const ClientPtr& client, const std::shared_ptr<engine::WebSocket>& socket);
    engine::Task<> ReadMessages(ClientPtr client, std::shared_ptr<engine::WebSocket> socket);
    bool ResumeOrRemove(const ClientPtr& client, std::uint64_t lastReceivedMessage);
    engine::Task<> UpgradeAndReadMessages(ClientPtr client,
                                          std::shared_ptr<engine::HttpServerConnection> connection,
                                          int socketNumber);
    void RemoveUnlessReconnected(const ClientPtr& client);

    // What RunHandlerOnce() has achieved. If the call isn't answered yet, its handler has to run again.
    enum class CallOutcome { Answered, RetryLater, RetryAfterBackgroundWork };
    struct CallResult {
        CallOutcome outcome = CallOutcome::RetryLater;
        std::function<std::string()> backgroundWork = {};  // only for RetryAfterBackgroundWork
    };

    double CountCallAndGetDelay(ClientConnection& client);
    std::optional<engine::HubCall> ParseCallOrClose(ClientConnection& client, std::string_view text);
    engine::Task<> HandleMessage(ClientPtr client, std::string_view text);
    engine::Task<> RunCall(ClientPtr client, engine::HubCall call);
    CallResult RunHandlerOnce(ClientConnection& client, const engine::HubCall& call);
    engine::Task<bool> RunInBackgroundIfConnected(ClientPtr client, std::function<std::string()> work);

    const std::string path_;
    HubHandler& handler_;
    Timers& timers_;
    Timers::Id nextKeepAlive_;
    const ServerSettings settings_;
    const Log log_;
    std::unordered_map<std::string, ClientPtr> clients_;    // by connection token
    std::deque<std::weak_ptr<ClientConnection>> unopened_;  // the oldest first; some may be open by now
    simdjson::dom::parser parser_;
    CoroutineLock backgroundLock_;  // for backgroundThread_
    // The last member, so that it is destroyed first, and its work never uses destroyed members.
    engine::asio::thread_pool backgroundThread_{1};
};

}  // namespace host
