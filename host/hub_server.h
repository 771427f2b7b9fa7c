// Carries calls and pushes between clients and the rules. A connection that breaks can be taken up again
// for a while, and then misses nothing.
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

class HubServer {
public:
    HubServer(std::string path, HubHandler& rules, Timers& timers, Limits limits, Log log);
    ~HubServer();

    // `step` is what follows the hubs' path: "negotiate", "start", "abort", ...
    engine::HttpResponse Answer(const std::string& step, const engine::UrlQuery& query);

    // Answers whether this request for a WebSocket is in order. If so, Serve it.
    bool Knows(const std::string& step, const engine::UrlQuery& query) const;
    engine::Task<> Serve(std::shared_ptr<engine::HttpServerConnection> connection, engine::UrlQuery query);

private:
    friend class ClientConnection;
    using LinePtr = std::shared_ptr<ClientConnection>;

    engine::HttpResponse Negotiate(engine::UrlQuery query);
    void Beat();
    void End(LinePtr line);
    engine::Task<> Listen(LinePtr line, std::shared_ptr<engine::WebSocket> socket);
    engine::Task<> Take(LinePtr line, std::string_view text);

    const std::string path_;
    HubHandler& rules_;
    Timers& timers_;
    Timers::Id nextBeat_;
    const Limits limits_;
    const Log log_;
    std::unordered_map<std::string, LinePtr> lines_;       // by token
    std::deque<std::weak_ptr<ClientConnection>> offered_;  // the oldest first
    simdjson::dom::parser parser_;
    std::weak_ptr<void> worker_;           // one at a time
    engine::asio::thread_pool slowly_{1};  // for what would hold everybody up; ends before all that it uses
};

}  // namespace host
