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

// Creates the answer for a client that negotiates, which means that it asks how to open a connection. The
// answer also says how long the connection can be silent or broken.
NegotiateResponse MakeNegotiateResponse(const std::string& hubPath, const std::string& connectionToken,
                                        const std::string& clientProtocolVersion,
                                        const ServerSettings& settings) {
    NegotiateResponse response;
    response.Url = hubPath;
    response.ConnectionToken = connectionToken;
    response.ConnectionId = RandomToken();  // the protocol demands an id, but nothing uses it
    response.KeepAliveTimeout = settings.connectionTimeout;  // seconds
    response.DisconnectTimeout = settings.reconnectTimeout;  // seconds
    response.TakesCallsAgain = true;  // after a reconnect, the client can repeat calls that weren't answered
    const bool isKnownVersion = std::ranges::count(kProtocolVersions, clientProtocolVersion) > 0;
    if (isKnownVersion) response.ProtocolVersion = clientProtocolVersion;  // otherwise the default version
    return response;
}

// Reads the hubs that a client wants to use, from a JSON text like [{"name":"LobbyHub"}]. Returns null if the
// text isn't such a list.
std::optional<std::vector<std::string>> ReadHubNames(simdjson::dom::parser& parser, const std::string& json) {
    try {
        std::vector<std::string> names;
        for (const auto& hub : simdjson::dom::array(parser.parse(json)))
            names.push_back(ToLower(std::string_view(hub["name"])));
        return names;
    } catch (const simdjson::simdjson_error&) {
        return std::nullopt;
    }
}

// Creates the text of a message that isn't an answer. In the protocol, H is the hub, M the method, and A the
// list of its arguments.
std::string PushToJson(std::string_view hub, std::string_view method, std::string_view argument) {
    std::string json = "{\"H\":";
    WriteJsonString(hub, json);
    json += ",\"M\":";
    WriteJsonString(method, json);
    json += ",\"A\":[";
    WriteJsonString(argument, json);
    json += "]}";
    return json;
}

// Removes the parameters that only the protocol uses. The hubs use the others, for example the player's
// language.
void RemoveProtocolParameters(UrlQuery& query) {
    // "_" has another value in each request, so that caches never answer it.
    for (const char* protocolParameter : {"connectionData", "clientProtocol", "_"})
        query.erase(protocolParameter);
}

WebSocket::Options SocketOptions(const ServerSettings& settings) {
    return {.handshakeTimeout = kHandshakeTimeout,
            .idleTimeout = Milliseconds(static_cast<int>(settings.connectionTimeout * 1000)),
            .sendsPings = true,
            .maxMessageSize = settings.maxMessageSize};
}

