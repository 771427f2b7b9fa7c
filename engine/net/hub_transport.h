// Carries the calls and messages of a HubConnection: a WebSocket with its thread, or a mock in tests.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace engine {

struct HubMessage {
    std::string method;
    std::vector<std::string> arguments;
    bool isUnreliable = false;  // is lost if the connection breaks; others are sent again
};

// Events and messages hold only numbers and texts, so that one thread can hand them over to another.
class HubTransport {
public:
    enum class EventType {
        Negotiated,   // the server has answered the first request; the connection follows
        Connected,    // for the first time or again
        Interrupted,  // the connection has broken, and is being restored
        Closed,       // for good; `text` says why, or is empty if the server has ended it without a reason
        InvalidData,  // the server has sent something that can't be understood
        Result,       // of a call
        Failure,      // of a call
        Message,      // to a hub
        OtherMessage  // to no hub; `text` holds its JSON
    };
    struct Event {
        EventType type;
        std::uint64_t callId = 0;  // of a result or a failure
        std::string text = {};     // a result, an error, or a message to no hub
        std::string hub = {};      // that `message` is for
        HubMessage message = {};
    };
    using Query = std::map<std::string, std::string>;
    using Factory = std::function<std::unique_ptr<HubTransport>(
        const std::string& url, const std::vector<std::string>& hubs, const Query&)>;

    static std::unique_ptr<HubTransport> OpenWebSocket(const std::string& url,
                                                       const std::vector<std::string>& hubs,
                                                       const Query& query);
    static Factory factory;  // OpenWebSocket, unless a test has replaced it

    virtual ~HubTransport() = default;  // closes the connection
    // While the connection is interrupted, the message waits.
    virtual void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) = 0;
    virtual std::vector<Event> TakeEvents() = 0;  // since the last call
};

}  // namespace engine
