#include "engine/net/http.h"

#include <atomic>
#include <list>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "engine/core/global_objects.h"
#include "engine/core/main_thread.h"
#include "engine/net/connections.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

using SteadyClock = std::chrono::steady_clock;

bool IsWebPage(const HttpResponse& response) {
    const auto type = response.headers.find("content-type");
    return type != response.headers.end() && type->second.starts_with("text/html");
}

void Validate(const HttpRequest& request, HttpResponse& response) {
    response.isValid = response.Ok() && request.validate && request.validate(response.body);
}

// Runs several downloads at once on the network thread. The main thread adds jobs and collects their results.
class DownloadQueue : public std::enable_shared_from_this<DownloadQueue> {
public:
    struct Job {
        std::uint64_t id;
        HttpRequest request;
        NetSettings settings;
    };
    struct Result {
        std::uint64_t id;  // the id of the job
        HttpResponse response;
    };

    explicit DownloadQueue(asio::io_context& io) : io_(io) {}

    // ---- called by the main thread ----
    void Add(Job job) {
        asio::post(io_, [self = shared_from_this(), job = std::move(job)]() mutable {
            self->waitingJobs_.emplace(job.request.priority, std::move(job));
            self->StartWaitingJobs();
        });
    }
    std::vector<Result> TakeResults() {
        const std::lock_guard lock(mutex_);
        return std::exchange(results_, {});
    }
    float ProgressOfRunningJobs() const { return totalProgress_; }
    void CancelAll() {
        asio::post(io_, [self = shared_from_this()] {
            self->waitingJobs_.clear();
            self->idleConnections_.clear();
            self->partialFiles_.clear();
            for (auto& connection : self->busyConnections_) connection.Close();
        });
    }

private:
    // ---- called on the network thread ----
    using Connections = std::list<HttpConnection>;

    // Starts waiting jobs until as many are running as the settings and the speed of the connection allow.
    void StartWaitingJobs() {
        while (!waitingJobs_.empty()) {
            const int maxDownloads = waitingJobs_.begin()->second.settings.maxDownloads;
            if (runningJobCount_ >= std::min(maxDownloads, maxJobsForThisSpeed_)) return;
            ++runningJobCount_;
            auto firstJob = waitingJobs_.extract(waitingJobs_.begin());  // has the highest priority
            asio::co_spawn(io_, RunJob(shared_from_this(), std::move(firstJob.mapped())), asio::detached);
        }
    }

    // Downloads a file, hands the result to the main thread, and starts the next job. The parameter `self`
    // keeps the queue alive while this coroutine runs.
    static Task<> RunJob(std::shared_ptr<DownloadQueue> self, Job job) {
        Result result{job.id, {}};
        try {
            result.response = co_await self->Download(job.request, job.settings);
            Validate(job.request, result.response);
        } catch (const CertificateDateError& error) {
            result.response.error = ErrorText(error);
            result.response.hasCertificateDateError = true;
        } catch (const std::exception& error) {
            result.response.error = ErrorText(error);
        }
        self->AddResult(std::move(result));
        --self->runningJobCount_;
        self->StartWaitingJobs();
    }

    // Hands a result over to the main thread, and wakes the main thread if it sleeps until the next
    // frame.
    void AddResult(Result result) {
        {
            const std::lock_guard lock(mutex_);
            results_.push_back(std::move(result));
        }
        MainThread::Wake();
    }

    // A request with a timeout of its own is only tried once, because each retry would need that time again.
    Task<HttpResponse> Download(HttpRequest request, NetSettings settings) {
        const bool hasTimeout = request.timeout > request.timeout.zero();
        return hasTimeout ? DownloadWithTimeout(std::move(request), std::move(settings))
                          : DownloadWithRetries(std::move(request), std::move(settings));
    }

