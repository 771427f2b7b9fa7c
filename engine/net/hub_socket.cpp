// A hub connection over a WebSocket, taken up again when it breaks.
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <atomic>
#include <deque>
#include <mutex>
#include <random>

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

// The connection as the network's thread sees it. It outlives its HubLink until its last step ends.
class HubLine : public std::enable_shared_from_this<HubLine> {
public:
    HubLine(asio::io_context& io, std::string url, const std::vector<std::string>& hubs,
            const HubLink::Query& query)
        : io_(io), url_(std::move(url)), settings_(NetSettings::Now()) {
        std::string data;
        for (const auto& hub : hubs) {
            data += data.empty() ? "[{\"name\":" : ",{\"name\":";
            std::string name = hub;
            for (char& c : name) c = beast::detail::ascii_tolower(c);
            WriteText(name, data);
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
            if (self->socket_) self->socket_->next_layer().Close();
            if (!self->offer_.ConnectionToken.empty())
                asio::co_spawn(self->io_, SayGoodbye(self), asio::detached);
        });
    }
    void Send(std::string text) {
        {
            const std::lock_guard lock(mutex_);
            outbox_.push_back(std::move(text));
            if (outbox_.size() > 1) return;  // the thread is at it already
        }
        asio::post(io_, [self = shared_from_this()] { self->SendNext(); });
    }
    std::vector<HubLink::Event> Take() {
        if (!hasNews_) return {};  // asked in every frame: the network's thread shouldn't wait for that
        const std::lock_guard lock(mutex_);
        hasNews_ = false;
        return std::exchange(events_, {});
    }

