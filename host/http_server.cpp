#include "host/http_server.h"

#include <sys/resource.h>

#include <atomic>
#include <charconv>
#include <list>
#include <map>

#include "engine/core/cipher.h"
#include "engine/core/files.h"
#include "host/hub_server.h"

namespace host {

using namespace engine;
using SteadyClock = std::chrono::steady_clock;

namespace {

constexpr std::string_view kHubPath = "/hub", kHubUrlPrefix = "/hub/";
enum HttpStatus : int { kOk = 200, kPartialContent = 206, kNotFound = 404, kMethodNotAllowed = 405 };
constexpr Milliseconds kTickInterval{20};
constexpr Milliseconds kTimeout{30'000};  // for reading a request, and for sending one chunk
constexpr std::size_t kMaxIdle = 1000;    // connections that have sent no request yet
// Bytes. Small enough that a slow client receives a chunk within kTimeout.
constexpr std::size_t kChunkSize = 16 * 1024;

// Raises the limit of open files, which includes connections. Each client has several of them, so that a few
// hundred players would reach the default limit.
void RaiseConnectionLimit() {
    rlimit files;
    if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

std::string_view HeaderOrEmpty(const HttpServerConnection::Request& request, const std::string& name) {
    const auto header = request.headers.find(name);
    return header == request.headers.end() ? std::string_view() : header->second;
}

// Returns the first byte that a client needs after a broken download, or 0 if the whole file has to be sent,
// for example because it has changed since.
std::size_t ResumeOffset(const HttpServerConnection::Request& request, std::size_t fileSize,
                         const std::string& etag) {
    constexpr std::string_view kUnit = "bytes=";
    const std::string_view range = HeaderOrEmpty(request, "range");  // for example "bytes=500-"
    const bool asksForRest = range.starts_with(kUnit) && range.ends_with('-');
    const bool isSameFile = HeaderOrEmpty(request, "if-range") == etag;
    if (!asksForRest || !isSameFile) return 0;
    std::size_t firstByte = 0;  // stays 0 if the range has no number
    std::from_chars(range.data() + kUnit.size(), range.data() + range.size(), firstByte);
    return firstByte < fileSize ? firstByte : 0;
}

// Answers of the hubs are JSON texts, all others are files. A file that begins with "{" gets the same type as
// the answers, which does no harm, because clients accept every type except that of web pages.
std::string_view ContentTypeOf(std::string_view body) {
    return body.starts_with('{') ? "application/json" : "application/octet-stream";
}

// Returns the header of a response that contains `body` from `firstByte` on. Files have an etag, other
// answers have none. Clients must not cache files, but use the etag to continue a broken download: see
// ResumeOffset().
std::string ResponseHeader(const HttpServerConnection::Request& request, int status, std::string_view body,
                           std::size_t firstByte, const std::string& etag) {
    const bool isPartial = firstByte > 0;
    // HTTP demands the space after the status code, even if no text follows.
    std::string header = "HTTP/1.1 " + std::to_string(isPartial ? kPartialContent : status) + " \r\n";
    const auto add = [&header](std::string_view name, std::string_view value) {
        header.append(name).append(": ").append(value).append("\r\n");
    };
    const std::size_t size = body.size();
    if (!etag.empty()) add("ETag", etag);
    if (isPartial)
        add("Content-Range", "bytes " + std::to_string(firstByte) + "-" + std::to_string(size - 1) + "/" +
                                 std::to_string(size));
    add("Connection", request.keepsAlive ? "keep-alive" : "close");
    add("Content-Type", ContentTypeOf(body));
    add("Cache-Control", "no-store");
    add("Content-Length", std::to_string(size - firstByte));
    header += "\r\n";
    return header;
}

// Measures for how long the program has run. The time in which the machine was suspended doesn't count.
class AwakeClock {
public:
    using Seconds = std::chrono::duration<double>;

    // To be called regularly: a long pause between two calls means that the machine was suspended.
    Seconds UpdateAndGetAwakeTime() {
        constexpr Seconds kLongestPause{2};
        const auto now = SteadyClock::now();
        const auto pause = now - lastUpdate_;
        lastUpdate_ = now;
        const bool wasSuspended = pause > kLongestPause;
        if (wasSuspended) start_ += pause;
        return now - start_;
    }

private:
    SteadyClock::time_point start_ = SteadyClock::now(), lastUpdate_ = start_;
};

}  // namespace

// Reads all files of a folder into memory, by their paths in that folder.
Files ReadFiles(const std::filesystem::path& folder) {
    Files files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        files[entry.path().lexically_relative(folder).generic_string()] = ReadFile(entry.path()).value_or("");
    }
    return files;
}

struct HttpServer::Impl {
    using Request = HttpServerConnection::Request;
    using ConnectionPtr = std::shared_ptr<HttpServerConnection>;
    using IdleList = std::list<HttpServerConnection*>;

