#include "host/listener.h"

#include <sys/resource.h>

#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <charconv>
#include <list>
#include <map>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "host/hub_server.h"

namespace host {

using namespace engine;
using asio::ip::tcp;

namespace {

constexpr std::string_view kHubs = "/hub";
constexpr Milliseconds kTick{20}, kPatience{30'000};
constexpr std::uint32_t kLongestHeader = 16 * 1024;
constexpr std::size_t kMostWaiting = 1000;  // connections without a request
constexpr std::size_t kParcel = 16 * 1024;  // what is sent in one go on a slow line

// Every client holds several connections: as many as the system grants.
void AllowManyConnections() {
    rlimit files;
    if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

}  // namespace

Files ReadFiles(const std::filesystem::path& folder) {
    Files files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        files[entry.path().lexically_relative(folder).generic_string()] = ReadFile(entry.path()).value_or("");
    }
    return files;
}

struct Listener::Work {
    Work(unsigned short port, const std::string& pem)
        : acceptor(io, {asio::ip::address_v4::loopback(), port}) {
        if (pem.empty()) return;
        certificate = std::make_shared<asio::ssl::context>(asio::ssl::context::tls_server);
        certificate->use_certificate_chain(asio::buffer(pem));
        certificate->use_private_key(asio::buffer(pem), asio::ssl::context::pem);
    }

    // While this program was stopped nobody could answer it: that time counts for nobody but the calendar,
    // which follows the machine's clock wherever it goes.
    Task<> Tick(Timers* timers, double hurry) {
        using Seconds = std::chrono::duration<double>;
        constexpr Seconds kStopped{2};
        auto begin = std::chrono::steady_clock::now(), last = begin;
        const auto calendarBegin = std::chrono::system_clock::now();
        asio::steady_timer timer(io);
        for (;;) {
            timer.expires_after(kTick);
            co_await timer.async_wait(asio::use_awaitable);
            const auto now = std::chrono::steady_clock::now();
            if (const auto stopped = now - std::exchange(last, now); stopped > kStopped) begin += stopped;
            const Seconds passed = now - begin, ofCalendar = std::chrono::system_clock::now() - calendarBegin;
            timers->ahead = (ofCalendar - passed).count();
            try {
                timers->Advance(passed.count() * hurry);
            } catch (const std::exception& error) {  // one of them; the others wait for the next tick
                log("something that was due failed: " + std::string(error.what()));
            }
        }
    }

    // Until so many bytes have gone to their players.
    Task<> Travel(std::size_t bytes) {
        using Clock = std::chrono::steady_clock;
        if (line <= 0) co_return;
        const std::chrono::duration<double> time(static_cast<double>(bytes) / line);
        lineFree = std::max(lineFree, Clock::now()) + std::chrono::duration_cast<Clock::duration>(time);
        asio::steady_timer timer(io, lineFree);
        co_await timer.async_wait(asio::use_awaitable);
    }

    Task<> Accept() {
        for (;;) {
            boost::system::error_code error;
            tcp::socket socket =
                co_await acceptor.async_accept(asio::redirect_error(asio::use_awaitable, error));
            if (!error) {
                socket.set_option(tcp::no_delay(true), error);
                const std::string address = socket.remote_endpoint(error).address().to_string();
                asio::co_spawn(io, Serve(Stream(std::move(socket)), address), asio::detached);
                continue;
            }
            log("can't take another connection: " + error.message());
            asio::steady_timer pause(io, std::chrono::seconds(1));
            co_await pause.async_wait(asio::use_awaitable);
        }
    }

    // Who only takes up room makes some for others, the first ones first.
    std::list<Stream*>::iterator Wait(Stream& stream) {
        if (waiting.size() >= kMostWaiting) {
            waiting.front()->Close();
            waiting.splice(waiting.end(), waiting, waiting.begin());
        }
        return waiting.insert(waiting.end(), &stream);
    }

