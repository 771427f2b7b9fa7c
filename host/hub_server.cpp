#include "host/hub_server.h"

#include <boost/asio/use_awaitable.hpp>
#include <charconv>
#include <random>

#include "engine/core/text.h"
#include "host/resend_buffer.h"

namespace host {

using namespace engine;

namespace {

constexpr std::size_t kMostUnused = 2000;  // connections asked for, but never opened; the oldest makes room
constexpr Milliseconds kOpening{10'000}, kGlance{10}, kLater{200};
constexpr std::string_view kVersions[] = {"1.2", "1.3", "1.4", "1.5", "2.0", "2.1"};  // all the same to us

std::string RandomHex() {
    static std::random_device random;
    std::string text;
    for (int i = 0; i < 4; ++i) {
        char part[9];
        std::snprintf(part, sizeof part, "%08x", random());
        text += part;
    }
    return text;
}

// 0 if it is none.
std::uint64_t ReadNumber(std::string_view text) {
    std::uint64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

Task<std::string> WorkOut(std::function<std::string()> work) { co_return work(); }

}  // namespace

class ClientConnection : public Connection, public std::enable_shared_from_this<ClientConnection> {
public:
    using Socket = std::shared_ptr<WebSocket>;

    ClientConnection(HubServer& server, std::string token)
        : token(std::move(token)), server_(server), allowance_(2 * server.limits_.callsPerSecond) {
        heard = server.timers_.Now();
    }

    void Push(std::string_view hub, std::string_view method, std::string_view text, Delivery delivery) override {
        const bool isUnreliable = delivery == Delivery::Unreliable;
        if (isUnreliable && (!socket || memory_.Waiting() > server_.limits_.outbox / 4)) return;
        std::string json = "{\"H\":";
        WriteText(hub, json);
        json += ",\"M\":";
        WriteText(method, json);
        json += ",\"A\":[";
        WriteText(text, json);
        json += "]}";
        if (answering_ && delivery != Delivery::BeforeAnswer)
            held_.push_back({.text = std::move(json), .isUnreliable = isUnreliable});
        else
            Add({.text = std::move(json), .isUnreliable = isUnreliable});
    }
    void Close(const std::string& reason) override {
        if (over) return;
        over = true;
        farewell_ = "{\"E\":";
        WriteText(reason, farewell_);
        farewell_ += '}';
        if (sending_)
            socket->Close();  // it may never get to the last word
        else
            SendNext();
    }

    void BeginCall() { answering_ = true; }
    void PauseCall() {
        answering_ = false;
        for (auto& push : std::exchange(held_, {})) Add(std::move(push));
    }
    void EndCall(std::string_view number, const std::optional<std::string>& result) {
        std::string json = "\"I\":";
        WriteText(number, json);
        if (result) {
            json += ",\"R\":";
            WriteText(*result, json);
        }
        Add({.text = std::move(json), .isAnswer = true, .call = ReadNumber(number)});
        PauseCall();
    }

    // Answers whether its answer has gone out again, or follows as soon as there is one.
    bool HasHad(std::string_view number) {
        const ResendBuffer::Call call = memory_.Take(ReadNumber(number));
        if (call == ResendBuffer::Call::AnswerLost) Close("an answer is lost");
        return call != ResendBuffer::Call::New;
    }
    void Forget(std::string_view number) { memory_.Forget(ReadNumber(number)); }

    void Beat() {
        beats_ = true;
        SendNext();
    }

    // Answers false if it can't go on without a gap.
    bool TakeUp(std::uint64_t lastHeard) {
        Drop();
        return memory_.TakeUp(lastHeard);
    }
    void Use(Socket newSocket) {
        socket = std::move(newSocket);
        brokenAt.reset();
        SendNext();
    }
    void Drop() {
        if (socket) {
            socket->Close();
            brokenAt = server_.timers_.Now();
        }
        socket = nullptr;
        sending_ = false;
    }

    // A client may send so much in a burst, and go on at the limit. Answers how many seconds the next call
    // waits: its client stays, for what has piled up while the servers were busy looks the same.
    double Hold(double now) {
        const double rate = server_.limits_.callsPerSecond;
        allowance_ = std::min(allowance_ + Hear(now) * rate, 2 * rate) - 1;
        return std::max(0.0, -allowance_ / rate);
    }

    // While a call is worked on.
    struct Turn {
        explicit Turn(ClientConnection& line) : line(line) { line.isWorking = true; }
        ~Turn() { line.isWorking = false; }
        ClientConnection& line;
    };

    const std::string token;
    Socket socket;
    bool opened = false, isKnown = false;  // the latter to the rules
    bool over = false;
    bool isWorking = false;
    int sockets = 0;  // how many it has had

private:
    void Add(ResendBuffer::Entry entry) {
        if (over) return;
        memory_.Add(std::move(entry));
        if (memory_.Waiting() > server_.limits_.outbox) {
            server_.log_("a client reads too slowly, its connection is closed");
            Close("too slow");
        }
        SendNext();
    }

    void SendNext() {
        if (sending_ || !socket) return;
        std::string text = NextFrame();
        if (text.empty()) return;
        sending_ = true;
        socket->Write(std::make_shared<const std::string>(std::move(text)),
                      [self = shared_from_this(), on = socket.get()](bool isOut) {
                          if (isOut && on == self->socket.get()) self->Sent();
                      });
    }

    std::string NextFrame() {
        if (!greeting_.empty()) return std::exchange(greeting_, {});
        if (over) return std::exchange(farewell_, {});
        const bool beats = std::exchange(beats_, false);
        std::string news = memory_.Next();
        return news.empty() && beats ? "{}" : news;
    }

    void Sent() {
        sending_ = false;
        memory_.Sent();
        if (over && farewell_.empty())
            socket->Close();
        else
            SendNext();
    }

    HubServer& server_;
    ResendBuffer memory_;
    std::vector<ResendBuffer::Entry> held_;  // until the answer that they follow
    std::string greeting_ = R"({"C":"0","S":1,"M":[]})", farewell_;
    bool answering_ = false, sending_ = false, beats_ = false;
    double allowance_;
};

HubServer::HubServer(std::string path, HubHandler& rules, Timers& timers, Limits limits, Log log)
    : path_(std::move(path)), rules_(rules), timers_(timers), limits_(limits), log_(std::move(log)) {
    Beat();
}

HubServer::~HubServer() { timers_.Cancel(nextBeat_); }

void HubServer::Beat() {
    for (const auto& [token, line] : std::unordered_map(lines_)) line->Beat();
    nextBeat_ = timers_.After(limits_.keepAlive, [this] { Beat(); });
}

HttpResponse HubServer::Answer(const std::string& step, const UrlQuery& query) {
    if (step == "negotiate") return Negotiate(query);
    if (step == "ping") return {.status = 200, .body = "{\"Response\":\"pong\"}"};
    const auto token = query.find("connectionToken");
    const auto line = token == query.end() ? lines_.end() : lines_.find(token->second);
    if (line == lines_.end()) return {.status = 404};
    if (step == "start") return {.status = 200, .body = "{\"Response\":\"started\"}"};
    if (step != "abort") return {.status = 404};
    End(line->second);
    return {.status = 200};
}

HttpResponse HubServer::Negotiate(UrlQuery query) {
    // Some of it is kept in accounts. What calls say is JSON, whose reader takes no other text either.
    const auto isText = [](const auto& said) { return simdjson::validate_utf8(said.second); };
    if (!std::ranges::all_of(query, isText)) return {.status = 400};
    const auto line = std::make_shared<ClientConnection>(*this, RandomHex());
    try {
        for (const auto& hub : simdjson::dom::array(parser_.parse(query["connectionData"])))
            line->hubs.push_back(ToLower(std::string_view(hub["name"])));
    } catch (const simdjson::simdjson_error&) {
        return {.status = 400};
    }
    const std::string version = query["clientProtocol"];
    for (const char* own : {"connectionData", "clientProtocol", "_"}) query.erase(own);
    line->query = std::move(query);
    if (!rules_.Accepts(*line)) return {.status = 403};
    lines_[line->token] = line;
    offered_.push_back(line);
    while (offered_.size() > kMostUnused) {
        if (const auto oldest = offered_.front().lock(); oldest && !oldest->opened) End(oldest);
        offered_.pop_front();
    }
    timers_.After(limits_.reconnectTimeout, [this, weak = std::weak_ptr(line)] {
        if (const auto left = weak.lock(); left && !left->opened) End(left);
    });
    NegotiateResponse offer;
    offer.Url = path_;
    offer.ConnectionToken = line->token;
    offer.ConnectionId = RandomHex();
    offer.KeepAliveTimeout = limits_.connectionTimeout;
    offer.DisconnectTimeout = limits_.reconnectTimeout;
    offer.TakesCallsAgain = true;
    if (std::ranges::find(kVersions, version) != std::end(kVersions)) offer.ProtocolVersion = version;
    return {.status = 200, .body = ToJson(offer)};
}

bool HubServer::Knows(const std::string& step, const UrlQuery& query) const {
    const auto token = query.find("connectionToken");
    const auto line = token == query.end() ? lines_.end() : lines_.find(token->second);
    if (line == lines_.end() || line->second->over) return false;
    return line->second->opened ? step == "reconnect" : step == "connect";
}

Task<> HubServer::Serve(std::shared_ptr<HttpServerConnection> connection, UrlQuery query) {
    const LinePtr line = lines_.at(query.at("connectionToken"));
    const bool again = std::exchange(line->opened, true);
    line->address = connection->ClientAddress();
    const int number = ++line->sockets;
    if (again && !line->TakeUp(ReadNumber(query["messageId"]))) {
        log_("a broken connection came back too late to go on without a gap");
        co_return End(line);
    }
    try {
        const Milliseconds silence(static_cast<int>(limits_.connectionTimeout * 1000));
        const auto socket =
            co_await connection->UpgradeToWebSocket({.handshakeTimeout = kOpening,
                                                     .idleTimeout = silence,
                                                     .sendsPings = true,
                                                     .maxMessageSize = limits_.longestMessage});
        if (number == line->sockets) co_await Listen(line, socket);
    } catch (const WebSocket::MessageTooLong&) {
        log_("a client sent a message of more than " + std::to_string(limits_.longestMessage) + " bytes");
        line->over = true;
    } catch (const std::exception&) {
        // it broke, and can be taken up again
    }
    if (number != line->sockets) co_return;  // it goes on over another socket, or has ended
    if (line->over) co_return End(line);
    line->Drop();
    timers_.After(limits_.reconnectTimeout, [this, weak = std::weak_ptr(line), number] {
        if (const auto left = weak.lock(); left && number == left->sockets) End(left);
    });
}

// Until the socket breaks, or the line goes on over another one.
Task<> HubServer::Listen(LinePtr line, std::shared_ptr<WebSocket> socket) {
    if (!std::exchange(line->isKnown, true)) rules_.OnConnected(*line);
    line->Use(socket);

    // A call that came over the socket before is still worked on: the next one waits for its turn.
    while (line->isWorking) co_await Pause(kGlance);
    while (line->socket == socket) {
        const std::string_view text = co_await socket->Read();
        if (!line->over && line->socket == socket) co_await Take(line, text);
    }
}

Task<> HubServer::Take(LinePtr line, std::string_view text) {
    const ClientConnection::Turn turn(*line);
    HubCall call;
    try {
        call = HubCall::Parse(text);
    } catch (const std::exception& wrong) {
        log_("a client sent what is no call, its connection is closed: " + std::string(wrong.what()));
        co_return line->Close("not a call");
    }
    const bool hasHad = line->HasHad(call.id);  // its client may send it again while it waits
    if (const double wait = line->Hold(timers_.Now()); wait > 0) {
        if (!std::exchange(line->hasErred, true)) log_("a client sends too many messages, they have to wait");
        co_await Pause(Milliseconds(int(wait * 1000 / limits_.timeScale)));
    }
    if (hasHad) co_return;
    const std::string_view argument = call.arguments.empty() ? "" : std::string_view(call.arguments[0]);
    while (!line->over) {
        std::function<std::string()> work;
        line->BeginCall();
        try {
            const auto answer = rules_.Call(*line, ToLower(call.hub), call.method, argument);
            line->workedOut.reset();
            co_return line->EndCall(call.id, answer);
        } catch (BackgroundWork& slow) {
            work = std::move(slow.work);
        } catch (const RetryLater&) {
        }
        line->PauseCall();
        if (!work) {
            co_await Pause(kLater);
            continue;
        }
        while (!worker_.expired()) co_await Pause(kGlance);
        const bool hasGone = line->socket && line->socket->HasPeerClosed();
        if (hasGone) line->Drop();  // or what he called after this would be done before it
        if (hasGone || line->over) co_return line->Forget(call.id);
        const auto worker = std::make_shared<char>();
        worker_ = worker;
        line->workedOut = co_await asio::co_spawn(slowly_, WorkOut(std::move(work)), asio::use_awaitable);
    }
}

void HubServer::End(LinePtr line) {
    if (lines_.erase(line->token) == 0) return;
    line->over = true;
    line->sockets++;
    line->Drop();
    if (line->isKnown) rules_.OnDisconnected(*line);
}

}  // namespace host