    Impl(unsigned short port, const std::string& certificate)
        : httpListener(ioContext, port, certificate, kTimeout) {}

    // Runs the timers that are due at that time. If one of them fails, the others run in the next tick.
    void AdvanceTimersTo(Timers& timers, double time) {
        try {
            timers.AdvanceTo(time);
        } catch (const std::exception& error) {
            log("a timer failed: " + std::string(error.what()));
        }
    }

    // Advances the servers' timers and their date. While the machine is suspended, only the date goes on,
    // because all clients would time out otherwise. Tests can speed up the timers by `timeScale`.
    Task<> RunTimers(Timers* timers, double timeScale) {
        using SystemClock = std::chrono::system_clock;
        const auto startDate = SystemClock::now();
        AwakeClock awakeClock;
        for (;;) {
            co_await Pause(kTickInterval);
            const AwakeClock::Seconds awakeTime = awakeClock.UpdateAndGetAwakeTime();
            const AwakeClock::Seconds timeSinceStart = SystemClock::now() - startDate;
            const AwakeClock::Seconds timeMissedByTimers = timeSinceStart - awakeTime;
            timers->calendarOffset = timeMissedByTimers.count() + testDateOffset;
            AdvanceTimersTo(*timers, awakeTime.count() * timeScale);
        }
    }

    // Accepts connections for as long as the servers run. If that fails, for example because there are too
    // many open files, it is tried again after a second.
    Task<> AcceptConnections() {
        for (;;) {
            try {
                asio::co_spawn(ioContext, HandleRequests(co_await httpListener.Accept()), asio::detached);
                continue;
            } catch (const std::exception& error) {
                log("can't accept a connection: " + ErrorText(error));
            }
            co_await Pause(std::chrono::seconds(1));
        }
    }

    // Adds a connection that hasn't sent a request yet. If there are too many of them, the oldest one is
    // closed.
    IdleList::iterator AddIdle(HttpServerConnection& connection) {
        if (idle.size() >= kMaxIdle) {
            idle.front()->Close();
            // ReadRequest() removes the closed connection from the list later. Until then it stands at the
            // end, so that the next call closes another one.
            idle.splice(idle.end(), idle, idle.begin());
        }
        return idle.insert(idle.end(), &connection);
    }

    // Returns null if the client has closed the connection, or sent something else than a request.
    Task<std::optional<Request>> ReadRequest(ConnectionPtr connection) {
        std::optional<Request> request;
        const auto position = AddIdle(*connection);
        try {
            request = co_await connection->ReadRequest();
        } catch (const std::exception& error) {
            log("a client sent an invalid request: " + ErrorText(error));
        }
        idle.erase(position);
        co_return request;
    }

    static std::string PathOf(const Request& request) {
        return UnescapeUrl(request.target.substr(0, request.target.find('?')));
    }

    // Answers the requests of a connection one after the other: sends files, and leaves the requests below
    // "/hub/" to the hub server. A client first negotiates with it by normal requests, and then opens a
    // WebSocket for its calls.
    Task<> HandleRequests(ConnectionPtr connection) {
        while (const auto request = co_await ReadRequest(connection)) {
            if (request->isWebSocketUpgrade) co_return co_await HandleWebSocketUpgrade(connection, *request);
            const std::string path = PathOf(*request);
            if (path.starts_with(kHubUrlPrefix)) {
                const std::string hubEndpoint = path.substr(kHubUrlPrefix.size());
                const HttpResponse response =
                    hubServer->HandleRequest(hubEndpoint, ParseQuery(request->target));
                co_await SendResponse(connection, *request, response.status, response.body);
            } else {
                co_await SendFile(connection, *request, path);
            }
            if (!request->keepsAlive) co_return;
        }
    }

    // Leaves the connection to the hub server until the WebSocket is closed.
    Task<> HandleWebSocketUpgrade(ConnectionPtr connection, Request request) {
        const std::string path = PathOf(request);
        const UrlQuery query = ParseQuery(request.target);
        const bool isForHub = path.starts_with(kHubUrlPrefix) &&
                              hubServer->CanServeWebSocket(path.substr(kHubUrlPrefix.size()), query);
        if (isForHub)
            co_await hubServer->ServeWebSocket(connection, query);
        else
            co_await SendResponse(connection, std::move(request), kNotFound, "");
    }

    // ---- responses ----

    // Sends a file. Errors have an empty body, because clients could take any text for the file.
    Task<> SendFile(ConnectionPtr connection, Request request, std::string path) {
        const bool canRead = request.method == "GET" || request.method == "HEAD";
        if (!canRead) co_return co_await SendResponse(connection, std::move(request), kMethodNotAllowed, "");
        const auto file = files->find(path.empty() ? path : path.substr(1));
        if (file == files->end())
            co_return co_await SendResponse(connection, std::move(request), kNotFound, "");
        co_await SendResponse(connection, std::move(request), kOk, file->second, EtagOf(*file));
    }