    // Until the client hangs up, asks for a WebSocket, or sends what is no request.
    Task<> Serve(Stream stream, std::string address) {
        stream.Allow(kPatience);
        if (certificate) co_await stream.Accept(certificate);
        beast::flat_buffer buffer;
        for (bool goesOn = true; goesOn;) {
            http::request_parser<http::string_body> parser;
            parser.header_limit(kLongestHeader);
            parser.body_limit(kLongestHeader);
            stream.Allow(kPatience);
            boost::system::error_code error;
            const auto place = Wait(stream);
            co_await http::async_read(stream, buffer, parser,
                                      asio::redirect_error(asio::use_awaitable, error));
            waiting.erase(place);
            if (error) {
                if (error.category() == http::make_error_code(http::error::bad_method).category() &&
                    error != http::error::end_of_stream)
                    log("a client sent what is no request: " + error.message());
                co_return;
            }
            auto request = parser.release();
            const std::string target(request.target());
            const std::string path = UnescapeUrl(target.substr(0, target.find('?')));
            const bool isHub = path.starts_with(kHubs) && path.substr(kHubs.size()).starts_with('/');
            const std::string step = isHub ? path.substr(kHubs.size() + 1) : "";
            if (beast::websocket::is_upgrade(request)) {
                if (isHub && hubs->Knows(step, ReadQuery(target)))
                    co_return co_await hubs->Serve(std::move(stream), std::move(request), std::move(address));
                co_await Answer(&stream, request, 404, "");
                co_return;
            }
            goesOn = request.keep_alive();
            if (isHub) {
                const auto answer = hubs->Answer(step, ReadQuery(target));
                co_await Answer(&stream, request, answer.status, answer.body);
            } else if (request.method() != http::verb::get && request.method() != http::verb::head) {
                co_await Answer(&stream, request, 405, "");
            } else {
                const auto file = files->find(path.empty() ? path : path.substr(1));
                if (file == files->end())
                    co_await Answer(&stream, request, 404, "");
                else
                    co_await Answer(&stream, request, 200, file->second, TagOf(*file));
            }
        }
    }

    const std::string& TagOf(const Files::value_type& file) {
        std::string& tag = tags[file.first];
        if (tag.empty()) tag = "\"" + HashOf(file.second).substr(0, 32) + "\"";
        return tag;
    }

    // Where the rest begins that a client asks for whose connection broke; 0 if it wants all, or has to.
    static std::size_t Begin(const HubServer::Request& request, std::size_t size, const std::string& tag) {
        constexpr std::string_view kFrom = "bytes=";
        const std::string_view range = request[http::field::range];
        if (!range.starts_with(kFrom) || !range.ends_with('-') || request[http::field::if_range] != tag)
            return 0;
        std::size_t begin = 0;
        std::from_chars(range.data() + kFrom.size(), range.data() + range.size(), begin);
        return begin < size ? begin : 0;
    }

    // An unknown name has an empty body: clients may take whatever text comes for the file.
    Task<> Answer(Stream* stream, HubServer::Request request, int status, std::string_view body,
                  std::string tag = "") {
        const std::size_t size = body.size(), begin = tag.empty() ? 0 : Begin(request, size, tag);
        if (begin > 0) status = 206;
        http::response<http::span_body<const char>> response(http::int_to_status(status), request.version());
        if (!tag.empty()) response.set(http::field::etag, tag);
        if (begin > 0)
            response.set(http::field::content_range, "bytes " + std::to_string(begin) + "-" +
                                                         std::to_string(size - 1) + "/" +
                                                         std::to_string(size));
        response.keep_alive(request.keep_alive());
        response.set(http::field::content_type,
                     body.starts_with('{') ? "application/json" : "application/octet-stream");
        response.set(http::field::cache_control, "no-store");
        body.remove_prefix(begin);
        response.content_length(body.size());
        if (request.method() != http::verb::head) response.body() = {body.data(), body.size()};
        http::response_serializer<http::span_body<const char>> serializer(response);
        if (line > 0) serializer.limit(kParcel);
        asio::steady_timer timer(io, way);
        if (way > way.zero()) co_await timer.async_wait(asio::use_awaitable);
        while (!serializer.is_done()) {
            stream->Allow(kPatience);
            co_await Travel(co_await http::async_write_some(*stream, serializer, asio::use_awaitable));
        }
    }

    std::list<Stream*> waiting;
    asio::io_context io{1};
    tcp::acceptor acceptor;
    std::shared_ptr<asio::ssl::context> certificate;
    const Files* files = nullptr;
    std::map<std::string, std::string> tags;  // of files that somebody asked for
    std::unique_ptr<HubServer> hubs;
    double line = 0;
    std::chrono::steady_clock::time_point lineFree;
    std::chrono::steady_clock::duration way{};
    Log log;
    std::thread thread;
};

Listener::Listener(unsigned short port, const std::string& certificate) {
    AllowManyConnections();
    work_ = std::make_unique<Work>(port, certificate);
}

Listener::~Listener() {
    work_->io.stop();
    if (work_->thread.joinable()) work_->thread.join();
}

unsigned short Listener::Port() const { return work_->acceptor.local_endpoint().port(); }

void Listener::Start(const Files& files, Rules& rules, Timers& timers, const Limits& limits, Log log) {
    work_->files = &files;
    work_->log = log;
    work_->line = limits.line;
    work_->way = std::chrono::duration_cast<std::chrono::steady_clock::duration>(
        std::chrono::duration<double>(limits.way));
    work_->hubs = std::make_unique<HubServer>(std::string(kHubs), rules, timers, limits, std::move(log));
    asio::co_spawn(work_->io, work_->Tick(&timers, limits.hurry), asio::detached);
    asio::co_spawn(work_->io, work_->Accept(), asio::detached);
    work_->thread = std::thread([io = &work_->io] { io->run(); });
}

}  // namespace host
