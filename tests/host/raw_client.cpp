/*
 * Speaks HTTP and WebSocket framing by hand over loopback TCP connections. RawSocket buffers what
 * it receives, so that a read can stop right after a header or a byte count and leave the rest for
 * the next one. RawClient negotiates a token, upgrades a connection, checks the first message and
 * requests the start, in this order; only then can calls be made. HandleFrame sorts incoming
 * frames into the latest answer and a queue of pushes, so that Call and ReadPush can wait without
 * losing what the other needs.
 */
#include "tests/host/raw_client.h"

#include <arpa/inet.h>
#include <poll.h>
#include <simdjson.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>

namespace {

constexpr int kTimeout = 10'000, kPollInterval = 100;  // milliseconds
constexpr int kClose = 8, kPing = 9, kPong = 10;       // types of WebSocket frames

// Only quotes and backslashes are escaped: {"RN":1} becomes "{\"RN\":1}". The text must not
// contain line breaks or other control characters.
std::string ToJsonString(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        out += c;
    }
    return out + "\"";
}

}  // namespace

RawSocket::RawSocket(int port) : handle_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(handle_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        throw std::runtime_error("no server listens on this port");
}

RawSocket::~RawSocket() { close(handle_); }

void RawSocket::Send(const std::string& bytes) {
    for (std::size_t sent = 0; sent < bytes.size();) {
        // send may take only a part, hence the loop. Without MSG_NOSIGNAL, writing to a closed
        // connection would raise SIGPIPE and end the whole test program.
        const auto count = send(handle_, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL);
        if (count <= 0) return;  // the other side has closed the connection
        sent += count;
    }
}

bool RawSocket::Fill() {
    pollfd ready{handle_, POLLIN, 0};
    int polls = kTimeout / kPollInterval;  // while the machine is suspended, only one of them times out
    while (polls > 0 && poll(&ready, 1, kPollInterval) <= 0) --polls;
    if (polls == 0) throw std::runtime_error("no data arrives");
    char bytes[65536];
    // 0 is an orderly end and a negative count an error. Both return false, which callers treat as
    // the end of the connection.
    const auto count = recv(handle_, bytes, sizeof bytes, 0);
    if (count > 0) buffer_.append(bytes, count);
    return count > 0;
}

std::string RawSocket::ReadTo(const std::string& end) {
    // The whole buffer is searched again after each Fill, because `end` may be split between two
    // receives.
    while (buffer_.find(end) == buffer_.npos)
        if (!Fill()) throw std::runtime_error("the connection has ended");
    return Read(buffer_.find(end) + end.size());
}

std::string RawSocket::Read(std::size_t count) {
    while (buffer_.size() < count)
        if (!Fill()) throw std::runtime_error("the connection has ended");
    std::string taken = buffer_.substr(0, count);
    buffer_.erase(0, count);
    return taken;
}

// Never returns false: if the other side stays silent but connected, Fill throws after ten
// seconds.
bool RawSocket::IsClosed() {
    while (Fill()) {
    }
    return true;
}

std::string RawClient::Get(int port, const std::string& target) {
    RawSocket socket(port);
    socket.Send("GET " + target + " HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n\r\n");
    std::string head = socket.ReadTo("\r\n\r\n");
    // Header names may come in any case. In lower case, one search finds them; 16 is the length of
    // "content-length: ".
    for (char& c : head) c = static_cast<char>(tolower(c));
    const std::size_t length = head.find("content-length: ");
    const std::string body = length == head.npos ? "" : socket.Read(std::stoul(head.substr(length + 16)));
    // "http/1.1 " has 9 characters, so the three digits of the status start at index 9.
    return head.substr(9, 3) == "200" ? body : head.substr(9, 3);
}

