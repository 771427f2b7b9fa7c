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

class HubServer {
public:
    HubServer(std::string path, HubHandler& handler, Timers& timers, Limits limits, Log log);
    ~HubServer();

    // Answers a request for "negotiate", "start", "abort" or "ping", which is what follows the hubs' path.
    engine::HttpResponse Answer(const std::string& step, const engine::UrlQuery& query);

    // Whether this is a valid request for a WebSocket, which Serve() can handle.
    bool CanServe(const std::string& step, const engine::UrlQuery& query) const;
    engine::Task<> Serve(std::shared_ptr<engine::HttpServerConnection> connection, engine::UrlQuery query);

private:
    friend class ClientConnection;
    using ClientPtr = std::shared_ptr<ClientConnection>;

    engine::HttpResponse Negotiate(engine::UrlQuery query);
    void LimitUnopened(const ClientPtr& newClient);
    ClientPtr FindClient(const engine::UrlQuery& query) const;
    void SendKeepAlives();
    void Remove(ClientPtr client);

    engine::Task<> ReadMessages(ClientPtr client, std::shared_ptr<engine::WebSocket> socket);
    void OnSocketClosed(const ClientPtr& client, int socketNumber);

    engine::Task<> HandleMessage(ClientPtr client, std::string_view text);
    engine::Task<> RunCall(ClientPtr client, engine::HubCall call);
    bool TryCall(ClientConnection& client, const engine::HubCall& call,
                 std::function<std::string()>& backgroundWork);
    engine::Task<bool> RunInBackground(ClientPtr client, std::function<std::string()> work);

    const std::string path_;
    HubHandler& handler_;
    Timers& timers_;
    Timers::Id nextKeepAlive_;
    const Limits limits_;
    const Log log_;
    std::unordered_map<std::string, ClientPtr> clients_;    // by connection token
    std::deque<std::weak_ptr<ClientConnection>> unopened_;  // the oldest first; some may be open by now
    simdjson::dom::parser parser_;
    std::weak_ptr<void> runningWork_;                // expired if backgroundThread_ is free
    engine::asio::thread_pool backgroundThread_{1};  // the last member, because its work uses the others
};

}  // namespace host
