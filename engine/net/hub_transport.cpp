// A hub connection over a WebSocket, with the SignalR protocol. When the WebSocket breaks, the hub
// connection is restored over a new one.
#include "engine/net/hub_transport.h"

#include <atomic>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <deque>
#include <mutex>
#include <random>

#include "engine/core/text.h"
#include "engine/net/connections.h"
#include "engine/net/hub_protocol.h"

namespace engine {

namespace {

using EventType = HubTransport::EventType;
using SteadyClock = std::chrono::steady_clock;

constexpr std::size_t kMaxResponseSize = 64 * 1024, kMaxPacketSize = 4 * 1024 * 1024;  // bytes
constexpr Milliseconds kFirstRetryDelay{250}, kMaxRetryDelay{2000};

Milliseconds ToMilliseconds(double seconds) {
    constexpr double kMax = 3600;  // seconds; limits what the server sends, because that may be any number
    return Milliseconds(static_cast<int>(std::clamp(seconds, 0.0, kMax) * 1000));
}

// Connects a WebSocket in the background, while its owner waits for something else.
class BackgroundConnect {
public:
    using Socket = std::shared_ptr<WebSocket>;

    BackgroundConnect(asio::io_context& io, Task<Socket> connect) : result_(std::make_shared<Result>(io)) {
        asio::co_spawn(io, std::move(connect), [result = result_](std::exception_ptr error, Socket socket) {
            result->error = std::move(error);
            result->socket = std::move(socket);
            result->isReady.expires_at(SteadyClock::time_point::min());
        });
    }
    // Waits for the connection. Throws if it has failed.
    Task<Socket> Wait() {
        // When the result is ready, the timer's expiry time is changed, which ends the wait with an error.
        boost::system::error_code ignored;
        co_await result_->isReady.async_wait(asio::redirect_error(asio::use_awaitable, ignored));
        if (result_->error) std::rethrow_exception(result_->error);
        co_return result_->socket;
    }

private:
    struct Result {
        explicit Result(asio::io_context& io) : isReady(io, SteadyClock::time_point::max()) {}
        asio::steady_timer isReady;  // expires once the other members are set
        std::exception_ptr error;
        Socket socket;
    };
    std::shared_ptr<Result> result_;
};

// The part of the transport that runs on the network's thread. It lives until its last coroutine has ended,
// which may be after the transport was destroyed.
class HubSession : public std::enable_shared_from_this<HubSession> {
public:
    // Prepares the parameters that all requests to the server contain. Start() then connects.
    HubSession(asio::io_context& io, std::string url, const std::vector<std::string>& hubs,
               const HubTransport::Query& query)
        : io_(io),
          url_(std::move(url)),
          settings_(NetSettings::Instance()),
          maxReadTimeout_(settings_.readTimeout) {
        std::string hubList;  // like [{"name":"lobbyhub"},{"name":"chathub"}]
        for (const auto& hub : hubs) {
            hubList += hubList.empty() ? "[{\"name\":" : ",{\"name\":";
            WriteJsonString(ToLower(hub), hubList);
            hubList += '}';
        }
        query_ = "clientProtocol=1.5&connectionData=" + EscapeUrl(hubList + "]");
        for (const auto& [name, value] : query) query_ += "&" + EscapeUrl(name) + "=" + EscapeUrl(value);
    }