// Waits for a time in seconds of the servers' clock, which runs faster in tests.
Task<> PauseOnServerClock(double seconds, double timeScale) {
    co_await Pause(Milliseconds(int(seconds * 1000 / timeScale)));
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
        : token(std::move(token)), server_(server), allowedCalls_(2 * server.settings_.callsPerSecond) {
        lastReceived = server.timers_.Now();
    }

    // Sends a message that isn't an answer. While the handler of this client's call runs, messages to the
    // client are queued, so that the call's answer comes first. Messages with Delivery::BeforeAnswer are
    // not queued. Unreliable messages are dropped while the client is disconnected or reads slowly.
    void Push(std::string_view hub, std::string_view method, std::string_view argumentJson,
              Delivery delivery) override {
        const bool isUnreliable = delivery == Delivery::Unreliable;
        if (isUnreliable && !CanSendUnreliable()) return;
        Message message{.json = PushToJson(hub, method, argumentJson), .isUnreliable = isUnreliable};
        if (queuesMessages_ && delivery != Delivery::BeforeAnswer)
            queuedMessages_.push_back(std::move(message));
        else
            Send(std::move(message));
    }
    // Ends the connection for good. The client is told the reason (E in the protocol) in a last frame, unless
    // another one is still being sent.
    void Close(const std::string& reason) override {
        if (isClosed) return;
        isClosed = true;
        lastFrame_ = "{\"E\":";
        WriteJsonString(reason, lastFrame_);
        lastFrame_ += '}';
        if (isSending_)
            socket->Close();  // the client may never read the frame that is being sent
        else
            SendNextFrame();
    }

    // ---- calls ----

    // To be called before the handler of a call runs. The messages that it sends are queued, so that the
    // call's answer comes first.
    void StartQueueingMessages() { queuesMessages_ = true; }
    void SendQueuedMessages() {
        queuesMessages_ = false;
        for (auto& push : std::exchange(queuedMessages_, {})) Send(std::move(push));
    }
    // Sends the answer of a call, and after it the other messages that its handler has created.
    void AnswerCallAndSendQueuedMessages(std::string_view id, const std::optional<std::string>& result) {
        // In the protocol, I is the id of the call, and R its result.
        std::string json = "\"I\":";
        WriteJsonString(id, json);
        if (result) {
            json += ",\"R\":";
            WriteJsonString(*result, json);
        }
        Send({.json = std::move(json), .isAnswer = true, .answeredCallNumber = ReadNumber(id)});
        SendQueuedMessages();
    }

    // Registers a call, and returns whether it is new. A client repeats a call if its socket broke before the
    // answer came. Such a call isn't run again, because its answer is in the buffer, or will be.
    bool RegisterCall(std::string_view callId) {
        const ResendBuffer::CallState state = resendBuffer_.RegisterCall(ReadNumber(callId));
        if (state == ResendBuffer::CallState::AnswerLost) Close("an answer is lost");
        return state == ResendBuffer::CallState::New;
    }
    // Makes a call that was registered but not run count as new when the client repeats it.
    void ForgetCall(std::string_view callId) { resendBuffer_.ForgetCall(ReadNumber(callId)); }

    // Counts a call, and returns for how many seconds it has to wait. A client may send the calls of two
    // seconds in one burst. Further calls are delayed, but the client isn't disconnected, because its calls
    // may also have piled up while the server was busy.
    double CountCallAndGetDelay(double now) {
        const double rate = server_.settings_.callsPerSecond;
        const double pause = OnDataReceived(now);
        allowedCalls_ = std::min(allowedCalls_ + pause * rate, 2 * rate) - 1;
        return std::max(0.0, -allowedCalls_ / rate);
    }

    // ---- sockets ----

    void SendKeepAlive() {
        needsKeepAlive_ = true;
        SendNextFrame();
    }

    // To be called before a reconnected client's new socket is used. Queues the messages after the last
    // one that the client has received. Returns false if some of them are lost.
    bool Resume(std::uint64_t lastReceivedMessage) {
        DropSocket();
        return resendBuffer_.Resume(lastReceivedMessage);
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
    Socket socket;                    // null while the connection is broken
    int newestSocketNumber = 0;       // counts the client's sockets; only the newest one is used
    bool hasConnectedBefore = false;  // has had a socket
    bool isKnownToHandler = false;    // HubHandler::OnConnected() was called
    bool isClosed = false;            // the client can't reconnect
    bool isHandlingMessage = false;   // the client's next message waits, so that calls run in order

private:
    // Unreliable messages use only a quarter of the buffer, because a full one ends the connection.
    bool CanSendUnreliable() const {
        return socket && resendBuffer_.QueuedBytes() <= server_.settings_.maxUnsentBytes / 4;
    }

    // Queues a message. If the client reads so slowly that too many are waiting, its connection is closed,
    // because they would fill the memory.
    void Send(Message message) {
        if (isClosed) return;
        resendBuffer_.Add(std::move(message));
        if (resendBuffer_.QueuedBytes() > server_.settings_.maxUnsentBytes) {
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
                          // After a reconnect, the report of the old socket is ignored.
                          if (isSent && usedSocket == self->socket.get()) self->OnFrameSent();
                      });
    }

    // Returns "" if there is nothing to send. The frame "{}" contains no message, and only shows the client
    // that the connection still works.
    std::string NextFrame() {
        if (!firstFrame_.empty()) return std::exchange(firstFrame_, {});
        if (isClosed) return std::exchange(lastFrame_, {});
        const bool needsKeepAlive = std::exchange(needsKeepAlive_, false);
        std::string frame = resendBuffer_.NextPacket();
        return frame.empty() && needsKeepAlive ? "{}" : frame;
    }

    // A connection that was closed sends one last frame, which tells the client the reason.
    void OnFrameSent() {
        isSending_ = false;
        resendBuffer_.OnPacketSent();
        const bool wasLastFrame = isClosed && lastFrame_.empty();
        if (wasLastFrame)
            socket->Close();
        else
            SendNextFrame();
    }

    HubServer& server_;
    ResendBuffer resendBuffer_;
    std::vector<Message> queuedMessages_;
    std::string firstFrame_ = R"({"C":"0","S":1,"M":[]})", lastFrame_;  // empty after they were sent
    bool queuesMessages_ = false;  // the messages that the handler of a call sends wait until it has ended
    bool isSending_ = false, needsKeepAlive_ = false;
    double allowedCalls_;  // how many calls the client may send at once; negative if it has sent too many
};