    // Downloads a file over a new connection. Idle connections aren't reused, because finding out that one is
    // dead could use up the request's timeout.
    static Task<HttpResponse> DownloadWithTimeout(HttpRequest request, NetSettings settings) {
        settings.connectTimeout = settings.readTimeout = request.timeout;
        co_return co_await RequestOnce("GET", request.url, request.maxSize, settings);
    }

    // Downloads a file. If the connection breaks, tries again as long as each attempt has loaded a further
    // part of the file, or if the server had probably closed an idle connection before the attempt.
    Task<HttpResponse> DownloadWithRetries(HttpRequest request, NetSettings settings) {
        for (;;) {
            DownloadAttempt attempt = co_await TryDownload(request, settings);
            if (!attempt.error) co_return std::move(attempt.response);
            const bool isWorthRetrying = attempt.hasReceivedBytes || attempt.wasClosedWhileIdle;
            if (!isWorthRetrying) std::rethrow_exception(attempt.error);
        }
    }

    struct DownloadAttempt {
        HttpResponse response;
        std::exception_ptr error;         // null if the response is complete
        bool hasReceivedBytes = false;    // whether a part of the file came before the connection broke
        bool wasClosedWhileIdle = false;  // nothing came over a reused connection
    };

    // Downloads a file, if possible over an idle connection. Throws if no connection can be opened.
    Task<DownloadAttempt> TryDownload(HttpRequest request, NetSettings settings) {
        const Url url = Url::Parse(request.url);
        const auto [connection, isReused] = co_await TakeConnection(url, settings);
        DownloadAttempt attempt = co_await TryDownloadOverConnection(&*connection, request, settings);
        attempt.wasClosedWhileIdle = isReused && !connection->HasResponseBegun();
        Release(connection, url);
        co_return attempt;
    }

    struct TakenConnection {
        Connections::iterator connection;  // in busyConnections_
        bool isReused;                     // an earlier download has used the connection
    };

    // Returns an idle connection to the URL's server, or opens a new one if there is none.
    Task<TakenConnection> TakeConnection(Url url, NetSettings settings) {
        CloseOldConnections();
        const auto idleConnection = ReuseIdleConnection(url);
        const bool isReused = idleConnection != busyConnections_.end();
        if (isReused) co_return TakenConnection{idleConnection, true};
        busyConnections_.push_front(co_await HttpConnection::Open(url, settings));
        co_return TakenConnection{busyConnections_.begin(), false};
    }

    // Takes a connection to the URL's server from the idle ones, adds it to the busy ones, and returns it. If
    // no idle connection leads to this server, returns busyConnections_.end().
    Connections::iterator ReuseIdleConnection(const Url& url) {
        const auto idle = std::ranges::find_if(
            idleConnections_, [&](const auto& connection) { return connection.CanBeReusedFor(url); });
        if (idle == idleConnections_.end()) return busyConnections_.end();
        busyConnections_.splice(busyConnections_.begin(), idleConnections_, idle);
        return busyConnections_.begin();
    }

    void CloseOldConnections() {
        // If a phone has changed its network, old connections are dead, and using one costs a long timeout.
        constexpr std::chrono::seconds kMaxIdleTime{5};
        std::erase_if(idleConnections_,
                      [&](const HttpConnection& connection) { return connection.IdleTime() > kMaxIdleTime; });
    }

    // Keeps the connection for another download if the server allows that, and closes it otherwise.
    void Release(Connections::iterator connection, const Url& url) {
        constexpr std::size_t kMaxIdleConnections = 16;
        if (connection->CanBeReusedFor(url) && idleConnections_.size() < kMaxIdleConnections)
            idleConnections_.splice(idleConnections_.begin(), busyConnections_, connection);
        else
            busyConnections_.erase(connection);
    }