private:
    using Socket = std::shared_ptr<WebSocket>;

    static Task<> Run(std::shared_ptr<HubLine> self) {
        std::string trouble;
        try {
            co_await self->Connect();
            self->Tell({{.news = News::Up}});
            while (!self->over_) {
                self->SendNext();
                co_await self->Listen();
                if (self->over_) break;
                self->Tell({{.news = News::Dropped}});
                if (!co_await self->Resume()) {
                    self->farewell_ = "it broke, and the server doesn't take it up again";
                    break;
                }
                self->Tell({{.news = News::Up}});
            }
            trouble = self->farewell_;
        } catch (const std::exception& error) {
            trouble = Reason(error);
        }
        self->over_ = true;
        self->Tell({{.news = News::Down, .text = trouble}});
    }

    Task<> Connect() {
        const auto answer =
            co_await AskOnce(http::verb::get, Address("/negotiate?", ""), kLongestAnswer, settings_);
        if (!answer.Ok()) throw std::runtime_error("refused with status " + std::to_string(answer.status));
        offer_ = FromJson<HubOffer>(answer.body);
        StopIfOver();
        Tell({{.news = News::Negotiated}});

        static thread_local std::minstd_rand random{std::random_device()()};
        co_await Dial("/connect?", "&tid=" + std::to_string(random() % 11));
        HubFrame first;
        while (!first.begins) first = co_await Next();
        const auto started = co_await AskOnce(http::verb::get, Address("/start?"), kLongestAnswer, settings_);
        if (!started.Ok()) throw std::runtime_error("refused with status " + std::to_string(started.status));
        StopIfOver();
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
        socket_->next_layer().Close();
    }

    // Answers whether it worked before the server forgot about this connection.
    Task<bool> Resume() {
        const auto end = Clock::now() + Seconds(offer_.DisconnectTimeout);
        asio::steady_timer pause(io_);
        for (auto wait = kFirstPause; !over_ && Clock::now() < end;
             wait = std::min(wait * 2, kLongestPause)) {
            try {
                std::string more = "&messageId=" + EscapeUrl(cursor_);
                if (!groups_.empty()) more += "&groupsToken=" + EscapeUrl(groups_);
                co_await Dial("/reconnect?", more);
                co_return true;
            } catch (const std::exception&) {
                if (forgotten_) over_ = true;
            }
            pause.expires_after(wait);
            if (!over_) co_await pause.async_wait(asio::use_awaitable);
        }
        co_return false;
    }

    Task<> Dial(std::string step, std::string more) {
        const Url place = Url::Read(Address(step, "&transport=webSockets" + more));
        Stream stream(io_.get_executor());
        co_await stream.Connect(place, settings_);
        stream.AllowForEver();
        const Socket socket = std::make_shared<WebSocket>(std::move(stream));
        using beast::websocket::stream_base;
        const auto silence =
            offer_.KeepAliveTimeout > 0 ? Seconds(offer_.KeepAliveTimeout) : stream_base::none();
        socket->set_option(stream_base::timeout{Seconds(offer_.TransportConnectTimeout), silence, false});
        socket->read_message_max(kLongestFrame);
        beast::websocket::response_type response;
        try {
            co_await socket->async_handshake(response, place.host + ":" + place.port, place.target,
                                             asio::use_awaitable);
        } catch (const std::exception&) {
            forgotten_ = response.result_int() / 100 == 4;
            throw;
        }
        StopIfOver();
        socket_ = socket;
        buffer_.clear();  // half a message came over the one before: it comes again
        up_ = true;
    }

    static Task<> SayGoodbye(std::shared_ptr<HubLine> self) {
        co_await AskOnce(http::verb::post, self->Address("/abort?"), kLongestAnswer, self->settings_);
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
        boost::system::error_code error;
        co_await socket_->async_read(buffer_, asio::redirect_error(asio::use_awaitable, error));
        HubFrame frame;
        if (error == beast::websocket::error::message_too_big) {
            frame.ends = true;  // taken up again, the connection would bring the same once more
            frame.events.push_back({.news = News::Broken, .text = "the server sent too much at once"});
            co_return frame;
        }
        if (error) throw boost::system::system_error(error);
        try {
            frame = HubFrame::Read({static_cast<const char*>(buffer_.cdata().data()), buffer_.size()});
            if (!frame.cursor.empty()) cursor_ = frame.cursor;
            if (!frame.groups.empty()) groups_ = frame.groups;
        } catch (const std::exception& wrong) {
            frame = {};
            if (!std::exchange(complained_, true))
                frame.events.push_back({.news = News::Broken, .text = wrong.what()});
        }
        buffer_.consume(buffer_.size());
        co_return frame;
    }

    void Tell(std::vector<HubLink::Event> events) {
        const std::lock_guard lock(mutex_);
        std::move(events.begin(), events.end(), std::back_inserter(events_));
        hasNews_ = !events_.empty();
    }

    // ---- what goes out ----

    // A text stays in the outbox until it is out whole: if the connection breaks, it goes over the next one.
    void SendNext() {
        if (sending_ || !up_) return;
        const std::string* text;
        {
            const std::lock_guard lock(mutex_);
            if (outbox_.empty()) return;
            text = &outbox_.front();
        }
        sending_ = true;
        socket_->async_write(asio::buffer(*text), [self = shared_from_this(), socket = socket_](
                                                      const boost::system::error_code& error, std::size_t) {
            self->sending_ = false;
            if (!error) {
                const std::lock_guard lock(self->mutex_);
                self->outbox_.pop_front();
            }
            if (!error || socket != self->socket_) self->SendNext();
        });
    }

    asio::io_context& io_;
    const std::string url_;
    const NetSettings settings_;
    std::string query_;

    HubOffer offer_;
    Socket socket_;
    beast::flat_buffer buffer_;
    std::vector<HubLink::Event> early_;  // came with the server's first frame
    std::string cursor_, groups_, farewell_;
    bool complained_ = false;  // once is enough
    bool up_ = false, sending_ = false, forgotten_ = false;
    bool over_ = false;  // nothing more shall happen

    std::mutex mutex_;
    std::deque<std::string> outbox_;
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
        line_->Send(HubCall::Write(call, hub, message));
    }
    std::vector<Event> Take() override { return line_->Take(); }

private:
    std::shared_ptr<NetThread> thread_;
    std::shared_ptr<HubLine> line_;
};

}  // namespace

std::unique_ptr<HubLink> HubLink::OverSocket(const std::string& url, const std::vector<std::string>& hubs,
                                             const Query& query) {
    return std::make_unique<HubSocket>(url, hubs, query);
}

}  // namespace engine