RawClient::RawClient(int port, const std::string& hub, const std::string& query) : port_(port), hub_(hub) {
    const std::string parameters =
        "&clientProtocol=1.5&connectionData=%5B%7B%22name%22%3A%22" + hub + "%22%7D%5D" + query;
    const std::string answer = Get(port, "/hub/negotiate?x=1" + parameters);
    simdjson::dom::parser parser;
    simdjson::dom::element json;
    if (parser.parse(answer).get(json)) throw std::runtime_error("refused: " + answer);
    // A missing token throws here. So does a refusal: Get then returns just the status, such as
    // "400", which parses as a plain number without fields.
    suffix_ =
        "?transport=webSockets&connectionToken=" + std::string(std::string_view(json["ConnectionToken"])) +
        parameters;

    socket_ = std::make_unique<RawSocket>(port);
    socket_->Send("GET /hub/connect" + suffix_ +
                  "&tid=3 HTTP/1.1\r\nHost: 127.0.0.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                  "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nSec-WebSocket-Version: 13\r\n\r\n");
    const std::string head = socket_->ReadTo("\r\n\r\n");
    // The expected value is derived from the fixed Sec-WebSocket-Key above, as the protocol
    // prescribes. Whoever changes the key must change both.
    if (head.find(" 101 ") == head.npos || head.find("s3pPLMBiTxaQ9kYGzzhZRbK+xOo=") == head.npos)
        throw std::runtime_error("no WebSocket: " + head);
    // If the server closes the connection instead, ReadFrame returns "", which doesn't parse and
    // ends here, too.
    if (parser.parse(ReadFrame()).get(json) || json["S"].get_int64().value_unsafe() != 1)
        throw std::runtime_error("no first message");
    if (Get(port, "/hub/start" + suffix_).find("started") == std::string::npos)
        throw std::runtime_error("not started");
}

// Also tells the server after DropConnection, since Get opens its own connection. Exceptions must
// not leave a destructor, and the server may be gone by now.
RawClient::~RawClient() {
    try {
        Get(port_, "/hub/abort" + suffix_);
    } catch (const std::exception&) {
    }
}

void RawClient::SendFrame(const std::string& text, int type) {
    std::string frame(1, static_cast<char>(0x80 | type));
    if (text.size() < 126) {
        // The top bit announces a mask. For 300 bytes, this byte is 0x80 | 126, followed by 0x01
        // 0x2c; above 65535 bytes, it holds 127 and eight bytes follow.
        frame += static_cast<char>(0x80 | text.size());
    } else {
        const bool isLong = text.size() > 65535;
        frame += static_cast<char>(0x80 | (isLong ? 127 : 126));
        for (int shift = isLong ? 56 : 8; shift >= 0; shift -= 8)
            frame += static_cast<char>(text.size() >> shift & 0xff);
    }
    // The protocol demands a mask from clients, but its value is free, so a constant will do.
    const std::string mask = "\x12\x34\x56\x78";
    frame += mask;
    for (std::size_t i = 0; i < text.size(); ++i) frame += static_cast<char>(text[i] ^ mask[i % 4]);
    socket_->Send(frame);
}

std::string RawClient::ReadFrame() {
    std::string text;
    for (;;) {
        const std::string head = socket_->Read(2);
        std::size_t length = head[1] & 0x7f;
        if (length >= 126) {
            std::size_t size = 0;
            // The highest byte comes first: 0x01 0x2c gives 1 << 8 | 44 = 300. The unsigned type
            // keeps bytes from 0x80 on from turning negative.
            for (const unsigned char byte : socket_->Read(length == 126 ? 2 : 8)) size = size << 8 | byte;
            length = size;
        }
        const int type = head[0] & 0x0f;
        const std::string payload = socket_->Read(length);
        if (type == kClose) return "";
        if (type == kPing) {
            SendFrame(payload, kPong);
            continue;
        }
        if (type == kPong) continue;
        text += payload;
        // The top bit marks the last frame of a message. Until it is set, the parts are joined in
        // `text`.
        if (head[0] & 0x80) return text;
    }
}

void RawClient::HandleFrame(const std::string& frame) {
    if (frame.empty()) throw std::runtime_error("the server has closed the connection");
    simdjson::dom::parser parser;
    const simdjson::dom::element json = parser.parse(frame);
    std::string_view text;
    // get returns an error code, so `!` means that the field was found. A frame can hold an answer
    // and pushes at once.
    if (!json["I"].get(text)) {
        answered_ = std::stoi(std::string(text));
        result_ = json["R"].get(text) ? "" : std::string(text);
    }
    simdjson::dom::array messages;
    if (json["M"].get(messages)) return;
    for (const auto& message : messages) {
        const std::string_view method = message["M"], argument = message["A"].at(0);
        if (std::string_view(message["H"]) != hub_) throw std::runtime_error("a push for another hub");
        // Drops "FUNC_", so that FUNC_SYNC_DIE is stored as "SYNC_DIE {...}".
        pushes_.push_back(std::string(method.substr(5)) + " " + std::string(argument));
    }
}

// Send has raised calls_, so calls_ - 1 is this call's number. Answers to earlier Sends are passed
// over, and pushes stay queued for ReadPush.
std::string RawClient::Call(const std::string& method, const std::string& json) {
    Send(method, json);
    while (answered_ != calls_ - 1) HandleFrame(ReadFrame());
    return result_;
}

void RawClient::Send(const std::string& method, const std::string& json) {
    SendFrame("{\"H\":\"" + hub_ + "\",\"M\":\"FUNC_" + method + "\",\"A\":[" + ToJsonString(json) +
              "],\"I\":" + std::to_string(calls_++) + "}");
}

std::string RawClient::ReadPush() {
    // Each arriving frame restarts the ten seconds in Fill, so keep-alive messages could prolong
    // the wait forever without this second limit.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(3 * kTimeout);
    while (pushes_.empty()) {
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error("only keep-alive messages arrive");
        HandleFrame(ReadFrame());
    }
    const std::string push = pushes_.front();
    pushes_.pop_front();
    return push;
}

// Calls a method that doesn't exist. Every message that was sent before has arrived when its answer does.
bool RawClient::HasNoPush() {
    Call("ANS_NOTHING", "{}");
    return pushes_.empty();
}