HubServer::HubServer(std::string path, HubHandler& handler, Timers& timers, ServerSettings settings, Log log)
    : path_(std::move(path)), handler_(handler), timers_(timers), settings_(settings), log_(std::move(log)) {
    SendKeepAlives();
}

HubServer::~HubServer() { timers_.Cancel(nextKeepAlive_); }

void HubServer::SendKeepAlives() {
    for (const auto& [token, client] : std::unordered_map(clients_)) client->SendKeepAlive();
    nextKeepAlive_ = timers_.After(settings_.keepAliveInterval, [this] { SendKeepAlives(); });
}

// ---- opening connections ----

// Finds a client's connection by the token in its URL. Returns null if there is no such connection.
HubServer::ClientPtr HubServer::FindClient(const UrlQuery& query) const {
    const auto token = query.find("connectionToken");
    if (token == query.end()) return nullptr;
    const auto client = clients_.find(token->second);
    return client == clients_.end() ? nullptr : client->second;
}

// Handles a request that isn't for a WebSocket. The protocol opens a connection in three steps: "negotiate"
// creates it, then comes the WebSocket, see ServeWebSocket(), and then "start".
HttpResponse HubServer::HandleRequest(const std::string& endpoint, const UrlQuery& query) {
    if (endpoint == "negotiate") return Negotiate(query);
    if (endpoint == "ping") return {.status = 200, .body = "{\"Response\":\"pong\"}"};
    const ClientPtr client = FindClient(query);
    if (!client) return {.status = 404};
    if (endpoint == "start") return {.status = 200, .body = "{\"Response\":\"started\"}"};
    if (endpoint != "abort") return {.status = 404};
    Remove(client);
    return {.status = 200};
}

// Creates a connection, which the client opens with its next request. The query names the hubs that the
// client wants to use. What else it contains, like the player's language, is kept for the hubs.
HttpResponse HubServer::Negotiate(UrlQuery query) {
    // Some parameters are stored in accounts, which are JSON and must be valid text.
    const auto isValidText = [](const auto& parameter) { return simdjson::validate_utf8(parameter.second); };
    if (!std::ranges::all_of(query, isValidText)) return {.status = 400};
    const auto hubNames = ReadHubNames(parser_, query["connectionData"]);
    if (!hubNames) return {.status = 400};
    const std::string protocolVersion = query["clientProtocol"];
    RemoveProtocolParameters(query);

    const auto client = std::make_shared<ClientConnection>(*this, RandomToken());
    client->hubs = *hubNames;
    client->query = std::move(query);
    if (!handler_.Accepts(*client)) return {.status = 403};
    clients_[client->token] = client;
    ScheduleRemovalUnlessOpened(client);

    const NegotiateResponse response =
        MakeNegotiateResponse(path_, client->token, protocolVersion, settings_);
    return {.status = 200, .body = ToJson(response)};
}

// Removes a new connection if the client doesn't open it in time. To be called when the client has negotiated
// the connection. If too many are waiting, the oldest are removed at once, because they would fill the
// memory.
void HubServer::ScheduleRemovalUnlessOpened(const ClientPtr& newClient) {
    unopened_.push_back(newClient);
    while (unopened_.size() > kMaxUnopened) {
        const ClientPtr oldest = unopened_.front().lock();
        if (oldest && !oldest->hasConnectedBefore) Remove(oldest);
        unopened_.pop_front();
    }
    timers_.After(settings_.reconnectTimeout, [this, weak = std::weak_ptr(newClient)] {
        const ClientPtr client = weak.lock();
        if (client && !client->hasConnectedBefore) Remove(client);
    });
}

bool HubServer::CanServeWebSocket(const std::string& endpoint, const UrlQuery& query) const {
    const ClientPtr client = FindClient(query);
    if (!client || client->isClosed) return false;
    return endpoint == (client->hasConnectedBefore ? "reconnect" : "connect");
}

// ---- sockets ----

// Prepares a reconnected client for its new socket. `lastReceivedMessage` is the number of the last message
// that the client has received. If the buffer no longer has all messages that followed, removes the client
// and returns false.
bool HubServer::ResumeOrRemove(const ClientPtr& client, std::uint64_t lastReceivedMessage) {
    if (client->Resume(lastReceivedMessage)) return true;
    log_("a broken connection came back too late to go on without a gap");
    Remove(client);
    return false;
}

