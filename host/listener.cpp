/*
 * Serves files and hubs over HTTP on one port. Start() spawns two endless coroutines: Tick()
 * drives the timers, and Accept() spawns a Serve() for each connection. Serve() takes one request
 * after another from Next() and replies through Answer(), until the connection ends or the hubs
 * take it over as a WebSocket. All of this runs on a single thread, so the coroutines share the
 * waiting list, the tags and the simulated line without locks, but whatever blocks one of them
 * blocks all.
 */
#include "host/listener.h"

#include <sys/resource.h>

#include <charconv>
#include <list>
#include <map>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "host/hub_server.h"

namespace host {

using namespace engine;

namespace {

constexpr std::string_view kHubs = "/hub";
constexpr Milliseconds kTick{20}, kPatience{30'000};
constexpr std::size_t kMostWaiting = 1000;  // connections without a request
constexpr std::size_t kParcel = 16 * 1024;  // what is sent in one go: a slow client has kPatience for each

// Every client holds several connections: as many as the system grants.
void AllowManyConnections() {
    rlimit files;
    if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    // Raises the soft limit to the hard one, which needs no privileges. If that fails, the old
    // limit stays in force.
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

}  // namespace

Files ReadFiles(const std::filesystem::path& folder) {
    Files files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        // Names use "/" as separator on every platform, as URLs do. A file that can't be read gets
        // an empty body.
        files[entry.path().lexically_relative(folder).generic_string()] = ReadFile(entry.path()).value_or("");
    }
    return files;
}

struct Listener::Work {
    Work(unsigned short number, const std::string& certificate)
        : httpListener(io, number, certificate, kPatience) {}

