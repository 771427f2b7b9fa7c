// The game's servers for tests: they answer in the next frame, as far as they have an answer.
//
//     MockHubServer servers;
//     servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0})";
//     ... stage.Frames(1);
//     EXPECT_EQ(servers.sent.back().method, "FUNC_ANS_BUY_ITEM");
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
        std::string hub, method, text;
    };

    std::vector<Request> requests;
    std::map<std::string, std::string> answers;  // by method
    std::set<std::string> failingMethods;        // methods whose calls fail
    std::vector<std::string> connectedUrls;      // addresses
    HubTransport::Query lastQuery;               // of the last one
    bool isReachable = true;                     // otherwise no new connection comes about

    MockHubServer() {
        HubTransport::factory = [this](const std::string& url, const auto& hubs, const auto& with) {
            connectedUrls.push_back(url);
            lastQuery = with;
            return std::make_unique<Transport>(*this, hubs);
        };
    }
    ~MockHubServer() { HubTransport::factory = before_; }
    MockHubServer(const MockHubServer&) = delete;

    void Push(const std::string& hub, const std::string& push, const std::string& json) {
        Deliver(hub,
                {.type = HubTransport::EventType::Message, .hub = hub, .message = {"FUNC_" + push, {json}}});
    }
    // What happens to the connection that carries the hub: Interrupted, Connected, Closed, InvalidData.
    void SendEvent(const std::string& hub, HubTransport::EventType type) { Deliver(hub, {.type = type}); }
    bool IsConnected(const std::string& hub) const { return Find(hub) != nullptr; }

private:
    struct Transport : HubTransport {
        MockHubServer& servers;
        const std::vector<std::string> hubs;
        std::vector<Event> events{{.type = EventType::Negotiated}, {.type = EventType::Connected}};
        bool isBroken = false;
        std::vector<std::function<void()>> waiting;  // until it is mended

        Transport(MockHubServer& servers, std::vector<std::string> hubs)
            : servers(servers), hubs(std::move(hubs)) {
            servers.links_.push_back(this);
            if (!servers.isReachable) events = {{.type = EventType::Closed}};
        }
        ~Transport() override { std::erase(servers.links_, this); }

        void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) override {
            if (isBroken) return waiting.push_back([=, this] { Send(callId, hub, message); });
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
        for (Transport* link : links_)
            if (std::ranges::find(link->hubs, hub) != link->hubs.end()) return link;
        return nullptr;
    }
    void Deliver(const std::string& hub, HubTransport::Event event) {
        Transport* link = Find(hub);
        if (!link) return;
        const auto type = event.type;
        link->events.push_back(std::move(event));
        if (type == HubTransport::EventType::Interrupted || type == HubTransport::EventType::Connected)
            link->isBroken = type == HubTransport::EventType::Interrupted;
        if (!link->isBroken)
            for (const auto& send : std::exchange(link->waiting, {})) send();
    }

    std::vector<Transport*> links_;
    const HubTransport::Factory before_ = HubTransport::factory;
};

}  // namespace engine
