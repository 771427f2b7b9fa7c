#include "host/hub_server.h"

#include <boost/asio/use_awaitable.hpp>
#include <charconv>
#include <deque>
#include <random>

#include "engine/core/text.h"

namespace host {

using namespace engine;

namespace {

constexpr std::size_t kHistory = 256 * 1024;  // of pushes sent: more than can be on the way in a broken one
constexpr std::size_t kLargestFrame = 64 * 1024;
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

class ClientLine : public Connection, public std::enable_shared_from_this<ClientLine> {
public:
    using Socket = std::shared_ptr<WebSocket>;

    ClientLine(HubServer& server, std::string token)
        : token(std::move(token)), server_(server), allowance_(2 * server.limits_.callsPerSecond) {
        heard = server.timers_.Now();
    }

    void Push(std::string_view hub, std::string_view method, std::string_view text, Weight weight) override {
        const bool fleeting = weight == Weight::Fleeting;
        if (fleeting && (!socket || waitingBytes_ > server_.limits_.outbox / 4)) return;
        std::string json = "{\"H\":";
        WriteText(hub, json);
        json += ",\"M\":";
        WriteText(method, json);
        json += ",\"A\":[";
        WriteText(text, json);
        json += "]}";
        if (answering_ && weight != Weight::Ahead)
            held_.push_back({.text = std::move(json), .isFleeting = fleeting});
        else
            Add({.text = std::move(json), .isFleeting = fleeting});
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

    // After a break clients send again what wasn't answered. What was had before it isn't done twice: the
    // answer has gone out again, or follows as soon as there is one.
    bool HasHad(std::string_view number) {
        const std::uint64_t call = ReadNumber(number);
        had_ = std::max(had_, call);
        if (call == 0 || call > hadBeforeBreak_) return false;
        if (call <= answersLostInBreak_) Close("an answer is lost");
        return true;
    }
    // His client asks again when it comes back.
    void Forget(std::string_view number) {
        had_ = std::min(had_, ReadNumber(number) - 1);
        hadBeforeBreak_ = std::min(hadBeforeBreak_, had_);
    }

    void Beat() {
        beats_ = true;
        SendNext();
    }

    // What may not have arrived on the last socket goes out again. Answers false if that is no longer known.
    bool TakeUp(std::uint64_t cursor) {
        Drop();
        if (cursor < forgotten_) return false;
        hadBeforeBreak_ = had_;
        answersLostInBreak_ = forgottenAnswer_;
        std::deque<Entry> again = std::exchange(sent_, {});
        sentBytes_ = 0;
        for (auto* more : {&flying_, &waiting_})
            std::move(more->begin(), more->end(), std::back_inserter(again));
        flying_.clear();
        std::erase_if(again, [cursor](const Entry& entry) { return entry.number <= cursor; });
        waiting_ = std::move(again);
        waitingBytes_ = 0;
        for (const auto& entry : waiting_) waitingBytes_ += entry.text.size();
        return true;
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
        explicit Turn(ClientLine& line) : line(line) { line.isWorking = true; }
        ~Turn() { line.isWorking = false; }
        ClientLine& line;
    };

    const std::string token;
    Socket socket;
    bool opened = false, isKnown = false;  // the latter to the rules
    bool over = false;
    bool isWorking = false;
    int sockets = 0;  // how many it has had

private:
    struct Entry {
        std::uint64_t number = 0;
        std::string text;
        bool isAnswer = false;
        bool isFleeting = false;
        std::uint64_t call = 0;  // that it answers

        std::size_t Size() const { return text.size() + sizeof(Entry); }
    };

    void Add(Entry entry) {
        if (over) return;
        entry.number = ++last_;
        waitingBytes_ += entry.text.size();
        waiting_.push_back(std::move(entry));
        if (waitingBytes_ > server_.limits_.outbox) {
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

    // An answer, or all the pushes up to the next one.
    std::string NextFrame() {
        if (!greeting_.empty()) return std::exchange(greeting_, {});
        if (over) return std::exchange(farewell_, {});
        const bool beats = std::exchange(beats_, false);
        if (waiting_.empty()) return beats ? "{}" : "";
        std::string pushes;
        while (!waiting_.empty() && pushes.size() < kLargestFrame) {
            Entry& entry = waiting_.front();
            if (entry.isAnswer && !flying_.empty()) break;
            waitingBytes_ -= entry.text.size();
            flying_.push_back(std::move(entry));
            waiting_.pop_front();
            if (flying_.back().isAnswer) return Placed(flying_.back().text);
            pushes += pushes.empty() ? "" : ",";
            pushes += flying_.back().text;
        }
        return Placed("\"M\":[" + pushes + "]");
    }
    // With the client's place in what it has heard by then.
    std::string Placed(const std::string& contents) const {
        return "{\"C\":\"" + std::to_string(flying_.back().number) + "\"," + contents + "}";
    }

    void Sent() {
        sending_ = false;
        for (auto& entry : flying_) {
            if (entry.isFleeting) continue;
            sentBytes_ += entry.Size();
            sent_.push_back(std::move(entry));
        }
        flying_.clear();
        for (; sentBytes_ > kHistory; sent_.pop_front()) {
            sentBytes_ -= sent_.front().Size();
            if (sent_.front().isAnswer)
                forgottenAnswer_ = sent_.front().call;
            else
                forgotten_ = sent_.front().number;
        }
        if (over && farewell_.empty())
            socket->Close();
        else
            SendNext();
    }

    HubServer& server_;
    std::deque<Entry> waiting_, flying_, sent_;
    std::vector<Entry> held_;  // until the answer that they follow
    std::size_t waitingBytes_ = 0, sentBytes_ = 0;
    std::uint64_t last_ = 0;
    std::uint64_t forgotten_ = 0;        // the last push that is no longer in sent_
    std::uint64_t forgottenAnswer_ = 0;  // and the last call whose answer isn't
    std::uint64_t had_ = 0;              // the last call that came
    std::uint64_t hadBeforeBreak_ = 0, answersLostInBreak_ = 0;
    std::string greeting_ = R"({"C":"0","S":1,"M":[]})", farewell_;
    bool answering_ = false, sending_ = false, beats_ = false;
    double allowance_;
};

HubServer::HubServer(std::string path, Rules& rules, Timers& timers, Limits limits, Log log)
    : path_(std::move(path)), rules_(rules), timers_(timers), limits_(limits), log_(std::move(log)) {
    Beat();
}

HubServer::~HubServer() { timers_.Cancel(nextBeat_); }

void HubServer::Beat() {
    for (const auto& [token, line] : std::unordered_map(lines_)) line->Beat();
    nextBeat_ = timers_.After(limits_.keepAlive, [this] { Beat(); });
}

HttpAnswer HubServer::Answer(const std::string& step, const UrlQuery& query) {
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

HttpAnswer HubServer::Negotiate(UrlQuery query) {
    // Some of it is kept in accounts. What calls say is JSON, whose reader takes no other text either.
    const auto isText = [](const auto& said) { return simdjson::validate_utf8(said.second); };
    if (!std::ranges::all_of(query, isText)) return {.status = 400};
    const auto line = std::make_shared<ClientLine>(*this, RandomHex());
    try {
        for (const auto& hub : simdjson::dom::array(parser_.parse(query["connectionData"])))
            line->hubs.push_back(ToLower(std::string_view(hub["name"])));
    } catch (const simdjson::simdjson_error&) {
        return {.status = 400};
    }
    const std::string version = query["clientProtocol"];
    for (const char* own : {"connectionData", "clientProtocol", "_"}) query.erase(own);
    line->query = std::move(query);
    if (!rules_.Admits(*line)) return {.status = 403};
    lines_[line->token] = line;
    offered_.push_back(line);
    while (offered_.size() > kMostUnused) {
        if (const auto oldest = offered_.front().lock(); oldest && !oldest->opened) End(oldest);
        offered_.pop_front();
    }
    timers_.After(limits_.absence, [this, weak = std::weak_ptr(line)] {
        if (const auto left = weak.lock(); left && !left->opened) End(left);
    });
    HubOffer offer;
    offer.Url = path_;
    offer.ConnectionToken = line->token;
    offer.ConnectionId = RandomHex();
    offer.KeepAliveTimeout = limits_.silence;
    offer.DisconnectTimeout = limits_.absence;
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

Task<> HubServer::Serve(std::shared_ptr<Visitor> visitor, UrlQuery query) {
    const LinePtr line = lines_.at(query.at("connectionToken"));
    const bool again = std::exchange(line->opened, true);
    line->address = visitor->Address();
    const int number = ++line->sockets;
    if (again && !line->TakeUp(ReadNumber(query["messageId"]))) {
        log_("a broken connection came back too late to go on without a gap");
        co_return End(line);
    }
    try {
        const Milliseconds silence(static_cast<int>(limits_.silence * 1000));
        const auto socket = co_await visitor->Switch(
            {.opening = kOpening, .silence = silence, .asks = true, .longest = limits_.longestMessage});
        if (number == line->sockets) co_await Listen(line, socket);
    } catch (const WebSocket::TooLong&) {
        log_("a client sent a message of more than " + std::to_string(limits_.longestMessage) + " bytes");
        line->over = true;
    } catch (const std::exception&) {
        // it broke, and can be taken up again
    }
    if (number != line->sockets) co_return;  // it goes on over another socket, or has ended
    if (line->over) co_return End(line);
    line->Drop();
    timers_.After(limits_.absence, [this, weak = std::weak_ptr(line), number] {
        if (const auto left = weak.lock(); left && number == left->sockets) End(left);
    });
}

// Until the socket breaks, or the line goes on over another one.
Task<> HubServer::Listen(LinePtr line, std::shared_ptr<WebSocket> socket) {
    if (!std::exchange(line->isKnown, true)) rules_.Came(*line);
    line->Use(socket);

    // A call that came over the socket before is still worked on: the next one waits for its turn.
    while (line->isWorking) co_await Pause(kGlance);
    while (line->socket == socket) {
        const std::string_view text = co_await socket->Read();
        if (!line->over && line->socket == socket) co_await Take(line, text);
    }
}

Task<> HubServer::Take(LinePtr line, std::string_view text) {
    const ClientLine::Turn turn(*line);
    if (const double wait = line->Hold(timers_.Now()); wait > 0) {
        if (!std::exchange(line->hasErred, true)) log_("a client sends too many messages, they have to wait");
        co_await Pause(Milliseconds(int(wait * 1000 / limits_.hurry)));
    }
    HubCall call;
    try {
        call = HubCall::Read(text);
    } catch (const std::exception& wrong) {
        log_("a client sent what is no call, its connection is closed: " + std::string(wrong.what()));
        co_return line->Close("not a call");
    }
    if (line->HasHad(call.number)) co_return;
    const std::string_view argument = call.arguments.empty() ? "" : std::string_view(call.arguments[0]);
    while (!line->over) {
        std::function<std::string()> work;
        line->BeginCall();
        try {
            const auto answer = rules_.Call(*line, ToLower(call.hub), call.method, argument);
            line->workedOut.reset();
            co_return line->EndCall(call.number, answer);
        } catch (Slow& slow) {
            work = std::move(slow.work);
        } catch (const Later&) {
        }
        line->PauseCall();
        if (!work) {
            co_await Pause(kLater);
            continue;
        }
        while (!worker_.expired()) co_await Pause(kGlance);
        if (line->over || (line->socket && line->socket->HasGone())) co_return line->Forget(call.number);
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
    if (line->isKnown) rules_.Left(*line);
}

}  // namespace host