// Serves a client's new WebSocket until it breaks. If the client opens a newer socket meanwhile, that one
// takes over.
Task<> HubServer::ServeWebSocket(std::shared_ptr<HttpServerConnection> connection, UrlQuery query) {
    const ClientPtr client = clients_.at(query.at("connectionToken"));  // see CanServeWebSocket()
    const bool isReconnect = client->hasConnectedBefore;
    client->hasConnectedBefore = true;
    client->address = connection->ClientAddress();
    const int socketNumber = ++client->newestSocketNumber;
    if (isReconnect && !ResumeOrRemove(client, ReadNumber(query["messageId"]))) co_return;

    co_await UpgradeAndReadMessages(client, connection, socketNumber);
    const bool hasNewerSocket = socketNumber != client->newestSocketNumber;
    if (!hasNewerSocket) RemoveUnlessReconnected(client);
}

// Upgrades an HTTP connection to a WebSocket, and handles its messages.
Task<> HubServer::UpgradeAndReadMessages(ClientPtr client, std::shared_ptr<HttpServerConnection> connection,
                                         int socketNumber) {
    try {
        const auto socket = co_await connection->UpgradeToWebSocket(SocketOptions(settings_));
        // The client may have opened a newer socket during the upgrade.
        const bool isNewestSocket = socketNumber == client->newestSocketNumber;
        if (isNewestSocket) co_await ReadMessages(client, socket);
    } catch (const WebSocket::MessageTooLong&) {
        log_("a client sent a message of more than " + std::to_string(settings_.maxMessageSize) + " bytes");
        client->isClosed = true;  // otherwise the client would reconnect and send the same message again
    } catch (const std::exception&) {
        // The socket broke. The client can reconnect.
    }
}

// Called when a client's socket is closed. Removes the client if it doesn't open another one in time, or at
// once if it can't reconnect.
void HubServer::RemoveUnlessReconnected(const ClientPtr& client) {
    if (client->isClosed) return Remove(client);
    client->DropSocket();
    const int closedSocketNumber = client->newestSocketNumber;
    timers_.After(settings_.reconnectTimeout, [this, weak = std::weak_ptr(client), closedSocketNumber] {
        const ClientPtr disconnected = weak.lock();
        if (disconnected && closedSocketNumber == disconnected->newestSocketNumber) Remove(disconnected);
    });
}

// After a reconnect, a call that came through the client's previous socket may still be running. The next
// calls have to wait for its end, because a client's calls run one after the other.
Task<> HubServer::WaitForRunningCall(ClientPtr client) {
    while (client->isHandlingMessage) co_await Pause(kPollInterval);
}

// Sends the client's messages through this socket from now on. If it is the client's first one, tells the
// hubs that it is connected.
void HubServer::StartUsingSocket(const ClientPtr& client, const std::shared_ptr<WebSocket>& socket) {
    if (!client->isKnownToHandler) {
        client->isKnownToHandler = true;
        handler_.OnConnected(*client);
    }
    client->UseSocket(socket);
}

// Handles the messages of a client's newest socket. Returns when the client uses another socket, and throws
// when this one breaks.
Task<> HubServer::ReadMessages(ClientPtr client, std::shared_ptr<WebSocket> socket) {
    StartUsingSocket(client, socket);
    co_await WaitForRunningCall(client);  // after a reconnect, a call from the older socket may still run
    while (client->socket == socket) {
        const std::string_view text = co_await socket->Read();  // valid until the next Read()
        const bool hasNewerSocket = client->socket != socket;
        if (hasNewerSocket) co_return;  // the client sends this message there again
        // A closed connection keeps its socket until the client has been told the reason. What the client
        // sends until then is ignored.
        if (!client->isClosed) co_await HandleMessage(client, text);
    }
}

void HubServer::Remove(ClientPtr client) {
    if (clients_.erase(client->token) == 0) return;
    client->isClosed = true;
    // The coroutine that serves the last socket sees that its number is outdated, and ends.
    client->newestSocketNumber++;
    client->DropSocket();
    if (client->isKnownToHandler) handler_.OnDisconnected(*client);
}

// ---- calls ----

// Counts a client's call, and returns for how many seconds it has to wait because the client sends too many.
double HubServer::CountCallAndGetDelay(ClientConnection& client) {
    const double delay = client.CountCallAndGetDelay(timers_.Now());
    if (delay > 0) {
        const bool isFirstError = !std::exchange(client.hasLoggedError, true);
        if (isFirstError) log_("a client sends too many messages, they have to wait");
    }
    return delay;
}