    // ---- called by the main thread ----
    void Start() { asio::co_spawn(io_, KeepConnected(shared_from_this()), asio::detached); }
    void Close() {
        asio::post(io_, [self = shared_from_this()] {
            if (self->isClosedForGood_) return;
            self->isClosedForGood_ = true;
            if (self->socket_) self->socket_->Close();
            self->SendAbort();
        });
    }
    // Hands a call over to the network's thread, which sends it.
    void Send(std::uint64_t callId, std::string json, bool isUnreliable) {
        // The text is shared with the socket, which may still be sending it when the call is removed.
        auto sharedJson = std::make_shared<const std::string>(std::move(json));
        {
            const std::lock_guard lock(mutex_);
            newCalls_.push_back({callId, std::move(sharedJson), isUnreliable});
            // The first new call has already posted SendNewCalls(), which sends all of them.
            const bool isSendingPosted = newCalls_.size() > 1;
            if (isSendingPosted) return;
        }
        asio::post(io_, [self = shared_from_this()] { self->SendNewCalls(); });
    }
    std::vector<HubTransport::Event> TakeEvents() {
        if (!hasEvents_) return {};  // without the lock, because this is called in every frame
        const std::lock_guard lock(mutex_);
        hasEvents_ = false;
        return std::exchange(events_, {});
    }

private:
    using Socket = std::shared_ptr<WebSocket>;

    struct QueuedCall {
        std::uint64_t id;
        std::shared_ptr<const std::string> json;
        bool isUnreliable;
        int sentOverSocketNumber = 0;  // the last socket that the call was sent over; 0 if it wasn't sent yet
    };

    // Keeps the session connected, and in the end reports why it was closed. The parameter `self` keeps the
    // session alive while this coroutine runs.
    static Task<> KeepConnected(std::shared_ptr<HubSession> self) {
        std::string closeReason;
        try {
            closeReason = co_await self->RunUntilClosedForGood();
        } catch (const std::exception& error) {
            closeReason = ErrorText(error);
        }
        self->isClosedForGood_ = true;
        self->AddEvents({{.type = EventType::Closed, .text = closeReason}});
    }

    // Connects to the server, and restores the connection whenever it breaks, until one side closes it.
    // Returns the server's reason. Throws if connecting or reconnecting takes too long.
    Task<std::string> RunUntilClosedForGood() {
        co_await Retry(&HubSession::Connect, settings_.hubConnectTimeout);
        co_await RunUntilDisconnected();
        while (!isClosedForGood_) {
            AddEvents({{.type = EventType::Interrupted}});
            // The server only allows a reconnect within its DisconnectTimeout.
            co_await Retry(&HubSession::Reconnect, ToMilliseconds(connectionParameters_.DisconnectTimeout));
            co_await RunUntilDisconnected();
        }
        co_return closeReason_;
    }

    // Exchanges messages with the server after a connect or reconnect.
    Task<> RunUntilDisconnected() {
        AddEvents({{.type = EventType::Connected}});
        SendNextCall();  // continues the queue, which stops while the connection is broken
        AddEvents(std::exchange(eventsOfFirstPacket_, {}));
        co_await ReceivePackets();
        Disconnect();
    }

    // Repeats a failing step until it succeeds, and gives the server more time to answer if it seems slow.
    // Throws if the next attempt would begin after `timeout`, if the server refuses the step with a status
    // like 403, or if the session is closed.
    Task<> Retry(Task<> (HubSession::*step)(), Milliseconds timeout) {
        const auto begin = SteadyClock::now(), deadline = begin + timeout;
        auto delay = kFirstRetryDelay;
        for (;;) {
            ThrowIfClosedForGood();  // the game may have closed the session during the pause
            AdaptReadTimeout(/*timeSinceFirstAttempt=*/SteadyClock::now() - begin);
            try {
                co_await (this->*step)();
                co_return;
            } catch (const std::exception& error) {
                const bool isTooLateToRetry = SteadyClock::now() + delay > deadline;
                if (isClosedForGood_ || isTooLateToRetry || IsPermanentError(error)) throw;
            }
            co_await Pause(delay);
            delay = std::min(delay * 2, kMaxRetryDelay);
        }
    }

    // Whether the server would refuse a further attempt, too.
    static bool IsPermanentError(const std::exception& error) {
        const auto* refused = dynamic_cast<const WebSocket::HandshakeRefused*>(&error);
        return refused && refused->status >= 400 && refused->status < 500;
    }

