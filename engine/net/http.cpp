#include "engine/net/http.h"

#include <atomic>
#include <list>
#include <mutex>
#include <unordered_map>

#include "engine/core/alarm.h"
#include "engine/core/process_state.h"
#include "engine/net/stream.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

using Clock = std::chrono::steady_clock;

bool IsPage(const HttpAnswer& answer) {
    const auto type = answer.headers.find("content-type");
    return type != answer.headers.end() && type->second.starts_with("text/html");
}

void Check(const HttpRequest& request, HttpAnswer& answer) {
    answer.isGood = answer.Ok() && request.check && request.check(answer.body);
}

// What the network's thread does for Http. Numbers and bytes go in, numbers and bytes come out.
class Downloads : public std::enable_shared_from_this<Downloads> {
public:
    struct Job {
        std::uint64_t number;
        HttpRequest request;
        NetSettings settings;
    };
    struct Done {
        std::uint64_t number;
        HttpAnswer answer;
    };

    explicit Downloads(asio::io_context& io) : io_(io) {}

    // ---- called by the main thread ----
    void Get(Job job) {
        asio::post(io_, [self = shared_from_this(), job = std::move(job)]() mutable {
            self->waiting_.emplace(job.request.priority, std::move(job));
            self->StartNext();
        });
    }
    std::vector<Done> Take() {
        const std::lock_guard lock(mutex_);
        return std::exchange(done_, {});
    }
    float UnderWay() const { return underWay_; }
    void End() {
        asio::post(io_, [self = shared_from_this()] {
            self->waiting_.clear();
            self->idle_.clear();
            self->parts_.clear();
            for (auto& line : self->busy_) line.Close();
        });
    }

private:
    using Lines = std::list<HttpLine>;

    void StartNext() {
        while (!waiting_.empty() &&
               running_ < std::min(waiting_.begin()->second.settings.downloads, sideBySide_)) {
            ++running_;
            Job job = std::move(waiting_.extract(waiting_.begin()).mapped());
            asio::co_spawn(io_, Run(shared_from_this(), std::move(job)), asio::detached);
        }
    }

    static Task<> Run(std::shared_ptr<Downloads> self, Job job) {
        Done done{job.number, {}};
        try {
            done.answer = co_await self->Fetch(job.request, job.settings);
            Check(job.request, done.answer);
        } catch (const std::exception& error) {
            done.answer.error = Reason(error);
            done.answer.isUntimely = dynamic_cast<const Untimely*>(&error);
        }
        {
            const std::lock_guard lock(self->mutex_);
            self->done_.push_back(std::move(done));
        }
        Alarm::Ring();
        --self->running_;
        self->StartNext();
    }

    Task<HttpAnswer> Fetch(HttpRequest request, NetSettings settings) {
        const Url url = Url::Read(request.url);
        // There is no time to find out that an old line is dead.
        if (request.patience > request.patience.zero()) {
            settings.connectWait = settings.readWait = request.patience;
            co_return co_await AskOnce("GET", request.url, request.largest, settings);
        }
        // A server may have hung up on a line that lay idle: then a fresh one gets the request. So it does
        // when the line broke in the middle of the file; if there is none, whoever asks again gets the rest.
        for (;;) {
            std::erase_if(idle_, [](const HttpLine& line) { return line.Idle() > kLasts; });
            const auto known =
                std::find_if(idle_.begin(), idle_.end(), [&](auto& l) { return l.Leads(url); });
            const bool fresh = known == idle_.end();
            if (fresh)
                busy_.push_front(co_await HttpLine::To(url, settings));
            else
                busy_.splice(busy_.begin(), idle_, known);
            const auto line = busy_.begin();
            Try tried = co_await Ask(line, request, settings);
            const bool again = tried.grew || (tried.error && !fresh && line->Silent());
            if (line->Leads(url) && idle_.size() < kIdleLines)
                idle_.splice(idle_.begin(), busy_, line);
            else
                busy_.erase(line);
            if (again) continue;
            if (tried.error) std::rethrow_exception(tried.error);
            co_return std::move(tried.answer);
        }
    }

    struct Try {
        HttpAnswer answer;
        std::exception_ptr error;
        bool grew = false;  // some of the file came before the line broke
    };

