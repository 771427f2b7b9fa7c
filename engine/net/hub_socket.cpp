// A hub connection over a WebSocket, taken up again when it breaks.
#include <atomic>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <deque>
#include <mutex>
#include <random>

#include "engine/core/text.h"
#include "engine/net/hub_link.h"
#include "engine/net/hub_protocol.h"
#include "engine/net/stream.h"

namespace engine {

namespace {

using News = HubLink::News;
using Clock = std::chrono::steady_clock;

constexpr std::size_t kLongestAnswer = 64 * 1024;
constexpr std::size_t kLongestFrame = 4 * 1024 * 1024;
constexpr Milliseconds kFirstPause{250}, kLongestPause{2000};

Milliseconds Seconds(double seconds) {
    return Milliseconds(static_cast<int>(std::clamp(seconds, 0.0, 3600.0) * 1000));
}

// A web socket's line, which is made while its owner does something else.
class LineToCome {
public:
    using Socket = std::shared_ptr<WebSocket>;

    LineToCome(asio::io_context& io, Task<Socket> task) : end_(std::make_shared<End>(io)) {
        asio::co_spawn(io, std::move(task), [end = end_](std::exception_ptr trouble, Socket socket) {
            end->trouble = std::move(trouble), end->socket = std::move(socket);
            end->time.expires_at(Clock::time_point::min());
        });
    }
    Task<Socket> Made() {
        boost::system::error_code known;
        co_await end_->time.async_wait(asio::redirect_error(asio::use_awaitable, known));
        if (end_->trouble) std::rethrow_exception(end_->trouble);
        co_return end_->socket;
    }

private:
    struct End {
        explicit End(asio::io_context& io) : time(io, Clock::time_point::max()) {}
        asio::steady_timer time;
        std::exception_ptr trouble;
        Socket socket;
    };
    std::shared_ptr<End> end_;
};

// The connection as the network's thread sees it. It outlives its HubLink until its last step ends.
class HubLine : public std::enable_shared_from_this<HubLine> {
public:
    HubLine(asio::io_context& io, std::string url, const std::vector<std::string>& hubs,
            const HubLink::Query& query)
        : io_(io), url_(std::move(url)), settings_(NetSettings::Now()), patience_(settings_.readWait) {
        std::string data;
        for (const auto& hub : hubs) {
            data += data.empty() ? "[{\"name\":" : ",{\"name\":";
            WriteText(ToLower(hub), data);
            data += '}';
        }
        query_ = "clientProtocol=1.5&connectionData=" + EscapeUrl(data + "]");
        for (const auto& [name, value] : query) query_ += "&" + EscapeUrl(name) + "=" + EscapeUrl(value);
    }

    // ---- called by the main thread ----
    void Open() { asio::co_spawn(io_, Run(shared_from_this()), asio::detached); }
    void HangUp() {
        asio::post(io_, [self = shared_from_this()] {
            if (self->over_) return;
            self->over_ = true;
            if (self->socket_) self->socket_->Close();
            self->SayGoodbye();
        });
    }
    void Send(std::uint64_t call, std::string text, bool isFleeting) {
        {
            const std::lock_guard lock(mutex_);
            written_.push_back({call, std::make_shared<const std::string>(std::move(text)), isFleeting});
            if (written_.size() > 1) return;  // the thread has been told
        }
        asio::post(io_, [self = shared_from_this()] {
            self->Collect();
            self->SendNext();
        });
    }
    std::vector<HubLink::Event> Take() {
        if (!hasNews_) return {};  // asked in every frame: the network's thread shouldn't wait for that
        const std::lock_guard lock(mutex_);
        hasNews_ = false;
        return std::exchange(events_, {});
    }

private:
    using Socket = std::shared_ptr<WebSocket>;

    struct Letter {
        std::uint64_t call;
        std::shared_ptr<const std::string> text;
        bool isFleeting;
        int socket = 0;  // the last one that it was sent over
    };

    static Task<> Run(std::shared_ptr<HubLine> self) {
        std::string trouble;
        try {
            co_await self->Insist(&HubLine::Connect, self->settings_.hubWait);
            self->Tell({{.news = News::Up}});
            while (!self->over_) {
                self->SendNext();
                co_await self->Listen();
                if (self->over_) break;
                self->Tell({{.news = News::Dropped}});
                co_await self->Insist(&HubLine::Resume, Seconds(self->offer_.DisconnectTimeout));
                self->Tell({{.news = News::Up}});
            }
            trouble = self->farewell_;
        } catch (const std::exception& error) {
            trouble = Reason(error);
        }
        self->over_ = true;
        self->Tell({{.news = News::Down, .text = trouble}});
    }

