// Stands in for the game's servers in tests. Calls get their answer in the next frame, if the test has set
// one.
//
//     MockHubServer servers;
//     servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0})";
//     ... stage.RunFrames(1);
//     EXPECT_EQ(servers.requests.back().method, "FUNC_ANS_BUY_ITEM");
#pragma once

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/net/hub_transport.h"

namespace engine {

class MockHubServer {
public:
    struct Request {
        std::string hub, method, text;  // the text is the first argument, as JSON
    };

    std::vector<Request> requests;
    std::map<std::string, std::string> answers;  // by method
    std::set<std::string> failingMethods;        // methods whose calls fail
    std::vector<std::string> connectedUrls;      // addresses of all connections so far
    HubTransport::Query lastQuery;               // the query of the last connection
    bool isReachable = true;                     // otherwise new connections fail

    MockHubServer() {
        HubTransport::factory = [this](const std::string& url, const auto& hubs, const auto& query) {
            connectedUrls.push_back(url);
            lastQuery = query;
            return std::make_unique<Transport>(*this, hubs);
        };
    }
    ~MockHubServer() { HubTransport::factory = oldFactory_; }
    MockHubServer(const MockHubServer&) = delete;

    // Sends a message that the client hasn't asked for. `name` is without "FUNC_".
    void Push(const std::string& hub, const std::string& name, const std::string& json) {
        Deliver(hub,
                {.type = HubTransport::EventType::Message, .hub = hub, .message = {"FUNC_" + name, {json}}});
    }
    // Changes the state of the hub's connection: Interrupted, Connected, Closed or InvalidData.
    void SendEvent(const std::string& hub, HubTransport::EventType type) { Deliver(hub, {.type = type}); }
    bool IsConnected(const std::string& hub) const { return Find(hub) != nullptr; }

private:
    // The client's end of a connection. One connection can carry several hubs.
    struct Transport : HubTransport {
        MockHubServer& servers;
        const std::vector<std::string> hubs;
        std::vector<Event> events{{.type = EventType::Negotiated}, {.type = EventType::Connected}};
        bool isInterrupted = false;
        std::vector<std::function<void()>> delayedCalls;  // are sent once the connection works again

        Transport(MockHubServer& servers, std::vector<std::string> hubs)
            : servers(servers), hubs(std::move(hubs)) {
            servers.connections_.push_back(this);
            if (!servers.isReachable) events = {{.type = EventType::Closed}};
        }
        ~Transport() override { std::erase(servers.connections_, this); }

        void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) override {
            if (isInterrupted) return delayedCalls.push_back([=, this] { Send(callId, hub, message); });
            servers.requests.push_back(
                {hub, message.method, message.arguments.empty() ? "" : message.arguments[0]});
            const auto answer = servers.answers.find(message.method);
            if (servers.failingMethods.contains(message.method))
                events.push_back({.type = EventType::Failure, .callId = callId, .text = "refused"});
            else if (answer != servers.answers.end())
                events.push_back({.type = EventType::Result, .callId = callId, .text = answer->second});
        }
        std::vector<Event> TakeEvents() override { return std::exchange(events, {}); }
    };

    Transport* Find(const std::string& hub) const {
        for (Transport* connection : connections_)
            if (std::ranges::find(connection->hubs, hub) != connection->hubs.end()) return connection;
        return nullptr;
    }
    void Deliver(const std::string& hub, HubTransport::Event event) {
        Transport* connection = Find(hub);
        if (!connection) return;
        const auto type = event.type;
        connection->events.push_back(std::move(event));
        if (type == HubTransport::EventType::Interrupted) connection->isInterrupted = true;
        if (type == HubTransport::EventType::Connected) connection->isInterrupted = false;
        if (connection->isInterrupted) return;
        const auto delayedCalls = std::exchange(connection->delayedCalls, {});
        for (const auto& send : delayedCalls) send();
    }

    std::vector<Transport*> connections_;
    const HubTransport::Factory oldFactory_ = HubTransport::factory;
};

}  // namespace engine