    // Begins where an earlier try has ended, and keeps what comes for the next one.
    Task<Try> Ask(Lines::iterator line, HttpRequest request, NetSettings settings) {
        Try tried;
        HttpPart part = std::exchange(parts_[request.url], {});
        const std::size_t before = part.bytes.size();
        float here = 0;
        auto begin = Clock::now();
        const auto grow = [&](float now) {
            if (here == 0) begin = Clock::now();  // a server that thinks for long is no slow line
            underWay_ = underWay_ + now - std::exchange(here, now);
        };
        try {
            tried.answer = co_await line->Ask("GET", Url::Read(request.url).target, request.largest,
                                              settings.readWait, &part, grow);
            if (before == 0) Adapt(tried.answer.body.size(), Clock::now() - begin, settings);
        } catch (...) {
            tried.error = std::current_exception();
            tried.grew = part.bytes.size() > before;
        }
        grow(0);
        if (tried.error && !part.bytes.empty())
            parts_[request.url] = std::move(part);
        else
            parts_.erase(request.url);
        co_return tried;
    }

    // Whoever leaves in the middle keeps only whole files: over a slow line few come side by side.
    void Adapt(std::size_t size, std::chrono::duration<double> time, const NetSettings& settings) {
        constexpr std::size_t kTelling = 50'000;  // bytes
        constexpr double kFew = 2;
        if (size < kTelling) return;
        const double speed = static_cast<double>(size) / time.count() * running_;  // of all together
        sideBySide_ = static_cast<int>(std::clamp(speed / settings.slowFile, kFew, 1000.0));
    }

    static constexpr std::size_t kIdleLines = 16;
    // A phone that has changed its network since then would wait half a minute for each of its old lines.
    static constexpr std::chrono::seconds kLasts{5};

    asio::io_context& io_;
    std::multimap<int, Job, std::greater<>> waiting_;  // by priority, then in the order they came
    Lines idle_, busy_;
    std::unordered_map<std::string, HttpPart> parts_;  // by address
    int running_ = 0;
    int sideBySide_ = NetSettings().downloads;  // as the line is now
    std::atomic<float> underWay_ = 0;

    std::mutex mutex_;
    std::vector<Done> done_;
};

struct Requests : Object {
    struct Waiting {
        std::string url;
        Handler<const HttpAnswer&> answer;
    };

    ~Requests() override {
        if (downloads) downloads->End();
    }
    Downloads& Web() {
        if (!downloads) downloads = std::make_shared<Downloads>(thread->Io());
        return *downloads;
    }
    void Deliver() {
        const Ref<Requests> self = this;
        std::vector<Downloads::Done> done;
        if (downloads) done = downloads->Take();
        for (auto& [number, request] : std::exchange(forStandIn, {})) {
            done.push_back({number, standIn(request)});
            Check(request, done.back().answer);
        }
        for (auto& [number, answer] : done) {
            const auto request = waiting.extract(number);
            if (answer.status == 0) {
                const auto& url = request.mapped().url;
                World::now->Log(nullptr, url.substr(0, url.find('?')) + " didn't answer: " + answer.error);
            }
            request.mapped().answer(answer);
            if (!self) return;  // the process was made anew
        }
    }

    std::shared_ptr<NetThread> thread = NetThread::Now();
    std::shared_ptr<Downloads> downloads;
    std::unordered_map<std::uint64_t, Waiting> waiting;
    std::uint64_t last = 0;
    std::function<HttpAnswer(const HttpRequest&)> standIn;
    std::vector<std::pair<std::uint64_t, HttpRequest>> forStandIn;
};

}  // namespace

bool HttpAnswer::IsFile() const { return Ok() && !IsPage(*this); }

bool HttpAnswer::IsMissing() const {
    return status == 404 || status == 410 || (status == 403 && !IsPage(*this));
}

void Http::Get(HttpRequest request, Handler<const HttpAnswer&> answer) {
    auto& all = ProcessState::Lasting<Requests>();
    World::now->onInput.Add({&all, &Requests::Deliver});
    all.waiting[++all.last] = {request.url, std::move(answer)};
    if (all.standIn)
        all.forStandIn.emplace_back(all.last, std::move(request));
    else
        all.Web().Get({all.last, std::move(request), NetSettings::Now()});
}

float Http::UnderWay() {
    const auto& web = ProcessState::Lasting<Requests>().downloads;
    return web ? web->UnderWay() : 0;
}

void Http::AnswerBy(std::function<HttpAnswer(const HttpRequest&)> standIn) {
    ProcessState::Lasting<Requests>().standIn = std::move(standIn);
}

}  // namespace engine