    // What fails in passing is tried again for so long; a server that plainly refuses isn't asked twice. A
    // silence may be that of a dead line, and is soon given up; one that goes on is that of a slow server.
    Task<> Insist(Task<> (HubLine::*step)(), Milliseconds patience) {
        const auto begin = Clock::now(), end = begin + patience;
        for (auto wait = kFirstPause; !over_; wait = std::min(wait * 2, kLongestPause)) {
            const bool goesOn = Clock::now() - begin > settings_.doubt;
            settings_.readWait = goesOn ? patience_ : std::min(patience_, settings_.doubt);
            try {
                co_return co_await (this->*step)();
            } catch (const std::exception& error) {
                const auto* refused = dynamic_cast<const WebSocket::Refused*>(&error);
                if (over_ || (refused && refused->status / 100 == 4) || Clock::now() + wait > end) throw;
            }
            co_await Pause(wait);
        }
    }

    Task<> Connect() {
        SayGoodbye();  // the server may still wait for what broke on the way
        offer_ = {}, cursor_.clear(), groups_.clear();
        // A server may be far: while it answers over one line, the socket's is made.
        const Url server = Url::Read(url_);
        LineToCome socket(io_, WebSocket::To(server, settings_));
        const auto line = std::make_shared<HttpLine>(co_await HttpLine::To(server, settings_));
        offer_ = FromJson<HubOffer>(co_await Ask(line, Address("/negotiate?", "")));
        StopIfOver();
        Tell({{.news = News::Negotiated}});

        static thread_local std::minstd_rand random{std::random_device()()};
        co_await Open(co_await socket.Made(), "/connect?", "&tid=" + std::to_string(random() % 11),
                      settings_.readWait);
        HubFrame first;
        while (!first.begins) first = co_await Next();
        co_await Ask(line, Address("/start?"));
        StopIfOver();
        socket_->EndAfter(Silence(settings_.doubt));
        early_ = std::move(first.events);
    }

    // Until the connection breaks.
    Task<> Listen() {
        Tell(std::exchange(early_, {}));
        try {
            for (bool goesOn = true; goesOn && !over_;) {
                HubFrame frame = co_await Next();
                Tell(std::move(frame.events));
                goesOn = !frame.asksToDialAgain;
                if (frame.ends) {
                    over_ = true;
                    farewell_ = frame.farewell;
                }
            }
        } catch (const std::exception&) {
            // what can be mended is, and needs no words
        }
        up_ = false;
        socket_->Close();
        Collect();
    }

    Task<> Resume() {
        std::string more = "&messageId=" + EscapeUrl(cursor_);
        if (!groups_.empty()) more += "&groupsToken=" + EscapeUrl(groups_);
        co_await Open(co_await WebSocket::To(Url::Read(url_), settings_), "/reconnect?", more,
                      settings_.doubt);
    }

    Task<std::string> Ask(std::shared_ptr<HttpLine> line, std::string address) {
        const Url place = Url::Read(address);
        if (!line->Leads(place)) *line = co_await HttpLine::To(place, settings_);
        HttpAnswer answer = co_await line->Ask("GET", place.target, kLongestAnswer, settings_.readWait);
        if (!answer.Ok())
            throw WebSocket::Refused("refused with status " + std::to_string(answer.status), answer.status);
        co_return std::move(answer.body);
    }

    // Where a new socket costs nothing, a silent one is soon given up.
    Milliseconds Silence(Milliseconds doubt) const {
        const Milliseconds longest = Seconds(offer_.KeepAliveTimeout);
        return offer_.TakesCallsAgain ? std::min(longest, doubt) : longest;
    }

    // While the server takes its time to start, nobody reads what it answers: then `doubt` is to be long.
    Task<> Open(Socket socket, std::string step, std::string more, Milliseconds doubt) {
        co_await socket->Open(
            Url::Read(Address(step, "&transport=webSockets" + more)),
            {.opening = std::max(Seconds(offer_.TransportConnectTimeout), settings_.readWait),
             .silence = Silence(doubt),
             .asks = offer_.TakesCallsAgain,
             .longest = kLongestFrame});
        StopIfOver();
        socket_ = socket;
        ++sockets_;
        up_ = true;
    }

    void SayGoodbye() {
        if (offer_.ConnectionToken.empty()) return;
        asio::co_spawn(io_, AskOnce("POST", Address("/abort?"), kLongestAnswer, settings_), asio::detached);
    }