    // Sets how long this and all later requests wait for the server. At first that is short, because a silent
    // connection may be dead, and a new one may work. If the server stays silent over new connections, too,
    // it's probably slow, and gets more time to answer.
    void AdaptReadTimeout(SteadyClock::duration timeSinceFirstAttempt) {
        const bool isServerSlow = timeSinceFirstAttempt > settings_.keepAliveTimeout;
        settings_.readTimeout =
            isServerSlow ? maxReadTimeout_ : std::min(maxReadTimeout_, settings_.keepAliveTimeout);
    }

    // Opens a new connection in the three steps of SignalR's protocol: "/negotiate" returns its parameters,
    // "/connect" opens the WebSocket, and "/start" completes the connection.
    Task<> Connect() {
        SendAbort();  // the server may still keep the connection of the previous attempt open
        ForgetPreviousConnection();
        // Connects the socket while the server negotiates over another connection, because that saves time if
        // the server is far away.
        const Url server = Url::Parse(url_);
        BackgroundConnect pendingSocket(io_, WebSocket::ConnectSocket(server, settings_));
        const auto http = std::make_shared<HttpConnection>(co_await HttpConnection::Open(server, settings_));
        co_await Negotiate(http);

        const Socket socket = co_await pendingSocket.Wait();
        // Until the server has answered "/start", it may be silent for longer than afterwards.
        co_await UpgradeToWebSocket(
            socket, RequestUrl("/connect?", "&transport=webSockets&tid=" + RandomTransportId()),
            settings_.readTimeout);
        SetCurrentSocket(socket);
        co_await RequestStart(http);
        socket->SetIdleTimeout(ChooseIdleTimeout(settings_.keepAliveTimeout));
    }

    // Clears what requests would contain to restore the previous connection.
    void ForgetPreviousConnection() {
        connectionParameters_ = {};
        lastMessageId_.clear();
        groupsToken_.clear();
    }

    // Asks the server for the parameters of a new connection. RequestUrl() adds its token to later requests.
    Task<> Negotiate(std::shared_ptr<HttpConnection> http) {
        const std::string url = RequestUrl("/negotiate?", /*parameters=*/"");
        connectionParameters_ = FromJson<NegotiateResponse>(co_await Request(http, url));
        ThrowIfClosedForGood();
        AddEvents({{.type = EventType::Negotiated}});
    }

    // Waits for the server's first packet, and then requests "/start", which completes the connection.
    Task<> RequestStart(std::shared_ptr<HttpConnection> http) {
        HubPacket packet;
        while (!packet.isTransportInitialised) packet = co_await ReadPacket();
        co_await Request(http, RequestUrl("/start?"));
        ThrowIfClosedForGood();
        eventsOfFirstPacket_ = std::move(packet.events);  // are reported after `Connected`
    }

    // Returns the parameter "tid" of the request. The protocol expects a random number from 0 to 10.
    static std::string RandomTransportId() {
        constexpr unsigned kTransportIds = 11;
        static thread_local std::minstd_rand random{std::random_device()()};
        return std::to_string(random() % kTransportIds);
    }

    // Restores the connection over a new socket. The server continues after the last packet that was
    // received.
    Task<> Reconnect() {
        std::string parameters = "&transport=webSockets&messageId=" + EscapeUrl(lastMessageId_);
        if (!groupsToken_.empty()) parameters += "&groupsToken=" + EscapeUrl(groupsToken_);
        const Socket socket = co_await WebSocket::ConnectSocket(Url::Parse(url_), settings_);
        co_await UpgradeToWebSocket(socket, RequestUrl("/reconnect?", parameters),
                                    settings_.keepAliveTimeout);
        SetCurrentSocket(socket);
    }

