// The game's servers for tests: they answer in the next frame, as far as they have an answer.
//
//     HubStandIn servers;
//     servers.answers["FUNC_ANS_BUY_ITEM"] = R"({"RS":0})";
//     ... stage.Frames(1);
//     EXPECT_EQ(servers.sent.back().method, "FUNC_ANS_BUY_ITEM");
#pragma once

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "engine/net/hub_link.h"

namespace engine {

// While it lives, HubLink::dial makes Link objects that talk to this object instead of a socket. A
// Link records calls in `sent` and queues events, which its owner collects with Take; Push and Say
// queue further events from the test's side. Links keep a reference to this object and use it even
// in their destructor, so it must outlive them.
class HubStandIn {
public:
    struct Sent {
        std::string hub, method, text;
    };

    std::vector<Sent> sent;
    std::map<std::string, std::string> answers;  // by method
    std::set<std::string> failing;               // methods whose calls fail
    std::vector<std::string> dialled;            // addresses
    HubLink::Query query;                        // of the last one
    bool reachable = true;                       // otherwise no new connection comes about

    HubStandIn() {
        HubLink::dial = [this](const std::string& url, const auto& hubs, const auto& with) {
            dialled.push_back(url);
            query = with;
            return std::make_unique<Link>(*this, hubs);
        };
    }
    ~HubStandIn() { HubLink::dial = before_; }
    HubStandIn(const HubStandIn&) = delete;

    void Push(const std::string& hub, const std::string& push, const std::string& json) {
        // Push("Lobby", "X", json) arrives as method FUNC_X with json as its one argument. If no
        // link carries the hub, the message is lost.
        Tell(hub, {.news = HubLink::News::Message, .hub = hub, .message = {"FUNC_" + push, {json}}});
    }
    // What happens to the connection that carries the hub: Dropped, Up, Down, Broken.
    void Say(const std::string& hub, HubLink::News news) { Tell(hub, {.news = news}); }
    // Tells whether a Link with the hub exists, not whether it is up: a dropped or unreachable one
    // counts until it is destroyed.
    bool Connected(const std::string& hub) const { return Find(hub) != nullptr; }

private:
    struct Link : HubLink {
        HubStandIn& servers;
        const std::vector<std::string> hubs;
        std::vector<Event> events{{.news = News::Negotiated}, {.news = News::Up}};
        bool isBroken = false;
        std::vector<std::function<void()>> waiting;  // until it is mended

        Link(HubStandIn& servers, std::vector<std::string> hubs) : servers(servers), hubs(std::move(hubs)) {
            servers.links_.push_back(this);
            if (!servers.reachable) events = {{.news = News::Down}};
        }
        ~Link() override { std::erase(servers.links_, this); }

        void Send(std::uint64_t call, const std::string& hub, const HubMessage& message) override {
            // Neither recorded nor answered while the link is broken. The lambda holds copies, so
            // the call can be repeated once the caller's arguments are gone.
            if (isBroken) return waiting.push_back([=, this] { Send(call, hub, message); });
            servers.sent.push_back(
                {hub, message.method, message.arguments.empty() ? "" : message.arguments[0]});
            const auto answer = servers.answers.find(message.method);
            // A method in both `failing` and `answers` fails. One in neither gets no event, so its
            // call stays open.
            if (servers.failing.contains(message.method))
                events.push_back({.news = News::Failure, .call = call, .text = "refused"});
            else if (answer != servers.answers.end())
                events.push_back({.news = News::Result, .call = call, .text = answer->second});
        }
        std::vector<Event> Take() override { return std::exchange(events, {}); }
    };

    Link* Find(const std::string& hub) const {
        for (Link* link : links_)
            if (std::ranges::find(link->hubs, hub) != link->hubs.end()) return link;
        return nullptr;
    }
    void Tell(const std::string& hub, HubLink::Event event) {
        Link* link = Find(hub);
        if (!link) return;
        const auto news = event.news;
        link->events.push_back(std::move(event));
        // Other news leaves the state as it was. Calls held back run after the event is queued:
        // Dropped, a call, then Up gives the events Dropped, Up, Result in that order.
        if (news == HubLink::News::Dropped || news == HubLink::News::Up)
            link->isBroken = news == HubLink::News::Dropped;
        if (!link->isBroken)
            for (const auto& send : std::exchange(link->waiting, {})) send();
    }

    std::vector<Link*> links_;
    // Initialised before the constructor's body replaces the dial, so it holds the former one.
    const HubLink::Dial before_ = HubLink::dial;
};

}  // namespace engine
