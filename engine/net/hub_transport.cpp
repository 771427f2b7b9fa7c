// A hub connection over a WebSocket. When that breaks, the connection is restored over a new one.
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

constexpr std::size_t kMaxResponseSize = 64 * 1024, kMaxFrameSize = 4 * 1024 * 1024;  // bytes
constexpr Milliseconds kFirstRetryDelay{250}, kMaxRetryDelay{2000};

Milliseconds ToMilliseconds(double seconds) {
    constexpr double kMax = 3600;  // seconds; the server may send any number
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
    void Start() { asio::co_spawn(io_, Run(shared_from_this()), asio::detached); }
    void Close() {
        asio::post(io_, [self = shared_from_this()] {
            if (self->isClosed_) return;
            self->isClosed_ = true;
            if (self->socket_) self->socket_->Close();
            self->SendAbort();
        });
    }
    // Hands a call over to the network's thread, which sends it.
    void Send(std::uint64_t callId, std::string json, bool isUnreliable) {
        {
            const std::lock_guard lock(mutex_);
            newCalls_.push_back({callId, std::make_shared<const std::string>(std::move(json)), isUnreliable});
            // The first new call has already posted the function below, which sends all new calls.
            const bool isSendingPosted = newCalls_.size() > 1;
            if (isSendingPosted) return;
        }
        asio::post(io_, [self = shared_from_this()] {
            self->TakeNewCalls();
            self->SendNextCall();
        });
    }
    std::vector<HubTransport::Event> TakeEvents() {
        if (!hasEvents_) return {};  // without the lock, because this is called in every frame
        const std::lock_guard lock(mutex_);
        hasEvents_ = false;
        return std::exchange(events_, {});
    }

private:
    using Socket = std::shared_ptr<WebSocket>;

    struct Call {
        std::uint64_t id;
        std::shared_ptr<const std::string> json;
        bool isUnreliable;
        int sentOverSocket = 0;  // number of the last socket that it was sent over; 0: not sent yet
    };

    // Connects to the server, and restores the connection whenever it breaks, until one side closes it.
    static Task<> Run(std::shared_ptr<HubSession> self) {
        std::string closeReason;
        try {
            co_await self->Retry(&HubSession::Connect, self->settings_.hubConnectTimeout);
            self->AddEvents({{.type = EventType::Connected}});
            while (!self->isClosed_) {
                self->SendNextCall();
                co_await self->ReceiveUntilInterrupted();
                if (self->isClosed_) break;
                self->AddEvents({{.type = EventType::Interrupted}});
                co_await self->Retry(&HubSession::Reconnect,
                                     ToMilliseconds(self->negotiated_.DisconnectTimeout));
                self->AddEvents({{.type = EventType::Connected}});
            }
            closeReason = self->closeReason_;
        } catch (const std::exception& error) {
            closeReason = ErrorText(error);
        }
        self->isClosed_ = true;
        self->AddEvents({{.type = EventType::Closed, .text = closeReason}});
    }

    // Repeats a failing step until it succeeds, until `timeout` has passed, or until the server refuses it
    // with a status like 403. Also returns if the session is closed during a pause; the caller then ends.
    Task<> Retry(Task<> (HubSession::*step)(), Milliseconds timeout) {
        const auto begin = SteadyClock::now(), deadline = begin + timeout;
        for (auto delay = kFirstRetryDelay; !isClosed_; delay = std::min(delay * 2, kMaxRetryDelay)) {
            settings_.readTimeout = ReadTimeoutAfter(SteadyClock::now() - begin);
            try {
                co_return co_await (this->*step)();
            } catch (const std::exception& error) {
                const auto* refused = dynamic_cast<const WebSocket::Refused*>(&error);
                const bool isFinalRefusal = refused && refused->status / 100 == 4;  // statuses 400 to 499
                const bool isTooLate = SteadyClock::now() + delay > deadline;
                if (isClosed_ || isFinalRefusal || isTooLate) throw;
            }
            co_await Pause(delay);
        }
    }

    // If the server is silent at first, a new connection is tried soon, because the old one may be dead. If
    // the server stays silent over new connections, too, it's probably slow, and gets more time to answer.
    Milliseconds ReadTimeoutAfter(SteadyClock::duration timeSinceFirstAttempt) const {
        const bool isServerSlow = timeSinceFirstAttempt > settings_.keepAliveTimeout;
        return isServerSlow ? maxReadTimeout_ : std::min(maxReadTimeout_, settings_.keepAliveTimeout);
    }

    // Opens a new connection: negotiates its parameters, connects the socket, and tells the server to start.
    Task<> Connect() {
        SendAbort();  // the server may still wait for the client of the last attempt
        negotiated_ = {};
        lastMessageId_.clear();
        groupsToken_.clear();
        // Connects the socket while the server negotiates over another connection, because that saves time if
        // the server is far away.
        const Url server = Url::Parse(url_);
        BackgroundConnect socket(io_, WebSocket::Connect(server, settings_));
        const auto http = std::make_shared<HttpConnection>(co_await HttpConnection::Open(server, settings_));
        negotiated_ = FromJson<NegotiateResponse>(co_await Request(http, RequestUrl("/negotiate?", "")));
        ThrowIfClosed();
        AddEvents({{.type = EventType::Negotiated}});

        // This timeout is long, because the socket isn't read until the server has answered "/start".
        const Milliseconds idleTimeout = IdleTimeout(settings_.readTimeout);
        const std::string transportId = "&tid=" + RandomTransportId();
        co_await ActivateSocket(co_await socket.Wait(), "/connect?", transportId, idleTimeout);
        HubFrame frame;
        while (!frame.isFirst) frame = co_await ReadFrame();  // the server is ready for "/start" after that
        co_await Request(http, RequestUrl("/start?"));
        ThrowIfClosed();
        socket_->SetIdleTimeout(IdleTimeout(settings_.keepAliveTimeout));
        eventsWhileConnecting_ = std::move(frame.events);
    }

    // The protocol expects a random number from 0 to 10 in the request.
    static std::string RandomTransportId() {
        constexpr unsigned kTransportIds = 11;
        static thread_local std::minstd_rand random{std::random_device()()};
        return std::to_string(random() % kTransportIds);
    }

    // Restores the connection over a new socket. The server continues after the last frame that was received.
    Task<> Reconnect() {
        std::string position = "&messageId=" + EscapeUrl(lastMessageId_);
        if (!groupsToken_.empty()) position += "&groupsToken=" + EscapeUrl(groupsToken_);
        const Socket socket = co_await WebSocket::Connect(Url::Parse(url_), settings_);
        co_await ActivateSocket(socket, "/reconnect?", position, IdleTimeout(settings_.keepAliveTimeout));
    }

    // Completes the socket's handshake and makes it the current one.
    Task<> ActivateSocket(Socket socket, std::string step, std::string parameters, Milliseconds idleTimeout) {
        const Milliseconds serversTimeout = ToMilliseconds(negotiated_.TransportConnectTimeout);
        co_await socket->Handshake(Url::Parse(RequestUrl(step, "&transport=webSockets" + parameters)),
                                   {.handshakeTimeout = std::max(serversTimeout, settings_.readTimeout),
                                    .idleTimeout = idleTimeout,
                                    .sendsPings = IgnoresRepeatedCalls(),
                                    .maxMessageSize = kMaxFrameSize});
        ThrowIfClosed();
        socket_ = socket;
        ++socketNumber_;
        isConnected_ = true;
    }

    // Whether the server executes a call only once, even if it receives the call again.
    bool IgnoresRepeatedCalls() const { return negotiated_.TakesCallsAgain; }

    // Returns how long the server may be silent before the connection is restored. Normally the server
    // decides that. But if it ignores repeated calls, a reconnect loses nothing, and `shorterTimeout` detects
    // dead connections sooner.
    Milliseconds IdleTimeout(Milliseconds shorterTimeout) const {
        const Milliseconds serversTimeout = ToMilliseconds(negotiated_.KeepAliveTimeout);
        return IgnoresRepeatedCalls() ? std::min(serversTimeout, shorterTimeout) : serversTimeout;
    }

    // Returns the response's body. Throws if the status isn't 200.
    Task<std::string> Request(std::shared_ptr<HttpConnection> connection, std::string address) {
        const Url url = Url::Parse(address);
        if (!connection->CanBeReusedFor(url)) *connection = co_await HttpConnection::Open(url, settings_);
        HttpResponse response =
            co_await connection->Request("GET", url.target, kMaxResponseSize, settings_.readTimeout);
        if (!response.Ok())
            throw WebSocket::Refused("refused with status " + std::to_string(response.status),
                                     response.status);
        co_return std::move(response.body);
    }

    // Tells the server that this client won't come back, so that the server doesn't keep the connection's
    // state for a reconnect.
    void SendAbort() {
        if (negotiated_.ConnectionToken.empty()) return;
        asio::co_spawn(io_, RequestOnce("POST", RequestUrl("/abort?"), kMaxResponseSize, settings_),
                       asio::detached);
    }

    // Returns the URL for a step of the protocol, like "/start?".
    std::string RequestUrl(const std::string& step,
                           const std::string& parameters = "&transport=webSockets") const {
        std::string url = url_ + step + query_ + parameters;
        if (!negotiated_.ConnectionToken.empty())
            url += "&connectionToken=" + EscapeUrl(negotiated_.ConnectionToken);
        return url;
    }

    void ThrowIfClosed() const {
        if (isClosed_) throw std::runtime_error("closed");
    }

    // ---- what the server sends ----

    // Receives frames until the socket breaks, or until either side closes the connection.
    Task<> ReceiveUntilInterrupted() {
        AddEvents(std::exchange(eventsWhileConnecting_, {}));
        try {
            bool isInterrupted = false;
            while (!isInterrupted && !isClosed_) {
                HubFrame frame = co_await ReadFrame();
                AddEvents(std::move(frame.events));
                isInterrupted = frame.requestsReconnect;
                if (frame.isLast) {
                    isClosed_ = true;
                    closeReason_ = frame.closeReason;
                }
            }
        } catch (const std::exception&) {
            // The socket broke. The error doesn't matter, because the connection will be restored.
        }
        isConnected_ = false;
        socket_->Close();
        TakeNewCalls();  // drops unreliable calls, because the connection is broken now
    }

    // Receives the next frame. One that is too long closes the connection, because the server would send it
    // again after a reconnect.
    Task<HubFrame> ReadFrame() {
        std::string_view text;
        try {
            text = co_await socket_->Read();
        } catch (const WebSocket::MessageTooLong&) {
            HubFrame frame;
            frame.isLast = true;
            frame.events.push_back(
                {.type = EventType::InvalidData, .text = "the server sent too much at once"});
            co_return frame;
        }
        co_return ParseFrame(text);
    }

    // Parses a frame, and remembers its message id, so that a reconnect continues after it. Calls that the
    // frame answers don't have to be sent again, so they are removed. Returns an empty frame if the text is
    // invalid. Only the first invalid frame is reported by an event, because a faulty server would fill the
    // log.
    HubFrame ParseFrame(std::string_view text) {
        try {
            HubFrame frame = HubFrame::Parse(text);
            if (!frame.messageId.empty()) lastMessageId_ = frame.messageId;
            if (!frame.groupsToken.empty()) groupsToken_ = frame.groupsToken;
            for (const auto& event : frame.events) {
                const bool isCallResult = event.type == EventType::Result || event.type == EventType::Failure;
                if (isCallResult) RemoveCall(event.callId);
            }
            return frame;
        } catch (const std::exception& error) {
            HubFrame frame;
            if (!hasReportedInvalidFrame_)
                frame.events.push_back({.type = EventType::InvalidData, .text = error.what()});
            hasReportedInvalidFrame_ = true;
            return frame;
        }
    }

    void AddEvents(std::vector<HubTransport::Event> events) {
        const std::lock_guard lock(mutex_);
        std::move(events.begin(), events.end(), std::back_inserter(events_));
        hasEvents_ = !events_.empty();
    }

    // ---- what the client sends ----

    // Takes over the calls that the main thread has added. While the connection is broken, unreliable ones
    // are dropped.
    void TakeNewCalls() {
        const std::lock_guard lock(mutex_);
        std::move(newCalls_.begin(), newCalls_.end(), std::back_inserter(calls_));
        newCalls_.clear();
        if (!isConnected_) std::erase_if(calls_, &Call::isUnreliable);
    }

    // Sends the first call that hasn't been sent over the current socket yet, and afterwards the next one.
    // Calls are kept until the server has answered, so that they can be sent again after a reconnect. But a
    // server that doesn't recognise repeated calls would execute them twice. In that case, calls are only
    // kept until they are sent.
    void SendNextCall() {
        if (isSending_ || !isConnected_) return;
        const auto call = std::ranges::find_if(
            calls_, [this](const Call& each) { return each.sentOverSocket != socketNumber_; });
        if (call == calls_.end()) return;
        call->sentOverSocket = socketNumber_;
        isSending_ = true;
        const bool isKept = IgnoresRepeatedCalls() && !call->isUnreliable;
        socket_->Write(call->json, [self = shared_from_this(), socketNumber = socketNumber_, id = call->id,
                                    isKept](bool isSent) {
            self->isSending_ = false;
            if (isSent && !isKept) self->RemoveCall(id);
            // A failed call means that its socket is broken. If there is a new socket already, that one sends
            // the next call. Otherwise Run() does this after the reconnect.
            const bool hasNewSocket = socketNumber != self->socketNumber_;
            if (isSent || hasNewSocket) self->SendNextCall();
        });
    }

    void RemoveCall(std::uint64_t id) {
        const auto call = std::ranges::find(calls_, id, &Call::id);
        if (call != calls_.end()) calls_.erase(call);
    }

    asio::io_context& io_;
    const std::string url_;
    NetSettings settings_;  // a copy, because Retry changes the readTimeout
    const Milliseconds maxReadTimeout_;
    std::string query_;  // parameters that all requests have in common

    NegotiateResponse negotiated_;
    Socket socket_;         // the current socket; while reconnecting, the broken one
    int socketNumber_ = 0;  // counts the sockets of this session
    std::vector<HubTransport::Event> eventsWhileConnecting_;  // are reported after `Connected`
    std::string lastMessageId_, groupsToken_;                 // the last ones from the server; see HubFrame
    std::string closeReason_;
    bool hasReportedInvalidFrame_ = false;  // only the first one is reported
    std::deque<Call> calls_;                // calls that aren't sent yet, or may have to be sent again
    bool isConnected_ = false, isSending_ = false;
    bool isClosed_ = false;  // the connection has ended, and won't be restored

    std::mutex mutex_;  // protects the following members, which the main thread and the network thread use
    std::vector<Call> newCalls_;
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