    // Adds the progress of one download to the total progress of all running downloads, and measures how long
    // the download takes after the first data has arrived.
    class ProgressTracker {
    public:
        explicit ProgressTracker(std::atomic<float>& total) : total_(total) {}
        ~ProgressTracker() { Set(0); }  // the total only contains running downloads
        void Set(float progress) {
            const bool isFirstData = progress_ == 0;  // the time until the server responds doesn't count
            if (isFirstData) loadingSince_ = SteadyClock::now();
            // The total already contains the previous progress of this download, so that is subtracted.
            total_ = total_ + progress - progress_;
            progress_ = progress;
        }
        double LoadingSeconds() const {
            return std::chrono::duration<double>(SteadyClock::now() - loadingSince_).count();
        }

    private:
        std::atomic<float>& total_;
        float progress_ = 0;  // the loaded fraction of the file
        SteadyClock::time_point loadingSince_ = SteadyClock::now();
    };

    // Downloads a file, or the rest of it if an earlier attempt has loaded its beginning. After an error,
    // returns the error in the result, and keeps the loaded part for the next attempt. A complete download
    // shows how fast the connection is, so it also sets how many files are loaded at once.
    Task<DownloadAttempt> TryDownloadOverConnection(HttpConnection* connection, HttpRequest request,
                                                    NetSettings settings) {
        DownloadAttempt attempt;
        PartialFile partialFile = TakePartialFile(request.url);
        const std::size_t previouslyLoadedSize = partialFile.bytes.size();
        ProgressTracker progress(totalProgress_);
        try {
            // If the connection breaks, Request() adds the received bytes to `partialFile` before it throws.
            attempt.response = co_await connection->Request(
                "GET", Url::Parse(request.url).target, request.maxSize, settings.readTimeout, &partialFile,
                [&](float loadedFraction) { progress.Set(loadedFraction); });
            const bool hasLoadedWholeFile = previouslyLoadedSize == 0;
            if (hasLoadedWholeFile)
                AdjustParallelDownloads(attempt.response.body.size(), progress.LoadingSeconds(), settings);
            partialFiles_.erase(request.url);  // another download of this file may have stored a part
        } catch (...) {
            attempt.error = std::current_exception();
            attempt.hasReceivedBytes = partialFile.bytes.size() > previouslyLoadedSize;
            StorePartialFile(request.url, std::move(partialFile));
        }
        co_return attempt;
    }

    // Removes what earlier attempts have loaded of a file from partialFiles_, and returns it. The result is
    // empty if there is nothing.
    PartialFile TakePartialFile(const std::string& url) {
        auto entry = partialFiles_.extract(url);
        return entry ? std::move(entry.mapped()) : PartialFile();
    }

    // Stores the loaded part of a file for the next attempt. If the part is empty, removes the file's entry.
    void StorePartialFile(const std::string& url, PartialFile partialFile) {
        if (partialFile.bytes.empty())
            partialFiles_.erase(url);
        else
            partialFiles_[url] = std::move(partialFile);
    }

    // Measures the speed of a finished download. Over a slow connection, fewer files are loaded at once, so
    // that some of them are complete early: if the player leaves, partial files are lost, but complete ones
    // are kept.
    void AdjustParallelDownloads(std::size_t fileSize, double loadingSeconds, const NetSettings& settings) {
        constexpr std::size_t kMinMeasuredSize = 50'000;  // bytes; smaller files say little about the speed
        constexpr double kMinJobs = 2, kMaxJobs = 1000;
        if (fileSize < kMinMeasuredSize) return;
        const double speedOfAllJobs = static_cast<double>(fileSize) / loadingSeconds * runningJobCount_;
        const double jobsForThisSpeed = speedOfAllJobs / settings.minDownloadSpeed;
        maxJobsForThisSpeed_ = static_cast<int>(std::clamp(jobsForThisSpeed, kMinJobs, kMaxJobs));
    }

    asio::io_context& io_;
    std::multimap<int, Job, std::greater<>> waitingJobs_;  // by priority, then in the order they were added
    Connections idleConnections_, busyConnections_;
    std::unordered_map<std::string, PartialFile> partialFiles_;  // by URL
    int runningJobCount_ = 0;
    // How many jobs may run at once; see AdjustParallelDownloads.
    int maxJobsForThisSpeed_ = NetSettings().maxDownloads;
    std::atomic<float> totalProgress_ = 0;  // see Http::ProgressOfRunningDownloads