    // Completes the WebSocket's handshake, after which the socket can be used. ChooseIdleTimeout() explains
    // `shorterTimeout`.
    Task<> UpgradeToWebSocket(Socket socket, std::string url, Milliseconds shorterTimeout) {
        // With the shorter timeout, a living connection needs pings, which the server has to answer.
        const bool sendsPings = ServerDeduplicatesCalls();
        co_await socket->Handshake(Url::Parse(url), {.handshakeTimeout = HandshakeTimeout(),
                                                     .idleTimeout = ChooseIdleTimeout(shorterTimeout),
                                                     .sendsPings = sendsPings,
                                                     .maxMessageSize = kMaxPacketSize});
        ThrowIfClosedForGood();
    }

    // Sends and receives over this socket from now on. SendNextCall() sends all calls that are still in the
    // queue again, because the socket has a new number.
    void SetCurrentSocket(Socket socket) {
        socket_ = std::move(socket);
        ++currentSocketNumber_;
        isConnected_ = true;
    }

    // Returns how long the server may take to complete a WebSocket's handshake: as long as the server has
    // asked for, or as long as it may take to answer any other request, if that is longer.
    Milliseconds HandshakeTimeout() const {
        const Milliseconds serversTimeout = ToMilliseconds(connectionParameters_.TransportConnectTimeout);
        return std::max(serversTimeout, settings_.readTimeout);
    }

    // Whether the server executes a call only once, even if it receives the call again.
    bool ServerDeduplicatesCalls() const { return connectionParameters_.TakesCallsAgain; }

    // Returns how long the server may be silent before the connection is restored. Normally the server
    // decides that. But if the server deduplicates calls, the client can send unanswered calls again after a
    // reconnect. Then it's safe to reconnect early, after `shorterTimeout`.
    Milliseconds ChooseIdleTimeout(Milliseconds shorterTimeout) const {
        const Milliseconds serversTimeout = ToMilliseconds(connectionParameters_.KeepAliveTimeout);
        return ServerDeduplicatesCalls() ? std::min(serversTimeout, shorterTimeout) : serversTimeout;
    }

    // Returns the response's body. Throws if the status isn't 200.
    Task<std::string> Request(std::shared_ptr<HttpConnection> connection, std::string address) {
        const Url url = Url::Parse(address);
        if (!connection->CanBeReusedFor(url)) *connection = co_await HttpConnection::Open(url, settings_);
        HttpResponse response =
            co_await connection->Request("GET", url.target, kMaxResponseSize, settings_.readTimeout);
        if (!response.Ok())
            throw WebSocket::HandshakeRefused("refused with status " + std::to_string(response.status),
                                              response.status);
        co_return std::move(response.body);
    }

    // Tells the server that this client won't come back, so that the server doesn't keep the connection's
    // state for a reconnect.
    void SendAbort() {
        if (connectionParameters_.ConnectionToken.empty()) return;
        asio::co_spawn(io_, RequestOnce("POST", RequestUrl("/abort?"), kMaxResponseSize, settings_),
                       asio::detached);
    }

    // Returns the URL for a request of the protocol. `path` is like "/start?".
    std::string RequestUrl(const std::string& path,
                           const std::string& parameters = "&transport=webSockets") const {
        std::string url = url_ + path + query_ + parameters;
        if (!connectionParameters_.ConnectionToken.empty())
            url += "&connectionToken=" + EscapeUrl(connectionParameters_.ConnectionToken);
        return url;
    }

    void ThrowIfClosedForGood() const {
        if (isClosedForGood_) throw std::runtime_error("closed");
    }

    // ---- what the server sends ----

    // Receives packets until the socket breaks, either side closes the connection, or the server asks for a
    // reconnect.
    Task<> ReceivePackets() {
        try {
            while (!isClosedForGood_) {
                HubPacket packet = co_await ReadPacket();
                AddEvents(std::move(packet.events));
                if (packet.closesConnection) {
                    isClosedForGood_ = true;
                    closeReason_ = packet.closeReason;
                    co_return;
                }
                if (packet.requestsReconnect) co_return;
            }
        } catch (const std::exception&) {
            // The caller reconnects, unless the session was closed for good.
        }
    }

