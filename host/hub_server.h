// Carries calls and pushes between clients and the rules. A connection that breaks can be taken up again
// for a while, and then misses nothing.
#pragma once

#include <simdjson.h>

#include <unordered_map>

#include "engine/net/hub_protocol.h"
#include "engine/net/stream.h"
#include "host/connection.h"
#include "host/limits.h"
#include "host/timers.h"

namespace host {

class HubLine;

class HubServer {
public:
    using Request = engine::http::request<engine::http::string_body>;

    HubServer(std::string path, Rules& rules, Timers& timers, Limits limits, Log log);
    ~HubServer();

    // `step` is what follows the hubs' path: "negotiate", "start", "abort", ...
    engine::HttpAnswer Answer(const std::string& step, const engine::UrlQuery& query);

    // Answers whether this request for a WebSocket is in order. If so, Serve it.
    bool Knows(const std::string& step, const engine::UrlQuery& query) const;
    engine::Task<> Serve(engine::Stream stream, Request request);

private:
    friend class HubLine;
    using LinePtr = std::shared_ptr<HubLine>;

    engine::HttpAnswer Negotiate(engine::UrlQuery query);
    void Beat();
    void End(LinePtr line);
    void Take(HubLine& line, std::string_view text);

    const std::string path_;
    Rules& rules_;
    Timers& timers_;
    Timers::Id nextBeat_;
    const Limits limits_;
    const Log log_;
    std::unordered_map<std::string, LinePtr> lines_;  // by token
    simdjson::dom::parser parser_;
};

}  // namespace host
