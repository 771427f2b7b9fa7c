#include "host/hub_server.h"

#include <boost/asio/use_awaitable.hpp>
#include <charconv>
#include <random>

#include "engine/core/text.h"
#include "host/resend_buffer.h"

namespace host {

using namespace engine;

namespace {

constexpr std::size_t kMaxUnopened = 2000;  // connections that clients have negotiated, but not opened
constexpr Milliseconds kHandshakeTimeout{10'000}, kPollInterval{10}, kRetryInterval{200};
constexpr std::string_view kProtocolVersions[] = {"1.2", "1.3", "1.4", "1.5", "2.0", "2.1"};

// Returns a name for a connection that nobody can guess: 32 hexadecimal digits.
std::string RandomToken() {
    static std::random_device random;
    std::string token;
    for (int i = 0; i < 4; ++i) {
        char digits[9];
        std::snprintf(digits, sizeof digits, "%08x", random());
        token += digits;
    }
    return token;
}

// Returns 0 if the text isn't a number.
std::uint64_t ReadNumber(std::string_view text) {
    std::uint64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Creates the answer that tells a client how to open its new connection, and how long it can be silent or
// broken.
NegotiateResponse DescribeConnection(const std::string& path, const std::string& token,
                                     const std::string& protocolVersion, const Limits& limits) {
    NegotiateResponse response;
    response.Url = path;
    response.ConnectionToken = token;
    response.ConnectionId = RandomToken();
    response.KeepAliveTimeout = limits.connectionTimeout;
    response.DisconnectTimeout = limits.reconnectTimeout;
    response.TakesCallsAgain = true;  // after a reconnect: see ClientConnection::IsRepeated()
    const bool isKnownVersion = std::ranges::count(kProtocolVersions, protocolVersion) > 0;
    if (isKnownVersion) response.ProtocolVersion = protocolVersion;
    return response;
}

// Reads the hubs that a client wants to use, from a JSON text like [{"name":"LobbyHub"}]. Throws
// simdjson_error if it isn't one.
std::vector<std::string> ReadHubNames(simdjson::dom::parser& parser, const std::string& json) {
    std::vector<std::string> names;
    for (const auto& hub : simdjson::dom::array(parser.parse(json)))
        names.push_back(ToLower(std::string_view(hub["name"])));
    return names;
}

Task<std::string> RunWork(std::function<std::string()> work) { co_return work(); }

}  // namespace

// A client's connection. It survives the loss of its socket for a while, and continues when the client opens
// another one.
class ClientConnection : public Connection, public std::enable_shared_from_this<ClientConnection> {
public:
    using Socket = std::shared_ptr<WebSocket>;
    using Message = ResendBuffer::Message;

    ClientConnection(HubServer& server, std::string token)
        : token(std::move(token)), server_(server), allowedCalls_(2 * server.limits_.callsPerSecond) {
        lastReceived = server.timers_.Now();
    }

    // Sends a message that isn't an answer. If a call is running, the message waits for its end, unless it is
    // BeforeAnswer.
    void Push(std::string_view hub, std::string_view method, std::string_view text,
              Delivery delivery) override {
        const bool isUnreliable = delivery == Delivery::Unreliable;
        const bool isSlow = !socket || buffer_.QueuedBytes() > server_.limits_.maxUnsentBytes / 4;
        if (isUnreliable && isSlow) return;
        // In the protocol, H is the hub, M the method, and A the list of its arguments.
        std::string json = "{\"H\":";
        WriteText(hub, json);
        json += ",\"M\":";
        WriteText(method, json);
        json += ",\"A\":[";
        WriteText(text, json);
        json += "]}";
        Message message{.json = std::move(json), .isUnreliable = isUnreliable};
        if (isInCall_ && delivery != Delivery::BeforeAnswer)
            pushesAfterAnswer_.push_back(std::move(message));
        else
            Send(std::move(message));
    }
    // Ends the connection for good. The client is told the reason (E in the protocol) in a last frame, unless
    // another one is still being sent.
    void Close(const std::string& reason) override {
        if (isClosed) return;
        isClosed = true;
        lastFrame_ = "{\"E\":";
        WriteText(reason, lastFrame_);
        lastFrame_ += '}';
        if (isSending_)
            socket->Close();  // the client may never read the frame that is being sent
        else
            SendNextFrame();
    }

    // ---- calls ----

    // A handler can run several times, until it answers: see RunInBackground() and RetryLater.
    void BeginCall() { isInCall_ = true; }
    void InterruptCall() {
        isInCall_ = false;
        for (auto& push : std::exchange(pushesAfterAnswer_, {})) Send(std::move(push));
    }
    // Sends the answer of a call, and after it the messages that its handler has sent meanwhile.
    void EndCall(std::string_view id, const std::optional<std::string>& result) {
        // In the protocol, I is the id of the call, and R its result.
        std::string json = "\"I\":";
        WriteText(id, json);
        if (result) {
            json += ",\"R\":";
            WriteText(*result, json);
        }
        Send({.json = std::move(json), .isAnswer = true, .call = ReadNumber(id)});
        InterruptCall();
    }

    // Registers a call, and returns whether the client has sent it before, on a socket that broke. Such a
    // call isn't run again, because its answer is in the buffer, or will be.
    bool IsRepeated(std::string_view callId) {
        const ResendBuffer::CallState state = buffer_.OnCall(ReadNumber(callId));
        if (state == ResendBuffer::CallState::AnswerLost) Close("an answer is lost");
        return state != ResendBuffer::CallState::New;
    }
    void ForgetCall(std::string_view callId) { buffer_.ForgetCall(ReadNumber(callId)); }

    // Counts a call, and returns for how many seconds it has to wait. A client may send twice the calls of a
    // second at once. More of them are delayed, but the client isn't disconnected, because its calls may also
    // have piled up while the server was busy.
    double CountCall(double now) {
        const double rate = server_.limits_.callsPerSecond;
        const double pause = OnDataReceived(now);
        allowedCalls_ = std::min(allowedCalls_ + pause * rate, 2 * rate) - 1;
        return std::max(0.0, -allowedCalls_ / rate);
    }

    // ---- sockets ----

    void SendKeepAlive() {
        needsKeepAlive_ = true;
        SendNextFrame();
    }

    // To be called before a new socket is used. Returns false if messages are lost that the client hasn't
    // received.
    bool Resume(std::uint64_t lastReceivedMessage) {
        DropSocket();
        return buffer_.Resume(lastReceivedMessage);
    }
    void UseSocket(Socket newSocket) {
        socket = std::move(newSocket);
        disconnectedAt.reset();
        SendNextFrame();
    }
    void DropSocket() {
        if (socket) {
            socket->Close();
            disconnectedAt = server_.timers_.Now();
        }
        socket = nullptr;
        isSending_ = false;
    }

    const std::string token;
    Socket socket;                   // null while the connection is broken
    int socketCount = 0;             // how many sockets the connection has had
    bool wasOpened = false;          // has had a socket
    bool isKnownToHandler = false;   // HubHandler::OnConnected() was called
    bool isClosed = false;           // the client can't reconnect
    bool isHandlingMessage = false;  // the next one has to wait, so that calls run in their order

private:
    // Queues a message. If the client reads so slowly that too many are waiting, its connection is closed,
    // because they would fill the memory.
    void Send(Message message) {
        if (isClosed) return;
        buffer_.Add(std::move(message));
        if (buffer_.QueuedBytes() > server_.limits_.maxUnsentBytes) {
            server_.log_("a client reads too slowly, its connection is closed");
            Close("too slow");
        }
        SendNextFrame();
    }

    // Sends one frame at a time. The next one follows when this one has been written.
    void SendNextFrame() {
        if (isSending_ || !socket) return;
        std::string frame = NextFrame();
        if (frame.empty()) return;
        isSending_ = true;
        socket->Write(std::make_shared<const std::string>(std::move(frame)),
                      [self = shared_from_this(), usedSocket = socket.get()](bool isSent) {
                          if (isSent && usedSocket == self->socket.get()) self->OnFrameSent();
                      });
    }

    // Returns "" if there is nothing to send.
    std::string NextFrame() {
        if (!firstFrame_.empty()) return std::exchange(firstFrame_, {});
        if (isClosed) return std::exchange(lastFrame_, {});
        const bool needsKeepAlive = std::exchange(needsKeepAlive_, false);
        std::string frame = buffer_.NextFrame();
        return frame.empty() && needsKeepAlive ? "{}" : frame;
    }

    // A connection that was closed sends one last frame, which tells the client the reason.
    void OnFrameSent() {
        isSending_ = false;
        buffer_.OnFrameSent();
        const bool wasLastFrame = isClosed && lastFrame_.empty();
        if (wasLastFrame)
            socket->Close();
        else
            SendNextFrame();
    }

    HubServer& server_;
    ResendBuffer buffer_;
    std::vector<Message> pushesAfterAnswer_;
    std::string firstFrame_ = R"({"C":"0","S":1,"M":[]})", lastFrame_;  // each is empty once it is sent
    bool isInCall_ = false;  // a handler is running, and the messages that it sends wait for its answer
    bool isSending_ = false, needsKeepAlive_ = false;
    double allowedCalls_;  // how many calls the client may send at once; negative if it has sent too many
};

HubServer::HubServer(std::string path, HubHandler& handler, Timers& timers, Limits limits, Log log)
    : path_(std::move(path)), handler_(handler), timers_(timers), limits_(limits), log_(std::move(log)) {
    SendKeepAlives();
}

HubServer::~HubServer() { timers_.Cancel(nextKeepAlive_); }

void HubServer::SendKeepAlives() {
    for (const auto& [token, client] : std::unordered_map(clients_)) client->SendKeepAlive();
    nextKeepAlive_ = timers_.After(limits_.keepAliveInterval, [this] { SendKeepAlives(); });
}

// ---- opening connections ----

// Finds a client's connection by the token in its URL. Returns null if there is no such connection.
HubServer::ClientPtr HubServer::FindClient(const UrlQuery& query) const {
    const auto token = query.find("connectionToken");
    if (token == query.end()) return nullptr;
    const auto client = clients_.find(token->second);
    return client == clients_.end() ? nullptr : client->second;
}

// The protocol opens a connection in three steps: "negotiate" creates it, then comes the WebSocket, see
// Serve(), and then "start".
HttpResponse HubServer::Answer(const std::string& step, const UrlQuery& query) {
    if (step == "negotiate") return Negotiate(query);
    if (step == "ping") return {.status = 200, .body = "{\"Response\":\"pong\"}"};
    const ClientPtr client = FindClient(query);
    if (!client) return {.status = 404};
    if (step == "start") return {.status = 200, .body = "{\"Response\":\"started\"}"};
    if (step != "abort") return {.status = 404};
    Remove(client);
    return {.status = 200};
}

// Creates a connection, which the client opens with its next request. The query names the hubs that the
// client wants to use. What else it contains, like the player's language, is kept for the hubs.
HttpResponse HubServer::Negotiate(UrlQuery query) {
    // Some parameters are stored in accounts, which are JSON and must be valid text.
    const auto isValidText = [](const auto& parameter) { return simdjson::validate_utf8(parameter.second); };
    if (!std::ranges::all_of(query, isValidText)) return {.status = 400};
    const auto client = std::make_shared<ClientConnection>(*this, RandomToken());
    try {
        client->hubs = ReadHubNames(parser_, query["connectionData"]);
    } catch (const simdjson::simdjson_error&) {
        return {.status = 400};
    }
    const std::string version = query["clientProtocol"];
    for (const char* protocolParameter : {"connectionData", "clientProtocol", "_"})
        query.erase(protocolParameter);
    client->query = std::move(query);
    if (!handler_.Accepts(*client)) return {.status = 403};
    clients_[client->token] = client;
    LimitUnopened(client);

    const NegotiateResponse response = DescribeConnection(path_, client->token, version, limits_);
    return {.status = 200, .body = ToJson(response)};
}

// Removes the new connection if the client doesn't open it in time, and the oldest unopened one if there are
// too many.
void HubServer::LimitUnopened(const ClientPtr& newClient) {
    unopened_.push_back(newClient);
    while (unopened_.size() > kMaxUnopened) {
        const ClientPtr oldest = unopened_.front().lock();
        if (oldest && !oldest->wasOpened) Remove(oldest);
        unopened_.pop_front();
    }
    timers_.After(limits_.reconnectTimeout, [this, weak = std::weak_ptr(newClient)] {
        const ClientPtr client = weak.lock();
        if (client && !client->wasOpened) Remove(client);
    });
}

bool HubServer::CanServe(const std::string& step, const UrlQuery& query) const {
    const ClientPtr client = FindClient(query);
    if (!client || client->isClosed) return false;
    return step == (client->wasOpened ? "reconnect" : "connect");
}

// ---- sockets ----

// Upgrades an HTTP connection to a WebSocket, and handles its messages until it breaks or is replaced.
Task<> HubServer::Serve(std::shared_ptr<HttpServerConnection> connection, UrlQuery query) {
    const ClientPtr client = clients_.at(query.at("connectionToken"));
    const bool isReconnect = client->wasOpened;
    client->wasOpened = true;
    client->address = connection->ClientAddress();
    const int socketNumber = ++client->socketCount;
    if (isReconnect && !client->Resume(ReadNumber(query["messageId"]))) {
        log_("a broken connection came back too late to go on without a gap");
        co_return Remove(client);
    }
    try {
        const Milliseconds idleTimeout(static_cast<int>(limits_.connectionTimeout * 1000));
        const auto socket =
            co_await connection->UpgradeToWebSocket({.handshakeTimeout = kHandshakeTimeout,
                                                     .idleTimeout = idleTimeout,
                                                     .sendsPings = true,
                                                     .maxMessageSize = limits_.maxMessageSize});
        const bool isNewestSocket = socketNumber == client->socketCount;
        if (isNewestSocket) co_await ReadMessages(client, socket);
    } catch (const WebSocket::MessageTooLong&) {
        log_("a client sent a message of more than " + std::to_string(limits_.maxMessageSize) + " bytes");
        client->isClosed = true;
    } catch (const std::exception&) {
        // The socket broke. The client can reconnect.
    }
    OnSocketClosed(client, socketNumber);
}

// Waits for the client to reconnect, unless the connection was closed on purpose.
void HubServer::OnSocketClosed(const ClientPtr& client, int socketNumber) {
    const bool hasNewerSocket = socketNumber != client->socketCount;
    if (hasNewerSocket) return;
    if (client->isClosed) return Remove(client);
    client->DropSocket();
    timers_.After(limits_.reconnectTimeout, [this, weak = std::weak_ptr(client), socketNumber] {
        const ClientPtr disconnected = weak.lock();
        if (disconnected && socketNumber == disconnected->socketCount) Remove(disconnected);
    });
}

// Handles the messages of a client's newest socket. Returns when the client uses another socket, and throws
// when this one breaks.
Task<> HubServer::ReadMessages(ClientPtr client, std::shared_ptr<WebSocket> socket) {
    if (!client->isKnownToHandler) {
        client->isKnownToHandler = true;
        handler_.OnConnected(*client);
    }
    client->UseSocket(socket);

    // A call from the socket before may still be running.
    while (client->isHandlingMessage) co_await Pause(kPollInterval);
    while (client->socket == socket) {
        const std::string_view text = co_await socket->Read();
        if (!client->isClosed && client->socket == socket) co_await HandleMessage(client, text);
    }
}

void HubServer::Remove(ClientPtr client) {
    if (clients_.erase(client->token) == 0) return;
    client->isClosed = true;
    client->socketCount++;  // ends the tasks of the last socket
    client->DropSocket();
    if (client->isKnownToHandler) handler_.OnDisconnected(*client);
}

// ---- calls ----

// Runs the call that a client's message contains. If the client sends too many of them, the call has to wait.
Task<> HubServer::HandleMessage(ClientPtr client, std::string_view text) {
    // Keeps the client's next message waiting until this one is handled, so that calls run in their order.
    struct Guard {
        explicit Guard(ClientConnection& client) : client(client) { client.isHandlingMessage = true; }
        ~Guard() { client.isHandlingMessage = false; }
        ClientConnection& client;
    };
    const Guard guard(*client);
    HubCall call;
    try {
        call = HubCall::Parse(text);
    } catch (const std::exception& error) {
        log_("a client sent an invalid call, its connection is closed: " + std::string(error.what()));
        co_return client->Close("not a call");
    }
    // Before the delay, because the client may reconnect and repeat the call in that time.
    const bool isRepeated = client->IsRepeated(call.id);
    const double delay = client->CountCall(timers_.Now());
    if (delay > 0) {
        const bool isFirstError = !std::exchange(client->hasLoggedError, true);
        if (isFirstError) log_("a client sends too many messages, they have to wait");
        co_await Pause(Milliseconds(int(delay * 1000 / limits_.timeScale)));
    }
    if (!isRepeated) co_await RunCall(client, std::move(call));
}

// Runs a call until it is answered. A handler can ask to be called again later, or after slow work.
Task<> HubServer::RunCall(ClientPtr client, HubCall call) {
    while (!client->isClosed) {
        std::function<std::string()> backgroundWork;
        const bool isAnswered = TryCall(*client, call, backgroundWork);
        if (isAnswered) co_return;
        if (!backgroundWork) {
            co_await Pause(kRetryInterval);
            continue;
        }
        const bool isDone = co_await RunInBackground(client, std::move(backgroundWork));
        if (!isDone) co_return client->ForgetCall(call.id);
    }
}

// Returns whether the call was answered. If not, and the handler needs slow work first, sets
// `backgroundWork`.
bool HubServer::TryCall(ClientConnection& client, const HubCall& call,
                        std::function<std::string()>& backgroundWork) {
    const std::string_view argument = call.arguments.empty() ? "" : std::string_view(call.arguments[0]);
    client.BeginCall();
    try {
        const auto answer = handler_.Call(client, ToLower(call.hub), call.method, argument);
        client.backgroundResult.reset();
        client.EndCall(call.id, answer);
        return true;
    } catch (BackgroundWork& request) {
        backgroundWork = std::move(request.work);
    } catch (const RetryLater&) {
    }
    client.InterruptCall();
    return false;
}

// Runs slow work for a client on another thread, after that of other clients. Returns false without running
// it if the client has disconnected in the meantime: it repeats the call when it is back.
Task<bool> HubServer::RunInBackground(ClientPtr client, std::function<std::string()> work) {
    while (!runningWork_.expired()) co_await Pause(kPollInterval);
    if (client->socket && client->socket->HasPeerClosed()) {
        client->DropSocket();  // otherwise later calls, which have already arrived, would run before this one
        co_return false;
    }
    if (client->isClosed) co_return false;
    const auto running = std::make_shared<char>();  // runningWork_ expires with it, when this call ends
    runningWork_ = running;
    client->backgroundResult =
        co_await asio::co_spawn(backgroundThread_, RunWork(std::move(work)), asio::use_awaitable);
    co_return true;
}

}  // namespace host