    // Closes the socket, and drops unreliable calls, which are worthless after a reconnect.
    void Disconnect() {
        isConnected_ = false;
        socket_->Close();
        TakeNewCalls();  // unreliable calls that the main thread has just added are dropped, too
        DropUnreliableCalls();
    }

    // Waits for the server's next packet, and returns it.
    Task<HubPacket> ReadPacket() {
        try {
            co_return ParseAndApplyPacket(co_await socket_->Read());
        } catch (const WebSocket::MessageTooLong&) {
            co_return TooLongPacket();
        }
    }

    // Returns what replaces a packet that is too long. It closes the connection, because the server would
    // send the long packet again after a reconnect.
    static HubPacket TooLongPacket() {
        HubPacket packet;
        packet.closesConnection = true;
        packet.events.push_back({.type = EventType::InvalidData, .text = "the server sent too much at once"});
        return packet;
    }

    // Parses a packet, and updates what a reconnect needs: the id of the last message from the server, and
    // the calls that have no answer yet. Returns InvalidPacket() if the text is invalid.
    HubPacket ParseAndApplyPacket(std::string_view text) {
        try {
            HubPacket packet = HubPacket::Parse(text);
            if (!packet.messageId.empty()) lastMessageId_ = packet.messageId;
            if (!packet.groupsToken.empty()) groupsToken_ = packet.groupsToken;
            RemoveAnsweredCalls(packet.events);
            return packet;
        } catch (const std::exception& error) {
            return InvalidPacket(error.what());
        }
    }

    // Returns a packet without messages. For the first invalid packet, the result contains an event that
    // reports the error. Later errors aren't reported, because a faulty server would fill the log.
    HubPacket InvalidPacket(const std::string& error) {
        HubPacket packet;
        if (!hasReportedInvalidPacket_)
            packet.events.push_back({.type = EventType::InvalidData, .text = error});
        hasReportedInvalidPacket_ = true;
        return packet;
    }

    void AddEvents(std::vector<HubTransport::Event> events) {
        const std::lock_guard lock(mutex_);
        std::move(events.begin(), events.end(), std::back_inserter(events_));
        hasEvents_ = !events_.empty();
    }

    // ---- what the client sends ----

    // Sends the calls that the main thread has added. While the connection is broken, unreliable calls are
    // dropped, and the others wait until the connection is restored.
    void SendNewCalls() {
        TakeNewCalls();
        if (!isConnected_) DropUnreliableCalls();
        SendNextCall();
    }

    // Moves the calls that the main thread has added to the network thread's own list.
    void TakeNewCalls() {
        const std::lock_guard lock(mutex_);
        std::move(newCalls_.begin(), newCalls_.end(), std::back_inserter(calls_));
        newCalls_.clear();
    }

    void DropUnreliableCalls() { std::erase_if(calls_, &QueuedCall::isUnreliable); }

    // Returns the first call in the queue that hasn't been sent over the current socket yet, or null.
    QueuedCall* FindCallToSend() {
        const auto call = std::ranges::find_if(calls_, [this](const QueuedCall& each) {
            return each.sentOverSocketNumber != currentSocketNumber_;
        });
        return call != calls_.end() ? &*call : nullptr;
    }

    // Sends the next call in the queue, unless another one is being sent, because a WebSocket sends one
    // message at a time.
    void SendNextCall() {
        if (isSending_ || !isConnected_) return;
        if (QueuedCall* const call = FindCallToSend()) StartSending(*call);
    }

    // Sends a call over the current socket. The call leaves the queue when it was sent, or when the
    // server has answered, if it may have to be sent again after a reconnect.
    void StartSending(QueuedCall& call) {
        call.sentOverSocketNumber = currentSocketNumber_;
        isSending_ = true;  // until OnCallSent() is called
        const bool staysInQueue = MustKeepUntilAnswered(call);
        // With the socket's number, OnCallSent() notices if the socket was replaced meanwhile.
        socket_->Write(call.json, [self = shared_from_this(), usedSocketNumber = currentSocketNumber_,
                                   id = call.id, staysInQueue](bool isSent) {
            if (isSent && !staysInQueue) self->RemoveCall(id);
            self->OnCallSent(isSent, usedSocketNumber);
        });
    }

