#include "engine/net/hub_protocol.h"

#include <simdjson.h>

#include <charconv>
#include <optional>

namespace engine {

FIELDS(NegotiateResponse, void, Url, ConnectionToken, ConnectionId, KeepAliveTimeout, DisconnectTimeout,
       ConnectionTimeout, TryWebSockets, ProtocolVersion, TransportConnectTimeout, LongPollDelay,
       TakesCallsAgain)

namespace {

using EventType = HubTransport::EventType;
using simdjson::dom::array;
using simdjson::dom::element;

simdjson::dom::object ParseObject(std::string_view text) {
    static thread_local simdjson::dom::parser parser;
    return parser.parse(text.data(), text.size());
}

// Throws if the value is no string.
std::string ReadString(const element& value) { return std::string(std::string_view(value)); }

// Returns a string's text without quotes, and any other value as JSON.
std::string ReadAny(const element& value) {
    return value.is_string() ? ReadString(value) : simdjson::minify(value);
}

// Throws if the value is no array.
array ReadArray(const element& value) { return array(value); }

std::vector<std::string> ReadArguments(const element& list) {
    std::vector<std::string> arguments;
    for (const auto& argument : ReadArray(list)) arguments.push_back(ReadAny(argument));
    return arguments;
}

// The id may be a number or a string of digits.
std::uint64_t ReadCallId(const element& value) {
    if (value.is_uint64()) return value.get_uint64();
    const std::string_view text = value;
    std::uint64_t id = 0;
    const auto end = text.data() + text.size();
    if (std::from_chars(text.data(), end, id).ptr != end) throw JsonError("an answer has an invalid call id");
    return id;
}

// Reads a message from the server. Normally it calls a method of a hub: "H" is the hub, "M" the method, and
// "A" the list of arguments.
HubTransport::Event ReadMessage(const element& message) {
    const bool isForHub = message.is_object() && !message["H"].error();
    if (!isForHub) return {.type = EventType::NonHubMessage, .text = simdjson::minify(message)};
    return {.type = EventType::Message,
            .hub = ReadString(message["H"]),
            .message = {ReadString(message["M"]), ReadArguments(message["A"])}};
}

// Reads a key that concerns the whole connection, and ignores unknown keys. The server only sends "S", "D"
// and "T" when they are true.
void ReadConnectionState(HubPacket& packet, std::string_view key, const element& value) {
    if (key == "C") {
        packet.messageId = ReadString(value);
    } else if (key == "G") {
        packet.groupsToken = ReadString(value);
    } else if (key == "S") {
        packet.isTransportInitialised = true;
    } else if (key == "D") {
        packet.closesConnection = true;
    } else if (key == "T") {
        packet.requestsReconnect = true;
    }
}

}  // namespace

// Reads what the server has sent in the SignalR protocol: messages in "M", or the answer to a call. An answer
// has the call's id in "I", and an error in "E" or a result in "R", unless the method returns nothing.
HubPacket HubPacket::Parse(std::string_view text) {
    HubPacket packet;
    std::optional<std::uint64_t> callId;
    bool hasError = false;
    std::string resultOrError;
    for (const auto& [key, value] : ParseObject(text)) {
        if (key == "M") {
            for (const auto& message : ReadArray(value)) packet.events.push_back(ReadMessage(message));
        } else if (key == "I") {
            callId = ReadCallId(value);
        } else if (key == "R") {
            resultOrError = ReadAny(value);
        } else if (key == "E") {
            resultOrError = ReadAny(value);
            hasError = true;
        } else {  // for example the id of the message, which a reconnect needs
            ReadConnectionState(packet, key, value);
        }
    }
    if (callId) {
        const EventType type = hasError ? EventType::Failure : EventType::Result;
        packet.events.push_back({.type = type, .callId = *callId, .text = std::move(resultOrError)});
    } else if (hasError) {  // concerns the whole connection, not a call
        packet.closesConnection = true;
        packet.closeReason = std::move(resultOrError);
    }
    return packet;
}

HubCall HubCall::Parse(std::string_view text) {
    const auto json = ParseObject(text);
    return {.hub = ReadString(json["H"]),
            .method = ReadString(json["M"]),
            .arguments = ReadArguments(json["A"]),
            .id = ReadAny(json["I"])};
}

std::string HubCall::ToJson(std::uint64_t id, const std::string& hub, const HubMessage& message) {
    std::string json = "{\"H\":";
    WriteJsonString(hub, json);
    json += ",\"M\":";
    WriteJsonString(message.method, json);
    json += ",\"A\":";
    WriteField<std::vector<std::string>>(&message.arguments, json);
    return json + ",\"I\":" + std::to_string(id) + "}";
}

}  // namespace engine
