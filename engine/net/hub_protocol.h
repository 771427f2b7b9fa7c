// What client and server of a hub connection say to each other, as text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/core/fields.h"
#include "engine/net/hub_link.h"

namespace engine {

// The server's answer to "negotiate". Times are in seconds.
struct HubOffer {
    std::string Url;  // the hubs' path on that server
    std::string ConnectionToken;
    std::string ConnectionId;
    double KeepAliveTimeout = 20;   // silence for so long means that the connection is dead
    double DisconnectTimeout = 30;  // for so long it can be taken up again
    double ConnectionTimeout = 110;
    bool TryWebSockets = true;
    std::string ProtocolVersion = "1.5";
    double TransportConnectTimeout = 5;
    double LongPollDelay = 0;
    // Beyond the usual protocol: after a break clients may send again what wasn't answered. The server knows
    // the numbers of the calls that it has had, answers them, and does nothing twice.
    bool TakesCallsAgain = false;

    HAS_FIELDS(HubOffer)
};

// Both readers throw at a text that isn't right in every part.

// From the server: messages, and how the connection stands.
struct HubFrame {
    std::string cursor;  // where to go on after a break; empty: as before
    std::string groups;
    std::string farewell;          // why the server ends the connection
    bool begins = false;           // the first one
    bool ends = false;             // the last one
    bool asksToDialAgain = false;  // the connection shall be made anew
    std::vector<HubLink::Event> events;

    static HubFrame Read(std::string_view text);
};

// From a client.
struct HubCall {
    std::string hub;
    std::string method;
    std::vector<std::string> arguments;
    std::string number;

    static HubCall Read(std::string_view text);
    static std::string Write(std::uint64_t number, const std::string& hub, const HubMessage& message);
};

}  // namespace engine