    // Whether the call must be sent again if the connection breaks before the server has answered. Servers
    // that don't recognise repeated calls would execute such a call twice, so they get each call only once.
    bool MustKeepUntilAnswered(const QueuedCall& call) const {
        return ServerDeduplicatesCalls() && !call.isUnreliable;
    }

    // Is called when a call was sent or sending has failed, and sends the next call. After a failure, the old
    // socket is broken, so the next call needs a new socket. If there is none yet, RunUntilDisconnected()
    // sends the call after the reconnect.
    void OnCallSent(bool isSent, int usedSocketNumber) {
        isSending_ = false;
        const bool hasNewSocket = usedSocketNumber != currentSocketNumber_;
        if (isSent || hasNewSocket) SendNextCall();
    }

    // Removes the calls that the server has answered, so that they aren't sent again after a reconnect.
    void RemoveAnsweredCalls(const std::vector<HubTransport::Event>& events) {
        for (const auto& event : events) {
            const bool isAnswer = event.type == EventType::Result || event.type == EventType::Failure;
            if (isAnswer) RemoveCall(event.callId);
        }
    }

    void RemoveCall(std::uint64_t id) {
        const auto call = std::ranges::find(calls_, id, &QueuedCall::id);
        if (call != calls_.end()) calls_.erase(call);
    }

    asio::io_context& io_;
    const std::string url_;
    NetSettings settings_;  // a copy, because Retry changes the readTimeout
    const Milliseconds maxReadTimeout_;
    std::string query_;  // parameters that all requests have in common

    NegotiateResponse connectionParameters_;
    Socket socket_;                // the current socket; while reconnecting, the broken one
    int currentSocketNumber_ = 0;  // 1 for the session's first socket, 2 for the next one
    std::vector<HubTransport::Event> eventsOfFirstPacket_;  // are reported after `Connected`
    std::string lastMessageId_, groupsToken_;               // the last ones from the server; see HubPacket
    std::string closeReason_;
    bool hasReportedInvalidPacket_ = false;  // only the first invalid packet is reported
    std::deque<QueuedCall> calls_;           // calls that aren't sent yet, or may have to be sent again
    bool isConnected_ = false, isSending_ = false;
    bool isClosedForGood_ = false;  // the connection has ended, and won't be restored

    std::mutex mutex_;  // protects the following members, which the main thread and the network thread use
    std::vector<QueuedCall> newCalls_;
    std::vector<HubTransport::Event> events_;
    std::atomic<bool> hasEvents_ = false;
};

class WebSocketTransport : public HubTransport {
public:
    WebSocketTransport(const std::string& url, const std::vector<std::string>& hubs, const Query& query)
        : thread_(NetThread::Instance()),
          session_(std::make_shared<HubSession>(thread_->Io(), url, hubs, query)) {
        session_->Start();
    }
    ~WebSocketTransport() override { session_->Close(); }

    void Send(std::uint64_t callId, const std::string& hub, const HubMessage& message) override {
        session_->Send(callId, HubCall::ToJson(callId, hub, message), message.isUnreliable);
    }
    std::vector<Event> TakeEvents() override { return session_->TakeEvents(); }

private:
    std::shared_ptr<NetThread> thread_;
    std::shared_ptr<HubSession> session_;
};

}  // namespace

HubTransport::Factory HubTransport::factory = &OpenWebSocket;

std::unique_ptr<HubTransport> HubTransport::OpenWebSocket(const std::string& url,
                                                          const std::vector<std::string>& hubs,
                                                          const Query& query) {
    return std::make_unique<WebSocketTransport>(url, hubs, query);
}

}  // namespace engine
