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
    bool isUnreliable = false;  // the message is lost if the connection breaks; others are sent again
};

// Events and messages hold only numbers and texts, so that one thread can hand them over to another.
class HubTransport {
public:
    enum class EventType {
        Negotiated,    // the server has answered the first request; the connection follows
        Connected,     // the connection is open, for the first time or again
        Interrupted,   // the connection has broken, and is being restored
        Closed,        // the connection has ended; `text` says why, unless the server gave no reason
        InvalidData,   // the server has sent something that can't be understood
        Result,        // a call has succeeded
        Failure,       // a call has failed
        Message,       // the server calls a method of a hub
        NonHubMessage  // the server has sent something else; `text` holds it as JSON
    };
    struct Event {
        EventType type;
        std::uint64_t callId = 0;  // only for Result and Failure
        std::string text = {};     // a call's result, an error, or a NonHubMessage
        std::string hub = {};      // the hub that `message` is for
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
    // Sends a call to the server. While the connection is interrupted, the call waits.
    virtual void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) = 0;
    virtual std::vector<Event> TakeEvents() = 0;  // returns all events since the last call
};

}  // namespace engine
