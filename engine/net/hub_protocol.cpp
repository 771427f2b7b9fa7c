#include "engine/net/hub_protocol.h"

#include <simdjson.h>

#include <charconv>
#include <optional>

namespace engine {

FIELDS(HubOffer, void, Url, ConnectionToken, ConnectionId, KeepAliveTimeout, DisconnectTimeout,
       ConnectionTimeout, TryWebSockets, ProtocolVersion, TransportConnectTimeout, LongPollDelay, TakesCallsAgain)

namespace {

using News = HubLink::News;
using simdjson::dom::array;
using simdjson::dom::element;

simdjson::dom::object Parse(std::string_view text) {
    static thread_local simdjson::dom::parser parser;
    return parser.parse(text.data(), text.size());
}

std::string Text(const element& value) { return std::string(std::string_view(value)); }

// A text as it is, anything else as JSON.
std::string Plain(const element& value) { return value.is_string() ? Text(value) : simdjson::minify(value); }

std::vector<std::string> Arguments(const element& list) {
    std::vector<std::string> arguments;
    for (const auto& argument : array(list)) arguments.push_back(Plain(argument));
    return arguments;
}

std::uint64_t CallNumber(const element& value) {
    if (value.is_uint64()) return value.get_uint64();
    const std::string_view text = value;
    std::uint64_t number = 0;
    const auto end = text.data() + text.size();
    if (std::from_chars(text.data(), end, number).ptr != end) throw JsonError("an answer to no call");
    return number;
}

HubLink::Event ReadMessage(const element& message) {
    if (!message.is_object() || message["H"].error())
        return {.news = News::Other, .text = simdjson::minify(message)};
    return {.news = News::Message,
            .hub = Text(message["H"]),
            .message = {Text(message["M"]), Arguments(message["A"])}};
}

}  // namespace

HubFrame HubFrame::Read(std::string_view text) {
    HubFrame frame;
    std::optional<std::uint64_t> call;
    HubLink::Event answer{.news = News::Result};
    for (const auto& [key, value] : Parse(text)) {
        if (key == "C") {
            frame.cursor = Text(value);
        } else if (key == "G") {
            frame.groups = Text(value);
        } else if (key == "S") {
            frame.begins = true;
        } else if (key == "D") {
            frame.ends = true;
        } else if (key == "T") {
            frame.asksToDialAgain = true;
        } else if (key == "I") {
            call = CallNumber(value);
        } else if (key == "R") {
            answer.text = Plain(value);
        } else if (key == "E") {
            answer = {.news = News::Failure, .text = Plain(value)};
        } else if (key == "M") {
            for (const auto& message : array(value)) frame.events.push_back(ReadMessage(message));
        }
    }
    if (call) {
        answer.call = *call;
        frame.events.push_back(std::move(answer));
    } else if (answer.news == News::Failure) {  // not about a call: about the whole connection
        frame.ends = true;
        frame.farewell = answer.text;
    }
    return frame;
}

HubCall HubCall::Read(std::string_view text) {
    const auto json = Parse(text);
    return {Text(json["H"]), Text(json["M"]), Arguments(json["A"]), Plain(json["I"])};
}

std::string HubCall::Write(std::uint64_t number, const std::string& hub, const HubMessage& message) {
    std::string text = "{\"H\":";
    WriteText(hub, text);
    text += ",\"M\":";
    WriteText(message.method, text);
    text += ",\"A\":";
    WriteField<std::vector<std::string>>(&message.arguments, text);
    return text + ",\"I\":" + std::to_string(number) + "}";
}

}  // namespace engine