    std::string Address(const std::string& step, const std::string& more = "&transport=webSockets") const {
        std::string address = url_ + step + query_ + more;
        if (!offer_.ConnectionToken.empty())
            address += "&connectionToken=" + EscapeUrl(offer_.ConnectionToken);
        return address;
    }

    void StopIfOver() const {
        if (over_) throw std::runtime_error("closed");
    }

    // ---- what comes ----

    Task<HubFrame> Next() {
        HubFrame frame;
        std::string_view text;
        try {
            text = co_await socket_->Read();
        } catch (const WebSocket::TooLong&) {
            frame.ends = true;  // taken up again, the connection would bring the same once more
            frame.events.push_back({.news = News::Broken, .text = "the server sent too much at once"});
            co_return frame;
        }
        try {
            frame = HubFrame::Read(text);
            if (!frame.cursor.empty()) cursor_ = frame.cursor;
            if (!frame.groups.empty()) groups_ = frame.groups;
            for (const auto& event : frame.events)
                if (event.news == News::Result || event.news == News::Failure) Forget(event.call);
        } catch (const std::exception& wrong) {
            frame = {};
            if (!std::exchange(complained_, true))
                frame.events.push_back({.news = News::Broken, .text = wrong.what()});
        }
        co_return frame;
    }

    void Tell(std::vector<HubLink::Event> events) {
        const std::lock_guard lock(mutex_);
        std::move(events.begin(), events.end(), std::back_inserter(events_));
        hasNews_ = !events_.empty();
    }

    // ---- what goes out ----

    void Collect() {
        const std::lock_guard lock(mutex_);
        std::move(written_.begin(), written_.end(), std::back_inserter(letters_));
        written_.clear();
        if (!up_) std::erase_if(letters_, &Letter::isFleeting);
    }

    // A letter is kept until it is answered, and goes out once over each socket. To a server that would do it
    // twice it goes only until it is out whole.
    void SendNext() {
        if (sending_ || !up_) return;
        const auto next = std::ranges::find_if(letters_, [this](auto& l) { return l.socket != sockets_; });
        if (next == letters_.end()) return;
        next->socket = sockets_;
        sending_ = true;
        const bool isDone = next->isFleeting || !offer_.TakesCallsAgain;
        socket_->Write(next->text, [self = shared_from_this(), socket = socket_.get(), call = next->call,
                                    isDone](bool isOut) {
            self->sending_ = false;
            if (isOut && isDone) self->Forget(call);
            if (isOut || socket != self->socket_.get()) self->SendNext();
        });
    }

    void Forget(std::uint64_t call) {
        const auto letter = std::ranges::find(letters_, call, &Letter::call);
        if (letter != letters_.end()) letters_.erase(letter);
    }

    asio::io_context& io_;
    const std::string url_;
    NetSettings settings_;
    const Milliseconds patience_;  // for an answer
    std::string query_;

    HubOffer offer_;
    Socket socket_;
    std::vector<HubLink::Event> early_;  // came with the server's first frame
    std::string cursor_, groups_, farewell_;
    bool complained_ = false;     // once is enough
    std::deque<Letter> letters_;  // in the order of the calls
    int sockets_ = 0;             // how many there have been
    bool up_ = false, sending_ = false;
    bool over_ = false;  // nothing more shall happen

    std::mutex mutex_;
    std::vector<Letter> written_;  // by the main thread
    std::vector<HubLink::Event> events_;
    std::atomic<bool> hasNews_ = false;
};

class HubSocket : public HubLink {
public:
    HubSocket(const std::string& url, const std::vector<std::string>& hubs, const Query& query)
        : thread_(NetThread::Now()), line_(std::make_shared<HubLine>(thread_->Io(), url, hubs, query)) {
        line_->Open();
    }
    ~HubSocket() override { line_->HangUp(); }

    void Send(std::uint64_t call, const std::string& hub, const HubMessage& message) override {
        line_->Send(call, HubCall::Write(call, hub, message), message.isFleeting);
    }
    std::vector<Event> Take() override { return line_->Take(); }

private:
    std::shared_ptr<NetThread> thread_;
    std::shared_ptr<HubLine> line_;
};

}  // namespace

HubLink::Dial HubLink::dial = &OverSocket;

std::unique_ptr<HubLink> HubLink::OverSocket(const std::string& url, const std::vector<std::string>& hubs,
                                             const Query& query) {
    return std::make_unique<HubSocket>(url, hubs, query);
}

}  // namespace engine