namespace {
// Marks that a client's message is being handled, as long as this object exists. The client's next message
// waits until then, so that calls run in their order.
class MessageOrderLock {
public:
    explicit MessageOrderLock(ClientConnection& client) : client_(client) {
        client_.isHandlingMessage = true;
    }
    ~MessageOrderLock() { client_.isHandlingMessage = false; }
    MessageOrderLock(const MessageOrderLock&) = delete;

private:
    ClientConnection& client_;
};
}  // namespace

// Returns the call that a client's message contains. If there is none, closes the connection and returns
// null.
std::optional<HubCall> HubServer::ParseCallOrClose(ClientConnection& client, std::string_view text) {
    try {
        return HubCall::Parse(text);
    } catch (const std::exception& error) {
        log_("a client sent an invalid call, its connection is closed: " + std::string(error.what()));
        client.Close("not a call");
        return std::nullopt;
    }
}

// Runs the call that a client's message contains. After a reconnect, the client repeats calls that weren't
// answered. They count for the rate limit, too, but don't run again, because their answers are in the resend
// buffer.
Task<> HubServer::HandleMessage(ClientPtr client, std::string_view text) {
    const MessageOrderLock lock(*client);  // the client's next call waits until this one has ended
    std::optional<HubCall> call = ParseCallOrClose(*client, text);
    if (!call) co_return;
    // Comes before the delay, because the client may reconnect and repeat the call during the delay.
    const bool isNewCall = client->RegisterCall(call->id);
    const double delay = CountCallAndGetDelay(*client);
    if (delay > 0) co_await PauseOnServerClock(delay, settings_.timeScale);
    if (isNewCall) co_await RunCall(client, std::move(*call));
}

// Runs a call until it is answered. A handler can ask to run again later, or after slow work.
Task<> HubServer::RunCall(ClientPtr client, HubCall call) {
    while (!client->isClosed) {
        CallResult result = RunHandlerOnce(*client, call);
        switch (result.outcome) {
            case CallOutcome::Answered:
                co_return;
            case CallOutcome::RetryLater:
                co_await Pause(kRetryInterval);
                break;
            case CallOutcome::RetryAfterBackgroundWork: {
                const bool hasWorkRun =
                    co_await RunInBackgroundIfConnected(client, std::move(result.backgroundWork));
                if (!hasWorkRun) {
                    client->ForgetCall(call.id);  // the call runs when the client reconnects and repeats it
                    co_return;
                }
                break;
            }
        }
    }
}

// Runs the handler of a call once, and sends its answer, unless the handler asks to run again. A handler that
// runs again after slow work finds the result in Connection::backgroundResult.
HubServer::CallResult HubServer::RunHandlerOnce(ClientConnection& client, const HubCall& call) {
    const std::string_view argument = call.arguments.empty() ? "" : std::string_view(call.arguments[0]);
    client.StartQueueingMessages();  // the client gets the answer before the handler's other messages
    try {
        const auto answer = handler_.Call(client, ToLower(call.hub), call.method, argument);
        client.backgroundResult.reset();  // the result was for this call only
        client.AnswerCallAndSendQueuedMessages(call.id, answer);
        return {.outcome = CallOutcome::Answered};
    } catch (NeedsBackgroundWork& interruption) {
        client.SendQueuedMessages();
        return {.outcome = CallOutcome::RetryAfterBackgroundWork,
                .backgroundWork = std::move(interruption.work)};
    } catch (const RetryLater&) {
        client.SendQueuedMessages();
        return {.outcome = CallOutcome::RetryLater};
    }
}

// Runs slow work on the background thread, for one client at a time. If the client has disconnected while it
// waited for its turn, returns false without running the work: the client sends the call again when it
// reconnects.
Task<bool> HubServer::RunInBackgroundIfConnected(ClientPtr client, std::function<std::string()> work) {
    while (!backgroundLock_.IsFree()) co_await Pause(kPollInterval);
    if (client->socket && client->socket->IsDisconnected()) {
        client->DropSocket();  // otherwise later calls, which have already arrived, would run before this one
        co_return false;
    }
    if (client->isClosed) co_return false;
    const auto lock = backgroundLock_.Acquire();  // until this function ends
    client->backgroundResult =
        co_await asio::co_spawn(backgroundThread_, RunWork(std::move(work)), asio::use_awaitable);
    co_return true;
}

}  // namespace host