    // While this program was stopped nobody could answer it: that time counts for nobody but the calendar,
    // which follows the machine's clock wherever it goes.
    Task<> Tick(Timers* timers, double hurry, const std::atomic<double>* calendarAhead) {
        using Seconds = std::chrono::duration<double>;
        constexpr Seconds kStopped{2};
        auto begin = std::chrono::steady_clock::now(), last = begin;
        const auto calendarBegin = std::chrono::system_clock::now();
        for (;;) {
            co_await Pause(kTick);
            const auto now = std::chrono::steady_clock::now();
            // A gap of more than two seconds between ticks moves `begin` forward by the whole gap.
            // After a stop of 60 seconds `passed` is therefore the same as at the tick before,
            // while `ofCalendar` has grown by 60, and so has `ahead`.
            if (const auto stopped = now - std::exchange(last, now); stopped > kStopped) begin += stopped;
            const Seconds passed = now - begin, ofCalendar = std::chrono::system_clock::now() - calendarBegin;
            timers->ahead = (ofCalendar - passed).count() + *calendarAhead;
            // Advance() gets the total time since the start, not the step since the last tick. An
            // exception must not leave the loop: asio::detached would drop it silently, and no
            // timer would ever run again.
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
        // All connections queue for one line. At 160,000 bytes per second, two parcels of 16,000
        // bytes sent at the same moment wait 0.1 and 0.2 seconds. max() keeps an idle line from
        // saving up time for a later burst.
        lineFree = std::max(lineFree, Clock::now()) + std::chrono::duration_cast<Clock::duration>(time);
        co_await Pause(std::chrono::ceil<Milliseconds>(lineFree - Clock::now()));
    }

    Task<> Accept() {
        for (;;) {
            try {
                asio::co_spawn(io, Serve(co_await httpListener.Accept()), asio::detached);
                continue;
            } catch (const std::exception& error) {
                log("can't take another connection: " + ErrorText(error));
            }
            // Stands outside the handler because co_await isn't allowed in a catch block. The
            // pause keeps a lasting error, such as too few file descriptors, from turning this
            // into a busy loop.
            co_await Pause(std::chrono::seconds(1));
        }
    }

    // Who only takes up room makes some for others, the first ones first.
    std::list<HttpServerConnection*>::iterator Wait(HttpServerConnection& connection) {
        if (waiting.size() >= kMostWaiting) {
            // The closed connection stays in the list, because its own Next() still holds the
            // iterator and erases it. Moving it to the end makes the next newcomer close a
            // different one; splice() keeps the iterator valid.
            waiting.front()->Close();
            waiting.splice(waiting.end(), waiting, waiting.begin());
        }
        return waiting.insert(waiting.end(), &connection);
    }

    // None once he hangs up, or sends what is no request.
    Task<std::optional<HttpServerConnection::Request>> Next(
        std::shared_ptr<HttpServerConnection> connection) {
        std::optional<HttpServerConnection::Request> request;
        const auto place = Wait(*connection);
        try {
            request = co_await connection->ReadRequest();
        } catch (const std::exception& error) {
            log("a client sent what is no request: " + ErrorText(error));
        }
        // Reached after a request, a hang-up and an error alike. The list holds bare pointers, so
        // the entry must go while `connection` still keeps the object alive. From here on Wait()
        // can't close this connection, since it is being served.
        waiting.erase(place);
        co_return request;
    }

    Task<> Serve(std::shared_ptr<HttpServerConnection> connection) {
        while (const auto request = co_await Next(connection)) {
            // Cuts the query off before unescaping, so that an escaped "?" stays part of the name.
            const std::string path = UnescapeUrl(request->target.substr(0, request->target.find('?')));
            // "/hub/ping" gives the step "ping", but "/hubs.txt" and "/hub" alone are looked up as
            // files.
            const bool isHub = path.starts_with(kHubs) && path.substr(kHubs.size()).starts_with('/');
            const std::string step = isHub ? path.substr(kHubs.size() + 1) : "";
            const UrlQuery query = ParseQuery(request->target);
            if (request->isWebSocketUpgrade) {
                if (isHub && hubs->Knows(step, query)) co_return co_await hubs->Serve(connection, query);
                co_return co_await Answer(connection, *request, 404, "");
            }
            if (isHub) {
                const auto answer = hubs->Answer(step, query);
                co_await Answer(connection, *request, answer.status, answer.body);
            } else if (request->method != "GET" && request->method != "HEAD") {
                co_await Answer(connection, *request, 405, "");
            } else {
                // The name is only a key into the files read beforehand, never a path to open. The
                // check for an empty path is needed because substr(1) would throw on it.
                const auto file = files->find(path.empty() ? path : path.substr(1));
                if (file == files->end())
                    co_await Answer(connection, *request, 404, "");
                else
                    co_await Answer(connection, *request, 200, file->second, TagOf(*file));
            }
            if (!request->keepsAlive) co_return;
        }
    }

    const std::string& TagOf(const Files::value_type& file) {
        // Hashes a file on its first request only, so the contents must not change while the
        // listener runs.
        std::string& tag = tags[file.first];
        if (tag.empty()) tag = "\"" + HashOf(file.second).substr(0, 32) + "\"";
        return tag;
    }

    // Where the rest begins that a client asks for whose connection broke; 0 if it wants all, or has to.
    static std::size_t Begin(const HttpServerConnection::Request& request, std::size_t size,
                             const std::string& tag) {
        constexpr std::string_view kFrom = "bytes=";
        const auto range = request.headers.find("range"), condition = request.headers.find("if-range");
        // Without If-Range nobody knows which version the client has the beginning of, and joining
        // two versions would spoil the file, so it gets everything.
        if (range == request.headers.end() || condition == request.headers.end()) return 0;
        const std::string& bytes = range->second;
        if (!bytes.starts_with(kFrom) || !bytes.ends_with('-') || condition->second != tag) return 0;
        std::size_t begin = 0;
        std::from_chars(bytes.data() + kFrom.size(), bytes.data() + bytes.size(), begin);
        // For a file of 1000 bytes, "bytes=400-" gives 400, and "bytes=1000-" gives 0, which means
        // the whole file. If from_chars() finds no number, or one too large, `begin` stays 0 too.
        return begin < size ? begin : 0;
    }

    // An unknown name has an empty body: clients may take whatever text comes for the file.
    Task<> Answer(std::shared_ptr<HttpServerConnection> connection, HttpServerConnection::Request request,
                  int status, std::string_view body, std::string tag = "") {
        // `body` is only a view, so the caller must keep its text alive until this coroutine has
        // ended. Answers without a tag are always sent whole.
        const std::size_t size = body.size(), begin = tag.empty() ? 0 : Begin(request, size, tag);
        if (begin > 0) status = 206;
        std::string head = "HTTP/1.1 " + std::to_string(status) + " \r\n";
        const auto say = [&head](std::string_view name, std::string_view value) {
            head.append(name).append(": ").append(value).append("\r\n");
        };
        if (!tag.empty()) say("ETag", tag);
        if (begin > 0)
            say("Content-Range", "bytes " + std::to_string(begin) + "-" + std::to_string(size - 1) + "/" +
                                     std::to_string(size));
        say("Connection", request.keepsAlive ? "keep-alive" : "close");
        say("Content-Type", body.starts_with('{') ? "application/json" : "application/octet-stream");
        say("Cache-Control", "no-store");
        body.remove_prefix(begin);
        say("Content-Length", std::to_string(body.size()));
        head += "\r\n";
        // Comes after Content-Length, so that HEAD reports the same length as GET.
        if (request.method == "HEAD") body = {};
        if (way > way.zero()) co_await Pause(way);
        // The loop runs at least once, because the head must go out even if the body is empty.
        // 40,000 bytes leave as parcels of 16,384, 16,384 and 7,232, the first one together with
        // the head.
        do {
            const auto parcel = body.substr(0, kParcel);
            co_await connection->Send(head, parcel);
            co_await Travel(head.size() + parcel.size());
            head.clear();
            body.remove_prefix(parcel.size());
        } while (!body.empty());
    }

    std::list<HttpServerConnection*> waiting;
    // Must stay above `httpListener`, whose constructor uses it.
    asio::io_context io{1};
    engine::HttpListener httpListener;
    const Files* files = nullptr;
    std::map<std::string, std::string> tags;  // of files that somebody asked for
    std::unique_ptr<HubServer> hubs;
    double line = 0;
    // When everything queued so far will have passed the simulated line; see Travel().
    std::chrono::steady_clock::time_point lineFree;
    Milliseconds way{};
    Log log;
    std::thread thread;
};

Listener::Listener(unsigned short port, const std::string& certificate) {
    AllowManyConnections();
    // Opens the port already, so Port() and Address() work before Start().
    work_ = std::make_unique<Work>(port, certificate);
}

Listener::~Listener() {
    // run() returns once the current handler is done. The join must come before `work_` is
    // destroyed, because the coroutines use it, and it must not happen on the listener's own
    // thread. If Start() was never called, there is no thread to join.
    work_->io.stop();
    if (work_->thread.joinable()) work_->thread.join();
}

unsigned short Listener::Port() const { return work_->httpListener.Port(); }
std::string Listener::Address() const { return work_->httpListener.Address(); }

// To be called once at most: assigning to a `thread` that is still running would end the program.
void Listener::Start(const Files& files, HubHandler& rules, Timers& timers, const Limits& limits, Log log) {
    work_->files = &files;
    work_->log = log;
    work_->line = limits.fileBytesPerSecond;
    work_->way = Milliseconds(static_cast<int>(limits.latency * 1000));
    work_->hubs = std::make_unique<HubServer>(std::string(kHubs), rules, timers, limits, std::move(log));
    asio::co_spawn(work_->io, work_->Tick(&timers, limits.timeScale, &calendarAhead), asio::detached);
    asio::co_spawn(work_->io, work_->Accept(), asio::detached);
    // Comes last, so that the thread sees all fields set, and because run() would return at once
    // if no coroutine had been spawned yet.
    work_->thread = std::thread([io = &work_->io] { io->run(); });
}

}  // namespace host