    std::mutex mutex_;  // protects the results, which both threads use
    std::vector<Result> results_;
};

// Remembers the handlers of all requests, and calls them with the responses. Only the main thread uses it.
struct HttpClient : Object {
    struct PendingRequest {
        std::string url;
        Handler<const HttpResponse&> handler;
    };

    ~HttpClient() override {
        if (downloads) downloads->CancelAll();
    }
    DownloadQueue& Downloads() {
        if (!downloads) downloads = std::make_shared<DownloadQueue>(thread->Io());
        return *downloads;
    }
    // Returns the finished downloads, and in tests the responses of the mock server.
    std::vector<DownloadQueue::Result> TakeResults() {
        std::vector<DownloadQueue::Result> results;
        if (downloads) results = downloads->TakeResults();
        for (auto& [id, request] : std::exchange(mockRequests, {})) {
            results.push_back({id, mockServer(request)});
            Validate(request, results.back().response);
        }
        return results;
    }
    // Logs that there is no complete response. Leaves out the query, because it may contain secrets.
    static void LogFailure(const std::string& url, const std::string& error) {
        World::current->Log(nullptr, url.substr(0, url.find('?')) + " didn't answer: " + error);
    }
    // Passes responses to the handlers of their requests. Is called at the start of each frame.
    void CallHandlers() {
        const Ref<HttpClient> self = this;
        for (const auto& [id, response] : TakeResults()) {
            const auto request = pendingRequests.extract(id);  // Http::Get() has added it
            const auto& [url, handler] = request.mapped();
            const bool hasFailed = response.status == 0;
            if (hasFailed) LogFailure(url, response.error);
            handler(response);
            if (!self)
                return;  // the handler has called GlobalObjects::ResetAll(), which destroys this client
        }
    }

    std::shared_ptr<NetThread> thread = NetThread::Instance();
    std::shared_ptr<DownloadQueue> downloads;                           // null until the first download
    std::unordered_map<std::uint64_t, PendingRequest> pendingRequests;  // by id
    std::uint64_t lastId = 0;
    std::function<HttpResponse(const HttpRequest&)> mockServer;       // null outside of tests
    std::vector<std::pair<std::uint64_t, HttpRequest>> mockRequests;  // with their ids
};

}  // namespace

bool HttpResponse::IsFile() const { return Ok() && !IsWebPage(*this); }

bool HttpResponse::IsNotFound() const {
    constexpr int kForbidden = 403, kNotFound = 404, kGone = 410;
    // Some file servers answer "forbidden" for files that they don't have. But if the response contains a web
    // page, it probably comes from the login page of a public network.
    const bool isForbiddenFile = status == kForbidden && !IsWebPage(*this);
    return status == kNotFound || status == kGone || isForbiddenFile;
}

// Starts a download. The handler is called in a later frame, whether the download succeeds or fails. In
// tests, a mock server answers instead.
void Http::Get(HttpRequest request, Handler<const HttpResponse&> handler) {
    auto& client = GlobalObjects::GetPersistent<HttpClient>();
    World::current->onFrameStart.Add({&client, &HttpClient::CallHandlers});
    const std::uint64_t id = ++client.lastId;
    client.pendingRequests[id] = {request.url, std::move(handler)};
    if (client.mockServer)
        client.mockRequests.emplace_back(id, std::move(request));
    else
        client.Downloads().Add({id, std::move(request), NetSettings::Instance()});
}

float Http::ProgressOfRunningDownloads() {
    const auto& downloads = GlobalObjects::GetPersistent<HttpClient>().downloads;
    return downloads ? downloads->ProgressOfRunningJobs() : 0;
}

void Http::SetMockServer(std::function<HttpResponse(const HttpRequest&)> mockServer) {
    GlobalObjects::GetPersistent<HttpClient>().mockServer = std::move(mockServer);
}

}  // namespace engine