    const std::string& EtagOf(const Files::value_type& file) {
        std::string& etag = etags[file.first];
        if (etag.empty()) etag = "\"" + HashHex(file.second).substr(0, 32) + "\"";
        return etag;
    }

    // Sends the response to a request. For a file, `etag` identifies its content: with it, a client can
    // resume a broken download, and then gets only the rest of the file.
    Task<> SendResponse(ConnectionPtr connection, Request request, int status, std::string_view body,
                        std::string etag = "") {
        const std::size_t firstByte = etag.empty() ? 0 : ResumeOffset(request, body.size(), etag);
        std::string header = ResponseHeader(request, status, body, firstByte, etag);
        body.remove_prefix(firstByte);
        if (request.method == "HEAD") body = {};  // such a request only asks for the header
        if (simulatedLatency > simulatedLatency.zero())
            co_await Pause(simulatedLatency);  // tests simulate a slow network
        co_await SendInChunks(std::move(connection), std::move(header), body);
    }

    // Sends the body in chunks, so that the timeout of a slow client is for each of them, and not for the
    // whole file. The header goes out with the first chunk, which is empty if there is no body.
    Task<> SendInChunks(ConnectionPtr connection, std::string header, std::string_view body) {
        do {
            const auto chunk = body.substr(0, kChunkSize);
            co_await connection->Send(header, chunk);
            co_await SimulateBandwidth(header.size() + chunk.size());
            header.clear();  // the other chunks have none
            body.remove_prefix(chunk.size());
        } while (!body.empty());
    }

    // Waits as long as a slow internet connection, which all clients share, would take for these bytes.
    Task<> SimulateBandwidth(std::size_t bytes) {
        if (simulatedBytesPerSecond <= 0) co_return;
        const std::chrono::duration<double> time(static_cast<double>(bytes) / simulatedBytesPerSecond);
        simulatedSendingEndsAt = std::max(simulatedSendingEndsAt, SteadyClock::now()) +
                                 std::chrono::duration_cast<SteadyClock::duration>(time);
        co_await Pause(std::chrono::ceil<Milliseconds>(simulatedSendingEndsAt - SteadyClock::now()));
    }

    IdleList idle;  // connections without a request, the oldest first
    asio::io_context ioContext{1};
    engine::HttpListener httpListener;
    const Files* files = nullptr;
    std::map<std::string, std::string> etags;  // by file name; filled when a file is requested
    std::unique_ptr<HubServer> hubServer;
    Log log;
    std::thread thread;
    std::atomic<double> testDateOffset = 0;  // see SetTestDateOffset()

    // Tests simulate a slow network: see ServerSettings.
    double simulatedBytesPerSecond = 0;  // 0: no limit
    SteadyClock::time_point simulatedSendingEndsAt;
    Milliseconds simulatedLatency{};
};

HttpServer::HttpServer(unsigned short port, const std::string& certificate) {
    RaiseConnectionLimit();
    impl_ = std::make_unique<Impl>(port, certificate);
}

HttpServer::~HttpServer() {
    impl_->ioContext.stop();
    if (impl_->thread.joinable()) impl_->thread.join();
}

unsigned short HttpServer::Port() const { return impl_->httpListener.Port(); }
// Returns the IP address and port at which clients reach the server, for example "127.0.0.1:8400".
std::string HttpServer::Address() const { return impl_->httpListener.Address(); }

// For tests: shifts the date that this server and its players see. Can be called while the server runs.
void HttpServer::SetTestDateOffset(double seconds) { impl_->testDateOffset = seconds; }

// Starts the thread that accepts connections, answers requests and runs the timers. `files`, `handler` and
// `timers` must outlive the server, because that thread uses them.
void HttpServer::Start(const Files& files, HubHandler& handler, Timers& timers,
                       const ServerSettings& settings, Log log) {
    impl_->files = &files;
    impl_->log = log;
    impl_->hubServer =
        std::make_unique<HubServer>(std::string(kHubPath), handler, timers, settings, std::move(log));
    // Only tests set these, to simulate a slow network.
    impl_->simulatedBytesPerSecond = settings.simulatedBytesPerSecond;
    impl_->simulatedLatency = Milliseconds(static_cast<int>(settings.simulatedLatency * 1000));
    // Both coroutines begin when the thread runs `ioContext`.
    asio::co_spawn(impl_->ioContext, impl_->RunTimers(&timers, settings.timeScale), asio::detached);
    asio::co_spawn(impl_->ioContext, impl_->AcceptConnections(), asio::detached);
    impl_->thread = std::thread([ioContext = &impl_->ioContext] { ioContext->run(); });
}

}  // namespace host
