// The JSON texts that client and server of a hub connection exchange.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/core/fields.h"
#include "engine/net/hub_transport.h"

namespace engine {

// The server's answer to the first request, "negotiate". Times are in seconds.
struct NegotiateResponse {
    std::string Url;  // the path under which the server offers its hubs
    std::string ConnectionToken;
    std::string ConnectionId;
    double KeepAliveTimeout = 20;   // if the server is silent for this time, the connection is dead
    double DisconnectTimeout = 30;  // how long a broken connection can still be restored
    double ConnectionTimeout = 110;
    bool TryWebSockets = true;
    std::string ProtocolVersion = "1.5";
    double TransportConnectTimeout = 5;
    double LongPollDelay = 0;
    // An extension of the protocol: the server recognises calls that it has received before. After an
    // interruption, the client can send all calls again that have no answer yet, and the server executes none
    // of them twice.
    bool TakesCallsAgain = false;

    HAS_FIELDS(NegotiateResponse)
};

// A text that a server sends: messages, results of calls, and changes of the connection.
struct HubPacket {
    // To restore a connection, the client sends the last message id and groups token that it has received. If
    // they are empty in a packet, they haven't changed.
    std::string messageId;    // the position of this packet in all that the server has sent
    std::string groupsToken;  // the groups to which this client belongs, encoded by the server

    std::string closeReason;
    bool isTransportInitialised = false;  // whether the client can request "start"
    bool closesConnection = false;        // the server ends the connection for good
    bool requestsReconnect = false;       // the client shall restore the connection over a new socket
    std::vector<HubTransport::Event> events;

    static HubPacket Parse(std::string_view text);  // throws if any part of the text is invalid
};

// A text that a client sends: the call of a method.
struct HubCall {
    std::string hub;
    std::string method;
    std::vector<std::string> arguments;
    std::string id;  // given by the client, and repeated in the answer

    static HubCall Parse(std::string_view text);  // throws if any part of the text is invalid
    static std::string ToJson(std::uint64_t id, const std::string& hub, const HubMessage& message);
};

}  // namespace engine
